#pragma once

#include "primitives/block.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

// Gives the header the smallest proof of work by another chain's block. That block's header comes back, to be
// worked on.
inline CPureHeader& AttachProof(CBlockHeader& header)
{
    header.nVersion |= CPureHeader::VERSION_AUXPOW;

    // The root of an empty branch, a tree of one leaf, and nonce 0.
    const uint256 hash = header.GetHash();
    std::array<unsigned char, uint256::WIDTH + 8> commitment{};
    std::reverse_copy(hash.begin(), hash.end(), commitment.begin());
    commitment[uint256::WIDTH] = 1;
    CMutableTransaction coinbase;
    coinbase.vin.emplace_back(COutPoint{}, CScript{}.AppendPushData(commitment));

    auto proof = std::make_unique<CAuxPow>();
    proof->parentCoinbase = MakeTransactionRef(std::move(coinbase));
    proof->parentBlock.nVersion = 1;
    proof->parentBlock.hashMerkleRoot = proof->parentCoinbase->GetHash();
    header.AttachAuxPow(std::move(proof));
    return header.auxpow->parentBlock;
}
