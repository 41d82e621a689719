// Whoever understands the messages of peers, as the connection manager sees it.
#pragma once

#include "net/message_types.h"
#include "util/locks.h"

#include <atomic>

class CNode;
struct CNetMessage;

// Held by the thread that processes messages for as long as it lives.
inline Mutex MessageProcessingMutex;

class NetEventsInterface
{
public:
    // Every new connection is registered before anything else happens to it, and finalized as it is
    // destroyed.
    virtual void InitializeNode(const CNode& node, ServiceFlags offered_services) = 0;
    virtual void FinalizeNode(const CNode& node) = 0;

    // Whether a peer with these services is worth an outbound connection.
    virtual bool HasAllDesirableServiceFlags(ServiceFlags services) const = 0;

    // Runs on the thread that reads the sockets, before the message waits for its turn.
    virtual void MessageArrived(CNetMessage& /*message*/) {}

    // Both run under MessageProcessingMutex. The first handles what the peer sent and tells whether more work
    // is waiting; it returns early once `interrupt` is set.
    virtual bool ProcessMessages(CNode& node, std::atomic<bool>& interrupt) = 0;
    virtual bool SendMessages(CNode& node) = 0;

protected:
    ~NetEventsInterface() = default;
};
