/*
 * Derives keys in two HMAC-SHA-256 steps: the constructor condenses the input under the salt into
 * a 32-byte key, from which Expand32() computes one output per label.
 */
#include "crypto/hkdf.h"

#include "crypto/hmac.h"
#include "util/checks.h"

namespace {

const unsigned char* Bytes(std::string_view text)
{
    return reinterpret_cast<const unsigned char*>(text.data());
}

} // namespace

HkdfSha256L32::HkdfSha256L32(const unsigned char* ikm, size_t ikmlen, std::string_view salt)
{
    HmacSha256(Bytes(salt), salt.size()).Write(ikm, ikmlen).Finalize(m_pseudorandom_key);
}

void HkdfSha256L32::Expand32(std::string_view info, unsigned char* out) const
{
    FATAL_CHECK(info.size() <= 128);
    // HKDF numbers its output blocks from 1; with a single block the number stays fixed and no
    // earlier block is fed in.
    const unsigned char first_block = 0x01;
    HmacSha256(m_pseudorandom_key, sizeof(m_pseudorandom_key))
        .Write(Bytes(info), info.size())
        .Write(&first_block, 1)
        .Finalize(out);
}
