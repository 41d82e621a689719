#pragma once

#include <cstddef>
#include <string_view>

// HKDF over HMAC-SHA-256 whose every output is one block of 32 bytes.
class HkdfSha256L32
{
public:
    HkdfSha256L32(const unsigned char* ikm, size_t ikmlen, std::string_view salt);
    // Writes 32 bytes; `info` holds at most 128.
    void Expand32(std::string_view info, unsigned char* out) const;

private:
    unsigned char m_pseudorandom_key[32];
};
