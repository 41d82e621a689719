/*
 * Checks a block by the rules that its own contents decide, and detects transactions or witnesses
 * that do not belong to its header. CheckBlock goes from the header to the merkle root, the size
 * and the transactions, and the first failure ends it and is recorded in the state. Merkle root
 * and witness failures are reported as BLOCK_MUTATED, since the same header may still belong to a
 * good block; size and transaction failures count as BLOCK_CONSENSUS. Passed checks set flags in
 * the block that later calls trust, so the contents must not change afterwards.
 */
#include "consensus/block_checks.h"

#include "consensus/header_checks.h"
#include "consensus/limits.h"
#include "consensus/merkle.h"
#include "consensus/signet_solution.h"
#include "consensus/transaction_inputs.h"
#include "consensus/transaction_sanity.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "serialize/hash.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace {

constexpr std::array<unsigned char, 6> WITNESS_COMMITMENT_PREFIX{0x6a, 0x24, 0xaa, 0x21, 0xa9, 0xed};
constexpr size_t WITNESS_COMMITMENT_BYTES = WITNESS_COMMITMENT_PREFIX.size() + 32;
constexpr size_t WITNESS_VALUE_BYTES = 32;

bool ConsensusFailure(BlockValidationState& state, const char* reason, const char* message)
{
    return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, reason, message);
}

bool Mutated(BlockValidationState& state, const char* reason, const std::string& message)
{
    return state.Invalid(BlockValidationResult::BLOCK_MUTATED, reason, message);
}

bool CheckSize(const CBlock& block, BlockValidationState& state)
{
    if (block.vtx.empty()) return ConsensusFailure(state, "bad-blk-length", "empty block");
    // A transaction takes more than one byte, so a count that fails here would fail the size test
    // as well. Testing it first spares serializing such a block.
    if (block.vtx.size() * WITNESS_SCALE_FACTOR > MAX_BLOCK_WEIGHT ||
        ComputeSerializedSize(block, WITHOUT_WITNESS) * WITNESS_SCALE_FACTOR > MAX_BLOCK_WEIGHT) {
        return ConsensusFailure(state, "bad-blk-length", "raw size limits failed");
    }
    return true;
}

bool CheckTransactions(const CBlock& block, BlockValidationState& state)
{
    // Relies on CheckSize having refused an empty block; otherwise both vtx[0] and begin() + 1
    // would be out of range.
    if (!block.vtx[0]->IsCoinBase()) {
        return ConsensusFailure(state, "bad-cb-missing", "first tx is not coinbase");
    }
    if (std::any_of(block.vtx.begin() + 1, block.vtx.end(),
                    [](const auto& tx) { return tx->IsCoinBase(); })) {
        return ConsensusFailure(state, "bad-cb-multiple", "more than one coinbase");
    }
    for (const TransactionRef& tx : block.vtx) {
        TxValidationState tx_state;
        if (CheckTransactionSanity(*tx, tx_state)) continue;
        // The failure is passed on as a consensus failure of the whole block, so a transaction
        // result of another kind must not get through here.
        FATAL_CHECK(tx_state.GetResult() == TxValidationResult::TX_CONSENSUS);
        return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, tx_state.GetRejectReason(),
                             tinyformat::formatString("Transaction check failed (tx hash %s) %s",
                                                      tx->GetHash().ToString(), tx_state.GetDebugMessage()));
    }
    unsigned int sigops = 0;
    for (const TransactionRef& tx : block.vtx) sigops += CountLegacySigOps(*tx);
    // The limit is a cost, in which a legacy operation weighs WITNESS_SCALE_FACTOR. With a factor
    // of 4, 100 operations cost 400.
    if (sigops * WITNESS_SCALE_FACTOR > MAX_BLOCK_SIGOPS_COST) {
        return ConsensusFailure(state, "bad-blk-sigops", "out-of-bounds SigOpCount");
    }
    return true;
}

// The coinbase's output commits to the witness data and to a value that the coinbase's own witness holds.
bool CheckWitnessCommitment(const CBlock& block, size_t output, BlockValidationState& state)
{
    // The caller must pass an output index from FindWitnessCommitment. That function looks only at
    // outputs, so the coinbase's input is asserted here before its witness is read.
    FATAL_CHECK(!block.vtx.empty() && !block.vtx[0]->vin.empty());
    const std::vector<std::vector<unsigned char>>& witness = block.vtx[0]->vin[0].scriptWitness.stack;
    if (witness.size() != 1 || witness[0].size() != WITNESS_VALUE_BYTES) {
        return Mutated(state, "bad-witness-nonce-size",
                       "CheckWitnessMalleation : invalid witness reserved value size");
    }
    HashingWriter hasher;
    // The order is part of the commitment: first the witness root, then the reserved value, hashed
    // together twice.
    hasher << ComputeBlockWitnessMerkleRoot(block) << std::span{witness[0]};
    const uint256 commitment = hasher.DoubleSha256();
    const CScript& script = block.vtx[0]->vout[output].scriptPubKey;
    // FindWitnessCommitment accepts only scripts of at least 38 bytes, so the 32 after the prefix
    // exist. Whatever follows them is ignored.
    if (!std::equal(commitment.begin(), commitment.end(),
                    script.begin() + WITNESS_COMMITMENT_PREFIX.size())) {
        return Mutated(state, "bad-witness-merkle-match",
                       "CheckWitnessMalleation : witness merkle commitment mismatch");
    }
    block.m_witness_commitment_valid = true;
    return true;
}

} // namespace

