/*
 * Imports descriptors through importdescriptors and checks the result of each request, what
 * listdescriptors shows afterwards and what a rescan finds. WithChecksum turns a plain descriptor
 * into the form the method accepts, and Import or ImportError send it as a single request. Faults
 * of one descriptor arrive inside its result, while faults of the whole call are thrown and are
 * read with CallError. The fixture with private keys disabled serves the tests that watch
 * addresses and rescan old blocks.
 */
#include "address/address_text.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include <gmock/gmock.h>

namespace wallet {
namespace {

// The descriptors with private keys derive from this one key, so a test can find its own entries
// in a private listing by this text.
const std::string TPRV = "tprv8ZgxMBicQKsPeDgjzdC36fs6bMjGApWDNLR9erAXMs5skhMv36j9MV5ecvfavji5khqjWaWSFhN3YcC"
                         "UUdiKH6isR4Pwy3U5y5egd"
                         "dBr16m";
const std::string TWO_BRANCHES = "wpkh(" + TPRV + "/<0;1>/*)#g94m5rag";

class DescriptorImports : public WalletMethodTest
{
protected:
    // Parses the descriptor and prints it again, since the printed form carries the checksum. If
    // private keys were found, the private form is needed, as the public one would drop them and
    // import a watching descriptor instead.
    static std::string WithChecksum(const std::string& descriptor)
    {
        FlatSigningProvider keys;
        std::string error;
        const auto parsed = ParseDescriptorString(descriptor, keys, error);
        EXPECT_FALSE(parsed.empty()) << error;
        std::string text;
        if (!keys.key_map.empty()) {
            EXPECT_TRUE(parsed.front()->PrivateText(keys, text));
            return text;
        }
        return parsed.front()->PublicText();
    }
    // `members` follow the descriptor.
    UniValue Import(const std::string& descriptor, const std::string& members)
    {
        const UniValue results =
            Call(importdescriptors(), R"([[{"desc":")" + descriptor + R"(",)" + members + "}]]");
        return results[size_t{0}];
    }
    // A refused descriptor does not make the call fail, so the code and message are taken from its
    // result, in the form that CallError gives for thrown errors.
    std::string ImportError(const std::string& descriptor, const std::string& members)
    {
        const UniValue result = Import(descriptor, members);
        if (result["success"].get_bool()) return "no error";
        return result["error"]["code"].get_number_text() + " " + result["error"]["message"].get_str();
    }
};

class WatchingDescriptorImports : public DescriptorImports
{
protected:
    WatchingDescriptorImports() { wallet->SetWalletFlag(WALLET_FLAG_DISABLE_PRIVATE_KEYS); }
};

TEST_F(DescriptorImports, TwoBranchesReceiveAndGiveChange)
{
    // This key belongs to no descriptor and causes the single warning of listdescriptors checked
    // below.
    wallet->GetNewP2QRDestination("");
    // Set by hand to see that a successful import clears it.
    wallet->SetWalletFlag(WALLET_FLAG_BLANK_WALLET);
    const UniValue result = Import(TWO_BRANCHES, R"("active":true,"timestamp":"now")");
    EXPECT_EQ(result.Write(),
              R"({"success":true,"warnings":["Range not given, using default keypool range"]})");

    EXPECT_FALSE(wallet->IsWalletFlagSet(WALLET_FLAG_BLANK_WALLET));

    size_t active = 0;
    const UniValue listed = Call(listdescriptors(), "[true]");
    for (const UniValue& entry : listed["descriptors"].get_array()) {
        if (!entry["desc"].get_str().starts_with("wpkh(" + TPRV)) continue;
        EXPECT_TRUE(entry["active"].get_bool());
        // The first match must be the receiving branch and the second the change branch. The
        // increment happens after the comparison: 0 == 1 is false for the first, 1 == 1 is true
        // for the second.
        EXPECT_EQ(entry["internal"].get_bool(), active++ == 1);
        EXPECT_EQ(entry["range"].Write(), "[0,2]");
        EXPECT_EQ(entry["next_index"], entry["next"]);
    }
    EXPECT_EQ(active, 2u);
    EXPECT_EQ(listed["warnings"].size(), 1u) << "the post-quantum key is not in the list";
    // Importing a known descriptor again updates it, and its range may grow but not leave out
    // indexes already covered. [5,7] would drop 0 to 2.
    EXPECT_EQ(ImportError(TWO_BRANCHES, R"("range":[5,7],"timestamp":"now")"),
              "-8 new range must include current range = [0,2]");
}

TEST_F(DescriptorImports, ADescriptorOfAnotherSpellingIsThereAfterARestart)
{
    // In miniscript pk(K) is short for c:pk_k(K), so one script has two spellings. The wallet must
    // find the descriptor again after loading, whichever spelling it was given.
    for (const std::string& descriptor :
         {"wsh(c:pk_k(" + TPRV + "/1h))", "tr(" + TPRV + ",c:pk_k(" + TPRV + "/*h))"}) {
        EXPECT_EQ(ImportError(WithChecksum(descriptor), R"("timestamp":"now")"), "no error");
    }
    const std::string listed = CallText(listdescriptors());
    EXPECT_TRUE(Reload());
    EXPECT_EQ(CallText(listdescriptors()), listed);
}

TEST_F(DescriptorImports, WarnOfAddressesThatLoseWhatTheyReceive)
{
    const auto warnings = [&](const std::string& descriptor) {
        // Neither descriptor below has a wildcard, so no warning about a missing range can mix
        // into the count.
        return Import(WithChecksum(descriptor), R"("timestamp":"now")")["warnings"].size();
    };
    EXPECT_EQ(warnings("sh(wsh(pk(" + TPRV + "/1h)))"), 1u);
    EXPECT_EQ(warnings("sh(multi(1," + TPRV + "/1h))"), 0u);
}

TEST_F(DescriptorImports, RefusesWhatContradictsItself)
{
    const std::string single = WithChecksum("pkh(" + TPRV + "/1)");
    const std::string ranged = WithChecksum("pkh(" + TPRV + "/*)");
    const std::string combo = WithChecksum("combo(" + TPRV + "/*)");
    // Holds a bare public key, so there is nothing in it to sign with.
    const std::string foreign =
        WithChecksum("pkh(0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798)");
    // Each row has a descriptor, the extra members and the expected error. A single number as
    // range means an inclusive end: 2 covers 0 to 2, so a next_index of 3 is the first one
    // outside. 2147483647 is the largest signed 32-bit number and is already refused as an end.
    const std::tuple<std::string, std::string, std::string> cases[]{
        {"pkh(" + TPRV + "/1)", "", "-5 Missing checksum"},
        {TWO_BRANCHES, R"("internal":false)",
         "-5 Cannot have multipath descriptor while also specifying 'internal'"},
        {TWO_BRANCHES, R"("label":"")", "-8 Multipath descriptors should not have a label"},
        {single, R"("range":1)", "-8 Range should not be specified for an un-ranged descriptor"},
        {single, R"("active":true)", "-8 Active descriptors must be ranged"},
        {single, R"("internal":true,"label":"")", "-8 Internal addresses should not have a label"},
        {single, R"("label":"*")", "-11 Invalid label name"},
        {ranged, R"("range":[5,3])", "-8 Range specified as [begin,end] must not have begin after end"},
        {ranged, R"("range":[2147483647,2147483647])", "-8 End of range is too high"},
        {ranged, R"("range":2,"next_index":3)", "-8 next_index is out of range"},
        {ranged, R"("range":2,"label":"x")", "-8 Ranged descriptors should not have a label"},
        {combo, R"("active":true)", "-4 Combo descriptors cannot be set to active"},
        {foreign, "",
         "-4 Cannot import descriptor without private keys to a wallet with private keys enabled"},
    };
    // Counted before the refusals, because the wallet has descriptors of its own; a refused import
    // must leave none behind.
    const size_t before = Call(listdescriptors())["descriptors"].size();
    for (const auto& [descriptor, members, error] : cases) {
        // Adds the comma only behind members that exist, so that an empty row still gives valid
        // JSON.
        EXPECT_EQ(ImportError(descriptor, members + (members.empty() ? "" : ",") + R"("timestamp":"now")"),
                  error);
    }
    EXPECT_EQ(Call(listdescriptors())["descriptors"].size(), before);
    // "x" is no descriptor, yet the complaint is about the timestamp: that is checked first and
    // fails the whole call, hence CallError.
    EXPECT_EQ(CallError(importdescriptors(), R"([[{"desc":"x"}]])"),
              "-3 Missing required timestamp field for key");
    EXPECT_EQ(CallError(importdescriptors(), R"([[{"desc":"x","timestamp":null}]])"),
              "-3 Expected number or \"now\" timestamp value for key. got type null");
}

TEST_F(WatchingDescriptorImports, FindWhatWasPaidBefore)
{
    // Connected before the import, when the wallet does not know the script. It must be the script
    // of the address imported below, and timestamp 0 makes the rescan go back far enough to find
    // it.
    const TransactionRef payment = Pay({}, {{3, foreign}});
    chain.Connect({payment});
    const std::string address = DestinationToAddress(PKHash{Blob160{}});
    const std::string descriptor = WithChecksum("addr(" + address + ")");
    EXPECT_EQ(ImportError(WithChecksum("pkh(" + TPRV + "/1)"), R"("timestamp":0)"),
              "-4 Cannot import private keys to a wallet with private keys disabled");

    EXPECT_EQ(Import(descriptor, R"("timestamp":0,"label":"old")").Write(), R"({"success":true})");
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_TRUE(wallet->GetWalletTx(payment->GetHash()));
    EXPECT_EQ(wallet->ListAddrBookAddresses(CWallet::AddrBookFilter{"old"}).size(), 1u);
    // The scan must give up its reservation when it ends, or later scans would be refused.
    EXPECT_FALSE(wallet->Scan().scanning);
}

// As with milliseconds: blocks from before a wallet's first key are passed over.
TEST_F(WatchingDescriptorImports, AreNeverYoungerThanTheChain)
{
    const int64_t time = 1'800'000'000;
    chain.Connect({}, time);
    const std::string descriptor = WithChecksum("addr(" + DestinationToAddress(PKHash{Blob160{}}) + ")");
    // This is the chain's time times 1000, as a caller using milliseconds would send it. Stored as
    // it stands, it would lie far in the future and make the wallet skip blocks that pay the
    // descriptor, so it is limited to the chain's time.
    EXPECT_EQ(ImportError(descriptor, R"("timestamp":1800000000000)"), "no error");
    const UniValue listed = Call(listdescriptors());
    for (const UniValue& entry : listed["descriptors"].get_array()) {
        EXPECT_LE(entry["timestamp"].get_int<int64_t>(), time);
    }
}

TEST_F(DescriptorImports, AreWholeWhenTheyTakeManySteps)
{
    const std::string descriptor = WithChecksum("wpkh(" + TPRV + "/7/*)");
    // Both ends are included, which makes 2500 - 5 + 1 = 2496 scripts. The range listed afterwards
    // must span them all, not just the part of one step.
    EXPECT_EQ(ImportError(descriptor, R"("range":[5,2500],"next_index":6,"timestamp":"now")"), "no error");
    const UniValue listed = Call(listdescriptors());
    std::string ranges;
    // The wallet lists other descriptors too, so the ranges are joined and searched.
    for (const UniValue& entry : listed["descriptors"].get_array()) ranges += entry["range"].Write();
    EXPECT_THAT(ranges, testing::HasSubstr("[5,2500]"));
}

TEST_F(WatchingDescriptorImports, AreNotCompleteWhenTheNodeStopsMeanwhile)
{
    chain.is_stopping = true;
    const std::string descriptor = WithChecksum("addr(" + DestinationToAddress(PKHash{Blob160{}}) + ")");
    // The interrupted scan fails the call as a whole, because no single result could be called
    // complete.
    EXPECT_EQ(CallError(importdescriptors(), R"([[{"desc":")" + descriptor + R"(","timestamp":0}]])"),
              "-1 Rescan aborted by user.");
}

TEST_F(WatchingDescriptorImports, ReportWhatAnUnreadableBlockMayHide)
{
    const uint256 lost = chain.Connect({}, 1'800'000'000).data.GetHash();
    // A later block keeps the timestamp 1800007201 below in the chain's past; timestamps beyond
    // the chain's time are limited, as tested above.
    chain.Connect({}, 1'900'000'000);
    chain.unreadable = lost;
    const std::string descriptor = WithChecksum("addr(" + DestinationToAddress(PKHash{Blob160{}}) + ")");
    const auto request = [&](const char* time) {
        return R"({"desc":")" + descriptor + R"(","timestamp":)" + time + "}";
    };
    // A key may have been paid up to 7200 seconds before its timestamp. For the first request the
    // lost block at 1800000000 is later than its key and may matter. For the second, 1800007201 -
    // 7200 = 1800000001 is just after that block, so it succeeds. The third has no descriptor and
    // fails alone; results keep the order of the requests.
    const UniValue results = Call(importdescriptors(), "[[" + request("1700000000") + "," +
                                                           request("1800007201") + R"(,{"timestamp":0}]])");
    EXPECT_EQ(
        results[size_t{0}]["error"]["message"].get_str(),
        "Rescan failed for descriptor with timestamp 1700000000. There was an error reading a block from "
        "time 1800000000, which is after or within 7200 seconds of key creation, and could contain "
        "transactions pertaining to the desc. As a result, transactions and coins using this desc may "
        "not appear in the wallet. This error could potentially caused by data corruption. If the issue "
        "persists you may want to reindex (see -reindex option).");
    EXPECT_TRUE(results[size_t{1}]["success"].get_bool());
    EXPECT_EQ(results[size_t{2}]["error"]["message"].get_str(), "Descriptor not found.");
}

} // namespace
} // namespace wallet
