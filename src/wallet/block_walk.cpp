/*
 * Gives a wallet the blocks of a chain one by one, from a start block on. Both walks step with a
 * ChainPosition, which moves from a block to its successor. One has a reader thread that fills a
 * queue bounded by bytes, from which Next() takes, with one mutex and one condition variable
 * between them. The other works on the caller's thread, asks the block filter about each block and
 * reads it unless the filter rules it out.
 */
#include "wallet/block_walk.h"

#include "filters/block_filter.h"
#include "interfaces/chain_interface.h"
#include "system/thread.h"
#include "util/locks.h"
#include "wallet/wallet.h"

#include <condition_variable>
#include <deque>
#include <thread>

namespace wallet {
namespace {

// Of blocks that wait to be looked at: a wallet that is busy with other things must not have the whole chain
// in memory meanwhile.
constexpr size_t MAX_BYTES_AHEAD = 30'000'000;

class ChainPosition
{
public:
    // The height is not checked against the hash. Advance() just counts on from it.
    ChainPosition(interfaces::Chain& chain, const uint256& hash, int height, std::optional<int> stop_height)
        : m_chain{chain}, m_hash{hash}, m_height{height}, m_stop_height{stop_height}
    {
    }

    const uint256& Hash() const { return m_hash; }
    int Height() const { return m_height; }
    // Without transactions when it cannot be read.
    CBlock Read() const
    {
        CBlock block;
        m_chain.findBlock(m_hash, FoundBlock().blockData(block));
        return block;
    }
    bool Advance()
    {
        // The stop height counts as part of the walk, and the start block is given before this is
        // asked: from 100 with a stop at 50, block 100 still comes.
        if (m_stop_height && m_height >= *m_stop_height) return false;
        uint256 next;
        const FoundBlock successor = FoundBlock().hash(next);
        if (!m_chain.findBlock(m_hash, FoundBlock().successor(successor)) || !successor.found) return false;
        m_hash = next;
        ++m_height;
        return true;
    }

private:
    interfaces::Chain& m_chain;
    uint256 m_hash;
    int m_height;
    const std::optional<int> m_stop_height;
};

class AllBlocks final : public BlockWalk
{
public:
    explicit AllBlocks(const ChainPosition& start)
        : m_position{start}, m_reader{[this] { TraceThread("walletscan", [this] { ReadBlocks(); }); }}
    {
    }
    ~AllBlocks() override
    {
        {
            // Set under the mutex, or the reader could test its condition, miss the notification
            // and sleep forever, and join() with it.
            const UniqueLock lock{m_mutex};
            m_given_up = true;
        }
        m_changed.notify_all();
        m_reader.join();
    }

    std::optional<WalkedBlock> Next() override
    {
        UniqueLock lock{m_mutex};
        m_changed.wait(lock, [this]() REQUIRES(m_mutex) { return !m_blocks.empty() || m_at_end; });
        // Blocks still queued when the reader ends are handed out first, so an empty queue means
        // the end here.
        if (m_blocks.empty()) return std::nullopt;
        m_bytes -= m_blocks.front().bytes;
        std::optional<WalkedBlock> block{std::move(m_blocks.front().block)};
        m_blocks.pop_front();
        lock.unlock();
        m_changed.notify_all();
        return block;
    }
    bool IsNextReady() override
    {
        const UniqueLock lock{m_mutex};
        return !m_blocks.empty() || m_at_end;
    }

private:
    struct BlockAhead {
        WalkedBlock block;
        size_t bytes;
    };

    void ReadBlocks()
    {
        do {
            // Read without the lock, so that Next() can take queued blocks while the disk works.
            WalkedBlock block{m_position.Hash(), m_position.Height(), m_position.Read()};
            const size_t bytes = BlockMemoryUsage(*block.block);
            UniqueLock lock{m_mutex};
            // The limit is tested before the block is added: with 29,999,999 bytes queued, one of
            // 4,000,000 still goes in. So a block larger than the limit cannot block the walk.
            m_changed.wait(lock,
                           [this]() REQUIRES(m_mutex) { return m_bytes < MAX_BYTES_AHEAD || m_given_up; });
            if (m_given_up) return;
            m_bytes += bytes;
            m_blocks.push_back({std::move(block), bytes});
            lock.unlock();
            m_changed.notify_all();
        } while (m_position.Advance());
        const UniqueLock lock{m_mutex};
        m_at_end = true;
        m_changed.notify_all();
    }

    ChainPosition m_position;
    Mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<BlockAhead> m_blocks GUARDED_BY(m_mutex);
    size_t m_bytes GUARDED_BY(m_mutex){0};
    bool m_at_end GUARDED_BY(m_mutex){false};
    bool m_given_up GUARDED_BY(m_mutex){false};
    // Declared last, as the thread uses the other members as soon as it starts.
    std::thread m_reader;
};

class MatchingBlocks final : public BlockWalk
{
public:
    MatchingBlocks(const CWallet& wallet, const ChainPosition& start) : m_wallet{wallet}, m_position{start} {}

    std::optional<WalkedBlock> Next() override
    {
        // The first call gives the start block itself, later ones step first: from 100 to 102 the
        // calls give 100, 101, 102 and none.
        if (std::exchange(m_started, true) && !m_position.Advance()) return std::nullopt;
        WalkedBlock block{m_position.Hash(), m_position.Height(), std::nullopt};
        // Before the filter is asked, so that scripts added since the last call count for this
        // block.
        LearnNewScripts();
        const std::optional<bool> matches =
            m_wallet.chain().filterMatchesAnyElement(BlockFilterType::BASIC, block.hash, m_scripts);
        // An empty result, when there is no filter, does not equal false, so such a block is read
        // too.
        if (matches == false) return block;
        m_wallet.WalletLogPrintf("Fast rescan: inspect block %d [%s] (%s)\n", block.height,
                                 block.hash.ToString(),
                                 matches ? "filter matched" : "WARNING: block filter not found!");
        block.block = m_position.Read();
        return block;
    }
    bool IsNextReady() override { return true; }

private:
    // A payment in the last block may have made the wallet look farther ahead.
    void LearnNewScripts()
    {
        const UniqueLock lock{m_wallet.m_wallet_mutex};
        // A changed count stands for new scripts. It does not tell which they are, so all are gone
        // through again.
        if (m_wallet.KnownScriptCount() == m_known_scripts) return;
        m_known_scripts = m_wallet.KnownScriptCount();
        for (const ScriptPubKeyMan* manager : m_wallet.AllKeyManagers()) {
            for (const CScript& script : manager->ScriptPubKeySet())
                m_scripts.emplace(script.begin(), script.end());
        }
    }

    const CWallet& m_wallet;
    ChainPosition m_position;
    bool m_started{false};
    FilterElementSet m_scripts;
    size_t m_known_scripts{0};
};

} // namespace

// The walk keeps a reference to the chain, which must outlive it.
std::unique_ptr<BlockWalk> WalkAllBlocks(interfaces::Chain& chain, const uint256& start_block,
                                         int start_height, std::optional<int> stop_height)
{
    return std::make_unique<AllBlocks>(ChainPosition{chain, start_block, start_height, stop_height});
}

std::unique_ptr<BlockWalk> WalkMatchingBlocks(const CWallet& wallet, const uint256& start_block,
                                              int start_height, std::optional<int> stop_height)
{
    return std::make_unique<MatchingBlocks>(
        wallet, ChainPosition{wallet.chain(), start_block, start_height, stop_height});
}

} // namespace wallet
