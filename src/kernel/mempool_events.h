#pragma once

#include "primitives/amount.h"
#include "primitives/transaction.h"

#include <cstdint>
#include <string_view>

enum class MemPoolRemovalReason {
    EXPIRY,    // older than the expiry time
    SIZELIMIT, // evicted to keep the size limit
    REORG,     // no longer final or mature after a reorganisation
    BLOCK,     // included in a connected block
    CONFLICT,  // a connected block spent one of its inputs
    REPLACED,  // replaced by another transaction or package
};

std::string_view RemovalReasonName(MemPoolRemovalReason reason);

// A transaction that entered the mempool.
struct NewMempoolTransactionInfo {
    TransactionRef tx;
    CAmount fee;
    int64_t virtual_size; // P2QR-adjusted: what wallets pay for
    uint32_t height;      // of the chain when it entered
    bool limits_bypassed;
    bool submitted_in_package;
    bool chainstate_is_current;
    bool has_no_mempool_parents;
};

// A transaction that left the mempool because a block included it.
struct RemovedMempoolTransactionInfo {
    TransactionRef tx;
    CAmount fee;
    int64_t virtual_size; // as above
    uint32_t height;      // of the chain when it entered
};
