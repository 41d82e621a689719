#pragma once

#include "validation/chainstate_loading.h"

namespace node {
struct NodeContext;
} // namespace node

// Makes the node's mempool and chainstate manager and loads what the disk holds of the chain. It may be
// called again after a failure; the parts of the first call are gone then.
LoadResult InitAndLoadChainstate(node::NodeContext& node, bool do_reindex, bool do_reindex_chainstate,
                                 const kernel::CacheSizes& cache_sizes);
