/*
 * Cuts the witness of a header's parent coinbase down to at most one item of 32 bytes on the first
 * input, and leaves a header alone when its proof is absent or already in that form.
 */
#include "net/peers/message_payloads.h"

#include "primitives/auxpow.h"

#include <utility>

namespace {

// The only witness that an honest parent coinbase carries: the value that goes with its commitment.
constexpr size_t COINBASE_WITNESS_SIZE = 32;

bool IsPadded(const CTransaction& parent_coinbase)
{
    if (!parent_coinbase.HasWitness()) return false;
    // A witness implies at least one input, so front() is valid here.
    const auto& stack = parent_coinbase.vin.front().scriptWitness.stack;
    return parent_coinbase.vin.size() != 1 || stack.size() != 1 ||
           stack.front().size() != COINBASE_WITNESS_SIZE;
}

} // namespace

void CutProofPadding(CBlockHeader& header)
{
    if (!header.auxpow || !IsPadded(*header.auxpow->parentCoinbase)) return;

    CMutableTransaction coinbase{*header.auxpow->parentCoinbase};
    for (CTxIn& input : coinbase.vin) {
        auto& stack = input.scriptWitness.stack;
        // Of a first stack with items of 32 and 500 bytes, the first stays; if it had 33 bytes,
        // the stack would be emptied.
        const bool starts_well = &input == &coinbase.vin.front() && !stack.empty() &&
                                 stack.front().size() == COINBASE_WITNESS_SIZE;
        stack.resize(starts_well ? 1 : 0);
        // Resizing alone would keep the memory allocated.
        stack.shrink_to_fit();
    }
    // The txid does not cover the witness, so the proof's link to this coinbase is unchanged.
    header.auxpow->parentCoinbase = MakeTransactionRef(std::move(coinbase));
}
