/*
 * Follows descriptors from their text to scripts, addresses, solving data, rewritten texts and
 * sizes. The texts hold names such as $K1 that Fill replaces by keys before parsing. Parse adds
 * private keys to m_secrets, and Expand reads them and adds to m_solving; neither is emptied
 * within a test, so a check of their contents depends on the calls before it.
 */
#include "descriptor_fixture.h"

#include "script/descriptor/bip32_key_expression.h"
#include "script/descriptor/descriptor_forms.h"
#include "serialize/hash.h"

TEST_F(Descriptors, AddressesAreThoseOfAnIndependentModel)
{
    // The checksums belong to the texts with their keys filled in, so another key in Fill would
    // call for new ones.
    struct {
        std::string text;
        std::string address;
    } const cases[]{
        {"wsh(and_v(v:pk($K1),older(10)))#2a53djkp",
         "zdrt1qc88jqu9p6we3jf3z898yygxzv82z8w24p2aa2d2rerya49wcdrpsq3ndpk"},
        {"tr($X1,{pk($X2),and_v(v:pk($X3),older(10))})#d8uzga93",
         "zdrt1puwkh6tlr5rs79dnek5p3xlyptw7nfllrka2kywr0028ampa56tas0ghzmr"},
    };
    for (const auto& [text, address] : cases) EXPECT_EQ(AddressOf(*Parse(text)), address) << text;
}

TEST_F(Descriptors, ExampleOfTheMainNetworkGivesItsAddresses)
{
    // The fixture has chosen regtest. The switch must come before the parsing, since the prefixes
    // of extended keys and addresses depend on the network.
    SelectChainParams(ChainType::MAIN);
    const auto descriptor = Parse(
        "wpkh([d34db33f/84h/0h/0h]xpub6DJ2dNUysrn5Vt36jH2KLBT2i1auw1tTSSomg8PhqNiUtx8QX2SvC9nrHu81fT41fvDU"
        "nhMjEzQgXnQjKEu3oaqMSzhSrHMxyyoEAmUHQbY/0/*)#cjjspncu");
    EXPECT_EQ(AddressOf(*descriptor, 0), "zemt1qg6ucjz7kgdedam7v5yarecy54uqw82yy79gvwk");
    EXPECT_EQ(AddressOf(*descriptor, 1), "zemt1qgxexg7pg982urq8ekk3l8lq65zh7vwsra0yx7n");
    EXPECT_EQ(AddressOf(*descriptor, 2), "zemt1q5vf6dw2d9heezqxrjp6jkefveprg90uhdkdwdr");
    // The checksum covers the text as written, capitals included. The key is written back in lower
    // case, which gives the same descriptor another checksum.
    const auto mixed_case =
        Parse("wpkh([d34db33f/84h/0h/0h]"
              "0279be667ef9dcbbac55a06295Ce870b07029Bfcdb2dce28d959f2815b16f81798)#qwlqgth7");
    EXPECT_EQ(mixed_case->PublicText(), Fill("wpkh([d34db33f/84h/0h/0h]$K1)#5fp02c75"));
}

TEST_F(Descriptors, KeysBecomeTheScriptsOfTheirFunction)
{
    const std::string id1 = "751e76e8199196d454941c45d1b3a323f1433bd6";
    // The scripts are hex with key names in them: 21$K1ac is a push of 33 bytes, the key and
    // OP_CHECKSIG. sortedmulti orders by the bytes of the keys, 0279 before 02c6 before 02f9,
    // whatever the text says. combo gives four scripts for a compressed key but two for the long
    // form, which segwit does not allow.
    struct {
        std::string text;
        std::vector<std::string> scripts;
    } const cases[]{
        {"pk($K1)", {"21$K1ac"}},
        {"pk($U1)", {"41$U1ac"}},
        {"pkh($K1)", {"76a914" + id1 + "88ac"}},
        {"wpkh($K1)", {"0014" + id1}},
        {"combo($K1)",
         {"21$K1ac", "76a914" + id1 + "88ac", "0014" + id1,
          "a914bcfeb728b584253d5f3f70bcb780e9ef218a68f487"}},
        {"combo($U1)", {"41$U1ac", "76a91491b24bf9f5288532960ac687abb035127b1d28a588ac"}},
        {"multi(1,$K3,$K1,$K2)", {"5121$K321$K121$K253ae"}},
        {"sortedmulti(1,$K3,$K1,$K2)", {"5121$K121$K221$K353ae"}},
        {"tr($X1)", {"5120da4710964f7852695de2da025290e24af6d8c281de5a0b902b7135fd9fd74d21"}},
        {"tr(a34b99f22c790c4e36b2b3c2c35a36db06226e41c692fc82b8b56ac1c540c5bd)",
         {"512077aab6e066f8a7419c5ab714c12c67d25007ed55a43cadcacb4d7a970a093f11"}},
        {"rawtr($X1)", {"5120$X1"}},
        {"raw(00ff)", {"00ff"}},
    };
    for (const auto& [text, scripts] : cases) {
        std::vector<std::string> expected;
        for (const std::string& script : scripts) expected.push_back(Fill(script));
        std::vector<std::string> found;
        for (const CScript& script : Expand(*Parse(text))) found.push_back(BytesToHex(script));
        EXPECT_EQ(found, expected) << text;
    }
}

