#pragma once

#include "serialize/streams.h"
#include "test/support/loopback.h"

#include <cstdint>
#include <string>
#include <string_view>

// A peer without a node behind it: says what a test wants, byte by byte, over the plain transport.
//
// What comes too late or not at all throws std::runtime_error.
class RawPeer
{
public:
    struct Message {
        std::string type;
        DataStream payload;
    };

    explicit RawPeer(uint16_t port) : m_connection{port} {}

    // Says hello as a peer of this version that relays transactions, and waits until the node is ready too.
    void Handshake(int32_t version = 70017, uint64_t services = 9);

    void Send(std::string_view type, const DataStream& payload = {});
    template <typename... Fields>
    void SendFields(std::string_view type, const Fields&... fields)
    {
        DataStream payload;
        (payload << ... << fields);
        Send(type, payload);
    }
    void SendBytes(std::string_view bytes) { m_connection.Send(bytes); }

    Message Receive();
    // Skips all others; answers pings.
    Message ReceiveType(std::string_view type);
    // Returns when the node has handled everything sent so far.
    void Sync();
    // Reads until the node closes the connection.
    void WaitForEnd();

private:
    std::string TakeBytes(size_t count);

    LoopbackConnection m_connection;
    std::string m_received;
    uint64_t m_pings{0};
};
