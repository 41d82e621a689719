#pragma once

#include "kernel/chain_params.h"
#include "mempool/mempool.h"
#include "primitives/block.h"
#include "test/support/regtest_chain.h"
#include "util/interrupts.h"
#include "validation/chainstate_loading.h"
#include "validation/chainstate_manager.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// A regtest chain in a folder, loaded as a node loads it. It can be closed and opened again.
class StoredChain
{
public:
    explicit StoredChain(std::filesystem::path directory, const ChainParams& params = Regtest());
    ~StoredChain() { Close(); }

    enum class Rebuild { NOTHING, COINS, EVERYTHING };
    // Also finishes what a start has to finish, and connects the best chain.
    LoadResult Open(Rebuild rebuild = Rebuild::NOTHING);
    // Writes everything that is due, as an orderly stop does.
    void Close();

    bool Process(const CBlock& block);
    bool ProcessHeaders(std::span<const CBlock> blocks);
    int Height() const;
    Chainstate& ActiveChainstate() const { return chainman->GetActiveChainstate(); }

    static const ChainParams& Regtest();

    const std::filesystem::path directory;
    const ChainParams& params;
    CoinsDatabaseOptions coins_db_options;
    uint64_t prune_target{0};
    bool fast_prune{false};
    int script_check_threads{0};
    std::optional<int32_t> check_block_index{}; // as the network does: always
    ShutdownSignal interrupt;
    RecordedNotifications notifications;
    std::unique_ptr<CTxMemPool> mempool;
    std::unique_ptr<ChainstateManager> chainman;
};
