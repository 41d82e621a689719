/*
 * Asks the Linux kernel over a netlink socket for its routes, and getifaddrs() for the addresses
 * of the interfaces. For the gateway, one dump request goes out, the answer is read message by
 * message, and of the default routes in the main table the one with the lowest priority number is
 * kept. Failures there are logged from errno, while a host that simply has no default gateway
 * gives an empty result without a log line.
 */
#include "net/network_interfaces.h"

#include "logging/logger.h"
#include "net/socket.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>

namespace {

struct Route {
    CNetAddr gateway;
    uint32_t priority{0}; // the lowest is used
};

template <typename Value>
Value AttributeValue(const rtattr* attribute)
{
    // Starts at zero and copies no more than the attribute holds, so a short attribute leaves the
    // rest zero.
    Value value{};
    std::memcpy(&value, RTA_DATA(attribute), std::min<size_t>(sizeof(value), RTA_PAYLOAD(attribute)));
    return value;
}

// The route that the message tells of, if it is a default route with a gateway.
std::optional<Route> ReadDefaultRoute(nlmsghdr* message)
{
    if (message->nlmsg_type != RTM_NEWROUTE) return std::nullopt;
    const auto* route = static_cast<const rtmsg*>(NLMSG_DATA(message));
    if (route->rtm_dst_len != 0 || route->rtm_table != RT_TABLE_MAIN) return std::nullopt;

    // Attributes may come in any order, so the gateway is only remembered here and read after the
    // loop, when the interface index is known too.
    const rtattr* gateway = nullptr;
    uint32_t interface_index = 0;
    // A route without a priority attribute counts as 0 and so beats those with a higher number.
    uint32_t priority = 0;
    auto size = RTM_PAYLOAD(message);
    for (const rtattr* attribute = RTM_RTA(route); RTA_OK(attribute, size);
         attribute = RTA_NEXT(attribute, size)) {
        if (attribute->rta_type == RTA_GATEWAY) gateway = attribute;
        if (attribute->rta_type == RTA_OIF) interface_index = AttributeValue<uint32_t>(attribute);
        if (attribute->rta_type == RTA_PRIORITY) priority = AttributeValue<uint32_t>(attribute);
    }
    if (!gateway) return std::nullopt;
    if (route->rtm_family == AF_INET) return Route{CNetAddr{AttributeValue<in_addr>(gateway)}, priority};
    // The interface index becomes the scope id, without which a link-local gateway such as fe80::1
    // would not say on which link it is.
    return Route{CNetAddr{AttributeValue<in6_addr>(gateway), interface_index}, priority};
}

bool RequestRoutes(const Sock& sock, unsigned char family)
{
    struct {
        nlmsghdr header;
        rtmsg route;
    } request{};
    request.header.nlmsg_len = sizeof(request);
    request.header.nlmsg_type = RTM_GETROUTE;
    // NLM_F_DUMP asks for the whole list of routes; picking the default one is left to
    // ReadDefaultRoute().
    request.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
    request.route.rtm_family = family;
    return sock.Send(&request, sizeof(request), 0) == sizeof(request);
}

// Reads the system's answer to its end. False when it breaks off, errno tells why.
bool FindBestRoute(const Sock& sock, std::optional<Route>& best)
{
    // The buffer is read in place as message headers, hence the alignment. A dump can span several
    // receives, so the outer loop goes on until NLMSG_DONE.
    alignas(nlmsghdr) std::array<char, 32768> buffer;
    while (true) {
        const ssize_t received = sock.Recv(buffer.data(), buffer.size(), 0);
        if (received <= 0) return false;
        auto size = static_cast<size_t>(received);
        for (auto* message = reinterpret_cast<nlmsghdr*>(buffer.data()); NLMSG_OK(message, size);
             message = NLMSG_NEXT(message, size)) {
            if (message->nlmsg_type == NLMSG_DONE) return true;
            if (message->nlmsg_type == NLMSG_ERROR) {
                // The kernel reports errors as negative errno values, so -EPERM becomes EPERM for
                // the caller's log line.
                errno = -static_cast<const nlmsgerr*>(NLMSG_DATA(message))->error;
                return false;
            }
            const auto route = ReadDefaultRoute(message);
            // Of routes with equal priority the first one stays.
            if (route && (!best || route->priority < best->priority)) best = route;
        }
    }
}

} // namespace

std::optional<CNetAddr> QueryDefaultGatewayImpl(Network network)
{
    if (network != NET_IPV4 && network != NET_IPV6) return std::nullopt;
    const Sock sock{socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE)};
    std::optional<Route> best;
    // The order matters: each step needs the one before, and stopping at the first failure keeps
    // its errno for the log.
    if (sock == Sock::INVALID || !RequestRoutes(sock, network == NET_IPV4 ? AF_INET : AF_INET6) ||
        !FindBestRoute(sock, best)) {
        LOG_AT_LEVEL(LogCategory::NET, LogLevel::Error, "Could not get best route for default route: %s\n",
                     SocketErrorText(errno));
        return std::nullopt;
    }
    if (!best || best->gateway.IsBindAny()) return std::nullopt;
    return best->gateway;
}

std::vector<CNetAddr> GetLocalAddresses()
{
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return {};
    // Frees the list on every way out, also when growing the vector throws.
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner{list, freeifaddrs};

    std::vector<CNetAddr> addresses;
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        // An interface without an address has a null ifa_addr, so that is tested before the family
        // is read.
        if (!entry->ifa_addr || !(entry->ifa_flags & IFF_UP) || (entry->ifa_flags & IFF_LOOPBACK)) continue;
        const bool is_ipv4 = entry->ifa_addr->sa_family == AF_INET;
        CService service;
        // The list gives no lengths, so the length follows from the family. Entries of other
        // families, such as AF_PACKET, are refused by SetSockAddr() and left out.
        if (service.SetSockAddr(entry->ifa_addr, is_ipv4 ? sizeof(sockaddr_in) : sizeof(sockaddr_in6))) {
            addresses.push_back(service);
        }
    }
    return addresses;
}
