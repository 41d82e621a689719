#pragma once

#include "crypto/sha256.h"
#include "crypto/sha512.h"

#include <cstddef>

// HMAC over SHA-256, with a result of 32 bytes.
class HmacSha256
{
public:
    static constexpr size_t OUTPUT_SIZE = Sha256Hasher::OUTPUT_SIZE;

    HmacSha256(const unsigned char* key, size_t keylen);
    HmacSha256& Write(const unsigned char* data, size_t len);
    void Finalize(unsigned char* out);

private:
    Sha256Hasher m_outer;
    Sha256Hasher m_inner;
};

// HMAC over SHA-512, with a result of 64 bytes.
class HmacSha512
{
public:
    static constexpr size_t OUTPUT_SIZE = Sha512Hasher::OUTPUT_SIZE;

    HmacSha512(const unsigned char* key, size_t keylen);
    HmacSha512& Write(const unsigned char* data, size_t len);
    void Finalize(unsigned char* out);

private:
    Sha512Hasher m_outer;
    Sha512Hasher m_inner;
};
