#include "script/p2qr_scripts.h"
#include "test/unit/validation/mempool_chain_fixture.h"

namespace {

class MempoolAfterReorg : public MempoolChainTest
{
protected:
    void InvalidateTip()
    {
        BlockValidationState state;
        ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip()));
    }
};

} // namespace

TEST_F(MempoolAfterReorg, DisconnectedTransactionsComeBackInFrontOfTheirChildren)
{
    const CMutableTransaction parent = RegtestChain::Spend(*coins[0], 1'000);
    const CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 1'000);
    const CMutableTransaction grandchild = RegtestChain::Spend(CTransaction{child}, 1'000);
    chain.Mine({MakeTransactionRef(parent), MakeTransactionRef(child)});
    ASSERT_EQ(Verdict(grandchild), "accepted");

    InvalidateTip();
    EXPECT_TRUE(IsPending(parent) && IsPending(child) && IsPending(grandchild));
    const UniqueLock lock{mempool.cs_mempool};
    EXPECT_EQ(mempool.GetEntry(parent.GetHash())->GetCountWithDescendants(), 3);
}

// They may have gone round in one part of the network only, and the other part's blocks won.
TEST_F(MempoolAfterReorg, WhatComesBackIsAnnouncedAgainWithItsChildren)
{
    const CMutableTransaction parent = RegtestChain::Spend(*coins[0], 1'000);
    const CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 1'000);
    chain.Mine({MakeTransactionRef(parent)});
    ASSERT_EQ(Verdict(child), "accepted");
    ASSERT_EQ(Verdict(RegtestChain::Spend(*coins[1], 1'000)), "accepted");

    InvalidateTip();
    EXPECT_EQ(mempool.GetUnbroadcastTxs(), (std::set{parent.GetHash(), child.GetHash()}));
}

// Newcomers could not join so many, nor three of version 3.
TEST_F(MempoolAfterReorg, WholeFamiliesComeBack)
{
    CMutableTransaction draft = RegtestChain::Spend(*coins[0], 10'000);
    draft.vout.assign(40, {draft.vout[0].nValue / 40, draft.vout[0].scriptPubKey});
    const TransactionRef root = MakeTransactionRef(draft);
    const CBlockIndex* const first = chain.Find(*chain.Mine({root}));
    std::vector<TransactionRef> family;
    for (int i = 0; i < 40; ++i) {
        family.push_back(MakeTransactionRef(RegtestChain::Spend(*root, 1'000, i)));
    }
    for (int i = 0; i < 3; ++i) {
        draft = RegtestChain::Spend(i == 0 ? *coins[1] : *family.back(), 1'000);
        draft.version = 3;
        family.push_back(MakeTransactionRef(draft));
    }
    chain.Mine(family);

    BlockValidationState state;
    ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip()->GetAncestor(first->nHeight)));
    EXPECT_EQ(mempool.size(), 44);
}

TEST_F(MempoolAfterReorg, SpendsThatBecameTooEarlyLeave)
{
    // The oldest coin that the next block may spend.
    const CMutableTransaction young = RegtestChain::Spend(*coins.back(), 1'000);
    CMutableTransaction locked = RegtestChain::Spend(*coins[0], 1'000);
    locked.vin[0].nSequence = 0;
    locked.nLockTime = chain.Tip()->nHeight;
    const CMutableTransaction steady = RegtestChain::Spend(*coins[1], 1'000);
    for (const auto& tx : {young, locked, steady}) ASSERT_EQ(Verdict(tx), "accepted");

    InvalidateTip();
    EXPECT_FALSE(IsPending(young));
    EXPECT_FALSE(IsPending(locked));
    EXPECT_TRUE(IsPending(steady));
}

// Miners could make no block as long as one of them is there.
TEST_F(MempoolAfterReorg, SpendsOfYoungCoinbasesLeaveWhenTheirRuleBegins)
{
    CTxMemPool pool{{}, mempool_error};
    RegtestChainOptions options{.mempool = &pool};
    options.network.nZEIP3ActivationHeight = 12;
    RegtestChain other{options};
    const TransactionRef coinbase = other.Mine()->vtx[0];
    other.MineBlocks(9);
    const TransactionRef spend = MakeTransactionRef(RegtestChain::Spend(*coinbase, 10'000));
    {
        const UniqueLock lock{cs_main};
        ASSERT_EQ(other.chainman->SubmitTransaction(spend).m_tx_state.ToString(), "Valid");
    }
    other.Mine();
    EXPECT_FALSE(pool.exists(GenTxid::Txid(spend->GetHash())));
}

TEST_F(MempoolAfterReorg, ACopyOfWhatIsUnspentAgainLeaves)
{
    const CMutableTransaction copy = RegtestChain::Spend(*coins[0], 1'000);
    ASSERT_EQ(Verdict(copy), "accepted");
    {
        const UniqueLock lock{cs_main};
        CCoinsViewCache& coins_tip = chain.ActiveChainstate().CoinsTip();
        coins_tip.InsertCoin({copy.GetHash(), 0}, {copy.vout[0], 5, false}, /*possible_overwrite=*/false);
    }
    const TransactionRef spend = MakeTransactionRef(RegtestChain::Spend(CTransaction{copy}, 1'000));
    chain.Mine({spend});
    ASSERT_TRUE(IsPending(copy));

    InvalidateTip();
    EXPECT_FALSE(IsPending(copy));
    EXPECT_TRUE(mempool.exists(GenTxid::Txid(spend->GetHash())));
}

TEST_F(MempoolAfterReorg, ATimeLockedCoinWaitsForItsHeightAgain)
{
    const P2QRTestKey key{5};
    const auto lock_ends_in = [&](int blocks) {
        return GetScriptForP2QRTimeLock(key.Program(),
                                        {.lock_value = static_cast<uint64_t>(chain.Tip()->nHeight + blocks)});
    };
    // Three blocks follow: then one lock has just ended, and the other one long before.
    const TransactionRef late = FundScript(*coins[0], lock_ends_in(4));
    const TransactionRef early = FundScript(*coins[1], lock_ends_in(1));
    const CMutableTransaction too_early = SpendWithKey(*late, key, {COIN - 10'000, AnyoneCanSpendScript()});
    const CMutableTransaction steady = SpendWithKey(*early, key, {COIN - 10'000, AnyoneCanSpendScript()});
    chain.Mine();
    ASSERT_EQ(Verdict(too_early), "accepted");
    ASSERT_EQ(Verdict(steady), "accepted");

    InvalidateTip();
    EXPECT_FALSE(IsPending(too_early));
    EXPECT_TRUE(IsPending(steady));
}
