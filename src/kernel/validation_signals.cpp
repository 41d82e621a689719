/*
 * Passes validation events to the registered listeners, either at once in the caller's thread or
 * later through a task runner. The event methods of ValidationSignals wrap an event in two
 * functions, one to describe it for the log and one to call a listener, and give them to Raise or
 * Queue. Queue stores the pair in m_waiting and posts a HandleNext task, which takes entries from
 * the front and walks the listeners. Separate mutexes guard the listeners and the waiting entries.
 * Delivery in the order of queuing needs a runner that runs its tasks one after another.
 */
#include "kernel/validation_signals.h"

#include "chain/block_index.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/locks.h"

#include <deque>
#include <functional>
#include <future>
#include <list>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

using tinyformat::formatString;

namespace {

// A listener may hold its lock for so many.
constexpr size_t MAX_EVENTS_TOGETHER = 1'000;

} // namespace

// Keeps the listeners and calls them, never with its lock held.
class ValidationSignalsImpl
{
public:
    explicit ValidationSignalsImpl(std::unique_ptr<util::TaskRunnerInterface> task_runner)
        : m_task_runner{std::move(task_runner)}
    {
        // Enqueue uses the runner without a check, so a null one has to fail here.
        FATAL_CHECK(m_task_runner);
    }

    void Register(std::shared_ptr<CValidationInterface> listener)
    {
        const UniqueLock lock{m_mutex};
        // The address is read before the pointer is moved away below. A listener that is
        // registered again finds its old entry, which keeps its place and count, so it is not told
        // twice. The end iterator only fills the slot until a new entry exists.
        const auto [known, inserted] = m_by_address.emplace(listener.get(), m_entries.end());
        if (inserted) known->second = m_entries.emplace(m_entries.end());
        known->second->listener = std::move(listener);
    }

    void Unregister(CValidationInterface* listener)
    {
        // Declared before the lock and so destroyed after it: a last reference to the listener is
        // dropped with m_mutex free.
        Entries gone;
        const UniqueLock lock{m_mutex};
        const auto known = m_by_address.find(listener);
        if (known == m_by_address.end()) return;
        // If a delivery to this listener is running, the count falls from 2 to 1 and the entry
        // lives until that delivery ends. Nothing here waits for it, so the listener may still be
        // busy when this returns.
        Release(known->second, gone);
        m_by_address.erase(known);
    }

    void Clear()
    {
        Entries gone;
        const UniqueLock lock{m_mutex};
        // Entries that were unregistered during a delivery are no longer in the map, so their
        // registration is not released twice.
        for (const auto& [address, entry] : m_by_address) Release(entry, gone);
        m_by_address.clear();
    }

    using Describe = std::function<std::string()>;
    using Deliver = std::function<void(CValidationInterface& listener)>;

    // Describes the event in the log and tells the listeners at once.
    void Raise(const Describe& describe, const Deliver& deliver)
    {
        LOG_DEBUG(LogCategory::VALIDATION, "%s\n", describe());
        TellListeners(deliver);
    }

    // As Raise, later. Both functions own what they need.
    void Queue(Describe describe, Deliver deliver, bool of_single_transaction = false)
    {
        // Has to come before the move below, which takes `describe` away.
        LOG_DEBUG(LogCategory::VALIDATION, "Enqueuing %s\n", describe());
        Enqueue({.describe = std::move(describe),
                 .deliver = std::move(deliver),
                 .of_single_transaction = of_single_transaction});
    }

    void EnqueueCallback(std::function<void()> function) { Enqueue({.callback = std::move(function)}); }

    // Leaves out what HandleNext has already taken, even if its delivery is still running.
    size_t WaitingCount()
    {
        const UniqueLock lock{m_waiting_mutex};
        return m_waiting.size();
    }

