// The sockets on which other nodes reach this one.
#include "net/connections/connection_manager.h"

#include "logging/logger.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "util/version.h"

#include <cerrno>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>

using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace {

// Returns false in every case, so that BindListenPort can log and fail in one statement.
bool LogBindError(const bilingual_str& error)
{
    LOG_AT_LEVEL(LogCategory::NET, LogLevel::Error, "%s\n", error.untranslated);
    return false;
}

// A failure is only logged, as the socket may still work without the option.
void SwitchOn(const Sock& sock, int level, int option, const char* option_name)
{
    const int on = 1;
    if (sock.SetSockOpt(level, option, &on, sizeof(on)) == 0) return;
    LOG_INFO("Error setting %s on socket: %s, continuing anyway\n", option_name, SocketErrorText(errno));
}

} // namespace

// Stops at the first requested address that fails and returns false; sockets opened before it stay
// in m_listen_sockets.
bool CConnman::InitBinds(const Options& options)
{
    for (const CService& address : options.m_binds) {
        if (!Bind(address, BIND_REPORT_ERROR, NetPermissionFlags::None)) return false;
    }
    for (const WhitebindPermissions& entry : options.m_white_binds) {
        if (!Bind(entry.m_service, BIND_REPORT_ERROR, entry.m_flags)) return false;
    }
    for (const CService& address : options.m_onion_binds) {
        if (!Bind(address, BIND_REPORT_ERROR | BIND_DONT_ADVERTISE, NetPermissionFlags::None)) return false;
    }
    if (!options.m_bind_on_any) return true;

    // Hosts without IPv6 are no error.
    Bind(CService{in6addr_any, g_listen_port}, 0, NetPermissionFlags::None);
    // Only this result counts for the wildcard addresses. Both can use the same port because the
    // IPv6 socket is restricted to IPv6.
    return Bind(CService{in_addr{INADDR_ANY}, g_listen_port}, BIND_REPORT_ERROR, NetPermissionFlags::None);
}

bool CConnman::Bind(const CService& address, unsigned flags, NetPermissionFlags permissions)
{
    const CService service{ToCJDNSIfReachable(address)};
    bilingual_str error;
    if (!BindListenPort(service, error, permissions)) {
        // Without the flag the user is shown nothing, but BindListenPort has already logged the
        // reason.
        if (flags & BIND_REPORT_ERROR) ShowError(error);
        return false;
    }
    // An address is announced to others only if it is routable, discovery is on, and neither the
    // flag nor the NoBan permission speaks against it. Onion binds carry the flag, so they are not
    // announced here.
    if (service.IsRoutable() && g_discover_enabled && !(flags & BIND_DONT_ADVERTISE) &&
        !NetPermissions::HasFlag(permissions, NetPermissionFlags::NoBan)) {
        AddLocal(service, LOCAL_BIND);
    }
    return true;
}

bool CConnman::BindListenPort(const CService& address, bilingual_str& error, NetPermissionFlags permissions)
{
    const std::string address_text{address.ToAddrPortString()};
    // Has room for an address of any family; `length` starts as that room and is passed on to Bind
    // with the address.
    sockaddr_storage storage{};
    socklen_t length = sizeof(storage);
    auto* const name = reinterpret_cast<sockaddr*>(&storage);
    if (!address.GetSockAddr(name, &length)) {
        error = UntranslatedString(formatString("Bind address family for %s not supported", address_text));
        return LogBindError(error);
    }
    // Until the socket is moved into the list at the end, this pointer owns it, so each failing
    // return below releases it.
    std::shared_ptr<Sock> sock{CreateSock(address.SockAddrFamily(), SOCK_STREAM, IPPROTO_TCP)};
    if (!sock) {
        error = UntranslatedString(
            formatString("Couldn't open socket for incoming connections (socket returned error %s)",
                         SocketErrorText(errno)));
        return LogBindError(error);
    }
    // Options have to be set before the bind to affect it. This one lets a restarted node take its
    // port again while old connections linger in TIME_WAIT.
    SwitchOn(*sock, SOL_SOCKET, SO_REUSEADDR, "SO_REUSEADDR");
    // Else the socket would take the IPv4 address as well.
    if (address.IsIPv6()) SwitchOn(*sock, IPPROTO_IPV6, IPV6_V6ONLY, "IPV6_V6ONLY");

    if (sock->Bind(name, length) != 0) {
        // Copied at once, since the translation and formatting calls below may change errno.
        const int code = errno;
        error = code == EADDRINUSE
                    ? formatBilingual(
                          Tr("Unable to bind to %s on this computer. %s is probably already running."),
                          address_text, PRODUCT_NAME)
                    : formatBilingual(Tr("Unable to bind to %s on this computer (bind returned error %s)"),
                                      address_text, SocketErrorText(code));
        return LogBindError(error);
    }
    LOG_INFO("Bound to %s\n", address_text);
    // Has to follow the bind: a TCP socket that listens unbound is given an arbitrary port by the
    // system.
    if (sock->Listen(SOMAXCONN) != 0) {
        error = formatBilingual(Tr("Listening for incoming connections failed (listen returned error %s)"),
                                SocketErrorText(errno));
        return LogBindError(error);
    }
    // Reached only by sockets that are bound and listening. The permissions are kept beside the
    // socket they were configured for.
    m_listen_sockets.push_back({std::move(sock), permissions});
    return true;
}
