/*
 * Builds block templates on a regtest chain and checks which mempool transactions they take, in
 * what order and within which limits. Most tests put transactions straight into the pool through
 * Force, which lets them use fees, sizes and inputs that acceptance would refuse, and then compare
 * the result of Build or Selected. Templates are checked for validity by default, so tests whose
 * inputs do not exist or whose scripts are padding pass Unchecked. The last test needs no chain:
 * it computes block times from two index entries made by hand.
 */
#include "node/block_template.h"

#include "common/args.h"
#include "consensus/block_subsidy.h"
#include "net/relay/compact_blocks.h"
#include "system/fast_random.h"
#include "test/unit/validation/mempool_chain_fixture.h"
#include "util/clock.h"
#include "util/hex.h"

#include <algorithm>
#include <limits>

namespace {

using Options = BlockTemplateBuilder::Options;

Options WithMaxWeight(uint64_t weight)
{
    Options options;
    options.max_block_weight = weight;
    return options;
}

// For templates with transactions that could not pass validation, such as spends of coins that do
// not exist.
Options Unchecked()
{
    Options options;
    options.test_block_validity = false;
    return options;
}

} // namespace

class BlockTemplateTest : public MempoolChainTest
{
protected:
    std::unique_ptr<AssembledBlockTemplate> Build(const Options& options = {})
    {
        return BlockTemplateBuilder{chain.ActiveChainstate(), &mempool, options}.CreateNewBlock();
    }
    // The transactions after the coinbase.
    std::vector<uint256> Selected(const Options& options = {})
    {
        std::vector<uint256> txids;
        const auto block_template = Build(options);
        for (const auto& tx : block_template->block.vtx) txids.push_back(tx->GetHash());
        // The coinbase is in every template, so there is always a first element to drop.
        txids.erase(txids.begin());
        return txids;
    }
    // Puts a transaction into the mempool that acceptance would refuse.
    TransactionRef Force(const CMutableTransaction& draft, CAmount fee, int32_t adjusted_weight = 0)
    {
        // The fee is taken as given and not computed from the inputs. For a template that is
        // checked, it has to be what the draft really leaves over.
        const auto tx = MakeTransactionRef(draft);
        const UniqueLock lock{cs_main};
        CTxMemPool::PendingChanges changes{mempool};
        changes.StageAddition({.tx = tx,
                               .fee = fee,
                               .time = GetMockableTimeSeconds(),
                               .p2qr_adjusted_weight = adjusted_weight});
        changes.Commit();
        return tx;
    }
    TransactionRef ForceSpend(const CTransaction& funding, CAmount fee)
    {
        // The same fee goes into the spend and into the pool entry, so the two agree.
        return Force(RegtestChain::Spend(funding, fee), fee);
    }
    void Forget(const TransactionRef& tx)
    {
        // cs_main comes before the pool's lock. SelectionIsGreedy calls this while holding both,
        // so they have to be recursive, and it also calls it for transactions that already went
        // with a parent.
        const UniqueLock main_lock{cs_main};
        const UniqueLock lock{mempool.cs_mempool};
        mempool.RemoveWithDescendants(*tx, MemPoolRemovalReason::REORG);
    }
};

TEST_F(BlockTemplateTest, AnEmptyMempoolGivesACoinbase)
{
    const auto block_template = Build();
    const CBlock& block = block_template->block;
    ASSERT_EQ(block.vtx.size(), 1u);
    const CTransaction& coinbase = *block.vtx[0];
    // The subsidy is computed for a block index, so one is made by hand for the block after the
    // tip, which is at height 119.
    CBlockIndex next;
    next.pprev = chain.Tip();
    next.nHeight = 120;
    // The height as a one-byte push, 0x78 being 120, followed by OP_0.
    EXPECT_EQ(BytesToHex(coinbase.vin[0].scriptSig), "017800");
    ASSERT_EQ(coinbase.vout.size(), 1u);
    EXPECT_EQ(coinbase.vout[0].nValue, CalculateBlockSubsidy(next, chain.params->consensus));
    EXPECT_EQ(BytesToHex(coinbase.vout[0].scriptPubKey), "a914da1745e9b549bd0bfa1a569971c77eba30cd5a4b87");
    EXPECT_EQ(block_template->transaction_fees, std::vector<CAmount>{0});
    EXPECT_EQ(block.hashPrevBlock, chain.Tip()->GetBlockHash());
    // The template leaves the merkle root unset.
    EXPECT_TRUE(block.hashMerkleRoot.IsNull());
}