TEST_F(Descriptors, ExpansionLeavesWhatSolvingTakes)
{
    const auto wrapped = Parse("sh(wsh(sortedmulti(2,$K2,[01020304/5h]$K1)))");
    Expand(*wrapped);
    // One is the witness program that the outer hash commits to, the other the multisig script
    // behind it.
    EXPECT_EQ(m_solving.script_map.size(), 2U);
    // The key without a written origin gets an entry too.
    EXPECT_EQ(m_solving.origin_map.size(), 2U);
    // The multisig script shows its keys in full, so nothing has to be looked up by hash. The pkh
    // below hides its key and therefore leaves it here.
    EXPECT_TRUE(m_solving.pubkey_map.empty());
    const CKeyID id1 = CPubKey{ParseHexBytes(Fill("$K1"))}.ComputeKeyId();
    EXPECT_EQ(m_solving.origin_map.at(id1).second, (KeyOrigin{{1, 2, 3, 4}, {5 | HARDENED_STEP}}));

    // The first origin of a key stays.
    Expand(*Parse("pkh([05060708]$K1)"));
    EXPECT_EQ(m_solving.origin_map.at(id1).second.fingerprint[0], 1);
    EXPECT_TRUE(m_solving.pubkey_map.contains(id1));

    // Tapscript knows keys by the hash of their x coordinate.
    Expand(*Parse("tr($X1,and_v(v:pkh($X2),older(1)))"));
    EXPECT_EQ(m_solving.taproot_builder_map.size(), 1U);
    EXPECT_TRUE(m_solving.pubkey_map.contains(CKeyID{Hash160(ParseHexBytes(Fill("$X2")))}));
}

// The tree is put together by hand. Leaves at depths 1 and 2 fill 1/2 + 1/4 of it, so one branch
// stays open and there is no root to commit to. The expansion still reports success, only with no
// scripts.
TEST_F(Descriptors, AnOpenTreeHasNoScript)
{
    // A descriptor owns its key providers, so every use needs a new one.
    const auto key = [] {
        return std::make_unique<ConstPubkeyProvider>(0, CPubKey{ParseHexBytes(Fill("$K1"))}, true);
    };
    DescriptorImpl::SubList leaves;
    leaves.push_back(std::make_unique<PKDescriptor>(key(), true));
    leaves.push_back(std::make_unique<PKDescriptor>(key(), true));
    EXPECT_TRUE(Expand(TRDescriptor{key(), std::move(leaves), {1, 2}}).empty());
}

