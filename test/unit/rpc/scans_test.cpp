/*
 * Checks the calls that search coins, block filters and the activity of blocks and mempool by
 * descriptor, and the slot that lets one scan run at a time. The chain starts with 119 blocks
 * whose coins pay to the open address, and the heights and sums expected here follow from that.
 * The filter tests add an index in memory, caught up before a test begins and taken down after it.
 * The slot is tested alone, with lambdas in place of a real scan.
 */
#include "index/block_filter_registry.h"
#include "rpc/scan_slot.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/hex.h"

#include <thread>

namespace {

class Scans : public RpcNodeTest
{
protected:
    // The scan object of what everything here pays to.
    static std::string OpenOutputs() { return ArrayOf("addr(" + std::string{OPEN_ADDRESS} + ")"); }
    // Scan objects of an address that only this transaction pays to.
    static std::string AddressOf(const UniValue& output) { return ArrayOf(output["desc"].get_str()); }
};

// An index of block filters that has caught up.
class FilterScans : public Scans
{
protected:
    FilterScans()
    {
        const IndexServices services{*chain.chainman, chain.signals, [](const std::string&) {}};
        CreateBlockFilterIndex(services, BlockFilterType::BASIC, {.in_memory = true});
        BlockFilterIndex& index = *FindBlockFilterIndex(BlockFilterType::BASIC);
        EXPECT_TRUE(index.Initialize());
        // The sync runs in the background, and the loop gives way to it until it is done. Without
        // the wait a test could ask for filters that don't exist yet.
        index.StartBackgroundSync();
        while (!index.Summarize().synced) std::this_thread::yield();
    }
    ~FilterScans() override
    {
        // The order counts: stop the sync, let queued notices run out, and destroy the index last,
        // so that none of them finds it gone.
        FindBlockFilterIndex(BlockFilterType::BASIC)->StopSync();
        chain.signals.SyncWithValidationInterfaceQueue(); // it may be hearing of a block
        DestroyAllBlockFilterIndexes();
    }
};

} // namespace

TEST(ScanSlotTest, OneScanRunsAndHearsOfItsEnd)
{
    ScanSlot slot;
    const auto report = [&] { return UniValue{slot.m_percent.load()}; };
    const auto ask = [&](const char* action) {
        return slot.Handle(
            action, [] { return UniValue{}; }, report);
    };
    EXPECT_TRUE(ask("status").IsNull());
    EXPECT_EQ(ask("abort"), UniValue{false});
    // The scan runs inside Handle, so its checks see the slot while it is taken. They call Handle
    // again from the same thread, which would hang if an ordinary mutex were held during the scan.
    slot.Handle(
        "start",
        [&]() -> UniValue {
            slot.m_percent = 7;
            EXPECT_EQ(ask("status"), UniValue{7});
            EXPECT_FALSE(slot.IsAborted());
            EXPECT_EQ(ask("abort"), UniValue{true});
            EXPECT_TRUE(slot.IsAborted());
            // The scan hasn't ended yet, so a second abort also says true and another start is
            // refused.
            EXPECT_EQ(ask("abort"), UniValue{true});
            EXPECT_THROW(ask("start"), UniValue);
            return {};
        },
        report);
    EXPECT_TRUE(ask("status").IsNull());
    // A scan that fails makes room for the next, which nobody has aborted.
    const auto fail = [&]() -> UniValue {
        EXPECT_FALSE(slot.IsAborted());
        throw std::runtime_error{"x"};
    };
    // The second try shows that the exception freed the slot. Had it stayed taken, a UniValue
    // would be thrown instead.
    EXPECT_THROW(slot.Handle("start", fail, report), std::runtime_error);
    EXPECT_THROW(slot.Handle("start", fail, report), std::runtime_error);
}

