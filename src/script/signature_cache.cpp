/*
 * Spares repeated signature verification by remembering the successes. The checker turns digest,
 * key and signature into a salted entry, looks it up, and runs the real verification only on a
 * miss. Only entries are stored, so a hit means that the same three values passed before. Entries
 * are computed without the lock, which guards just the table.
 */
#include "script/signature_cache.h"

#include "logging/logger.h"
#include "system/random.h"

#include <algorithm>
#include <array>
#include <limits>
#include <mutex>

namespace {

// Salt and tag fill one block, so that an entry costs only the hashing of its own data.
Sha256Hasher MakeSaltedHasher(const uint256& salt, unsigned char tag)
{
    // The tag fills the first byte and the rest is zero: 32 bytes of salt and 32 of tag make the
    // 64-byte block. Different tags keep ECDSA and Schnorr entries apart.
    std::array<unsigned char, 32> padded_tag{tag};
    return Sha256Hasher{}.Write(salt.data(), salt.size()).Write(padded_tag.data(), padded_tag.size());
}

} // namespace

SignatureCache::SignatureCache(size_t max_bytes)
{
    uint256 salt;
    // The salt is drawn anew for each cache, so entries of one mean nothing to another.
    FillRandomBytes(salt);
    m_salted_ecdsa_hasher = MakeSaltedHasher(salt, 'E');
    m_salted_schnorr_hasher = MakeSaltedHasher(salt, 'S');

    // Setup takes a 32-bit count, so larger requests are capped before the cast. A limit of 32 MiB
    // asks for 1,048,576 entries of 32 bytes.
    const size_t requested =
        std::min<size_t>(max_bytes / uint256::size(), std::numeric_limits<uint32_t>::max());
    const size_t elements = m_valid.Setup(static_cast<uint32_t>(requested));
    LOG_INFO("Using %zu MiB out of %zu MiB requested for signature cache, able to store %zu elements\n",
             (elements * uint256::size()) >> 20, max_bytes >> 20, elements);
}

void SignatureCache::ComputeEcdsaEntry(uint256& entry, const uint256& digest,
                                       const std::vector<unsigned char>& signature,
                                       const CPubKey& public_key) const
{
    // Works on a copy of the salted state, leaving the member unchanged for other threads.
    Sha256Hasher{m_salted_ecdsa_hasher}
        .Write(digest.data(), digest.size())
        .Write(public_key.data(), public_key.size())
        .Write(signature.data(), signature.size())
        .Finalize(entry.data());
}

void SignatureCache::ComputeSchnorrEntry(uint256& entry, const uint256& digest,
                                         std::span<const unsigned char> signature,
                                         const XOnlyKey& public_key) const
{
    Sha256Hasher{m_salted_schnorr_hasher}
        .Write(digest.data(), digest.size())
        .Write(public_key.data(), public_key.size())
        .Write(signature.data(), signature.size())
        .Finalize(entry.data());
}

bool SignatureCache::Get(const uint256& entry, bool erase)
{
    // A shared lock suffices even with `erase`, so Lookup must bear concurrent callers that give
    // entries up.
    const std::shared_lock lock{m_mutex};
    return m_valid.Lookup(entry, erase);
}

void SignatureCache::Set(const uint256& entry)
{
    // Insertion moves table contents, so it excludes all lookups.
    const std::unique_lock lock{m_mutex};
    m_valid.Insert(entry);
}

bool CachingTransactionSignatureChecker::VerifyEcdsaSignature(const std::vector<unsigned char>& signature,
                                                              const CPubKey& public_key,
                                                              const uint256& digest) const
{
    uint256 entry;
    m_cache.ComputeEcdsaEntry(entry, digest, signature, public_key);
    if (m_cache.Get(entry, !m_store)) return true;
    // The qualified call reaches the base verification; an unqualified one would recurse. Failures
    // are not stored, so a bad signature is verified each time.
    if (!TransactionSignatureChecker::VerifyEcdsaSignature(signature, public_key, digest)) return false;
    if (m_store) m_cache.Set(entry);
    return true;
}

// Follows the ECDSA path with Schnorr entries. The signature comes without its hash-type byte,
// which the digest already covers.
bool CachingTransactionSignatureChecker::VerifySchnorrSignature(std::span<const unsigned char> signature,
                                                                const XOnlyKey& public_key,
                                                                const uint256& digest) const
{
    uint256 entry;
    m_cache.ComputeSchnorrEntry(entry, digest, signature, public_key);
    if (m_cache.Get(entry, !m_store)) return true;
    if (!TransactionSignatureChecker::VerifySchnorrSignature(signature, public_key, digest)) return false;
    if (m_store) m_cache.Set(entry);
    return true;
}
