/*
 * Sends requests to a local HTTP server with the REST handlers in place and compares status and
 * body as one string. Get() and Ask() return that string, while GetJson() returns the parsed body
 * for comparison with the same RPC call or single fields. The fixture's chain is 119 blocks high,
 * and its coins serve as known outputs. Tests that need more mine blocks or put a transaction into
 * the mempool first, as the expected heights and bitmaps depend on it.
 */
#include "rest/rest_server.h"

#include "consensus/proof_of_work.h"
#include "index/transaction_index.h"
#include "serialize/streams.h"
#include "test/support/merged_mining.h"
#include "test/unit/http/http_server_fixture.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/hex.h"

#include <filesystem>
#include <thread>

namespace {

class RestInterface : public RpcNodeTest
{
protected:
    RestInterface()
    {
        // The handlers are registered before the server starts to take requests.
        StartREST(*server, &node);
        server.Start();
    }

    // Status and body.
    std::string Get(const std::string& path) { return Text(server.Get("/rest/" + path)); }
    std::string Ask(const std::string& path, const std::string& body)
    {
        return Text(server.Post("/rest/" + path, body));
    }
    UniValue GetJson(const std::string& path)
    {
        // A body that is not JSON becomes a null value, so an error reply shows up as a failed
        // comparison and not as an exception.
        return UniValue::Parse(server.Get("/rest/" + path).body).value_or(UniValue{});
    }
    std::string BlockHash(int height)
    {
        return Call("getblockhash", "[" + std::to_string(height) + "]").get_str();
    }

    // Names an output in a path.
    static std::string PathOf(const uint256& txid, uint32_t index = 0)
    {
        // Starts with a slash, so several outputs can be strung together in one path.
        return "/" + txid.GetHex() + "-" + std::to_string(index);
    }
    static std::string Bytes(const auto& object)
    {
        DataStream stream;
        // Written with witness data, the form in which the replies carry blocks and transactions.
        stream << WithParams(WITH_WITNESS, object);
        return {stream.begin(), stream.end()};
    }
    // A query for the first output of so many coins.
    std::string OutpointBody(size_t count) const
    {
        // One byte for the count, then 36 for each output: 32 of transaction ID and 4 of index.
        // The count must not exceed the number of coins.
        DataStream stream;
        WriteCompactSize(stream, count);
        for (size_t i = 0; i < count; ++i) stream << COutPoint{coins[i]->GetHash(), 0};
        return {stream.begin(), stream.end()};
    }

    LocalHttpServer server;

private:
    static std::string Text(const HttpReply& reply)
    {
        return std::to_string(reply.status) + " " + reply.body;
    }
};

const std::string NO_FORMAT = "404 output format not found (available: .bin, .hex, .json)\r\n";
const std::string JSON_ONLY = "404 output format not found (available: json)\r\n";

} // namespace

TEST(RestFormat, TheLastExtensionOfThePathChooses)
{
    // The query is cut off first, so "x.json?y=1.bin" is JSON. An unknown ending stays part of the
    // name, as in "abc.txt", but a bare dot at the end is dropped. Endings must be in lower case.
    const struct {
        const char* remainder;
        const char* param;
        RESTDataFormat format;
    } cases[]{
        {"a.b.hex", "a.b", RESTDataFormat::Hex},           {"abc.", "abc", RESTDataFormat::Undefined},
        {"abc.txt", "abc.txt", RESTDataFormat::Undefined}, {"x.json?y=1.bin", "x", RESTDataFormat::Json},
        {"x.JSON", "x.JSON", RESTDataFormat::Undefined},   {".bin", "", RESTDataFormat::Binary},
    };
    for (const auto& [remainder, expected, format] : cases) {
        std::string param;
        EXPECT_EQ(ParseRESTDataFormat(param, remainder), format) << remainder;
        EXPECT_EQ(param, expected);
    }
}

