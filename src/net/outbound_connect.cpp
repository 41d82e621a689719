/*
 * Opens TCP connections, either straight to a peer or through a SOCKS5 proxy. ConnectDirectly()
 * makes the socket, starts the connect and waits for its end in short slices.
 * ConnectThroughProxy() reaches the proxy the same way and then runs Socks5() on that socket,
 * whose steps must follow one another in protocol order, since each reads just its own part of the
 * byte stream. Both paths share g_proxy_interrupt, which ends waits early, and the functions that
 * open connections report failure as a null pointer.
 */
#include "net/outbound_connect.h"

#include "logging/logger.h"
#include "system/fast_random.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <span>
#include <stdexcept>
#include <string_view>
#include <vector>

// Copied at the start of each wait for a connection, so a change does not affect waits already
// under way.
std::chrono::milliseconds g_connect_timeout{DEFAULT_CONNECT_TIMEOUT};
// Once set, it also stops direct connects that are still waiting, not just proxy exchanges.
InterruptFlag g_proxy_interrupt;

namespace {

// For each single send and receive of a SOCKS5 exchange.
constexpr std::chrono::seconds SOCKS5_TIMEOUT{20};

constexpr unsigned char SOCKS_VERSION = 5;
// The username and password step has a version number of its own, apart from SOCKS_VERSION.
constexpr unsigned char AUTH_SUBVERSION = 1;
constexpr unsigned char RESERVED = 0;
constexpr unsigned char SUCCESS = 0;
constexpr unsigned char COMMAND_CONNECT = 1;
// Lengths travel in a single byte, so 255 is the most that a name, username or password can have.
constexpr size_t MAX_TEXT_SIZE = 255;

enum Socks5Method : unsigned char { NO_AUTHENTICATION = 0, USERNAME_PASSWORD = 2 };
enum Socks5AddressType : unsigned char { ADDRESS_IPV4 = 1, ADDRESS_NAME = 3, ADDRESS_IPV6 = 4 };

enum class RecvResult { Ok, Timeout, Disconnected, NetworkError, Interrupted };

// Failures of manual connections go to the info log; the others show only when debug logging for
// NET is on.
template <typename... Args>
void LogConnectFailure(bool manual_connection, tinyformat::FormatLiteral<sizeof...(Args)> format,
                       const Args&... args)
{
    const std::string text{tinyformat::formatString(format, args...)};
    if (manual_connection) {
        LOG_INFO("%s\n", text);
    } else {
        LOG_DEBUG(LogCategory::NET, "%s\n", text);
    }
}

// Waits for a connect that is under way. The time is cut into slices of at most MAX_IO_WAIT, so
// that an interrupt is noticed between them. With slices of one second, a timeout of 2500 ms would
// wait 1000, 1000 and 500 ms. A timeout of zero or less skips the loop and counts as timed out.
bool AwaitConnection(const Sock& sock, const std::string& destination, bool manual_connection)
{
    Sock::Event occurred = 0;
    for (auto rest = g_connect_timeout; occurred == 0 && rest.count() > 0; rest -= MAX_IO_WAIT) {
        if (!sock.Wait(std::min(rest, MAX_IO_WAIT), Sock::RECV | Sock::SEND, &occurred)) {
            LOG_INFO("wait for connect to %s failed: %s\n", destination, SocketErrorText(errno));
            return false;
        }
        if (occurred == 0 && g_proxy_interrupt.IsSet()) return false;
    }
    if (occurred == 0) {
        LOG_DEBUG(LogCategory::NET, "connection attempt to %s timed out\n", destination);
        return false;
    }
    // An event on the socket says only that the attempt has ended. SO_ERROR tells how: 0 for
    // connected, else the errno value of the failure.
    int error = 0;
    socklen_t length = sizeof(error);
    if (sock.GetSockOpt(SOL_SOCKET, SO_ERROR, &error, &length) != 0) {
        LOG_INFO("getsockopt() for %s failed: %s\n", destination, SocketErrorText(errno));
        return false;
    }
    if (error != 0) {
        LogConnectFailure(manual_connection, "connect() to %s failed after wait: %s", destination,
                          SocketErrorText(error));
        return false;
    }
    return true;
}

bool ConnectToSocket(const Sock& sock, const sockaddr* address, socklen_t length,
                     const std::string& destination, bool manual_connection)
{
    if (sock.Connect(address, length) == 0) return true;
    // Saved at once, because later calls may overwrite errno.
    const int error = errno;
    // EISCONN means that the socket is connected already, which is what the caller wants.
    if (error == EISCONN) return true;
    if (IsConnectUnderWay(error)) return AwaitConnection(sock, destination, manual_connection);
    LogConnectFailure(manual_connection, "connect() to %s failed: %s", destination, SocketErrorText(error));
    return false;
}

// Fills the whole buffer.
RecvResult InterruptibleRecv(std::span<unsigned char> buffer, std::chrono::milliseconds timeout,
                             const Sock& sock)
{
    // The deadline covers the whole buffer, so a sender that trickles single bytes cannot stretch
    // the wait by restarting the clock.
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    auto now = std::chrono::steady_clock::now();
    while (!buffer.empty() && now < deadline) {
        const ssize_t received = sock.Recv(buffer.data(), buffer.size(), 0);
        if (received == 0) return RecvResult::Disconnected;
        if (received > 0) {
            // Moves past what has arrived; the loop ends when nothing is left to fill.
            buffer = buffer.subspan(received);
        } else {
            if (!IsTemporarySocketError(errno)) return RecvResult::NetworkError;
            // Rounded up, so that a rest of 0.4 ms waits 1 ms instead of 0, which would spin until
            // the deadline.
            const auto rest = std::chrono::ceil<std::chrono::milliseconds>(deadline - now);
            if (!sock.Wait(std::min(rest, MAX_IO_WAIT), Sock::RECV)) return RecvResult::NetworkError;
        }
        // Checked after data as well, so an interrupt wins even when the last byte has just come
        // in.
        if (g_proxy_interrupt.IsSet()) return RecvResult::Interrupted;
        now = std::chrono::steady_clock::now();
    }
    // A buffer that was filled just as the deadline passed still counts as Ok.
    return buffer.empty() ? RecvResult::Ok : RecvResult::Timeout;
}

std::string_view Socks5ReplyText(unsigned char code)
{
    constexpr std::string_view TEXTS[]{
        "general failure",  "connection not allowed",     "network unreachable",
        "host unreachable", "connection refused",         "TTL expired",
        "protocol error",   "address type not supported",
    };
    // Code 0 is success and has no text, hence the shift by one: 5 gives TEXTS[4], "connection
    // refused". Codes from 9 up are "unknown".
    return code >= 1 && code <= std::size(TEXTS) ? TEXTS[code - 1] : "unknown";
}

// One exchange with a proxy. Every step logs its failure; a failed send throws.
class Socks5Exchange
{
public:
    // Keeps references and the bare auth pointer, so the arguments must outlive the exchange. A
    // null auth means that no credentials are offered.
    Socks5Exchange(const std::string& destination, uint16_t port, const ProxyAuth* auth, const Sock& sock)
        : m_destination{destination}, m_port{port}, m_auth{auth}, m_sock{sock}
    {
    }

