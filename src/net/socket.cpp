/*
 * Gives a socket descriptor one owner and builds timed waits and whole exchanges on the plain
 * system calls. The thin methods pass straight through, so their caller reads errno right after a
 * failure. Wait() is WaitMany() with one entry, and WaitMany() turns event flags into poll() flags
 * and back. SendComplete() and RecvUntilTerminator() try the call first, then check deadline and
 * interruption, then wait a short step and try again. They count on a descriptor that does not
 * block, as CreateSockOS() and Accept() make it.
 */
#include "net/socket.h"

#include "logging/logger.h"
#include "util/error_text.h"
#include "util/format.h"
#include "util/steady_time.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <stdexcept>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

using tinyformat::formatString;

namespace {

// As poll(), but a signal does not end the wait early.
int PollFor(std::vector<pollfd>& polled, std::chrono::milliseconds timeout)
{
    // The end is fixed once, so that repeated signals can't stretch the wait. After a signal at
    // 300 of 1000 ms, the next round polls for the remaining 700.
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    while (true) {
        // poll() takes a negative value as no limit at all, so a deadline that has passed during a
        // signal must become 0, which looks once and returns.
        const int64_t milliseconds = std::clamp<int64_t>(timeout.count(), 0, INT_MAX);
        const int result = poll(polled.data(), polled.size(), static_cast<int>(milliseconds));
        if (result >= 0 || errno != EINTR) return result;
        timeout = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    }
}

// The time that a single wait may take.
std::chrono::milliseconds WaitStep(std::chrono::microseconds now, std::chrono::microseconds deadline)
{
    // Rounding up matters near the end: with 300 microseconds left, rounding down would give 0 ms
    // and the caller's loop would spin until the deadline.
    return std::min(std::chrono::ceil<std::chrono::milliseconds>(deadline - now), MAX_IO_WAIT);
}

} // namespace

std::function<std::unique_ptr<Sock>(int, int, int)> CreateSock{CreateSockOS};

std::string SocketErrorText(int error) { return ErrnoText(error); }

bool IsTemporarySocketError(int error)
{
    return error == EAGAIN || error == EWOULDBLOCK || error == EINTR || error == EINPROGRESS;
}

// An interrupted connect() is not undone: the system goes on with it, so EINTR counts as under
// way.
bool IsConnectUnderWay(int error) { return error == EINPROGRESS || error == EWOULDBLOCK || error == EINTR; }

// The source is left with INVALID, so its destructor closes nothing.
Sock::Sock(Sock&& other) noexcept : m_descriptor{std::exchange(other.m_descriptor, INVALID)} {}

Sock& Sock::operator=(Sock&& other)
{
    // Without this check, self-assignment would close the descriptor and then keep INVALID.
    if (this == &other) return *this;
    Close();
    m_descriptor = std::exchange(other.m_descriptor, INVALID);
    return *this;
}

Sock::~Sock() { Close(); }

void Sock::Close()
{
    if (m_descriptor == INVALID) return;
    if (close(m_descriptor) != 0) {
        LOG_INFO("Error closing socket %d: %s\n", m_descriptor, SocketErrorText(errno));
    }
    // Given up even when close() failed: the system may have released the number already, and a
    // second close() could hit a descriptor that another thread has just been given.
    m_descriptor = INVALID;
}

ssize_t Sock::Send(const void* data, size_t size, int flags) const
{
    // Without MSG_NOSIGNAL, writing to a connection that the peer has closed raises SIGPIPE, which
    // by default ends the process. With it, the call fails with EPIPE.
    return send(m_descriptor, data, size, flags | MSG_NOSIGNAL);
}

ssize_t Sock::Recv(void* buffer, size_t size, int flags) const
{
    return recv(m_descriptor, buffer, size, flags);
}

int Sock::Connect(const sockaddr* address, socklen_t length) const
{
    return connect(m_descriptor, address, length);
}

int Sock::Bind(const sockaddr* address, socklen_t length) const
{
    return bind(m_descriptor, address, length);
}

int Sock::Listen(int backlog) const { return listen(m_descriptor, backlog); }

