// One socket, with the waits and whole-message exchanges that network code is made of.
#pragma once

#include "util/interrupts.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

#include <sys/socket.h>
#include <sys/types.h>

// No wait is longer than this before interruption and deadline are looked at again.
constexpr std::chrono::milliseconds MAX_IO_WAIT{1000};

// Owns a socket and closes it once. Every operation is virtual, so that a derived class can stand in for the
// system; those that the system knows return what it returns and leave the reason in errno.
//
// All but assignment and destruction may be called from several threads at once.
class Sock
{
public:
    static constexpr int INVALID = -1;

    explicit Sock(int descriptor) : m_descriptor{descriptor} {}
    Sock(const Sock&) = delete;
    Sock& operator=(const Sock&) = delete;
    Sock(Sock&& other) noexcept;
    virtual Sock& operator=(Sock&& other);
    virtual ~Sock();

    bool operator==(int descriptor) const { return m_descriptor == descriptor; }

    virtual ssize_t Send(const void* data, size_t size, int flags) const;
    virtual ssize_t Recv(void* buffer, size_t size, int flags) const;
    virtual int Connect(const sockaddr* address, socklen_t length) const;
    virtual int Bind(const sockaddr* address, socklen_t length) const;
    virtual int Listen(int backlog) const;
    // The new socket does not block. Null on failure.
    virtual std::unique_ptr<Sock> Accept(sockaddr* address, socklen_t* length) const;
    virtual int GetSockOpt(int level, int option, void* value, socklen_t* length) const;
    virtual int SetSockOpt(int level, int option, const void* value, socklen_t length) const;
    virtual int GetSockName(sockaddr* address, socklen_t* length) const;
    virtual bool IsSelectable() const;

    using Event = uint8_t;
    static constexpr Event RECV = 1; // data, a connection or the end of the stream is waiting
    static constexpr Event SEND = 2;
    static constexpr Event ERR = 4; // reported whether asked for or not

    // True when the wait itself worked, even if nothing happened in time (`occurred` is then 0).
    virtual bool Wait(std::chrono::milliseconds timeout, Event requested, Event* occurred = nullptr) const;

    struct Events {
        explicit Events(Event requested) : requested{requested} {}
        Event requested;
        Event occurred{0};
    };
    struct HashByDescriptor {
        size_t operator()(const std::shared_ptr<const Sock>& sock) const noexcept;
    };
    struct EqualByDescriptor {
        bool operator()(const std::shared_ptr<const Sock>& a,
                        const std::shared_ptr<const Sock>& b) const noexcept;
    };
    using EventsPerSock =
        std::unordered_map<std::shared_ptr<const Sock>, Events, HashByDescriptor, EqualByDescriptor>;

    // Waits for the first event on any of the sockets. On failure no `occurred` is written.
    virtual bool WaitMany(std::chrono::milliseconds timeout, EventsPerSock& sockets) const;

    // Sends everything or throws std::runtime_error.
    virtual void SendComplete(std::span<const unsigned char> data, std::chrono::milliseconds timeout,
                              const InterruptFlag& interrupt) const;
    virtual void SendComplete(std::string_view text, std::chrono::milliseconds timeout,
                              const InterruptFlag& interrupt) const;

    // The bytes before the terminator, which is taken off the stream as well; what follows it stays there.
    // Throws std::runtime_error, also when `max_size` bytes came without a terminator.
    virtual std::string RecvUntilTerminator(uint8_t terminator, std::chrono::milliseconds timeout,
                                            const InterruptFlag& interrupt, size_t max_size) const;

    // On false, `error` says why.
    virtual bool IsConnected(std::string& error) const;

private:
    void Close();

    int m_descriptor;
};

// A socket that does not block, without delay of small packets when it speaks TCP. Null on failure, and for
// AF_UNSPEC.
std::unique_ptr<Sock> CreateSockOS(int family, int type, int protocol);

// All sockets for connecting and listening are made by this, so that tests can put their own in place.
extern std::function<std::unique_ptr<Sock>(int family, int type, int protocol)> CreateSock;

// The text for an errno value that a socket call has left.
std::string SocketErrorText(int error);

// Whether the same call may succeed a little later.
bool IsTemporarySocketError(int error);

// Whether a connect() that failed so goes on in the background.
bool IsConnectUnderWay(int error);
