#pragma once

#include "storage/block_manager.h"
#include "storage/coins_database.h"
#include "storage/key_value_database.h"
#include "util/arith_uint256.h"
#include "util/outcome.h"
#include "util/uint256.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>

class ArgsManager;
class ValidationSignals;

inline constexpr std::chrono::seconds DEFAULT_MAX_TIP_AGE = std::chrono::hours{24};
// Budget of each of the two validation caches.
inline constexpr size_t DEFAULT_VALIDATION_CACHE_BYTES = 16 << 20;
inline constexpr int MAX_SCRIPT_CHECK_THREADS = 15;

struct ChainstateManagerOptions {
    const ChainParams& chain_params;
    std::filesystem::path datadir{};
    // The manager fills these three from the network's parameters when they are not set.
    std::optional<int32_t> check_block_index{}; // checks the block tree on one call in so many; 0 never
    std::optional<arith_uint256> minimum_chain_work{};
    std::optional<uint256> assumed_valid_block{};
    bool use_checkpoints{true};
    std::chrono::seconds tip_age_limit{DEFAULT_MAX_TIP_AGE};
    DatabaseTuning coins_db_tuning{};
    CoinsDatabaseOptions coins_db_options{};
    kernel::Notifications& notifications;
    ValidationSignals* signals{nullptr};
    int script_check_threads{0}; // beside the thread that connects a block
    size_t script_cache_bytes{DEFAULT_VALIDATION_CACHE_BYTES};
    size_t sig_cache_bytes{DEFAULT_VALIDATION_CACHE_BYTES};
};

// Each leaves what no option names as it is; an error is a text for the user.
util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, ChainstateManagerOptions& options);
util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, node::BlockManagerOptions& options);
void ApplyArgsManOptions(const ArgsManager& args, CoinsDatabaseOptions& options);
void LoadDatabaseTuning(const ArgsManager& args, DatabaseTuning& tuning);
