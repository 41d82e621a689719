#pragma once

#include "util/uint256.h"

#include <cstdint>
#include <vector>

class CBlock;

// The zero hash for no hashes. `mutated` tells whether two equal neighbours were found: another list would
// then give the same root.
uint256 MerkleRootOfHashes(std::vector<uint256> hashes, bool* mutated = nullptr);

uint256 ComputeBlockMerkleRoot(const CBlock& block, bool* mutated = nullptr);
// The coinbase counts as zero. The block has at least one transaction.
uint256 ComputeBlockWitnessMerkleRoot(const CBlock& block, bool* mutated = nullptr);

// The siblings on the way from a leaf to the root; empty for a position outside the leaves.
void ComputeMerklePathCore(const std::vector<uint256>& leaves, uint32_t position, std::vector<uint256>& path);
std::vector<uint256> ComputeTxMerklePath(const CBlock& block, uint32_t position);
