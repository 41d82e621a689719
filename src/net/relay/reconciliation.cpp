/*
 * Tracks for each peer how far the agreement on a shared salt has come. PreRegisterPeer() must
 * come first and stores our random salt; RegisterPeer() then replaces it with the keys derived
 * from both salts; ForgetPeer() drops either. The type held in the variant is the state, and one
 * lock guards the map.
 */
#include "net/relay/reconciliation.h"

#include "logging/logger.h"
#include "serialize/hash.h"
#include "system/fast_random.h"
#include "util/byte_order.h"

#include <algorithm>

TxReconciliationState CombineReconciliationSalts(uint64_t salt, uint64_t other_salt)
{
    static const HashingWriter SALT_HASHER{MakeTaggedHasher("Tx Relay Salting")};
    HashingWriter hasher{SALT_HASHER};
    // Both sides must hash the same bytes, so the smaller salt goes first: 7 and 3 give 3, 7 on
    // either side.
    hasher << std::min(salt, other_salt) << std::max(salt, other_salt);
    const uint256 digest = hasher.Sha256();
    return {ReadLittleEndian64(digest.data()), ReadLittleEndian64(digest.data() + 8)};
}

uint64_t TxReconciliationTracker::PreRegisterPeer(NodeId peer)
{
    const UniqueLock lock{m_lock};
    LOG_DEBUG(LogCategory::TXRECONCILIATION, "Pre-register peer=%d\n", peer);
    const uint64_t salt = FastRandomGenerator{}.Rand64();
    m_states.emplace(peer, salt);
    return salt;
}

RegisterResult TxReconciliationTracker::RegisterPeer(NodeId peer, bool is_inbound, uint32_t peer_version,
                                                     uint64_t remote_salt)
{
    const UniqueLock lock{m_lock};
    const auto it = m_states.find(peer);
    if (it == m_states.end()) return RegisterResult::NOT_FOUND;
    const uint64_t* const local_salt = std::get_if<uint64_t>(&it->second);
    if (!local_salt) return RegisterResult::ALREADY_REGISTERED;
    // The lower of the two versions applies, so 0 on either side fails. Our salt then stays, and
    // the peer remains unregistered.
    if (std::min(m_recon_version, peer_version) < 1) return RegisterResult::PROTOCOL_VIOLATION;

    LOG_DEBUG(LogCategory::TXRECONCILIATION, "Register peer=%d (inbound=%i)\n", peer, is_inbound);
    it->second = CombineReconciliationSalts(*local_salt, remote_salt);
    return RegisterResult::SUCCESS;
}

bool TxReconciliationTracker::IsPeerRegistered(NodeId peer) const
{
    const UniqueLock lock{m_lock};
    const auto it = m_states.find(peer);
    return it != m_states.end() && std::holds_alternative<TxReconciliationState>(it->second);
}

void TxReconciliationTracker::ForgetPeer(NodeId peer)
{
    const UniqueLock lock{m_lock};
    if (m_states.erase(peer) > 0) {
        LOG_DEBUG(LogCategory::TXRECONCILIATION, "Forget txreconciliation state of peer=%d\n", peer);
    }
}
