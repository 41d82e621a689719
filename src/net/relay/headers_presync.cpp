/*
 * Takes a peer's headers in two passes, so that little memory is spent before the chain shows
 * enough work. In presync each header is checked and all but the last are dropped, leaving one bit
 * at certain heights. Once the work reaches the minimum, the headers are requested again from the
 * chain start and buffered, with their bits compared. ProcessNextHeaders() drives both passes, and
 * NextHeadersRequestLocator() tells where the next request begins. Buffered auxpow proofs draw on
 * a ProofMemory; a header whose proof found no room is fetched once more before its release.
 */
#include "net/relay/headers_presync.h"

#include "chain/active_chain.h"
#include "consensus/limits.h"
#include "consensus/proof_of_work.h"
#include "logging/logger.h"
#include "primitives/auxpow.h"
#include "system/fast_random.h"
#include "util/clock.h"

#include <algorithm>
#include <utility>

namespace {

// The rule of the median time lets no chain have more than six blocks a second for long.
constexpr int64_t MAX_BLOCKS_PER_SECOND = 6;

// A start whose median time lies beyond now plus the allowance gives a negative span; without the
// clamp to zero it would turn into a huge limit as uint64_t.
uint64_t MaxCommitments(const CBlockIndex& chain_start)
{
    const int64_t seconds =
        GetMockableTimeSeconds() - chain_start.MedianTimePast() + MAX_FUTURE_BLOCK_SECONDS;
    return MAX_BLOCKS_PER_SECOND * std::max<int64_t>(seconds, 0) / HeadersSyncState::COMMITMENT_PERIOD;
}

} // namespace

bool ProofMemory::Take(size_t bytes)
{
    if (m_taken + bytes > LIMIT) return false;
    m_taken += bytes;
    return true;
}

// Commitments sit at an offset drawn at random for each sync, so the peer is not told which
// heights will be compared. Work counts from that of the chain start, which makes it comparable
// with a minimum for the whole chain.
HeadersSyncState::HeadersSyncState(NodeId peer, const Consensus::ConsensusParams& params,
                                   const CBlockIndex& chain_start, const arith_uint256& minimum_work,
                                   ProofMemory& proof_memory)
    : m_commit_offset{static_cast<uint32_t>(FastRandomGenerator{}.UniformBelow(COMMITMENT_PERIOD))},
      m_sync_peer{peer}, m_params{params}, m_chain_start{chain_start}, m_minimum_work{minimum_work},
      m_max_commitments{MaxCommitments(chain_start)}, m_presync_work{chain_start.nChainWork},
      m_last_header{chain_start.GetPureHeader()}, m_presync_height{chain_start.nHeight}, m_proof_memory{
                                                                                             proof_memory}
{
    LOG_DEBUG(LogCategory::NET,
              "Initial headers sync started with peer=%d: height=%i, max_commitments=%i, min_work=%s\n",
              m_sync_peer, m_presync_height, m_max_commitments, m_minimum_work.ToString());
}

HeadersSyncState::ProcessingResult HeadersSyncState::ProcessNextHeaders(std::span<const CBlockHeader> headers,
                                                                        bool full_message)
{
    ProcessingResult result;
    if (headers.empty() || m_state == State::FINAL) return result;
    if (m_state == State::PRESYNC) {
        ProcessPresync(headers, full_message, result);
    } else {
        ProcessRedownload(headers, full_message, result);
    }
    // Runs last, since it empties the buffer; headers to release are already in the result by
    // then. A success that asks for nothing more ends the sync just as a failure does.
    if (!result.success || !result.request_more) Finalize();
    return result;
}

void HeadersSyncState::ProcessPresync(std::span<const CBlockHeader> headers, bool full_message,
                                      ProcessingResult& result)
{
    result.success = ValidateAndStoreHeadersCommitments(headers);
    if (!result.success) return;
    // The state may have changed during the call above. The second pass then begins at the chain
    // start, so it does not matter that this message was short.
    if (full_message || m_state == State::REDOWNLOAD) {
        result.request_more = true;
        return;
    }
    LOG_DEBUG(LogCategory::NET,
              "Initial headers sync aborted with peer=%d: incomplete headers message at height=%i (presync "
              "phase)\n",
              m_sync_peer, m_presync_height);
}

