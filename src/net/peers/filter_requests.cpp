/*
 * Answers peers that ask for block filters, filter headers or checkpoints along the chain that
 * ends at a given block. Each request handler reads its payload and lets PrepareBlockFilterRequest
 * check it and look up the stop block and the index; if that fails, the handler just returns.
 * Headers and checkpoints go out at once in one message, while a request for filters is noted in
 * peer.m_filter_request and served by SendNextFilter, one filter per call. A request that breaks
 * the rules costs the peer its connection; data absent from the index is logged, and the request
 * goes unanswered.
 */
#include "chain/block_index.h"
#include "index/block_filter_registry.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <exception>
#include <limits>

using tinyformat::formatString;

namespace {

constexpr uint32_t MAX_GETCFILTERS_SIZE = 1000;
constexpr uint32_t MAX_GETCFHEADERS_SIZE = 2000;
constexpr int32_t CHECKPOINT_INTERVAL = 1000;

// What "getcfilters" and "getcfheaders" ask for.
struct FilterRange {
    // Kept as the raw byte, since a peer may send a number that no BlockFilterType has. The
    // "cfheaders" answer sends the same byte back.
    uint8_t filter_type{0};
    uint32_t start_height{0};
    uint256 stop_hash;

    // The order given here is the order on the wire.
    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.filter_type, self.start_height, self.stop_hash);
    }
};

void LogMissingHeader(BlockFilterType filter_type, const CBlockIndex& block)
{
    LOG_DEBUG(LogCategory::NET,
              "Failed to find block filter header in index: filter_type=%s, block_hash=%s\n",
              FilterTypeName(filter_type), block.GetBlockHash().ToString());
}

void LogMissingFilter(uint32_t start_height, const CBlockIndex& stop)
{
    LOG_DEBUG(LogCategory::NET,
              "Failed to find block filter in index: filter_type=%s, start_height=%d, stop_hash=%s\n",
              FilterTypeName(BlockFilterType::BASIC), start_height, stop.GetBlockHash().ToString());
}

} // namespace

// On true, both stop_index and filter_index are set. On false the peer has been disconnected or
// the reason logged, so the caller has nothing left to do; stop_index may be set even then.
bool PeerManagerImpl::PrepareBlockFilterRequest(CNode& node, const Peer& peer, BlockFilterType filter_type,
                                                uint32_t start_height, const uint256& stop_hash,
                                                uint32_t max_height_diff, const CBlockIndex*& stop_index,
                                                BlockFilterIndex*& filter_index)
{
    // What counts is what we offered this peer. As no type but BASIC gets past here,
    // SendNextFilter and LogMissingFilter can name that type without storing it in the request.
    if (filter_type != BlockFilterType::BASIC || (peer.m_services_offered & NODE_COMPACT_FILTERS) == 0) {
        node.Disconnect(formatString("peer requested unsupported block filter type: %d",
                                     static_cast<uint8_t>(filter_type)));
        return false;
    }
    {
        // The lock covers the lookup and the decision whether to serve the block. The pointer is
        // used after it is released, which relies on index entries staying in place.
        const UniqueLock lock{cs_main};
        stop_index = m_chainman.m_tree.Find(stop_hash);
        if (!stop_index || !MayServeBlock(*stop_index)) {
            node.Disconnect(formatString("peer requested invalid block hash: %s", stop_hash.ToString()));
            return false;
        }
    }
    const uint32_t stop_height = stop_index->nHeight;
    // Must come before the subtraction below: both heights are unsigned, so start 10 and stop 9
    // would give a distance of 4294967295.
    if (start_height > stop_height) {
        node.Disconnect(
            formatString("peer sent invalid getcfilters/getcfheaders with start height %d and stop height %d",
                         start_height, stop_height));
        return false;
    }
    // Both ends count. With a limit of 1000, start 5 and stop 1004 differ by 999 and pass as 1000
    // blocks; stop 1005 is one too many.
    if (stop_height - start_height >= max_height_diff) {
        node.Disconnect(formatString("peer requested too many cfilters/cfheaders: %d / %d",
                                     stop_height - start_height + 1, max_height_diff));
        return false;
    }
    filter_index = FindBlockFilterIndex(filter_type);
    // We offered the service, so a missing index is no fault of the peer, and it stays connected.
    if (!filter_index) {
        LOG_DEBUG(LogCategory::NET, "Filter index for supported type %s not found\n",
                  FilterTypeName(filter_type));
        return false;
    }
    return true;
}