TEST_F(Scans, CoinsAreFoundByDescriptor)
{
    const UniValue found = Call("scantxoutset", R"(["start",)" + OpenOutputs() + "]");
    EXPECT_EQ(found["success"], UniValue{true});
    // Each of the 119 blocks left one coin of 50, which makes the total of 5950.
    EXPECT_EQ(found["txouts"], UniValue{119});
    EXPECT_EQ(found["total_amount"].Write(), "5950.00000000");
    ASSERT_EQ(found["unspents"].size(), 119u);
    std::vector<uint256> txids;
    for (const UniValue& coin : found["unspents"].get_array()) {
        txids.push_back(*ParseUint256Hex(coin["txid"].get_str()));
        // The tip is block 119, so a coin of height h has 119 - h + 1 confirmations. Block 1 has
        // 119 and block 119 has 1; the sum is 120 both times.
        EXPECT_EQ(coin["height"].get_int<int>() + coin["confirmations"].get_int<int>(), 120);
    }
    EXPECT_TRUE(std::is_sorted(txids.begin(), txids.end()));

    EXPECT_TRUE(Call("scantxoutset", R"(["status"])").IsNull());
    EXPECT_EQ(Call("scantxoutset", R"(["abort"])"), UniValue{false});
    EXPECT_EQ(Call("scantxoutset", R"(["start",[]])")["total_amount"].Write(), "0.00000000");
    EXPECT_EQ(ErrorOf("scantxoutset", R"(["start"])"),
              "-1 scanobjects argument is required for the start action");
    EXPECT_EQ(ErrorOf("scantxoutset", R"(["Start"])"), "-8 Invalid action 'Start'");
    // The raw string needs the delimiter x, because the closing parenthesis and quote after raw(51
    // would end it early. From 0 to 1000000 there are 1,000,001 positions.
    EXPECT_EQ(ErrorOf("scantxoutset", R"x(["start",[{"desc":"raw(51)","range":[0,1000000]}]])x"),
              "-8 Range is too large");
}

// A key in the first scan object makes the text richer than what the script says.
TEST_F(Scans, ACoinIsDescribedWithTheKeysOfItsScanObject)
{
    const std::string key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    // Hashes a script that pushes the key and checks a signature, which is what sh(pk(key))
    // describes. The raw form below names the same output by its hash alone.
    const ScriptId redeem_script{ScriptFromParts(ParseHexBytes(key), OP_CHECKSIG)};
    const std::vector<unsigned char> hash{redeem_script.begin(), redeem_script.end()};
    FundScript(*coins[0], ScriptFromParts(OP_HASH160, hash, OP_EQUAL));
    const auto describe = [&](const std::string& objects) {
        const UniValue found = Call("scantxoutset", R"(["start",)" + objects + "]");
        const std::string text = found["unspents"][size_t{0}]["desc"].get_str();
        // Cuts off the checksum that follows the # in a descriptor.
        return text.substr(0, text.find('#'));
    };
    const std::string raw = "raw(a914" + BytesToHex(hash) + "87)";
    const std::string with_key = "sh(pk(" + key + "))";
    // Both objects match the same output, so their order decides the text. The 751e76e8 is the
    // start of the hash of the key.
    EXPECT_EQ(describe("[\"" + with_key + "\",\"" + raw + "\"]"), "sh(pk([751e76e8]" + key + "))");
    EXPECT_EQ(describe("[\"" + raw + "\",\"" + with_key + "\"]").substr(0, 5), "addr(");
}

TEST_F(FilterScans, BlocksAreFoundByTheirFilters)
{
    const auto funding =
        FundScript(*coins[0], ScriptFromParts(OP_HASH160, std::vector<unsigned char>(20, 7), OP_EQUAL));
    // The index hears of the blocks late.
    chain.signals.EnqueueCallback([] { std::this_thread::sleep_for(std::chrono::milliseconds{200}); });
    // These are blocks 121 and 122, after the payment in 120. Their notices queue up behind the
    // sleeping callback, so the scan has to wait for the index or it would end short of 122.
    chain.MineBlocks(2);
    const std::string scan_object =
        ArrayOf("raw(a914" + BytesToHex(std::vector<unsigned char>(20, 7)) + "87)");

    const UniValue found = Call("scanblocks", R"({"action":"start","scanobjects":)" + scan_object +
                                                  R"(,"start_height":118,"filter_false_positives":true})");
    EXPECT_EQ(found["from_height"], UniValue{118});
    EXPECT_EQ(found["to_height"], UniValue{122});
    EXPECT_EQ(found["completed"], UniValue{true});
    EXPECT_EQ(found["relevant_blocks"].Write(), "[" + Call("getblockhash", "[120]").Write() + "]");
    EXPECT_EQ(Call("scanblocks", R"(["start",)" + scan_object + ",121,121]")["relevant_blocks"].size(), 0u);

    // The tip is 122, so a start of 123 is too high. A stop of 4 lies below the start of 5, and
    // filter names are case-sensitive.
    const struct {
        const char* arguments;
        const char* error;
    } cases[]{
        {R"(["start",[],123])", "-1 Invalid start_height"},
        {R"(["start",[],5,4])", "-1 Invalid stop_height"},
        {R"(["start",[],0,1,"Basic"])", "-5 Unknown filtertype"},
    };
    for (const auto& [arguments, error] : cases) EXPECT_EQ(ErrorOf("scanblocks", arguments), error);

    const UniValue activity =
        Call("getdescriptoractivity", "[" + found["relevant_blocks"].Write() + "," + scan_object + "]");
    ASSERT_EQ(activity["activity"].size(), 1u);
    const UniValue& event = activity["activity"][size_t{0}];
    EXPECT_EQ(event["type"], UniValue{"receive"});
    EXPECT_EQ(event["height"], UniValue{120});
    EXPECT_EQ(event["txid"], UniValue{funding->GetHash().GetHex()});
}

