// Headers and blocks, asked for and sent.
#include "net/peers/peer_manager_impl.h"

#include "consensus/block_checks.h"
#include "kernel/cs_main.h"
#include "kernel/deployment_names.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/protocol_versions.h"
#include "net/relay/compact_blocks.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <exception>
#include <future>

using tinyformat::formatString;

namespace {

constexpr size_t MAX_LOCATOR_HASHES = 101;
constexpr int MAX_BLOCKS_ANNOUNCED_AT_ONCE = 500;
// For peers that do not know of the limit on bytes. More would not fit a message.
constexpr uint64_t MAX_HEADERS_BYTES_FOR_OLD_PEERS = 32'000'000;

// Asks for what follows the newest block that both sides have.
struct LocatorRequest {
    CBlockLocator locator;
    uint256 stop_hash; // all zero: go on to the end

    static void VisitFields(auto& self, auto& fields) { fields(self.locator, self.stop_hash); }

    std::string StopText() const { return stop_hash.IsNull() ? "end" : stop_hash.ToString(); }
};

bool HasTooManyHashes(CNode& node, const LocatorRequest& request, std::string_view message_type)
{
    const size_t count = request.locator.vHave.size();
    if (count <= MAX_LOCATOR_HASHES) return false;
    node.Disconnect(formatString("%s locator size %lld > %d", message_type, count, MAX_LOCATOR_HASHES));
    return true;
}

// From this block on, if there is one, up to the stop.
std::vector<const CBlockIndex*> ListBlocks(const CBlockIndexChain& chain, const CBlockIndex* first,
                                           const uint256& stop_hash, size_t max_count)
{
    std::vector<const CBlockIndex*> blocks;
    for (const CBlockIndex* block = first; block && blocks.size() < max_count; block = chain.Next(*block)) {
        blocks.push_back(block);
        if (block->GetBlockHash() == stop_hash) break;
    }
    return blocks;
}

int HeightOf(const CBlockIndex* block) { return block ? block->nHeight : -1; }

// A smaller block is read before a thread has started.
constexpr size_t MIN_BYTES_FOR_THREAD = 64 << 10;
constexpr long MAX_BLOCKS_READ_AHEAD = 4;
// Memory for each byte of a message. Those that need more are read when it is their turn, one at a time: a
// peer could keep them waiting for as long as it likes.
constexpr size_t MAX_MEMORY_AHEAD = 3;

// Empty transactions and witness items take up to 24 times their bytes. Null when there are too many.
std::shared_ptr<const CBlock> ReadBlock(std::span<const unsigned char> bytes, size_t memory_per_byte)
{
    SpanReader reader{bytes};
    auto block = std::make_shared<CBlock>();
    reader >> static_cast<CBlockHeader&>(*block);
    CutProofPadding(*block);
    size_t memory_left = bytes.size() * memory_per_byte;
    for (uint64_t count = ReadCompactSize(reader); count > 0; --count) {
        TransactionRef tx;
        reader >> WithParams(WITH_WITNESS, tx);
        const size_t memory = TransactionMemoryUsage(*tx);
        if (memory > memory_left) return nullptr;
        memory_left -= memory;
        block->vtx.push_back(std::move(tx));
    }
    return block;
}

std::shared_ptr<const CBlock> TakeBlock(CNetMessage& message)
{
    if (message.m_block.valid()) {
        if (std::shared_ptr<const CBlock> block = message.m_block.get()) return block;
    }
    return ReadBlock(message.m_payload, MAX_MEMORY_PER_BLOCK_BYTE);
}

} // namespace