void HeadersSyncState::ProcessRedownload(std::span<const CBlockHeader> headers, bool full_message,
                                         ProcessingResult& result)
{
    // Headers waiting for proofs were validated when they were buffered, so this message is a
    // repeat and goes to ReleaseWithProofs() instead of being stored again.
    if (m_proofs_missing) {
        std::optional<std::vector<CBlockHeader>> released = ReleaseWithProofs(headers);
        result.success = released.has_value();
        if (released) result.pow_validated_headers = std::move(*released);
    } else {
        result.success = std::all_of(headers.begin(), headers.end(), [&](const CBlockHeader& header) {
            return ValidateAndStoreRedownloadedHeader(header);
        });
        if (result.success) result.pow_validated_headers = PopHeadersReadyForAcceptance();
    }
    if (!result.success) return;
    // PopHeadersReadyForAcceptance() stops early at a header whose proof was dropped, which leaves
    // more than HeadersToKeep() in the buffer. That surplus is the sign to fetch from the oldest
    // one again, even after a short message.
    m_proofs_missing = m_redownload_buffer.size() > HeadersToKeep();
    if (m_redownload_buffer.empty() && m_release_all) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync complete with peer=%d: releasing all at height=%i (redownload "
                  "phase)\n",
                  m_sync_peer, m_redownload_height);
    } else if (full_message || m_proofs_missing) {
        result.request_more = true;
    } else {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: incomplete headers message at height=%i "
                  "(redownload phase)\n",
                  m_sync_peer, m_redownload_height);
    }
}

bool HeadersSyncState::ValidateAndStoreHeadersCommitments(std::span<const CBlockHeader> headers)
{
    // Ties this message to the previous one. Links between headers inside the message are not
    // compared here and must hold on entry.
    if (headers.front().hashPrevBlock != m_last_header.GetHash()) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: non-continuous headers at height=%i (presync "
                  "phase)\n",
                  m_sync_peer, m_presync_height);
        return false;
    }
    for (const CBlockHeader& header : headers) {
        if (!ValidateAndProcessSingleHeader(header)) return false;
    }
    if (m_presync_work >= m_minimum_work) StartRedownload();
    return true;
}

bool HeadersSyncState::ValidateAndProcessSingleHeader(const CBlockHeader& header)
{
    const int32_t height = m_presync_height + 1;
    if (!IsPermittedDifficultyChange(m_params, height, m_last_header.nBits, header.nBits)) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: invalid difficulty transition at height=%i "
                  "(presync phase)\n",
                  m_sync_peer, height);
        return false;
    }
    if (CarriesCommitment(height)) {
        m_commitments.push_back(CommitmentBit(header.GetHash()));
        // The limit bounds memory: a chain with more commitments would have more blocks than the
        // time since its start allows.
        if (m_commitments.size() > m_max_commitments) {
            LOG_DEBUG(LogCategory::NET,
                      "Initial headers sync aborted with peer=%d: exceeded max commitments at height=%i "
                      "(presync phase)\n",
                      m_sync_peer, height);
            return false;
        }
    }
    m_presync_work += GetBlockWork(header.nBits);
    m_last_header = header;
    m_presync_height = height;
    return true;
}

void HeadersSyncState::StartRedownload()
{
    m_redownload_height = m_chain_start.nHeight;
    m_redownload_last_hash = m_chain_start.GetBlockHash();
    m_redownload_work = m_chain_start.nChainWork;
    m_state = State::REDOWNLOAD;
    LOG_DEBUG(LogCategory::NET,
              "Initial headers sync transition with peer=%d: reached sufficient work at height=%i, "
              "redownloading from height=%i\n",
              m_sync_peer, m_presync_height, m_redownload_height);
}

bool HeadersSyncState::ValidateAndStoreRedownloadedHeader(const CBlockHeader& header)
{
    const int64_t height = m_redownload_height + 1;
    if (header.hashPrevBlock != m_redownload_last_hash) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: non-continuous headers at height=%i "
                  "(redownload phase)\n",
                  m_sync_peer, height);
        return false;
    }
    const uint32_t previous_bits =
        m_redownload_buffer.empty() ? m_chain_start.nBits : m_redownload_buffer.back().nBits;
    if (!IsPermittedDifficultyChange(m_params, height, previous_bits, header.nBits)) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: invalid difficulty transition at height=%i "
                  "(redownload phase)\n",
                  m_sync_peer, height);
        return false;
    }
    m_redownload_work += GetBlockWork(header.nBits);
    // Once the second pass has shown enough work, commitments no longer matter: the peer may now
    // send headers past the end of the first pass, for which no bits exist. The flag has to be set
    // before the comparison below, or the header that reaches the minimum would still be compared.
    if (m_redownload_work >= m_minimum_work) m_release_all = true;

    const uint256 hash = header.GetHash();
    if (!m_release_all && CarriesCommitment(height) && !MatchesCommitment(hash, height)) return false;
    KeepProofIfThereIsRoom(m_redownload_buffer.emplace_back(header));
    m_redownload_height = height;
    m_redownload_last_hash = hash;
    return true;
}

