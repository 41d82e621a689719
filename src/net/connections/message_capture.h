// Writes the messages of peers to files, to be studied later (-capturemessages).
#pragma once

#include "net/peer_address.h"

#include <functional>
#include <span>
#include <string_view>

using MessageCaptureFunction = std::function<void(const CAddress& peer, std::string_view message_type,
                                                  std::span<const unsigned char> payload, bool incoming)>;

// Gets every message that is sent or processed while capture is on.
extern MessageCaptureFunction MessageCaptureHook;

// Appends the message to the peer's file in the data directory; a message that cannot be written is lost.
void WriteCapturedMessage(const CAddress& peer, std::string_view message_type,
                          std::span<const unsigned char> payload, bool incoming);
