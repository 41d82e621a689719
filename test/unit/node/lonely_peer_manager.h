/*
 * Gives tests a PeerManager that works without connections. AnnounceTransaction and ListOrphans
 * use the two public vectors, which a test reads or fills directly; the other overrides do nothing
 * or give back a fixed, neutral answer, so node code may call them at any time and in any order.
 */
#pragma once

#include "net/peers/peer_manager.h"
#include "net/relay/orphans.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Has no peers, and remembers what it was to tell them.
class LonelyPeerManager final : public PeerManager
{
public:
    // One entry for each call, in call order and with repeats, so a test can tell one announcement
    // from two.
    std::vector<uint256> announced; // txids
    std::vector<OrphanInfo> orphans;

    void AnnounceTransaction(const uint256& txid, const uint256&) override { announced.push_back(txid); }
    std::vector<OrphanInfo> ListOrphans() override { return orphans; }

    void StartScheduledTasks(CScheduler&) override {}
    // Every request gets this text, whatever the peer id or the block.
    std::optional<std::string> FetchBlock(NodeId, const CBlockIndex&) override
    {
        return "Peer does not exist";
    }
    void QueuePingsToAll() override {}
    void StoreBestBlock(int32_t, std::chrono::seconds) override {}
    bool FillPeerStats(NodeId, CNodeStateStats&) const override { return false; }
    PeerManagerInfo ManagerInfo() const override { return {}; }
    ServiceFlags DesirableServiceFlags(ServiceFlags) const override { return NODE_NONE; }
    void CheckForStaleTipAndEvictPeers() override {}
    void ProcessMessage(CNode&, CNetMessage&, const std::atomic<bool>&) override {}
    void SetLastBlockAnnouncement(NodeId, std::chrono::seconds) override {}
    void InitializeNode(const CNode&, ServiceFlags) override {}
    void FinalizeNode(const CNode&) override {}
    bool HasAllDesirableServiceFlags(ServiceFlags) const override { return false; }
    bool ProcessMessages(CNode&, std::atomic<bool>&) override { return false; }
    bool SendMessages(CNode&) override { return false; }
};
