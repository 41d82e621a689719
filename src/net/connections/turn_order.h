// Who is heard next when peers have more to say than the node has time for.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <vector>

class CNode;

// Peers of our choice come first, then strangers, the one who has taken the least of our time lately before
// all others. Once strangers have had some time in a round, the rest of them waits for the next one. New
// blocks and payments are worth the time that they take. Only for the thread that processes messages.
class TurnOrder
{
public:
    void BeginRound(std::vector<CNode*>& nodes, std::chrono::microseconds now);
    // `others_wait`: somebody who comes before the node has more to say.
    bool MayTakeTurn(const CNode& node, bool others_wait, std::chrono::microseconds now) const;
    void NoteMessage(CNode& node, std::chrono::microseconds taken, std::chrono::microseconds now);

private:
    std::chrono::microseconds& ForgottenAt(const CNode& node);

    // When the time that a network group has taken is forgotten. That outlives its connections, or each new
    // one would start afresh. Two groups may share a place.
    std::array<std::chrono::microseconds, 4'096> m_forgotten_at{};
    std::chrono::microseconds m_round_time{0}; // that strangers have taken
    std::chrono::microseconds m_rest_until{0};
};