void PeerManagerImpl::ProcessGetCFilters(CNode& node, Peer& peer, DataStream& payload)
{
    FilterRange range;
    payload >> range;
    const auto filter_type = static_cast<BlockFilterType>(range.filter_type);
    const CBlockIndex* stop = nullptr;
    BlockFilterIndex* index = nullptr;
    if (!PrepareBlockFilterRequest(node, peer, filter_type, range.start_height, range.stop_hash,
                                   MAX_GETCFILTERS_SIZE, stop, index)) {
        return;
    }
    // The index grows from block to block: with the last filter it has them all. A part is of no use.
    if (!index->FindFilterHeader(*stop)) return LogMissingFilter(range.start_height, *stop);
    // The cast cannot overflow, as the start was found to be no higher than the stop block.
    // Assigning here replaces a request that has not been finished.
    peer.m_filter_request = {static_cast<int32_t>(range.start_height), stop};
}

// A thousand filters of full blocks take gigabytes: one at a time, while the peer takes them.
void PeerManagerImpl::SendNextFilter(CNode& node, Peer& peer)
{
    // The caller must have made sure that there is a request.
    Peer::FilterRequest& request = *peer.m_filter_request;
    const BlockFilterIndex* const index = FindBlockFilterIndex(BlockFilterType::BASIC);
    std::optional<BlockFilter> filter;
    try {
        // The index is looked up anew for each filter, so the request holds no pointer to it.
        // Without an index the filter stays empty and the request ends as for a missing one.
        if (index) filter = index->FindFilter(*request.stop->GetAncestor(request.next_height));
    } catch (const std::exception& error) { // a damaged database
        LOG_ERROR("A block filter cannot be read: %s\n", error.what());
    }
    // One gap ends the whole request: the peer gets no later filters that would leave a hole in
    // the sequence.
    if (!filter) {
        LogMissingFilter(request.next_height, *request.stop);
        peer.m_filter_request.reset();
        return;
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::CFILTER, *filter));
    // Compares the height just sent, then moves on: if both are 7, filter 7 was the last. The
    // reset destroys what "request" refers to, so nothing may use it afterwards.
    if (request.next_height++ == request.stop->nHeight) peer.m_filter_request.reset();
}

void PeerManagerImpl::ProcessGetCFHeaders(CNode& node, Peer& peer, DataStream& payload)
{
    FilterRange range;
    payload >> range;
    const auto filter_type = static_cast<BlockFilterType>(range.filter_type);
    const CBlockIndex* stop = nullptr;
    BlockFilterIndex* index = nullptr;
    if (!PrepareBlockFilterRequest(node, peer, filter_type, range.start_height, range.stop_hash,
                                   MAX_GETCFHEADERS_SIZE, stop, index)) {
        return;
    }
    // Stays zero when the range starts at block 0, which has no block before it.
    uint256 previous_header;
    const auto start_height = static_cast<int32_t>(range.start_height);
    // The peer gets one header and the hashes that follow, and computes the other headers itself.
    // For start 2000 that is the header of block 1999 and the hashes from 2000 on.
    if (start_height > 0) {
        const CBlockIndex& previous = *stop->GetAncestor(start_height - 1);
        const auto header = index->FindFilterHeader(previous);
        if (!header) return LogMissingHeader(filter_type, previous);
        previous_header = *header;
    }
    const auto hashes = index->FindFilterHashRange(start_height, *stop);
    if (!hashes) {
        LOG_DEBUG(
            LogCategory::NET,
            "Failed to find block filter hashes in index: filter_type=%s, start_height=%d, stop_hash=%s\n",
            FilterTypeName(filter_type), start_height, range.stop_hash.ToString());
        return;
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::CFHEADERS, range.filter_type, range.stop_hash,
                                               previous_header, *hashes));
}

void PeerManagerImpl::ProcessGetCFCheckPt(CNode& node, Peer& peer, DataStream& payload)
{
    uint8_t type_byte = 0;
    uint256 stop_hash;
    payload >> type_byte >> stop_hash;
    const auto filter_type = static_cast<BlockFilterType>(type_byte);
    const CBlockIndex* stop = nullptr;
    BlockFilterIndex* index = nullptr;
    // With start 0 and the largest limit, neither range check can fail, so a stop block at any
    // height is accepted.
    if (!PrepareBlockFilterRequest(node, peer, filter_type, /*start_height=*/0, stop_hash,
                                   std::numeric_limits<uint32_t>::max(), stop, index)) {
        return;
    }
    // Rounds down: a stop block at height 3500 gives three headers, for 1000, 2000 and 3000. Below
    // height 1000 the list is empty and is still sent.
    std::vector<uint256> headers(stop->nHeight / CHECKPOINT_INTERVAL);
    const CBlockIndex* block = stop;
    for (size_t i = headers.size(); i > 0; --i) { // from the top, so that each step is short
        // The multiple of the interval is one higher than the slot: i = 3 finds block 3000, and
        // its header goes to headers[2].
        block = block->GetAncestor(static_cast<int32_t>(i) * CHECKPOINT_INTERVAL);
        const auto header = index->FindFilterHeader(*block);
        if (!header) return LogMissingHeader(filter_type, *block);
        headers[i - 1] = *header;
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::CFCHECKPT, type_byte, stop_hash, headers));
}
