/*
 * Checks how validation events travel to listeners: some are queued and wait for the runner,
 * others are delivered at once. ManualRunner holds the queue until a flush drains it, so a test
 * can look at the state between raising an event and hearing it. Listeners write what they hear
 * into one shared list, which shows the order across all of them.
 */
#include "kernel/validation_signals.h"

#include "chain/block_index.h"
#include "primitives/block.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <string>
#include <utility>
#include <vector>

using testing::ElementsAre;

namespace {

// Runs callbacks when the test says so.
class ManualRunner : public util::TaskRunnerInterface
{
public:
    void Enqueue(std::function<void()> callback) override { m_queue.push_back(std::move(callback)); }
    void Drain() override
    {
        // A callback is removed only after it has returned, so it still counts as queued while it
        // runs. Callbacks that it adds are run in the same drain, and adding to the end of a deque
        // leaves the running one in its place.
        for (; !m_queue.empty(); m_queue.pop_front()) m_queue.front()();
    }
    size_t QueuedCount() override { return m_queue.size(); }

private:
    std::deque<std::function<void()>> m_queue;
};

class Listener : public CValidationInterface
{
public:
    Listener(std::string name, std::vector<std::string>& heard) : m_name{std::move(name)}, m_heard{heard} {}

    // Lets a test act from inside a callback; it runs after the event has been written down.
    std::function<void()> on_event = [] {};

    void BlockDisconnected(const std::shared_ptr<const CBlock>&, const CBlockIndex* entry) override
    {
        m_heard.push_back(m_name + std::to_string(entry->nHeight));
        on_event();
    }
    void ActiveTipChange(const CBlockIndex&, bool) override { m_heard.push_back(m_name + " tip"); }

private:
    const std::string m_name;
    std::vector<std::string>& m_heard;
};

class ValidationSignalsTest : public testing::Test
{
protected:
    // The entry only points to its hash, so the fixture holds both.
    ValidationSignalsTest() { m_entry.phashBlock = &m_hash; }

    // The events share the one entry, so flush before raising another height.
    void Raise(int height)
    {
        m_entry.nHeight = height;
        signals.BlockDisconnected(std::make_shared<const CBlock>(), &m_entry);
    }

    ValidationSignals signals{std::make_unique<ManualRunner>()};
    std::vector<std::string> heard;
    Listener a{"a", heard}, b{"b", heard}, c{"c", heard};
    uint256 m_hash;
    CBlockIndex m_entry;
};

TEST_F(ValidationSignalsTest, QueuedEventsWaitAndTipChangesDoNot)
{
    signals.RegisterValidationInterface(&a);
    signals.RegisterValidationInterface(&b);
    signals.RegisterValidationInterface(&a); // once is enough
    Raise(1);
    signals.ActiveTipChange(m_entry, false);
    // The tip change was raised second but is heard first, because it does not pass through the
    // queue.
    EXPECT_THAT(heard, ElementsAre("a tip", "b tip"));
    // One event is one callback, however many listeners there are.
    EXPECT_EQ(signals.QueuedCallbackCount(), 1);
    heard.clear();
    signals.FlushBackgroundCallbacks();
    EXPECT_THAT(heard, ElementsAre("a1", "b1"));
}

TEST_F(ValidationSignalsTest, ListenersMayChangeTheListWhileTheyAreCalled)
{
    signals.RegisterValidationInterface(&a);
    signals.RegisterValidationInterface(&b);
    // While a is being called it removes itself and b and adds c. So b, whose turn had not come,
    // hears nothing, and c still hears event 1.
    a.on_event = [&] {
        signals.UnregisterValidationInterface(&a);
        signals.UnregisterValidationInterface(&b);
        signals.RegisterValidationInterface(&c);
    };
    Raise(1);
    signals.FlushBackgroundCallbacks();
    Raise(2);
    signals.FlushBackgroundCallbacks();
    EXPECT_THAT(heard, ElementsAre("a1", "c1", "c2"));
}

TEST_F(ValidationSignalsTest, SharedListenersLiveUntilTheyAreUnregistered)
{
    auto shared = std::make_shared<Listener>("s", heard);
    const std::weak_ptr<Listener> watch = shared;
    signals.RegisterSharedValidationInterface(shared);
    shared->on_event = [&] {
        signals.UnregisterAllValidationInterfaces();
        EXPECT_FALSE(watch.expired()); // it is being called
    };
    // From here on the registration alone keeps the listener alive.
    shared.reset();
    Raise(1);
    signals.FlushBackgroundCallbacks();
    EXPECT_THAT(heard, ElementsAre("s1"));
    // The call has ended and nothing is registered, so the listener is gone.
    EXPECT_TRUE(watch.expired());
}

TEST_F(ValidationSignalsTest, EventsOfTransactionsThatWaitComeTogether)
{
    struct MempoolListener final : Listener {
        using Listener::Listener;
        void TransactionAddedToMempool(const NewMempoolTransactionInfo&, uint64_t) override { text += '+'; }
        void TransactionRemovedFromMempool(const TransactionRef&, MemPoolRemovalReason, uint64_t) override
        {
            text += '-';
        }
        // The events of a group are delivered inside bring_events, so the brackets in text show
        // where each group starts and ends.
        void HearTogether(const std::function<void()>& bring_events) override
        {
            text += '(';
            bring_events();
            text += ')';
        }
        std::string text;
    } listener{"", heard};
    listener.on_event = [&] { listener.text += 'b'; };
    signals.RegisterValidationInterface(&listener);
    const TransactionRef tx = MakeTransactionRef(CMutableTransaction{});
    const auto add = [&] { signals.TransactionAddedToMempool({.tx = tx}, 0); };
    add();
    signals.TransactionRemovedFromMempool(tx, MemPoolRemovalReason::EXPIRY, 0);
    Raise(1);
    add();
    signals.EnqueueCallback([&] { listener.text += 'c'; });
    add();
    // Six callbacks wait: add, remove, block, add, the test's own, add. Grouping happens only when
    // they are run.
    EXPECT_EQ(signals.QueuedCallbackCount(), 6);
    signals.FlushBackgroundCallbacks();
    // Only neighbouring mempool events share a group. The block event b and the callback c each
    // end one, which keeps the overall order.
    EXPECT_EQ(listener.text, "(+-)b(+)c(+)");
}

// A missing runner must end the process at construction, with the parameter's name in the output.
TEST(ValidationSignalsDeathTest, NeedsARunner) { EXPECT_DEATH(ValidationSignals{nullptr}, "task_runner"); }

} // namespace
