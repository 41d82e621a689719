// The methods that bring keys, addresses and scripts into a wallet from before output descriptors.
#include "address/address_text.h"
#include "system/files.h"
#include "test/support/full_disk.h"
#include "test/support/temporary_directory.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"
#include "util/hex.h"
#include "wallet/rpc/key_dump.h"

#include <gmock/gmock.h>

#include <thread>

using testing::HasSubstr;

namespace wallet {
namespace {

// The private key 1, its public key, and their addresses.
const std::string K = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA";
const std::string PUBKEY = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
const std::string PRIVATE_KEY_ADDRESS = "mrLPsEotA6Y4pKdxnY8hejgRa13QvAIK1c";
// The P2SH form of the witness address below. An import of K brings both of these and the plain
// key address, so tests can expect three addresses from one key.
const std::string WRAPPED = "2NAUYAHhujozruyzpsFRP63mbrdaU5wnEpN";
const std::string WITNESS = "zdrt1qw508d6qejxtdg4y5r3zarvary0c5xw7k9xu0cy";

// Fixture for a wallet made without flags, whose keys sit in the legacy key manager. The helpers
// take the wallet mutex themselves, so a test calls them without holding it.
class LegacyImports : public WalletMethodTest
{
protected:
    LegacyImports() : WalletMethodTest{/*flags=*/0}
    {
        wallet->RaiseMinVersion(LATEST_WALLET_VERSION);
        // Generates a seed and reserve keys up front, which the dump test later looks for in its
        // file as hdseed=1 and reserve=1.
        wallet->LegacyKeyManager()->SetupKeyGeneration(/*force=*/true);
    }

    IsMineResult OwnershipOf(const std::string& address)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->IsMineDestination(ParseAddress(address));
    }
    // "-" for an address that is not in the address book.
    std::string LabelOf(const std::string& address)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        const AddressBookEntry* entry = wallet->LookupAddressBookEntry(ParseAddress(address));
        return entry ? *entry->label : "-";
    }
    // `members` of one request.
    std::string Multi(const std::string& members, const std::string& options = "")
    {
        // The request gets its timestamp here, so `members` must not bring one. `options` is
        // pasted straight after the array and has to start with its own comma. The first result
        // comes back as JSON text, which lets a test compare success, warnings and errors in one
        // go.
        return Call(importmulti(), "[[{" + members + R"(,"timestamp":"now"}])" + options + "]")[size_t{0}]
            .Write();
    }

    const TemporaryDirectory folder;
};

TEST_F(LegacyImports, AKeyBringsItsPaymentsAndKeepsItsLabels)
{
    // The payment is in a block before the key is known, so the balance of 2 below can only come
    // from the rescan that the import does by default.
    chain.Connect({Pay({}, {{2, ScriptForDestination(ParseAddress(WITNESS))}})});
    EXPECT_EQ(CallText(importprivkey(), "[" + Quoted(K) + R"(,"a b%c"])"), "null");
    EXPECT_EQ(Trusted(), 2);
    // The same key again, with a null label and no rescan. The labels from the first import have
    // to survive this.
    CallText(importprivkey(), "[" + Quoted(K) + ",null,false]");
    for (const std::string& address : {PRIVATE_KEY_ADDRESS, WRAPPED, WITNESS}) {
        EXPECT_EQ(OwnershipOf(address), ISMINE_SPENDABLE);
        EXPECT_EQ(LabelOf(address), "a b%c");
        EXPECT_EQ(Call(dumpprivkey(), "[" + Quoted(address) + "]").get_str(), K);
    }
    EXPECT_TRUE(Reload());
    EXPECT_EQ(OwnershipOf(WRAPPED), ISMINE_SPENDABLE);
    // A cut-off key fails as badly encoded. The address in the next check belongs to the bare
    // script 51, which has no key behind it.
    EXPECT_EQ(CallError(importprivkey(), R"(["cMahea"])"), "-5 Invalid private key encoding");
    EXPECT_EQ(CallError(dumpprivkey(), R"(["2ND8PB9RrfCaAcjfjP1Y6nAgFd9zWHYX4DN"])"),
              "-3 Address does not refer to a key");
}

