#pragma once

#include "consensus/validation_state.h"
#include "kernel/chainstate_role.h"
#include "kernel/mempool_events.h"
#include "util/task_runner.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class CBlock;
class CBlockIndex;
struct CBlockLocator;

// What a listener may hear of validation. Listeners do not throw.
//
// Three events arrive on the thread that raises them, before the raising call returns; all others later, one
// at a time and in the order in which they were raised.
class CValidationInterface
{
public:
    virtual void UpdatedBlockTip(const CBlockIndex* /*new_tip*/, const CBlockIndex* /*fork; may be null*/,
                                 bool /*in_initial_download*/)
    {
    }
    // At once, with cs_main held.
    virtual void ActiveTipChange(const CBlockIndex& /*new_tip*/, bool /*in_initial_download*/) {}
    // Calls the function, which brings events of single transactions: those that waited one behind the other.
    // A listener that writes them to the disk can so do it once for all.
    virtual void HearTogether(const std::function<void()>& bring_events) { bring_events(); }
    virtual void TransactionAddedToMempool(const NewMempoolTransactionInfo&, uint64_t /*mempool_sequence*/) {}
    // Not for transactions that a block included.
    virtual void TransactionRemovedFromMempool(const TransactionRef&, MemPoolRemovalReason,
                                               uint64_t /*mempool_sequence*/)
    {
    }
    virtual void MempoolTransactionsRemovedForBlock(const std::vector<RemovedMempoolTransactionInfo>&,
                                                    uint32_t /*block_height*/)
    {
    }
    virtual void BlockConnected(ChainstateRole, const std::shared_ptr<const CBlock>&, const CBlockIndex*) {}
    virtual void BlockDisconnected(const std::shared_ptr<const CBlock>&, const CBlockIndex*) {}
    virtual void ChainStateFlushed(ChainstateRole, const CBlockLocator&) {}
    // At once.
    virtual void BlockChecked(const CBlock&, const BlockValidationState&) {}
    // At once, with cs_main held.
    virtual void NewPoWValidBlock(const CBlockIndex*, const std::shared_ptr<const CBlock>&) {}

protected:
    ~CValidationInterface() = default; // listeners belong to those who made them
};

// Hands the events of validation and mempool to every registered listener, in the order of registration.
//
// Events may be raised, and listeners registered and removed, from any thread, also from inside a listener.
class ValidationSignals
{
public:
    // The runner decides on which thread queued events are delivered.
    explicit ValidationSignals(std::unique_ptr<util::TaskRunnerInterface> task_runner);
    ~ValidationSignals();

    // The listener stays the caller's, who unregisters it before destroying it.
    void RegisterValidationInterface(CValidationInterface* listener);
    void RegisterSharedValidationInterface(std::shared_ptr<CValidationInterface> listener);
    void UnregisterValidationInterface(CValidationInterface* listener);
    void UnregisterSharedValidationInterface(const std::shared_ptr<CValidationInterface>& listener);
    void UnregisterAllValidationInterfaces();

    // Runs the function behind all events queued so far.
    void EnqueueCallback(std::function<void()> function);
    // Returns once everything queued before is delivered. Never call it under a lock that a listener takes.
    void SyncWithValidationInterfaceQueue();
    size_t QueuedCallbackCount() const;
    // Delivers everything queued on the calling thread; only once no other thread serves the queue.
    void FlushBackgroundCallbacks();

    void UpdatedBlockTip(const CBlockIndex* new_tip, const CBlockIndex* fork, bool in_initial_download);
    void ActiveTipChange(const CBlockIndex& new_tip, bool in_initial_download);
    void TransactionAddedToMempool(const NewMempoolTransactionInfo& info, uint64_t mempool_sequence);
    void TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                       uint64_t mempool_sequence);
    void MempoolTransactionsRemovedForBlock(const std::vector<RemovedMempoolTransactionInfo>& removed,
                                            uint32_t block_height);
    void BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                        const CBlockIndex* index);
    void BlockDisconnected(const std::shared_ptr<const CBlock>& block, const CBlockIndex* index);
    void ChainStateFlushed(ChainstateRole role, const CBlockLocator& locator);
    void BlockChecked(const CBlock& block, const BlockValidationState& state);
    void NewPoWValidBlock(const CBlockIndex* index, const std::shared_ptr<const CBlock>& block);

private:
    std::unique_ptr<class ValidationSignalsImpl> m_impl;
};
