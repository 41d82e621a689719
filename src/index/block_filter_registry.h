// The block filter indexes of the process, one for each type at most.
//
// Start-up fills the registry before others read it, and shutdown empties it after they stopped.
#pragma once

#include "filters/block_filter.h"
#include "index/block_filter_index.h"

#include <functional>

// False when there is an index of that type already; it stays.
bool CreateBlockFilterIndex(const IndexServices& services, BlockFilterType type,
                            const IndexDatabaseOptions& options);
// Null when there is none. The address stays good until the index is destroyed.
BlockFilterIndex* FindBlockFilterIndex(BlockFilterType type);
// In the order of the types.
void ForEachFilterIndex(const std::function<void(const BlockFilterIndex&)>& function);
// False when there was none.
bool RemoveBlockFilterIndex(BlockFilterType type);
void DestroyAllBlockFilterIndexes();
