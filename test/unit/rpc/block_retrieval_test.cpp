/*
 * Calls the RPC methods that look up blocks and headers and compares their answers with blocks
 * built here. The tests count on the fixture's chain ending at height 119. A block reaches the
 * node either whole, through Process or Mine, or as a bare header through ProcessNewBlockHeaders,
 * and that difference decides what can be shown: raw bytes and merged-mining proofs need the
 * stored block. MakeMergedBlock makes the blocks with a proof, and HexOf gives the raw form to
 * compare with.
 */
#include "consensus/proof_of_work.h"
#include "serialize/streams.h"
#include "test/support/merged_mining.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/hex.h"

namespace {

class BlockRetrieval : public RpcNodeTest
{
protected:
    // A block whose work is proved by another chain's.
    std::shared_ptr<CBlock> MakeMergedBlock()
    {
        // The chain grows until its tip is at least one below auxpowStartHeight, so the new block
        // is at or above that height.
        const Consensus::ConsensusParams& consensus = chain.params->consensus;
        while (chain.Tip()->nHeight < consensus.auxpowStartHeight - 1) chain.Mine();
        std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
        // The shift binds tighter than the or: the chain id starts at bit 16 and 4 stays in the
        // low bits, so an id of 1 would give 0x10004. The version is set before the proof is
        // attached because it is part of the block's hash, to which a merged-mining proof commits.
        block->nVersion = 4 | consensus.auxpowChainId << 16;
        // The nonce searched is the parent's, not the block's, but the hash has to meet the
        // block's own nBits.
        CPureHeader& parent = AttachProof(*block);
        while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, consensus)) ++parent.nNonce;
        return block;
    }

    static std::string HexOf(const auto& object)
    {
        DataStream stream;
        stream << WithParams(WITH_WITNESS, object);
        return BytesToHex(stream);
    }
};

} // namespace

TEST_F(BlockRetrieval, HeightsNameTheBlocksOfTheActiveChain)
{
    EXPECT_EQ(Call("getblockhash", "[0]"), UniValue{chain.params->genesis.GetHash().GetHex()});
    EXPECT_EQ(Call("getblockhash", "[119]"), Call("getbestblockhash"));
    EXPECT_EQ(ErrorOf("getblockhash", "[120]"), "-8 Block height out of range");
    EXPECT_EQ(ErrorOf("getblockhash", "[-1]"), "-8 Block height out of range");
}

TEST_F(BlockRetrieval, AHeaderShowsItsPlaceInTheChain)
{
    const auto header_of = [&](const std::string& hash) { return Call("getblockheader", ArrayOf(hash)); };
    const UniValue middle = header_of(Call("getblockhash", "[50]").get_str());
    // A block counts itself among its confirmations: 119 - 50 + 1 = 70.
    EXPECT_EQ(middle["confirmations"], UniValue{70});
    EXPECT_EQ(middle["nextblockhash"], Call("getblockhash", "[51]"));
    EXPECT_EQ(middle["previousblockhash"], Call("getblockhash", "[49]"));
    const UniValue tip = header_of(Call("getbestblockhash").get_str());
    EXPECT_EQ(tip["confirmations"], UniValue{1});
    EXPECT_FALSE(tip.Find("nextblockhash"));
    // Built on height 117, this block has height 118 and less work than the tip, so it is stored
    // but stays off the active chain, which -1 confirmations stands for.
    const auto stale = chain.MakeBlock(*chain.Tip()->pprev->pprev);
    ASSERT_TRUE(chain.Process(stale));
    const UniValue side = header_of(stale->GetHash().GetHex());
    EXPECT_EQ(side["confirmations"], UniValue{-1});
    EXPECT_FALSE(side.Find("nextblockhash"));
    EXPECT_EQ(ErrorOf("getblockheader", R"(["1"])"), "-8 hash must be of length 64 (not 1, for '1')");
}

