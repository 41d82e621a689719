// Writes the messages of peers to files, to be studied later (-capturemessages).
#pragma once

#include "net/peer_address.h"

#include <filesystem>
#include <functional>
#include <span>
#include <string_view>

using MessageCaptureFunction = std::function<void(const CAddress& peer, std::string_view message_type,
                                                  std::span<const unsigned char> payload, bool incoming)>;

// Gets every message that is sent or processed; set at start, or empty.
extern MessageCaptureFunction g_capture_message;

// Appends each message to a file of its peer in the directory; a message that cannot be written is lost.
MessageCaptureFunction CaptureMessagesTo(std::filesystem::path directory);