    util::TaskRunnerInterface& TaskRunner() { return *m_task_runner; }

private:
    struct RegistrationEntry {
        std::shared_ptr<CValidationInterface> listener;
        int count{1}; // one for the registration and one for each delivery that is running
    };
    using Entries = std::list<RegistrationEntry>;

    // An event or, without `deliver`, a callback.
    struct Waiting {
        Describe describe{};
        Deliver deliver{};
        std::function<void()> callback{};
        bool of_single_transaction{false};
    };

    void Enqueue(Waiting waiting)
    {
        {
            const UniqueLock lock{m_waiting_mutex};
            m_waiting.push_back(std::move(waiting));
        }
        // The entry is stored first so that the task can find it. The lock is free by now, because
        // a runner that ran the task at once would take it again in TakeNext.
        m_task_runner->Enqueue([this] { HandleNext(); });
    }

    // There are as many calls as things that wait, and the last ones may find nothing left.
    void HandleNext()
    {
        const std::vector<Waiting> next = TakeNext();
        // Three transaction events post three tasks. The first task may take all three events, and
        // the other two then stop here.
        if (next.empty()) return;
        // A callback is not marked as a single transaction, so TakeNext returns it alone and
        // nothing behind it is lost by returning here.
        if (next.front().callback) return next.front().callback();
        for (const Waiting& event : next) LOG_DEBUG(LogCategory::VALIDATION, "%s\n", event.describe());
        if (!next.front().of_single_transaction) return TellListeners(next.front().deliver);
        // Each listener gets the whole batch, in order, through one HearTogether call before the
        // walk moves to the next listener.
        TellListeners([&](CValidationInterface& listener) {
            listener.HearTogether([&] {
                for (const Waiting& event : next) event.deliver(listener);
            });
        });
    }

    // Events of single transactions come together: a listener that writes them to the disk is slow with each.
    std::vector<Waiting> TakeNext()
    {
        const UniqueLock lock{m_waiting_mutex};
        std::vector<Waiting> next;
        // One entry is taken before the condition looks at next.back(). With two transaction
        // events, a block event and a transaction event waiting, successive calls return two, one
        // and one, so grouping does not change the order. Of 1,500 transaction events in a row,
        // the first call takes 1,000 and the second 500.
        do {
            if (m_waiting.empty()) break;
            next.push_back(std::move(m_waiting.front()));
            m_waiting.pop_front();
        } while (next.back().of_single_transaction && next.size() < MAX_EVENTS_TOGETHER &&
                 !m_waiting.empty() && m_waiting.front().of_single_transaction);
        return next;
    }

    void TellListeners(const Deliver& deliver)
    {
        Entries gone;
        UniqueLock lock{m_mutex};
        // A listener registered during the walk goes to the end of the list and hears this event
        // as well.
        for (auto entry = m_entries.begin(); entry != m_entries.end();) {
            // The extra count keeps the entry in the list, and with it the iterator and the
            // listener alive, while the lock is open.
            ++entry->count;
            {
                // Unlocks until the end of this block, so that a listener can register or
                // unregister from within the call without a deadlock.
                const ReverseLockGuard unlocked{lock};
                deliver(*entry->listener);
            }
            // Only now: the listener may have changed the list.
            const auto next = std::next(entry);
            // `next` is taken before this, since the entry may move to `gone`, and its successor
            // would then be one of that list.
            Release(entry, gone);
            entry = next;
        }
    }

    // The caller lets go of `gone` after the lock: the end of a listener may need others, cs_main among them.
    void Release(Entries::iterator entry, Entries& gone) REQUIRES(m_mutex)
    {
        // Splicing moves the node without destroying the listener, and iterators to the other
        // entries stay valid.
        if (--entry->count == 0) gone.splice(gone.end(), m_entries, entry);
    }

