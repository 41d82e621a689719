#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

TEST(IndexCheckDeathTest, AContradictionEndsTheProcess)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    RegtestChain chain;
    chain.MineBlocks(5);
    const auto side = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(side));
    Chainstate& chainstate = chain.ActiveChainstate();
    CBlockIndex* tip = chain.Tip();
    chain.chainman->CheckBlockIndex();

    const struct {
        std::function<void()> damage;
        const char* expression;
    } cases[]{
        {[&] { tip->pprev->nChainWork = 1; }, "nChainWork >= "},
        {[&] { tip->nHeight = 7; }, "entry->nHeight == "},
        {[&] { tip->pskip = nullptr; }, "entry->pskip"},
        {[&] { tip->nTx = 0; }, "entry->nTx > 0"},
        {[&] { tip->pprev->nStatus |= BLOCK_FAILED_ANCESTOR; }, "BLOCK_FAILED_MASK"},
        {[&] { tip->pprev->pprev->nStatus &= ~BLOCK_VALID_MASK; }, "BLOCK_VALID_TRANSACTIONS"},
        {[&] { ++tip->m_chain_tx_count; }, "m_chain_tx_count == "},
        {[&] { chainstate.setBlockIndexCandidates.erase(tip); }, "is_candidate"},
        {[&] { chainstate.setBlockIndexCandidates.insert(tip->pprev); }, "!is_candidate"},
        {[&] { chain.chainman->m_blockman.m_blocks_unlinked.emplace(tip->pprev, tip); }, "!is_waiting"},
    };
    for (const auto& one : cases) {
        EXPECT_DEATH((one.damage(), chain.chainman->CheckBlockIndex()), one.expression);
    }
}

TEST(IndexCheckTest, MayBeSwitchedOff)
{
    RegtestChain chain{{.check_block_index = 0}};
    chain.MineBlocks(1);
    chain.Tip()->nChainWork = 1;
    chain.chainman->CheckBlockIndex();
}

} // namespace
