// Connections to the added nodes.
#include "net/connections/connection_manager.h"

#include "net/name_lookup.h"

#include <map>

namespace {

constexpr std::chrono::milliseconds PAUSE_BETWEEN_ATTEMPTS{500};
constexpr std::chrono::seconds PAUSE_WHEN_ALL_CONNECTED{2};
constexpr std::chrono::seconds PAUSE_AFTER_ATTEMPTS{60};

} // namespace

// Copies what it needs of the peers under the lock and compares afterwards without it. Entries
// that are numeric addresses are looked up by address and port, names by the text in m_addr_name.
// An entry without a connection is listed whatever include_connected says.
std::vector<AddedNodeStatus> CConnman::GetAddedNodeInfo(bool include_connected) const
{
    struct Connected {
        CService service;
        bool is_inbound;
    };
    std::map<CService, Connected> by_service;
    std::map<std::string, Connected> by_name;
    {
        const UniqueLock lock{m_nodes_mutex};
        for (const CNode* node : m_nodes) {
            const Connected connected{node->m_addr, node->IsInbound()};
            // Of several peers with one address, the last in m_nodes is kept.
            if (node->m_addr.IsValid()) by_service.insert_or_assign(node->m_addr, connected);
            by_name.insert_or_assign(node->m_addr_name, connected);
        }
    }

    const auto find_in = [](const auto& nodes, const auto& key) {
        const auto found = nodes.find(key);
        return found == nodes.end() ? nullptr : &found->second;
    };
    std::vector<AddedNodeStatus> result;
    for (const AddedNodeEntry& entry : m_added_nodes.All()) {
        const CService service{ToCJDNSIfReachable(ReadNumericAddress(entry.m_text))};
        const Connected* const connected =
            service.IsValid() ? find_in(by_service, service) : find_in(by_name, entry.m_text);
        if (!connected) {
            result.push_back({entry, CService{}, false, false});
        } else if (include_connected) {
            result.push_back({entry, connected->service, true, connected->is_inbound});
        }
    }
    return result;
}

void CConnman::ThreadOpenAddedConnections()
{
    while (true) {
        // Waits for a free slot before the list is made, so that the list is not out of date after
        // a long wait.
        SemaphoreGrant grant{*m_manual_slots};
        const std::vector<AddedNodeStatus> missing{GetAddedNodeInfo(/*include_connected=*/false)};
        for (const AddedNodeStatus& status : missing) {
            // The grant goes along with the call, so every further attempt needs a new one.
            OpenNetworkConnection(CAddress{}, /*count_failure=*/false, std::move(grant),
                                  status.m_entry.m_text.c_str(), ConnectionType::MANUAL,
                                  status.m_entry.m_use_v2);
            if (!m_interrupt_net.SleepFor(PAUSE_BETWEEN_ATTEMPTS)) return;
            // Does not wait: when no slot is free, the remaining entries are left for the next
            // round.
            grant = SemaphoreGrant{*m_manual_slots, /*try_only=*/true};
            if (!grant) break;
        }
        RetryQueuedReconnections();
        // Depends on the list from the start of the round, so the long pause follows even if all
        // attempts succeeded.
        const auto pause = missing.empty() ? PAUSE_WHEN_ALL_CONNECTED : PAUSE_AFTER_ATTEMPTS;
        if (!m_interrupt_net.SleepFor(pause)) return;
    }
}
