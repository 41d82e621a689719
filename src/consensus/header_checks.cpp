/*
 * Checks the proof of work of headers, which may lie in their own hash or in that of a parent
 * block mined along with them. The header's version chooses the way, and CheckProofOfWork refuses
 * a header whose version and attached proof disagree. CheckBlockHeader turns a failure into a
 * validation state, and HeadersHaveValidPoW applies the same check to a list. The merged-mining
 * mark is a separate check that CheckBlockHeader does not make.
 */
#include "consensus/header_checks.h"

#include "chain/block_index.h"
#include "consensus/limits.h"
#include "consensus/proof_of_work.h"
#include "logging/logger.h"
#include "primitives/auxpow.h"
#include "primitives/block.h"
#include "serialize/serialize.h"

#include <algorithm>

namespace {

bool CheckAuxiliaryProof(const CBlockHeader& header, const Consensus::ConsensusParams& params)
{
    // Makes the log name the public function; __func__ would give this helper's name here.
    constexpr const char* CALLER = "CheckProofOfWork";
    const int32_t chain_id = header.GetAuxpowChainId();
    if (params.strictChainId && chain_id != params.auxpowChainId) {
        LOG_ERROR("%s : block does not have our chain ID (got %d, expected %d, full nVersion %d)", CALLER,
                  chain_id, params.auxpowChainId, header.nVersion);
        return false;
    }
    if (!header.auxpow) {
        LOG_ERROR("%s : no auxpow on block with auxpow version", CALLER);
        return false;
    }
    if (const size_t size = GetSerializedSize(*header.auxpow); size > MAX_AUXPOW_SIZE) {
        LOG_ERROR("%s : auxpow too large (%u > %u bytes)\n", CALLER, size, MAX_AUXPOW_SIZE);
        return false;
    }
    // The parent's hash has to meet the target of this header, not the one that the parent block
    // states for itself.
    if (!CheckProofOfWorkHash(header.auxpow->parentBlock.GetHash(), header.nBits, params)) {
        LOG_ERROR("%s : AUX proof of work failed", CALLER);
        return false;
    }
    // The work shown so far belongs to the parent block. This call brings in the header's own
    // hash; without it, the work of an unrelated parent would do.
    if (!header.auxpow->check(header.GetHash(), chain_id, params.strictChainId)) {
        LOG_ERROR("%s : AUX POW is not valid", CALLER);
        return false;
    }
    return true;
}

} // namespace

bool CheckProofOfWork(const CBlockHeader& header, const Consensus::ConsensusParams& params)
{
    if (header.IsAuxpow()) return CheckAuxiliaryProof(header, params);
    // Refused even if the header's own hash would meet the target, so that a proof is attached
    // exactly when the version announces it.
    if (header.auxpow) {
        LOG_ERROR("%s : auxpow on block with non-auxpow version", __func__);
        return false;
    }
    if (!CheckProofOfWorkHash(header.GetHash(), header.nBits, params)) {
        LOG_ERROR("%s : non-AUX proof of work failed", __func__);
        return false;
    }
    return true;
}

bool CheckBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                      const Consensus::ConsensusParams& params, bool check_pow)
{
    if (check_pow && !CheckProofOfWork(header, params)) {
        return state.Invalid(BlockValidationResult::BLOCK_INVALID_HEADER, "high-hash",
                             "proof of work failed");
    }
    return true;
}

bool HasMergedMiningHeader(const CScript& coinbase_script)
{
    return !std::ranges::search(coinbase_script, MERGED_MINING_HEADER).empty();
}

bool CheckAuxPowIsMarked(const CBlockHeader& header, BlockValidationState& state)
{
    // A header without auxpow has nothing to mark and passes. Otherwise the parent coinbase must
    // be present and have an input, since its first one is read.
    if (!header.auxpow || HasMergedMiningHeader(header.auxpow->parentCoinbase->vin[0].scriptSig)) return true;
    return state.Invalid(BlockValidationResult::BLOCK_INVALID_HEADER, "unmarked-auxpow",
                         "no merged-mining header in the parent coinbase");
}

bool HeadersHaveValidPoW(std::span<const CBlockHeader> headers, const Consensus::ConsensusParams& params)
{
    // An empty list passes.
    return std::ranges::all_of(headers,
                               [&](const CBlockHeader& header) { return CheckProofOfWork(header, params); });
}

arith_uint256 SumHeadersWork(std::span<const CBlockHeader> headers)
{
    arith_uint256 total;
    // Adds the work that nBits claims and does not look at hashes, so the sum stands for work done
    // only if the headers have passed HeadersHaveValidPoW.
    for (const CBlockHeader& header : headers) total += GetBlockWork(header.nBits);
    return total;
}
