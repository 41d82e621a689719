#pragma once

#include "crypto/sha256.h"
#include "serialize/serialize.h"
#include "util/uint256.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

uint256 SingleSha256(std::span<const unsigned char> bytes);
// SHA-256 of the SHA-256 of the bytes.
uint256 DoubleSha256(std::span<const unsigned char> bytes);
// RIPEMD-160 of the SHA-256 of the bytes.
Blob160 Hash160(std::span<const unsigned char> bytes);
// Double SHA-256 of two hashes side by side: the node above them in a merkle tree.
uint256 HashMerkleNode(const uint256& left, const uint256& right);
// One more SHA-256 over a digest.
uint256 Sha256OfHash(const uint256& hash);

// A sink that only hashes. A copy goes on independently, so a common beginning is hashed once.
//
// A digest ends the message: write nothing more after asking for one.
class HashingWriter
{
public:
    void write(std::span<const unsigned char> bytes) { m_hasher.Write(bytes.data(), bytes.size()); }

    uint256 DoubleSha256();
    uint256 Sha256();
    // The first 8 bytes of the double digest as a little-endian number.
    uint64_t Cheap64();

private:
    Sha256Hasher m_hasher;
};

// A hasher that has already taken in SHA-256(tag) twice; its Sha256() is the tagged hash of what follows.
HashingWriter MakeTaggedHasher(std::string_view tag);

// Passes on what it reads from the source, and hashes it.
template <typename Source>
class HashingReader : private HashingWriter
{
public:
    explicit HashingReader(Source& source) : m_source{source} {}

    void read(std::span<unsigned char> bytes)
    {
        m_source.read(bytes);
        HashingWriter::write(bytes);
    }
    // Skipped bytes are hashed as well.
    void ignore(size_t count)
    {
        std::array<unsigned char, 1024> skipped;
        while (count > 0) {
            const size_t chunk = std::min(count, skipped.size());
            read(std::span{skipped}.first(chunk));
            count -= chunk;
        }
    }

    using HashingWriter::Cheap64;
    using HashingWriter::DoubleSha256;
    using HashingWriter::Sha256;

private:
    Source& m_source;
};

// Writes to the destination, and hashes the same bytes.
template <typename Destination>
class HashingTeeWriter : private HashingWriter
{
public:
    explicit HashingTeeWriter(Destination& destination) : m_destination{destination} {}

    void write(std::span<const unsigned char> bytes)
    {
        m_destination.write(bytes);
        HashingWriter::write(bytes);
    }

    using HashingWriter::Cheap64;
    using HashingWriter::DoubleSha256;
    using HashingWriter::Sha256;

private:
    Destination& m_destination;
};
