#pragma once

#include "chain/file_position.h"
#include "primitives/block.h"
#include "util/arith_uint256.h"
#include "util/checks.h"
#include "util/uint256.h"

#include <cstdint>
#include <string>

// How far a block has been checked (the lowest three bits), what is stored of it and whether it failed.
enum BlockStatus : uint32_t {
    // The header is in the tree.
    BLOCK_VALID_TREE = 2,
    // The transactions have been received and stored.
    BLOCK_VALID_TRANSACTIONS = 3,
    // Connected with all checks.
    BLOCK_VALID_SCRIPTS = 5,
    BLOCK_VALID_MASK = 7,

    BLOCK_HAVE_DATA = 8,
    BLOCK_HAVE_UNDO = 16,
    BLOCK_HAVE_MASK = BLOCK_HAVE_DATA | BLOCK_HAVE_UNDO,

    BLOCK_FAILED_VALID = 32,
    BLOCK_FAILED_ANCESTOR = 64,
    BLOCK_FAILED_MASK = BLOCK_FAILED_VALID | BLOCK_FAILED_ANCESTOR,

    // The data came in where the witness rules apply.
    BLOCK_WITNESS_RULES = 128,
};

// One known header in the tree of all headers, which owns the entries and whose lock guards them.
class CBlockIndex
{
public:
    // Points at the key under which the tree keeps the entry.
    const uint256* phashBlock = nullptr;
    CBlockIndex* pprev = nullptr;
    // An ancestor farther away, by which distant ones are reached quickly.
    CBlockIndex* pskip = nullptr;
    int32_t nHeight = 0;

    int32_t nFile = 0;
    uint32_t nBlockFilePos = 0;
    uint32_t nUndoFilePos = 0;

    // These sums run over the whole chain up to and including this block.
    arith_uint256 nChainWork;
    int64_t m_chain_issued = 0;
    uint64_t m_chain_tx_count = 0;

    // 0 while the block's data has not been received.
    uint32_t nTx = 0;
    uint32_t nStatus = 0;

    int32_t nVersion = 0;
    uint256 hashMerkleRoot;
    uint32_t nTime = 0;
    uint32_t nBits = 0;
    uint32_t nNonce = 0;

    // Order of arrival, kept by the tree.
    int32_t nSequenceId = 0;
    uint32_t nMaxAncestorTime = 0;

    CBlockIndex() = default;
    explicit CBlockIndex(const CPureHeader& header)
        : nVersion{header.nVersion}, hashMerkleRoot{header.hashMerkleRoot}, nTime{header.nTime},
          nBits{header.nBits}, nNonce{header.nNonce}
    {
    }

    uint256 GetBlockHash() const
    {
        FATAL_CHECK(phashBlock != nullptr);
        return *phashBlock;
    }
    int64_t GetBlockTime() const { return nTime; }
    // The largest time of this block and its ancestors.
    int64_t GetMaxAncestorTime() const { return nMaxAncestorTime; }
    // The median time of this block and up to ten ancestors.
    int64_t MedianTimePast() const;
    // The 80 bytes of the header; a proof that belongs to it is on disk.
    CPureHeader GetPureHeader() const;

    // Null for a height below zero or above this entry.
    const CBlockIndex* GetAncestor(int32_t height) const;
    CBlockIndex* GetAncestor(int32_t height);
    // Needs the parent, with its own skip pointers.
    void SetSkipPointer();

    // False for a failed block.
    bool IsValid(BlockStatus level = BLOCK_VALID_TRANSACTIONS) const
    {
        return (nStatus & BLOCK_FAILED_MASK) == 0 && (nStatus & BLOCK_VALID_MASK) >= level;
    }
    // True when that changed something; a failed block keeps its level.
    bool RaiseValidityLevel(BlockStatus level);
    bool HaveNumChainTxs() const { return m_chain_tx_count != 0; }

    // Null when the data is not on disk.
    FlatFilePos DataFilePos() const;
    FlatFilePos UndoFilePos() const;
    std::string ToString() const;
};

// The expected number of hashes behind a block; 0 for bits that give no target.
arith_uint256 GetBlockWork(uint32_t bits);
inline arith_uint256 GetBlockWork(const CBlockIndex& block) { return GetBlockWork(block.nBits); }

// How many seconds lie between the work of two blocks, at the difficulty of the tip.
int64_t BlockWorkToTimeEquivalent(const CBlockIndex& to, const CBlockIndex& from, const CBlockIndex& tip,
                                  int64_t target_spacing);

// Both must belong to one tree.
const CBlockIndex* FindCommonAncestor(const CBlockIndex* pa, const CBlockIndex* pb);
