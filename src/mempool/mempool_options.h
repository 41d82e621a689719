#pragma once

#include "policy/fee_rate.h"
#include "policy/standardness.h"
#include "util/outcome.h"

#include <chrono>
#include <cstdint>
#include <limits>

class ArgsManager;
class ValidationSignals;
struct ChainParams;

// How many relatives a transaction may have in the mempool. Each count and size includes the transaction
// itself.
struct MemPoolLimits {
    int64_t ancestor_count{25};
    int64_t ancestor_size_vbytes{1'000'000};
    int64_t descendant_count{25};
    int64_t descendant_size_vbytes{1'000'000};

    static constexpr MemPoolLimits NoLimits()
    {
        constexpr int64_t none = std::numeric_limits<int64_t>::max();
        return {none, none, none, none};
    }
};

struct MemPoolOptions {
    // The self-check runs on one occasion in so many; 0 never.
    int32_t check_ratio{0};
    int64_t max_size_bytes{1'000'000'000};
    std::chrono::seconds expiry{std::chrono::hours{336}};
    // What relaying a transaction once more costs: a replacement must pay it on top.
    CFeeRatePerKvB incremental_relay_feerate{1'000};
    CFeeRatePerKvB min_relay_feerate{1'000};
    RelayPolicy relay{};
    bool require_standard{true};
    // Whether the mempool file is written in its older format.
    bool persist_v1_dat{false};
    MemPoolLimits limits{};
    // Who hears of what happens in the mempool; may be null.
    ValidationSignals* signals{nullptr};
};

// Leaves what no option names as it is; an error is a text for the user.
util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, const ChainParams& chain_params,
                                        MemPoolOptions& options);
void ApplyArgsManOptions(const ArgsManager& args, MemPoolLimits& limits);

// The least -maxmempool that these limits allow.
int64_t SmallestMempoolMegabytes(const MemPoolLimits& limits);
