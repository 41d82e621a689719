#include "policy/transaction_size.h"

#include "primitives/block.h"
#include "primitives/transaction.h"
#include "serialize/serialize.h"

#include <algorithm>
#include <cstddef>

namespace {

int64_t SizeWithLength(size_t bytes) { return static_cast<int64_t>(CompactSizeLength(bytes) + bytes); }

} // namespace

int64_t VirtualSizeFromWeight(int64_t weight, int64_t sigop_cost, uint32_t bytes_per_sigop)
{
    return (std::max(weight, sigop_cost * bytes_per_sigop) + WITNESS_SCALE_FACTOR - 1) / WITNESS_SCALE_FACTOR;
}

int64_t GetTxVirtualSize(const CTransaction& tx, int64_t sigop_cost, uint32_t bytes_per_sigop)
{
    return VirtualSizeFromWeight(TransactionWeight(tx), sigop_cost, bytes_per_sigop);
}

int64_t GetInputVirtualSize(const CTxIn& input, int64_t sigop_cost, uint32_t bytes_per_sigop)
{
    constexpr int64_t OUTPOINT_AND_SEQUENCE = 32 + 4 + 4;

    const auto& stack = input.scriptWitness.stack;
    int64_t weight = WITNESS_SCALE_FACTOR * (OUTPOINT_AND_SEQUENCE + SizeWithLength(input.scriptSig.size()));
    weight += static_cast<int64_t>(CompactSizeLength(stack.size()));
    for (const auto& item : stack) weight += SizeWithLength(item.size());
    return VirtualSizeFromWeight(weight, sigop_cost, bytes_per_sigop);
}
