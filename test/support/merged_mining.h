#pragma once

#include "primitives/block.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

// The smallest proof of work by another chain's block, which still has to be worked on.
inline std::unique_ptr<CAuxPow> MakeProof(const uint256& block_hash)
{
    // The root of an empty branch, a tree of one leaf, and nonce 0.
    std::array<unsigned char, uint256::WIDTH + 8> commitment{};
    std::reverse_copy(block_hash.begin(), block_hash.end(), commitment.begin());
    commitment[uint256::WIDTH] = 1;
    CMutableTransaction coinbase;
    coinbase.vin.emplace_back(COutPoint{}, CScript{}.AppendPushData(commitment));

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
