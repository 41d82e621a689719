/*
 * Asks a gateway for a port mapping over UDP, by NAT-PMP or by PCP. Both entry points work alike:
 * they build the socket address, let ConnectToGateway open a connected socket and report our own
 * address, write a request of fixed layout, and pass it to PCPSendRecv with a check for the
 * answers. PCPSendRecv repeats the request, while AwaitResponse reads datagrams until one passes
 * the check or time runs out. A refusal by the gateway passes the check too, so the entry points
 * read the result code before the mapping.
 */
#include "net/port_mapping_requests.h"

#include "logging/logger.h"
#include "net/socket.h"
#include "util/byte_order.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#define LOG_NET_WARNING(...) LOG_AT_LEVEL(LogCategory::NET, LogLevel::Warning, __VA_ARGS__)

namespace {

using Bytes = std::span<const unsigned char>;
using Outcome = std::variant<PortMappingResult, PortMappingError>;

constexpr uint16_t GATEWAY_PORT = 5351;
constexpr size_t MAX_RESPONSE_SIZE = 1100;
// Set in the operation byte of an answer: MAP_TCP, which is 2, comes back as 0x82.
constexpr unsigned char RESPONSE_BIT = 0x80;

namespace natpmp {
constexpr unsigned char VERSION = 0;
constexpr unsigned char GET_EXTERNAL_ADDRESS = 0;
constexpr unsigned char MAP_TCP = 2;
constexpr uint16_t NO_RESOURCES = 4;

constexpr size_t RESULT = 2; // positions in a response
constexpr size_t EXTERNAL_ADDRESS = 8;
constexpr size_t ADDRESS_RESPONSE_SIZE = 12;
// The same position as the external address, since the two belong to different responses.
constexpr size_t INTERNAL_PORT = 8;
constexpr size_t EXTERNAL_PORT = 10;
constexpr size_t LIFETIME = 12;
constexpr size_t MAP_RESPONSE_SIZE = 16;

// Indexed by result code, so the order must stay as it is; NO_RESOURCES has to stand at index 4.
constexpr std::string_view RESULT_NAMES[]{"SUCCESS",         "UNSUPP_VERSION", "NOT_AUTHORIZED",
                                          "NETWORK_FAILURE", "NO_RESOURCES",   "UNSUPP_OPCODE"};
} // namespace natpmp

namespace pcp {
constexpr unsigned char VERSION = 2;
constexpr unsigned char MAP = 1;
constexpr unsigned char PROTOCOL_TCP = 6;
constexpr unsigned char NO_RESOURCES = 8;

// Positions in a request and a response; both have the same size and body.
constexpr size_t REQUEST_LIFETIME = 4;
constexpr size_t REQUEST_CLIENT_ADDRESS = 8;
// One byte here, where NAT-PMP has two from position 2. Position 3 is thus the low byte of a
// NAT-PMP result, which IsNatPmpOnlyAnswer relies on.
constexpr size_t RESULT = 3;
constexpr size_t LIFETIME = 4;
constexpr size_t NONCE = 24;
constexpr size_t PROTOCOL = 36;
constexpr size_t INTERNAL_PORT = 40;
constexpr size_t EXTERNAL_PORT = 42;
constexpr size_t EXTERNAL_ADDRESS = 44;
constexpr size_t MAP_SIZE = 60;

constexpr std::string_view RESULT_NAMES[]{
    "SUCCESS",          "UNSUPP_VERSION",        "NOT_AUTHORIZED",   "MALFORMED_REQUEST",
    "UNSUPP_OPCODE",    "UNSUPP_OPTION",         "MALFORMED_OPTION", "NETWORK_FAILURE",
    "NO_RESOURCES",     "UNSUPP_PROTOCOL",       "USER_EX_QUOTA",    "CANNOT_PROVIDE_EXTERNAL",
    "ADDRESS_MISMATCH", "EXCESSIVE_REMOTE_PEER",
};
} // namespace pcp

// With the NAT-PMP names, code 4 gives "NO_RESOURCES (code 4)" and code 6 gives "(unknown) (code
// 6)", so a strange code from the network never indexes past the table.
std::string ResultText(std::span<const std::string_view> names, unsigned code)
{
    return tinyformat::formatString("%s (code %d)", code < names.size() ? names[code] : "(unknown)", code);
}

// A gateway that knows only NAT-PMP answers a PCP request with eight bytes in its own format:
// version 0 and result 1, the unsupported version.
bool IsNatPmpOnlyAnswer(Bytes response)
{
    return response.size() == 8 && response[0] == natpmp::VERSION && response[pcp::RESULT] == 1;
}

// Waits for an answer that passes the check. None when the socket failed, an empty one when the time is over.
std::optional<std::vector<unsigned char>> AwaitResponse(const Sock& sock, std::string_view protocol,
                                                        std::chrono::milliseconds patience,
                                                        const std::function<bool(Bytes)>& check)
{
    // The deadline is fixed once, so a stream of unfit datagrams cannot stretch the wait.
    const auto deadline = GetMockableSteadyTime() + patience;
    for (auto now = GetMockableSteadyTime(); now < deadline; now = GetMockableSteadyTime()) {
        Sock::Event occurred = 0;
        // Rounded up, because a rest of 0.4 ms would otherwise become 0, a wait that ends at once
        // and passes for a timeout.
        if (!sock.Wait(std::chrono::ceil<std::chrono::milliseconds>(deadline - now), Sock::RECV, &occurred)) {
            LOG_NET_WARNING("%s: Could not wait on socket: %s\n", protocol, SocketErrorText(errno));
            return std::nullopt;
        }
        if (occurred == 0) {
            LOG_DEBUG(LogCategory::NET, "%s: Timeout\n", protocol);
            break;
        }
        std::vector<unsigned char> response(MAX_RESPONSE_SIZE);
        const ssize_t received = sock.Recv(response.data(), response.size(), 0);
        if (received < 0) {
            LOG_NET_WARNING("%s: Could not receive response: %s\n", protocol, SocketErrorText(errno));
            return std::nullopt;
        }
        response.resize(received);
        LOG_DEBUG(LogCategory::NET, "%s: Received response of %d bytes: %s\n", protocol, received,
                  BytesToHex(response));
        // The check must refuse an empty datagram, since an empty result means a timeout to
        // PCPSendRecv. The checks used here do so through their minimum size. An unfit answer just
        // leads to the next wait.
        if (check(response)) return response;
    }
    return std::vector<unsigned char>{};
}

// Sends the request until an answer passes the check.
std::optional<std::vector<unsigned char>> PCPSendRecv(const Sock& sock, std::string_view protocol,
                                                      Bytes request, const PortMappingPatience& patience,
                                                      const std::function<bool(Bytes)>& check)
{
    for (int attempt = 0; attempt < patience.tries; ++attempt) {
        // Looked at only between tries, so an interruption can take as long as one wait.
        if (patience.interrupt && patience.interrupt->IsSet()) return std::nullopt;
        if (attempt > 0) LOG_DEBUG(LogCategory::NET, "%s: Retrying (%d)\n", protocol, attempt);
        if (sock.Send(request.data(), request.size(), 0) != std::ssize(request)) {
            LOG_NET_WARNING("%s: Could not send request: %s\n", protocol, SocketErrorText(errno));
            return std::nullopt;
        }
        auto response = AwaitResponse(sock, protocol, patience.wait, check);
        // None is a socket failure and is not retried, a filled answer is final, and an empty one
        // leads to the next try.
        if (!response || !response->empty()) return response;
    }
    LOG_DEBUG(LogCategory::NET, "%s: Giving up after %d tries\n", protocol, patience.tries);
    return std::nullopt;
}

struct SocketAddress {
    sockaddr_storage storage{};
    socklen_t length{sizeof(storage)};

    sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }
};

// Opens a socket to the gateway, bound when `bind` is given. Fills `internal` with our own end of it.
std::unique_ptr<Sock> ConnectToGateway(std::string_view protocol, SocketAddress& gateway, SocketAddress* bind,
                                       CService& internal)
{
    std::unique_ptr<Sock> sock{CreateSock(gateway.storage.ss_family, SOCK_DGRAM, IPPROTO_UDP)};
    if (!sock) {
        LOG_NET_WARNING("%s: Could not create UDP socket: %s\n", protocol, SocketErrorText(errno));
        return nullptr;
    }
    // Binding must come before connecting, which would otherwise choose the local address itself.
    if (bind && sock->Bind(bind->Get(), bind->length) != 0) {
        LOG_NET_WARNING("%s: Could not bind to address: %s\n", protocol, SocketErrorText(errno));
        return nullptr;
    }
    // Connecting a UDP socket sends nothing. It fixes the other end, so that datagrams from
    // elsewhere are not delivered, and makes the system settle our own address, which is read
    // next.
    if (sock->Connect(gateway.Get(), gateway.length) != 0) {
        LOG_NET_WARNING("%s: Could not connect to gateway: %s\n", protocol, SocketErrorText(errno));
        return nullptr;
    }
    SocketAddress own;
    if (sock->GetSockName(own.Get(), &own.length) != 0) {
        LOG_NET_WARNING("%s: Could not get sock name: %s\n", protocol, SocketErrorText(errno));
        return nullptr;
    }
    // std::move is needed because the conditional is not a plain local name, and a unique_ptr
    // cannot be copied.
    return internal.SetSockAddr(own.Get(), own.length) ? std::move(sock) : nullptr;
}

