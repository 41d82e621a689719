#pragma once

#include "crypto/sha256.h"
#include "primitives/pure_header.h"
#include "util/arith_uint256.h"

#include <cstddef>
#include <cstdint>

// Hashes one header under many nonces. The nonce lies in the second block of the hashed bytes, so the first
// one is hashed once.
class NonceHasher
{
public:
    explicit NonceHasher(const CPureHeader& header);

    // The block's hash as the number that is compared with the target.
    arith_uint256 HashWith(uint32_t nonce);

private:
    static constexpr size_t FIRST_BLOCK{64};
    static constexpr size_t NONCE_POSITION{12};

    Sha256Hasher m_first_block;
    unsigned char m_rest[16];
};
