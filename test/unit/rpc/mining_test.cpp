/*
 * Tests the methods by which miners get work, return it and learn of the result: generated blocks,
 * templates, proposals, submitted blocks and headers, and merged mining. The fixture's chain
 * builds and solves blocks that are turned into hex and passed to the methods, and the verdicts
 * are compared as text together with the state of the tip. The mock clock moves only when a test
 * sets it, so it decides how long a template lives and whether a block counts as coming from the
 * future. Many steps rely on what the node remembers of earlier submissions, so they cannot be
 * reordered freely.
 */
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "consensus/proof_of_work.h"
#include "serialize/streams.h"
#include "test/support/merged_mining.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/clock.h"
#include "util/hex.h"

#include <future>

namespace {

std::string HexOf(const CBlock& block)
{
    DataStream bytes;
    // The parameter asks for the witnesses as well; without them a block that has any would not
    // come through whole.
    bytes << WithParams(WITH_WITNESS, block);
    return BytesToHex(bytes);
}

// Writes the header alone. A CBlock passed as it is goes to the overload above, so a caller who
// wants its header has to cast it.
std::string HexOf(const CPureHeader& header)
{
    DataStream bytes;
    bytes << header;
    return BytesToHex(bytes);
}

} // namespace

class MiningMethodsTest : public RpcNodeTest
{
protected:
    std::string GenerateTo(const std::string& address, int blocks = 1)
    {
        return "[" + std::to_string(blocks) + ", " + Quoted(address) + "]";
    }
    // Has a block judged without handing it in. A null reply means that nothing is wrong with it
    // and becomes "null", so every verdict can be compared as a string.
    std::string Proposal(const CBlock& block)
    {
        const UniValue verdict =
            Call("getblocktemplate", R"([{"mode": "proposal", "data": ")" + HexOf(block) + "\"}]");
        return verdict.IsNull() ? "null" : verdict.get_str();
    }
    // Hands the block in for good, so unlike Proposal it can move the tip and leaves a memory of
    // the block. Null again becomes "null".
    std::string Submit(const CBlock& block)
    {
        const UniValue verdict = Call("submitblock", ArrayOf(HexOf(block)));
        return verdict.IsNull() ? "null" : verdict.get_str();
    }
    // A proof for a block of createauxblock, with a solved parent or not.
    std::string AuxProof(const UniValue& aux_block, bool solved)
    {
        const uint256 hash = *ParseUint256Hex(aux_block["hash"].get_str());
        // The bits come as hex digits without a prefix, such as 207fffff, hence the base of 16.
        const uint32_t bits = std::stoul(aux_block["bits"].get_str(), nullptr, 16);
        const std::unique_ptr<CAuxPow> proof = MakeProof(hash);
        // A reference into the proof, so the nonce found here is serialized with it. The search
        // stops when the result of the check equals solved; at regtest difficulty about every
        // second hash passes, so both kinds turn up quickly.
        CPureHeader& work = proof->parentBlock;
        while (CheckProofOfWorkHash(work.GetHash(), bits, chain.params->consensus) != solved) ++work.nNonce;
        DataStream bytes;
        bytes << *proof;
        return BytesToHex(bytes);
    }
};

