/*
 * Opens, closes and reopens a chain kept on disk. Open builds a mempool and a chainstate manager
 * from the public fields, loads and verifies what is stored, then lets ImportBlocks finish the
 * start; Close flushes and destroys both. The fields are read in Open, so a changed prune_target
 * counts from the next Open. Process, ProcessHeaders and Height need an open chain.
 */
#include "test/support/stored_chain.h"

#include "kernel/cs_main.h"
#include "util/translation.h"
#include "validation/block_import.h"

#include <utility>

namespace {

constexpr size_t DATABASE_CACHE = 1 << 23;

} // namespace

// The parameters are kept by reference and have to outlive this object, as the static ones from
// Regtest() do.
StoredChain::StoredChain(std::filesystem::path path, const ChainParams& chain_params)
    : directory{std::move(path)}, params{chain_params}
{
}

const ChainParams& StoredChain::Regtest()
{
    static const std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    return *params;
}

LoadResult StoredChain::Open(Rebuild rebuild)
{
    // The old manager has to let go of the databases in this folder before a new one opens them.
    Close();
    bilingual_str error;
    mempool = std::make_unique<CTxMemPool>(MemPoolOptions{.check_ratio = 1}, error);
    const std::filesystem::path blocks_dir = directory / "blocks";
    chainman = std::make_unique<ChainstateManager>(
        interrupt,
        ChainstateManagerOptions{.chain_params = params,
                                 .datadir = directory,
                                 .check_block_index = check_block_index,
                                 .coins_db_options = coins_db_options,
                                 .notifications = notifications,
                                 .script_check_threads = script_check_threads},
        node::BlockManagerOptions{.chain_params = params,
                                  .prune_target = prune_target,
                                  .fast_prune = fast_prune,
                                  .blocks_dir = blocks_dir,
                                  .notifications = notifications,
                                  .database = {.directory = blocks_dir / "index",
                                               .cache_size = DATABASE_CACHE,
                                               .wipe_existing = rebuild == Rebuild::EVERYTHING}});
    // COINS wipes the coins alone, while EVERYTHING also wipes the block index through
    // wipe_existing above.
    const ChainstateLoadSettings settings{.mempool = mempool.get(),
                                          .wipe_coins = rebuild != Rebuild::NOTHING,
                                          .pruned = prune_target != 0,
                                          .verify_depth = 6,
                                          .verify_level = 4};
    LoadResult result = LoadChainstate(*chainman, {DATABASE_CACHE, DATABASE_CACHE, DATABASE_CACHE}, settings);
    // After a failure the manager stays in place until Close or the next Open.
    if (result.status != LoadStatus::OK) return result;
    result = node::VerifyLoadedChainstate(*chainman, settings);
    if (result.status == LoadStatus::OK) ImportBlocks(*chainman, {});
    return result;
}

void StoredChain::Close()
{
    if (!chainman) return;
    // A load that failed early can leave a chainstate that is not ready to be flushed, so each one
    // is asked first.
    for (Chainstate* chainstate : chainman->GetAll()) {
        if (chainstate->CanFlushToDisk()) chainstate->ForceFlushStateToDisk();
    }
    // Loading was given a raw pointer to the mempool, so the manager goes first.
    chainman.reset();
    mempool.reset();
}

bool StoredChain::Process(const CBlock& block)
{
    return chainman->ProcessNewBlock(std::make_shared<const CBlock>(block), /*force_processing=*/true,
                                     /*min_pow_checked=*/true, nullptr);
}

bool StoredChain::ProcessHeaders(std::span<const CBlock> blocks)
{
    // Each block is sliced to its header here, and the transactions are dropped.
    const std::vector<CBlockHeader> headers{blocks.begin(), blocks.end()};
    BlockValidationState state;
    return chainman->ProcessNewBlockHeaders(headers, /*min_pow_checked=*/true, state);
}

int StoredChain::Height() const
{
    const UniqueLock lock{cs_main};
    return chainman->ActiveChain().Height();
}
