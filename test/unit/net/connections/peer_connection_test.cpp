/*
 * Checks that a block which is still being read lets other work go first, but only once. A
 * transport produces the bytes, the node absorbs them until a message is complete, and the move to
 * the process queue shows that message to the reader.
 */
#include "net/connections/peer_connection.h"

#include "kernel/chain_selection.h"
#include "net/connections/message_processor.h"
#include "primitives/block.h"
#include "test/unit/net/connections/joined_transports.h"

#include <gtest/gtest.h>

namespace {

// Takes every message for a block, and does not get on with reading it.
class SlowReader : public NetEventsInterface
{
public:
    void InitializeNode(const CNode&, ServiceFlags) override {}
    void FinalizeNode(const CNode&) override {}
    bool HasAllDesirableServiceFlags(ServiceFlags) const override { return true; }
    void MessageArrived(CNetMessage& message) override { message.m_block = m_block.get_future(); }
    bool ProcessMessages(CNode&, std::atomic<bool>&) override { return false; }
    bool SendMessages(CNode&) override { return true; }

private:
    // It never gets a value, so the future in the message stays unready. A promise gives out its
    // future once, so each reader can take one message only.
    std::promise<std::shared_ptr<const CBlock>> m_block;
};

TEST(PeerConnection, ABlockThatIsBeingReadGivesWayOnce)
{
    SelectChainParams(ChainType::REGTEST);
    CNode node{0, nullptr, CAddress{}, 0, 0, CService{}, "", ConnectionType::INBOUND, false};
    EXPECT_FALSE(node.NextMessageGivesWay());

    V1Transport remote{1};
    CSerializedNetMsg message{Message("block", 100)};
    ASSERT_TRUE(remote.SetMessageToSend(message));
    bool is_complete = false;
    // Header and payload are handed out one after the other, so one round is not enough.
    while (!is_complete) {
        const std::span bytes{remote.PeekBytesToSend(false).bytes};
        ASSERT_TRUE(node.AbsorbReceivedBytes(bytes, is_complete));
        remote.MarkBytesSent(bytes.size());
    }
    SlowReader reader;
    node.MoveReceivedToProcessQueue(reader);
    EXPECT_TRUE(node.NextMessageGivesWay());
    EXPECT_FALSE(node.NextMessageGivesWay());
    // Giving way has not removed the message from the queue.
    EXPECT_TRUE(node.TakeReceivedMessage());
}

} // namespace
