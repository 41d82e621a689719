#pragma once

#include "util/checks.h"

#include <cstdint>

// Lets a walk over related elements visit each of them once, without clearing marks between walks. One walk
// at a time, inside an EpochGuardScope.
class TraversalEpoch
{
public:
    // Part of each element that a walk may visit.
    class Mark
    {
        friend class TraversalEpoch;
        uint64_t m_visited_in{0};
    };

    // False the first time in the open walk.
    bool Visited(Mark& mark) const
    {
        FATAL_CHECK(m_guarded);
        if (mark.m_visited_in >= m_current) return true;
        mark.m_visited_in = m_current;
        return false;
    }

private:
    friend class EpochGuardScope;
    uint64_t m_current{0};
    bool m_guarded{false};
};

using TraversalMark = TraversalEpoch::Mark;

// The time of one walk.
class EpochGuardScope
{
public:
    explicit EpochGuardScope(TraversalEpoch& epoch) : m_epoch{epoch}
    {
        FATAL_CHECK(!m_epoch.m_guarded);
        ++m_epoch.m_current;
        m_epoch.m_guarded = true;
    }
    ~EpochGuardScope()
    {
        FATAL_CHECK(m_epoch.m_guarded);
        ++m_epoch.m_current;
        m_epoch.m_guarded = false;
    }
    EpochGuardScope(const EpochGuardScope&) = delete;
    EpochGuardScope& operator=(const EpochGuardScope&) = delete;

private:
    TraversalEpoch& m_epoch;
};
