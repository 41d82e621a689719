// Messages that are too large for one encrypted packet travel in several.
#pragma once

#include "net/connections/connection_types.h"
#include "serialize/streams.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The type of the messages that carry fragments.
inline constexpr std::string_view FRAGMENT_MESSAGE_TYPE{"quorvfrag"};
inline constexpr uint32_t FRAGMENT_CHUNK_SIZE = 8'000'000;
inline constexpr uint32_t MAX_FRAGMENT_COUNT = 5;

// Stands before the chunk in every fragment.
struct FragmentHeader {
    static constexpr size_t SIZE = 36;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.m_message_type, self.m_id, self.m_total_size, self.m_index, self.m_count, self.m_offset,
               self.m_chunk_size);
    }

    std::string MessageType() const;

    std::array<char, 12> m_message_type{}; // of the whole message, padded with zeros
    uint64_t m_id{0};                      // counts the messages that a connection has split
    uint32_t m_total_size{0};
    uint16_t m_index{0};
    uint16_t m_count{0};
    uint32_t m_offset{0};
    uint32_t m_chunk_size{0};
};

// How a payload is cut, in order.
std::vector<FragmentHeader> SplitIntoFragments(std::string_view message_type, size_t payload_size,
                                               uint64_t id);

// Puts one message at a time together again. It holds at most one message of the largest size.
class FragmentReassembly
{
public:
    enum class Outcome {
        BROKEN, // the peer must be disconnected; the reason is logged
        INCOMPLETE,
        COMPLETE,
    };

    explicit FragmentReassembly(NodeId node_id) : m_node_id{node_id} {}

    // Takes the payload of a fragment message.
    Outcome AddFragment(std::span<const unsigned char> payload);
    bool IsInProgress() const { return m_in_progress; }
    // Once complete: the contents that one large packet would have had.
    DataStream::Storage TakeContents();
    size_t MemoryUsage() const { return m_contents.capacity(); }

private:
    bool CheckFragment(const FragmentHeader& fragment) const;
    void Start(const FragmentHeader& fragment);
    bool Continues(const FragmentHeader& fragment) const;
    void Append(std::span<const unsigned char> chunk);

    const NodeId m_node_id;
    bool m_in_progress{false};
    FragmentHeader m_first;
    uint16_t m_fragments_received{0};
    uint32_t m_bytes_received{0};
    DataStream::Storage m_contents; // begins with the message type
};
