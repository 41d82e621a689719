// The dashboard of peer connections that -netinfo shows.
#pragma once

#include "client/request_handlers.h"
#include "json/univalue.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// One row of the listing. Times are in seconds since 1970, 0 for never; pings in seconds, -1 when unknown.
struct Peer {
    std::string address;
    std::string sub_version;
    std::string connection_type;
    std::string network;
    std::string age;
    std::string services;
    std::string transport;
    double min_ping;
    double ping;
    int64_t addresses_processed;
    int64_t addresses_rate_limited;
    int64_t last_block;
    int64_t last_receive;
    int64_t last_send;
    int64_t last_transaction;
    int64_t id;
    uint32_t mapped_as;
    int32_t version;
    bool relays_addresses;
    bool high_bandwidth_from;
    bool high_bandwidth_to;
    bool outbound;
    bool relays_transactions;
};

// Inbound peers first, then by their best ping.
bool PeerBefore(const Peer& a, const Peer& b);

// Good for one dashboard.
class NetinfoRequestHandler : public BaseRequestHandler
{
public:
    UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) override;
    UniValue InterpretReply(UniValue reply) override;

private:
    static constexpr size_t NETWORK_COUNT = 7;

    // Connections by network, and their sum at the end.
    using Counts = std::array<unsigned, NETWORK_COUNT + 1>;

    bool ShowsPeers() const { return m_details_level > 0; }
    bool ShowsAddresses() const { return m_details_level == 2 || m_details_level == 4; }
    bool ShowsVersions() const { return m_details_level == 3 || m_details_level == 4; }

    void TakePeer(const UniValue& peer, int64_t now);
    void ListPeer(const UniValue& peer, const std::string& network, int64_t now);
    std::string PeerListing(int64_t now);
    std::string PeerRow(const Peer& peer, int64_t now) const;
    std::string CountsTable(const UniValue& networks) const;

    Counts m_inbound{};
    Counts m_outbound{};
    unsigned m_block_relay_count{0};
    unsigned m_manual_count{0};

    unsigned m_details_level{0};
    bool m_outbound_only{false};
    bool m_asmap_on{false};
    size_t m_address_width{0};
    size_t m_processed_width{5};
    size_t m_rate_limited_width{6};
    size_t m_age_width{5};
    size_t m_id_width{2};
    size_t m_services_width{6};
    std::vector<Peer> m_peers;
};
