/*
 * Joins two transports in memory, so that a test can pass bytes between them without a socket.
 * Flow looks at what the sender has, feeds it to the other side through Receive and marks it as
 * sent, until nothing is left. Finished messages gather in a Received, which the caller keeps from
 * call to call.
 */
#pragma once

#include "net/connections/transport.h"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <string>
#include <utility>
#include <vector>

// What one side has received.
struct Received {
    std::vector<CNetMessage> messages;
    size_t rejected{0};
    bool is_broken{false};
};

// Hands over bytes as a socket would, `step` at a time.
inline void Receive(Transport& transport, std::span<const unsigned char> bytes, Received& received,
                    size_t step = 65'536)
{
    while (!bytes.empty() && !received.is_broken) {
        std::span<const unsigned char> part{bytes.first(std::min(step, bytes.size()))};
        bytes = bytes.subspan(part.size());
        while (!part.empty()) {
            if (!transport.ReceiveBytes(part)) {
                received.is_broken = true;
                return;
            }
            // ReceiveBytes takes what it has used off the front of `part`. One part can hold the
            // end of a message and the start of another, so a finished message is taken out before
            // the rest is fed.
            if (!transport.HasCompleteMessage()) continue;
            bool reject = false;
            CNetMessage message{transport.GetReceivedMessage(std::chrono::microseconds{1}, reject)};
            if (reject) {
                ++received.rejected;
            } else {
                received.messages.push_back(std::move(message));
            }
        }
    }
}

// Moves everything that one side has to send; tells how much it was.
inline size_t Flow(Transport& from, Transport& to, Received& received, size_t step = 65'536)
{
    size_t moved = 0;
    while (true) {
        const Transport::Outgoing outgoing{from.PeekBytesToSend(false)};
        if (outgoing.bytes.empty()) return moved;
        Receive(to, outgoing.bytes, received, step);
        moved += outgoing.bytes.size();
        // The bytes are a view into the sender's own storage, so they are released only after the
        // other side has read them.
        from.MarkBytesSent(outgoing.bytes.size());
    }
}

inline CSerializedNetMsg Message(const std::string& type, size_t size, unsigned char fill = 0x5a)
{
    return {std::vector<unsigned char>(size, fill), type};
}
