#pragma once

#include "validation/chainstate_loading.h"

#include <cstddef>
#include <cstdint>

class ArgsManager;

inline constexpr size_t DEFAULT_DB_CACHE_BYTES = 450 << 20;
inline constexpr size_t MIN_DB_CACHE_BYTES = 4 << 20;

struct IndexCacheSizes {
    size_t txindex_bytes{0};
    size_t filter_index_bytes{0}; // for each of them
};

struct NodeCacheSplit {
    IndexCacheSizes indexes;
    kernel::CacheSizes kernel;
};

// For the log.
constexpr double ToMebibytes(uint64_t bytes) { return static_cast<double>(bytes) / (1 << 20); }

// Divides what -dbcache allows among databases, indexes and caches.
NodeCacheSplit CalculateCacheSizes(const ArgsManager& args, size_t filter_index_count = 0);
