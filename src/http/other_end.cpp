/*
 * Asks the kernel, through a sock_diag netlink socket, for the client's end of a TCP connection.
 * The addresses of both ends are read from our socket and put into the query, and the inode in the
 * answer decides. A failed call or a short answer counts as not held.
 */
#include "http/other_end.h"

#include "net/socket.h"

#include <array>
#include <cstdint>
#include <cstring>

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace {

// Keeps the network byte order, which inet_diag expects. IPv4 fills ip[0] alone, so the caller
// must pass zeroed words.
void ReadEndpoint(const sockaddr_storage& address, __be16& port, __be32 (&ip)[4])
{
    if (address.ss_family == AF_INET) {
        const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address);
        port = ipv4.sin_port;
        ip[0] = ipv4.sin_addr.s_addr;
    } else {
        const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(address);
        port = ipv6.sin6_port;
        std::memcpy(ip, &ipv6.sin6_addr, sizeof(ip));
    }
}

} // namespace

bool IsOtherEndHeldHere(int socket)
{
    sockaddr_storage client{};
    sockaddr_storage own{};
    socklen_t client_length = sizeof(client);
    socklen_t own_length = sizeof(own);
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&client), &client_length) != 0) return false;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_length) != 0) return false;

    struct {
        nlmsghdr header;
        inet_diag_req_v2 query;
    } request{};
    request.header.nlmsg_len = sizeof(request);
    request.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    request.header.nlmsg_flags = NLM_F_REQUEST;
    request.query.sdiag_family = client.ss_family;
    request.query.sdiag_protocol = IPPROTO_TCP;
    inet_diag_sockid& id = request.query.id;
    // The query is for the client's socket, so the ends are swapped: for a client on port 50000 of
    // our port 8080, the source is 50000.
    ReadEndpoint(client, id.idiag_sport, id.idiag_src);
    ReadEndpoint(own, id.idiag_dport, id.idiag_dst);
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

    const Sock system{::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG)};
    if (system == Sock::INVALID || system.Send(&request, sizeof(request), 0) != sizeof(request)) return false;
    alignas(nlmsghdr) std::array<char, 4096> buffer;
    const ssize_t received = system.Recv(buffer.data(), buffer.size(), 0);
    const auto* answer = reinterpret_cast<const nlmsghdr*>(buffer.data());
    // The cast keeps the comparison signed, so that a negative result ends here too.
    if (received < static_cast<ssize_t>(NLMSG_LENGTH(sizeof(inet_diag_msg)))) return false;
    // A socket that its program has closed has no inode any more.
    return answer->nlmsg_type == SOCK_DIAG_BY_FAMILY &&
           static_cast<const inet_diag_msg*>(NLMSG_DATA(answer))->idiag_inode != 0;
}
