/*
 * Cuts a large payload into numbered chunks and joins the chunks of a peer again. On receipt, each
 * header is first checked on its own, then against the message in progress; only after both does
 * its chunk reach the buffer. Fragments must arrive in order and without gaps, and one message
 * must be finished and taken out before the next begins.
 */
#include "net/connections/message_fragments.h"

#include "logging/logger.h"
#include "net/connections/encrypted_transport.h"
#include "net/connections/transport.h"
#include "serialize/serialize.h"

#include <algorithm>
#include <utility>

std::string FragmentHeader::MessageType() const
{
    // A type that fills all 12 characters has no zero; the search then returns the end, and the
    // whole array is used.
    return {m_message_type.begin(), std::ranges::find(m_message_type, '\0')};
}

// An empty payload gives no fragments. The receiving side accepts at most 5 chunks of 8,000,000
// bytes, so a payload above 40,000,000 would be cut here but refused there.
std::vector<FragmentHeader> SplitIntoFragments(std::string_view message_type, size_t payload_size,
                                               uint64_t id)
{
    FragmentHeader fragment;
    std::copy_n(message_type.begin(), std::min(message_type.size(), fragment.m_message_type.size()),
                fragment.m_message_type.begin());
    fragment.m_id = id;
    fragment.m_total_size = payload_size;
    // Rounds up: 20,000,000 bytes make 27,999,999 / 8,000,000 = 3 fragments.
    fragment.m_count = (payload_size + FRAGMENT_CHUNK_SIZE - 1) / FRAGMENT_CHUNK_SIZE;

    std::vector<FragmentHeader> fragments;
    for (; fragment.m_index < fragment.m_count; ++fragment.m_index) {
        // For those 20,000,000 bytes the offsets are 0, 8,000,000 and 16,000,000, and the chunks
        // 8,000,000, 8,000,000 and 4,000,000.
        fragment.m_offset = fragment.m_index * FRAGMENT_CHUNK_SIZE;
        fragment.m_chunk_size = std::min(fragment.m_total_size - fragment.m_offset, FRAGMENT_CHUNK_SIZE);
        fragments.push_back(fragment);
    }
    return fragments;
}

FragmentReassembly::Outcome FragmentReassembly::AddFragment(std::span<const unsigned char> payload)
{
    FragmentHeader fragment;
    if (payload.size() >= FragmentHeader::SIZE) SpanReader{payload} >> fragment;
    // The size is tested first because the unsigned subtraction would wrap for a payload shorter
    // than the header. The chunk must fill the rest exactly, with no bytes missing or left over.
    if (payload.size() < FragmentHeader::SIZE ||
        fragment.m_chunk_size != payload.size() - FragmentHeader::SIZE) {
        LOG_DEBUG(LogCategory::NET, "QUORVANE_V2_FRAGMENT_ERROR: malformed fragment peer=%d\n", m_node_id);
        return Outcome::BROKEN;
    }
    // Comes before any state changes, so a header with impossible values cannot start a message.
    if (!CheckFragment(fragment)) return Outcome::BROKEN;

    // No honest node splits a message into one piece: a peer that does must not fill the log.
    const LogCategory category = fragment.m_count == 1 ? LogCategory::NET : LogCategory::ALL;
    const LogLevel level = fragment.m_count == 1 ? LogLevel::Debug : LogLevel::Info;
    if (!m_in_progress) {
        // A message can only start at its beginning; a late or stray piece of another one ends
        // here.
        if (fragment.m_index != 0) {
            LOG_DEBUG(
                LogCategory::NET,
                "QUORVANE_V2_FRAGMENT_ERROR: first fragment not index zero index=%u offset=%u peer=%d\n",
                fragment.m_index, fragment.m_offset, m_node_id);
            return Outcome::BROKEN;
        }
        Start(fragment);
        LOG_AT_LEVEL(category, level,
                     "QUORVANE_V2_FRAGMENT: starting reassembly type=%s total=%u fragments=%u peer=%d\n",
                     fragment.MessageType(), fragment.m_total_size, fragment.m_count, m_node_id);
    }
    // The first fragment passes through here too: Start has just set both counters to 0, and
    // CheckFragment has tied offset 0 to index 0.
    if (!Continues(fragment)) {
        LOG_DEBUG(
            LogCategory::NET,
            "QUORVANE_V2_FRAGMENT_ERROR: unexpected fragment id=%u index=%u expected_index=%u offset=%u "
            "expected_offset=%u peer=%d\n",
            static_cast<uint32_t>(fragment.m_id), fragment.m_index, m_fragments_received, fragment.m_offset,
            m_bytes_received, m_node_id);
        return Outcome::BROKEN;
    }

    Append(payload.subspan(FragmentHeader::SIZE));
    if (m_bytes_received < fragment.m_total_size) return Outcome::INCOMPLETE;
    // Catches a count that does not fit the total: with total 8,000,000 and count 2, the first
    // chunk already completes the bytes, but only 1 of 2 fragments has come.
    if (m_bytes_received != fragment.m_total_size || m_fragments_received != fragment.m_count) {
        LOG_DEBUG(
            LogCategory::NET,
            "QUORVANE_V2_FRAGMENT_ERROR: final size mismatch got=%u total=%u index=%u count=%u peer=%d\n",
            m_bytes_received, fragment.m_total_size, m_fragments_received, fragment.m_count, m_node_id);
        return Outcome::BROKEN;
    }
    LOG_AT_LEVEL(category, level,
                 "QUORVANE_V2_FRAGMENT: reassembled message type=%s total=%u fragments=%u peer=%d\n",
                 fragment.MessageType(), m_bytes_received, fragment.m_count, m_node_id);
    // The message still counts as in progress until TakeContents is called; before that, the first
    // fragment of another one would be refused as unexpected.
    return Outcome::COMPLETE;
}