bool IsNatPmpResponse(Bytes response, unsigned char operation, size_t min_size)
{
    // Size first: the bytes read below, and those that callers read after a pass, lie within
    // min_size.
    if (response.size() < min_size) {
        LOG_NET_WARNING("natpmp: Response too small\n");
        return false;
    }
    if (response[0] != natpmp::VERSION || response[1] != (RESPONSE_BIT | operation)) {
        LOG_NET_WARNING("natpmp: Response to wrong command\n");
        return false;
    }
    return true;
}

std::variant<in_addr, PortMappingError> NATPMPRequestExternalAddress(const Sock& sock,
                                                                     const PortMappingPatience& patience)
{
    const std::array<unsigned char, 2> request{natpmp::VERSION, natpmp::GET_EXTERNAL_ADDRESS};
    const auto response = PCPSendRecv(sock, "natpmp", request, patience, [](Bytes bytes) {
        return IsNatPmpResponse(bytes, natpmp::GET_EXTERNAL_ADDRESS, natpmp::ADDRESS_RESPONSE_SIZE);
    });
    if (!response) return PortMappingError::NETWORK_ERROR;
    if (const uint16_t result = ReadBigEndian16(&(*response)[natpmp::RESULT]); result != 0) {
        LOG_NET_WARNING("natpmp: Getting external address failed with result %s\n",
                        ResultText(natpmp::RESULT_NAMES, result));
        return PortMappingError::PROTOCOL_ERROR;
    }
    in_addr external;
    // Copied as it is: in_addr holds network byte order too, and the bytes need not be aligned for
    // it.
    std::memcpy(&external, &(*response)[natpmp::EXTERNAL_ADDRESS], sizeof(external));
    return external;
}

bool IsPcpMapResponse(Bytes response, const PcpMappingNonce& nonce, uint16_t port)
{
    // Let through so that the fallback to NAT-PMP starts at once instead of after all tries. It
    // has to come before the size check, which eight bytes would fail.
    if (IsNatPmpOnlyAnswer(response)) return true;
    if (response.size() < pcp::MAP_SIZE) {
        LOG_NET_WARNING("pcp: Response too small\n");
        return false;
    }
    if (response[0] != pcp::VERSION || response[1] != (RESPONSE_BIT | pcp::MAP)) {
        LOG_NET_WARNING("pcp: Response to wrong command\n");
        return false;
    }
    // Ties the answer to our own request; a datagram meant for another mapping is passed over and
    // the wait goes on.
    if (!std::equal(nonce.begin(), nonce.end(), &response[pcp::NONCE])) {
        LOG_NET_WARNING("pcp: Mapping nonce mismatch\n");
        return false;
    }
    if (response[pcp::PROTOCOL] != pcp::PROTOCOL_TCP ||
        ReadBigEndian16(&response[pcp::INTERNAL_PORT]) != port) {
        LOG_NET_WARNING("pcp: Response protocol or port doesn't match request\n");
        return false;
    }
    return true;
}

