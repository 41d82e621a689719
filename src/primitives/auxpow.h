#pragma once

#include "primitives/pure_header.h"
#include "primitives/transaction.h"
#include "serialize/serialize.h"
#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// When it stands in a parent coinbase, the committed root follows right behind it.
inline constexpr std::array<unsigned char, 4> MERGED_MINING_HEADER{0xFA, 0xBE, 0x6D, 0x6D};

// Proves a header's work by a block of another chain, whose coinbase commits to the header.
class CAuxPow
{
public:
    TransactionRef parentCoinbase;
    // From the coinbase up to the parent block's merkle root.
    std::vector<uint256> merkleBranch;
    // From our block's hash up to the root in the coinbase.
    std::vector<uint256> chainMerkleBranch;
    int32_t chainIndex = 0;
    CPureHeader parentBlock;

    // Whether the proof commits to this block of this chain. Says in the log why not. The parent's work is
    // not looked at.
    bool check(const uint256& block_hash, int32_t chain_id, bool strict_chain_id) const;

    // The zero hash for index -1.
    static uint256 ComputeMerkleBranchRoot(uint256 hash, const std::vector<uint256>& branch, int32_t index);
    // The leaf that a chain must use in a tree of this height, which is at most 30.
    static int32_t GetExpectedIndex(uint32_t nonce, int32_t chain_id, unsigned height);

    static void VisitFields(auto& self, auto& fields)
    {
        // Two fields of the parent chain's format that say nothing here.
        uint256 parent_hash;
        int32_t coinbase_index = 0;
        fields(WithParams(WITH_WITNESS, self.parentCoinbase), parent_hash, self.merkleBranch, coinbase_index,
               self.chainMerkleBranch, self.chainIndex, self.parentBlock);
    }
};

// The heap memory it occupies, its own object included.
size_t AuxPowMemoryUsage(const CAuxPow& proof);