TEST_F(MiningMethodsTest, BlocksAreGeneratedForAnAddress)
{
    const int height = chain.Tip()->nHeight;
    const UniValue hashes = Call("generatetoaddress", GenerateTo(OPEN_ADDRESS, 3));
    ASSERT_EQ(hashes.size(), 3u);
    EXPECT_EQ(chain.Tip()->nHeight, height + 3);
    EXPECT_EQ(hashes[2].get_str(), chain.Tip()->GetBlockHash().ToString());
    EXPECT_EQ(
        Call("generatetodescriptor", "[1, \"raw(a914da1745e9b549bd0bfa1a569971c77eba30cd5a4b87)\"]").size(),
        1u);

    // The clock stands still: another block like the last one must differ from it.
    Call("invalidateblock", "[" + hashes[2].Write() + "]");
    EXPECT_EQ(Call("generatetoaddress", GenerateTo(OPEN_ADDRESS)).size(), 1);
    // No blocks asked for, or no tries allowed as in the next call, gives an empty list and not an
    // error.
    EXPECT_TRUE(Call("generatetoaddress", GenerateTo(OPEN_ADDRESS, 0)).empty());
    EXPECT_TRUE(Call("generatetoaddress", "[1, " + Quoted(OPEN_ADDRESS) + ", 0]").empty());
    EXPECT_EQ(ErrorOf("generatetoaddress", GenerateTo("nobody")), "-5 Error: Invalid address");
    // This address is well formed, unlike the one before, so the call gets as far as checking the
    // finished block, where the kind of output is forbidden. The 72 characters end before the
    // details.
    EXPECT_EQ(ErrorOf("generatetoaddress", GenerateTo("mrCDrCybB6J1vRfbwM5hemdJz73FwDBC8r")).substr(0, 72),
              "-1 CreateNewBlock: TestBlockValidity failed: bad-txns-forbidden-output, ");
    // combo() of a single key stands for several scripts, so it does not say which one the
    // coinbase should pay to.
    const std::string ranged =
        "[1, \"combo(0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798)\"]";
    EXPECT_EQ(ErrorOf("generatetodescriptor", ranged), "-8 The descriptor must stand for a single output");
}

