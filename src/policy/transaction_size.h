#pragma once

#include <cstdint>

class CTransaction;
struct CTxIn;

// Virtual bytes that a signature operation costs at least; set once at start.
inline uint32_t g_bytes_per_sigop{20};

// The size on which fees and limits are charged: a quarter of the weight, unless the signature operations
// cost more.
int64_t VirtualSizeFromWeight(int64_t weight, int64_t sigop_cost, uint32_t bytes_per_sigop);
int64_t GetTxVirtualSize(const CTransaction& tx, int64_t sigop_cost, uint32_t bytes_per_sigop);
int64_t GetInputVirtualSize(const CTxIn& input, int64_t sigop_cost, uint32_t bytes_per_sigop);
