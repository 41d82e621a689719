/*
 * Runs the descriptor parser over short templates in which Fill puts real keys for marks such as
 * $K1. One test parses each text and writes it back, two compare the fault reported for bad texts,
 * and the last two look at what parsing leaves behind: private keys in m_secrets, and one
 * descriptor for each alternative of a multipath key. Accepted and refused texts often stand side
 * by side, so that a limit is met from both sides.
 */
#include "descriptor_fixture.h"
#include "test/support/repeated_text.h"

// Both marks for a hardened step are in the list, 84' and 84h, because a text must come back with
// the mark it was given. A parser that settled on one of them would fail here.
TEST_F(Descriptors, TextsComeBackAsTheyWereWritten)
{
    for (const std::string text :
         {"pk($K1)",
          "pk($U1)",
          "pkh($K1)",
          "sh(pkh($U1))",
          "wpkh([d34db33f/84'/0'/7]$K1)",
          "wpkh([d34db33f/84h]$T/0h/*)",
          "combo($T/1/2/*')",
          "multi(1,$K1,$K2,$K3)",
          "sh(sortedmulti(2,$K1,$K2))",
          "sh(wpkh($K1))",
          "wsh(pk($K1))",
          "sh(wsh(multi(1,$K1)))",
          "tr($X1)",
          "tr($K1,pk($X2))",
          "tr($X1,{pk($X2),{pk($X3),multi_a(1,$X1,$X2)}})",
          "tr($X1,{{pk($X1),pkh($X2)},{sortedmulti_a(2,$X1,$X3),and_v(v:pk($X3),older(10))}})",
          "rawtr($X1)",
          "raw(00ff)",
          "addr(2MvMhrRzhzPDeU9QvbpTmybKSBGjUmC6TTu)",
          "wsh(and_v(v:pk($T/0'/*),older(10)))"}) {
        const auto descriptor = Parse(text);
        // Stops the test at the first text that does not parse, since the next line goes through
        // the pointer. The texts after it are then not tried.
        ASSERT_TRUE(descriptor);
        // The texts carry no checksum but PublicText adds one, so it is taken off before
        // comparing. The expected side needs Fill because the descriptor holds the real keys, not
        // the marks.
        EXPECT_EQ(WithoutChecksum(descriptor->PublicText()), Fill(text));
    }
}

