/*
 * Keeps the latest stats of each peer and which peer leads, and hands the leader's stats out once
 * after the leader has reported a position.
 */
#include "net/relay/presync_progress.h"

#include <algorithm>
#include <utility>

void HeadersPresyncProgress::Update(NodeId peer_id, const HeadersPresyncStats& stats)
{
    const UniqueLock lock{m_mutex};
    m_stats.insert_or_assign(peer_id, stats);
    auto leader = m_stats.find(m_leader);
    if (leader == m_stats.end()) {
        // The leading peer is gone.
        leader = std::ranges::max_element(m_stats, {}, [](const auto& entry) { return entry.second; });
    }
    // A leader stays in the lead on a tie, and also when its own stats fall, since they are then
    // compared with themselves.
    m_leader = stats > leader->second ? peer_id : leader->first;
    if (m_leader == peer_id && stats.position) m_has_news = true;
}

void HeadersPresyncProgress::Forget(NodeId peer_id)
{
    const UniqueLock lock{m_mutex};
    m_stats.erase(peer_id);
}

std::optional<HeadersPresyncStats> HeadersPresyncProgress::TakeNews()
{
    const UniqueLock lock{m_mutex};
    if (!std::exchange(m_has_news, false)) return std::nullopt;
    const auto leader = m_stats.find(m_leader);
    if (leader == m_stats.end() || !leader->second.position) return std::nullopt;
    return leader->second;
}
