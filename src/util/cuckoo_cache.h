#pragma once

#include "util/uint256.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

// A set of fixed size for keys that are already uniformly random. A full set drops old entries silently.
//
// Lookups may run side by side. An insert must not overlap any other call.
class CuckooCache
{
public:
    // Called once, before any other use. Returns the number of slots, at least 2.
    uint32_t Setup(uint32_t requested_elements);

    // With `erase`, an entry that is found may be overwritten by a later insert; until then it is still
    // found.
    bool Lookup(const uint256& element, bool erase) const;
    void Insert(const uint256& element);

private:
    static constexpr uint32_t POSITIONS = 8;
    static constexpr uint32_t NO_VICTIM = 0xFFFFFFFF;

    std::array<uint32_t, POSITIONS> PositionsOf(const uint256& element) const;
    bool IsErasable(uint32_t slot) const;
    void MarkErasable(uint32_t slot) const;
    void MarkKept(uint32_t slot);
    // Once the newest epoch is full, gives up the entries of the one before.
    void AgeEpochs();

    std::vector<uint256> m_table;
    uint32_t m_slots{0};
    std::unique_ptr<std::atomic<uint8_t>[]> m_erasable; // one bit a slot
    std::vector<bool> m_recent;                         // entries of the newest epoch
    uint32_t m_epoch_countdown{0};
    uint32_t m_epoch_size{0};
    uint8_t m_depth_limit{0};
    bool m_is_empty{true}; // nothing was ever inserted
};
