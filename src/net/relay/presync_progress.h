// How far the chains of headers that have too little work so far were followed, peer by peer.
#pragma once

#include "net/connections/connection_types.h"
#include "util/arith_uint256.h"
#include "util/locks.h"

#include <compare>
#include <cstdint>
#include <map>
#include <optional>

// What one peer's chain has come to. More work is more progress.
struct HeadersPresyncStats {
    // Of the last header; known in the first phase only.
    struct Position {
        int64_t height;
        uint32_t time;

        auto operator<=>(const Position&) const = default;
    };
    arith_uint256 work;
    std::optional<Position> position;

    auto operator<=>(const HeadersPresyncStats&) const = default;
};

// Any thread may use it.
class HeadersPresyncProgress
{
public:
    void Update(NodeId peer_id, const HeadersPresyncStats& stats);
    void Forget(NodeId peer_id);
    // The leading peer's, with their position. None unless it came further in the first phase since the last
    // call.
    std::optional<HeadersPresyncStats> TakeNews();

private:
    Mutex m_mutex;
    std::map<NodeId, HeadersPresyncStats> m_stats GUARDED_BY(m_mutex);
    NodeId m_leader GUARDED_BY(m_mutex){-1};
    bool m_has_news GUARDED_BY(m_mutex){false};
};
