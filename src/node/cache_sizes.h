#pragma once

#include "validation/chainstate_loading.h"

#include <cstddef>

class ArgsManager;

struct IndexCacheSizes {
    size_t txindex_bytes{0};
    size_t filter_index_bytes{0}; // for each of them
};

struct NodeCacheSplit {
    IndexCacheSizes indexes;
    kernel::CacheSizes kernel;
};

// Divides what -dbcache allows.
NodeCacheSplit CalculateCacheSizes(const ArgsManager& args, size_t filter_index_count = 0);
