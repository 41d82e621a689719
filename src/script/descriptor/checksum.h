// The eight characters after the "#" of a descriptor (BIP380).
#pragma once

#include <string>
#include <string_view>

// Empty for a text with characters that no descriptor has.
std::string CalcDescriptorChecksum(std::string_view text);

// The text with "#" and its checksum.
std::string AppendDescriptorChecksum(std::string_view text);

// Cuts the text to the part before the "#" when its checksum is right. One that is missing is an error only
// where it is required.
bool VerifyDescriptorChecksum(std::string_view& text, bool require_checksum, std::string& error,
                              std::string* checksum = nullptr);

// The checksum of a text with or without one; empty when it has a wrong one.
std::string DescriptorChecksumOf(std::string_view text);