TEST_F(BlockTemplateTest, ACoinbaseThatSomebodyMadeBeforeIsNotRepeated)
{
    const TransactionRef taken = Build()->block.vtx[0];
    {
        const UniqueLock lock{cs_main};
        // Acts as if an earlier block had made this coinbase and its outputs were unspent. Another
        // one with the same txid would collide with them, so the next template has to come up with
        // a different one.
        AddTransactionCoins(chain.ActiveChainstate().CoinsTip(), *taken, 5);
    }
    EXPECT_NE(Build()->block.vtx[0]->GetHash(), taken->GetHash());
}

TEST_F(BlockTemplateTest, AVersionFromTheOptionsPromisesNoMergedMiningProof)
{
    const int32_t usual = Build()->block.nVersion;
    g_process_args.ForceOption("-blockversion", "260");
    // 260 is 256 + 4. The 256 bit announces a merged-mining proof, which the template does not
    // have, so only 4 remains.
    EXPECT_EQ(Build()->block.nVersion, 4);
    // These arguments belong to the whole process and would otherwise reach later tests.
    g_process_args.ForceOption("-blockversion", std::to_string(usual));
}

// All four have the same size. The parent pays nothing but comes first with its child, as 5'000
// over two sizes still beats 500 over one. The follower then stands alone with 300, its ancestors
// being in the block already.
TEST_F(BlockTemplateTest, PackagesComeByTheirFeeRate)
{
    const auto modest = ForceSpend(*coins[0], 500);
    const auto parent = ForceSpend(*coins[1], 0);
    const auto payer = ForceSpend(*parent, 5'000);
    const auto follower = ForceSpend(*payer, 300);

    const auto block_template = Build();
    const auto& vtx = block_template->block.vtx;
    EXPECT_EQ((std::vector(vtx.begin() + 1, vtx.end())), (std::vector{parent, payer, modest, follower}));
    // The coinbase's entry is the negated sum of the others: 0 + 5'000 + 500 + 300 = 5'800.
    EXPECT_EQ(block_template->transaction_fees, (std::vector<CAmount>{-5'800, 0, 5'000, 500, 300}));
    const int32_t size = static_cast<int32_t>(parent->TotalSerializedSize());
    EXPECT_EQ(block_template->package_feerates,
              (std::vector<FeeAndSize>{{5'000, 2 * size}, {500, size}, {300, size}}));
    EXPECT_TRUE(Selected({{.use_mempool = false}}).empty());
    const UniqueLock lock{cs_main};
    EXPECT_EQ(GetLastTemplateStatistics()->transaction_count, 0u);
}

TEST_F(BlockTemplateTest, OneCheapLeftoverStopsNobody)
{
    // Pays less than the minimum, but more for each raw byte than the P2QR spend.
    const auto leftover = ForceSpend(*coins[0], 50);
    const P2QRTestKey key{7};
    const TransactionRef funding{FundScript(*coins[1], GetScriptForP2QR(key.Program()))};
    // This first spend only serves to find the size. The amount has a fixed width, so changing it
    // below does not alter the size.
    CMutableTransaction spend{SpendWithKey(*funding, key, {COIN - 10, AnyoneCanSpendScript()})};
    const int64_t raw_size = TransactionWeight(CTransaction{spend}) / 4;
    const CAmount minimum = raw_size - 7'225 + 68;
    spend = SpendWithKey(*funding, key, {COIN - minimum, AnyoneCanSpendScript()});
    ASSERT_EQ(Verdict(spend), "accepted");
    // The leftover ranks first by raw size and is refused for its fee; selection has to go on
    // after it to reach the spend.
    EXPECT_EQ(Selected(), std::vector{spend.GetHash()});

    // The spend pays exactly the minimum, so one unit less is enough to shut it out.
    mempool.PrioritiseTransaction(spend.GetHash(), -1);
    EXPECT_TRUE(Selected().empty());
    mempool.PrioritiseTransaction(leftover->GetHash(), 100);
    EXPECT_EQ(Selected(), std::vector{leftover->GetHash()});
}

TEST_F(BlockTemplateTest, WhatTheNextBlockMayNotHoldIsPassedOver)
{
    CMutableTransaction late{RegtestChain::Spend(*coins[1], 70'000)};
    // A sequence below the maximum makes the lock time count. It equals the next height, 120, and
    // is passed only in a later block, since 120 < 120 is false. The high fee would otherwise put
    // this transaction first.
    late.vin[0].nSequence = 0;
    late.nLockTime = chain.Tip()->nHeight + 1;
    Force(late, 70'000);

    const auto fine = ForceSpend(*coins[2], 1'000);
    EXPECT_EQ(Selected(), std::vector{fine->GetHash()});
    // Block 120 takes the other transaction, and for block 121 the lock time has passed.
    chain.Mine({fine});
    EXPECT_EQ(Selected(), std::vector{late.GetHash()});
}

// The parent's fee plus its priority exceeds CAmount, and so does the sum for parent and child. If
// the child's share were a capped total less the parent's capped fee, it would come to 0 instead
// of 1'000 and the child would stay out.
TEST_F(BlockTemplateTest, TheGreatestPriorityLeavesTheChildItsOwnFee)
{
    const auto parent = ForceSpend(*coins[0], 1'000);
    const auto child = ForceSpend(*parent, 1'000);
    mempool.PrioritiseTransaction(parent->GetHash(), std::numeric_limits<CAmount>::max());
    EXPECT_EQ(Selected(), (std::vector{parent->GetHash(), child->GetHash()}));
}

TEST_F(BlockTemplateTest, RoomIsLimitedInThreeWays)
{
    const auto tx = ForceSpend(*coins[0], 1'000);
    // Rounded up to a multiple of 4, the weight of whole bytes.
    const uint64_t weight = static_cast<uint64_t>(TransactionWeight(*tx) + 3) / 4 * 4;
    EXPECT_EQ(Selected(WithMaxWeight(8'000 + weight + 1)).size(), 1u);
    // 8'000 is reserved by default, and the total has to stay below the limit: reaching it is
    // already too much.
    EXPECT_EQ(Selected(WithMaxWeight(8'000 + weight)).size(), 0u);
    // A limit below the reservation still gives a template, with the coinbase alone.
    EXPECT_EQ(Selected(WithMaxWeight(1)).size(), 0u);
    EXPECT_EQ(Selected({{.coinbase_output_max_additional_sigops = 79'999}}).size(), 1u);
    // This reservation leaves no signature operations for others, while one fewer lets the
    // transaction in.
    EXPECT_EQ(Selected({{.coinbase_output_max_additional_sigops = 80'000}}).size(), 0u);

    // Heavy, with a discount that makes it light.
    for (const int64_t excess : {0, 1}) {
        constexpr CAmount FEE = 5 * COIN; // goes first
        CMutableTransaction draft{RegtestChain::Spend(*coins[1], FEE)};
        // Resized near its final length first, so that the length prefix already has its final
        // width and each further byte adds exactly one.
        draft.vin[0].scriptSig.resize(30'000'000);
        // The reserved weight of 8'000 is 2'000 bytes. With excess 0 the block comes to 31'999'999
        // raw bytes and the heavy transaction fits, leaving no room for the small one; with 1 it
        // reaches 32'000'000 and is passed over.
        const int64_t missing = 31'999'999 - 2'000 + excess - TransactionWeight(CTransaction{draft}) / 4;
        draft.vin[0].scriptSig.resize(30'000'000 + missing);
        const auto heavy = Force(draft, FEE, 1'000);
        EXPECT_EQ(Selected(Unchecked()), std::vector{excess == 0 ? heavy->GetHash() : tx->GetHash()});
        // A larger coinbase and a merged-mining proof need their bytes, too.
        Options larger{Unchecked()};
        // Four more units of weight are one more byte, which is enough to push the heavy
        // transaction out even with excess 0. The proof of one byte below does the same.
        larger.block_reserved_weight = 8'004;
        EXPECT_EQ(Selected(larger), std::vector{tx->GetHash()});
        larger = Unchecked();
        larger.reserved_proof_size = 1;
        EXPECT_EQ(Selected(larger), std::vector{tx->GetHash()});
        // The next round spends the same coin.
        Forget(heavy);
    }
}

TEST_F(BlockTemplateTest, TinyTransactionsLeavePlacesForLargerOnes)
{
    for (uint32_t i = 0; i < MAX_COMPACT_BLOCK_TXS; ++i) {
        CMutableTransaction tx;
        tx.vin.emplace_back(uint256{}, i);
        tx.vout.emplace_back(0, AnyoneCanSpendScript());
        Force(tx, 1'000);
    }
    CMutableTransaction larger;
    larger.vin.emplace_back(uint256{}, MAX_COMPACT_BLOCK_TXS);
    const std::vector<unsigned char> signature(7'000);
    // The bytes lower its fee rate to less than 2 per byte, so it is considered after the tiny
    // ones in spite of its higher fee.
    larger.vin[0].scriptSig = CScript(signature.begin(), signature.end());
    larger.vout.emplace_back(0, AnyoneCanSpendScript());
    const TransactionRef last = Force(larger, 10'000);

    const auto block_template = Build(Unchecked());
    const auto& txs = block_template->block.vtx;
    // A compact block holds no more than MAX_COMPACT_BLOCK_TXS.
    EXPECT_EQ(txs.size(), MAX_COMPACT_BLOCK_TXS - 8'192 + 1);
    EXPECT_EQ(txs.back()->GetHash(), last->GetHash());
}

// Every package is the best that is left, judged by a plain search.
TEST_F(BlockTemplateTest, SelectionIsGreedy)
{
    FastRandomGenerator random{/*deterministic=*/true};
    std::vector<TransactionRef> transactions;
    for (int i = 0; i < 300; ++i) {
        CMutableTransaction tx;
        const uint64_t parents = random.UniformBelow(3);
        for (uint64_t p = 0; p < parents && !transactions.empty(); ++p) {
            // Transaction i spends output i of its parents, so no two transactions compete for a
            // coin. This is why each has at least 300 outputs.
            tx.vin.emplace_back(transactions[random.UniformBelow(transactions.size())]->GetHash(), i);
        }
        if (tx.vin.empty()) tx.vin.emplace_back(uint256{}, i);
        tx.vout.resize(300, {0, AnyoneCanSpendScript()});
        tx.vout.resize(300 + random.UniformBelow(50), {0, AnyoneCanSpendScript()});
        transactions.push_back(Force(tx, static_cast<CAmount>(random.UniformBelow(90'000) + 20'000)));
    }

    // Held to the end, so that the pool compared below is the one the template was made from.
    const UniqueLock main_lock{cs_main};
    const UniqueLock lock{mempool.cs_mempool};
    const auto block_template = Build(Unchecked());
    std::set<uint256> in_block;
    const auto package_of = [&](const CTxMemPoolEntry& entry) {
        // Starts with the entry's own figures and adds the ancestors not yet in the block, so
        // CollectAncestors must not return the entry itself.
        FeeAndSize package{entry.GetModifiedFee(), entry.GetTxSize()};
        for (const CTxMemPoolEntry* ancestor : mempool.CollectAncestors(entry)) {
            if (!in_block.contains(ancestor->GetTxid())) {
                package += {ancestor->GetModifiedFee(), ancestor->GetTxSize()};
            }
        }
        return package;
    };
    // Skips the coinbase.
    size_t position = 1;
    for (const FeeAndSize& chosen : block_template->package_feerates) {
        for (const CTxMemPoolEntry& entry : mempool.Entries()) {
            if (in_block.contains(entry.GetTxid())) continue;
            const FeeAndSize own{entry.GetModifiedFee(), entry.GetTxSize()};
            // An entry ranks by the lower of its own rate and its package's, so ancestors that pay
            // well do not lift it. In the test of fee rates above, the follower counts with 300
            // per size and not with 5'300 per three.
            EXPECT_FALSE(HasHigherFeerate(std::min(own, package_of(entry)), chosen));
        }
        // Walks through the block until the sizes add up to the package. Its transactions then
        // count as included for the next one.
        for (int32_t size = 0; size < chosen.size; ++position) {
            const uint256& txid = block_template->block.vtx[position]->GetHash();
            in_block.insert(txid);
            size += mempool.GetEntry(txid)->GetTxSize();
        }
    }
    EXPECT_EQ(in_block.size(), 300u);
    // Its coins do not exist.
    for (const auto& tx : transactions) Forget(tx);
}

TEST(BlockTime, NeverGoesBack)
{
    Consensus::ConsensusParams params{MakeMainNetParams()->consensus};
    CBlockIndex first, previous;
    first.nTime = 1'000'000;
    previous.nTime = 1'002'000;
    previous.pprev = &first;
    previous.nHeight = 2'015;
    // The median of two is the later one.
    EXPECT_EQ(GetMinimumBlockTime(previous, 2'017), 1'002'001);
    // The next height, 2'016, is a multiple of this interval but not of the one above. The bound
    // is the median plus one in both cases.
    EXPECT_EQ(GetMinimumBlockTime(previous, 2'016), 1'002'001);

    SetMockTime(1'005'000);
    CBlockHeader header;
    EXPECT_EQ(UpdateBlockTime(header, params, previous), 1'005'000);
    EXPECT_EQ(header.nTime, 1'005'000u);
    header.nTime = 1'006'000;
    // The result is the clock less the header's time, 1'005'000 - 1'006'000, but a header that is
    // already later keeps its time.
    EXPECT_EQ(UpdateBlockTime(header, params, previous), -1'000);
    EXPECT_EQ(header.nTime, 1'006'000u);
    SetMockTime(0);
}
