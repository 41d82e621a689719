// How mining code reaches the node.
#pragma once

#include "node/block_template.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

using MillisecondsDouble = std::chrono::duration<double, std::milli>;

struct BlockHashAndHeight {
    uint256 hash;
    int32_t height{0};

    friend bool operator==(const BlockHashAndHeight&, const BlockHashAndHeight&) = default;
};

namespace interfaces {

// A block to be solved. It stays as it is when the tip changes.
class BlockTemplate
{
public:
    virtual ~BlockTemplate() = default;

    virtual CBlockHeader header() = 0;
    virtual CBlock block() = 0;
    // One of each for every transaction.
    virtual std::vector<CAmount> txFees() = 0;
    virtual std::vector<int64_t> txSigopsCosts() = 0;

    // For miners in the process that make a coinbase of their own.
    virtual TransactionRef coinbaseTx() = 0;
    virtual std::vector<unsigned char> coinbaseCommitment() = 0;
    // The output of the coinbase, or -1.
    virtual int witnessCommitmentIndex() = 0;
    virtual std::vector<uint256> coinbaseMerklePath() = 0;

    // Hands the block to validation, with another coinbase and header; false when it was not taken.
    virtual bool submitSolvedBlock(uint32_t version, uint32_t time, uint32_t nonce,
                                   TransactionRef coinbase) = 0;
};

// Any thread may call it, under none of the node's locks.
class Mining
{
public:
    virtual ~Mining() = default;

    // Any network but the main one.
    virtual bool isTestNetwork() = 0;
    virtual bool inInitialBlockDownload() = 0;
    // None before a block is loaded.
    virtual std::optional<BlockHashAndHeight> getTip() = 0;
    // Waits until the tip is another one, the time is over or the node stops, and gives the tip then.
    virtual BlockHashAndHeight waitForTipChange(const uint256& current_tip, MillisecondsDouble timeout) = 0;
    // Throws std::runtime_error when the block would not be valid.
    virtual std::unique_ptr<BlockTemplate> createNewBlock(const BlockTemplateRequest& request = {}) = 0;
};

} // namespace interfaces