TEST_F(BlockRetrieval, VerbosityChoosesWhatABlockShows)
{
    const CMutableTransaction spend = RegtestChain::Spend(*coins[0], 1'000);
    const auto block = chain.Mine({MakeTransactionRef(spend)});
    const auto show = [&](const std::string& verbosity) {
        return Call("getblock", "[" + Quoted(block->GetHash().GetHex()) + "," + verbosity + "]");
    };
    const std::string txid = spend.GetHash().GetHex();
    EXPECT_EQ(show("0"), UniValue{HexOf(*block)});
    EXPECT_EQ(show("-1"), show("false"));
    EXPECT_EQ(show("true")["tx"][1], UniValue{txid});
    // Two hex digits make a byte, and without witness data each byte weighs 4.
    EXPECT_EQ(show("1")["weight"].get_int<size_t>(), HexOf(*block).size() / 2 * 4);

    // The coinbase pays no fee, so the field is left out rather than shown as zero. The index is
    // written size_t{0} because a plain 0 is also a null pointer constant and could match an
    // overload that takes text.
    EXPECT_FALSE(show("2")["tx"][size_t{0}].Find("fee"));
    const UniValue shown = show("2")["tx"][1];
    EXPECT_EQ(shown["txid"], UniValue{txid});
    EXPECT_EQ(shown["fee"].Write(), "0.00001000");
    EXPECT_FALSE(shown["vin"][size_t{0}].Find("prevout"));
    // Level 3 adds the spent output, here a whole subsidy of 50 coins; higher levels give the same
    // as 3.
    EXPECT_EQ(show("3")["tx"][1]["vin"][size_t{0}]["prevout"]["value"].Write(), "50.00000000");
    EXPECT_EQ(show("5"), show("3"));
}

TEST_F(BlockRetrieval, AMergedMinedBlockComesWithItsProof)
{
    const auto block = MakeMergedBlock();
    ASSERT_TRUE(chain.Process(block));
    ASSERT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
    const std::string hash = block->GetHash().GetHex();
    const std::string proof = HexOf(*block->auxpow);

    for (const char* method : {"getblock", "getblockheader"}) {
        const UniValue shown = Call(method, ArrayOf(hash));
        EXPECT_EQ(shown.get_object().back().name, "auxpow");
        const UniValue& shown_proof = shown["auxpow"];
        EXPECT_EQ(shown_proof["tx"].get_object().front().name, "hex");
        EXPECT_EQ(shown_proof["parentblock"]["hash"],
                  UniValue{block->auxpow->parentBlock.GetHash().GetHex()});
        const std::string hex = Call(method, "[" + Quoted(hash) + ",false]").get_str();
        // The plain header takes 80 bytes, which are 160 hex digits, and the proof follows
        // directly in both raw forms.
        EXPECT_EQ(hex.substr(160, proof.size()), proof);
    }
}

TEST_F(BlockRetrieval, AHeaderWithoutItsBlockIsShownWithoutTheProof)
{
    const auto block = MakeMergedBlock();
    BlockValidationState state;
    // Just the header part of the block is handed over, so the node knows its place in the chain
    // but stores neither transactions nor proof.
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({{*block}}, true, state));
    const std::string hash = block->GetHash().GetHex();

    const UniValue header = Call("getblockheader", ArrayOf(hash));
    EXPECT_EQ(header["hash"], UniValue{hash});
    EXPECT_EQ(header["merkleroot"], UniValue{block->hashMerkleRoot.GetHex()});
    EXPECT_EQ(header["nTx"], UniValue{0});
    EXPECT_FALSE(header.Find("auxpow"));
    const std::string missing = "-1 Block not available (not fully downloaded)";
    // The JSON form can leave the proof out, but the raw header would be incomplete without it, so
    // that form fails like getblock.
    EXPECT_EQ(ErrorOf("getblockheader", "[" + Quoted(hash) + ",false]"), missing);
    EXPECT_EQ(ErrorOf("getblock", ArrayOf(hash)), missing);
}

TEST_F(BlockRetrieval, APeerIsAskedOnlyForWhatIsMissing)
{
    const auto missing = chain.MakeBlock(*chain.Tip());
    BlockValidationState state;
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({{*missing}}, true, state));
    const auto ask = [&](const std::string& hash) {
        return ErrorOf("getblockfrompeer", "[" + Quoted(hash) + ", 0]");
    };
    // No peer 0 is connected, yet the first two answers give other reasons: the header and the
    // stored data are looked at before the peer.
    EXPECT_EQ(ask(std::string(64, '1')), "-1 Block header missing");
    EXPECT_EQ(ask(Call("getbestblockhash").get_str()), "-1 Block already downloaded");
    EXPECT_EQ(ask(missing->GetHash().GetHex()), "-1 Peer does not exist");
}