// Tests a header without regard to earlier fragments. The first failing test is logged, and later
// ones build on those before: the offset is compared only once the index is known to be below a
// count of at most 5.
bool FragmentReassembly::CheckFragment(const FragmentHeader& fragment) const
{
    const std::string type{fragment.MessageType()};
    // A large index can wrap round in 32 bits here, but those that pass the index test give at
    // most 4 * 8,000,000 = 32,000,000.
    const uint32_t expected_offset = fragment.m_index * FRAGMENT_CHUNK_SIZE;
    // A fragment may not contain fragments, so reassembly never nests.
    if (type.empty() || type == FRAGMENT_MESSAGE_TYPE) {
        LOG_DEBUG(LogCategory::NET, "QUORVANE_V2_FRAGMENT_ERROR: invalid original type type=%s peer=%d\n",
                  type, m_node_id);
    } else if (fragment.m_total_size == 0 || fragment.m_total_size > MAX_PROTOCOL_MESSAGE_LENGTH) {
        LOG_DEBUG(LogCategory::NET, "QUORVANE_V2_FRAGMENT_ERROR: bad total_size=%u max=%u peer=%d\n",
                  fragment.m_total_size, MAX_PROTOCOL_MESSAGE_LENGTH, m_node_id);
    } else if (fragment.m_count == 0 || fragment.m_count > MAX_FRAGMENT_COUNT) {
        LOG_DEBUG(LogCategory::NET, "QUORVANE_V2_FRAGMENT_ERROR: bad fragment_count=%u max=%u peer=%d\n",
                  fragment.m_count, MAX_FRAGMENT_COUNT, m_node_id);
    } else if (fragment.m_chunk_size == 0 || fragment.m_chunk_size > FRAGMENT_CHUNK_SIZE) {
        LOG_DEBUG(LogCategory::NET, "QUORVANE_V2_FRAGMENT_ERROR: bad fragment_size=%u max=%u peer=%d\n",
                  fragment.m_chunk_size, FRAGMENT_CHUNK_SIZE, m_node_id);
    } else if (fragment.m_index >= fragment.m_count) {
        LOG_DEBUG(LogCategory::NET,
                  "QUORVANE_V2_FRAGMENT_ERROR: index out of range index=%u count=%u peer=%d\n",
                  fragment.m_index, fragment.m_count, m_node_id);
    } else if (fragment.m_offset != expected_offset) {
        LOG_DEBUG(LogCategory::NET,
                  "QUORVANE_V2_FRAGMENT_ERROR: bad offset got=%u expected=%u index=%u peer=%d\n",
                  fragment.m_offset, expected_offset, fragment.m_index, m_node_id);
    } else if (uint64_t{fragment.m_offset} + fragment.m_chunk_size > fragment.m_total_size) {
        LOG_DEBUG(LogCategory::NET,
                  "QUORVANE_V2_FRAGMENT_ERROR: fragment exceeds total offset=%u size=%u total=%u peer=%d\n",
                  fragment.m_offset, fragment.m_chunk_size, fragment.m_total_size, m_node_id);
    } else if (fragment.m_index + 1 != fragment.m_count && fragment.m_chunk_size != FRAGMENT_CHUNK_SIZE) {
        // If an earlier chunk could be short, the next offset, a multiple of the chunk size, would
        // not equal the bytes received, and Continues would refuse it.
        LOG_DEBUG(LogCategory::NET,
                  "QUORVANE_V2_FRAGMENT_ERROR: non-last fragment wrong size index=%u size=%u expected=%u "
                  "peer=%d\n",
                  fragment.m_index, fragment.m_chunk_size, FRAGMENT_CHUNK_SIZE, m_node_id);
    } else {
        return true;
    }
    return false;
}

void FragmentReassembly::Start(const FragmentHeader& fragment)
{
    m_in_progress = true;
    // Kept as the reference: later fragments must repeat its id, type, total and count.
    m_first = fragment;
    m_fragments_received = 0;
    m_bytes_received = 0;
    // The encoded type goes in front, so the chunks can simply be appended. It is not counted in
    // m_bytes_received, which is compared with the payload size alone.
    const auto start = EncodeLongContents(fragment.MessageType());
    m_contents.assign(start.begin(), start.end());
}

// After two full chunks only index 2 at offset 16,000,000 is accepted; a repeated index 1 or a
// skipped one fails. The chunk size is not compared, as the last one may differ.
bool FragmentReassembly::Continues(const FragmentHeader& fragment) const
{
    return fragment.m_id == m_first.m_id && fragment.m_message_type == m_first.m_message_type &&
           fragment.m_total_size == m_first.m_total_size && fragment.m_count == m_first.m_count &&
           fragment.m_index == m_fragments_received && fragment.m_offset == m_bytes_received;
}

void FragmentReassembly::Append(std::span<const unsigned char> chunk)
{
    // The last argument is the size of the finished contents: the type in front plus the whole
    // payload.
    AppendReceivedBytes(m_contents, chunk, LONG_TYPE_SIZE + m_first.m_total_size);
    m_bytes_received += chunk.size();
    ++m_fragments_received;
}

DataStream::Storage FragmentReassembly::TakeContents()
{
    m_in_progress = false;
    // Hands the buffer over and leaves an empty one. The counters and m_first keep their old
    // values until Start sets them anew.
    return std::exchange(m_contents, {});
}