    bool Run()
    {
        LOG_DEBUG(LogCategory::NET, "SOCKS5 connecting %s\n", m_destination);
        // Must come before anything is sent: AppendText() would cut a length of 256 down to 0 and
        // the proxy would misread the request.
        if (m_destination.size() > MAX_TEXT_SIZE) return Fail("Hostname too long");
        // Stops at the first step that fails. The socket is then somewhere inside the exchange and
        // of no use for another try.
        if (!ChooseMethod() || !RequestConnection() || !SkipBoundAddress()) return false;
        LOG_DEBUG(LogCategory::NET, "SOCKS5 connected %s\n", m_destination);
        return true;
    }

private:
    static bool Fail(std::string_view text)
    {
        LOG_ERROR("%s\n", text);
        return false;
    }

    void Send(const std::vector<unsigned char>& bytes)
    {
        m_sock.SendComplete(std::span<const unsigned char>{bytes}, SOCKS5_TIMEOUT, g_proxy_interrupt);
    }

    RecvResult Receive(std::span<unsigned char> bytes)
    {
        return InterruptibleRecv(bytes, SOCKS5_TIMEOUT, m_sock);
    }

    // Writes one length byte and then the characters, so "abc" becomes 3, a, b, c. Callers must
    // have checked the text against MAX_TEXT_SIZE.
    static void AppendText(std::vector<unsigned char>& message, const std::string& text)
    {
        message.push_back(static_cast<unsigned char>(text.size()));
        message.insert(message.end(), text.begin(), text.end());
    }

