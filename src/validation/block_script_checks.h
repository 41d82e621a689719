#pragma once

#include "consensus/validation_state.h"
#include "primitives/block.h"
#include "validation/check_queue.h"
#include "validation/input_script_checks.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class CBlockIndex;
class CCoinsViewCache;
class ChainstateManager;

// The signature checks that transactions may ask for. Blocks limit both sums.
struct SignatureCounts {
    int64_t sigop_cost{0};
    int64_t mldsa_verifications{0}; // none before the ZEIP-3 activation height

    SignatureCounts& operator+=(const SignatureCounts& other)
    {
        sigop_cost += other.sigop_cost;
        mldsa_verifications += other.mldsa_verifications;
        return *this;
    }
};

// The script checks of one block. Workers run them, if there are any, while the block is being connected;
// they may have begun before.
//
// Used with cs_main held, but for its destruction: the checks need no lock.
class BlockScriptChecks
{
public:
    // The block must outlive it. A mere test of a block keeps its results for the next time.
    BlockScriptChecks(const CBlock& block, const CBlockIndex& entry, ChainstateManager& chainman,
                      bool just_test);

    // Begins with all transactions whose coins the view holds, while blocks before this one are still to be
    // connected: an outpoint stands for the same output for ever. Ends where the block asks for more checks
    // than a block may.
    void BeginAhead(const CCoinsViewCache& coins);
    // What a transaction of the block asks for. The view holds its coins.
    const SignatureCounts& CountSignatures(size_t index, const CCoinsViewCache& coins);
    // Checks a transaction of the block, or queues it. Not done again for one that has begun.
    bool Check(size_t index, const CCoinsViewCache& coins, TxValidationState& state);
    // Waits for what is queued.
    std::optional<ScriptCheckFailure> Finish();

private:
    bool Begin(size_t index, const CCoinsViewCache& coins, TxValidationState& state);
    void QueueChecks();

    const CBlock& m_block;
    ChainstateManager& m_chainman;
    const bool m_just_test;
    const bool m_are_wanted; // false when the block's scripts are assumed valid
    const uint32_t m_flags;
    const bool m_zeip3_active;
    std::vector<bool> m_begun;                            // by the transactions' places in the block
    std::vector<std::optional<SignatureCounts>> m_counts; // likewise
    std::vector<CScriptCheck> m_new_checks;               // not queued yet
    // Null when scripts are checked by the caller's thread, or not at all.
    CCheckQueue<CScriptCheck, ScriptCheckFailure>* const m_queue;
    // The running checks read the data, so it goes after the guard, which waits for them.
    std::vector<TxCheckData> m_txdata;
    CCheckQueueGuard<CScriptCheck, ScriptCheckFailure> m_queue_guard;
};

// Checks that have begun before the block's turn. They end before the block goes.
struct ScriptChecksAhead {
    const std::shared_ptr<const CBlock> block;
    BlockScriptChecks checks;
};
