#pragma once

#include "chain/block_index.h"
#include "consensus/params.h"
#include "net/connections/connection_types.h"
#include "primitives/block.h"
#include "primitives/salted_hashers.h"
#include "util/arith_uint256.h"
#include "util/bit_deque.h"
#include "util/uint256.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

// Memory for merged-mining proofs that come before their headers are accepted, shared by all peers: a proof
// may be as large as a million bytes, and a peer shows thousands of headers before one of them is accepted.
// Only one thread adds.
class ProofMemory
{
public:
    static constexpr size_t LIMIT = 64'000'000;

    // False when there is no room left.
    bool Take(size_t bytes);
    void GiveBack(size_t bytes) { m_taken -= bytes; }

private:
    std::atomic<size_t> m_taken{0};
};

// Follows a peer's header chain until it shows enough work, and only then lets its headers in.
//
// The first time the headers are only counted, and one salted bit is kept for every 624 of them. Once their
// work suffices they are asked for again, compared with those bits and released. A peer that wastes our time
// thus costs next to no memory. Headers whose proofs found no room are asked for a third time when it is
// their turn. The caller has checked the proof of work of every header, and serializes access.
class HeadersSyncState
{
public:
    static constexpr uint32_t COMMITMENT_PERIOD = 624;
    static constexpr size_t REDOWNLOAD_BUFFER_SIZE = 14'827;

    enum class State {
        PRESYNC,
        REDOWNLOAD,
        FINAL, // nothing more will come of this object
    };

    // The chain starts from a known block, which must outlive this object, as must all that is passed by
    // reference.
    HeadersSyncState(NodeId peer, const Consensus::ConsensusParams& params, const CBlockIndex& chain_start,
                     const arith_uint256& minimum_work, ProofMemory& proof_memory);
    ~HeadersSyncState() { ForgetBufferedHeaders(); }
    HeadersSyncState(const HeadersSyncState&) = delete;
    HeadersSyncState& operator=(const HeadersSyncState&) = delete;

    struct ProcessingResult {
        std::vector<CBlockHeader> pow_validated_headers; // to be accepted now, the oldest first
        bool success{false};                             // the peer told no lies
        bool request_more{false};                        // ask with NextHeadersRequestLocator()
    };
    // Takes the headers of one message. A full message lets more headers be expected.
    ProcessingResult ProcessNextHeaders(std::span<const CBlockHeader> headers, bool full_message);
    CBlockLocator NextHeadersRequestLocator() const;

    State GetState() const { return m_state; }
    // Of the last header of the first phase.
    int32_t GetPresyncHeight() const { return m_presync_height; }
    uint32_t GetPresyncTime() const { return m_last_header.nTime; }
    const arith_uint256& GetPresyncWork() const { return m_presync_work; }

private:
    void ProcessPresync(std::span<const CBlockHeader> headers, bool full_message, ProcessingResult& result);
    void ProcessRedownload(std::span<const CBlockHeader> headers, bool full_message,
                           ProcessingResult& result);
    bool ValidateAndStoreHeadersCommitments(std::span<const CBlockHeader> headers);
    bool ValidateAndProcessSingleHeader(const CBlockHeader& header);
    void StartRedownload();
    bool ValidateAndStoreRedownloadedHeader(const CBlockHeader& header);
    bool MatchesCommitment(const uint256& hash, int64_t height);
    std::vector<CBlockHeader> PopHeadersReadyForAcceptance();
    // With the same result, from headers that came for the third time; none when they are not the same.
    std::optional<std::vector<CBlockHeader>> ReleaseWithProofs(std::span<const CBlockHeader> headers);
    void KeepProofIfThereIsRoom(CBlockHeader& header);
    CBlockHeader TakeOldestHeader();
    void ForgetBufferedHeaders();
    void Finalize();

    size_t HeadersToKeep() const { return m_release_all ? 0 : REDOWNLOAD_BUFFER_SIZE; }

    bool CarriesCommitment(int64_t height) const { return height % COMMITMENT_PERIOD == m_commit_offset; }
    bool CommitmentBit(const uint256& hash) const { return (m_commit_hasher(hash) & 1) != 0; }

    const uint32_t m_commit_offset;
    const NodeId m_sync_peer;
    const Consensus::ConsensusParams& m_params;
    const CBlockIndex& m_chain_start;
    const arith_uint256 m_minimum_work;
    const TxidSipHasher m_commit_hasher;
    const uint64_t m_max_commitments;
    BitDeque m_commitments;
    State m_state{State::PRESYNC};

    arith_uint256 m_presync_work;
    CPureHeader m_last_header;
    int32_t m_presync_height;

    ProofMemory& m_proof_memory;
    std::deque<CBlockHeader> m_redownload_buffer; // some without their proofs
    bool m_proofs_missing{false};                 // of the oldest, which is to be released
    int64_t m_redownload_height{0};
    uint256 m_redownload_last_hash;
    arith_uint256 m_redownload_work;
    bool m_release_all{false}; // the work suffices again
};
