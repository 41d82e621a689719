#include "net/local_addresses.h"

#include "logging/logger.h"
#include "net/name_lookup.h"
#include "net/network_interfaces.h"
#include "net/reachable_networks.h"
#include "util/locks.h"

std::atomic<bool> g_listen_enabled{true};
std::atomic<bool> g_discover_enabled{true};
std::atomic<uint16_t> g_listen_port{0};

namespace {

struct LocalAddressTable {
    Mutex mutex;
    std::map<CNetAddr, LocalServiceInfo> addresses GUARDED_BY(mutex);
};

LocalAddressTable& LocalAddresses()
{
    static LocalAddressTable table;
    return table;
}

} // namespace

bool AddLocal(const CService& given, int score)
{
    const CService service{ToCJDNSIfReachable(given)};
    if (!service.IsRoutable()) return false;
    if (!g_discover_enabled && score < LOCAL_MANUAL) return false;
    if (!g_reachable_networks.Contains(service)) return false;

    LOG_INFO("AddLocal(%s,%i)\n", service.ToAddrPortString(), score);
    LocalAddressTable& table = LocalAddresses();
    const UniqueLock lock{table.mutex};
    const auto [entry, is_new] =
        table.addresses.try_emplace(service, LocalServiceInfo{score, service.GetPort()});
    if (!is_new && score >= entry->second.score) entry->second = {score + 1, service.GetPort()};
    return true;
}

bool AddLocal(const CNetAddr& address, int score)
{
    return AddLocal(CService{address, g_listen_port}, score);
}

void RemoveLocal(const CService& service)
{
    LocalAddressTable& table = LocalAddresses();
    const UniqueLock lock{table.mutex};
    LOG_INFO("RemoveLocal(%s)\n", service.ToAddrPortString());
    table.addresses.erase(service);
}

bool IsOurLocalAddress(const CService& service)
{
    LocalAddressTable& table = LocalAddresses();
    const UniqueLock lock{table.mutex};
    return table.addresses.contains(service);
}

bool MarkLocalAddressSeen(const CService& service)
{
    LocalAddressTable& table = LocalAddresses();
    const UniqueLock lock{table.mutex};
    const auto entry = table.addresses.find(service);
    if (entry == table.addresses.end()) return false;
    ++entry->second.score;
    return true;
}

std::map<CNetAddr, LocalServiceInfo> CopyLocalAddresses()
{
    LocalAddressTable& table = LocalAddresses();
    const UniqueLock lock{table.mutex};
    return table.addresses;
}

void Discover()
{
    if (!g_discover_enabled) return;
    for (const CNetAddr& address : GetLocalAddresses()) {
        if (AddLocal(address, LOCAL_INTERFACE)) LOG_INFO("%s: %s\n", __func__, address.ToAddrString());
    }
}
