#pragma once

#include "net/connections/connection_types.h"
#include "util/locks.h"

#include <cstdint>
#include <unordered_map>
#include <variant>

enum class RegisterResult {
    NOT_FOUND, // we never offered it to this peer
    SUCCESS,
    ALREADY_REGISTERED,
    PROTOCOL_VIOLATION,
};

// The salt that both sides share.
struct TxReconciliationState {
    uint64_t m_k0;
    uint64_t m_k1;
};

// It does not matter which salt is whose.
TxReconciliationState CombineReconciliationSalts(uint64_t salt, uint64_t other_salt);

// Negotiates with peers that transactions will be announced by set reconciliation (BIP330). Any thread may
// use it.
class TxReconciliationTracker
{
public:
    explicit TxReconciliationTracker(uint32_t version) : m_recon_version{version} {}

    // Gives the salt to offer to the peer.
    uint64_t PreRegisterPeer(NodeId peer);
    // Takes the peer's own offer.
    RegisterResult RegisterPeer(NodeId peer, bool is_inbound, uint32_t peer_version, uint64_t remote_salt);
    bool IsPeerRegistered(NodeId peer) const;
    void ForgetPeer(NodeId peer);

private:
    const uint32_t m_recon_version;
    mutable Mutex m_lock;
    // The salt we offered, then what came of it.
    std::unordered_map<NodeId, std::variant<uint64_t, TxReconciliationState>> m_states GUARDED_BY(m_lock);
};
