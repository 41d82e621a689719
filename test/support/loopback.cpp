/*
 * Lets tests claim a port number and talk over TCP to a server on the loopback interface. A claim
 * is a bound UDP socket, held until the object goes, while the TCP port of the same number is
 * merely tried and released. Connections use blocking calls with a time limit, and their failures
 * become exceptions that carry errno.
 */
#include "test/support/loopback.h"

#include <array>
#include <cerrno>
#include <random>
#include <stdexcept>
#include <system_error>

#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace {

sockaddr_in LoopbackAddress(uint16_t port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

bool Bind(int socket, uint16_t port)
{
    const sockaddr_in address = LoopbackAddress(port);
    return bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
}

bool IsFreeForServers(uint16_t port)
{
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool free = Bind(probe, port);
    close(probe);
    return free;
}

// A call with a time limit also ends when the process was stopped meanwhile and goes on.
ssize_t Retry(auto&& call)
{
    ssize_t result;
    do {
        result = call();
    } while (result < 0 && errno == EINTR);
    return result;
}

// Reads errno, so nothing that could change it may run between the failed call and this one.
[[noreturn]] void Fail(const char* what) { throw std::system_error{errno, std::generic_category(), what}; }

} // namespace

ClaimedPort::ClaimedPort()
{
    // Below the ports that the system gives to outgoing connections. Even numbers alone: without -bind, a node
    // also takes the next one, for its onion service.
    std::uniform_int_distribution<uint16_t> halves_of_ports{10'000, 16'000};
    std::random_device random;
    while (true) {
        // Gives even numbers from 20000 to 32000.
        m_number = 2 * halves_of_ports(random);
        m_claim = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        // The UDP claim comes first, as it keeps other claimants off while the TCP port is probed.
        // When either step fails, another number is drawn.
        if (Bind(m_claim, m_number) && IsFreeForServers(m_number)) return;
        close(m_claim);
    }
}

ClaimedPort::~ClaimedPort() { close(m_claim); }

LoopbackConnection::LoopbackConnection(uint16_t port)
    : m_socket{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)}
{
    const timeval patience{60, 0};
    setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
    setsockopt(m_socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof(patience));
    const sockaddr_in address = LoopbackAddress(port);
    if (connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        // close() may overwrite errno. It is needed here because the destructor does not run when
        // the constructor throws.
        const int error = errno;
        close(m_socket);
        errno = error;
        Fail("connect");
    }
}

LoopbackConnection::~LoopbackConnection() { close(m_socket); }

void LoopbackConnection::Send(std::string_view bytes)
{
    while (!bytes.empty()) {
        // MSG_NOSIGNAL turns a write to a closed connection into an error instead of a SIGPIPE.
        // send() may take fewer bytes than offered; the loop sends the rest.
        const ssize_t sent = Retry([&] { return send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL); });
        if (sent <= 0) Fail("send");
        bytes.remove_prefix(sent);
    }
}

void LoopbackConnection::EndSending()
{
    if (shutdown(m_socket, SHUT_WR) != 0) Fail("shutdown");
}

std::string LoopbackConnection::Receive()
{
    std::array<char, 65'536> buffer;
    const ssize_t received = Retry([&] { return recv(m_socket, buffer.data(), buffer.size(), 0); });
    // A reset counts as the end of the data, like an orderly close. A timeout throws.
    if (received < 0 && errno != ECONNRESET) Fail("recv");
    return {buffer.data(), received < 0 ? 0 : static_cast<size_t>(received)};
}
