/*
 * Gives tests the far end of real TCP connections: a listener on this host and a peer that speaks
 * through a given transport. RemotePeer starts no thread; Send, Await and AwaitClose drive socket
 * and transport through Work. As Work also reads while there is something to send, messages that
 * arrive during Send wait in m_received until Await takes them.
 */
#pragma once

#include "net/network_address.h"
#include "net/socket.h"
#include "test/unit/net/connections/joined_transports.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <netinet/in.h>
#include <poll.h>

inline CService LoopbackService(uint16_t port) { return {in_addr{htonl(INADDR_LOOPBACK)}, port}; }

// A socket that listens on a free port of this host.
class LocalListener
{
public:
    explicit LocalListener(uint32_t host = INADDR_LOOPBACK)
    {
        sockaddr_storage storage{};
        socklen_t length = sizeof(storage);
        auto* const name = reinterpret_cast<sockaddr*>(&storage);
        // Port 0 lets the system choose a free one, which is known only after Bind and is read
        // back below.
        CService{in_addr{htonl(host)}, 0}.GetSockAddr(name, &length);
        m_sock->Bind(name, length);
        m_sock->Listen(8);
        // GetSockName must be told the room in the buffer, not the size of the address that was
        // bound.
        length = sizeof(storage);
        m_sock->GetSockName(name, &length);
        m_service.SetSockAddr(name, length);
    }

    const CService& Service() const { return m_service; }
    std::unique_ptr<Sock> Accept(std::chrono::seconds timeout = std::chrono::seconds{20})
    {
        m_sock->Wait(timeout, Sock::RECV);
        return m_sock->Accept(nullptr, nullptr);
    }

private:
    std::unique_ptr<Sock> m_sock{CreateSockOS(AF_INET, SOCK_STREAM, IPPROTO_TCP)};
    CService m_service;
};

// The far end of a connection, worked by the test's own thread.
class RemotePeer
{
public:
    RemotePeer(std::unique_ptr<Sock> sock, std::unique_ptr<Transport> transport)
        : m_sock{std::move(sock)}, m_transport{std::move(transport)}
    {
    }
    static std::unique_ptr<Sock> ConnectTo(uint16_t port)
    {
        auto sock = CreateSockOS(AF_INET, SOCK_STREAM, IPPROTO_TCP);
        sockaddr_storage storage{};
        socklen_t length = sizeof(storage);
        auto* const name = reinterpret_cast<sockaddr*>(&storage);
        LoopbackService(port).GetSockAddr(name, &length);
        sock->Connect(name, length);
        // A socket that does not block returns from Connect early; it becomes writable when the
        // attempt has ended.
        sock->Wait(std::chrono::seconds{20}, Sock::SEND);
        return sock;
    }

    // Returns when the transport has nothing left to send, or when Work gives up. During a
    // handshake Work sends our part and reads the other's, until the transport accepts the
    // message.
    void Send(CSerializedNetMsg message)
    {
        // An encrypted transport takes messages only after its handshake.
        while (!m_transport->SetMessageToSend(message) && Work()) continue;
        while (!m_transport->PeekBytesToSend(false).bytes.empty() && Work()) continue;
    }
    // Only so many bytes of it. Nothing else can follow.
    void SendBeginning(CSerializedNetMsg message, size_t size)
    {
        m_transport->SetMessageToSend(message);
        while (size > 0 && m_sock->Wait(std::chrono::seconds{20}, Sock::SEND)) {
            const auto bytes = m_transport->PeekBytesToSend(false).bytes;
            // Cut to what is left: of 30 bytes, a V1 transport offers its header of 24 first, and
            // the next call sends at most 6.
            const ssize_t sent = m_sock->Send(bytes.data(), std::min(bytes.size(), size), 0);
            if (sent <= 0) return;
            m_transport->MarkBytesSent(sent);
            size -= sent;
        }
    }
    // The next message; none when the connection was closed, or when nothing comes.
    std::optional<CNetMessage> Await()
    {
        while (m_received.messages.empty()) {
            if (!Work()) return std::nullopt;
        }
        // One read can complete several messages; the others stay in their order for later calls.
        CNetMessage message{std::move(m_received.messages.front())};
        m_received.messages.erase(m_received.messages.begin());
        return message;
    }
    bool AwaitClose()
    {
        while (!m_is_closed && Work()) continue;
        // False if Work gave up for another reason, such as 20 seconds of silence or bytes that
        // the transport refused.
        return m_is_closed;
    }

private:
    // Waits until it can write, if there is something to write, or read, and does so.
    bool Work()
    {
        const auto bytes = m_transport->PeekBytesToSend(false).bytes;
        Sock::Event occurred = 0;
        // Waits for SEND only with bytes at hand. An idle socket is nearly always writable, so the
        // wait would end at once and the callers would spin.
        m_sock->Wait(std::chrono::seconds{20}, bytes.empty() ? Sock::RECV : Sock::RECV | Sock::SEND,
                     &occurred);
        if (occurred & Sock::SEND) {
            const ssize_t sent = m_sock->Send(bytes.data(), bytes.size(), 0);
            if (sent > 0) m_transport->MarkBytesSent(sent);
        }
        // No event at all means that the time ran out, which ends the callers' loops; a mere write
        // lets them go on.
        if (!(occurred & (Sock::RECV | Sock::ERR))) return occurred != 0;
        std::array<unsigned char, 65'536> buffer;
        const ssize_t count = m_sock->Recv(buffer.data(), buffer.size(), 0);
        if (count > 0) Receive(*m_transport, std::span{buffer}.first(count), m_received);
        // A count of zero is the orderly end of the stream. A temporary error only means that
        // there was nothing to read just now.
        m_is_closed = count == 0 || (count < 0 && !IsTemporarySocketError(errno));
        return !m_is_closed && !m_received.is_broken;
    }

    std::unique_ptr<Sock> m_sock;
    std::unique_ptr<Transport> m_transport;
    Received m_received;
    bool m_is_closed{false};
};
