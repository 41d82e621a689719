// Blocks sent as short transaction ids (BIP152, version 2), and how they are put together again.
#pragma once

#include "consensus/params.h"
#include "consensus/validation_state.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "serialize/serialize.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <ios>
#include <span>
#include <vector>

class CTxMemPool;

// Positions in a compact block have 16 bits: larger blocks travel in full.
inline constexpr size_t MAX_COMPACT_BLOCK_TXS = 0xFFFF;

// Memory for each byte of a block's transactions. The smallest that can be valid need less than five. Witness
// items cannot: a block needs a commitment to them, and outputs that hold one are forbidden.
inline constexpr size_t MAX_MEMORY_PER_BLOCK_BYTE = 8;

// Whether the transaction is there to use up memory.
inline bool WastesMemory(const CTransaction& tx)
{
    return TransactionMemoryUsage(tx) > tx.TotalSerializedSize() * MAX_MEMORY_PER_BLOCK_BYTE;
}

struct BlockTransactionFormatter {
    static void Write(auto& sink, const TransactionRef& tx) { sink << WithParams(WITH_WITNESS, tx); }
    static void Read(auto& source, TransactionRef& tx)
    {
        source >> WithParams(WITH_WITNESS, tx);
        if (WastesMemory(*tx)) throw std::ios_base::failure("Worthless transaction in a block");
    }
};

// A transaction that a compact block holds in full.
struct PrefilledTx {
    uint16_t index; // how many others stand between the previous prefilled transaction and this one
    TransactionRef tx;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(FieldAs<CompactSizeFormatter<>>(self.index), FieldAs<BlockTransactionFormatter>(self.tx));
    }
};

// The payload of "cmpctblock".
class CBlockHeaderAndShortTxIDs
{
public:
    // Only to be read into.
    CBlockHeaderAndShortTxIDs() = default;
    // Sends the coinbase in full. The nonce salts the short ids. The block must not be too large.
    CBlockHeaderAndShortTxIDs(const CBlock& block, uint64_t nonce);

    CBlockHeader header;
    std::vector<uint64_t> short_ids; // of 48 bits, in the order of the block
    std::vector<PrefilledTx> prefilled_txs;

    uint64_t ShortIdOf(const uint256& wtxid) const;
    size_t TransactionCount() const { return short_ids.size() + prefilled_txs.size(); }

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.header, self.m_nonce, FieldAs<VectorFormatter<CustomUintFormatter<6>>>(self.short_ids),
               self.prefilled_txs);
        fields.OnRead(self, [](auto& obj) { obj.ComputeShortIdKey(); });
    }

private:
    void ComputeShortIdKey();

    uint64_t m_nonce{0};
    uint64_t m_key0{0};
    uint64_t m_key1{0};
};

// Ascending positions, each sent as its distance from the one before.
struct PositionListFormatter {
    static void Write(auto& sink, const std::vector<uint16_t>& positions)
    {
        WriteCompactSize(sink, positions.size());
        uint32_t next = 0;
        for (const uint16_t position : positions) {
            if (position < next) throw std::ios_base::failure("differential value overflow");
            WriteCompactSize(sink, position - next);
            next = position + 1U;
        }
    }
    static void Read(auto& source, std::vector<uint16_t>& positions)
    {
        positions.clear();
        uint64_t next = 0;
        for (uint64_t count = ReadCompactSize(source); count > 0; --count) {
            next += ReadCompactSize(source);
            if (next > 0xFFFF) throw std::ios_base::failure("differential value overflow");
            positions.push_back(static_cast<uint16_t>(next++));
        }
    }
};

// The payload of "getblocktxn".
struct BlockTxnRequest {
    uint256 block_hash;
    std::vector<uint16_t> positions; // ascending

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.block_hash, FieldAs<PositionListFormatter>(self.positions));
    }
};

// The payload of "blocktxn".
struct BlockTxns {
    uint256 block_hash;
    std::vector<TransactionRef> txs;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.block_hash, FieldAs<VectorFormatter<BlockTransactionFormatter>>(self.txs));
    }
};

enum class ReadStatus {
    OK,
    INVALID,            // the sender misbehaved
    FAILED,             // such as two transactions with one short id, or too many: ask for the full block
    CHECK_BLOCK_FAILED, // what came out is no valid block
};

// A block that is being put together from a compact block, the mempool and what the peer sends in addition.
//
// Used once: InitData(), HasTx() for what is still missing, FillBlock().
class PartiallyDownloadedBlock
{
public:
    using BlockCheck = std::function<bool(const CBlock&, BlockValidationState&,
                                          const Consensus::ConsensusParams&, bool, bool)>;

    // The mempool must outlive this object.
    explicit PartiallyDownloadedBlock(const CTxMemPool& mempool) : m_mempool{mempool} {}

    // Looks for the transactions in the mempool, which it locks, and among the extra ones, which may be null.
    ReadStatus InitData(const CBlockHeaderAndShortTxIDs& compact_block,
                        std::span<const TransactionRef> extra_txs);
    bool HasTx(size_t position) const;
    size_t TransactionCount() const { return m_txs.size(); }
    // Takes exactly the missing transactions, in their order. When they are too few, the object stays as it
    // is.
    ReadStatus FillBlock(CBlock& block, std::span<const TransactionRef> missing_txs);

    // Replaced by tests.
    BlockCheck m_check_block;

private:
    class ShortIdMatcher;

    bool PlacePrefilledTxs(const CBlockHeaderAndShortTxIDs& compact_block);

    const CTxMemPool& m_mempool;
    CBlockHeader m_header; // null before InitData() and after FillBlock()
    std::vector<TransactionRef> m_txs;
    size_t m_prefilled_count{0};
    size_t m_mempool_count{0}; // those from the extra transactions included
    size_t m_extra_count{0};
};
