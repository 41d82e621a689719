#pragma once

#include "kernel/chain_params.h"
#include "kernel/notifications.h"
#include "kernel/validation_signals.h"
#include "primitives/block.h"
#include "system/scheduler.h"
#include "test/support/temporary_directory.h"
#include "util/interrupts.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// P2SH of OP_TRUE: what coinbases pay here, so that tests spend without keys.
const CScript& AnyoneCanSpendScript();
const CScript& AnyoneCanSpendInput();

// Remembers what validation reports.
struct RecordedNotifications : kernel::Notifications {
    std::vector<std::string> fatal_errors;
    std::vector<std::pair<KernelWarningId, std::string>> warnings; // those that stand
    std::vector<int> tip_heights;
    std::function<void()> header_tip_changed;

    TipNotifyResult blockTip(SyncState, const CBlockIndex& tip) override
    {
        tip_heights.push_back(tip.nHeight);
        return TipNotifyResult::CONTINUE;
    }
    void headerTipChanged(SyncState, int64_t, int64_t, bool) override
    {
        if (header_tip_changed) header_tip_changed();
    }
    void warningRaised(KernelWarningId id, const bilingual_str& message) override
    {
        warningCleared(id);
        warnings.emplace_back(id, message.untranslated);
    }
    void warningCleared(KernelWarningId id) override
    {
        std::erase_if(warnings, [id](const auto& warning) { return warning.first == id; });
    }
    void fatalErrorRaised(const bilingual_str& message) override
    {
        fatal_errors.push_back(message.untranslated);
    }
};

struct RegtestChainOptions {
    RegtestOptions network{};
    int script_check_threads{2};
    uint64_t prune_target{0};
    bool coins_in_memory{true};
    std::optional<int32_t> check_block_index{}; // as the network does: always
    CTxMemPool* mempool{nullptr};
};

// Regtest, validated in this process, with a folder of its own and a thread that serves the listeners.
//
// Blocks are ten minutes apart, and the mocked clock shows the time of the newest one.
class RegtestChain
{
public:
    explicit RegtestChain(RegtestChainOptions options = {});
    ~RegtestChain();
    RegtestChain(const RegtestChain&) = delete;
    RegtestChain& operator=(const RegtestChain&) = delete;

    // A solved block after the parent, unlike every other. Its coinbase takes the plain subsidy and no fees.
    std::shared_ptr<CBlock> MakeBlock(const CBlockIndex& parent,
                                      const std::vector<TransactionRef>& transactions = {});
    // To be called when a block was changed.
    void Solve(CBlock& block) const;
    // False when the block was refused; it need not become the tip.
    bool Process(const std::shared_ptr<const CBlock>& block);
    // Puts a block on the tip, or ends the process.
    std::shared_ptr<const CBlock> Mine(const std::vector<TransactionRef>& transactions = {});
    void MineBlocks(int count);

    // A transaction that moves one such coin to another, less the fee.
    static CMutableTransaction Spend(const CTransaction& funding, CAmount fee, uint32_t output = 0);

    Chainstate& ActiveChainstate() const { return chainman->GetActiveChainstate(); }
    CBlockIndex* Tip() const;
    CBlockIndex* Find(const CBlock& block) const;

    const std::unique_ptr<const ChainParams> params;
    const TemporaryDirectory directory;
    ShutdownSignal interrupt;
    CScheduler scheduler;
    ValidationSignals signals;
    RecordedNotifications notifications;
    std::unique_ptr<ChainstateManager> chainman;

private:
    int64_t m_blocks_made{0};
};
