// Addresses of other nodes between us and one peer.
#pragma once

#include "filters/rolling_bloom_filter.h"
#include "net/peer_address.h"
#include "system/fast_random.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// Any thread may ask for the state; all else is for the thread that processes messages. Times are since 1970.
class AddressRelay
{
public:
    static constexpr size_t MAX_QUEUED = 1'000; // as many as one message may hold

    explicit AddressRelay(std::chrono::microseconds now) : m_allowance_time{now} {}

    // ---- State ----

    bool IsOn() const { return m_is_on; }
    uint64_t Processed() const { return m_processed; }
    uint64_t RateLimited() const { return m_rate_limited; }

    // ---- To the peer ----

    // Comes before everything below; once is enough.
    void Start();
    // The peer understands addresses of all networks.
    void UseV2() { m_uses_v2 = true; }
    bool UsesV2() const { return m_uses_v2; }
    bool CanSend(const CAddress& address) const { return m_uses_v2 || address.IsAddrV1Compatible(); }
    void NoteKnown(const CAddress& address) { m_known->Insert(address.GetKey()); }
    // Unless the peer knows the address, or cannot use it. A full queue gives up a random one.
    void Queue(const CAddress& address, FastRandomGenerator& random);
    void ClearQueue() { m_queue.clear(); }
    // Empties the queue. None before it is time, and none twice.
    std::vector<CAddress> TakeQueue(std::chrono::microseconds now, FastRandomGenerator& random);
    // Whether the peer should hear of ourselves now, though it may know us.
    bool IsTimeToAnnounceUs(std::chrono::microseconds now, FastRandomGenerator& random);

    // ---- From the peer ----

    // The peer may send so many more.
    void RaiseAllowance(double count) { m_allowance += count; }
    void RefillAllowance(std::chrono::microseconds now);
    // For one address. False when nothing is left.
    bool UseAllowance();
    void CountReceived(uint64_t processed, uint64_t rate_limited);

private:
    std::atomic<bool> m_is_on{false};
    std::atomic<uint64_t> m_processed{0};
    std::atomic<uint64_t> m_rate_limited{0};

    bool m_uses_v2{false};
    std::optional<RollingBloomFilter> m_known; // there once it is on
    std::vector<CAddress> m_queue;
    std::chrono::microseconds m_next_sending{0};
    std::chrono::microseconds m_next_announcement{0}; // of ourselves

    double m_allowance{1};
    std::chrono::microseconds m_allowance_time; // of the last refill
};