std::unique_ptr<Sock> Sock::Accept(sockaddr* address, socklen_t* length) const
{
    Sock accepted{accept4(m_descriptor, address, length, SOCK_NONBLOCK | SOCK_CLOEXEC)};
    // Destroying a Sock that holds INVALID makes no system call, so errno still has the reason
    // when the caller gets null.
    if (accepted == INVALID) return nullptr;
    return std::make_unique<Sock>(std::move(accepted));
}

int Sock::GetSockOpt(int level, int option, void* value, socklen_t* length) const
{
    return getsockopt(m_descriptor, level, option, value, length);
}

int Sock::SetSockOpt(int level, int option, const void* value, socklen_t length) const
{
    return setsockopt(m_descriptor, level, option, value, length);
}

int Sock::GetSockName(sockaddr* address, socklen_t* length) const
{
    return getsockname(m_descriptor, address, length);
}

// Unlike select(), poll() has no upper limit on descriptor numbers.
bool Sock::IsSelectable() const { return true; }

size_t Sock::HashByDescriptor::operator()(const std::shared_ptr<const Sock>& sock) const noexcept
{
    // Must agree with EqualByDescriptor: objects with the same descriptor are one key, and null
    // pointers equal each other. A socket's descriptor must not change while it is a key, or its
    // entry can't be found.
    return sock ? static_cast<size_t>(sock->m_descriptor) : SIZE_MAX;
}

bool Sock::EqualByDescriptor::operator()(const std::shared_ptr<const Sock>& a,
                                         const std::shared_ptr<const Sock>& b) const noexcept
{
    return a && b ? a->m_descriptor == b->m_descriptor : a == b;
}

bool Sock::Wait(std::chrono::milliseconds timeout, Event requested, Event* occurred) const
{
    // The aliasing constructor with an empty owner gives a pointer that counts no references, so
    // nothing is deleted when the map goes.
    const std::shared_ptr<const Sock> unowned{std::shared_ptr<const Sock>{}, this};
    EventsPerSock sockets;
    const auto entry = sockets.emplace(unowned, Events{requested}).first;
    if (!WaitMany(timeout, sockets)) return false;
    if (occurred) *occurred = entry->second.occurred;
    return true;
}

bool Sock::WaitMany(std::chrono::milliseconds timeout, EventsPerSock& sockets) const
{
    // The thread that serves all peers waits many times a second: it keeps the memory.
    thread_local std::vector<pollfd> polled;
    polled.clear();
    for (const auto& [sock, events] : sockets) {
        if (!sock->IsSelectable()) return false;
        short wanted = 0;
        if (events.requested & RECV) wanted |= POLLIN;
        if (events.requested & SEND) wanted |= POLLOUT;
        polled.push_back({sock->m_descriptor, wanted, 0});
    }
    if (PollFor(polled, timeout) < 0) return false;

    // Results are matched by position. The map is not changed between the two loops, so both walk
    // it in the same order.
    auto result = polled.begin();
    for (auto& [sock, events] : sockets) {
        const short seen = (result++)->revents;
        events.occurred = 0;
        if (seen & POLLIN) events.occurred |= RECV;
        if (seen & POLLOUT) events.occurred |= SEND;
        // A hang-up can come together with POLLIN while unread data remains, so ERR and RECV may
        // both be set.
        if (seen & (POLLERR | POLLHUP | POLLNVAL)) events.occurred |= ERR;
    }
    return true;
}

void Sock::SendComplete(std::span<const unsigned char> data, std::chrono::milliseconds timeout,
                        const InterruptFlag& interrupt) const
{
    const auto deadline = SteadyNow() + timeout;
    size_t sent = 0;
    while (true) {
        // The first attempt comes before any check, so even a timeout of 0 sends what the system
        // takes at once. When 600 of 1000 bytes are taken, the next round offers the last 400.
        const ssize_t result = Send(data.data() + sent, data.size() - sent, 0);
        if (result > 0) {
            sent += result;
            if (sent == data.size()) return;
        } else if (const int error = errno; !IsTemporarySocketError(error)) {
            throw std::runtime_error(formatString("send(): %s", SocketErrorText(error)));
        }
        const auto now = SteadyNow();
        if (now >= deadline) {
            throw std::runtime_error(
                formatString("Send timeout (sent only %u of %u bytes before that)", sent, data.size()));
        }
        if (interrupt.IsSet()) {
            throw std::runtime_error(
                formatString("Send interrupted (sent only %u of %u bytes before that)", sent, data.size()));
        }
        // The result is not needed: after an event, a timeout or a failed wait alike, the next
        // Send() shows how things stand.
        Wait(WaitStep(now, deadline), SEND);
    }
}

