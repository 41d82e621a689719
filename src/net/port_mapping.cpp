/*
 * Asks the gateways again and again to forward the listening port, and enters each granted
 * external address as a local one. A thread runs PortMapper::Run, which calls MapAndRenew until it
 * is interrupted; each round there is one MappingPass over IPv4 and IPv6, whose result decides
 * between renewal and a fresh start after a pause. The calling side and the thread share
 * m_interrupt: Interrupt sets it, sleeps and further tries end because of it, and Stop clears it
 * after the join.
 */
#include "net/port_mapping.h"

#include "logging/logger.h"
#include "net/local_addresses.h"
#include "net/network_interfaces.h"
#include "net/port_mapping_requests.h"
#include "system/fast_random.h"
#include "system/random.h"
#include "system/thread.h"

#include <algorithm>
#include <chrono>
#include <variant>

namespace {

using std::chrono::seconds;

constexpr std::chrono::minutes RETRY_PAUSE{5};
constexpr seconds REQUESTED_LIFETIME{2400};
constexpr seconds SHORTEST_LIFETIME{30};

// All requests of one round, and what came of them.
class MappingPass
{
public:
    MappingPass(const PcpMappingNonce& nonce, uint16_t port, const InterruptFlag& interrupt)
        : m_nonce{nonce}, m_port{port}, m_patience{.interrupt = &interrupt}
    {
    }

    void Run()
    {
        MapIPv4();
        MapIPv6();
        if (m_lacks_resources) {
            LOG_AT_LEVEL(
                LogCategory::NET, LogLevel::Warning,
                "portmap: At least one mapping failed because of a NO_RESOURCES error. This usually "
                "indicates that the port is already used on the router. If this is the only instance of "
                "quorvane running on the network, this will resolve itself automatically. Otherwise, you "
                "might want to choose a different P2P port to prevent this conflict.\n");
        }
    }

    bool HasSuccess() const { return m_has_success; }
    seconds Lifetime() const { return m_lifetime; }

private:
    void MapIPv4()
    {
        const auto gateway = QueryDefaultGatewayImpl(NET_IPV4);
        if (!gateway) {
            LOG_DEBUG(LogCategory::NET, "portmap: Could not determine IPv4 default gateway\n");
            return;
        }
        LOG_DEBUG(LogCategory::NET, "portmap: gateway [IPv4]: %s\n", gateway->ToAddrString());
        auto outcome = PCPRequestPortMap(m_nonce, *gateway, CNetAddr{in_addr{INADDR_ANY}}, m_port,
                                         REQUESTED_LIFETIME, m_patience);
        const auto* error = std::get_if<PortMappingError>(&outcome);
        // Only this error leads to NAT-PMP, which maps IPv4 alone; MapIPv6 therefore has no such
        // fallback.
        if (error && *error == PortMappingError::UNSUPP_VERSION) {
            LOG_DEBUG(LogCategory::NET,
                      "portmap: Got unsupported PCP version response, falling back to NAT-PMP\n");
            outcome = NATPMPRequestPortMap(*gateway, m_port, REQUESTED_LIFETIME, m_patience);
        }
        Note(outcome);
    }

    void MapIPv6()
    {
        const auto gateway = QueryDefaultGatewayImpl(NET_IPV6);
        if (!gateway) {
            LOG_DEBUG(LogCategory::NET, "portmap: Could not determine IPv6 default gateway\n");
            return;
        }
        LOG_DEBUG(LogCategory::NET, "portmap: gateway [IPv6]: %s\n", gateway->ToAddrString());
        for (const CNetAddr& address : GetLocalAddresses()) {
            if (!address.IsRoutable() || !address.IsIPv6()) continue;
            Note(PCPRequestPortMap(m_nonce, *gateway, address, m_port, REQUESTED_LIFETIME, m_patience));
        }
    }

    void Note(const std::variant<PortMappingResult, PortMappingError>& outcome)
    {
        if (const auto* mapping = std::get_if<PortMappingResult>(&outcome)) {
            LOG_AT_LEVEL(LogCategory::NET, LogLevel::Info, "portmap: Added mapping %s\n",
                         mapping->ToString());
            AddLocal(mapping->external, LOCAL_MAPPED);
            m_has_success = true;
            // The shortest lifetime counts, so one renewal comes in time for all mappings. Without
            // a success it stays at 2400 seconds, which keeps a failed pass out of the check for
            // short lifetimes.
            m_lifetime = std::min(m_lifetime, mapping->lifetime);
        } else if (std::get<PortMappingError>(outcome) == PortMappingError::NO_RESOURCES) {
            m_lacks_resources = true;
        }
    }

    // Held by reference, as the interrupt is by pointer, so both must outlive the pass.
    const PcpMappingNonce& m_nonce;
    const uint16_t m_port;
    const PortMappingPatience m_patience;
    bool m_has_success{false};
    bool m_lacks_resources{false};
    seconds m_lifetime{REQUESTED_LIFETIME}; // of the mapping that ends first
};

// Between a half and five eighths of the lifetime, as both protocols recommend.
std::chrono::milliseconds RenewalDelay(seconds lifetime)
{
    const seconds earliest{lifetime / 2};
    // With 2400 seconds the delay lies between 1200 and just under 1500 seconds. At the shortest
    // accepted lifetime, 30 seconds, integer division gives 15 and 18, so the range is still 3000
    // ms; for 1 second it would be zero.
    const std::chrono::milliseconds range{lifetime * 5 / 8 - earliest};
    return earliest + std::chrono::milliseconds{FastRandomGenerator{}.UniformBelow(range.count())};
}

} // namespace

PortMapper::~PortMapper()
{
    // Run ends only when interrupted, so the other order would wait without end. Destroying a
    // thread that was not joined would terminate the program.
    Interrupt();
    Stop();
}

void PortMapper::Enable(bool enable)
{
    if (!enable) return Interrupt();
    // The thread that was asked to end may still be there.
    if (m_interrupt.IsSet()) Stop();
    if (m_thread.joinable()) return;
    m_thread = std::thread{TraceThread, "mapport", [this] { Run(); }};
}

void PortMapper::Interrupt()
{
    // Without a thread the flag stays untouched. Otherwise Stop would not reset it, and the next
    // thread would start out interrupted.
    if (m_thread.joinable()) m_interrupt.Trigger();
}

void PortMapper::Stop()
{
    if (!m_thread.joinable()) return;
    m_thread.join();
    // Only after the join, or the thread could miss the request.
    m_interrupt.Reset();
}

void PortMapper::Run()
{
    do {
        MapAndRenew();
    } while (m_interrupt.SleepFor(RETRY_PAUSE));
}

// Renews as long as that works.
void PortMapper::MapAndRenew()
{
    PcpMappingNonce nonce;
    // One nonce serves all renewals, as a PCP gateway renews a mapping only for the nonce it was
    // made with. The next call draws a new one.
    FillRandomBytes(nonce);
    const uint16_t port = g_listen_port;
    while (true) {
        MappingPass pass{nonce, port, m_interrupt};
        pass.Run();
        if (pass.Lifetime() < SHORTEST_LIFETIME) {
            LOG_AT_LEVEL(LogCategory::NET, LogLevel::Warning,
                         "portmap: Got impossibly short mapping lifetime of %d seconds\n",
                         pass.Lifetime().count());
            return;
        }
        if (!pass.HasSuccess() || !m_interrupt.SleepFor(RenewalDelay(pass.Lifetime()))) return;
    }
}
