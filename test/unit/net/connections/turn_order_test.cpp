/*
 * Simulates a node that hears its peers in turns, and measures how long each waits and how much
 * time it gets. No real time passes: m_now is the clock, moved on by the cost of each message and
 * by a small step per round. Each round, Run announces the nodes with BeginRound, asks MayTakeTurn
 * for one after the other, hears those that may speak and reports the time with NoteMessage.
 */
#include "net/connections/turn_order.h"

#include "kernel/chain_selection.h"
#include "net/connections/peer_connection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <list>
#include <memory>

namespace {

using namespace std::chrono_literals;
using std::chrono::microseconds;

// The fields before `node` describe how a peer behaves and are set by the test; the rest is state
// and results that the simulation keeps.
struct Speaker {
    uint64_t group;
    microseconds message_time; // that one of its messages takes
    microseconds pause{0};     // after each answer
    ConnectionType type{ConnectionType::INBOUND};
    bool brings_news{false};
    bool reconnects{false}; // for each message
    std::unique_ptr<CNode> node{};
    // When its next message is ready; the wait is counted from here.
    microseconds speaks_at{0};
    microseconds longest_wait{0};
    microseconds time_taken{0};
};

// A node that hears its peers one after the other.
class TurnOrderTest : public testing::Test
{
protected:
    TurnOrderTest() { SelectChainParams(ChainType::REGTEST); }

    void Connect(Speaker& speaker)
    {
        // A new connection has a new id and a fresh CNode but the same group. The speaker's own
        // figures stay, so its waits are measured across reconnects.
        speaker.node = std::make_unique<CNode>(m_next_id++, nullptr, CAddress{}, speaker.group, 0, CService{},
                                               "", speaker.type, /*inbound_onion=*/false);
    }
    Speaker& Add(Speaker speaker)
    {
        Connect(speaker);
        speaker.speaks_at = m_now;
        return m_speakers.emplace_back(std::move(speaker));
    }
    // They always have something to say. Returns when the node has heard each of them several times.
    void AddBusyStrangers(microseconds message_time, bool reconnects = false, bool one_group = false)
    {
        constexpr int COUNT = 100;
        for (uint64_t i = 0; i < COUNT; ++i) {
            // Groups start at 100, apart from the low numbers that the tests give to their own
            // speakers.
            Add({.group = one_group ? 100 : 100 + i, .message_time = message_time, .reconnects = reconnects});
        }
        // With even shares that is about five messages each: 15 seconds for messages of 30 ms.
        Run(5 * COUNT * message_time);
    }

    void Run(microseconds time)
    {
        // The added step keeps the clock going when nobody has anything to say; without it the
        // loop would not end. A round is always finished, so the clock can pass `end`.
        for (const microseconds end = m_now + time; m_now < end; m_now += 100us) {
            std::vector<CNode*> nodes;
            for (const Speaker& speaker : m_speakers) nodes.push_back(speaker.node.get());
            m_order.BeginRound(nodes, m_now);
            bool more_work = false;
            for (CNode* const node : nodes) {
                if (!m_order.MayTakeTurn(*node, more_work, m_now)) {
                    // Later peers of the round are asked with the knowledge that somebody was held
                    // back or has more to say.
                    more_work = true;
                    continue;
                }
                const microseconds start = m_now;
                Speaker& speaker = *std::ranges::find(
                    m_speakers, node, [](const Speaker& speaker) { return speaker.node.get(); });
                if (m_now >= speaker.speaks_at) Hear(speaker);
                // Without a pause the next message is ready at once, so a busy speaker counts as
                // more work right after it was heard.
                more_work |= m_now >= speaker.speaks_at;
                m_order.NoteMessage(*node, m_now - start, m_now);
                // This comes after NoteMessage because Connect destroys the old node. The next
                // round collects the pointers anew.
                if (speaker.reconnects && m_now > start) Connect(speaker);
            }
        }
    }

    // A list, because Add returns references that must stay valid while more speakers are added.
    std::list<Speaker> m_speakers;
    microseconds m_now{0};

private:
    void Hear(Speaker& speaker)
    {
        m_now += speaker.message_time;
        speaker.node->m_brought_news = speaker.brings_news;
        // The clock has already moved on, so a wait includes the time of the message itself.
        speaker.longest_wait = std::max(speaker.longest_wait, m_now - speaker.speaks_at);
        speaker.time_taken += speaker.message_time;
        speaker.speaks_at = m_now + speaker.pause;
    }

    TurnOrder m_order;
    NodeId m_next_id{0};
};

TEST_F(TurnOrderTest, WhoTakesLittleTimeDoesNotWaitForThoseWhoTakeMuch)
{
    for (const microseconds message_time : {2'000us, 30'000us, 200'000us}) {
        for (const bool reconnects : {false, true}) {
            m_speakers.clear();
            AddBusyStrangers(message_time, reconnects);
            const Speaker& pinger = Add({.group = 1, .message_time = 10us, .pause = 50ms});
            const Speaker& miner =
                Add({.group = 2, .message_time = 500ms, .pause = 10s, .brings_news = true});
            const Speaker& payer = Add({.group = 3, .message_time = 1ms, .pause = 10ms, .brings_news = true});
            Run(60s);
            // For messages of 200 ms this is 620 ms, or 1.12 s with the miner's own message, which
            // others may have to sit through. One message from each of the hundred strangers would
            // take 20 s.
            const microseconds limit = 3 * message_time + 20ms;
            EXPECT_LT(pinger.longest_wait, limit + miner.message_time);
            EXPECT_LT(miner.longest_wait, limit + miner.message_time);
            EXPECT_LT(payer.longest_wait, limit + miner.message_time);
        }
    }
}

TEST_F(TurnOrderTest, SomebodyOfTheSameGroupNeedNotWaitEither)
{
    for (const bool reconnects : {false, true}) {
        m_speakers.clear();
        Speaker& pinger = Add({.group = 100, .message_time = 10us, .pause = 50ms});
        AddBusyStrangers(30ms, reconnects, /*one_group=*/true);
        pinger.longest_wait = 0us; // newcomers wait for each other once
        Run(60s);
        // Room for three messages of 30 ms, where hearing all hundred strangers would take 3 s.
        EXPECT_LT(pinger.longest_wait, 100ms) << reconnects;
    }
}

TEST_F(TurnOrderTest, PeersOfOurChoiceHaveHalfOfTheTimeIfTheyNeedIt)
{
    const Speaker& chosen = Add({.group = 1, .message_time = 1ms, .type = ConnectionType::MANUAL});
    AddBusyStrangers(100ms);
    // AddBusyStrangers has already run for 50 s, which must not count.
    const microseconds before = chosen.time_taken;
    Run(100s);
    // Half of the 100 s would be 50 s.
    EXPECT_GT(chosen.time_taken - before, 45s);
    EXPECT_LT(chosen.time_taken - before, 90s);
}

TEST_F(TurnOrderTest, StrangersHaveEvenShares)
{
    // It had all of the time before.
    const Speaker& first = Add({.group = 1, .message_time = 5ms});
    Run(1000s);
    // Each round has 5 ms of speech and a step of 0.1 ms, so about 980 s are within reach.
    EXPECT_GT(first.time_taken, 950s);
    AddBusyStrangers(5ms);
    Run(60s);
    const microseconds before = first.time_taken;
    Run(101s);
    // 101 speakers share 101 s, so an even share is one second, or 200 messages of 5 ms; a fifth
    // more or less is allowed.
    EXPECT_GT(first.time_taken - before, 800ms);
    EXPECT_LT(first.time_taken - before, 1'200ms);
}

} // namespace
