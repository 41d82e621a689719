// Proofs that transactions belong to a block (BIP37).
#pragma once

#include "filters/bloom_filter.h"
#include "primitives/block.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <set>
#include <utility>
#include <vector>

// Bit i is bit i mod 8 of byte i / 8.
std::vector<unsigned char> PackBits(const std::vector<bool>& bits);
std::vector<bool> UnpackBits(const std::vector<unsigned char>& bytes);

// The part of a block's merkle tree that leads to its matched transactions.
class PartialMerkleTree
{
public:
    // A tree without transactions, which proves nothing.
    PartialMerkleTree() = default;
    PartialMerkleTree(const std::vector<uint256>& txids, const std::vector<bool>& matches);

    // Returns the merkle root, or the zero hash for a malformed tree, whatever the lists then hold. Only a
    // root equal to the header's proves the matches.
    uint256 ExtractMatches(std::vector<uint256>& txids, std::vector<uint32_t>& positions);

    uint32_t GetTransactionCount() const { return m_transaction_count; }

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        sink << m_transaction_count << m_hashes << PackBits(m_bits);
    }
    template <typename Source>
    void Unserialize(Source& source)
    {
        std::vector<unsigned char> flag_bytes;
        source >> m_transaction_count >> m_hashes >> flag_bytes;
        m_bits = UnpackBits(flag_bytes);
        m_bad = false;
    }

private:
    struct Extraction;

    uint32_t WidthAt(int height) const;
    int RootHeight() const;
    uint256 ComputeNodeHash(int height, uint32_t position, const std::vector<uint256>& txids) const;
    void BuildNode(int height, uint32_t position, const std::vector<uint256>& txids,
                   const std::vector<bool>& matches);
    uint256 ExtractNode(int height, uint32_t position, Extraction& extraction);

    uint32_t m_transaction_count{0};
    std::vector<bool> m_bits;
    std::vector<uint256> m_hashes;
    bool m_bad{true};
};

// A block's header with the proof for some of its transactions.
class MerkleBlock
{
public:
    MerkleBlock() = default;
    // Matches the transactions that are in the set or that the filter finds relevant; either may be absent.
    MerkleBlock(const CBlock& block, BloomFilter* filter, const std::set<uint256>* txids);

    CBlockHeader header;
    PartialMerkleTree tree;
    // Position and id of what the filter matched; not sent.
    std::vector<std::pair<uint32_t, uint256>> matched_transactions;

    static void VisitFields(auto& self, auto& fields) { fields(self.header, self.tree); }
};
