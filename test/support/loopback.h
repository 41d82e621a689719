// Sockets on the loopback interface.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include <netinet/in.h>

// A port that no other test takes as long as the object lives.
class ClaimedPort
{
public:
    ClaimedPort();
    ~ClaimedPort();
    ClaimedPort(const ClaimedPort&) = delete;
    ClaimedPort& operator=(const ClaimedPort&) = delete;

    uint16_t Number() const { return m_number; }

private:
    int m_claim; // a UDP socket of the same number: the TCP port itself stays free for a server
    uint16_t m_number;
};

// A connection that waits for a minute at most. Failures throw std::runtime_error.
class LoopbackConnection
{
public:
    explicit LoopbackConnection(uint16_t port);
    ~LoopbackConnection();
    LoopbackConnection(const LoopbackConnection&) = delete;
    LoopbackConnection& operator=(const LoopbackConnection&) = delete;

    void Send(std::string_view bytes);
    // The other side may still send.
    void EndSending();
    // Some bytes; none once the other side has closed the connection.
    std::string Receive();

private:
    int m_socket;
};
