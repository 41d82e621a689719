/*
 * Decides which addresses go out to one peer and how many it may send us. Outgoing ones pass from
 * Queue to TakeQueue, and both check them against the filter that Start creates; a random delay
 * separates the batches. For incoming ones, RefillAllowance raises an allowance as time passes,
 * and UseAllowance takes one from it per address.
 */
#include "net/relay/address_relay.h"

#include "util/checks.h"

#include <algorithm>

using namespace std::chrono_literals;
using std::chrono::microseconds;

namespace {

constexpr uint32_t KNOWN_ADDRESSES = 5'000;
constexpr double KNOWN_ADDRESSES_FALSE_POSITIVES = 0.001;
constexpr microseconds OWN_ANNOUNCEMENT_INTERVAL{24h};
constexpr microseconds SENDING_INTERVAL{30s};
// How many addresses a peer may send a second, and at once.
constexpr double ALLOWANCE_PER_SECOND = 0.1;
constexpr double MAX_REFILLED_ALLOWANCE = 1'000;

} // namespace

void AddressRelay::Start()
{
    // A second filter would be empty and forget what the peer knows.
    if (m_is_on) return;
    m_known.emplace(KNOWN_ADDRESSES, KNOWN_ADDRESSES_FALSE_POSITIVES);
    m_is_on = true;
}

void AddressRelay::Queue(const CAddress& address, FastRandomGenerator& random)
{
    FATAL_CHECK(m_known.has_value());
    if (!address.IsValid() || !CanSend(address) || m_known->Contains(address.GetKey())) return;
    if (m_queue.size() < MAX_QUEUED) {
        m_queue.push_back(address);
    } else {
        m_queue[random.UniformBelow(m_queue.size())] = address;
    }
}

std::vector<CAddress> AddressRelay::TakeQueue(microseconds now, FastRandomGenerator& random)
{
    if (now <= m_next_sending) return {};
    m_next_sending = now + random.RandExponentialDuration(SENDING_INTERVAL);
    std::vector<CAddress> addresses;
    addresses.swap(m_queue);
    // Checked again, since an address may have been queued twice or become known while it waited.
    std::erase_if(addresses, [&](const CAddress& address) {
        const std::vector<unsigned char> key = address.GetKey();
        if (m_known->Contains(key)) return true;
        m_known->Insert(key);
        return false;
    });
    return addresses;
}

bool AddressRelay::IsTimeToAnnounceUs(microseconds now, FastRandomGenerator& random)
{
    if (now <= m_next_announcement) return false;
    // Without the reset, Queue would turn down an address that the peer was sent before.
    if (m_next_announcement != 0us) m_known->Reset();
    m_next_announcement = now + random.RandExponentialDuration(OWN_ANNOUNCEMENT_INTERVAL);
    return true;
}

void AddressRelay::RefillAllowance(microseconds now)
{
    // An allowance that RaiseAllowance has lifted beyond the limit is kept, but does not grow.
    // Below it, 30 s add 3 addresses.
    if (m_allowance < MAX_REFILLED_ALLOWANCE) {
        // A clock that went back adds nothing.
        const std::chrono::duration<double> elapsed = std::max(now - m_allowance_time, 0us);
        m_allowance = std::min(m_allowance + elapsed.count() * ALLOWANCE_PER_SECOND, MAX_REFILLED_ALLOWANCE);
    }
    m_allowance_time = now;
}

bool AddressRelay::UseAllowance()
{
    if (m_allowance < 1) return false;
    m_allowance -= 1;
    return true;
}

void AddressRelay::CountReceived(uint64_t processed, uint64_t rate_limited)
{
    m_processed += processed;
    m_rate_limited += rate_limited;
}