void Sock::SendComplete(std::string_view text, std::chrono::milliseconds timeout,
                        const InterruptFlag& interrupt) const
{
    SendComplete(std::span{reinterpret_cast<const unsigned char*>(text.data()), text.size()}, timeout,
                 interrupt);
}

std::string Sock::RecvUntilTerminator(uint8_t terminator, std::chrono::milliseconds timeout,
                                      const InterruptFlag& interrupt, size_t max_size) const
{
    const auto deadline = SteadyNow() + timeout;
    std::string received;
    while (true) {
        // The terminator counts towards the limit, because the peek asks for no more than what is
        // left of it: with a max_size of 10, at most 9 bytes can precede the terminator.
        if (received.size() >= max_size) {
            throw std::runtime_error(
                formatString("Received too many bytes without a terminator (%u)", received.size()));
        }
        // Only what belongs to the line is taken: the rest is for whoever reads next.
        std::array<char, 512> buffer;
        const ssize_t peeked =
            Recv(buffer.data(), std::min(buffer.size(), max_size - received.size()), MSG_PEEK);
        if (peeked == 0) throw std::runtime_error("Connection unexpectedly closed by peer");
        if (peeked < 0) {
            const int error = errno;
            if (!IsTemporarySocketError(error)) {
                throw std::runtime_error(formatString("recv(): %s", SocketErrorText(error)));
            }
        } else {
            // With "OK\nX" waiting and a line feed as terminator, 4 bytes are peeked, the
            // terminator is at index 2 and 3 bytes are wanted. "OK" is appended and X stays on the
            // stream.
            const auto* end = static_cast<const char*>(std::memchr(buffer.data(), terminator, peeked));
            const ssize_t wanted = end ? end - buffer.data() + 1 : peeked;
            const ssize_t read = Recv(buffer.data(), wanted, 0);
            // Peeked bytes are still queued, so this read should get them all; a difference means
            // that the line can't be put together reliably.
            if (read != wanted) {
                throw std::runtime_error(
                    formatString("recv() returned %u bytes on attempt to read %u bytes but "
                                 "previous peek claimed %u bytes are available",
                                 read, wanted, peeked));
            }
            received.append(buffer.data(), end ? wanted - 1 : wanted);
            if (end) return received;
        }
        const auto now = SteadyNow();
        if (now >= deadline) {
            throw std::runtime_error(formatString(
                "Receive timeout (received %u bytes without terminator before that)", received.size()));
        }
        if (interrupt.IsSet()) {
            throw std::runtime_error(formatString(
                "Receive interrupted (received %u bytes without terminator before that)", received.size()));
        }
        Wait(WaitStep(now, deadline), RECV);
    }
}

bool Sock::IsConnected(std::string& error) const
{
    if (m_descriptor == INVALID) {
        error = "not connected";
        return false;
    }
    char byte;
    // Peeking leaves the byte for the next reader. On a socket that does not block, EAGAIN only
    // means that nothing has arrived, so it counts as connected.
    const ssize_t peeked = Recv(&byte, 1, MSG_PEEK);
    if (peeked > 0) return true;
    if (peeked == 0) {
        error = "closed";
        return false;
    }
    const int code = errno;
    if (IsTemporarySocketError(code)) return true;
    error = SocketErrorText(code);
    return false;
}

std::unique_ptr<Sock> CreateSockOS(int family, int type, int protocol)
{
    if (family == AF_UNSPEC) return nullptr;
    // Setting both flags in the call itself leaves no moment in which a program started by another
    // thread could inherit the descriptor.
    const int descriptor = socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol);
    if (descriptor == Sock::INVALID) return nullptr;
    auto sock = std::make_unique<Sock>(descriptor);
    if (protocol == IPPROTO_TCP) {
        const int on = 1;
        if (sock->SetSockOpt(IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on)) != 0) {
            LOG_DEBUG(LogCategory::NET,
                      "Unable to set TCP_NODELAY on a newly created socket, continuing anyway\n");
        }
    }
    return sock;
}
