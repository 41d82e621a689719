#pragma once

#include "primitives/auxpow.h"
#include "primitives/pure_header.h"
#include "primitives/transaction.h"
#include "serialize/serialize.h"
#include "util/checks.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

inline constexpr int64_t MAX_BLOCK_WEIGHT = 128'000'000;
inline constexpr int WITNESS_SCALE_FACTOR = 4;

// A header with the proof that its version announces. Copies share the proof.
class CBlockHeader : public CPureHeader
{
public:
    std::shared_ptr<CAuxPow> auxpow;

    void SetNull() { *this = {}; }
    // Also sets the version's bit; without a proof it removes both.
    void AttachAuxPow(std::unique_ptr<CAuxPow> proof);

    static void VisitFields(auto& self, auto& fields)
    {
        CPureHeader::VisitFields(self, fields);
        fields.OnRead(self,
                      [](auto& obj) { obj.auxpow = obj.IsAuxpow() ? std::make_shared<CAuxPow>() : nullptr; });
        if (self.IsAuxpow()) fields(*CheckedProof(self));
    }

private:
    static const std::shared_ptr<CAuxPow>& CheckedProof(const CBlockHeader& obj)
    {
        FATAL_CHECK(obj.auxpow != nullptr);
        return obj.auxpow;
    }
};

// Written and read, like transactions, through a stream that carries TxWitnessParams.
class CBlock : public CBlockHeader
{
public:
    std::vector<TransactionRef> vtx;

    // Checks that this object has passed; not part of the block.
    mutable bool m_block_valid = false;
    mutable bool m_witness_commitment_valid = false;
    mutable bool m_merkle_root_valid = false;

    CBlock() = default;
    explicit CBlock(const CBlockHeader& header) : CBlockHeader{header} {}

    void SetNull() { *this = {}; }
    CBlockHeader GetBlockHeader() const { return *this; }
    std::string ToString() const;

    static void VisitFields(auto& self, auto& fields)
    {
        CBlockHeader::VisitFields(self, fields);
        fields(self.vtx);
    }
};

// The block's size in bytes, with or without witnesses; a proof always counts.
uint64_t ComputeSerializedSize(const CBlock& block, const TxWitnessParams& params);
// Three times the size without witnesses, plus the size with them.
int64_t BlockWeight(const CBlock& block);
// Bytes of memory that the block takes, transactions and proof included.
size_t BlockMemoryUsage(const CBlock& block);

// Hashes of one chain's blocks, the newest first and ever farther apart: two nodes find where they part.
struct CBlockLocator {
    std::vector<uint256> vHave;

    bool IsNull() const { return vHave.empty(); }
    void SetNull() { vHave.clear(); }

    static void VisitFields(auto& self, auto& fields)
    {
        // A version that nobody looks at.
        int32_t version = 70016;
        fields(version, self.vHave);
    }
};
