#pragma once

#include <cstddef>
#include <cstdint>

// Blocks before a coinbase output may be spent.
inline constexpr int COINBASE_MATURITY = 100;

inline constexpr int64_t MAX_BLOCK_SIGOPS_COST = 80'000;

// A heavier transaction must spend P2QR coins alone, or no block may hold it: the time that other signatures
// take grows with the square of its size.
inline constexpr int64_t MAX_ORDINARY_TX_WEIGHT = 400'000;

// ML-DSA-87 verifications that one transaction, and one block, may ask for.
inline constexpr int64_t MAX_MLDSA_VERIFICATIONS = 8'000;

// Bytes of a merged-mining proof. Headers travel with their proofs, several in one message.
inline constexpr size_t MAX_AUXPOW_SIZE = 1'000'000;

// How far a block's time may lie ahead of a node's clock.
inline constexpr int64_t MAX_FUTURE_BLOCK_SECONDS = 2 * 60 * 60;

// Lock-time flag: enforce relative locks (BIP68).
inline constexpr int LOCKTIME_ENFORCE_SEQUENCE = 1;