TEST_F(RestInterface, BadRequestsAreExplained)
{
    const std::string tip = BlockHash(119);
    // 64 hex digits make a well-formed hash that nothing here has, so the answer is "not found"
    // where "12" gives "Invalid hash".
    const std::string unknown(64, '1');
    const std::string bad_count = "400 Header count is invalid or out of acceptable range (1-2000): ";
    // Some answers show the order of the checks: an unknown transaction is reported before the
    // missing format. Height 120 is the first above the tip, and 4294967296 is 2^32, one more than
    // an output index can hold. In the answer to "-1%7C" the sequence is not decoded; only the
    // percent sign is left out. An unknown block gives an empty JSON list for headers, not an
    // error.
    const struct {
        std::string path;
        std::string answer;
    } cases[]{
        {"tx/" + unknown, "404 " + unknown + " not found\r\n"},
        {"tx/12.bin", "400 Invalid hash: 12\r\n"},
        {"block/" + unknown + ".bin", "404 " + unknown + " not found\r\n"},
        {"block/" + tip + ".txt", "400 Invalid hash: " + tip + ".txt\r\n"},
        {"block/" + tip, NO_FORMAT},
        {"headers/" + tip + ".bin?count=2001", bad_count + "2001\r\n"},
        {"headers/0/" + tip + ".bin", bad_count + "0\r\n"},
        {"headers/" + tip + ".bin?count=5x", bad_count + "5x\r\n"},
        {"headers/a/b/c.bin",
         "400 Invalid URI format. Expected /rest/headers/<hash>.<ext>?count=<count>\r\n"},
        {"headers/" + unknown + ".json", "200 []\n"},
        {"blockhashbyheight/120.hex", "404 Block height out of range\r\n"},
        {"blockhashbyheight/-1%7C.hex", "400 Invalid height: -17C\r\n"},
        {"chaininfo.bin", JSON_ONLY},
        {"mempool/info.hex", JSON_ONLY},
        {"mempool/other.json", "400 Invalid URI format. Expected /rest/mempool/<info|contents>.json\r\n"},
        {"mempool/contents.json?verbose=1",
         "400 The \"verbose\" query parameter must be either \"true\" or \"false\".\r\n"},
        {"mempool/contents.json?mempool_sequence=true",
         "400 Verbose results cannot contain mempool sequence values. (hint: set \"verbose=false\")\r\n"},
        {"deploymentinfo/" + unknown + ".json", "400 Block not found\r\n"},
        {"blockfilter/nosuch/" + tip + ".bin", "400 Unknown filtertype nosuch\r\n"},
        {"blockfilter/basic/" + tip + ".bin", "400 Index is not enabled for filtertype basic\r\n"},
        {"blockfilterheaders/basic/0/" + tip + ".bin", bad_count + "0\r\n"},
        {"getutxos.json", "400 Error: empty request\r\n"},
        {"getutxos/checkmempool.json", "400 Error: empty request\r\n"},
        {"getutxos/" + unknown + ".json", "400 Parse error\r\n"},
        {"getutxos/" + unknown + "-1-2.json", "400 Parse error\r\n"},
        {"getutxos/" + unknown + "-4294967296.json", "400 Parse error\r\n"},
        {"getutxos/" + unknown + "-0", NO_FORMAT},
    };
    for (const auto& [path, answer] : cases) EXPECT_EQ(Get(path), answer) << path;
}

