#include "primitives/nonce_hasher.h"

#include "serialize/streams.h"
#include "util/byte_order.h"

#include <algorithm>
#include <vector>

NonceHasher::NonceHasher(const CPureHeader& header)
{
    std::vector<unsigned char> bytes;
    ByteVectorWriter{bytes, 0} << header;
    m_first_block.Write(bytes.data(), FIRST_BLOCK);
    std::copy(bytes.begin() + FIRST_BLOCK, bytes.end(), m_rest);
}

arith_uint256 NonceHasher::HashWith(uint32_t nonce)
{
    WriteLittleEndian32(m_rest + NONCE_POSITION, nonce);
    uint256 hash;
    Sha256Hasher{m_first_block}.Write(m_rest, sizeof(m_rest)).Finalize(hash.data());
    Sha256Hasher{}.Write(hash.data(), hash.size()).Finalize(hash.data());
    return ToArith256(hash);
}
