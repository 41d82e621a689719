// Bytes as base-58 numbers, with a checksum where people type them.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

std::string Base58Encode(std::span<const unsigned char> bytes);
// Ignores blanks around the text. The bytes change only on success; more than the limit is a failure.
bool Base58Decode(std::string_view text, std::vector<unsigned char>& bytes, int max_length);

// With four bytes of the payload's double SHA-256 at the end.
std::string Base58CheckEncode(std::span<const unsigned char> payload);
bool Base58CheckDecode(std::string_view text, std::vector<unsigned char>& payload, int max_length);
