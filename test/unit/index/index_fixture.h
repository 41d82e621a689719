#pragma once

#include "index/base_index.h"
#include "test/support/regtest_chain.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

// A chain on regtest that indexes can follow.
class IndexTest : public testing::Test
{
protected:
    // Starts the index and waits until it follows the chain.
    void Start(BaseIndex& index)
    {
        Deliver(); // else it might hear again of blocks that it knows
        ASSERT_TRUE(index.Initialize());
        index.StartBackgroundSync();
        while (!index.Summarize().synced) std::this_thread::yield();
    }
    // Waits until the index has heard of everything that happened so far.
    void Deliver() { chain.signals.SyncWithValidationInterfaceQueue(); }
    // Also lets the indexes store where they stand.
    void Flush()
    {
        chain.ActiveChainstate().ForceFlushStateToDisk();
        Deliver();
    }
    // Takes so many blocks off the chain and puts one more in their place. Gives the old tip.
    const CBlockIndex* Reorganise(int depth)
    {
        const CBlockIndex* const old_tip = chain.Tip();
        const CBlockIndex* fork = old_tip->GetAncestor(old_tip->nHeight - depth);
        for (int i = 0; i <= depth; ++i) {
            const auto block = chain.MakeBlock(*fork);
            EXPECT_TRUE(chain.Process(block));
            fork = chain.Find(*block);
        }
        EXPECT_EQ(chain.Tip(), fork);
        return old_tip;
    }

    RegtestChain chain;
    std::vector<std::string> fatal_errors;
    const IndexServices services{*chain.chainman, chain.signals,
                                 [this](const std::string& message) { fatal_errors.push_back(message); }};
};
