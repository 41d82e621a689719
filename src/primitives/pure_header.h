#pragma once

#include "util/uint256.h"

#include <cstdint>

// The 80 bytes that a block's hash covers.
//
// Bits 0 to 7 of the version are the base version, bit 8 says that an auxiliary proof of work follows, bits
// 16 to 31 are the chain id.
class CPureHeader
{
public:
    static constexpr int32_t VERSION_AUXPOW = 0x100;

    int32_t nVersion = 0;
    uint256 hashPrevBlock;
    uint256 hashMerkleRoot;
    uint32_t nTime = 0;
    uint32_t nBits = 0;
    uint32_t nNonce = 0;

    // Null is what has never been filled.
    bool IsNull() const { return nBits == 0; }
    uint256 GetHash() const;
    int64_t GetBlockTime() const { return nTime; }
    bool IsAuxpow() const { return (nVersion & VERSION_AUXPOW) != 0; }
    // Rounds towards zero, also for negative versions.
    int32_t GetAuxpowChainId() const { return nVersion / 0x10000; }
    // Replaces the whole version, so set the proof's bit afterwards. Takes base versions from 1 to 255.
    void SetBaseVersion(int32_t nBaseVersion, int32_t chain_id);

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.nVersion, self.hashPrevBlock, self.hashMerkleRoot, self.nTime, self.nBits, self.nNonce);
    }
};
