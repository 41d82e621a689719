#include "rest/chain_run.h"

#include "chain/active_chain.h"
#include "kernel/cs_main.h"
#include "util/format.h"
#include "util/number_parsing.h"
#include "validation/chainstate_manager.h"

#include <exception>

size_t ReadRunLength(HTTPRequest& request, const std::string* in_path)
{
    std::string text;
    try {
        text = in_path ? *in_path : request.QueryParameter("count").value_or("5");
    } catch (const std::exception& error) {
        RESTError(request, 400, error.what());
        return 0;
    }
    const size_t count = ParseIntegral<uint64_t>(text).value_or(0);
    if (count >= 1 && count <= REST_MAX_HEADERS) return count;
    RESTError(request, 400,
              tinyformat::formatString("Header count is invalid or out of acceptable range (1-%u): %s",
                                       REST_MAX_HEADERS, text));
    return 0;
}

ChainRun CollectChainRun(ChainstateManager& chainman, const uint256& first, size_t max_length)
{
    const UniqueLock lock{cs_main};
    const CBlockIndexChain& chain = chainman.ActiveChain();
    ChainRun run{chain.Tip(), {}};
    const CBlockIndex* block = chainman.m_tree.Find(first);
    if (block && !chain.Contains(*block)) return run;
    for (; block && run.blocks.size() < max_length; block = chain.Next(*block)) run.blocks.push_back(block);
    return run;
}
