// What the peer manager remembers of each peer.
#pragma once

#include "chain/block_index.h"
#include "filters/bloom_filter.h"
#include "filters/rolling_bloom_filter.h"
#include "net/connections/connection_types.h"
#include "net/message_types.h"
#include "net/relay/address_relay.h"
#include "net/relay/announcement_queue.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "util/locks.h"
#include "util/steady_time.h"
#include "util/uint256.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

// How many blocks one peer is asked for at a time.
inline constexpr size_t MAX_BLOCKS_IN_FLIGHT_PER_PEER = 16;

class HeadersSyncState;

// Transactions on their way to a peer. Only for peers that may want them.
struct TxRelayState {
    mutable RecursiveMutex m_filter_lock;
    bool m_relay_requested GUARDED_BY(m_filter_lock){false}; // the peer wants announcements
    std::unique_ptr<BloomFilter> m_connection_filter GUARDED_BY(m_filter_lock);

    mutable RecursiveMutex m_inventory_lock; // taken before the other
    RollingBloomFilter m_known_inventory GUARDED_BY(m_inventory_lock){50'000, 0.000'001};
    AnnouncementQueue m_inventory_queue GUARDED_BY(m_inventory_lock);
    // Of the chain when the queue was last put in order.
    const CBlockIndex* m_inventory_queue_tip GUARDED_BY(m_inventory_lock){nullptr};
    bool m_mempool_requested GUARDED_BY(m_inventory_lock){false};
    std::chrono::microseconds m_next_inventory_time GUARDED_BY(m_inventory_lock){0};
    // Transactions that came to the mempool later are not served yet: the peer cannot have heard of them.
    uint64_t m_last_inv_mempool_sequence GUARDED_BY(m_inventory_lock){1};

    std::atomic<CAmount> m_peer_fee_filter{0}; // a fee rate per 1,000 virtual bytes
};

// Shared between the map of peers and whoever works on the peer. What has neither a lock nor is atomic
// belongs to the thread that processes messages.
struct Peer {
    Peer(NodeId id, ServiceFlags services_offered, bool is_inbound);
    ~Peer();

    const NodeId m_id;
    const ServiceFlags m_services_offered; // ours to the peer
    const bool m_is_inbound;
    std::atomic<ServiceFlags> m_peer_services{NODE_NONE}; // the peer's to us

    Mutex m_misbehaviour_lock;
    bool m_discourage_pending GUARDED_BY(m_misbehaviour_lock){false};

    Mutex m_block_inv_lock;
    std::vector<uint256> m_block_inv_queue GUARDED_BY(m_block_inv_lock);
    std::vector<uint256> m_block_header_queue GUARDED_BY(m_block_inv_lock);
    uint256 m_getblocks_continuation
        GUARDED_BY(m_block_inv_lock); // once the peer asks for this block, it hears of the tip

    bool m_version_sent{false}; // to an outbound peer
    std::atomic<int32_t> m_start_height{-1};

    std::atomic<uint64_t> m_ping_nonce{0}; // 0: none outstanding
    std::atomic<std::chrono::microseconds> m_ping_sent_time{std::chrono::microseconds{0}};
    std::atomic<bool> m_ping_requested{false};
    std::chrono::microseconds m_last_block_time{0}; // when a block last came from the peer or went to it
    std::chrono::microseconds m_refuses_since{0};   // blocks that we ask it for; 0: none since it sent one

    std::atomic<bool> m_wtxid_announce{false}; // transactions go by their witness ids

    CAmount m_fee_filter_last_sent{0};
    std::chrono::microseconds m_next_fee_filter_time{0};

    AddressRelay m_address_relay{SteadyNow()};
    bool m_getaddr_sent{false};
    bool m_getaddr_received{false};

    bool m_inv_started_headers_sync{false};

    std::deque<CInv> m_announced_items; // that nobody has looked at yet

    Mutex m_getdata_lock;
    std::deque<CInv> m_getdata_queue GUARDED_BY(m_getdata_lock);

    // Block filters on their way to the peer, from this height up to the block.
    struct FilterRequest {
        int32_t next_height;
        const CBlockIndex* stop;
    };
    std::optional<FilterRequest> m_filter_request;

    // Headers on their way to the peer.
    struct HeadersRequest {
        std::vector<const CBlockIndex*> blocks;
        const CBlockIndex* tip;
        std::vector<CBlockHeader> headers{}; // of the first blocks
        uint64_t bytes{0};
    };
    std::optional<HeadersRequest> m_headers_request;

    std::chrono::microseconds m_last_getheaders_time{0}; // 0: none outstanding
    Mutex m_headers_sync_lock;
    // While the peer's chain has too little work.
    std::unique_ptr<HeadersSyncState> m_headers_sync GUARDED_BY(m_headers_sync_lock);

    std::atomic<bool> m_sendheaders_sent{false};
    std::chrono::microseconds m_headers_sync_deadline{0}; // the largest value: none
    std::chrono::microseconds m_headers_time{0};          // for those that have come since the last pass
    bool m_wants_header_announcements{false};
    std::atomic<std::chrono::seconds> m_time_offset{std::chrono::seconds{0}};

    mutable Mutex m_tx_relay_lock;
    // Never replaced once it is there.
    std::unique_ptr<TxRelayState> m_tx_relay_state GUARDED_BY(m_tx_relay_lock);
};

using PeerRef = std::shared_ptr<Peer>;

// Whether an outbound peer keeps up with our chain.
struct ChainSyncState {
    std::chrono::microseconds m_timeout{0};
    const CBlockIndex* m_work_header{nullptr}; // what the peer has to reach
    bool m_sent_getheaders{false};
    bool m_protect{false};
};

// What is known of the peer's chain. Guarded by cs_main.
struct CNodeState {
    const CBlockIndex* m_best_known_block{nullptr};
    uint256 m_last_unknown_block; // announced, but not in the block tree yet
    const CBlockIndex* m_last_common_block{nullptr};
    const CBlockIndex* m_best_header_sent{nullptr};
    // The last block we know of a chain whose headers were refused because it had failed, or because they
    // came before their time.
    const CBlockIndex* m_refused_block{nullptr};
    int64_t m_refused_until{0}; // seconds
    bool m_headers_sync_started{false};
    bool m_preferred_download{false};
    bool m_high_bandwidth_compact{false}; // asked us for it
    bool m_provides_compact{false};
    uint256 m_last_compact_block; // that the peer sent
    ChainSyncState m_chain_sync;
    std::chrono::seconds m_last_block_announcement{0};
};