std::array<unsigned char, pcp::MAP_SIZE> PcpMapRequest(const PcpMappingNonce& nonce, const CNetAddr& client,
                                                       const CNetAddr& external, uint16_t port,
                                                       std::chrono::seconds lifetime)
{
    // Whatever is not filled in below stays zero, which covers the reserved bytes.
    std::array<unsigned char, pcp::MAP_SIZE> request{pcp::VERSION, pcp::MAP};
    const auto put = [&](size_t position, const auto& bytes) {
        std::copy(bytes.begin(), bytes.end(), request.begin() + position);
    };
    WriteBigEndian32(&request[pcp::REQUEST_LIFETIME], static_cast<uint32_t>(lifetime.count()));
    put(pcp::REQUEST_CLIENT_ADDRESS, client.ToLegacyIPv6Bytes());
    put(pcp::NONCE, nonce);
    request[pcp::PROTOCOL] = pcp::PROTOCOL_TCP;
    WriteBigEndian16(&request[pcp::INTERNAL_PORT], port);
    // A wish only: the gateway may grant another port, so the result takes it from the answer.
    WriteBigEndian16(&request[pcp::EXTERNAL_PORT], port);
    put(pcp::EXTERNAL_ADDRESS, external.ToLegacyIPv6Bytes());
    return request;
}

CNetAddr ReadPcpAddress(const unsigned char* bytes)
{
    in6_addr address;
    std::memcpy(&address, bytes, sizeof(address));
    return CNetAddr{address};
}

} // namespace

std::string PortMappingResult::ToString() const
{
    return tinyformat::formatString("%s:%s -> %s (for %ds)", version == natpmp::VERSION ? "natpmp" : "pcp",
                                    internal.ToAddrPortString(), external.ToAddrPortString(),
                                    lifetime.count());
}

Outcome NATPMPRequestPortMap(const CNetAddr& gateway, uint16_t port, std::chrono::seconds lifetime,
                             const PortMappingPatience& patience)
{
    LOG_DEBUG(LogCategory::NET, "natpmp: Requesting port mapping port %d from gateway %s\n", port,
              gateway.ToAddrString());
    SocketAddress gateway_address;
    if (!gateway.IsIPv4() ||
        !CService{gateway, GATEWAY_PORT}.GetSockAddr(gateway_address.Get(), &gateway_address.length)) {
        return PortMappingError::NETWORK_ERROR;
    }
    CService internal;
    const auto sock = ConnectToGateway("natpmp", gateway_address, nullptr, internal);
    if (!sock) return PortMappingError::NETWORK_ERROR;

    // Asked first, because the answer to the mapping request holds ports and a lifetime but no
    // address. Both exchanges use one socket.
    const auto external = NATPMPRequestExternalAddress(*sock, patience);
    if (const auto* error = std::get_if<PortMappingError>(&external)) return *error;

    std::array<unsigned char, 12> request{natpmp::VERSION, natpmp::MAP_TCP};
    WriteBigEndian16(&request[4], port);
    WriteBigEndian16(&request[6], port);
    WriteBigEndian32(&request[8], static_cast<uint32_t>(lifetime.count()));
    const auto response = PCPSendRecv(*sock, "natpmp", request, patience, [port](Bytes bytes) {
        if (!IsNatPmpResponse(bytes, natpmp::MAP_TCP, natpmp::MAP_RESPONSE_SIZE)) return false;
        // A mismatch is no failure yet: false makes AwaitResponse go on listening until its
        // deadline.
        if (ReadBigEndian16(&bytes[natpmp::INTERNAL_PORT]) == port) return true;
        LOG_NET_WARNING("natpmp: Response port doesn't match request\n");
        return false;
    });
    if (!response) return PortMappingError::NETWORK_ERROR;
    const unsigned char* const bytes = response->data();
    if (const uint16_t result = ReadBigEndian16(bytes + natpmp::RESULT); result != 0) {
        LOG_NET_WARNING("natpmp: Port mapping failed with result %s\n",
                        ResultText(natpmp::RESULT_NAMES, result));
        // Kept apart from other refusals, since MappingPass warns about a port that may already be
        // taken.
        return result == natpmp::NO_RESOURCES ? PortMappingError::NO_RESOURCES
                                              : PortMappingError::PROTOCOL_ERROR;
    }
    // External port and lifetime are what the gateway granted, not what was asked. `internal` came
    // with the port of the UDP socket, so that is replaced by the mapped one.
    return PortMappingResult{
        natpmp::VERSION, CService{internal, port},
        CService{std::get<in_addr>(external), ReadBigEndian16(bytes + natpmp::EXTERNAL_PORT)},
        std::chrono::seconds{ReadBigEndian32(bytes + natpmp::LIFETIME)}};
}