TEST_F(LegacyImports, WatchedScriptsLastOrTheCallFails)
{
    CallText(importpubkey(), "[" + Quoted(PUBKEY) + R"(,"watched",false])");
    // The fourth argument asks for the P2SH address of the script too. That is the last address in
    // the list below.
    CallText(importaddress(), R"(["51","",false,true])");
    const std::string p2qr = "zdrtqr1xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjst3nfu4";
    CallText(importaddress(), "[" + Quoted(p2qr) + R"(,"",false])");
    EXPECT_TRUE(Reload());
    for (const std::string& address :
         {PRIVATE_KEY_ADDRESS, WRAPPED, WITNESS, p2qr, std::string{"2NR1IS5FbsHwZvvuoV5P4lAwTs6fCZMV0ZN"}}) {
        // Ownership is a set of bits, so the watched bit is masked out and compared with zero
        // instead of testing the whole value for equality.
        EXPECT_NE(OwnershipOf(address) & ISMINE_WATCHED, 0) << address;
    }
    EXPECT_EQ(CallError(dumpprivkey(), "[" + Quoted(PRIVATE_KEY_ADDRESS) + "]"),
              "-4 Private key for address " + PRIVATE_KEY_ADDRESS + " is not known");
    // The private key arrives for an address that is already watched. Afterwards the ownership is
    // exactly spendable, with no watched bit left beside it.
    EXPECT_EQ(CallText(importprivkey(), "[" + Quoted(K) + R"(,"",false])"), "null");
    EXPECT_EQ(OwnershipOf(PRIVATE_KEY_ADDRESS), ISMINE_SPENDABLE);
    // The p2sh flag makes sense for a script only, since an address already fixes its own form.
    // The text "0" is no address, and as a single digit no whole byte of hex either.
    for (const auto& [params, error] : std::initializer_list<std::pair<std::string, std::string>>{
             {Quoted(PRIVATE_KEY_ADDRESS) + R"(,"",false,true)",
              "-5 Cannot use the p2sh flag with an address - use a script instead"},
             {R"("0","",false)", "-5 Invalid Quorvane address or script"},
         }) {
        EXPECT_EQ(CallError(importaddress(), "[" + params + "]"), error);
    }

    // With a failing store the call has to report an error. Success here would promise a watched
    // script that is gone after the next load.
    store->FailWrite(3);
    EXPECT_EQ(CallError(importaddress(), R"(["52","",false])"), "-4 Error adding address to wallet");
}

TEST_F(LegacyImports, RescansAreRefusedWithoutOldBlocksAndDuringOthers)
{
    // Holds the rescan reservation until the end of the test, so each call below meets a wallet
    // that is already scanning.
    RescanReserver other{*wallet};
    ASSERT_TRUE(other.tryReserve());
    const std::string busy = "-4 Wallet is currently rescanning. Abort existing rescan or wait.";
    EXPECT_EQ(CallError(importaddress(), R"(["51"])"), busy);
    // Even an empty batch is refused, because the rescan option defaults to true. With rescan
    // false the same batch goes through while the reservation is still held.
    EXPECT_EQ(CallError(importmulti(), "[[]]"), busy);
    EXPECT_EQ(CallText(importmulti(), R"([[],{"rescan":false}])"), "[]");
    // Block 0 is now no longer stored. The reservation is still taken, yet the answer is about
    // pruning, so that check comes before the one for a running rescan.
    chain.first_stored_height = 1;
    EXPECT_TRUE(CallError(importprivkey(), "[" + Quoted(K) + "]")
                    .starts_with("-4 Rescan is disabled when blocks are pruned. Import with rescan=false"));
}

