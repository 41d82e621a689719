/*
 * Creates and destroys the record kept for a peer.
 */
#include "net/peers/peer_records.h"

#include "net/relay/headers_presync.h"

Peer::Peer(NodeId id, ServiceFlags services_offered, bool is_inbound)
    : m_id{id}, m_services_offered{services_offered}, m_is_inbound{is_inbound}
{
}

// Defaulted here and not in the header, as deleting m_headers_sync needs the complete
// HeadersSyncState.
Peer::~Peer() = default;