bool CheckBlock(const CBlock& block, BlockValidationState& state, const Consensus::ConsensusParams& params,
                bool check_pow, bool check_merkle_root)
{
    if (block.m_block_valid) return true;
    if (!CheckBlockHeader(block, state, params, check_pow)) return false;
    // The signature is asked for only together with proof of work, so a caller that turns
    // check_pow off can check a block that has neither yet.
    if (params.signetBlocks && check_pow && !CheckSignetBlockSolution(block, params)) {
        return ConsensusFailure(state, "bad-signet-blksig", "signet block signature validation failure");
    }
    // Comes before the transactions are judged, so that altered contents are reported as mutated
    // and not as a consensus failure of the block that the header names.
    if (check_merkle_root && !CheckBlockMerkleRoot(block, state)) return false;
    if (!CheckSize(block, state) || !CheckTransactions(block, state)) return false;
    // Remembered only when both optional checks ran. Otherwise a partial check would let a later
    // full one return early.
    if (check_pow && check_merkle_root) block.m_block_valid = true;
    return true;
}

bool CheckBlockMerkleRoot(const CBlock& block, BlockValidationState& state)
{
    if (block.m_merkle_root_valid) return true;
    bool mutated = false;
    // The transactions a, b, c and a, b, c, c share one root, because an odd last hash is paired
    // with itself. A matching root is therefore not enough, and `mutated` is looked at as well.
    if (ComputeBlockMerkleRoot(block, &mutated) != block.hashMerkleRoot) {
        return Mutated(state, "bad-txnmrklroot", "hashMerkleRoot mismatch");
    }
    // Repeating the end of a list of transactions leaves its merkle root as it is.
    if (mutated) return Mutated(state, "bad-txns-duplicate", "duplicate transaction");
    block.m_merkle_root_valid = true;
    return true;
}

std::optional<size_t> FindWitnessCommitment(const CBlock& block)
{
    if (block.vtx.empty()) return std::nullopt;
    const std::vector<CTxOut>& outputs = block.vtx[0]->vout;
    // Goes from the last output to the first, so the last match counts: with matches at 0 and 2
    // the result is 2. The test comes before the decrement, so index 0 is reached and an empty
    // list ends at once.
    for (size_t i = outputs.size(); i-- > 0;) {
        const CScript& script = outputs[i].scriptPubKey;
        if (script.size() >= WITNESS_COMMITMENT_BYTES &&
            std::equal(WITNESS_COMMITMENT_PREFIX.begin(), WITNESS_COMMITMENT_PREFIX.end(), script.begin())) {
            return i;
        }
    }
    return std::nullopt;
}

bool CheckWitnessMalleation(const CBlock& block, bool expect_witness_commitment, BlockValidationState& state)
{
    // A commitment, where one is expected and found, settles the result alone. If none is expected
    // or none is found, control falls through, and a single transaction with witness data is then
    // a failure.
    if (expect_witness_commitment) {
        if (block.m_witness_commitment_valid || block.vtx.empty()) return true;
        if (const std::optional<size_t> output = FindWitnessCommitment(block)) {
            return CheckWitnessCommitment(block, *output, state);
        }
    }
    if (std::ranges::any_of(block.vtx, [](const TransactionRef& tx) { return tx->HasWitness(); })) {
        return Mutated(state, "unexpected-witness", "CheckWitnessMalleation : unexpected witness data found");
    }
    return true;
}

bool IsBlockMutated(const CBlock& block, bool check_witness_root)
{
    // Serves only the log; the caller learns no more than yes or no.
    BlockValidationState state;
    if (!CheckBlockMerkleRoot(block, state)) {
        LOG_DEBUG(LogCategory::VALIDATION, "Block mutated: %s\n", state.ToString());
        return true;
    }
    // Without a leading coinbase there is no commitment to look up. What remains is whether hashes
    // of the tree were passed off as transactions.
    if (block.vtx.empty() || !block.vtx[0]->IsCoinBase()) {
        // 64 bytes could as well be two hashes of an inner node of the merkle tree.
        return std::ranges::any_of(block.vtx, [](const TransactionRef& tx) {
            // Measured without witness, since that is the form whose hash enters the merkle tree.
            return GetSerializedSize(*tx, WITHOUT_WITNESS) == 64;
        });
    }
    if (!CheckWitnessMalleation(block, check_witness_root, state)) {
        LOG_DEBUG(LogCategory::VALIDATION, "Block mutated: %s\n", state.ToString());
        return true;
    }
    return false;
}