TEST_F(LegacyImports, ADumpBringsEveryKeyAndScriptIntoAnotherWallet)
{
    // The label holds a space and a percent sign, the two characters that would break a line of
    // the dump if they were written as they are.
    CallText(importprivkey(), "[" + Quoted(K) + R"(,"a b%c",false])");
    CallText(importaddress(), R"(["51","",false])");
    const std::string path = (folder.Path() / "d.txt").string();
    EXPECT_EQ(Call(dumpwallet(), "[" + Quoted(path) + "]")["filename"].get_str(), path);
    // The file holds private keys in plain text, so nobody but its owner may read or write it.
    EXPECT_EQ(std::filesystem::status(path).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    const std::string text = ReadWholeFile(path).second;
    // A line is the key, its time, its attributes and, after the #, its addresses. The space
    // becomes %20 and the percent sign %25, so "a b%c" is written as a%20b%25c. The time is one
    // second after the epoch.
    EXPECT_THAT(text, HasSubstr("\n" + K + " 1970-01-01T00:00:01Z label=a%20b%25c # addr=" +
                                PRIVATE_KEY_ADDRESS + "," + WRAPPED + "," + WITNESS + "\n"));
    EXPECT_THAT(text,
                HasSubstr("\n51 1970-01-01T00:00:01Z script=1 # addr=2NR1IS5FbsHwZvvuoV5P4lAwTs6fCZMV0ZN\n"));
    EXPECT_THAT(text, HasSubstr(" hdseed=1 # addr="));
    EXPECT_THAT(text, HasSubstr(" reserve=1 # addr="));
    // An existing file is never overwritten, as it may be the sole copy of other keys.
    EXPECT_EQ(CallError(dumpwallet(), "[" + Quoted(path) + "]"),
              "-8 " + path +
                  " already exists. If you are sure this is what you want, move it out of the way first");

    // Taken before the wallet is replaced, for comparison with what the second wallet holds after
    // the import.
    std::set<CKeyID> keys = wallet->LegacyKeyManager()->ListKeyIds();
    wallet->DetachFromChain();
    // A fresh store, so whatever the second wallet knows must have come through the file.
    store = std::make_shared<MemoryStore>();
    wallet = std::make_shared<CWallet>(&chain, "other", std::make_unique<MemoryDatabase>(store));
    ASSERT_TRUE(Attach());
    EXPECT_EQ(CallText(importwallet(), "[" + Quoted(path) + "]"), "null");
    // Importing the same file again must succeed and change nothing.
    EXPECT_EQ(CallText(importwallet(), "[" + Quoted(path) + "]"), "null");
    // Equal sets mean that seed and reserve keys came across too, and that the new wallet has no
    // key of its own besides them.
    EXPECT_EQ(wallet->LegacyKeyManager()->ListKeyIds(), keys);
    EXPECT_TRUE(wallet->LegacyKeyManager()->HasScript(ScriptId{CScript{} << OP_1}));
    EXPECT_EQ(LabelOf(PRIVATE_KEY_ADDRESS), "a b%c");
    // The label goes to the plain key address alone, unlike importprivkey, which labels all three
    // forms.
    EXPECT_EQ(LabelOf(WITNESS), "-");
}

TEST_F(LegacyImports, ADumpThatDoesNotFitLeavesNoFile)
{
    const std::string path = (folder.Path() / "d.txt").string();
    {
        // The disk stays full only within this block. The check that the partial file is gone runs
        // afterwards, and a leftover would make the next dump to this path fail as already
        // existing.
        const FullDisk disk{200};
        EXPECT_EQ(CallError(dumpwallet(), "[" + Quoted(path) + "]"),
                  "-4 Failed while writing wallet dump file");
    }
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(LegacyImports, DumpsOfPeopleAndOtherSystemsAreUnderstood)
{
    const std::string path = (folder.Path() / "d.txt").string();
    // A file as an editor or another system might leave it: CRLF line ends, a leading space, a
    // commented key, a key without a time, an empty line and a last line without an end.
    ASSERT_TRUE(WriteWholeFile(path, " " + K + " 0\r\n# " + K + " 0\r\n" + K + "\r\n\r\n" + K +
                                         " 2023-11-14T22:13:20Z change=1 label=%41%zz%4 #label=x\r\n51"));
    CallText(importwallet(), "[" + Quoted(path) + "]");
    // %41 decodes to A, %zz is not hex and comes out as 3, and the incomplete %4 stays as it is.
    // The label after the # is ignored, and change=1 does not keep the real label from being set.
    EXPECT_EQ(LabelOf(PRIVATE_KEY_ADDRESS), "A3%4");
    EXPECT_EQ(OwnershipOf(PRIVATE_KEY_ADDRESS), ISMINE_SPENDABLE);
    EXPECT_EQ(CallError(importwallet(), "[" + Quoted(folder.Path().string()) + "]"),
              "-8 Cannot open wallet dump file");
    // The two UTF-8 bytes of é, c3 and a9, are escaped one by one, while 7f passes unchanged.
    EXPECT_EQ(EscapeDumpLabel("é\x7f"), "%c3%a9\x7f");
}

TEST_F(LegacyImports, ADumpIsReadWhileOthersUseTheWallet)
{
    const std::string path = (folder.Path() / "d.txt").string();
    // One line of three million characters that is no key comes first, so the import reports
    // progress several times before it reaches the real key at the end.
    ASSERT_TRUE(WriteWholeFile(path, std::string(3'000'000, 'a') + "\n" + K + " 0\n"));
    int reports = 0;
    chain.on_progress = [&] {
        ++reports;
        // A mutex belongs to a thread, so the attempt must come from another one. On the importing
        // thread it would prove nothing. Joining at once keeps the reports in order.
        std::thread{[&] {
            EXPECT_TRUE(UniqueLock(wallet->m_wallet_mutex, /*try_only=*/true).owns_lock()) << reports;
        }}.join();
    };
    CallText(importwallet(), "[" + Quoted(path) + "]");
    EXPECT_GT(reports, 3);
    EXPECT_EQ(OwnershipOf(PRIVATE_KEY_ADDRESS), ISMINE_SPENDABLE);
}

TEST_F(LegacyImports, RequestsTakeOnlyWhatTheirOutputNeeds)
{
    // Left open inside the address string. Each request appends the address and closes both the
    // string and the object.
    const std::string address = R"("scriptPubKey":{"address":")";
    const std::string missing = "Some private keys are missing, outputs will be considered watchonly. If "
                                "this is intentional, specify "
                                "the watchonly flag.";
    const std::string non_solvable =
        ". If this is intentional, don't provide any keys, pubkeys, witnessscript, "
        "or redeemscript.";
    // An output of 1-of-1 with the key, wrapped; the redeem script of another output.
    const std::string multisig = "5121" + PUBKEY + "51ae";
    // The hex reads as OP_1 (51), a push of 33 bytes (21), the key, OP_1 again and
    // OP_CHECKMULTISIG (ae).
    const std::vector<unsigned char> bytes = ParseHexBytes(multisig);
    const std::string p2sh = DestinationToAddress(ScriptHash{CScript(bytes.begin(), bytes.end())});
    // Each request succeeds with warnings instead of failing. They share one wallet, and only the
    // last one carries a private key, which is why the address is spendable afterwards.
    const std::tuple<std::string, std::vector<std::string>> cases[]{
        {address + p2sh + R"("},"redeemscript":"51")",
         {"Importing as non-solvable: redeemScript does not match the scriptPubKey" + non_solvable}},
        {address + PRIVATE_KEY_ADDRESS + R"("},"redeemscript":"51")",
         {missing, "Importing as non-solvable: some required keys are missing" + non_solvable}},
        {address + p2sh + R"("},"redeemscript":")" + multisig + R"(","pubkeys":[")" + PUBKEY + "\"]",
         {missing,
          "Ignoring public key \"751e76e8199196d454941c45d1b3a323f1433bd6\" as it doesn't appear inside "
          "P2PKH or P2WPKH."}},
        {address + PRIVATE_KEY_ADDRESS + R"("},"redeemscript":"51","watchonly":true,"keys":[")" + K + "\"]",
         {"All private keys are provided, outputs will be considered spendable. If this is intentional, do "
          "not "
          "specify the watchonly flag.",
          "Ignoring redeemscript as this is not a P2SH script."}},
    };
    for (const auto& [request, warnings] : cases) {
        // Built as JSON so that the quotes inside a warning are escaped just as in the answer. The
        // order of the warnings counts.
        UniValue expected = UniValue::Array();
        for (const std::string& warning : warnings) expected.Append(warning);
        EXPECT_EQ(Multi(request), R"({"success":true,"warnings":)" + expected.Write() + "}");
    }
    EXPECT_EQ(OwnershipOf(PRIVATE_KEY_ADDRESS), ISMINE_SPENDABLE);
    // The key is in the wallet since the last case, so asking merely to watch its address is now
    // an error. The quote in the message appears escaped because Multi returns JSON text.
    EXPECT_THAT(Multi(address + PRIVATE_KEY_ADDRESS + "\"}"),
                HasSubstr("\\\"). If an earlier import was cut off, import the missing keys"));
}