void PeerManagerImpl::HandleGetHeaders(CNode& node, Peer& peer, DataStream& payload)
{
    LocatorRequest request;
    payload >> request;
    if (HasTooManyHashes(node, request, NetMsgType::GETHEADERS)) return;
    if (m_chainman.m_blockman.IsImportingOrIndexing()) {
        LOG_DEBUG(LogCategory::NET, "Ignoring getheaders from peer=%d while importing/reindexing\n",
                  node.m_id);
        // Who waits for an answer does not ask for the blocks that are announced meanwhile.
        m_connman.PushMessage(node, MakeHeadersMessage({}));
        return;
    }

    std::vector<const CBlockIndex*> blocks;
    const CBlockIndex* tip;
    {
        const UniqueLock lock{cs_main};
        tip = m_chainman.ActiveTip();
        if (!tip || (tip->nChainWork < m_chainman.MinimumChainWork() &&
                     !node.HasPermission(NetPermissionFlags::Download))) {
            LOG_DEBUG(LogCategory::NET,
                      "Ignoring getheaders from peer=%d because active chain has too little work; sending "
                      "empty response\n",
                      node.m_id);
            m_connman.PushMessage(node, MakeHeadersMessage({}));
            return;
        }

        const CBlockIndex* start;
        if (request.locator.IsNull()) {
            start = m_chainman.m_tree.Find(request.stop_hash);
            if (!start) return;
            if (!MayServeBlock(*start)) {
                LOG_DEBUG(LogCategory::NET,
                          "ProcessMessage: ignoring request from peer=%i for old block header that isn't in "
                          "the main chain\n",
                          node.m_id);
                return;
            }
        } else {
            start = FirstBlockAfter(request.locator);
        }
        LOG_DEBUG(LogCategory::NET, "getheaders %d to %s from peer=%d\n", HeightOf(start), request.StopText(),
                  node.m_id);
        blocks = ListBlocks(m_chainman.ActiveChain(), start, request.stop_hash, m_options.max_headers_result);
    }
    peer.m_headers_request = {std::move(blocks), tip};
    SendHeaders(node, peer);
}

const CBlockIndex* PeerManagerImpl::FirstBlockAfter(const CBlockLocator& locator) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const Chainstate& chainstate = m_chainman.GetActiveChainstate();
    const CBlockIndex* const fork = chainstate.FindLocatorFork(locator);
    return fork ? chainstate.m_chain.Next(*fork) : nullptr;
}

bool PeerManagerImpl::AwaitsOldHeaders(const CNode& node) const
{
    if (!node.IsStranger() || node.m_id == m_old_headers_reader) return false;
    const PeerRef reader = GetPeerRef(m_old_headers_reader);
    return reader && reader->m_headers_request;
}

// Proofs are read from the disk. A hard disk may take a quarter of a minute to find two thousand old ones,
// and others have their turn meanwhile.
void PeerManagerImpl::SendHeaders(CNode& node, Peer& peer)
{
    auto& [blocks, tip, headers, bytes] = *peer.m_headers_request;
    const bool limits_bytes = node.m_version >= HEADERS_BYTE_LIMIT_VERSION;
    const uint64_t max_bytes = limits_bytes ? m_options.max_headers_bytes : MAX_HEADERS_BYTES_FOR_OLD_PEERS;
    const std::chrono::microseconds start = SteadyNow();
    while (headers.size() < blocks.size() && !(limits_bytes && bytes >= m_options.headers_bytes_soft_limit)) {
        std::optional<CBlockHeader> header;
        try {
            header = m_chainman.m_blockman.BuildHeader(*blocks[headers.size()]);
        } catch (const std::exception& error) { // a damaged database
            LOG_ERROR("A header cannot be read: %s\n", error.what());
        }
        if (header) bytes += GetSerializedSize(*header);
        if (!header || bytes > max_bytes) {
            if (!headers.empty()) break;
            if (header) {
                LOG_INFO("ERROR: not pushing 'headers', too large\n");
            } else {
                LOG_DEBUG(LogCategory::NET,
                          "ProcessMessage: ignoring getheaders request that we do not have on disk yet\n");
            }
            peer.m_headers_request.reset();
            return;
        }
        headers.push_back(std::move(*header));
        if (headers.size() == blocks.size() || SteadyNow() < start + m_options.headers_turn) continue;
        if (AwaitsOldHeaders(node)) {
            // Together they would take gigabytes.
            headers = {};
            bytes = 0;
        } else if (node.IsStranger()) {
            m_old_headers_reader = node.m_id;
        }
        return;
    }
    {
        // A peer that has them all knows our tip, even if there was nothing to send.
        const UniqueLock lock{cs_main};
        State(node.m_id)->m_best_header_sent = headers.empty() ? tip : blocks[headers.size() - 1];
    }
    m_connman.PushMessage(node, MakeHeadersMessage(headers));
    peer.m_headers_request.reset();
}

