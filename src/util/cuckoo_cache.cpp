/*
 * Keeps keys in a fixed table where each key may lie in up to eight slots computed from its own
 * bytes. An insert takes an erasable slot, or drives other entries along to their alternative
 * slots for a limited number of steps. Erasing just sets a slot's flag, which lets Lookup stay
 * const and run in parallel. Epochs supply free slots: once enough recent entries are live, the
 * older ones become erasable. Setup must come first, as it sizes the table and the flags.
 */
#include "util/cuckoo_cache.h"

#include "util/byte_order.h"

#include <algorithm>
#include <cmath>
#include <utility>

uint32_t CuckooCache::Setup(uint32_t requested_elements)
{
    m_slots = std::max<uint32_t>(2, requested_elements);
    // Bounds the chain of displacements in Insert: 1,024 slots allow 10 steps.
    m_depth_limit = static_cast<uint8_t>(std::log2(static_cast<float>(m_slots)));
    m_table.resize(m_slots);
    const size_t flag_bytes = (size_t{m_slots} + 7) / 8;
    m_erasable = std::make_unique<std::atomic<uint8_t>[]>(flag_bytes);
    // All slots start out erasable, which is how Insert recognizes a free one.
    for (size_t i = 0; i < flag_bytes; ++i) m_erasable[i].store(0xFF, std::memory_order_relaxed);
    m_recent.resize(m_slots);
    // An epoch is 45 % of the slots, 450 of 1,000. The product is formed in 64 bits because it
    // could overflow 32.
    m_epoch_size = std::max<uint32_t>(1, uint64_t{m_slots} * 45 / 100);
    m_epoch_countdown = m_epoch_size;
    return m_slots;
}

std::array<uint32_t, CuckooCache::POSITIONS> CuckooCache::PositionsOf(const uint256& element) const
{
    std::array<uint32_t, POSITIONS> positions;
    for (uint32_t i = 0; i < POSITIONS; ++i) {
        // Scales a 32-bit word to the range 0 to m_slots - 1 without a division: 0x80000000 with
        // 1,000 slots gives 500. This spreads evenly only if the key's bytes are random.
        positions[i] = uint64_t{ReadLittleEndian32(element.data() + 4 * i)} * m_slots >> 32;
    }
    return positions;
}

bool CuckooCache::IsErasable(uint32_t slot) const
{
    return m_erasable[slot / 8].load(std::memory_order_relaxed) >> (slot % 8) & 1;
}

void CuckooCache::MarkErasable(uint32_t slot) const
{
    // Eight slots share a byte, so parallel lookups need an atomic update that leaves the
    // neighbours' bits alone.
    m_erasable[slot / 8].fetch_or(uint8_t(1U << (slot % 8)), std::memory_order_relaxed);
}

void CuckooCache::MarkKept(uint32_t slot)
{
    m_erasable[slot / 8].fetch_and(uint8_t(~(1U << (slot % 8))), std::memory_order_relaxed);
}

bool CuckooCache::Lookup(const uint256& element, bool erase) const
{
    if (m_is_empty) return false; // without a look at eight places all over the memory
    for (const uint32_t slot : PositionsOf(element)) {
        if (m_table[slot] != element) continue;
        if (erase) MarkErasable(slot);
        return true;
    }
    return false;
}

void CuckooCache::Insert(const uint256& element)
{
    m_is_empty = false;
    AgeEpochs();
    auto positions = PositionsOf(element);
    for (const uint32_t slot : positions) {
        if (m_table[slot] != element) continue;
        // The key is already stored, perhaps flagged erasable. It is revived and moved to the
        // newest epoch instead of being stored twice.
        MarkKept(slot);
        m_recent[slot] = true;
        return;
    }

    uint256 carried{element};
    bool carried_recent = true;
    uint32_t last_victim = NO_VICTIM;
    // If the limit is reached, whichever element is carried at that moment is dropped.
    for (int depth = 0; depth < m_depth_limit; ++depth) {
        for (const uint32_t slot : positions) {
            if (!IsErasable(slot)) continue;
            m_table[slot] = carried;
            MarkKept(slot);
            m_recent[slot] = carried_recent;
            return;
        }
        // No room: take over the place after the one that the carried element was driven from.
        const auto driven_from = std::find(positions.begin(), positions.end(), last_victim);
        // In the first round nothing matches NO_VICTIM, so position 1 is taken. After position 7
        // the choice wraps to 0.
        const size_t next = driven_from == positions.end() ? 1 : size_t(driven_from - positions.begin() + 1);
        last_victim = positions[next % POSITIONS];
        std::swap(m_table[last_victim], carried);
        const bool victim_recent = m_recent[last_victim];
        m_recent[last_victim] = carried_recent;
        // The epoch flag travels with its element, so a displaced entry keeps its age.
        carried_recent = victim_recent;
        positions = PositionsOf(carried);
    }
}

void CuckooCache::AgeEpochs()
{
    if (m_epoch_countdown != 0) {
        --m_epoch_countdown;
        return;
    }
    uint32_t kept_recent = 0;
    for (uint32_t slot = 0; slot < m_slots; ++slot) kept_recent += m_recent[slot] && !IsErasable(slot);
    if (kept_recent < m_epoch_size) {
        // An insert adds at most one live recent entry, so the epoch cannot fill up sooner than
        // the difference. With a size of 450 and 440 live entries, the minimum of 28 applies and
        // keeps the full scans apart.
        m_epoch_countdown = std::max(m_epoch_size / 16, m_epoch_size - kept_recent);
        return;
    }
    // Recent entries become the previous epoch, and those already there become erasable. They can
    // still be found until an insert overwrites them.
    for (uint32_t slot = 0; slot < m_slots; ++slot) {
        if (m_recent[slot]) {
            m_recent[slot] = false;
        } else {
            MarkErasable(slot);
        }
    }
    m_epoch_countdown = m_epoch_size;
}