    bool ChooseMethod()
    {
        if (m_auth) {
            // The second byte is the number of methods that follow. Going without authentication
            // is offered even when there are credentials, so the proxy may choose not to ask for
            // them.
            Send({SOCKS_VERSION, 2, NO_AUTHENTICATION, USERNAME_PASSWORD});
        } else {
            Send({SOCKS_VERSION, 1, NO_AUTHENTICATION});
        }
        std::array<unsigned char, 2> choice;
        if (Receive(choice) != RecvResult::Ok) {
            LOG_INFO("Socks5() connect to %s:%d failed: InterruptibleRecv() timeout or other failure\n",
                     m_destination, m_port);
            return false;
        }
        const auto [version, method] = choice;
        if (version != SOCKS_VERSION) return Fail("Proxy failed to initialize");
        // A proxy that picks this method without having been offered it falls through to the
        // failure below.
        if (method == USERNAME_PASSWORD && m_auth) return Authenticate();
        if (method == NO_AUTHENTICATION) return true;
        return Fail(tinyformat::formatString("Proxy requested wrong authentication method %02x", method));
    }

    bool Authenticate()
    {
        // Checked here and not in Run(), since credentials that the proxy does not ask for are
        // never sent.
        if (m_auth->username.size() > MAX_TEXT_SIZE || m_auth->password.size() > MAX_TEXT_SIZE) {
            return Fail("Proxy username or password too long");
        }
        std::vector<unsigned char> request{AUTH_SUBVERSION};
        AppendText(request, m_auth->username);
        AppendText(request, m_auth->password);
        Send(request);
        LOG_DEBUG(LogCategory::PROXY, "SOCKS5 sent proxy authentication for %s\n", m_destination);

        std::array<unsigned char, 2> reply;
        if (Receive(reply) != RecvResult::Ok) return Fail("Error reading proxy authentication response");
        if (reply[0] != AUTH_SUBVERSION || reply[1] != SUCCESS)
            return Fail("Proxy authentication unsuccessful");
        return true;
    }

    bool RequestConnection()
    {
        // The destination always goes as a name, so that the proxy resolves it.
        std::vector<unsigned char> request{SOCKS_VERSION, COMMAND_CONNECT, RESERVED, ADDRESS_NAME};
        AppendText(request, m_destination);
        // The port goes high byte first: 8333 is 0x208D and is sent as 0x20, 0x8D.
        request.push_back(m_port >> 8);
        request.push_back(m_port & 0xFF);
        Send(request);

        // Takes only the fixed head of the reply. The address behind it varies in length with its
        // type, so SkipBoundAddress() reads it.
        std::array<unsigned char, 4> reply;
        const RecvResult result = Receive(reply);
        // A proxy that is still trying to reach the destination is nothing to complain about.
        if (result == RecvResult::Timeout) return false;
        if (result != RecvResult::Ok) return Fail("Error while reading proxy response");
        const auto [version, code, reserved, address_type] = reply;
        if (version != SOCKS_VERSION) return Fail("Proxy failed to accept request");
        if (code != SUCCESS) {
            LOG_DEBUG(LogCategory::NET, "Socks5() connect to %s:%d failed: %s\n", m_destination, m_port,
                      Socks5ReplyText(code));
            return false;
        }
        if (reserved != RESERVED) return Fail("Error: malformed proxy response");
        // Handed on to SkipBoundAddress(), which has to run after this step.
        m_bound_address_type = address_type;
        return true;
    }

