/*
 * Captures three messages of one peer and compares the two files, byte by byte, with records put
 * together by hand.
 */
#include "net/connections/message_capture.h"

#include "net/name_lookup.h"
#include "system/files.h"
#include "test/support/temporary_directory.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

using namespace std::chrono_literals;

TEST(MessageCapture, EachPeerHasFilesForBothDirections)
{
    const TemporaryDirectory directory;
    const CAddress peer{LookupNumericService("1.2.3.4:5"), NODE_NONE};
    const MessageCaptureFunction capture = CaptureMessagesTo(directory.Path() / "captured");
    // One second is 1,000,000 microseconds, or 0x0f4240; in eight little-endian bytes that is 40
    // 42 0f and five zeros.
    SetMockTime(1s);
    const std::array<unsigned char, 2> payload{'a', 'b'};
    capture(peer, "ping", payload, /*incoming=*/true);
    capture(peer, "pong", payload, /*incoming=*/false);
    capture(peer, "pong", {}, /*incoming=*/false);
    SetMockTime(0s);

    // Microseconds, the type in twelve bytes, the length, the payload.
    const std::string time{"\x40\x42\x0f\0\0\0\0\0", 8};
    // Four letters and eight zeros fill the twelve bytes of the type.
    const std::string padding(8, '\0');
    // The length is given because the literal contains zero bytes, at the first of which the
    // string would otherwise end.
    const std::string two{"\2\0\0\0ab", 6};
    const std::string none{"\0\0\0\0", 4};
    const auto folder = directory.Path() / "captured" / "1.2.3.4_5";
    EXPECT_EQ(ReadWholeFile(folder / "msgs_recv.dat").second, time + "ping" + padding + two);
    EXPECT_EQ(ReadWholeFile(folder / "msgs_sent.dat").second,
              time + "pong" + padding + two + time + "pong" + padding + none);
}