// The fault depends on what encloses a function: foo is named at top level, while inside sh() the
// message only says that a function is needed there. Messages that quote a key go through Fill,
// since they hold the real key.
TEST_F(Descriptors, FaultsAreNamed)
{
    // Fifteen keys are the most that fit in P2SH. A compressed key takes 34 bytes with its push,
    // so 15 keys give 510 bytes, and threshold, key count and opcode add 3: 513 of the allowed
    // 520. The row with one more key reaches 16 * 34 + 3 = 547, the number in its message.
    const std::string keys_15 = Repeat(",$K1", 15);
    const std::string not_a_function = "'foo($K1)' is not a valid descriptor function";
    // In the row that mixes timelocks, 4194305 is 4194304 + 1: bit 22 turns a relative lock from
    // blocks into units of time, while older(1) counts blocks.
    struct {
        std::string text;
        // The word none is expected for texts that parse, such as 255 key path steps where 256 are
        // refused, or 999 keys in multi_a() where wsh(multi()) stops at 20. An empty string is
        // expected where a text is refused without a message.
        std::string error;
    } const cases[]{
        {"foo($K1)", Fill(not_a_function)},
        {"sh(foo($K1))", "A function is needed within P2SH"},
        {"wsh(foo($K1))", "A function is needed within P2WSH"},
        {"sh(combo($K1))", "Can only have combo() at top level"},
        {"wsh(wpkh($K1))", "Can only have wpkh() at top level or inside sh()"},
        {"wsh(sh(pk($K1)))", "Can only have sh() at top level"},
        {"wsh(wsh(pk($K1)))", "Can only have wsh() at top level or inside sh()"},
        {"sh(tr($K1))", "Can only have tr at top level"},
        {"multi_a(1,$K1)", "Can only have multi_a/sortedmulti_a inside tr()"},
        {"tr($K1,multi(1,$K1))", "Can only have multi/sortedmulti at top level, in sh(), or in wsh()"},
        {"and_v(v:pk($K1),older(1))", "Miniscript expressions can only be used in wsh or tr."},
        {"pk()", "pk(): No key provided"},
        {"rawtr($K1,$K2)", "rawtr(): only one key expected."},
        {"raw()", "Raw script is not hex"},
        {"addr(x)", "Address is not valid"},
        {"multi(x,$K1)", "Multi threshold 'x' is not valid"},
        {"multi(1)", "Cannot have 0 keys in multisig; must have between 1 and 20 keys, inclusive"},
        {"multi(0,$K1)", "Multisig threshold cannot be 0, must be at least 1"},
        {"multi(3,$K1,$K2)",
         "Multisig threshold cannot be larger than the number of keys; threshold is 3 but "
         "only 2 keys specified"},
        {"multi(1,$K1,$K1,$K1,$K1)", "Cannot have 4 pubkeys in bare multisig; only at most 3 pubkeys"},
        {"sh(multi(1" + keys_15 + "))", "none"},
        {"sh(multi(1,$K1" + keys_15 + "))", "P2SH script is too large, 547 bytes is larger than 520 bytes"},
        {"wsh(multi(1" + Repeat(",$K1", 21) + "))",
         "Cannot have 21 keys in multisig; must have between 1 and 20 keys, inclusive"},
        {"tr($K1,multi_a(1" + Repeat(",$K1", 999) + "))", "none"},
        {"multi(1,$T/<0;1>,$T/<0;1;2>)", "multi(): Multipath derivation paths have mismatched lengths"},
        {"tr($K1,{pk($K2),pk($K3)}x)", "tr(): expected ')' after script expression"},
        {"tr($K1,{pk($K2)})", "tr(): expected ',' after script expression"},
        {"tr($K1,{pk($K2),pk($K3),pk($K1)})", "tr(): expected '}' after script expression"},
        {"tr($K1," + Repeat("{", 129) + ")", "tr() supports at most 128 nesting levels"},
        {"tr($T/<0;1>,{pk($T/<2;3;4>),pk($K2)})",
         "tr(): Multipath internal key mismatches multipath subscripts lengths"},
        {"tr($K1,{pk($T/<2;3;4>),pk($T/<0;1>)})", "tr(): Multipath subscripts have mismatched lengths"},
        {"wsh(and_b(pk($K1),s:pk($K1)))",
         Fill("and_b(pk($K1),s:pk($K1)) is not sane: contains duplicate public keys")},
        {"wsh(and_v(v:pk($K1),pk($K2)x))", "A function is needed within P2WSH"},
        {"wsh(older(1))", "older(1) is not sane: witnesses without signature exist"},
        {"wsh(and_b(pk($K1),pk($K2)))", Fill("and_b(pk($K1),pk($K2)) is invalid")},
        {"wsh(and_v(v:pk($K1),and_v(v:older(1),older(4194305))))",
         "and_v(v:older(1),older(4194305)) is not sane: contains mixes of timelocks expressed in blocks and "
         "seconds"},
        {"wsh(and_b(pk($K1),a:0))", Fill("and_b(pk($K1),a:0) is not satisfiable")},
        {"pkh($T" + Repeat("/0", 255) + ")", "none"},
        {"pkh($T" + Repeat("/0", 256) + ")", "pkh(): Key path has 256 steps; at most 255 are possible"},
        {"pkh($T/<0;1>/" + Repeat("0", 600'000) + ")",
         "Multipath descriptor is too long: 2 branches of 600123 characters"},
        // Only the second branch repeats a key.
        {"wsh(and_v(v:pk($T/<0;1>),pk($T/1)))",
         Fill("and_v(v:pk($T/1),pk($T/1)) is not sane: contains duplicate public keys")},
        // What stands after a descriptor is not talked about.
        {"pk($K1),pk($K2)", ""},
        {"sh(wpkh($K1),x)", ""},
    };
    // EXPECT lets the remaining rows run after a mismatch. The text is printed because the message
    // alone may not tell the row: several rows expect none.
    for (const auto& [text, error] : cases) EXPECT_EQ(ErrorOf(text), error) << text;
}

// The same key can be good or bad depending on the function around it: $U1 is refused in wpkh(),
// wsh() and tr(), and $X1, which is good inside tr(), is refused by a bare pk().
TEST_F(Descriptors, KeysAreReadWithTheirOriginAndPath)
{
    // Makes a hybrid key from the uncompressed one by changing its first byte: substr(2) drops two
    // hex digits and 06 takes their place. The coordinates stay as they were, so the row is about
    // the prefix.
    const std::string hybrid = "06" + Fill("$U1").substr(2);
    // Two bounds apply to a path step. 4294967296 is 2^32 and does not fit a uint32, so it fails
    // while being read; 2147483648 is 2^31, which can be read but lies above the largest step,
    // 2147483647. The hardened mark counts when alternatives are compared: <0;0> is a duplicate,
    // <0;0h> is not.
    struct {
        std::string text;
        std::string error;
    } const cases[]{
        {"wpkh($U1)", "wpkh(): Uncompressed keys are not allowed"},
        {"wsh(pk($U1))", "pk(): Uncompressed keys are not allowed"},
        {"tr($U1)", "tr(): Uncompressed keys are not allowed"},
        {"pk(" + hybrid + ")", "pk(): Hybrid public keys are not allowed"},
        {"pk($X1)", Fill("pk(): Pubkey '$X1' is invalid")},
        {"pk($K1/0)", Fill("pk(): key '$K1' is not valid")},
        {"pk([d34db3/1]$K1)", "pk(): Fingerprint is not 4 bytes (6 characters instead of 8 characters)"},
        {"pk([d34db33x]$K1)", "pk(): Fingerprint 'd34db33x' is not hex"},
        {"pk(]$K1)", "pk(): Key origin start '[ character expected but not found, got ']' instead"},
        {"pk(d34db33f]$K1)", "pk(): Key origin start '[ character expected but not found, got 'd' instead"},
        {"pk([d34db33f]]$K1)", "pk(): Multiple ']' characters found for a single pubkey"},
        {"pk([d34db33f/<0;1>]$K1)",
         "pk(): Key path value '<0;1>' specifies multipath in a section where multipath is not allowed"},
        {"pk($T/<0;1>/<0;1>)", "pk(): Multiple multipath key path specifiers found"},
        {"pk($T/<1>)", "pk(): Multipath key path specifiers must have at least two items"},
        {"pk($T/<0;0>)", "pk(): Duplicated key path value 0 in multipath specifier"},
        {"pk($T/<0;0h>)", "none"},
        {"pk($T/2147483648)", "pk(): Key path value 2147483648 is out of range"},
        {"pk($T/4294967296)", "pk(): Key path value '4294967296' is not a valid uint32"},
        {"pk($T/7H)", "pk(): Key path value '7H' is not a valid uint32"},
        {"pk($T/')", "pk(): Key path value '' is not a valid uint32"},
        {"pk($T/2147483647h)", "none"},
        {"pk($T/+7)", "none"},
        // Miniscript passes the reason on as it is.
        {"wsh(and_v(v:pk($U1),pk($K1)))", "Uncompressed keys are not allowed"},
    };
    for (const auto& [text, error] : cases) EXPECT_EQ(ErrorOf(text), error) << text;
}

// The steps build on each other through m_secrets, where parsing puts the private keys it meets.
// PrivateText looks keys up in the provider it is given, so a descriptor can gain a private text
// long after it was parsed.
TEST_F(Descriptors, PrivateKeysGoToTheProvider)
{
    const auto descriptor = Parse("wsh(thresh(2,pk($W1),s:pk($P/0h/*),s:pk($K3)))");
    // Three keys but two entries: $W1 and $P are private, while $K3 is public and adds nothing.
    EXPECT_EQ(m_secrets.key_map.size(), 2U);
    EXPECT_EQ(WithoutChecksum(descriptor->PublicText()),
              Fill("wsh(thresh(2,pk($K1),s:pk($T/0h/*),s:pk($K3)))"));
    std::string text = "untouched";
    // The private key behind $K3 is not known yet, so there is no full private text, and the
    // caller's string must stay as it was instead of being half written.
    EXPECT_FALSE(descriptor->PrivateText(m_secrets, text));
    EXPECT_EQ(text, "untouched");
    // Parsed only to put $W3 into m_secrets; the new descriptor is dropped. The older one can then
    // be written out in full.
    Parse("pk($W3)");
    ASSERT_TRUE(descriptor->PrivateText(m_secrets, text));
    EXPECT_EQ(WithoutChecksum(text), Fill("wsh(thresh(2,pk($W1),s:pk($P/0h/*),s:pk($W3)))"));

    // The even key stands for both of the same x.
    const auto taproot = Parse("tr($W2,pk($X3))");
    EXPECT_EQ(WithoutChecksum(taproot->PublicText()), Fill("tr($X2,pk($X3))"));
    // pk($X3) comes out as pk($W3) because that key was stored by the earlier parse of pk($W3). In
    // a test of its own, with a fresh fixture, this part would have to store it again.
    ASSERT_TRUE(taproot->PrivateText(m_secrets, text));
    EXPECT_EQ(WithoutChecksum(text), Fill("tr($W2,pk($W3))"));
    // raw() holds no key, so there is nothing private to write, however much the provider knows.
    EXPECT_FALSE(Parse("raw(00)")->PrivateText(m_secrets, text));
}

TEST_F(Descriptors, EveryBranchOfAKeyHasItsDescriptor)
{
    std::string error;
    const auto branches = ParseDescriptorString(Fill("wpkh($T/<0;1>/*)#wwkf97x0"), m_secrets, error, true);
    // Guards the indexing below and shows the parser's message when the count is wrong.
    ASSERT_EQ(branches.size(), 2U) << error;
    EXPECT_EQ(branches[0]->PublicText(), Fill("wpkh($T/0/*)#qvnrzae8"));
    EXPECT_EQ(branches[1]->PublicText(), Fill("wpkh($T/1/*)#3ckzlgfl"));
    EXPECT_EQ(AddressOf(*branches[0], 0), "zdrt1qp5wfcq48h6d63wyy9qz0awtpfqwwv4sm5x09yn");
    EXPECT_EQ(AddressOf(*branches[0], 1), "zdrt1qrfxr69jqnhwufxgkqgcdep9prq4j4vuwr03kua");
    EXPECT_EQ(AddressOf(*branches[1], 0), "zdrt1q7zwtzcqsm3k43ha0ac7nl8cz0hqrhcky8g0w2l");
    EXPECT_EQ(AddressOf(*branches[1], 1), "zdrt1qf7x2v0de6hvgv6tke54pyzmkc9022wh5msuyh9");

    // Parses texts without a checksum, which works when the last argument is left out. If no
    // branch comes back the list is empty and differs from the expected pair, so error is not
    // looked at.
    const auto texts = [&](const std::string& text) {
        std::vector<std::string> found;
        for (const auto& branch : ParseDescriptorString(Fill(text), m_secrets, error))
            found.push_back(WithoutChecksum(branch->PublicText()));
        return found;
    };
    using Texts = std::vector<std::string>;
    EXPECT_EQ(texts("wsh(and_v(v:pk($K1),pk($T/<3;4h>/*)))"),
              (Texts{Fill("wsh(and_v(v:pk($K1),pk($T/3/*)))"), Fill("wsh(and_v(v:pk($K1),pk($T/4h/*)))")}));
    EXPECT_EQ(texts("tr($K1,{pk($T/<0;1>),pk($K2)})"),
              (Texts{Fill("tr($K1,{pk($T/0),pk($K2)})"), Fill("tr($K1,{pk($T/1),pk($K2)})")}));
    EXPECT_EQ(texts("sh(multi(1,$K1,$T/<0;1>))"),
              (Texts{Fill("sh(multi(1,$K1,$T/0))"), Fill("sh(multi(1,$K1,$T/1))")}));
}
