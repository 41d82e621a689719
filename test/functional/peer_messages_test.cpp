/*
 * Talks to nodes as a bare peer, or lets two nodes talk, and checks the messages, the log and the
 * resulting chain or mempool. A typical test mines what it needs, connects, shakes hands, sends a
 * message and waits for the answer by type. Peer messages and RPC calls reach the node by
 * different ways, so Sync comes between a message without an answer and the check of its effect.
 */
#include "net/message_types.h"
#include "net/relay/compact_blocks.h"
#include "test/functional/node_blocks.h"
#include "test/functional/node_process.h"
#include "test/functional/raw_peer.h"
#include "test/support/regtest_blocks.h"
#include "test/support/regtest_chain.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include <ctime>

using testing::HasSubstr;

namespace {

const std::string LOG_NET = "-debug=net";

// Moves the coin of that block, which is mature after 100 more.
CTransaction SpendCoinOf(const NodeProcess& node, int height)
{
    return CTransaction{RegtestChain::Spend(*BlockAt(node, height).vtx[0], 10'000)};
}

std::vector<CInv> ItemsOf(RawPeer::Message message)
{
    // The message is taken by value because reading uses up its payload. It serves inv, getdata
    // and notfound alike, which share this layout.
    std::vector<CInv> items;
    message.payload >> items;
    return items;
}

} // namespace

TEST(PeerMessages, AFreshNodeSaysWhatItWants)
{
    const NodeProcess node;
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    // The headers are asked for when the chain is loaded, which may be last.
    std::map<std::string, std::vector<unsigned char>> wishes;
    // The map counts distinct types: a repeated message replaces the earlier one and does not
    // bring the loop closer to its end.
    while (wishes.size() < 4) {
        const RawPeer::Message message = peer.Receive();
        wishes[message.type] = {message.payload.begin(), message.payload.end()};
    }
    // One byte 00 asks for no unannounced compact blocks; the other eight are version 2 with the
    // lowest byte first.
    EXPECT_EQ(BytesToHex(wishes["sendcmpct"]), "000200000000000000");
    EXPECT_EQ(wishes["ping"].size(), 8u);
    // 4 bytes of protocol version, 1 for the count, 32 for the single locator hash and 32 for the
    // stop hash make 69. The version 80110100 is 0x00011180, or 70016, and the 01 after it is the
    // count.
    EXPECT_EQ(wishes["getheaders"].size(), 69u);
    EXPECT_THAT(BytesToHex(wishes["getheaders"]), testing::StartsWith("8011010001"));
    EXPECT_EQ(BytesToHex(wishes["feefilter"]), "35f08b0000000000");

    RawPeer old_peer{node.PeerPort()};
    old_peer.Handshake(70012);
    EXPECT_EQ(old_peer.Receive().payload.size(), 168u);
}

TEST(PeerMessages, FaultsOfAPeerAreLogged)
{
    const NodeProcess node{{LOG_NET}};
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    while (peer.Receive().type != "ping") continue;
    // The ping has been read, so a pong is due, but 7 bytes cannot hold its nonce of 8. Neither
    // this nor a list of exactly 50,000 items ends the connection, as Sync still gets through.
    peer.SendFields("pong", std::array<unsigned char, 7>{});
    peer.SendFields("inv", std::vector<CInv>(50'000));
    peer.Sync();
    EXPECT_THAT(node.Log(), HasSubstr("pong peer=0: Short payload, "));
    // The nonce between these two pieces of the log line differs on each run, so they are matched
    // separately.
    EXPECT_THAT(node.Log(), HasSubstr(" expected, 0 received, 7 bytes\n"));

    peer.SendFields("inv", std::vector<CInv>(50'001));
    peer.WaitForEnd();
    EXPECT_THAT(node.Log(), HasSubstr("Misbehaving: peer=0: inv message size = 50001\n"));
    EXPECT_THAT(node.Log(), HasSubstr("Warning: disconnecting but not discouraging local peer 0!\n"));
}

TEST(PeerMessages, AnOrphanBringsItsParent)
{
    const NodeProcess node;
    node.Mine(101);
    const CTransaction parent = SpendCoinOf(node, 1);
    const CTransaction child{RegtestChain::Spend(parent, 10'000)};
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    // The child goes first, so its input is unknown and the node has to set it aside.
    peer.SendFields("tx", WithParams(WITH_WITNESS, child));
    peer.Sync();
    EXPECT_EQ(node.Call("getorphantxs")[0].get_str(), child.GetHash().ToString());

    const std::vector<CInv> wanted = ItemsOf(peer.ReceiveType("getdata"));
    ASSERT_EQ(wanted.size(), 1u);
    // This is MSG_TX with the witness flag, bit 30. The parent is asked for by its txid, the one
    // name the child's input gives it.
    EXPECT_EQ(wanted[0], (CInv{0x40000001, parent.GetHash()}));
    peer.SendFields("tx", WithParams(WITH_WITNESS, parent));
    peer.Sync();
    EXPECT_EQ(node.Call("getrawmempool").size(), 2u);
    EXPECT_EQ(node.Call("getorphantxs").size(), 0u);
}

TEST(PeerMessages, NobodyGetsATransactionBeforeItIsAnnounced)
{
    const NodeProcess node;
    node.Mine(101);
    const int64_t now = std::time(nullptr);
    node.Call("setmocktime", now); // nothing is announced while the clock stands still
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.ReceiveType("feefilter"); // the last of what the first round brings
    const CTransaction tx = SpendCoinOf(node, 1);
    node.Call("sendrawtransaction", HexOf(tx));
    const std::vector<CInv> items{{MSG_TX, tx.GetHash()}};
    // The transaction is in the mempool by now, yet the answer is the same as for an unknown one,
    // so a peer cannot probe for it.
    peer.SendFields("getdata", items);
    EXPECT_EQ(ItemsOf(peer.ReceiveType("notfound")), items);

    node.Call("setmocktime", now + 60);
    EXPECT_EQ(ItemsOf(peer.ReceiveType("inv")), items);
    peer.SendFields("getdata", items);
    TransactionRef answer;
    peer.ReceiveType("tx").payload >> WithParams(WITH_WITNESS, answer);
    EXPECT_EQ(*answer, tx);
}

TEST(PeerMessages, ABlockOfKnownTransactionsTravelsInOneMessage)
{
    const NodeProcess first;
    first.Mine(110);
    const NodeProcess second{{"-addnode=" + first.PeerAddress(), "-debug=cmpctblock"}};
    // After these the second node wants to hear of blocks at once.
    for (int i = 0; i < 2; ++i) second.WaitForTip(first.Mine(1));

    constexpr size_t TX_COUNT = 5;
    for (size_t i = 1; i <= TX_COUNT; ++i) {
        // Blocks 1 to 5 have over 100 blocks on top, so their coins can be spent.
        first.Call("sendrawtransaction", HexOf(SpendCoinOf(first, static_cast<int>(i))));
    }
    while (second.Call("getrawmempool").size() < TX_COUNT) continue;
    // Mined once the second node holds the five transactions too. Otherwise it would have to
    // request some, and the log would not say 5 from the mempool and 0 requested. The prefilled
    // one is the coinbase.
    const std::string hash = first.Mine(1);
    second.WaitForTip(hash);
    EXPECT_THAT(second.Log(), HasSubstr("Successfully reconstructed block " + hash +
                                        " with 1 txn prefilled, 5 txn from mempool (incl at least 0 from "
                                        "extra pool) and 0 txn requested\n"));
}

TEST(PeerMessages, MergedMinedHeadersComeWithTheirProofsAndNothingElse)
{
    NodeProcess node;
    node.Mine(150);
    CBlock block = MakeMergedMinedBlock(BlockAt(node, 150), 151);
    const CBlockHeader honest_header = block.GetBlockHeader();

    // Nothing commits to the witness of the other chain's coinbase.
    CMutableTransaction padded{*block.auxpow->parentCoinbase};
    padded.vin[0].scriptWitness.stack = {std::vector<unsigned char>(7'000'000)};
    // The proof is copied before it is changed, because honest_header may share the old one and
    // must keep it for the comparison below.
    block.auxpow = std::make_shared<CAuxPow>(*block.auxpow);
    block.auxpow->parentCoinbase = MakeTransactionRef(padded);
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.SendFields("block", WithParams(WITH_WITNESS, block));
    node.WaitForTip(block.GetHash().ToString());

    // The locator names block 148, so the answer begins at 149 and holds three headers: a count of
    // 03, then each header followed by 00 for its empty list of transactions.
    const CBlockLocator locator{{HashFrom(node.Call("getblockhash", 148))}};
    peer.SendFields("getheaders", locator, uint256{});
    std::string expected = "03";
    for (int height = 149; height <= 151; ++height) {
        expected += node.Call("getblockheader", node.Call("getblockhash", height), false).get_str() + "00";
    }
    EXPECT_EQ(BytesToHex(peer.ReceiveType("headers").payload), expected);
    DataStream honest_bytes;
    honest_bytes << honest_header;
    // The last header has to carry the proof without the 7,000,000 bytes of padding that came with
    // the block.
    EXPECT_THAT(expected, testing::EndsWith(BytesToHex(honest_bytes) + "00"));

    // Where a proof cannot be read, the headers before it come alone.
    node.Stop();
    node.Start();
    // The restart has dropped what the node held in memory, so the proof of block 151 must come
    // from this file. Without it the count is 2, for blocks 149 and 150.
    std::filesystem::remove(node.NetworkDirectory() / "blocks/blk00000.dat");
    RawPeer other{node.PeerPort()};
    other.Handshake();
    other.SendFields("getheaders", locator, uint256{});
    EXPECT_EQ(*other.ReceiveType("headers").payload.data(), 2);
}

TEST(PeerMessages, AnUnreadableBlockDoesNotStopTheNode)
{
    const NodeProcess node;
    node.Mine(3);
    const auto block_file = node.NetworkDirectory() / "blocks/blk00000.dat";
    std::filesystem::rename(block_file, node.DataDirectory() / "away");
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.SendFields("getblocktxn", BlockTxnRequest{HashFrom(node.Call("getblockhash", 2)), {0}});
    peer.WaitForEnd();
    // The peer was cut off, but the node still answers calls and has kept its tip.
    EXPECT_EQ(node.Height(), 3);
    std::filesystem::rename(node.DataDirectory() / "away", block_file);
}

TEST(PeerMessages, AStallingPeerDoesNotKeepTheChainFromUs)
{
    const NodeProcess honest;
    // More than are downloaded ahead of the oldest missing block.
    const std::string tip = honest.Mine(1'100);
    RawPeer source{honest.PeerPort()};
    source.Handshake();
    // Starting from the genesis block with a zero stop hash, one message brings the headers of all
    // 1,100 blocks, to be passed on unchanged below.
    source.SendFields("getheaders", CBlockLocator{{HashFrom(honest.Call("getblockhash", 0))}}, uint256{});
    const RawPeer::Message headers = source.ReceiveType("headers");

    const NodeProcess node;
    RawPeer staller{node.PeerPort()};
    staller.Handshake();
    staller.Send("headers", headers.payload);
    // The node asks one peer for 16 blocks at a time. The staller sends none of them, so the
    // oldest missing blocks are stuck with it when the honest node joins.
    EXPECT_EQ(ItemsOf(staller.ReceiveType("getdata")).size(), 16u);
    node.Call("addnode", honest.PeerAddress(), "onetry");
    node.WaitForTip(tip);
    // Which does not wait for this.
    while (node.Log().find("Peer is stalling block download, disconnecting peer=0\n") == std::string::npos)
        continue;
}

TEST(PeerMessages, HistoryBelowASnapshotIsFetchedInTheBackground)
{
    constexpr int BASE = 110; // one of the network's snapshot points
    constexpr int TIP = 130;
    const std::vector<CBlock> blocks = MakeRegtestChain(TIP);
    const auto submit = [&](const NodeProcess& to, int first, int last) {
        for (int height = first; height <= last; ++height) to.Call("submitblock", HexOf(blocks[height]));
    };
    const NodeProcess source;
    submit(source, 1, BASE);
    const std::string file = source.DataDirectory() / "utxo.dat";
    // The dump describes the coins at the tip, so it has to be taken at BASE, before the later
    // blocks are submitted.
    source.Call("dumptxoutset", file, "latest");
    submit(source, BASE + 1, TIP);

    const NodeProcess node;
    // The snapshot is accepted for a block whose header is known, so the headers up to BASE go in
    // first, without their blocks.
    for (int height = 1; height <= BASE; ++height) {
        node.Call("submitheader", HexOf(blocks[height].GetBlockHeader()));
    }
    node.Call("loadtxoutset", file);
    // Connecting comes after loading; otherwise the node could fetch the chain in the ordinary way
    // before the snapshot is in place.
    node.Call("addnode", source.PeerAddress(), "onetry");
    node.WaitForTip(blocks[TIP].GetHash().ToString());
    // The chain from the start has caught up when it is no longer needed.
    while (node.Call("getchainstates")["chainstates"].size() > 1) continue;
    EXPECT_EQ(node.Height(), TIP);
}