TEST_F(Descriptors, HardenedKeysNeedPrivateKeysOrACache)
{
    const auto descriptor = Parse("wpkh($P/0h/1/*)");
    // The entry put in beforehand shows that a failed expansion leaves the output as it was.
    std::vector<CScript> scripts{CScript(3, 1)};
    EXPECT_FALSE(descriptor->ExpandAt(5, NULL_SIGNING_PROVIDER, scripts, m_solving));
    EXPECT_EQ(scripts.size(), 1U);
    EXPECT_TRUE(m_solving.origin_map.empty());

    DescriptorXpubCache cache;
    // Filled at position 0 but good for others: the last step is not hardened, so the cached
    // parent at 0h/1 yields the key at 5 without a secret. The key at 0h is kept apart because the
    // normalized text starts from it.
    ASSERT_TRUE(descriptor->ExpandAt(0, m_secrets, scripts, m_solving, &cache));
    EXPECT_EQ(cache.ParentXpubs().size(), 1U);
    EXPECT_EQ(cache.LastHardenedXpubs().size(), 1U);
    std::vector<CScript> from_cache;
    ASSERT_TRUE(descriptor->ExpandAtFromCache(5, cache, from_cache, m_solving));
    EXPECT_EQ(from_cache, Expand(*descriptor, 5));

    // The key at 0h of BIP32's first test vector, written for regtest.
    std::string text;
    std::string without_cache;
    ASSERT_TRUE(descriptor->NormalizedText(NULL_SIGNING_PROVIDER, text, &cache));
    ASSERT_TRUE(descriptor->NormalizedText(m_secrets, without_cache));
    EXPECT_EQ(text, without_cache);
    EXPECT_TRUE(
        text.starts_with("wpkh([3442193e/0h]tpubD8eQVK4Kdxg3gHrF62jGP7dKVCoYiEB8dFSpuTawkL5YxTus5j5pf83vaKn"
                         "ii4bc6v2NVEy81P2gYrJczYne3QNNwMTS53p5uzDyHvnw2jm/1/*)"))
        << text;
    // With neither a private key nor a cache the step 0h cannot be taken.
    EXPECT_FALSE(descriptor->NormalizedText(NULL_SIGNING_PROVIDER, text));

    // Here the last step itself is hardened and no parent key can stand for its children. The
    // cache holds just the key derived at 3, so position 4 fails.
    const auto hardened_range = Parse("wpkh($P/*h)");
    DescriptorXpubCache derived;
    ASSERT_TRUE(hardened_range->ExpandAt(3, m_secrets, scripts, m_solving, &derived));
    EXPECT_TRUE(derived.ParentXpubs().empty());
    EXPECT_TRUE(hardened_range->ExpandAtFromCache(3, derived, from_cache, m_solving));
    EXPECT_EQ(from_cache, scripts);
    EXPECT_FALSE(hardened_range->ExpandAtFromCache(4, derived, from_cache, m_solving));

    FlatSigningProvider keys;
    hardened_range->GatherPrivateKeys(3, m_secrets, keys);
    ASSERT_EQ(keys.key_map.size(), 1U);
    // The private key gathered for position 3 must lead to the very script of that position.
    EXPECT_EQ(ScriptForDestination(WitnessV0KeyHash{keys.key_map.begin()->first}), scripts[0]);
}

TEST_F(Descriptors, MarkersOfHardenedStepsDependOnTheText)
{
    struct {
        std::string text;
        std::string compatible;
        std::string normalized;
    } const cases[]{
        {"pkh([01020304/5']$T/*h)", "pkh([01020304/5']$T/*')", "pkh([01020304/5h]$T/*h)"},
        {"pkh([01020304/5h]$K1)", "pkh([01020304/5']$K1)", "pkh([01020304/5h]$K1)"},
        // Miniscript keeps what was written.
        {"wsh(and_v(v:pk([01020304/5h]$K1),older(1)))", "wsh(and_v(v:pk([01020304/5h]$K1),older(1)))",
         "wsh(and_v(v:pk([01020304/5h]$K1),older(1)))"},
        {"raw(00)", "raw(00)", "raw(00)"},
    };
    for (const auto& [text, compatible, normalized] : cases) {
        const auto descriptor = Parse(text);
        // The argument asks for the compatible form, which marks hardened steps with an apostrophe
        // where the normalized text has h.
        const std::string whole = descriptor->PublicText(true);
        EXPECT_EQ(WithoutChecksum(whole), Fill(compatible));
        std::string written;
        EXPECT_TRUE(descriptor->NormalizedText(m_secrets, written));
        EXPECT_EQ(WithoutChecksum(written), Fill(normalized));
    }
    // An origin goes on in the brackets of the one before.
    std::string written;
    // Hardened steps need the secret, so they are taken before the public key is written and move
    // into the origin. The plain step 1 stays behind the key.
    ASSERT_TRUE(Parse("pkh([01020304/5']$P/0'/1)")->NormalizedText(m_secrets, written));
    EXPECT_TRUE(written.starts_with("pkh([01020304/5h/0h]tpubD8eQVK4")) << written;

    // SHA-256 of "raw(deadbeef)#89f8spxm".
    EXPECT_EQ(BytesToHex(ComputeDescriptorId(*Parse("raw(deadbeef)"))),
              "387ee73ca8b2b7f3550b2e4ee323045e80d8d582e8dcf979634ec66b80f87883");
}

