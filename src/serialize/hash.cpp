/*
 * Computes SHA-256 based digests, in one call for bytes at hand or through HashingWriter for data
 * that arrives in pieces. Both ways end in FinishSha256, which finalizes the hasher it is given.
 */
#include "serialize/hash.h"

#include "crypto/ripemd160.h"
#include "util/byte_order.h"

#include <array>

namespace {

uint256 FinishSha256(Sha256Hasher& hasher)
{
    uint256 digest;
    hasher.Finalize(digest.data());
    return digest;
}

} // namespace

uint256 SingleSha256(std::span<const unsigned char> bytes)
{
    Sha256Hasher hasher;
    hasher.Write(bytes.data(), bytes.size());
    return FinishSha256(hasher);
}

uint256 DoubleSha256(std::span<const unsigned char> bytes) { return SingleSha256(SingleSha256(bytes)); }

Blob160 Hash160(std::span<const unsigned char> bytes)
{
    const uint256 inner = SingleSha256(bytes);
    Blob160 digest;
    Ripemd160Hasher{}.Write(inner.data(), inner.size()).Finalize(digest.data());
    return digest;
}

// The array puts both hashes next to each other, so one pointer covers the 64 bytes to hash. Order
// matters: swapping left and right gives another node.
uint256 HashMerkleNode(const uint256& left, const uint256& right)
{
    const std::array<uint256, 2> children{left, right};
    uint256 node;
    DoubleSha256Blocks64(node.data(), children[0].data(), 1);
    return node;
}

// Turns a single digest into the double one: applied to SingleSha256(x), it gives DoubleSha256(x).
uint256 Sha256OfHash(const uint256& hash) { return SingleSha256(hash); }

// Finalizes the running hasher through Sha256(), so ask for only one of the digests; Cheap64()
// ends it too.
uint256 HashingWriter::DoubleSha256() { return SingleSha256(Sha256()); }

uint256 HashingWriter::Sha256() { return FinishSha256(m_hasher); }

uint64_t HashingWriter::Cheap64() { return ReadLittleEndian64(DoubleSha256().data()); }

HashingWriter MakeTaggedHasher(std::string_view tag)
{
    const uint256 digest = SingleSha256(AsBytes(tag.data(), tag.size()));
    HashingWriter hasher;
    // Two 32-byte digests fill exactly one 64-byte SHA-256 block, so copies of the returned hasher
    // need not process the tag again.
    hasher << digest << digest;
    return hasher;
}
