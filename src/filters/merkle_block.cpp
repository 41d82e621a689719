/*
 * Proves that chosen transactions belong to a block by keeping only those parts of its merkle tree
 * that a verifier can't compute. Building walks the tree from the root, left before right, and
 * writes one bit for each visited node, and a hash where the walk stops. Extraction repeats the
 * same walk from the transaction count alone, taking bits and hashes in that order, so both walks
 * must change together. A block's proof is made by marking its transactions by id set or bloom
 * filter and building the tree from the marks.
 */
#include "filters/merkle_block.h"

#include "serialize/hash.h"
#include "util/checks.h"

#include <algorithm>

namespace {

// 60 bytes is the least that a transaction takes.
constexpr uint32_t MAX_TRANSACTIONS_IN_BLOCK = MAX_BLOCK_WEIGHT / (WITNESS_SCALE_FACTOR * 60);

} // namespace

std::vector<unsigned char> PackBits(const std::vector<bool>& bits)
{
    // Rounded up: 10 bits take 2 bytes, whose last 6 bits stay 0.
    std::vector<unsigned char> bytes((bits.size() + 7) / 8);
    for (size_t position = 0; position < bits.size(); ++position)
        bytes[position / 8] |= bits[position] << (position % 8);
    return bytes;
}

std::vector<bool> UnpackBits(const std::vector<unsigned char>& bytes)
{
    // Always a multiple of 8, so 10 packed bits come back as 16. ExtractMatches allows for that
    // padding.
    std::vector<bool> bits(bytes.size() * 8);
    for (size_t position = 0; position < bits.size(); ++position)
        bits[position] = bytes[position / 8] >> (position % 8) & 1;
    return bits;
}

// The cursors that the whole recursion shares: each node takes the next bit and perhaps the next
// hash.
struct PartialMerkleTree::Extraction {
    std::vector<uint256>& txids;
    std::vector<uint32_t>& positions;
    size_t bits_used{0};
    size_t hashes_used{0};
};

// The count must be set before RootHeight is called. Both lists need the same length, and an empty
// one fails the check in ComputeNodeHash.
PartialMerkleTree::PartialMerkleTree(const std::vector<uint256>& txids, const std::vector<bool>& matches)
    : m_transaction_count{static_cast<uint32_t>(txids.size())}, m_bad{false}
{
    BuildNode(RootHeight(), 0, txids, matches);
}

uint32_t PartialMerkleTree::WidthAt(int height) const
{
    // Rounds up: 7 transactions give widths of 7, 4, 2 and 1, so the root is at height 3.
    return (m_transaction_count + (1U << height) - 1) >> height;
}

int PartialMerkleTree::RootHeight() const
{
    int height = 0;
    while (WidthAt(height) > 1) ++height;
    return height;
}

uint256 PartialMerkleTree::ComputeNodeHash(int height, uint32_t position,
                                           const std::vector<uint256>& vTxid) const
{
    FATAL_CHECK(vTxid.size() != 0);
    if (height == 0) return vTxid[position];
    const uint256 left = ComputeNodeHash(height - 1, position * 2, vTxid);
    // A node without a right neighbour is hashed with itself, as in the block's own merkle tree.
    const bool has_right = position * 2 + 1 < WidthAt(height - 1);
    return HashMerkleNode(left, has_right ? ComputeNodeHash(height - 1, position * 2 + 1, vTxid) : left);
}

void PartialMerkleTree::BuildNode(int height, uint32_t position, const std::vector<uint256>& txids,
                                  const std::vector<bool>& matches)
{
    const size_t first = size_t{position} << height;
    // The last node of a level may cover fewer leaves: of 7 transactions, node 3 at height 1
    // covers only number 6.
    const size_t last = std::min<size_t>(size_t{position + 1} << height, m_transaction_count);
    const bool leads_to_match = first < last && std::find(matches.begin() + first, matches.begin() + last,
                                                          true) != matches.begin() + last;
    // Written before the children's bits, since the reader must know first whether to descend.
    m_bits.push_back(leads_to_match);
    if (height == 0 || !leads_to_match) {
        m_hashes.push_back(ComputeNodeHash(height, position, txids));
        return;
    }
    BuildNode(height - 1, position * 2, txids, matches);
    if (position * 2 + 1 < WidthAt(height - 1)) BuildNode(height - 1, position * 2 + 1, txids, matches);
}