TEST_F(FilterScans, BlocksThatTheIndexLacksAreNotCountedAsScanned)
{
    // With its sync stopped the index doesn't hear of block 120. The scan must then admit that it
    // didn't get through the whole range up to the tip.
    FindBlockFilterIndex(BlockFilterType::BASIC)->StopSync();
    chain.Mine();
    const UniValue found = Call("scanblocks", R"(["start",)" + OpenOutputs() + "]");
    EXPECT_EQ(found["completed"], UniValue{false});
}

TEST_F(FilterScans, AFilterComesWithItsHeader)
{
    // Of the genesis block: one script, filter and header as its index entry has them.
    const UniValue tip = Call("getblockfilter", "[" + Call("getbestblockhash").Write() + "]");
    const UniValue before = Call("getblockfilter", "[" + Call("getblockhash", "[118]").Write() + "]");
    const std::vector<unsigned char> bytes = ParseHexBytes(tip["filter"].get_str());
    const BlockFilter filter{BlockFilterType::BASIC, chain.Tip()->GetBlockHash(), bytes, false};
    // A filter header commits to its filter and to the header before it. The tip is block 119, so
    // its filter and the header of block 118 must give the header of 119.
    EXPECT_EQ(tip["header"],
              UniValue{filter.NextHeader(*ParseUint256Hex(before["header"].get_str())).GetHex()});

    const auto unconnected = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(unconnected));
    EXPECT_EQ(ErrorOf("getblockfilter", ArrayOf(unconnected->GetHash().GetHex())),
              "-5 Filter not found. Block was not connected to active chain.");
}

TEST_F(Scans, ActivityOfTheMempoolHasNoBlock)
{
    const CMutableTransaction parent = RegtestChain::Spend(*coins[0], 1'000);
    const CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 1'000);
    ASSERT_EQ(Verdict(parent), "accepted");
    ASSERT_EQ(Verdict(child), "accepted");
    // With no blocks given, the events come from the mempool. Parent and child each spend and pay
    // an open output, which makes four. The parent's pair comes first, so event 2 is the child's
    // spend and names the parent.
    const UniValue events = Call("getdescriptoractivity", "[[]," + OpenOutputs() + "]")["activity"];
    ASSERT_EQ(events.size(), 4u);
    for (const UniValue& event : events.get_array()) EXPECT_FALSE(event.Find("height"));
    EXPECT_EQ(events[size_t{0}]["type"], UniValue{"spend"});
    EXPECT_EQ(events[1]["txid"], UniValue{parent.GetHash().GetHex()});
    EXPECT_EQ(events[2]["prevout_txid"], UniValue{parent.GetHash().GetHex()});
    EXPECT_EQ(Call("getdescriptoractivity", "[[]," + OpenOutputs() + ",false]")["activity"].size(), 0u);

    // Given twice and out of order, every block counts once, from the lowest on.
    const std::string first = Call("getblockhash", "[1]").Write();
    const std::string second = Call("getblockhash", "[2]").Write();
    const UniValue mined = Call("getdescriptoractivity", "[[" + second + "," + first + "," + second + "]," +
                                                             OpenOutputs() + ",false]")["activity"];
    // One payment from each of the two blocks. The last argument leaves out the mempool, so the
    // pending spend of the coin from block 1 isn't among them.
    ASSERT_EQ(mined.size(), 2u);
    EXPECT_EQ(mined[size_t{0}]["height"], UniValue{1});
}
