#include "net/connections/turn_order.h"

#include "net/connections/peer_connection.h"
#include "system/fast_random.h"

#include <algorithm>
#include <utility>

namespace {

using namespace std::chrono_literals;
using std::chrono::microseconds;

// For all strangers together. One turn may take longer.
constexpr microseconds ROUND_TIME{10ms};
// Time taken is forgotten after so many times as long. Who takes half of an even share is as good as new.
constexpr int MEMORY_FACTOR = 200;
// Who took more than others while nobody else wanted it need not wait for longer.
constexpr microseconds MAX_MEMORY{60s};
constexpr std::pair FIRST{microseconds::min(), microseconds::min()};

} // namespace

microseconds& TurnOrder::ForgottenAt(const CNode& node)
{
    return m_forgotten_at[node.m_keyed_net_group % m_forgotten_at.size()];
}

void TurnOrder::BeginRound(std::vector<CNode*>& nodes, microseconds now)
{
    if (m_round_time >= ROUND_TIME) m_rest_until = now + m_round_time;
    m_round_time = 0us;
    for (CNode* const node : nodes) {
        // A newcomer counts as one of the busiest of its group: it may have been one before it connected
        // again.
        if (node->m_forgotten_at == 0us) node->m_forgotten_at = std::max(ForgottenAt(*node), now);
    }
    // Nobody is always the first among equals.
    FastRandomGenerator random;
    Shuffle(nodes.begin(), nodes.end(), random);
    std::ranges::stable_sort(nodes, {}, [this](const CNode* node) {
        // All who come through Tor are of one group.
        return node->IsStranger() ? std::pair{ForgottenAt(*node), node->m_forgotten_at} : FIRST;
    });
}

bool TurnOrder::MayTakeTurn(const CNode& node, bool others_wait, microseconds now) const
{
    return !node.IsStranger() || (m_round_time < ROUND_TIME && !(others_wait && now < m_rest_until));
}

void TurnOrder::NoteMessage(CNode& node, microseconds taken, microseconds now)
{
    const bool was_worth_it = std::exchange(node.m_brought_news, false);
    if (was_worth_it || !node.IsStranger()) return;
    m_round_time += taken;
    for (microseconds* const forgotten_at : {&ForgottenAt(node), &node.m_forgotten_at}) {
        *forgotten_at = std::min(std::max(*forgotten_at, now) + MEMORY_FACTOR * taken, now + MAX_MEMORY);
    }
}