    // Reads and drops the address and port that end the reply. Left in the stream, they would look
    // like the first bytes from the destination.
    bool SkipBoundAddress()
    {
        unsigned char size = 0;
        switch (m_bound_address_type) {
        case ADDRESS_IPV4: size = ADDR_IPV4_SIZE; break;
        case ADDRESS_IPV6: size = ADDR_IPV6_SIZE; break;
        case ADDRESS_NAME:
            // A name brings its own length in one byte in front; the other types have fixed sizes.
            if (Receive({&size, 1}) != RecvResult::Ok) return Fail("Error reading from proxy");
            break;
        default: return Fail("Error: malformed proxy response");
        }
        // Room for the longest case, 255 bytes of name and 2 of port. An IPv4 reply uses 6 of
        // these bytes.
        std::array<unsigned char, MAX_TEXT_SIZE + sizeof(m_port)> address_and_port;
        if (Receive(std::span{address_and_port}.first(size + sizeof(m_port))) != RecvResult::Ok) {
            return Fail("Error reading from proxy");
        }
        return true;
    }

    const std::string& m_destination;
    const uint16_t m_port;
    const ProxyAuth* const m_auth;
    const Sock& m_sock;
    unsigned char m_bound_address_type{0};
};

// Credentials that no other connection has, not even one of another process behind the same proxy.
ProxyAuth UniqueCredentials()
{
    // Set once to a random start, then counted up atomically, so that concurrent calls get
    // different values. Tor, for one, keeps streams with different credentials on separate
    // circuits.
    static std::atomic<uint64_t> counter{FastRandomGenerator{}.Rand64()};
    const std::string text{ToStringClassic(counter++)};
    return {text, text};
}

} // namespace

// Blocks until the connection stands, fails, is interrupted or runs into g_connect_timeout.
std::unique_ptr<Sock> ConnectDirectly(const CService& destination, bool manual_connection)
{
    const std::string name{destination.ToAddrPortString()};
    std::unique_ptr<Sock> sock{CreateSock(destination.SockAddrFamily(), SOCK_STREAM, IPPROTO_TCP)};
    if (!sock) {
        LOG_AT_LEVEL(LogCategory::NET, LogLevel::Error, "Cannot create a socket for connecting to %s\n",
                     name);
        return nullptr;
    }
    sockaddr_storage address;
    // Goes in as the room available and comes back as the length in use, which connect() needs for
    // the address family.
    socklen_t length = sizeof(address);
    if (!destination.GetSockAddr(reinterpret_cast<sockaddr*>(&address), &length)) {
        LOG_INFO("Cannot get sockaddr for %s: unsupported network\n", name);
        return nullptr;
    }
    if (!ConnectToSocket(*sock, reinterpret_cast<sockaddr*>(&address), length, name, manual_connection)) {
        return nullptr;
    }
    return sock;
}

std::unique_ptr<Sock> Proxy::Connect() const
{
    // Proxies on a unix socket are not reached this way and give null without a log line, as
    // invalid ones do.
    if (is_unix_socket || !IsValid()) return nullptr;
    // Counting as manual puts a failure to reach the proxy in the info log.
    return ConnectDirectly(address, /*manual_connection=*/true);
}

std::unique_ptr<Sock> ConnectThroughProxy(const Proxy& proxy, const std::string& destination, uint16_t port,
                                          bool& proxy_connection_failed)
{
    std::unique_ptr<Sock> sock{proxy.Connect()};
    if (!sock) {
        // Set only when the proxy itself cannot be reached, and not cleared otherwise, so the
        // caller must start it at false. It lets the caller tell a dead proxy from a destination
        // that the proxy could not reach.
        proxy_connection_failed = true;
        return nullptr;
    }
    bool is_connected;
    if (proxy.randomize_credentials) {
        // Lives only in this block, which is enough because Socks5() is done with the pointer when
        // it returns.
        const ProxyAuth auth{UniqueCredentials()};
        is_connected = Socks5(destination, port, &auth, *sock);
    } else {
        is_connected = Socks5(destination, port, nullptr, *sock);
    }
    // After a failed exchange the socket is given up, not returned half negotiated.
    return is_connected ? std::move(sock) : nullptr;
}

bool Socks5(const std::string& destination, uint16_t port, const ProxyAuth* auth, const Sock& sock)
{
    // A failed or interrupted send leaves the exchange as an exception; here it becomes the same
    // false that the other failures give.
    try {
        return Socks5Exchange{destination, port, auth, sock}.Run();
    } catch (const std::runtime_error& error) {
        LOG_ERROR("Error during SOCKS5 proxy handshake: %s\n", error.what());
        return false;
    }
}
