// Blocks that arrive, fail, are barred and come back in any order: the tip is always the best block that may
// be it, and the block tree never contradicts itself.
//
// --gtest_shuffle and --gtest_repeat try others than the usual ones.
#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>

namespace {

// A coinbase that is not final is found without the coins, one that pays too much only when the
// block is connected.
enum class Flaw { NONE, FOUND_ON_ARRIVAL, FOUND_ON_CONNECTION };

// Makes random calls to a regtest chain and keeps a model beside it: the blocks with their flaws,
// and those barred by hand. After each step the tip has to be a block that the model allows and
// have the most work among such blocks.
class RandomBlocks
{
public:
    explicit RandomBlocks(uint32_t seed) : m_random{seed}
    {
        SetMockTime(m_chain.params->genesis.GetBlockTime() + 24 * 60 * 60);
        // Genesis keeps index 0 and has no block to send. With it m_blocks is never empty, which
        // Below() needs.
        m_blocks.push_back({nullptr, m_chain.Tip(), Flaw::NONE});
    }

    void Step()
    {
        // Announce() may move the elements of m_blocks, so this reference is not used after it;
        // case 6 takes back() anew.
        Known& any = m_blocks[Below(m_blocks.size())];
        switch (Below(10)) {
        case 0:
        case 1:
        case 2: Announce(); break;
        case 3:
        case 4:
        case 5: Send(any); break;
        case 6:
            Announce();
            Send(m_blocks.back());
            break;
        case 7: Invalidate(any); break;
        case 8: Reconsider(any); break;
        case 9: Prefer(any); break;
        }
        Check();
    }

    // In the end every good block counts.
    void Finish()
    {
        // All blocks follow genesis, so this lifts all bars. Parents stand before their children
        // in m_blocks, so the loop sends them in a usable order.
        Reconsider(m_blocks[0]);
        for (Known& known : m_blocks) Send(known);
        Check();
        for (const Known& known : m_blocks) {
            const bool is_good = std::ranges::none_of(m_blocks, [&](const Known& other) {
                return other.flaw != Flaw::NONE && Follows(*known.entry, *other.entry);
            });
            EXPECT_TRUE(!is_good || m_chain.Tip()->nChainWork >= known.entry->nChainWork) << m_history;
        }
    }

private:
    struct Known {
        std::shared_ptr<CBlock> block;
        CBlockIndex* entry;
        Flaw flaw;
    };

    // The distribution includes both ends. A bound of 0 would wrap around, so callers pass at
    // least 1.
    size_t Below(size_t bound) { return std::uniform_int_distribution<size_t>{0, bound - 1}(m_random); }

    static bool Follows(const CBlockIndex& entry, const CBlockIndex& ancestor)
    {
        // A block follows itself too, on which MayBeTip() and the lifting of bars rely.
        return entry.GetAncestor(ancestor.nHeight) == &ancestor;
    }

    // Blocks are named by their index: after "announce on 0; send 1; " block 1 stands on genesis
    // and was sent.
    void Note(const char* what, const CBlockIndex& entry)
    {
        const auto known = std::ranges::find(m_blocks, &entry, &Known::entry);
        m_history += std::string{what} + " " + std::to_string(known - m_blocks.begin()) + "; ";
    }

    // Most branches grow at their end.
    void Announce()
    {
        // With ten blocks, two times in three the parent has an index from 6 to 9; otherwise it is
        // any of the ten.
        const size_t youngest = std::min<size_t>(m_blocks.size(), 4);
        const CBlockIndex& parent = *(Below(3) == 0 ? m_blocks[Below(m_blocks.size())]
                                                    : m_blocks[m_blocks.size() - 1 - Below(youngest)])
                                         .entry;
        const auto block = m_chain.MakeBlock(parent);
        const Flaw flaw = Below(10) == 0   ? Flaw::FOUND_ON_ARRIVAL
                          : Below(10) == 0 ? Flaw::FOUND_ON_CONNECTION
                                           : Flaw::NONE;
        if (flaw != Flaw::NONE) {
            CMutableTransaction coinbase{*block->vtx[0]};
            if (flaw == Flaw::FOUND_ON_CONNECTION) coinbase.vout[0].nValue += 1'000 * COIN;
            if (flaw == Flaw::FOUND_ON_ARRIVAL) {
                // A final sequence would switch the lock time off, and 80 steps come nowhere near
                // height 1,000.
                coinbase.nLockTime = 1'000;
                coinbase.vin[0].nSequence = 0;
            }
            block->vtx[0] = MakeTransactionRef(coinbase);
            m_chain.Solve(*block);
        }
        const CBlockHeader header = *block;
        BlockValidationState state;
        // A header may be refused, for instance on a barred parent; the model then stays as it
        // was.
        if (!m_chain.chainman->ProcessNewBlockHeaders({&header, 1}, /*min_pow_checked=*/true, state)) return;
        Note("announce on", parent);
        m_blocks.push_back({block, m_chain.Find(*block), flaw});
    }