Outcome PCPRequestPortMap(const PcpMappingNonce& nonce, const CNetAddr& gateway, const CNetAddr& bind,
                          uint16_t port, std::chrono::seconds lifetime, const PortMappingPatience& patience)
{
    LOG_DEBUG(LogCategory::NET, "pcp: Requesting port mapping for addr %s port %d from gateway %s\n",
              bind.ToAddrString(), port, gateway.ToAddrString());
    SocketAddress gateway_address;
    SocketAddress bind_address;
    // The socket is bound to one address and connected to the other, so both must be of the same
    // family. Port 0 lets the system choose the local port.
    if (!bind.IsAddrV1Compatible() ||
        !CService{gateway, GATEWAY_PORT}.GetSockAddr(gateway_address.Get(), &gateway_address.length) ||
        !CService{bind, 0}.GetSockAddr(bind_address.Get(), &bind_address.length) ||
        gateway_address.storage.ss_family != bind_address.storage.ss_family) {
        return PortMappingError::NETWORK_ERROR;
    }
    CService internal;
    const auto sock = ConnectToGateway("pcp", gateway_address, &bind_address, internal);
    if (!sock) return PortMappingError::NETWORK_ERROR;
    LOG_DEBUG(LogCategory::NET, "pcp: Internal address after connect: %s\n", internal.ToAddrString());

    // The client address is the one the socket really uses, since `bind` may be the zero address
    // and a PCP gateway refuses a request whose client address differs from the sender's. `bind`
    // goes in as the wished external address: zero states no preference, an IPv6 address asks to
    // stay the same.
    const auto request = PcpMapRequest(nonce, internal, bind, port, lifetime);
    const auto response = PCPSendRecv(*sock, "pcp", request, patience,
                                      [&](Bytes bytes) { return IsPcpMapResponse(bytes, nonce, port); });
    if (!response) return PortMappingError::NETWORK_ERROR;
    // Has to come before the fields are read: this answer has 8 bytes, while a mapping takes 60.
    if (IsNatPmpOnlyAnswer(*response)) return PortMappingError::UNSUPP_VERSION;
    const unsigned char* const bytes = response->data();
    if (const unsigned char result = bytes[pcp::RESULT]; result != 0) {
        LOG_NET_WARNING("pcp: Mapping failed with result %s\n", ResultText(pcp::RESULT_NAMES, result));
        return result == pcp::NO_RESOURCES ? PortMappingError::NO_RESOURCES
                                           : PortMappingError::PROTOCOL_ERROR;
    }
    return PortMappingResult{
        pcp::VERSION, CService{internal, port},
        CService{ReadPcpAddress(bytes + pcp::EXTERNAL_ADDRESS), ReadBigEndian16(bytes + pcp::EXTERNAL_PORT)},
        std::chrono::seconds{ReadBigEndian32(bytes + pcp::LIFETIME)}};
}