TEST_F(LegacyImports, RequestsThatContradictThemselvesFailAlone)
{
    const std::string script = R"("scriptPubKey":"51")";
    // An empty label or descriptor still counts as given, and a number for internal is a wrong
    // type. The last case needs the raw string delimiter because its own text contains a
    // parenthesis followed by a quote.
    const std::pair<std::string, std::string> cases[]{
        {script + R"(,"internal":true,"label":"")", "Internal addresses should not have a label"},
        {script + R"(,"internal":7)", "Missing required fields"},
        {script + R"(,"desc":"")", "Both a descriptor and a scriptPubKey should not be provided."},
        {R"("label":"")", "Either a descriptor or scriptPubKey must be provided."},
        {R"("scriptPubKey":"6a")", "Internal must be set to true for nonstandard scriptPubKey imports."},
        {script + R"(,"range":1)", "Range should not be specified for a non-descriptor import"},
        {script + R"(,"keypool":true)",
         "Keys can only be imported to the keypool when private keys are disabled"},
        {R"-("desc":"raw(51)")-", "Missing checksum"},
    };
    for (const auto& [request, message] : cases) EXPECT_THAT(Multi(request), HasSubstr(message));
    // A missing timestamp fails the whole call with an error, where the cases above fail inside
    // the result of their own request.
    EXPECT_EQ(CallError(importmulti(), "[[{" + script + R"(,"timestamp":0},{"scriptPubKey":"52"}]])"),
              "-3 Missing required timestamp field for key");
    EXPECT_EQ(OwnershipOf("2NR1IS5FbsHwZvvuoV5P4lAwTs6fCZMV0ZN"), ISMINE_NO);
}

