/*
 * Checks that a signet block carries a solution to the network's challenge script. BuildSignetTxs
 * takes the solution out of the coinbase's witness commitment and builds two transactions: one
 * whose output is locked by the challenge and whose input holds the block data, and one that
 * spends it with the solution. CheckSignetBlockSolution then runs the ordinary script verification
 * on that spend. The solution must be removed before the merkle root is computed, because a
 * signature cannot cover itself.
 */
#include "consensus/signet_solution.h"

#include "consensus/block_checks.h"
#include "consensus/merkle.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "primitives/opcodes.h"
#include "primitives/script.h"
#include "script/input_verification.h"
#include "script/sighash.h"
#include "script/signature_checker.h"
#include "script/verify_flags.h"
#include "serialize/streams.h"

#include <algorithm>
#include <array>
#include <exception>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr std::array<unsigned char, 4> SIGNET_HEADER{0xec, 0xc7, 0xda, 0xa2};
// A fixed set, which does not follow the activation of rules on the chain.
constexpr uint32_t SOLUTION_FLAGS =
    SCRIPT_VERIFY_P2SH | SCRIPT_VERIFY_DER_SIGNATURES | SCRIPT_VERIFY_NULL_DUMMY | SCRIPT_VERIFY_WITNESS;

// Takes the solution out of the commitment and leaves its header behind, which is the form that was signed. A
// commitment without a solution stays as it is.
std::optional<std::vector<unsigned char>> TakeSolution(CScript& commitment)
{
    std::optional<std::vector<unsigned char>> solution;
    CScript rebuilt;
    Opcode opcode;
    std::vector<unsigned char> data;
    // The loop stops at the end or at the first operation that cannot be read. Whatever follows
    // such an operation is not copied into the rebuilt script.
    for (const unsigned char* position = commitment.begin();
         ReadScriptOp(position, commitment.end(), opcode, &data);) {
        if (data.empty()) {
            rebuilt << opcode;
            continue;
        }
        const auto header_end = data.begin() + std::min(data.size(), SIGNET_HEADER.size());
        // Only the first push that starts with the header and goes beyond it is taken. A push of 9
        // bytes yields a solution of 5 and stays behind as the 4 header bytes; a bare header is no
        // solution.
        if (!solution && data.size() > SIGNET_HEADER.size() &&
            std::equal(data.begin(), header_end, SIGNET_HEADER.begin())) {
            solution.emplace(header_end, data.end());
            data.erase(header_end, data.end());
        }
        rebuilt.AppendPushData(data);
    }
    // Pushes are encoded afresh in the rebuilt script, so without a solution the commitment must
    // keep its own bytes.
    if (solution) commitment = std::move(rebuilt);
    return solution;
}

// False when the solution does not hold exactly a script and a witness.
bool ReadSolution(std::span<const unsigned char> solution, CTxIn& input)
{
    try {
        SpanReader reader{solution};
        reader >> input.scriptSig >> input.scriptWitness.stack;
        // Bytes left over make the solution invalid, just as a short one does through the
        // exception.
        return reader.empty();
    } catch (const std::exception&) {
        return false;
    }
}

uint256 MerkleRootWithCoinbase(const CBlock& block, const CMutableTransaction& coinbase)
{
    // The root in the block's header covers the coinbase with its solution, so it cannot serve
    // here. The first leaf is replaced by the hash of the stripped coinbase.
    std::vector<uint256> leaves{coinbase.GetHash()};
    for (size_t i = 1; i < block.vtx.size(); ++i) leaves.push_back(block.vtx[i]->GetHash());
    return MerkleRootOfHashes(std::move(leaves));
}

} // namespace

std::optional<SignetTxs> BuildSignetTxs(const CBlock& block, const CScript& challenge)
{
    const auto commitment = FindWitnessCommitment(block);
    if (!commitment) return std::nullopt;

    CMutableTransaction to_sign;
    to_sign.version = 0;
    to_sign.vin.emplace_back(COutPoint{}, CScript{}, 0);
    to_sign.vout.emplace_back(0, CScript{} << OP_RETURN);

    CMutableTransaction coinbase{*block.vtx[0]};
    // Without a solution the input script and witness stay empty. That is no error yet: a
    // challenge that needs no signature can still be met.
    if (const auto solution = TakeSolution(coinbase.vout[*commitment].scriptPubKey)) {
        if (!ReadSolution(*solution, to_sign.vin[0])) return std::nullopt;
    }

    // Neither the bits nor the nonce: a signed block can still be mined.
    std::vector<unsigned char> block_data;
    ByteVectorWriter{block_data, 0} << block.nVersion << block.hashPrevBlock
                                    << MerkleRootWithCoinbase(block, coinbase) << block.nTime;

    CMutableTransaction to_spend;
    to_spend.version = 0;
    // As part of this input, the block data enters the hash of the transaction, and through it the
    // outpoint that the solution signs.
    to_spend.vin.emplace_back(COutPoint{}, ScriptFromParts(OP_0, block_data), 0);
    to_spend.vout.emplace_back(0, challenge);
    // Set last, since the hash covers every field filled in above.
    to_sign.vin[0].prevout = COutPoint{to_spend.GetHash(), 0};
    return SignetTxs{CTransaction{to_spend}, CTransaction{to_sign}};
}

bool CheckSignetBlockSolution(const CBlock& block, const Consensus::ConsensusParams& params)
{
    // The genesis block is accepted by its hash alone, without looking for a solution.
    if (block.GetHash() == params.hashGenesisBlock) return true;

    const CScript challenge(params.signet_challenge.begin(), params.signet_challenge.end());
    const auto txs = BuildSignetTxs(block, challenge);
    if (!txs) {
        LOG_DEBUG(LogCategory::VALIDATION,
                  "CheckSignetBlockSolution: Errors in block (block solution parse failure)\n");
        return false;
    }
    const CTxIn& input = txs->toSign.vin[0];
    const CTxOut& spent = txs->toSpend.vout[0];
    PrecomputedTxData data;
    data.Init(txs->toSign, {spent});
    // The spent output was handed to Init above, so missing signature data would be a programming
    // error and is treated as one.
    const TransactionSignatureChecker checker{&txs->toSign, 0, spent.nValue, data,
                                              MissingDataBehavior::ASSERT_FAIL};
    if (!VerifyInputScript(input.scriptSig, challenge, &input.scriptWitness, SOLUTION_FLAGS, checker)) {
        LOG_DEBUG(LogCategory::VALIDATION,
                  "CheckSignetBlockSolution: Errors in block (block solution invalid)\n");
        return false;
    }
    return true;
}