void PeerManagerImpl::HandleHeaders(CNode& node, Peer& peer, DataStream& payload)
{
    if (m_chainman.m_blockman.IsImportingOrIndexing()) {
        LOG_DEBUG(LogCategory::NET, "Unexpected headers message received from peer %d\n", node.m_id);
        return;
    }
    const uint64_t count = ReadCompactSize(payload);
    if (count > m_options.max_headers_result) {
        Misbehaving(peer, tinyformat::formatString("headers message size = %u", count));
        return;
    }
    std::vector<CBlockHeader> headers(count);
    uint64_t size = 0; // as sent, or a full message would pass for the last one
    for (CBlockHeader& header : headers) {
        const size_t size_left = payload.size();
        payload >> header;
        size += size_left - payload.size();
        CutProofPadding(header);
        ReadCompactSize(payload); // the number of transactions that follow: none
    }
    ProcessHeadersMessage(node, peer, std::move(headers), size, /*via_compact_block=*/false);
    if (const auto news = m_presync_progress.TakeNews()) {
        m_chainman.ReportHeadersPresync(news->work, news->position->height, news->position->time);
    }
}

void PeerManagerImpl::ActivateRecentBlock()
{
    BlockValidationState state;
    if (!m_chainman.GetActiveChainstate().ActivateBestChain(state, m_recent_block.Get())) {
        LOG_DEBUG(LogCategory::NET, "failed to activate chain (%s)\n", state.ToString());
    }
}

void PeerManagerImpl::HandleGetBlocks(CNode& node, Peer& peer, DataStream& payload)
{
    LocatorRequest request;
    payload >> request;
    if (HasTooManyHashes(node, request, NetMsgType::GETBLOCKS)) return;
    // A block may have been announced before it was the tip.
    ActivateRecentBlock();

    const UniqueLock lock{cs_main};
    const CBlockIndexChain& chain = m_chainman.ActiveChain();
    const CBlockIndex* block = FirstBlockAfter(request.locator);
    LOG_DEBUG(LogCategory::NET, "getblocks %d to %s limit %d from peer=%d\n", HeightOf(block),
              request.StopText(), MAX_BLOCKS_ANNOUNCED_AT_ONCE, node.m_id);

    // Blocks that may be pruned within an hour are not worth an announcement.
    const int64_t hour_of_blocks = 3600 / m_chainman.GetConsensus().targetSpacing;
    const int64_t pruned_height = chain.Height() - (MIN_BLOCKS_TO_KEEP - hour_of_blocks);
    const UniqueLock inv_lock{peer.m_block_inv_lock};
    for (int count = 1; block; block = chain.Next(*block), ++count) {
        const uint256 hash = block->GetBlockHash();
        if (hash == request.stop_hash) {
            LOG_DEBUG(LogCategory::NET, "  getblocks stopping at %d %s\n", block->nHeight, hash.ToString());
            return;
        }
        if (m_chainman.m_blockman.IsPruneMode() &&
            (!(block->nStatus & BLOCK_HAVE_DATA) || block->nHeight <= pruned_height)) {
            LOG_DEBUG(LogCategory::NET, " getblocks stopping, pruned or too old block at %d %s\n",
                      block->nHeight, hash.ToString());
            return;
        }
        peer.m_block_inv_queue.push_back(hash);
        if (count == MAX_BLOCKS_ANNOUNCED_AT_ONCE) {
            LOG_DEBUG(LogCategory::NET, "  getblocks stopping at limit %d %s\n", block->nHeight,
                      hash.ToString());
            peer.m_getblocks_continuation = hash;
            return;
        }
    }
}