    Mutex m_mutex;
    Entries m_entries GUARDED_BY(m_mutex); // in the order of registration
    // Storing iterators works because a std::list keeps them valid when other entries come and go.
    std::unordered_map<CValidationInterface*, Entries::iterator> m_by_address GUARDED_BY(m_mutex);
    Mutex m_waiting_mutex;
    std::deque<Waiting> m_waiting GUARDED_BY(m_waiting_mutex);
    // Declared last and so destroyed first, while the lists and mutexes that HandleNext uses still
    // exist.
    const std::unique_ptr<util::TaskRunnerInterface> m_task_runner;
};

ValidationSignals::ValidationSignals(std::unique_ptr<util::TaskRunnerInterface> task_runner)
    : m_impl{std::make_unique<ValidationSignalsImpl>(std::move(task_runner))}
{
}

// Defaulted at a point where ValidationSignalsImpl is complete, which deleting m_impl needs.
ValidationSignals::~ValidationSignals() = default;

void ValidationSignals::RegisterValidationInterface(CValidationInterface* listener)
{
    // The empty deleter means that this pointer does not own the listener. The caller must keep it
    // alive until it is unregistered and no delivery to it is running.
    RegisterSharedValidationInterface({listener, [](CValidationInterface*) {}});
}

void ValidationSignals::RegisterSharedValidationInterface(std::shared_ptr<CValidationInterface> listener)
{
    m_impl->Register(std::move(listener));
}

void ValidationSignals::UnregisterValidationInterface(CValidationInterface* listener)
{
    m_impl->Unregister(listener);
}

void ValidationSignals::UnregisterSharedValidationInterface(
    const std::shared_ptr<CValidationInterface>& listener)
{
    // Entries are found by address, so another shared pointer to the same object works too.
    m_impl->Unregister(listener.get());
}

void ValidationSignals::UnregisterAllValidationInterfaces() { m_impl->Clear(); }

void ValidationSignals::EnqueueCallback(std::function<void()> function)
{
    m_impl->EnqueueCallback(std::move(function));
}

void ValidationSignals::SyncWithValidationInterfaceQueue()
{
    std::promise<void> reached;
    // The callback waits behind the events queued before it, so with a runner that works in order
    // those are delivered by the time it runs. Capturing the local promise by reference is
    // possible because this function waits for it. Calling this from a listener or callback on
    // such a runner would wait forever, as would holding a lock that a waiting listener needs.
    EnqueueCallback([&reached] { reached.set_value(); });
    reached.get_future().wait();
}

size_t ValidationSignals::QueuedCallbackCount() const { return m_impl->WaitingCount(); }

void ValidationSignals::FlushBackgroundCallbacks() { m_impl->TaskRunner().Drain(); }

void ValidationSignals::UpdatedBlockTip(const CBlockIndex* new_tip, const CBlockIndex* fork,
                                        bool in_initial_download)
{
    // Only the pointers are copied, so the block indexes must outlive the delivery. `fork` may be
    // null, `new_tip` may not.
    m_impl->Queue(
        [=] {
            return formatString("UpdatedBlockTip: new block hash=%s fork block hash=%s (in IBD=%s)",
                                new_tip->GetBlockHash().ToString(),
                                fork ? fork->GetBlockHash().ToString() : "null", in_initial_download);
        },
        [=](CValidationInterface& listener) {
            listener.UpdatedBlockTip(new_tip, fork, in_initial_download);
        });
}

void ValidationSignals::ActiveTipChange(const CBlockIndex& new_tip, bool in_initial_download)
{
    // Capturing by reference is enough, because Raise is done with both functions before it
    // returns.
    m_impl->Raise(
        [&] {
            return formatString("ActiveTipChange: new block hash=%s block height=%d",
                                new_tip.GetBlockHash().ToString(), new_tip.nHeight);
        },
        [&](CValidationInterface& listener) { listener.ActiveTipChange(new_tip, in_initial_download); });
}

