#include "node/cache_sizes.h"

#include "common/args.h"

#include <algorithm>
#include <cstdint>
#include <limits>

namespace {

constexpr size_t MAX_INDEX_CACHE_BYTES = size_t{1} << 30;
constexpr size_t MAX_BLOCK_TREE_CACHE_BYTES = 2 << 20;
constexpr size_t MAX_COINS_DB_CACHE_BYTES = 8 << 20;

size_t TotalCacheBytes(const ArgsManager& args)
{
    const std::optional<int64_t> mebibytes = args.OptionInt("-dbcache");
    if (!mebibytes) return DEFAULT_DB_CACHE_BYTES;
    if (*mebibytes >= int64_t{1} << 44) return std::numeric_limits<size_t>::max();
    return std::max(size_t(std::max<int64_t>(*mebibytes, 0)) << 20, MIN_DB_CACHE_BYTES);
}

} // namespace

NodeCacheSplit CalculateCacheSizes(const ArgsManager& args, size_t filter_index_count)
{
    NodeCacheSplit split;
    size_t left = TotalCacheBytes(args);
    if (args.OptionBool("-txindex", false)) {
        split.indexes.txindex_bytes = std::min(left / 8, MAX_INDEX_CACHE_BYTES);
        left -= split.indexes.txindex_bytes;
    }
    if (filter_index_count > 0) {
        split.indexes.filter_index_bytes = std::min(left / 8, MAX_INDEX_CACHE_BYTES) / filter_index_count;
        left -= split.indexes.filter_index_bytes * filter_index_count;
    }
    split.kernel.block_tree_db_bytes = std::min(left / 8, MAX_BLOCK_TREE_CACHE_BYTES);
    left -= split.kernel.block_tree_db_bytes;
    split.kernel.coins_db_bytes = std::min(left / 2, MAX_COINS_DB_CACHE_BYTES);
    split.kernel.coins_cache_bytes = left - split.kernel.coins_db_bytes;
    return split;
}
