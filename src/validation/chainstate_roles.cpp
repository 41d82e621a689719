/*
 * Tells apart the two chainstates that may exist, one from the initial download and one from a
 * snapshot, and divides work and memory between them. GetAll counts the usable ones, and the
 * roles, the background chainstate and the prune range follow from that count. The state is
 * guarded by cs_main: some methods take it themselves, others demand that the caller holds it, and
 * since they call each other it is locked recursively.
 */
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

namespace {

// The share of the caches that goes to the chainstate with less to do, while there are two.
constexpr double SMALL_CACHE_SHARE = 0.05;
constexpr double LARGE_CACHE_SHARE = 0.95;

} // namespace

Chainstate& ChainstateManager::InitializeChainstate(CTxMemPool* mempool)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Allowed once, before a snapshot chainstate becomes active; a second call would destroy a
    // chainstate that others still point to.
    FATAL_CHECK(!m_ibd_chainstate);
    FATAL_CHECK(!m_active_chainstate);
    m_ibd_chainstate = std::make_unique<Chainstate>(mempool, m_blockman, *this);
    m_active_chainstate = m_ibd_chainstate.get();
    return *m_active_chainstate;
}

std::vector<Chainstate*> ChainstateManager::GetAll() const
{
    const UniqueLock lock{cs_main};
    std::vector<Chainstate*> usable;
    for (Chainstate* chainstate : {m_ibd_chainstate.get(), m_snapshot_chainstate.get()}) {
        if (IsUsable(chainstate)) usable.push_back(chainstate);
    }
    return usable;
}

bool ChainstateManager::IsSnapshotActive() const
{
    const UniqueLock lock{cs_main};
    return m_snapshot_chainstate && m_active_chainstate == m_snapshot_chainstate.get();
}

bool ChainstateManager::IsSnapshotValidated() const
{
    FATAL_CHECK(cs_main.IsHeld());
    // Validation shows in the older chainstate being disabled while it still exists. A snapshot
    // chainstate on its own therefore gives false.
    return m_snapshot_chainstate && m_ibd_chainstate && m_ibd_chainstate->m_disabled;
}

std::optional<uint256> ChainstateManager::SnapshotBlockhash() const
{
    const UniqueLock lock{cs_main};
    return m_active_chainstate ? m_active_chainstate->m_from_snapshot_blockhash : std::nullopt;
}

const CBlockIndex* ChainstateManager::GetSnapshotBaseBlock() const
{
    FATAL_CHECK(cs_main.IsHeld());
    return m_active_chainstate ? m_active_chainstate->SnapshotBase() : nullptr;
}

std::optional<int> ChainstateManager::GetSnapshotBaseHeight() const
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* base = GetSnapshotBaseBlock();
    return base ? std::optional<int>{base->nHeight} : std::nullopt;
}

Chainstate* ChainstateManager::GetBackgroundChainstate() const
{
    const UniqueLock lock{cs_main};
    // Two usable chainstates can only be these two, so the one from the initial download is the
    // one in the background.
    return GetAll().size() > 1 ? m_ibd_chainstate.get() : nullptr;
}

Chainstate& ChainstateManager::IndexingChainstate() const
{
    FATAL_CHECK(cs_main.IsHeld());
    Chainstate* background = GetBackgroundChainstate();
    return background ? *background : GetActiveChainstate();
}

ChainstateRole Chainstate::GetChainstateRole() const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (m_chainman.GetAll().size() <= 1) return ChainstateRole::NORMAL;
    return this == &m_chainman.GetActiveChainstate() ? ChainstateRole::ASSUMEDVALID
                                                     : ChainstateRole::BACKGROUND;
}

std::pair<int, int> ChainstateManager::GetPruneRange(const Chainstate& chainstate,
                                                     int last_prunable_height) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const int height = chainstate.m_chain.Height();
    if (height <= 0) return {0, 0};
    int first = 0;
    // While the background chainstate still works, blocks up to the snapshot base are its own to
    // prune. With a base at height 800000 the snapshot chainstate starts at 800001.
    if (&chainstate == m_snapshot_chainstate.get() && GetAll().size() > 1) {
        const std::optional<int> base_height = GetSnapshotBaseHeight();
        FATAL_CHECK(base_height);
        first = *base_height + 1;
    }
    // The newest MIN_BLOCKS_TO_KEEP blocks stay whatever the caller asks. Shortly above a snapshot
    // base the end can lie below the start, and then no height is in the range.
    return {first, std::min(last_prunable_height, std::max(0, height - MIN_BLOCKS_TO_KEEP))};
}

void ChainstateManager::MaybeRebalanceCaches()
{
    FATAL_CHECK(cs_main.IsHeld());
    const bool ibd_usable = IsUsable(m_ibd_chainstate.get());
    const bool snapshot_usable = IsUsable(m_snapshot_chainstate.get());
    // The branches below dereference whichever chainstate is left, so one of them has to be
    // usable.
    FATAL_CHECK(ibd_usable || snapshot_usable);

    const auto resize = [this](Chainstate& chainstate, double share) {
        chainstate.ResizeCoinsCaches(m_total_coinstip_cache * share, m_total_coinsdb_cache * share);
    };
    if (!snapshot_usable) {
        resize(*m_ibd_chainstate, 1.0);
    } else if (!ibd_usable) {
        LOG_INFO("[snapshot] allocating all cache to the snapshot chainstate\n");
        resize(*m_snapshot_chainstate, 1.0);
    } else {
        // During the initial download the network's tip comes first. Memory is given up before it is taken.
        const bool follow_network = IsInitialBlockDownload();
        // Of 400 MiB the smaller share is 20 and the larger 380; the two swap owners when the
        // initial download ends. A chainstate whose coins budget shrinks has its cache flushed in
        // full by ResizeCoinsCaches.
        resize(follow_network ? *m_ibd_chainstate : *m_snapshot_chainstate, SMALL_CACHE_SHARE);
        resize(follow_network ? *m_snapshot_chainstate : *m_ibd_chainstate, LARGE_CACHE_SHARE);
    }
}