TEST_F(LegacyImports, DescriptorsBecomePlainKeys)
{
    FlatSigningProvider keys;
    std::string error;
    const std::string xpub =
        "tpubD6NzVbkrYhZ4XgiXtGrdW5XDAPFCL9h7we1vwNCpn8tGbBcgfVYjXyhWo4E1xkh56hjod1RhGjxbaTLV3X4F"
        "yWuejifB9jusQ46QzG87VKp";
    // Parses the text and prints it again with its checksum, since an import without one is
    // refused. If parsing yields nothing, at(0) throws and the test fails.
    const auto with_checksum = [&](const std::string& text) {
        return R"("desc":")" + ParseDescriptorString(text, keys, error).at(0)->PublicText() + "\"";
    };
    EXPECT_EQ(Multi(with_checksum("wpkh(" + xpub + "/*)") + R"(,"range":[5,7],"watchonly":true)"),
              R"({"success":true})");
    // The range includes both ends, so 5, 6 and 7 give three keys. Each leaves its output script
    // and its bare key script, 3 * 2 = 6.
    EXPECT_EQ(wallet->LegacyKeyManager()->WatchedScripts().size(), 6u); // outputs and bare keys
    // A hardened step such as 1h cannot be derived from an extended public key, so there is
    // nothing to expand.
    EXPECT_THAT(Multi(with_checksum("pkh(" + xpub + "/1h)") + R"(,"watchonly":true)"),
                HasSubstr("Cannot expand descriptor."));
    EXPECT_THAT(Multi(with_checksum("tr(" + xpub + "/1)")),
                HasSubstr("Bech32m descriptors cannot be imported into legacy wallets"));
}

} // namespace
} // namespace wallet
