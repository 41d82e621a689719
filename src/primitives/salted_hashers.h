#pragma once

#include "crypto/siphash.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// Keyed hashes for unordered containers. Each container draws keys of its own, so that nobody outside can
// choose elements that collide.
struct HashKeys {
    HashKeys();
    constexpr HashKeys(uint64_t k0, uint64_t k1) : k0{k0}, k1{k1} {}

    uint64_t k0;
    uint64_t k1;
};

// For transaction ids, witness ids and block hashes.
class TxidSipHasher
{
public:
    size_t operator()(const uint256& id) const noexcept { return SipHash256(m_keys.k0, m_keys.k1, id); }

private:
    HashKeys m_keys;
};

class OutpointSipHasher
{
public:
    // A deterministic hasher has the same keys in every run.
    explicit OutpointSipHasher(bool deterministic = false);

    size_t operator()(const COutPoint& outpoint) const noexcept
    {
        return SipHash256Extra(m_keys.k0, m_keys.k1, outpoint.hash, outpoint.n);
    }

private:
    HashKeys m_keys;
};

class SipKeyedHasher
{
public:
    size_t operator()(std::span<const unsigned char> bytes) const noexcept
    {
        return SipHasher{m_keys.k0, m_keys.k1}.Write(bytes).Finalize();
    }

private:
    HashKeys m_keys;
};

class ByteVectorSipHasher
{
public:
    size_t operator()(const std::vector<unsigned char>& bytes) const noexcept
    {
        return SipHasher{m_keys.k0, m_keys.k1}.Write(bytes).Finalize();
    }

private:
    HashKeys m_keys;
};
