#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "net/protocol_versions.h"
#include "util/clock.h"

void PeerManagerImpl::PushNodeVersion(CNode& node, const Peer& peer)
{
    const CAddress& address = node.m_addr;
    // What the peer learns of its own address is what we connected to, and nothing of a proxy.
    const bool tell_address = address.IsRoutable() && !IsProxy(address) && address.IsAddrV1Compatible();
    const CService their_address = tell_address ? static_cast<const CService&>(address) : CService{};
    const CService our_address; // is advertised by "addr" messages
    const auto our_services = uint64_t{peer.m_services_offered};
    const int32_t height = m_best_height;
    const bool relay = !RejectsIncomingTxs(node);

    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::VERSION, PROTOCOL_VERSION, our_services,
                                               GetMockableTimeSeconds(), uint64_t{address.nServiceFlags},
                                               WithParams(ADDR_ENCODING_V1, their_address), our_services,
                                               WithParams(ADDR_ENCODING_V1, our_address), node.m_local_nonce,
                                               g_user_agent, height, relay));

    if (g_log_ip_addresses) {
        LOG_DEBUG(LogCategory::NET,
                  "send version message: version %d, blocks=%d, them=%s, txrelay=%d, peer=%d\n",
                  PROTOCOL_VERSION, height, their_address.ToAddrPortString(), relay, node.m_id);
    } else {
        LOG_DEBUG(LogCategory::NET, "send version message: version %d, blocks=%d, txrelay=%d, peer=%d\n",
                  PROTOCOL_VERSION, height, relay, node.m_id);
    }
}
