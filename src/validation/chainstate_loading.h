#pragma once

#include "util/translation.h"

#include <cstddef>
#include <cstdint>
#include <functional>

class ChainstateManager;
class CTxMemPool;

namespace kernel {

// What the databases and caches of all chainstates may take together, in bytes.
struct CacheSizes {
    size_t block_tree_db_bytes{0};
    size_t coins_db_bytes{0};
    size_t coins_cache_bytes{0};
};

} // namespace kernel

struct ChainstateLoadSettings {
    CTxMemPool* mempool{nullptr};
    bool coins_in_memory{false};
    bool wipe_coins{false};          // to rebuild them
    bool pruned{false};              // the node may have pruned blocks
    bool strict_verification{false}; // fails when the cache is too small for the whole verification
    int64_t verify_depth{0};         // blocks
    int64_t verify_level{0};
    std::function<void()> on_coins_read_error{};
};

enum class LoadStatus {
    OK,
    FAILED,       // rebuilding the databases may help
    FAILED_FATAL, // it will not
    INCOMPATIBLE_DB,
    BLOCKS_DELETED, // and the node is not to prune: rebuilding would download them again
    INSUFFICIENT_DBCACHE,
    INTERRUPTED,
};

struct LoadResult {
    LoadStatus status{LoadStatus::OK};
    bilingual_str message{}; // for the user; none when all is well or the node is stopping
};

// Opens everything that the data directory holds of the chain and sets the tips. Takes cs_main.
LoadResult LoadChainstate(ChainstateManager& chainman, const kernel::CacheSizes& cache_sizes,
                          ChainstateLoadSettings settings);

namespace node {

// Checks the newest blocks of a loaded chainstate against its coins. Takes cs_main.
LoadResult VerifyLoadedChainstate(ChainstateManager& chainman, const ChainstateLoadSettings& settings);

} // namespace node