TEST_F(RestInterface, BlocksComeInEveryForm)
{
    // Becomes block 120, with the coinbase at vtx[0] and the spend at vtx[1].
    const auto block = chain.Mine({MakeTransactionRef(RegtestChain::Spend(*coins[0], 1'000))});
    const std::string hash = block->GetHash().GetHex();
    EXPECT_EQ(Get("block/" + hash + ".bin"), "200 " + Bytes(*block));
    const std::string bytes = Bytes(*block);
    EXPECT_EQ(Get("block/notxdetails/" + hash + ".hex"),
              "200 " + BytesToHex(std::vector<unsigned char>{bytes.begin(), bytes.end()}) + "\n");
    // Without details the list holds transaction IDs in place of objects.
    EXPECT_EQ(GetJson("block/notxdetails/" + hash + ".json")["tx"][1],
              UniValue{block->vtx[1]->GetHash().GetHex()});
    // The coin spent was made in block 1. This comes from the block's undo data, as the output is
    // no longer among the unspent ones.
    EXPECT_EQ(GetJson("block/" + hash + ".json")["tx"][1]["vin"][size_t{0}]["prevout"]["height"],
              UniValue{1});

    // Four characters of "200 " and two headers of 80 bytes.
    EXPECT_EQ(Get("headers/" + BlockHash(117) + ".bin?count=2").size(), 4u + 2 * 80);
    // Without a count five headers are given, here those of blocks 10 to 14.
    EXPECT_EQ(GetJson("headers/" + BlockHash(10) + ".json").size(), 5u);
    // The count may also stand in the path. Three headers from block 10 end with block 12, at
    // index 2.
    EXPECT_EQ(GetJson("headers/3/" + BlockHash(10) + ".json")[2]["hash"], UniValue{BlockHash(12)});
    // The tip has no successors, so the list is shorter than the default.
    EXPECT_EQ(GetJson("headers/" + hash + ".json").size(), 1u);

    const uint256 tip = block->GetHash();
    // The binary reply has the hash in the order in which it is stored; GetHex() shows the bytes
    // reversed.
    const std::string stored_order{tip.begin(), tip.end()};
    EXPECT_EQ(Get("blockhashbyheight/120.bin"), "200 " + stored_order);
    EXPECT_EQ(Get("blockhashbyheight/120.hex"), "200 " + hash + "\n");
    EXPECT_EQ(Get("blockhashbyheight/120.json"), "200 {\"blockhash\":\"" + hash + "\"}\n");
}

TEST_F(RestInterface, MethodsAndPathsGiveTheSame)
{
    EXPECT_EQ(GetJson("chaininfo.json"), Call("getblockchaininfo"));
    EXPECT_EQ(GetJson("deploymentinfo.json"), Call("getdeploymentinfo"));
    EXPECT_EQ(GetJson("deploymentinfo/" + BlockHash(5) + ".json"),
              Call("getdeploymentinfo", ArrayOf(BlockHash(5))));
    // Put into the mempool before the comparisons below, so that they do not just compare empty
    // answers.
    const CMutableTransaction spend = RegtestChain::Spend(*coins[0], 1'000);
    ASSERT_EQ(Verdict(spend), "accepted");
    EXPECT_EQ(GetJson("mempool/info.json"), Call("getmempoolinfo"));
    // Contents are verbose unless the query says otherwise, which matches the RPC call with true.
    EXPECT_EQ(GetJson("mempool/contents.json"), Call("getrawmempool", "[true]"));
    EXPECT_EQ(GetJson("mempool/contents.json?verbose=false&mempool_sequence=true"),
              Call("getrawmempool", "[false,true]"));
    EXPECT_EQ(Get("tx/" + spend.GetHash().GetHex() + ".bin"), "200 " + Bytes(spend));
    // Found in the mempool and in no block yet.
    EXPECT_FALSE(GetJson("tx/" + spend.GetHash().GetHex() + ".json").Find("blockhash"));
}

TEST_F(RestInterface, ABlockThatHasLeftTheChainConfirmsNothing)
{
    // The handler reaches the index through this global pointer. The loop below waits until the
    // index has caught up, so the lookups do not run into a half-built one.
    g_transaction_index = std::make_unique<TxIndex>(IndexServices{*chain.chainman, chain.signals, {}},
                                                    IndexDatabaseOptions{.in_memory = true});
    ASSERT_TRUE(g_transaction_index->Initialize());
    g_transaction_index->StartBackgroundSync();
    while (!g_transaction_index->Summarize().synced) std::this_thread::yield();

    const auto block = chain.Mine();
    const std::string path = "tx/" + block->vtx[0]->GetHash().GetHex() + ".json";
    EXPECT_EQ(GetJson(path)["blockhash"], UniValue{block->GetHash().GetHex()});
    Call("invalidateblock", ArrayOf(block->GetHash().GetHex()));
    // The index still leads to the transaction, but its block is no longer on the active chain and
    // must not be named as a confirmation.
    const UniValue undone = GetJson(path);
    EXPECT_TRUE(undone.Find("txid"));
    EXPECT_FALSE(undone.Find("blockhash"));
    // The global would outlive the fixture, while the index refers to the fixture's chain.
    g_transaction_index.reset();
}

TEST_F(RestInterface, AHeaderWhoseProofIsGoneIsNotFound)
{
    const Consensus::ConsensusParams& consensus = chain.params->consensus;
    while (chain.Tip()->nHeight < consensus.auxpowStartHeight - 1) chain.Mine();
    // The tip is now one below the start height, so this is the first block that may carry a
    // merged-mining proof.
    const std::shared_ptr<CBlock> merged = chain.MakeBlock(*chain.Tip());
    // The shift binds tighter than the "or": the chain ID goes into the bits from 16 up, and 4
    // stays in the lower ones. An ID of 1 would give 0x10004.
    merged->nVersion = 4 | consensus.auxpowChainId << 16;
    CPureHeader& parent = AttachProof(*merged);
    // So large a proof does not stay in memory.
    CMutableTransaction coinbase{*merged->auxpow->parentCoinbase};
    coinbase.vout.emplace_back(0, CScript(10'000, OP_NOP));
    merged->auxpow->parentCoinbase = MakeTransactionRef(coinbase);
    // The larger coinbase has a new hash. In a tree of one transaction that hash is the root, so
    // the parent header must take it over, and its nonce has to be searched anew.
    parent.hashMerkleRoot = coinbase.GetHash();
    while (!CheckProofOfWorkHash(parent.GetHash(), merged->nBits, consensus)) ++parent.nNonce;
    ASSERT_TRUE(chain.Process(merged));

    const std::string hash = merged->GetHash().GetHex();
    EXPECT_EQ(Get("headers/" + hash + ".bin"), "200 " + Bytes(merged->GetBlockHeader()));
    // Only 100 bytes of the block file are left, so the proof can no longer be read from it.
    std::filesystem::resize_file(chain.chainman->m_blockman.BlockFilePath(0), 100);
    EXPECT_EQ(Get("headers/" + hash + ".bin"), "404 " + hash + " not found\r\n");
    // The JSON form does not need the proof, so what is in memory is enough.
    EXPECT_EQ(GetJson("headers/" + hash + ".json")[size_t{0}]["hash"], UniValue{hash});
}

TEST_F(RestInterface, OutputsAreFoundInChainAndMempool)
{
    const CMutableTransaction spend = RegtestChain::Spend(*coins[0], 1'000);
    ASSERT_EQ(Verdict(spend), "accepted");
    // First the coin being spent, then the output that replaces it; the bitmaps have their digits
    // in this order.
    const std::string pair = PathOf(coins[0]->GetHash()) + PathOf(spend.GetHash());
    const UniValue confirmed = GetJson("getutxos" + pair + ".json");
    // The chain alone still has the coin and does not know the new output.
    EXPECT_EQ(confirmed["bitmap"], UniValue{"10"});
    EXPECT_EQ(confirmed["chainHeight"], UniValue{119});
    EXPECT_EQ(confirmed["utxos"][size_t{0}]["value"].Write(), "50.00000000");
    const UniValue pending = GetJson("getutxos/checkmempool" + pair + ".json");
    // With the mempool it is the other way round: the coin counts as spent, and the new output is
    // there.
    EXPECT_EQ(pending["bitmap"], UniValue{"01"});
    // 2^31 - 1 is the height given for an output that is in no block yet.
    EXPECT_EQ(pending["utxos"][size_t{0}]["height"], UniValue{2147483647});

    std::string path;
    for (int i = 0; i < 16; ++i) path += PathOf(coins[i]->GetHash());
    EXPECT_EQ(Get("getutxos" + path + ".json"), "400 Error: max outpoints exceeded (max: 15, tried: 16)\r\n");
}

TEST_F(RestInterface, OutputsMayBeAskedForInTheBody)
{
    // Height, tip, bitmap and number of outputs, the last two with a length of one byte.
    const std::string fifteen = Ask("getutxos.bin", OutpointBody(15));
    // Height 119 is 0x77, lowest byte first. The length of 8 is given because the text contains
    // zero bytes.
    EXPECT_EQ(fifteen.substr(0, 8), std::string("200 \x77\0\0\0", 8));
    // Past status, height and hash come a length of 2, the bitmap and the count 15. Fifteen bits
    // set fill the first byte, 0xff, and seven bits of the second, 0x7f.
    EXPECT_EQ(fifteen.substr(4 + 4 + 32, 4), "\x02\xff\x7f\x0f");
    // 44 bytes come before the outputs and each output takes 40, so 44 + 600 = 644.
    EXPECT_EQ(fifteen.size(), 4u + 4 + 32 + 4 + 15 * (4 + 4 + 8 + 24));
    const std::string body = OutpointBody(15);
    const std::string hex = BytesToHex(std::vector<unsigned char>{body.begin(), body.end()});
    // The status stays as it is, the other 640 bytes become two digits each, and a newline
    // follows: 4 + 1280 + 1 = 1285.
    EXPECT_EQ(Ask("getutxos.hex", hex).size(), 4 + 2 * (fifteen.size() - 4) + 1);

    EXPECT_EQ(Ask("getutxos.bin", OutpointBody(16)),
              "400 Error: max outpoints exceeded (max: 15, tried: 16)\r\n");
    // Two outputs take 1 + 2 * 36 = 73 bytes, so the last byte of the second index is missing.
    EXPECT_EQ(Ask("getutxos.bin", OutpointBody(2).substr(0, 72)), "400 Parse error\r\n");
    // Either source is fine alone; with both it would be unclear which outputs are meant.
    EXPECT_EQ(Ask("getutxos" + PathOf(coins[0]->GetHash()) + ".bin", OutpointBody(1)),
              "400 Combination of URI scheme inputs and raw post data is not allowed\r\n");
    // Anybody may claim to send forty million.
    EXPECT_EQ(Ask("getutxos.bin", std::string("\xfe\0\x5a\x62\x02", 5)), "400 Parse error\r\n");
}
