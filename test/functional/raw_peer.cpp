/*
 * Speaks the peer protocol by hand over a loopback connection. Send puts a 24-byte header (start,
 * type, payload size, checksum) before a payload. Receive undoes this: TakeBytes gathers chunks in
 * m_received until the header, and then the payload, can be cut from its front. Handshake,
 * ReceiveType and Sync build on these two, while WaitForEnd reads the connection directly.
 */
#include "test/functional/raw_peer.h"

#include "serialize/hash.h"
#include "util/clock.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <stdexcept>

namespace {

constexpr size_t HEADER_SIZE = 24;
constexpr size_t TYPE_SIZE = 12;

// Services, address and port.
constexpr std::array<unsigned char, 26> NO_ADDRESS{};

// The start of every message on regtest.
constexpr std::string_view MESSAGE_START{"\xfb\xbb\xb6\xdb", 4};

std::string_view AsText(std::span<const unsigned char> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

} // namespace

void RawPeer::Handshake(int32_t version, uint64_t services)
{
    DataStream hello;
    hello << version << services << GetMockableTimeSeconds();
    hello.write(NO_ADDRESS);
    hello.write(NO_ADDRESS);
    hello << uint64_t{1} << std::string{"/test/"} << int32_t{0} << true;
    Send("version", hello);
    ReceiveType("version");
    Send("verack");
    ReceiveType("verack");
}

void RawPeer::Send(std::string_view type, const DataStream& payload)
{
    DataStream message;
    // The type may have at most 12 characters. A shorter one keeps the zeros behind it as padding:
    // "ping" is followed by eight.
    std::array<unsigned char, TYPE_SIZE> name{};
    std::copy(type.begin(), type.end(), name.begin());
    message.write({reinterpret_cast<const unsigned char*>(MESSAGE_START.data()), MESSAGE_START.size()});
    message.write(name);
    message << static_cast<uint32_t>(payload.size());
    const uint256 checksum = DoubleSha256({payload.data(), payload.size()});
    message.write({checksum.data(), 4});
    message.write({payload.data(), payload.size()});
    // At once: the system holds a second small packet back until the first is acknowledged.
    m_connection.Send(AsText({message.data(), message.size()}));
}

std::string RawPeer::TakeBytes(size_t count)
{
    // A chunk may end inside a message or hold several. With 30 bytes received and 24 wanted, 6
    // stay for the next call.
    while (m_received.size() < count) {
        const std::string part = m_connection.Receive();
        if (part.empty()) throw std::runtime_error{"the node closed the connection"};
        m_received += part;
    }
    std::string taken = m_received.substr(0, count);
    m_received.erase(0, count);
    return taken;
}

RawPeer::Message RawPeer::Receive()
{
    const std::string header = TakeBytes(HEADER_SIZE);
    if (!header.starts_with(MESSAGE_START)) throw std::runtime_error{"a message has a foreign start"};
    uint32_t size;
    // The size stands at offset 4 + 12 = 16, in little-endian order.
    std::memcpy(&size, &header[MESSAGE_START.size() + TYPE_SIZE], sizeof(size));
    const std::string payload = TakeBytes(size);
    // c_str() ends the type at its first padding zero, so that it compares equal to plain names.
    return {header.substr(MESSAGE_START.size(), TYPE_SIZE).c_str(),
            DataStream{{reinterpret_cast<const unsigned char*>(payload.data()), payload.size()}}};
}

RawPeer::Message RawPeer::ReceiveType(std::string_view type)
{
    while (true) {
        Message message = Receive();
        if (message.type == type) return message;
        if (message.type == "ping") Send("pong", message.payload);
    }
}

void RawPeer::Sync()
{
    // A new number for every ping, starting at 1, so neither the initial 0 nor the pong to an
    // earlier ping ends the loop.
    const uint64_t nonce = ++m_pings;
    SendFields("ping", nonce);
    uint64_t answered = 0;
    while (answered != nonce) ReceiveType("pong").payload >> answered;
}

void RawPeer::WaitForEnd()
{
    while (!m_connection.Receive().empty()) {
    }
}
