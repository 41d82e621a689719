/*
 * Checks which blocks the node refuses to connect and what connecting does to the coins. Connect
 * tries a block that was never stored, with an index entry made on the spot and a view laid over
 * the node's coins, into which a test can put coins beforehand. CoinsHash sums up the whole set of
 * coins, to compare it before and after. Every test runs twice, without extra script threads and
 * with three, and must come out the same.
 */
#include "crypto/mldsa87.h"
#include "kernel/cs_main.h"
#include "script/p2qr_scripts.h"
#include "storage/coin_statistics.h"
#include "test/support/regtest_chain.h"

#include <gmock/gmock.h>

using testing::StartsWith;

namespace {

// The parameter is the number of threads that check scripts beside the connecting one.
class BlockConnectionTest : public testing::TestWithParam<int>
{
protected:
    // What becomes of a block on the tip, when the view is prepared first. The block counts as checked, so
    // that it may break the rules of its own.
    std::string Connect(CBlock& block, const std::function<void(CCoinsViewCache&)>& prepare = {})
    {
        const UniqueLock lock{cs_main};
        Chainstate& chainstate = chain.ActiveChainstate();
        // Changes stay in this view and vanish with it, so a test can try one block after another
        // on the same tip.
        CCoinsViewCache view{&chainstate.CoinsTip()};
        if (prepare) prepare(view);
        const uint256 hash = block.GetHash();
        CBlockIndex entry{block};
        // The entry keeps just a pointer, so the hash must live as long as the entry does.
        entry.phashBlock = &hash;
        entry.pprev = chain.Tip();
        entry.nHeight = entry.pprev->nHeight + 1;
        block.m_block_valid = true;
        BlockValidationState state;
        const bool is_connected = chainstate.ConnectBlock(block, state, &entry, view, /*just_check=*/true);
        EXPECT_EQ(is_connected, state.IsValid());
        return state.ToString();
    }

    uint256 CoinsHash()
    {
        const UniqueLock lock{cs_main};
        Chainstate& chainstate = chain.ActiveChainstate();
        // The hash is computed from the database, so what the cache holds has to be written there
        // first.
        chainstate.ForceFlushStateToDisk();
        return ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, chainstate.CoinsDB(), chain.chainman->m_blockman)
            ->set_hash;
    }

    static RegtestOptions Network()
    {
        RegtestOptions network;
        // Two tests depend on this height: one mines up to the last block without the new rules,
        // the other to where they begin.
        network.nZEIP3ActivationHeight = 103;
        return network;
    }

    RegtestChain chain{{.network = Network(), .script_check_threads = GetParam()}};
};

TEST_P(BlockConnectionTest, SpendsMoveCoinsAndComeBackWhenTheBlockLeaves)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    chain.MineBlocks(100);
    const uint256 before = CoinsHash();
    const TransactionRef first = MakeTransactionRef(RegtestChain::Spend(*coinbase, 1'000));
    // Spends an output made in the same block, so that disconnecting has to undo the two in
    // reverse.
    const TransactionRef second = MakeTransactionRef(RegtestChain::Spend(*first, 1'000));
    chain.Mine({first, second});
    EXPECT_NE(CoinsHash(), before);

    BlockValidationState state;
    EXPECT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip())) << state.ToString();
    EXPECT_EQ(CoinsHash(), before);
}

TEST_P(BlockConnectionTest, ATransactionMustBeCoveredByCoinsAndScripts)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    // The next block has height 101, the first that may spend the reward from height 1.
    chain.MineBlocks(99);
    const CMutableTransaction spend = RegtestChain::Spend(*coinbase, 1'000);
    EXPECT_THAT(Connect(*chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(spend)})), "Valid");

    CMutableTransaction changed = spend;
    // The fee was 1,000, so now the outputs exceed the inputs by one unit.
    changed.vout[0].nValue += 1'001;
    EXPECT_THAT(Connect(*chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(changed)})),
                StartsWith("bad-txns-in-belowout"));

    changed = spend;
    // The transaction is there, but it has no coin with this number.
    changed.vin[0].prevout.n = 1;
    EXPECT_THAT(Connect(*chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(changed)})),
                StartsWith("bad-txns-inputs-missingorspent"));

    changed = spend;
    // The coin is from height 1 and the block would be at 101, just 100 later, so one block is
    // missing.
    changed.vin[0].nSequence = 101; // blocks since the coin
    EXPECT_THAT(Connect(*chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(changed)})),
                StartsWith("bad-txns-nonfinal"));

    changed = spend;
    // Pushes another script than the one the coin asks for. It runs without an error but leaves
    // false on the stack.
    changed.vin[0].scriptSig = CScript{}.AppendPushData(CScript{} << OP_1 << OP_1);
    EXPECT_THAT(Connect(*chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(changed)})),
                StartsWith("mandatory-script-verify-flag-failed (Script evaluated without error but finished "
                           "with a false/empty top stack element), input 0 of "));
}