void ValidationSignals::TransactionAddedToMempool(const NewMempoolTransactionInfo& info,
                                                  uint64_t mempool_sequence)
{
    // The caller's `info` may be gone by the time of delivery, so the second function copies it
    // whole. The description needs only the transaction.
    m_impl->Queue(
        [tx = info.tx] {
            return formatString("TransactionAddedToMempool: txid=%s wtxid=%s", tx->GetHash().ToString(),
                                tx->GetWitnessHash().ToString());
        },
        [=](CValidationInterface& listener) { listener.TransactionAddedToMempool(info, mempool_sequence); },
        /*of_single_transaction=*/true);
}

void ValidationSignals::TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                                      uint64_t mempool_sequence)
{
    // Marked like an addition, so both kinds can share a batch and keep their order among each
    // other.
    m_impl->Queue(
        [=] {
            return formatString("TransactionRemovedFromMempool: txid=%s wtxid=%s reason=%s",
                                tx->GetHash().ToString(), tx->GetWitnessHash().ToString(),
                                RemovalReasonName(reason));
        },
        [=](CValidationInterface& listener) {
            listener.TransactionRemovedFromMempool(tx, reason, mempool_sequence);
        },
        /*of_single_transaction=*/true);
}

void ValidationSignals::MempoolTransactionsRemovedForBlock(
    const std::vector<RemovedMempoolTransactionInfo>& removed, uint32_t block_height)
{
    // The count is taken now, which spares the description a copy of the vector. The delivery does
    // copy it, as `removed` is only a reference.
    m_impl->Queue(
        [count = removed.size(), block_height] {
            return formatString("MempoolTransactionsRemovedForBlock: block height=%s txs removed=%s",
                                block_height, count);
        },
        [=](CValidationInterface& listener) {
            listener.MempoolTransactionsRemovedForBlock(removed, block_height);
        });
}

void ValidationSignals::BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                                       const CBlockIndex* index)
{
    // The copied shared pointer keeps the block alive until the event has been delivered; `index`
    // is a plain pointer and has to stay valid by itself.
    m_impl->Queue(
        [=] {
            return formatString("BlockConnected: block hash=%s block height=%d",
                                index->GetBlockHash().ToString(), index->nHeight);
        },
        [=](CValidationInterface& listener) { listener.BlockConnected(role, block, index); });
}

void ValidationSignals::BlockDisconnected(const std::shared_ptr<const CBlock>& block,
                                          const CBlockIndex* index)
{
    m_impl->Queue(
        [=] {
            return formatString("BlockDisconnected: block hash=%s block height=%d",
                                index->GetBlockHash().ToString(), index->nHeight);
        },
        [=](CValidationInterface& listener) { listener.BlockDisconnected(block, index); });
}

void ValidationSignals::ChainStateFlushed(ChainstateRole role, const CBlockLocator& locator)
{
    // A null locator may have no first hash to read, so a zero hash takes its place and is logged
    // as "null".
    m_impl->Queue(
        [newest = locator.IsNull() ? uint256{} : locator.vHave.front()] {
            return formatString("ChainStateFlushed: block hash=%s",
                                newest.IsNull() ? "null" : newest.ToString());
        },
        [=](CValidationInterface& listener) { listener.ChainStateFlushed(role, locator); });
}

void ValidationSignals::BlockChecked(const CBlock& block, const BlockValidationState& state)
{
    // Listeners get the caller's own block and state, so one that needs them after the call has to
    // make copies.
    m_impl->Raise(
        [&] {
            return formatString("BlockChecked: block hash=%s state=%s", block.GetHash().ToString(),
                                state.ToString());
        },
        [&](CValidationInterface& listener) { listener.BlockChecked(block, state); });
}

void ValidationSignals::NewPoWValidBlock(const CBlockIndex* index, const std::shared_ptr<const CBlock>& block)
{
    // Runs in the caller's thread, so a slow listener holds up the caller.
    m_impl->Raise(
        [&] { return formatString("NewPoWValidBlock: block hash=%s", block->GetHash().ToString()); },
        [&](CValidationInterface& listener) { listener.NewPoWValidBlock(index, block); });
}
