#pragma once

#include "primitives/block.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

// What a parent coinbase says of a block that it proves alone.
inline CScript CommitmentTo(const uint256& block_hash)
{
    // The header, the root of an empty branch, a tree of one leaf, and nonce 0.
    std::array<unsigned char, MERGED_MINING_HEADER.size() + uint256::WIDTH + 8> commitment{};
    const auto root_at = std::ranges::copy(MERGED_MINING_HEADER, commitment.begin()).out;
    *std::reverse_copy(block_hash.begin(), block_hash.end(), root_at) = 1;
    return CScript{}.AppendPushData(commitment);
}

// The smallest proof of work by another chain's block, which still has to be worked on.
inline std::unique_ptr<CAuxPow> MakeProof(const uint256& block_hash)
{
    CMutableTransaction coinbase;
    coinbase.vin.emplace_back(COutPoint{}, CommitmentTo(block_hash));

    auto proof = std::make_unique<CAuxPow>();
    proof->parentCoinbase = MakeTransactionRef(std::move(coinbase));
    proof->parentBlock.nVersion = 1;
    proof->parentBlock.hashMerkleRoot = proof->parentCoinbase->GetHash();
    return proof;
}

// Gives the header such a proof. The other block's header comes back.
inline CPureHeader& AttachProof(CBlockHeader& header)
{
    header.nVersion |= CPureHeader::VERSION_AUXPOW;
    header.AttachAuxPow(MakeProof(header.GetHash()));
    return header.auxpow->parentBlock;
}