TEST_P(BlockConnectionTest, NoTransactionReplacesACoin)
{
    const auto block = chain.MakeBlock(*chain.Tip());
    EXPECT_EQ(
        Connect(*block,
                [&](CCoinsViewCache& view) {
                    // Puts in a coin with the very transaction ID and output number that the
                    // block's coinbase is about to create.
                    view.InsertCoin({block->vtx[0]->GetHash(), 0}, {block->vtx[0]->vout[0], 1, true}, false);
                }),
        "bad-txns-BIP30, tried to overwrite transaction");
}

TEST_P(BlockConnectionTest, TimeLockedRewardsStartWithTheirRules)
{
    chain.MineBlocks(101);
    // The first round is at height 102, one too early, and the second at 103, where the rules
    // start. The block mined at the end of each round moves the chain on.
    for (const char* result : {"bad-txns-timelock-output-premature, P2QR-TIMELOCK: coinbase output creation "
                               "is not enabled until the ZEIP-3 activation height",
                               "Valid"}) {
        const auto block = chain.MakeBlock(*chain.Tip());
        CMutableTransaction coinbase{*block->vtx[0]};
        coinbase.vout[0].scriptPubKey = GetScriptForP2QRTimeLock(uint256{}, {.lock_value = 500});
        block->vtx[0] = MakeTransactionRef(coinbase);
        EXPECT_EQ(Connect(*block), result) << chain.Tip()->nHeight + 1;
        chain.Mine();
    }
}

// Neither limit can be reached within the size that a block may have.
TEST_P(BlockConnectionTest, VerificationsAndWeightAreLimited)
{
    chain.MineBlocks(102);
    CMutableTransaction heavy{*chain.MakeBlock(*chain.Tip())->vtx[0]};
    // Each byte outside the witness weighs four, so this script alone brings 128,000,000.
    heavy.vin[0].scriptSig.resize(32'000'000);
    auto block = chain.MakeBlock(*chain.Tip());
    block->vtx[0] = MakeTransactionRef(heavy);
    EXPECT_THAT(Connect(*block), StartsWith("bad-blk-weight, P2QR-adjusted block weight too high: 128000"));

    CMutableTransaction greedy;
    const std::vector<unsigned char> signature(MLDSA87_SIGNATURE_SIZE), key(MLDSA87_PUBLIC_KEY_SIZE);
    // One verification for each input, which makes one more than the limit. Signature and key are
    // mere zeros of the right size, but the count is what the block is refused for.
    for (uint32_t i = 0; i < 8'001; ++i) {
        greedy.vin.emplace_back(uint256{std::vector<unsigned char>(32, 1)}, i,
                                ScriptFromParts(signature, key));
    }
    greedy.vout.emplace_back(0, AnyoneCanSpendScript());
    block = chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(greedy)});
    EXPECT_EQ(Connect(*block,
                      [&](CCoinsViewCache& view) {
                          // The spent coins do not exist on the chain, so each is placed in the
                          // view, locked to the key that the input shows.
                          for (const CTxIn& input : greedy.vin) {
                              view.InsertCoin(input.prevout,
                                              {{1, GetScriptForP2QR(ComputeP2QRProgram(key))}, 1, false},
                                              false);
                          }
                      }),
              "bad-blk-mldsa-verifications, too many ML-DSA-87 verifications: 8001 > 8000");
}

INSTANTIATE_TEST_SUITE_P(Workers, BlockConnectionTest, testing::Values(0, 3));

} // namespace
