/*
 * Builds a callback that appends each message to a file chosen by peer address and direction.
 * Every call opens, writes and closes its file, so no state is kept between messages but the
 * directory.
 */
#include "net/connections/message_capture.h"

#include "logging/logger.h"
#include "net/message_types.h"
#include "serialize/file_streams.h"
#include "system/files.h"
#include "util/clock.h"
#include "util/paths.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <exception>
#include <ios>
#include <string>
#include <utility>

// An empty std::function throws when it is called, so test it first.
MessageCaptureFunction g_capture_message;

namespace {

void WriteMessage(const std::filesystem::path& parent, const CAddress& peer, std::string_view message_type,
                  std::span<const unsigned char> payload, bool incoming)
{
    try {
        const std::chrono::microseconds now = MicrosecondsNow();
        std::string peer_name{peer.ToAddrPortString()};
        std::ranges::replace(peer_name, ':', '_');
        const auto directory = parent / peer_name;
        CreateDirectoriesIfMissing(directory);

        AutoFile file{OpenFileAtPath(directory / (incoming ? "msgs_recv.dat" : "msgs_sent.dat"), "ab")};
        if (file.IsNull()) throw std::ios_base::failure("cannot open the file");
        // A fixed width lets a reader split the records: shorter types are filled with zeros,
        // longer ones cut.
        std::array<char, CMessageHeader::MESSAGE_TYPE_SIZE> padded_type{};
        std::copy_n(message_type.begin(), std::min(message_type.size(), padded_type.size()),
                    padded_type.begin());
        file << int64_t{now.count()} << padded_type << static_cast<uint32_t>(payload.size());
        file.write(payload);
        // Buffered data may reach the disk only now, so a full disk can first show here.
        if (file.close() != 0) throw std::ios_base::failure("cannot write the file");
    } catch (const std::exception& e) {
        LOG_DEBUG(LogCategory::NET, "Message not captured: %s\n", e.what());
    }
}

} // namespace

MessageCaptureFunction CaptureMessagesTo(std::filesystem::path directory)
{
    // The callback owns the path and can outlive this call.
    return [directory = std::move(directory)](const CAddress& peer, std::string_view message_type,
                                              std::span<const unsigned char> payload, bool incoming) {
        WriteMessage(directory, peer, message_type, payload, incoming);
    };
}