// Reading and hashing a full block takes longer than its signatures: it goes on while others are connected.
void PeerManagerImpl::MessageArrived(CNetMessage& message)
{
    const bool is_large = message.m_payload.size() >= MIN_BYTES_FOR_THREAD;
    if (message.m_type != NetMsgType::BLOCK || !is_large || m_chainman.m_blockman.IsImportingOrIndexing())
        return;
    if (m_read_ahead_mark.use_count() > MAX_BLOCKS_READ_AHEAD) return;
    // The payload stays where it is until the message is gone, which waits for the other thread.
    const std::span<const unsigned char> bytes{message.m_payload};
    message.m_block = std::async([&chainman = m_chainman, bytes, mark = m_read_ahead_mark] {
        const std::shared_ptr<const CBlock> block = ReadBlock(bytes, MAX_MEMORY_AHEAD);
        BlockValidationState ignored;
        if (block) CheckBlock(*block, ignored, chainman.GetConsensus()); // it remembers that it passed
        return block;
    });
}

void PeerManagerImpl::HandleBlock(CNode& node, Peer& peer, CNetMessage& message)
{
    if (m_chainman.m_blockman.IsImportingOrIndexing()) {
        LOG_DEBUG(LogCategory::NET, "Unexpected block message received from peer %d\n", node.m_id);
        return;
    }
    const std::shared_ptr<const CBlock> block = TakeBlock(message);
    if (!block) return Misbehaving(peer, "block of worthless transactions");
    peer.m_last_block_time = SteadyNow();
    peer.m_refuses_since = {};
    const uint256 hash = block->GetHash();
    LOG_DEBUG(LogCategory::NET, "received block %s peer=%d\n", hash.ToString(), node.m_id);

    const CBlockIndex* parent;
    {
        const UniqueLock lock{cs_main};
        parent = m_chainman.m_tree.Find(block->hashPrevBlock);
    }
    if (parent && IsBlockMutated(*block, DeploymentActiveAfter(parent, m_chainman.GetConsensus(),
                                                               Consensus::BuriedDeployment::SEGWIT))) {
        LOG_DEBUG(LogCategory::NET, "Received mutated block from peer=%d\n", peer.m_id);
        Misbehaving(peer, "mutated block");
        const UniqueLock lock{cs_main};
        m_block_requests.Remove(hash, peer.m_id);
        return;
    }

    bool was_requested;
    bool min_pow_checked;
    {
        const UniqueLock lock{cs_main};
        was_requested = m_block_requests.Contains(hash);
        m_block_requests.Remove(hash, peer.m_id);
        // Another peer may have sent the block before, which still waits for its connection. This copy may
        // have a spoilt proof, and that would be no fault of the other one's.
        m_block_sources.insert_or_assign(hash, std::pair{peer.m_id, true});
        min_pow_checked =
            parent && parent->nChainWork + GetBlockWork(block->nBits) >= GetAntiDoSWorkThreshold();
    }
    ProcessBlock(node, block, was_requested, min_pow_checked);
}

void PeerManagerImpl::ProcessBlock(CNode& node, const std::shared_ptr<const CBlock>& block,
                                   bool force_processing, bool min_pow_checked)
{
    const uint256 hash = block->GetHash();
    bool is_new = false;
    m_chainman.ProcessNewBlock(block, force_processing, min_pow_checked, &is_new);
    if (is_new) {
        node.m_last_block_time = SteadySecondsNow();
        node.m_brought_news = true;
        m_open_blocks.clear();
    }

    const UniqueLock lock{cs_main};
    if (is_new) {
        m_block_requests.Settle(hash);
    } else {
        m_block_sources.erase(hash);
    }
}