TEST_F(Descriptors, SizesAreKnownBeforeSigning)
{
    struct {
        std::string text;
        std::optional<OutputType> kind;
        int64_t script; // -1 for none
        int64_t weight;
        int64_t max_weight;
        int64_t items;
    } const cases[]{
        {"pk($K1)", {}, 35, 288, 292, 1},
        {"pk($U1)", {}, 67, 288, 292, 1},
        {"pkh($K1)", OutputType::LEGACY, 25, 424, 428, 2},
        {"wpkh($K1)", OutputType::BECH32, 22, 106, 107, 2},
        {"combo($K1)", {}, -1, -1, -1, -1},
        {"sh(wpkh($K1))", OutputType::P2SH_SEGWIT, 23, 198, 199, 3},
        {"sh(multi(1,$K1,$K2))", OutputType::LEGACY, 23, 580, 584, 3},
        {"wsh(multi(2,$K1,$K2,$K3))", OutputType::BECH32, 34, 251, 253, 4},
        {"sh(wsh(multi(2,$K1,$K2,$K3)))", OutputType::P2SH_SEGWIT, 23, 391, 393, 5},
        // 38 bytes of script, 73 of signature.
        {"wsh(and_v(v:pk($K1),older(10)))", OutputType::BECH32, 34, 111, 111, 2},
        {"tr($X1,multi_a(2,$X1,$X2,$X3))", OutputType::BECH32M, 34, 66, 66, 1},
        {"rawtr($X1)", OutputType::BECH32M, 34, 66, 66, 1},
        {"raw(0014751e76e8199196d454941c45d1b3a323f1433bd6)", OutputType::BECH32, 22, -1, -1, -1},
        {"raw(51)", {}, 1, -1, -1, -1},
        {"addr(2MvMhrRzhzPDeU9QvbpTmybKSBGjUmC6TTu)", OutputType::LEGACY, 23, -1, -1, -1},
    };
    // The flag asks for the largest signature, 72 bytes and not 71. For wpkh that is 1 + 71 + 1 +
    // 33 = 106 or 107. Outside the witness a byte weighs four, so pkh has 4 * 106 = 424 or 428,
    // and sh(wpkh) adds 4 * 23 for its redeem script: 106 + 92 = 198.
    for (const auto& [text, kind, script, weight, max_weight, items] : cases) {
        const auto descriptor = Parse(text);
        EXPECT_EQ(descriptor->OutputKind(), kind) << text;
        EXPECT_EQ(descriptor->ScriptSize().value_or(-1), script) << text;
        EXPECT_EQ(descriptor->SatisfactionWeight(false).value_or(-1), weight) << text;
        EXPECT_EQ(descriptor->SatisfactionWeight(true).value_or(-1), max_weight) << text;
        EXPECT_EQ(descriptor->SatisfactionItems().value_or(-1), items) << text;
        EXPECT_EQ(descriptor->IsSingleType(), !text.starts_with("combo"));
        // The bracket in the prefix matters: rawtr names a key and can be solved, whereas raw
        // gives only a script.
        EXPECT_EQ(descriptor->IsSolvable(), !text.starts_with("raw(") && !text.starts_with("addr("));
    }
}

TEST_F(Descriptors, RootKeysAreThoseOfTheText)
{
    std::vector<CPubKey> pubkeys;
    std::vector<ExtPubKey> xpubs;
    // One key with a star is enough to make the whole descriptor a range.
    const auto descriptor = Parse("sh(wsh(multi(2,$K1,[01020304]$K1,$T/0/*,$T/1)))");
    EXPECT_TRUE(descriptor->IsRange());
    descriptor->CollectRootKeys(pubkeys, xpubs);
    // Repeated keys are not merged, and an origin does not make a key a different one.
    ASSERT_EQ(pubkeys.size(), 2U);
    EXPECT_EQ(pubkeys[0], pubkeys[1]);
    ASSERT_EQ(xpubs.size(), 2U);
    EXPECT_EQ(ExtPubKeyToString(xpubs[0]), Fill("$T"));
    // Both paths start at the same extended key, and the root is collected without the steps after
    // it.
    EXPECT_EQ(xpubs[0], xpubs[1]);
    EXPECT_FALSE(Parse("tr($K1,pk($T/0))")->IsRange());
}
