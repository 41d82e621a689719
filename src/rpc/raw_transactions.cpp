#include "rpc/raw_transactions.h"

#include "kernel/cs_main.h"
#include "util/checks.h"
#include "util/uint256.h"
#include "validation/chainstate.h"

void TxToJSON(const CTransaction& tx, const uint256& block_hash, UniValue& object,
              const Chainstate& chainstate, const CTxUndo* undo, TxVerbosity verbosity)
{
    NONFATAL_CHECK(verbosity >= TxVerbosity::SHOW_DETAILS);
    TxToUniv(tx, /*block_hash=*/uint256{}, object, /*include_hex=*/true, undo, verbosity);
    if (block_hash.IsNull()) return;

    object.Add("blockhash", block_hash.GetHex());
    const UniqueLock lock{cs_main};
    const CBlockIndex* const block = chainstate.m_blockman.LookupBlockIndex(block_hash);
    if (!block) return;
    if (!chainstate.m_chain.Contains(*block)) {
        object.Add("confirmations", 0);
        return;
    }
    object.Add("confirmations", chainstate.m_chain.Height() - block->nHeight + 1);
    object.Add("time", block->nTime);
    object.Add("blocktime", block->nTime);
}