bool HeadersSyncState::MatchesCommitment(const uint256& hash, int64_t height)
{
    if (m_commitments.empty()) {
        LOG_DEBUG(LogCategory::NET,
                  "Initial headers sync aborted with peer=%d: commitment overrun at height=%i (redownload "
                  "phase)\n",
                  m_sync_peer, height);
        return false;
    }
    // Bits are popped in the order in which presync pushed them, so each committed height has to
    // ask exactly once; a skipped one would shift the later comparisons.
    const bool expected = m_commitments.front();
    m_commitments.pop_front();
    if (CommitmentBit(hash) == expected) return true;
    LOG_DEBUG(LogCategory::NET,
              "Initial headers sync aborted with peer=%d: commitment mismatch at height=%i (redownload "
              "phase)\n",
              m_sync_peer, height);
    return false;
}

std::vector<CBlockHeader> HeadersSyncState::PopHeadersReadyForAcceptance()
{
    std::vector<CBlockHeader> released;
    while (m_redownload_buffer.size() > HeadersToKeep()) {
        const CBlockHeader& oldest = m_redownload_buffer.front();
        // Going on past a missing proof would leave a gap in the released headers.
        if (oldest.IsAuxpow() && !oldest.auxpow) break;
        released.push_back(TakeOldestHeader());
    }
    return released;
}

// Matches the repeated headers one by one against the oldest buffered ones and releases the
// received copies in their place. Equal hashes show that it is the header checked earlier; this
// relies on the hash not depending on whether the proof is still attached.
std::optional<std::vector<CBlockHeader>>
HeadersSyncState::ReleaseWithProofs(std::span<const CBlockHeader> headers)
{
    std::vector<CBlockHeader> released;
    for (const CBlockHeader& header : headers) {
        if (!m_redownload_buffer.empty()) {
            // The rest of the message repeats headers that have to stay buffered for now, so it is
            // ignored.
            if (m_redownload_buffer.size() == HeadersToKeep()) break;
            if (TakeOldestHeader().GetHash() != header.GetHash()) {
                LOG_DEBUG(LogCategory::NET,
                          "Initial headers sync aborted with peer=%d: another header for the same height "
                          "(redownload phase)\n",
                          m_sync_peer);
                return std::nullopt;
            }
        }
        released.push_back(header);
    }
    return released;
}

void HeadersSyncState::KeepProofIfThereIsRoom(CBlockHeader& header)
{
    // Changes the buffered copy. IsAuxpow() together with a null proof is how
    // PopHeadersReadyForAcceptance() later notices what was dropped here.
    if (header.auxpow && !m_proof_memory.Take(AuxPowMemoryUsage(*header.auxpow))) header.auxpow.reset();
}

CBlockHeader HeadersSyncState::TakeOldestHeader()
{
    CBlockHeader header = std::move(m_redownload_buffer.front());
    m_redownload_buffer.pop_front();
    if (header.auxpow) m_proof_memory.GiveBack(AuxPowMemoryUsage(*header.auxpow));
    return header;
}

// Goes through TakeOldestHeader() so that each proof's share returns to m_proof_memory; a plain
// clear() would leave it counted as taken.
void HeadersSyncState::ForgetBufferedHeaders()
{
    while (!m_redownload_buffer.empty()) TakeOldestHeader();
    std::deque<CBlockHeader>{}.swap(m_redownload_buffer);
}

CBlockLocator HeadersSyncState::NextHeadersRequestLocator() const
{
    if (m_state == State::FINAL) return {};
    CBlockLocator locator;
    if (m_state == State::PRESYNC) {
        locator.vHave.push_back(m_last_header.GetHash());
    } else {
        // While proofs are missing, the request starts from the parent of the oldest buffered
        // header, so that the reply can begin with that header itself.
        locator.vHave.push_back(m_proofs_missing ? m_redownload_buffer.front().hashPrevBlock
                                                 : m_redownload_last_hash);
    }
    const std::vector<uint256> known = BuildLocatorHashes(&m_chain_start);
    locator.vHave.insert(locator.vHave.end(), known.begin(), known.end());
    return locator;
}

void HeadersSyncState::Finalize()
{
    m_commitments.clear();
    ForgetBufferedHeaders();
    m_last_header = {};
    m_redownload_last_hash.SetNull();
    m_release_all = false;
    m_presync_height = 0;
    m_state = State::FINAL;
}
