#pragma once

#include "rest/rest_server.h"

#include <string>
#include <vector>

class CBlockIndex;
class ChainstateManager;
class uint256;

// The "count" of a request for a run of blocks: from the path, or 5 blocks unless the query says otherwise.
// Zero after refusing the request.
size_t ReadRunLength(HTTPRequest& request, const std::string* in_path);

// A run of blocks of the active chain, and its tip at that moment. Empty when the first one is not in it.
struct ChainRun {
    const CBlockIndex* tip{nullptr};
    std::vector<const CBlockIndex*> blocks;
};
// Takes cs_main.
ChainRun CollectChainRun(ChainstateManager& chainman, const uint256& first, size_t max_length);