    void Send(const Known& known)
    {
        if (!known.block) return;
        Note(known.flaw == Flaw::NONE ? "send" : "send bad", *known.entry);
        m_chain.Process(known.block);
    }

    void Invalidate(const Known& known)
    {
        if (known.entry->nHeight == 0) return;
        Note("invalidate", *known.entry);
        BlockValidationState state;
        EXPECT_TRUE(m_chain.ActiveChainstate().InvalidateBlock(state, known.entry));
        Activate();
        m_barred.insert(known.entry);
    }

    void Reconsider(const Known& known)
    {
        Note("reconsider", *known.entry);
        {
            const UniqueLock lock{cs_main};
            m_chain.chainman->m_tree.ClearFailure(*known.entry);
        }
        m_chain.chainman->CheckBlockIndex();
        Activate();
        // Reconsidering clears the failures of a block's ancestors and descendants alike, while
        // bars on side branches stay.
        std::erase_if(m_barred, [&](const CBlockIndex* barred) {
            return Follows(*barred, *known.entry) || Follows(*known.entry, *barred);
        });
    }

    void Prefer(const Known& known)
    {
        Note("prefer", *known.entry);
        BlockValidationState state;
        // Preference decides between blocks of equal work, so the model, which compares work,
        // needs no record of it.
        EXPECT_TRUE(m_chain.ActiveChainstate().MarkPreciousBlock(state, known.entry));
    }

    void Activate()
    {
        BlockValidationState state;
        EXPECT_TRUE(m_chain.ActiveChainstate().ActivateBestChain(state));
    }

    bool MayBeTip(const Known& known) const
    {
        return std::ranges::all_of(m_blocks, [&](const Known& other) {
            return !Follows(*known.entry, *other.entry) ||
                   (other.flaw == Flaw::NONE && (other.entry->nStatus & BLOCK_HAVE_DATA) &&
                    !m_barred.contains(other.entry));
        });
    }

    void Check()
    {
        m_chain.chainman->CheckBlockIndex();
        arith_uint256 best_work;
        for (const Known& known : m_blocks) {
            if (MayBeTip(known)) best_work = std::max(best_work, known.entry->nChainWork);
        }
        const auto tip = std::ranges::find(m_blocks, m_chain.Tip(), &Known::entry);
        // ASSERT leaves this method alone, not the test, so the loop that calls Step() asks
        // HasFailure() as well.
        ASSERT_TRUE(MayBeTip(*tip)) << m_history;
        ASSERT_EQ(tip->entry->nChainWork, best_work) << m_history;
    }

    RegtestChain m_chain;
    std::mt19937 m_random;
    std::vector<Known> m_blocks;
    std::set<const CBlockIndex*> m_barred;
    std::string m_history;
};

TEST(RandomBlocksTest, TheBestGoodBlockIsTheTip)
{
    constexpr uint32_t RUNS = 30;
    // Successive gtest seeds get separate ranges: seed 1 covers 30 to 59, seed 2 covers 60 to 89.
    const uint32_t first_seed = testing::UnitTest::GetInstance()->random_seed() * RUNS;
    for (uint32_t seed = first_seed; seed < first_seed + RUNS && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        RandomBlocks blocks{seed};
        for (int step = 0; step < 80 && !HasFailure(); ++step) blocks.Step();
        blocks.Finish();
    }
}

} // namespace
