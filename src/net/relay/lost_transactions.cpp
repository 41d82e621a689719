/*
 * Gives a transaction a fresh name after a loss by counting up the first byte of its id, and finds
 * the current name again by walking the same steps through a Bloom filter.
 */
#include "net/relay/lost_transactions.h"

#include <cstdint>

namespace {

// A full mempool holds some 30,000 ordinary payments.
constexpr uint32_t REMEMBERED_LOSSES = 120'000;
constexpr double LOSSES_FALSE_POSITIVES = 0.000'001;

uint256 NextName(uint256 name)
{
    // The byte wraps around, so the walks below return to the id and end.
    ++*name.data();
    return name;
}

} // namespace

bool LostTransactions::WasLost(const uint256& name) const { return m_names && m_names->Contains(name); }

void LostTransactions::Note(const uint256& id)
{
    const UniqueLock lock{m_mutex};
    if (!m_names) m_names.emplace(REMEMBERED_LOSSES, LOSSES_FALSE_POSITIVES);
    uint256 name = NextName(id);
    while (name != id && WasLost(name)) name = NextName(name);
    m_names->Insert(name);
}

uint256 LostTransactions::NameOf(const uint256& id) const
{
    const UniqueLock lock{m_mutex};
    uint256 name = id;
    for (uint256 next = NextName(id); next != id && WasLost(next); next = NextName(next)) name = next;
    return name;
}