uint256 PartialMerkleTree::ExtractNode(int height, uint32_t position, Extraction& extraction)
{
    if (extraction.bits_used >= m_bits.size()) {
        // The walk goes on with zero hashes, but ExtractMatches then discards the root.
        m_bad = true;
        return {};
    }
    const bool leads_to_match = m_bits[extraction.bits_used++];
    if (height == 0 || !leads_to_match) {
        if (extraction.hashes_used >= m_hashes.size()) {
            m_bad = true;
            return {};
        }
        const uint256& hash = m_hashes[extraction.hashes_used++];
        // Above the leaves a set bit leads further down, so this is a leaf and position is the
        // transaction's index in the block.
        if (leads_to_match) {
            extraction.txids.push_back(hash);
            extraction.positions.push_back(position);
        }
        return hash;
    }
    // A statement of its own, as the left side must take its bits and hashes before the right one.
    const uint256 left = ExtractNode(height - 1, position * 2, extraction);
    if (position * 2 + 1 >= WidthAt(height - 1)) return HashMerkleNode(left, left);
    const uint256 right = ExtractNode(height - 1, position * 2 + 1, extraction);
    if (left == right) {
        // Repeated transactions would give the same root as the real ones.
        m_bad = true;
    }
    return HashMerkleNode(left, right);
}

uint256 PartialMerkleTree::ExtractMatches(std::vector<uint256>& txids, std::vector<uint32_t>& positions)
{
    txids.clear();
    // Bounds the count before WidthAt calculates with it, as a huge one would overflow there. Each
    // hash stands for at least one transaction and has a bit of its own.
    if (m_transaction_count == 0 || m_transaction_count > MAX_TRANSACTIONS_IN_BLOCK ||
        m_hashes.size() > m_transaction_count || m_bits.size() < m_hashes.size())
        return {};
    Extraction extraction{txids, positions};
    const uint256 root = ExtractNode(RootHeight(), 0, extraction);
    // Bits are compared in whole bytes because of the padding: 10 used and 16 stored both make 2.
    // Hashes must be used up exactly.
    const bool all_used = (extraction.bits_used + 7) / 8 == (m_bits.size() + 7) / 8 &&
                          extraction.hashes_used == m_hashes.size();
    // Nothing here clears m_bad, so a tree that failed once keeps failing.
    return m_bad || !all_used ? uint256{} : root;
}

MerkleBlock::MerkleBlock(const CBlock& block, BloomFilter* filter, const std::set<uint256>* txids)
    : header{block.GetBlockHeader()}
{
    std::vector<uint256> ids;
    std::vector<bool> matches;
    ids.reserve(block.vtx.size());
    matches.reserve(block.vtx.size());
    // Goes in block order, so that a transaction spending an output matched earlier in the block
    // is found through the outpoint just inserted.
    for (const TransactionRef& transaction : block.vtx) {
        const uint256& txid = transaction->GetHash();
        // A transaction found in the set is not shown to the filter, which thus gains no outpoints
        // from it.
        bool matched = txids && txids->contains(txid);
        if (!matched && filter && filter->IsRelevantAndUpdate(*transaction)) {
            matched = true;
            // The size of ids is this transaction's position, as its id is added only below.
            matched_transactions.emplace_back(static_cast<uint32_t>(ids.size()), txid);
        }
        ids.push_back(txid);
        matches.push_back(matched);
    }
    tree = PartialMerkleTree{ids, matches};
}
