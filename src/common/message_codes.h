#pragma once

#include <cstdint>

// How a fee rate is estimated or printed. Only the first three can be named by users.
enum class FeeMode : int32_t {
    UNSET = 0,
    ECONOMICAL = 1,
    CONSERVATIVE = 2,
    // Print a fee rate per 1,000 virtual bytes, or per virtual byte.
    PER_KVB = 3,
    PER_VB = 4,
};

// Why a payment has the fee rate that it has.
enum class FeeEstimateReason : int32_t {
    NONE = 0,
    HALF_ESTIMATE = 1,
    FULL_ESTIMATE = 2,
    DOUBLE_ESTIMATE = 3,
    CONSERVATIVE = 4,
    MEMPOOL_MIN = 5,
    PAYTXFEE = 6,
    FALLBACK = 7,
    REQUIRED = 8,
};

enum class PsbtErrorCode {
    MISSING_INPUTS = 0,
    SIGHASH_MISMATCH = 1,
    EXTERNAL_SIGNER_NOT_FOUND = 2,
    EXTERNAL_SIGNER_FAILED = 3,
    UNSUPPORTED = 4,
    P2QR_UNSUPPORTED = 5,
};

enum class TxSubmitError {
    OK = 0,
    MISSING_INPUTS = 1,
    ALREADY_IN_UTXO_SET = 2,
    MEMPOOL_REJECTED = 3,
    MEMPOOL_ERROR = 4,
    MAX_FEE_EXCEEDED = 5,
    MAX_BURN_EXCEEDED = 6,
    INVALID_PACKAGE = 7,
};