TEST_F(MiningMethodsTest, ABlockHoldsWhatTheCallerChooses)
{
    const CMutableTransaction pending = RegtestChain::Spend(*coins[0], 1'000);
    ASSERT_EQ(Verdict(pending), "accepted");
    // Spends an output of the pending transaction but never enters the mempool itself, so it has
    // to be given as hex, while the pending one can be named by its txid.
    const CTransaction raw{RegtestChain::Spend(CTransaction{pending}, 0)};
    const std::string output = Quoted(OPEN_ADDRESS);
    const std::string txid = Quoted(pending.GetHash().ToString());
    const std::string hex = Quoted(TransactionToHex(raw));
    const CBlockIndex* const tip = chain.Tip();

    // The final false keeps the block from being submitted: the tip stays, and the reply carries
    // the block as hex.
    const UniValue unsubmitted =
        Call("generateblock", "[" + output + ", [" + txid + ", " + hex + "], false]");
    EXPECT_EQ(chain.Tip(), tip);
    CBlock block;
    ASSERT_TRUE(DecodeBlockHex(block, unsubmitted["hex"].get_str()));
    EXPECT_EQ(block.GetHash().ToString(), unsubmitted["hash"].get_str());
    // The coinbase comes first, then the two chosen transactions in the order of the call.
    EXPECT_EQ(block.vtx.size(), 3u);
    EXPECT_EQ(block.vtx[2]->GetHash(), raw.GetHash());

    // The order of the caller is kept and not mended: the spender now comes before the output it
    // spends, and the block is invalid.
    EXPECT_EQ(ErrorOf("generateblock", "[" + output + ", [" + hex + ", " + txid + "]]"),
              "-25 TestBlockValidity failed: bad-txns-inputs-missingorspent, CheckTxInputs: inputs "
              "missing/spent in transaction " +
                  raw.GetHash().ToString());
    EXPECT_EQ(ErrorOf("generateblock", "[" + output + ", [\"00\"]]"),
              "-22 Transaction decode failed for 00. Make sure the tx has at least one input.");
    // An entry of 64 hex digits is looked up as a txid, where the "00" above was decoded as a
    // transaction.
    EXPECT_EQ(ErrorOf("generateblock", "[" + output + ", [" + Quoted(std::string(64, '1')) + "]]"),
              "-5 Transaction " + std::string(64, '1') + " not in mempool.");
    EXPECT_EQ(ErrorOf("generateblock", R"(["nobody", []])"), "-5 Error: Invalid address or descriptor");

    const UniValue submitted = Call("generateblock", "[" + output + ", [" + txid + "]]");
    EXPECT_EQ(submitted["hash"].get_str(), chain.Tip()->GetBlockHash().ToString());
    EXPECT_FALSE(IsPending(pending));

    // The clock stands still: the same choice must not give the same block.
    Call("invalidateblock", "[" + submitted["hash"].Write() + "]");
    const UniValue again = Call("generateblock", "[" + output + ", [" + txid + "]]");
    EXPECT_EQ(again["hash"].get_str(), chain.Tip()->GetBlockHash().ToString());
}

TEST_F(MiningMethodsTest, TheOldMethodPointsToItsSuccessor)
{
    const std::string error = ErrorOf("generate");
    EXPECT_EQ(error.substr(0, 7), "-32601 ");
    // Seven characters make up "-32601 ", the code for an unknown method and a space; the rest
    // must be the help text.
    EXPECT_EQ(error.substr(7), node.rpc_server->Commands().help("generate", {}));
}

TEST_F(MiningMethodsTest, ATemplateHasAllThatAMinerNeeds)
{
    // By now miners may signal the test deployment.
    chain.MineBlocks(150 - chain.Tip()->nHeight);
    const CTransaction parent{RegtestChain::Spend(*coins[0], 2'000)};
    const CTransaction child{RegtestChain::Spend(parent, 1'000)};
    ASSERT_EQ(Verdict(CMutableTransaction{parent}), "accepted");
    ASSERT_EQ(Verdict(CMutableTransaction{child}), "accepted");
    const std::string request = R"([{"rules": ["segwit"]}])";

    UniValue block = Call("getblocktemplate", request);
    const UniValue transactions = block["transactions"];
    ASSERT_EQ(transactions.size(), 2u);
    EXPECT_EQ(transactions[1]["data"].get_str(), TransactionToHex(child));
    EXPECT_EQ(transactions[1]["txid"].get_str(), child.GetHash().ToString());
    // Positions are counted from 1 within the list of transactions, so 1 is the parent, which
    // stands at index 0.
    EXPECT_EQ(transactions[1]["depends"].Write(), "[1]");
    EXPECT_EQ(transactions[1]["fee"].get_int<int>(), 1'000);
    EXPECT_EQ(transactions[1]["weight"].get_int<int64_t>(), TransactionWeight(child));

    const std::string tip = chain.Tip()->GetBlockHash().ToString();
    EXPECT_EQ(block["previousblockhash"].get_str(), tip);
    // The id joins the hash of the tip and the update counter of the mempool, the two things whose
    // change makes a template outdated.
    EXPECT_EQ(block["longpollid"].get_str(), tip + std::to_string(mempool.UpdateCounter()));
    EXPECT_EQ(block["curtime"].get_int<int64_t>(), GetMockableTimeSeconds());
    // These members depend on the run and were checked above or are left open. Blanking them keeps
    // their place, so the remainder can be compared as one text.
    for (const char* name :
         {"transactions", "previousblockhash", "longpollid", "curtime", "mintime", "coinbasevalue"}) {
        block.Set(name, {});
    }
    // The version 805306368 is 0x30000000: 0x20000000 marks version bits, and 0x10000000 is bit
    // 28, which vbavailable gives for testdummy.
    EXPECT_EQ(block.Write(), R"({"capabilities":["proposal"],"version":805306368,"rules":["csv","taproot"],)"
                             R"("vbavailable":{"testdummy":28},"vbrequired":0,"previousblockhash":null,)"
                             R"("transactions":null,"coinbaseaux":{},"coinbasevalue":null,"longpollid":null,)"
                             R"("target":"7fffff0000000000000000000000000000000000000000000000000000000000",)"
                             R"("mintime":null,"mutable":["time","transactions","prevblock"],)"
                             R"("noncerange":"00000000ffffffff","sigoplimit":80000,"sizelimit":32000000,)"
                             R"("weightlimit":128000000,"curtime":null,"bits":"207fffff","height":151})");

    // It stands for 5 seconds, whatever the mempool does.
    ASSERT_EQ(Verdict(RegtestChain::Spend(*coins[1], 9'000)), "accepted");
    SetMockTime(GetMockableTimeSeconds() + 5);
    EXPECT_EQ(Call("getblocktemplate", request)["transactions"], transactions);
    // Six seconds after it was made the template is replaced, and the new one has the third
    // transaction.
    SetMockTime(GetMockableTimeSeconds() + 1);
    EXPECT_EQ(Call("getblocktemplate", request)["transactions"].size(), 3u);
    chain.Mine();
    // A block from the future would be refused.
    const int64_t now = GetMockableTimeSeconds();
    // Both methods now build a block with a time far ahead. Once the clock is back, neither may
    // hand it out again, though the tip is the same.
    SetMockTime(now + 10'000);
    EXPECT_EQ(Call("getblocktemplate", request)["height"].get_int<int>(), 152);
    const UniValue early = Call("createauxblock", ArrayOf(OPEN_ADDRESS));
    SetMockTime(now);
    EXPECT_EQ(Call("getblocktemplate", request)["curtime"].get_int<int64_t>(), now);
    EXPECT_NE(Call("createauxblock", ArrayOf(OPEN_ADDRESS))["hash"], early["hash"]);
    EXPECT_EQ(ErrorOf("getblocktemplate", R"([{"mode": "other"}])"), "-8 Invalid mode");
}

TEST_F(MiningMethodsTest, BlocksAreAsLargeWithoutSegwit)
{
    RegtestChainOptions options;
    options.network.buriedHeights = {
        {Consensus::BuriedDeployment::SEGWIT, Consensus::ConsensusParams::NEVER}};
    RegtestChain other{options};
    // The node only borrows the other chain's manager. release() keeps reset() from deleting the
    // old one, and the release() at the end keeps the node from deleting one that belongs to the
    // other chain.
    node.chainman.release();
    node.chainman.reset(other.chainman.get());
    const UniValue block = Call("getblocktemplate", "[{}]");
    EXPECT_EQ(block["sizelimit"].get_int<int>(), 32'000'000);
    // Without segwit nothing is counted fourfold: 80'000 / 4 = 20'000 signature operations, while
    // the size is still 128'000'000 / 4 = 32'000'000 bytes.
    EXPECT_EQ(block["sigoplimit"].get_int<int>(), 20'000);
    EXPECT_FALSE(block.Find("weightlimit"));
    node.chainman.release();
}

TEST_F(MiningMethodsTest, ALongPollEndsWithTheNextBlock)
{
    const std::string id = Call("getblocktemplate", "[{}]")["longpollid"].get_str();
    // A thread of its own is needed: a deferred call would start only at get(), when the block is
    // already there, and never wait. Should the block be mined before the call begins, the id is
    // outdated and the answer is the same.
    auto reply = std::async(std::launch::async, [&] {
        return Call("getblocktemplate", R"([{"longpollid": ")" + id + "\"}]")["height"].get_int<int>();
    });
    chain.Mine();
    // The tip was at 119 and the first template was for 120; with one more block the next is 121.
    EXPECT_EQ(reply.get(), 121);
    // None of these stands for the tip, so nobody waits.
    for (const std::string old : {id.c_str(), "", "12", "no hash"}) {
        EXPECT_EQ(Call("getblocktemplate", R"([{"longpollid": ")" + old + "\"}]")["height"].get_int<int>(),
                  121);
    }

    // A longpollid that is not a string is taken as the present tip, so this call waits until it
    // is interrupted.
    auto interrupted = std::async(std::launch::async,
                                  [&] { return ErrorOf("getblocktemplate", R"([{"longpollid": true}])"); });
    {
        // Triggering under the mutex ensures that the waiting thread cannot miss it between
        // testing its condition and falling asleep. The notification below then wakes it.
        const UniqueLock lock{node.notifications->m_tip_block_mutex};
        chain.interrupt.Trigger();
    }
    node.notifications->m_tip_block_cv.notify_all();
    EXPECT_EQ(interrupted.get(), "-9 Shutting down");
}

TEST_F(MiningMethodsTest, SubmittedAndProposedBlocksAreJudged)
{
    const CBlockIndex& old_tip = *chain.Tip();
    const std::shared_ptr<CBlock> block = chain.MakeBlock(old_tip);
    CBlock unsolved = *block;
    // Some hashes meet this easy target by chance, so the nonce moves on until the check really
    // fails.
    while (CheckProofOfWorkHash(unsolved.GetHash(), unsolved.nBits, chain.params->consensus)) {
        ++unsolved.nNonce;
    }
    CBlock greedy = *block;
    CMutableTransaction coinbase{*greedy.vtx[0]};
    // One quark more than allowed. The new coinbase changes the header as well, so the block has
    // to be solved again, or it would be refused for lack of work.
    coinbase.vout[0].nValue += 1;
    greedy.vtx[0] = MakeTransactionRef(coinbase);
    chain.Solve(greedy);
    // The clock is set to the block's own time, so that none of these blocks lies in the future.
    SetMockTime(block->GetBlockTime());

    // A proposal needs no proof of work, while the same block is refused with high-hash when it is
    // submitted.
    EXPECT_EQ(Proposal(unsolved), "null");
    EXPECT_EQ(Proposal(greedy), "bad-cb-amount");
    EXPECT_EQ(chain.Tip(), &old_tip);
    EXPECT_EQ(Submit(unsolved), "high-hash");
    EXPECT_EQ(Submit(greedy), "bad-cb-amount");
    // The earlier proposal left no trace, but the submission did: the block is now known as
    // invalid.
    EXPECT_EQ(Proposal(greedy), "duplicate-invalid");
    EXPECT_EQ(Submit(*block), "null");
    EXPECT_EQ(Submit(*block), "duplicate");
    EXPECT_EQ(Proposal(*block), "duplicate");

    // Built on the former tip, it competes with the block just accepted. It cannot be judged as a
    // proposal, and when submitted it is stored without being connected, so its validity stays
    // open.
    const std::shared_ptr<CBlock> stale = chain.MakeBlock(old_tip);
    EXPECT_EQ(Proposal(*stale), "inconclusive-not-best-prevblk");
    EXPECT_EQ(Submit(*stale), "inconclusive");
    EXPECT_EQ(Proposal(*stale), "duplicate-inconclusive");
    EXPECT_EQ(ErrorOf("submitblock", R"(["00"])"), "-22 Block decode failed");
    EXPECT_EQ(ErrorOf("getblocktemplate", R"([{"mode": "proposal"}])"),
              "-3 Missing data String key for proposal");
}

TEST_F(MiningMethodsTest, ASpoiltCopyDoesNotChangeWhatAMinerIsTold)
{
    // Answers each change of the tip by announcing the given block as invalid with "high-hash", as
    // if a copy with bad work had come in. It keeps references only, so block and signals must
    // outlive it.
    struct Stranger final : CValidationInterface {
        explicit Stranger(const CBlock& block, ValidationSignals& signals) : block{block}, signals{signals} {}
        void ActiveTipChange(const CBlockIndex&, bool) override
        {
            BlockValidationState state;
            state.Invalid(BlockValidationResult::BLOCK_INVALID_HEADER, "high-hash");
            signals.BlockChecked(block, state);
        }
        const CBlock& block;
        ValidationSignals& signals;
    };
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
    SetMockTime(block->GetBlockTime());
    Stranger stranger{*block, chain.signals};
    // The signals now point to a local object, so it has to be unregistered before it goes out of
    // scope. The false verdict falls into the submission that moves the tip, and the miner must
    // still get the true one.
    chain.signals.RegisterValidationInterface(&stranger);
    EXPECT_EQ(Submit(*block), "null");
    chain.signals.UnregisterValidationInterface(&stranger);
}

TEST_F(MiningMethodsTest, HeadersComeBeforeTheirBlocks)
{
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
    CPureHeader orphan = *block;
    orphan.hashPrevBlock = uint256{std::vector<unsigned char>(32, 0x22)};
    SetMockTime(block->GetBlockTime());
    // The cast picks the overload for headers. The node then knows the block by its header
    // although no transactions were sent.
    EXPECT_TRUE(Call("submitheader", ArrayOf(HexOf(static_cast<CPureHeader&>(*block)))).IsNull());
    EXPECT_NE(chain.Find(*block), nullptr);
    EXPECT_EQ(ErrorOf("submitheader", ArrayOf(HexOf(orphan))),
              "-25 Must submit previous header (" + orphan.hashPrevBlock.ToString() + ") first");
    CPureHeader easy = *block;
    // The chain demands 0x207fffff here. Only the error code is compared, so the test does not
    // depend on which check of the header objects first.
    easy.nBits = 0x1f7fffff;
    EXPECT_EQ(ErrorOf("submitheader", ArrayOf(HexOf(easy))).substr(0, 4), "-25 ");
    EXPECT_EQ(ErrorOf("submitheader", R"(["00"])"), "-22 Block header decode failed");
}

TEST_F(MiningMethodsTest, MergedMinersGetBlocksAndBringProofs)
{
    const std::string to_address = ArrayOf(OPEN_ADDRESS);
    // At a tip of 148 the next block would be 149, which is too early; one block later, work for
    // height 150 is given out.
    chain.MineBlocks(148 - chain.Tip()->nHeight);
    EXPECT_EQ(ErrorOf("createauxblock", to_address), "-1 mining auxblock method is not yet available");
    chain.Mine();
    const UniValue first = Call("createauxblock", to_address);
    EXPECT_EQ(first["chainid"].get_int<int>(), 86);
    EXPECT_EQ(first["height"].get_int<int>(), 150);
    EXPECT_EQ(first["bits"].get_str(), "207fffff");
    // The target begins with 7fffff and is followed by zeros. Here its bytes are reversed, so 58
    // zeros come first and ffff7f ends the 64 digits.
    EXPECT_EQ(first["_target"].get_str(), std::string(58, '0') + "ffff7f");

    // The same block serves for a minute of changes in the mempool.
    ASSERT_EQ(Verdict(RegtestChain::Spend(*coins[0], 1'000)), "accepted");
    SetMockTime(GetMockableTimeSeconds() + 60);
    EXPECT_EQ(Call("createauxblock", to_address), first);
    SetMockTime(GetMockableTimeSeconds() + 1);
    // After 61 seconds a new block takes in the transaction. The first one stays valid all the
    // same, for it is submitted below.
    const UniValue second = Call("createauxblock", to_address);
    EXPECT_NE(second["hash"], first["hash"]);

    const auto submission = [](const UniValue& hash, const std::string& proof) {
        return "[" + hash.Write() + ", \"" + proof + "\"]";
    };
    // Insufficient work gives false and not an error, and the block can still be submitted with a
    // better proof.
    EXPECT_FALSE(Call("submitauxblock", submission(first["hash"], AuxProof(first, false))).get_bool());
    std::string upper_case = first["hash"].get_str();
    for (char& digit : upper_case) digit = static_cast<char>(std::toupper(digit));
    // The hash is accepted in upper case too, and bytes that follow the proof are ignored.
    EXPECT_TRUE(Call("submitauxblock", submission(upper_case, AuxProof(first, true) + "00")).get_bool());
    EXPECT_EQ(chain.Tip()->GetBlockHash().ToString(), first["hash"].get_str());
    // The chain id 86 is 0x56 and fills the upper half of the version; 0x100 below it marks a
    // block with a proof from a parent chain.
    EXPECT_EQ(chain.Tip()->nVersion, 0x00560100);
    // The proof goes with the header.
    const UniValue block = Call("getblock", "[" + first["hash"].Write() + "]");
    EXPECT_EQ(block.get_object().back().name, "auxpow");
    const std::string txids = block["tx"].Write();
    const std::string inclusion = Call("gettxoutproof", "[" + txids + "]").get_str();
    // The first 160 digits are the 80 bytes of the plain header, and the proof follows directly.
    // AuxProof can be called again for comparison because its search ends at the same nonce each
    // time.
    EXPECT_EQ(inclusion.substr(160, AuxProof(first, true).size()), AuxProof(first, true));
    EXPECT_EQ(Call("verifytxoutproof", ArrayOf(inclusion)).Write(), txids);

    // An invalidated block is not handed out again: the work on it would be lost.
    for (int i = 0; i < 2; ++i) {
        const UniValue next = Call("createauxblock", to_address);
        EXPECT_TRUE(Call("submitauxblock", submission(next["hash"], AuxProof(next, true))).get_bool());
        Call("invalidateblock", "[" + next["hash"].Write() + "]");
    }

    // The chain has moved since the second block was made, and work for an older tip is dropped.
    // It is therefore unknown, however well it is solved.
    Call("createauxblock", to_address);
    const std::string proof = AuxProof(second, true);
    EXPECT_EQ(ErrorOf("submitauxblock", submission(second["hash"], proof)), "-8 block hash unknown");
    EXPECT_EQ(ErrorOf("submitauxblock", submission(std::string(63, '1'), proof)),
              "-8 invalid block hash hex");
    EXPECT_EQ(ErrorOf("createauxblock", R"(["nobody"])"), "-5 Error: Invalid coinbase payout address");
}

TEST_F(MiningMethodsTest, TheStateOfMiningIsReported)
{
    // The number of transactions in getmininginfo is that of the block assembled last, so a
    // template has to be made first. The coinbase is not counted, which leaves 0.
    Call("getblocktemplate", "[{}]");
    const UniValue info = Call("getmininginfo");
    EXPECT_EQ(info["blocks"].get_int<int>(), 119);
    EXPECT_EQ(info["currentblocktx"].get_int<int>(), 0);
    EXPECT_EQ(info["chain"].get_str(), "regtest");
    EXPECT_EQ(info["next"]["height"].get_int<int>(), 120);
    EXPECT_EQ(info["next"]["bits"].get_str(), "207fffff");
    // Two hashes a block are expected, and one block every ten minutes.
    const double rate = 2.0 / 600;
    EXPECT_NEAR(info["networkhashps"].get_real(), rate, rate / 100);
    EXPECT_NEAR(Call("getnetworkhashps", "[1, 50]").get_real(), rate, rate / 100);
    // The lookup ends at the genesis block, which has no earlier block to measure a time from, so
    // the rate is 0.
    EXPECT_EQ(Call("getnetworkhashps", "[120, 0]").get_real(), 0);
    EXPECT_EQ(ErrorOf("getnetworkhashps", "[120, 120]"), "-8 Block does not exist at specified height");
    EXPECT_EQ(ErrorOf("getnetworkhashps", "[0]"), "-8 Invalid nblocks. Must be a positive number or -1.");
}

TEST_F(MiningMethodsTest, FeesAreChangedForBlockAssemblyAlone)
{
    const CMutableTransaction tx = RegtestChain::Spend(*coins[0], 1'000);
    const std::string txid = tx.GetHash().ToString();
    const std::string absent(64, '1');
    ASSERT_EQ(Verdict(tx), "accepted");
    EXPECT_TRUE(Call("prioritisetransaction", "[" + Quoted(txid) + ", 0, -400]").get_bool());
    // A change of fee is remembered for a transaction that the mempool does not hold. It is then
    // listed without a modified fee, whereas the known one has 1'000 - 400 = 600.
    EXPECT_TRUE(Call("prioritisetransaction", R"({"txid": ")" + absent + R"(", "fee_delta": 5})").get_bool());
    const UniValue deltas = Call("getprioritisedtransactions");
    EXPECT_EQ(deltas[txid].Write(), R"({"fee_delta":-400,"in_mempool":true,"modified_fee":600})");
    EXPECT_EQ(deltas[absent].Write(), R"({"fee_delta":5,"in_mempool":false})");
    EXPECT_EQ(ErrorOf("prioritisetransaction", "[" + Quoted(txid) + ", 1, 5]"),
              "-8 Priority is no longer supported, dummy argument to prioritisetransaction must be 0.");
}
