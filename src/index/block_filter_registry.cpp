/*
 * Owns the block filter indexes in a map keyed by type and lends out plain pointers and references
 * to them. Creation looks the type up first, and an index is destroyed along with its map entry.
 * The map has no lock here, so changes to it must not overlap with other calls.
 */
#include "index/block_filter_registry.h"

#include <map>
#include <memory>

namespace {

std::map<BlockFilterType, std::unique_ptr<BlockFilterIndex>> g_filter_index_registry;

} // namespace

bool CreateBlockFilterIndex(const IndexServices& services, BlockFilterType type,
                            const IndexDatabaseOptions& options)
{
    // Asked first: a second index would open the files of the one that works with them.
    if (FindBlockFilterIndex(type)) return false;
    g_filter_index_registry.emplace(type, std::make_unique<BlockFilterIndex>(services, type, options));
    return true;
}

BlockFilterIndex* FindBlockFilterIndex(BlockFilterType type)
{
    const auto found = g_filter_index_registry.find(type);
    return found == g_filter_index_registry.end() ? nullptr : found->second.get();
}

void ForEachFilterIndex(const std::function<void(const BlockFilterIndex&)>& function)
{
    for (const auto& [type, index] : g_filter_index_registry) function(*index);
}

// erase() counts the entries it removed, which is 0 or 1 in a map.
bool RemoveBlockFilterIndex(BlockFilterType type) { return g_filter_index_registry.erase(type) > 0; }

void DestroyAllBlockFilterIndexes() { g_filter_index_registry.clear(); }
