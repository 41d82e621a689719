/*
 * Remembers which peer announced which transaction hash and selects at most one peer per hash to
 * be asked at a time. Each announcement is an entry with a state in one container, sorted by peer,
 * by hash and by time. SelectRequestable first moves due entries on, then lists what is selected
 * for the peer; the caller confirms with MarkRequested. An answer, a timeout or a disconnection
 * passes the hash to the best other peer that is ready. When no open announcement of a hash is
 * left, its entries are erased. TxRequestTracker itself only forwards to Impl.
 */
#include "net/relay/transaction_requests.h"

#include "crypto/siphash.h"
#include "system/fast_random.h"
#include "util/checks.h"

#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index/tag.hpp>
#include <boost/multi_index_container.hpp>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <limits>
#include <map>
#include <tuple>
#include <unordered_map>

namespace {

using std::chrono::microseconds;

// In the order in which the announcements of one hash are sorted.
enum class AnnouncementState : uint64_t {
    CANDIDATE_DELAYED, // its time has not come yet
    CANDIDATE_READY,   // may be asked, but another peer is better or has been asked
    CANDIDATE_BEST,    // to be asked next; none while a request is under way
    REQUESTED,         // asked, and not late yet
    // Kept while others may still deliver the hash, so that a repeated announcement by the same
    // peer is refused and it isn't asked again.
    COMPLETED,         // answered, late or given up
};

struct TxAnnouncement {
    TxAnnouncement(const GenTxid& gtxid, NodeId peer, bool preferred, microseconds time, uint64_t seq)
        : m_hash{gtxid.GetHash()}, m_time{time}, m_peer_id{peer}, m_seq{seq}, m_is_preferred{preferred},
          m_wtxid_flag{gtxid.IsWtxid()}, m_state{static_cast<uint64_t>(AnnouncementState::CANDIDATE_DELAYED)}
    {
    }

    uint256 m_hash;
    microseconds m_time; // when it may be asked for, or when the request is late
    NodeId m_peer_id;
    // The number, the two flags and the state share one 64-bit word: 59 + 1 + 1 + 3. Three bits
    // are enough for the five states.
    uint64_t m_seq : 59; // order of arrival
    uint64_t m_is_preferred : 1;
    uint64_t m_wtxid_flag : 1;
    uint64_t m_state : 3;

    AnnouncementState State() const { return static_cast<AnnouncementState>(m_state); }
    void SetState(AnnouncementState state) { m_state = static_cast<uint64_t>(state); }
    GenTxid ToGenTxid() const { return m_wtxid_flag ? GenTxid::Wtxid(m_hash) : GenTxid::Txid(m_hash); }

    // Waits for its time.
    bool IsWaiting() const
    {
        return State() == AnnouncementState::CANDIDATE_DELAYED || State() == AnnouncementState::REQUESTED;
    }
    // Its time has come.
    bool IsSelectable() const
    {
        return State() == AnnouncementState::CANDIDATE_READY || State() == AnnouncementState::CANDIDATE_BEST;
    }
    // Between calls at most one announcement of a hash is in either of these states.
    bool IsSelected() const
    {
        return State() == AnnouncementState::CANDIDATE_BEST || State() == AnnouncementState::REQUESTED;
    }
};

// Preferred peers come first, all others in an order that only this node knows.
class PriorityComputer
{
public:
    // Random keys keep peers from working out their rank. With deterministic set, the same
    // announcements rank alike in each run.
    explicit PriorityComputer(bool deterministic)
        : m_k0{deterministic ? 0 : FastRandomGenerator{}.Rand64()}, m_k1{deterministic
                                                                             ? 0
                                                                             : FastRandomGenerator{}.Rand64()}
    {
    }

    uint64_t operator()(const TxAnnouncement& ann) const
    {
        SipHasher hasher{m_k0, m_k1};
        hasher.Write(ann.m_hash).WriteWord(static_cast<uint64_t>(ann.m_peer_id));
        // The shift clears the top bit for the preferred flag: preferred peers get 2^63 or more,
        // all others less. As the transaction hash goes in too, a peer's rank differs from one
        // transaction to the next.
        return hasher.Finalize() >> 1 | uint64_t{ann.m_is_preferred} << 63;
    }

private:
    uint64_t m_k0;
    uint64_t m_k1;
};

// Finds a peer's announcement of a hash; those to be requested stand together.
struct ByPeer {
};
// False sorts before true, so the selected announcements stand at the end of a peer's range. The
// flag is part of the unique key, so the container alone would accept one hash twice from a peer,
// once selected and once not; RecordAnnouncement prevents that.
struct ByPeerKey {
    using result_type = std::tuple<NodeId, bool, const uint256&>;
    result_type operator()(const TxAnnouncement& ann) const
    {
        return {ann.m_peer_id, ann.State() == AnnouncementState::CANDIDATE_BEST, ann.m_hash};
    }
};

// The announcements of a hash by state, those that are ready by priority: the best one of them stands just
// before the one that is selected.
struct ByTxHash {
};
class ByTxHashKey
{
public:
    using result_type = std::tuple<const uint256&, AnnouncementState, uint64_t>;
    explicit ByTxHashKey(const PriorityComputer& computer) : m_computer{computer} {}
    result_type operator()(const TxAnnouncement& ann) const
    {
        // Only the ready ones need an order among themselves. Zero elsewhere saves the hashing and
        // lets a search for a state with priority 0 land on its first entry.
        const uint64_t priority = ann.State() == AnnouncementState::CANDIDATE_READY ? m_computer(ann) : 0;
        return {ann.m_hash, ann.State(), priority};
    }

private:
    PriorityComputer m_computer;
};

// What waits for its time stands first, what has seen its time last.
struct ByTime {
};
struct ByTimeKey {
    using result_type = std::pair<int, microseconds>;
    result_type operator()(const TxAnnouncement& ann) const
    {
        // Completed entries lie in the middle, where they are in nobody's way. The first entry is
        // the waiting one due soonest, the last one the selectable one with the latest time, and
        // AdvanceTime works from these two ends.
        return {ann.IsWaiting() ? 0 : ann.IsSelectable() ? 2 : 1, ann.m_time};
    }
};

using AnnouncementIndex = boost::multi_index_container<
    TxAnnouncement,
    boost::multi_index::indexed_by<
        boost::multi_index::ordered_unique<boost::multi_index::tag<ByPeer>, ByPeerKey>,
        boost::multi_index::ordered_non_unique<boost::multi_index::tag<ByTxHash>, ByTxHashKey>,
        boost::multi_index::ordered_non_unique<boost::multi_index::tag<ByTime>, ByTimeKey>>>;

template <typename Tag>
using Iterator = AnnouncementIndex::index<Tag>::type::iterator;

// Whatever is neither completed nor requested is a candidate, so there is no count for those.
struct PeerInfo {
    size_t m_total{0};
    size_t m_completed{0};
    size_t m_requested{0};

    bool operator==(const PeerInfo&) const = default;
};
using PeerInfoMap = std::unordered_map<NodeId, PeerInfo>;

// Counts afresh what m_peerinfo keeps up to date. Peers without announcements are missing here,
// and Erase drops them there, so the two maps can be compared directly.
PeerInfoMap RecomputePeerInfo(const AnnouncementIndex& index)
{
    PeerInfoMap infos;
    for (const TxAnnouncement& ann : index) {
        PeerInfo& info = infos[ann.m_peer_id];
        ++info.m_total;
        info.m_completed += ann.State() == AnnouncementState::COMPLETED;
        info.m_requested += ann.State() == AnnouncementState::REQUESTED;
    }
    return infos;
}

struct HashStats {
    size_t m_candidate_delayed{0};
    size_t m_candidate_ready{0};
    size_t m_candidate_best{0};
    size_t m_requested{0};
    // The two priorities are compared only when the hash has both a best and a ready candidate, so
    // these starting values never decide a check.
    uint64_t m_priority_candidate_best{std::numeric_limits<uint64_t>::max()};
    uint64_t m_priority_best_candidate_ready{0};
    std::vector<NodeId> m_peers;
};

std::map<uint256, HashStats> ComputeHashStats(const AnnouncementIndex& index,
                                              const PriorityComputer& computer)
{
    std::map<uint256, HashStats> all_stats;
    for (const TxAnnouncement& ann : index) {
        HashStats& stats = all_stats[ann.m_hash];
        stats.m_candidate_delayed += ann.State() == AnnouncementState::CANDIDATE_DELAYED;
        stats.m_candidate_ready += ann.State() == AnnouncementState::CANDIDATE_READY;
        stats.m_candidate_best += ann.State() == AnnouncementState::CANDIDATE_BEST;
        stats.m_requested += ann.State() == AnnouncementState::REQUESTED;
        if (ann.State() == AnnouncementState::CANDIDATE_BEST) stats.m_priority_candidate_best = computer(ann);
        if (ann.State() == AnnouncementState::CANDIDATE_READY) {
            stats.m_priority_best_candidate_ready =
                std::max(stats.m_priority_best_candidate_ready, computer(ann));
        }
        stats.m_peers.push_back(ann.m_peer_id);
    }
    return all_stats;
}

} // namespace

// Between calls these rules hold for each hash: at least one announcement is open, at most one is
// best or requested, and if any is ready, one is selected. A best candidate ranks no lower than
// any ready one. SanityCheck tests all of this.
class TxRequestTracker::Impl
{
public:
    explicit Impl(bool deterministic)
        : m_computer{deterministic}, m_index{boost::make_tuple(
                                         boost::make_tuple(ByPeerKey{}, std::less<ByPeerKey::result_type>{}),
                                         boost::make_tuple(ByTxHashKey{m_computer},
                                                           std::less<ByTxHashKey::result_type>{}),
                                         boost::make_tuple(ByTimeKey{}, std::less<ByTimeKey::result_type>{}))}
    {
    }

    // New announcements start out delayed, even if their time has passed; the next
    // SelectRequestable promotes them. A peer whose earlier announcement of the hash is still
    // kept, completed or not, changes nothing by repeating it, not even the time.
    void RecordAnnouncement(NodeId peer, const GenTxid& gtxid, bool preferred, microseconds request_time)
    {
        // The container itself refuses a second announcement in any other state.
        if (m_index.get<ByPeer>().count(ByPeerKey::result_type{peer, true, gtxid.GetHash()}) > 0) return;
        if (!m_index.get<ByPeer>().emplace(gtxid, peer, preferred, request_time, m_current_seq).second) {
            return;
        }
        // The only place where the total grows. It comes after the insertion succeeded, so refused
        // duplicates aren't counted.
        ++m_peerinfo[peer].m_total;
        ++m_current_seq;
    }

    // Apart from moving the time on, this changes nothing: what isn't marked as requested is
    // returned again by the next call. The times of the announcements and now must come from the
    // same clock.
    std::vector<GenTxid> SelectRequestable(NodeId peer, microseconds now,
                                           std::vector<std::pair<NodeId, GenTxid>>* expired)
    {
        AdvanceTime(now, expired);
        std::vector<const TxAnnouncement*> selected;
        const auto& by_peer = m_index.get<ByPeer>();
        // Starts at the peer's first selected entry. Nothing but selected ones follows, so the
        // loop needs to check only the peer.
        for (auto it = by_peer.lower_bound(ByPeerKey::result_type{peer, true, uint256{}});
             it != by_peer.end() && it->m_peer_id == peer; ++it) {
            selected.push_back(&*it);
        }
        // The index is sorted by hash. Going back to the order of arrival, a parent announced
        // before its child is asked for first.
        std::sort(selected.begin(), selected.end(),
                  [](const TxAnnouncement* a, const TxAnnouncement* b) { return a->m_seq < b->m_seq; });

        std::vector<GenTxid> gtxids;
        gtxids.reserve(selected.size());
        for (const TxAnnouncement* ann : selected) gtxids.push_back(ann->ToGenTxid());
        return gtxids;
    }

    // Meant for what SelectRequestable returned, but a delayed or ready candidate may be requested
    // too. If it is already requested, completed or unknown, nothing happens.
    void MarkRequested(NodeId peer, const uint256& hash, microseconds expiry)
    {
        auto it = m_index.get<ByPeer>().find(ByPeerKey::result_type{peer, true, hash});
        if (it == m_index.get<ByPeer>().end()) {
            it = m_index.get<ByPeer>().find(ByPeerKey::result_type{peer, false, hash});
            if (it == m_index.get<ByPeer>().end() || (it->State() != AnnouncementState::CANDIDATE_DELAYED &&
                                                      it->State() != AnnouncementState::CANDIDATE_READY)) {
                return;
            }
            // Whoever was selected makes room for this one.
            const auto selected = m_index.get<ByTxHash>().lower_bound(
                ByTxHashKey::result_type{hash, AnnouncementState::CANDIDATE_BEST, 0});
            // The search lands on the best or requested entry if there is one. Otherwise it finds
            // a completed one, which is left alone, or another hash.
            if (selected != m_index.get<ByTxHash>().end() && selected->m_hash == hash) {
                if (selected->State() == AnnouncementState::CANDIDATE_BEST) {
                    SetState(selected, AnnouncementState::CANDIDATE_READY);
                } else if (selected->State() == AnnouncementState::REQUESTED) {
                    // The earlier request is given up. No successor has to be chosen, because the
                    // announcement marked below takes the place.
                    SetState(selected, AnnouncementState::COMPLETED);
                }
            }
        }
        // From here on the time means the deadline, and the entry moves to its new place among the
        // waiting ones.
        Modify<ByPeer>(it, [expiry](TxAnnouncement& ann) {
            ann.SetState(AnnouncementState::REQUESTED);
            ann.m_time = expiry;
        });
    }

    void MarkResponded(NodeId peer, const uint256& hash)
    {
        // Requested entries carry the flag false, as only the best candidate has true, so the
        // usual case is found at once. Announcements that were never asked for are completed as
        // well.
        auto it = m_index.get<ByPeer>().find(ByPeerKey::result_type{peer, false, hash});
        if (it == m_index.get<ByPeer>().end()) {
            it = m_index.get<ByPeer>().find(ByPeerKey::result_type{peer, true, hash});
        }
        if (it != m_index.get<ByPeer>().end()) Complete(m_index.project<ByTxHash>(it));
    }

    // No successor is chosen, since all entries of the hash go. The reference must not point into
    // one of them, or it would dangle after the first round.
    void ForgetHash(const uint256& hash)
    {
        auto it = FirstOf(hash);
        while (it != m_index.get<ByTxHash>().end() && it->m_hash == hash) it = Erase<ByTxHash>(it);
    }

    void DisconnectedPeer(NodeId peer)
    {
        auto& by_peer = m_index.get<ByPeer>();
        auto it = by_peer.lower_bound(ByPeerKey::result_type{peer, false, uint256{}});
        while (it != by_peer.end() && it->m_peer_id == peer) {
            // Completing may erase the hash, but never another announcement of this peer.
            const auto following = std::next(it);
            // Has to be settled before Complete. If the next entry belongs to another peer, it may
            // be erased along with the hash and must not be read afterwards.
            const bool is_last = following == by_peer.end() || following->m_peer_id != peer;
            // When Complete returns false the entry is gone already, and erasing it again would
            // use a dead iterator.
            if (Complete(m_index.project<ByTxHash>(it))) Erase<ByPeer>(it);
            if (is_last) return;
            it = following;
        }
    }

    void ListCandidatePeers(const uint256& hash, std::vector<NodeId>& peers) const
    {
        // Appends to what the caller passed in. Completed entries sort last, so the loop can stop
        // at the first of them; a peer with a request under way is listed too.
        const auto& by_hash = m_index.get<ByTxHash>();
        for (auto it = FirstOf(hash);
             it != by_hash.end() && it->m_hash == hash && it->State() != AnnouncementState::COMPLETED; ++it) {
            peers.push_back(it->m_peer_id);
        }
    }

    // Peers without announcements have no entry and get zeros.
    PeerInfo InfoOf(NodeId peer) const
    {
        const auto it = m_peerinfo.find(peer);
        return it == m_peerinfo.end() ? PeerInfo{} : it->second;
    }
    size_t Size() const { return m_index.size(); }

    void SanityCheck() const
    {
        FATAL_CHECK(m_peerinfo == RecomputePeerInfo(m_index));
        for (auto& [hash, info] : ComputeHashStats(m_index, m_computer)) {
            FATAL_CHECK(info.m_candidate_delayed + info.m_candidate_ready + info.m_candidate_best +
                            info.m_requested >
                        0);
            // Two selected peers would mean that the same transaction is downloaded twice at once.
            FATAL_CHECK(info.m_candidate_best + info.m_requested <= 1);
            if (info.m_candidate_ready > 0) {
                FATAL_CHECK(info.m_candidate_best + info.m_requested == 1);
                if (info.m_candidate_best > 0) {
                    // Equality is allowed, since two peers could in theory get the same priority.
                    FATAL_CHECK(info.m_priority_candidate_best >= info.m_priority_best_candidate_ready);
                }
            }
            std::vector<NodeId> peers = info.m_peers;
            std::sort(peers.begin(), peers.end());
            // Sorted, a peer that holds two announcements of one hash would stand next to itself.
            FATAL_CHECK(std::adjacent_find(peers.begin(), peers.end()) == peers.end());
        }
    }

    // Holds right after SelectRequestable with the same time. A newly recorded announcement whose
    // time has passed breaks it until the next call. Completed entries are not checked, as their
    // time no longer matters.
    void CheckTimeConsistency(microseconds now) const
    {
        for (const TxAnnouncement& ann : m_index) {
            if (ann.IsWaiting()) {
                FATAL_CHECK(ann.m_time > now);
            } else if (ann.IsSelectable()) {
                FATAL_CHECK(ann.m_time <= now);
            }
        }
    }

private:
    // Searches for the lowest key that the hash can have. If it has no entries, the result is the
    // end or belongs to another hash, so callers have to compare.
    Iterator<ByTxHash> FirstOf(const uint256& hash) const
    {
        return m_index.get<ByTxHash>().lower_bound(
            ByTxHashKey::result_type{hash, AnnouncementState::CANDIDATE_DELAYED, 0});
    }

    // The only ways to change or erase an announcement: they keep the counts of its peer.

    template <typename Tag, typename Change>
    void Modify(Iterator<Tag> it, const Change& change)
    {
        PeerInfo& info = m_peerinfo[it->m_peer_id];
        // Takes the old state out of the counts, and the lines after the change put the new one
        // in. If neither state is counted, or the state stays the same, the sums come out even.
        info.m_completed -= it->State() == AnnouncementState::COMPLETED;
        info.m_requested -= it->State() == AnnouncementState::REQUESTED;
        // The entry may move in all three orders, but the iterator stays valid. Boost would erase
        // it if its new key clashed in the unique index; that can't happen while a peer has one
        // announcement per hash.
        m_index.get<Tag>().modify(it, change);
        info.m_completed += it->State() == AnnouncementState::COMPLETED;
        info.m_requested += it->State() == AnnouncementState::REQUESTED;
    }

    void SetState(Iterator<ByTxHash> it, AnnouncementState state)
    {
        Modify<ByTxHash>(it, [state](TxAnnouncement& ann) { ann.SetState(state); });
    }

    template <typename Tag>
    Iterator<Tag> Erase(Iterator<Tag> it)
    {
        const auto peer = m_peerinfo.find(it->m_peer_id);
        PeerInfo& info = peer->second;
        info.m_completed -= it->State() == AnnouncementState::COMPLETED;
        info.m_requested -= it->State() == AnnouncementState::REQUESTED;
        // Drops the peer with its last announcement, so that the map doesn't grow with peers long
        // gone. The reference to the counts is dead after this.
        if (--info.m_total == 0) m_peerinfo.erase(peer);
        return m_index.get<Tag>().erase(it);
    }

    void AdvanceTime(microseconds now, std::vector<std::pair<NodeId, GenTxid>>* expired)
    {
        if (expired) expired->clear();
        while (!m_index.empty()) {
            // Looked up anew in each round, because each step takes the first entry out of the
            // waiting group and so changes the order. A time equal to now counts as due.
            const auto it = m_index.get<ByTime>().begin();
            if (!it->IsWaiting() || it->m_time > now) break;
            if (it->State() == AnnouncementState::CANDIDATE_DELAYED) {
                PromoteCandidateReady(m_index.project<ByTxHash>(it));
            } else {
                // Noted before Complete, which may erase the entry.
                if (expired) expired->emplace_back(it->m_peer_id, it->ToGenTxid());
                Complete(m_index.project<ByTxHash>(it));
            }
        }
        // The clock may have gone backwards.
        while (!m_index.empty()) {
            const auto it = std::prev(m_index.get<ByTime>().end());
            if (!it->IsSelectable() || it->m_time <= now) break;
            // An announcement due at 100 and selected at 105 is delayed again when the clock says
            // 95. If it was the best, the next one that is ready moves up and is checked in turn.
            ChangeAndReselect(m_index.project<ByTxHash>(it), AnnouncementState::CANDIDATE_DELAYED);
        }
    }

    // Takes a delayed announcement whose time has come. Once ready it stands among its rivals by
    // priority, so its next neighbour tells all: a ready one or a running request means that it
    // has to wait.
    void PromoteCandidateReady(Iterator<ByTxHash> it)
    {
        if (IsOnlyOpenOne(it)) return SetState(it, AnnouncementState::CANDIDATE_BEST);
        SetState(it, AnnouncementState::CANDIDATE_READY);
        const auto following = std::next(it);
        if (following == m_index.get<ByTxHash>().end() || following->m_hash != it->m_hash ||
            following->State() == AnnouncementState::COMPLETED) {
            SetState(it, AnnouncementState::CANDIDATE_BEST);
        } else if (following->State() == AnnouncementState::CANDIDATE_BEST &&
                   m_computer(*it) > m_computer(*following)) {
            // With ready priorities 3 and 5 and a best of 7, a newcomer of 8 sorts behind 5, meets
            // 7 and takes its place. One of 6 meets 7 and stays ready, one of 4 meets 5 and does
            // too.
            SetState(following, AnnouncementState::CANDIDATE_READY);
            SetState(it, AnnouncementState::CANDIDATE_BEST);
        }
    }

    // When the announcement was selected, the best one that is ready takes its place.
    void ChangeAndReselect(Iterator<ByTxHash> it, AnnouncementState state)
    {
        // Looked up before the state changes, since the entry then moves away from its neighbour.
        // At the very beginning it stands for itself, and being selected rather than ready it
        // can't become its own successor.
        const auto best = it == m_index.get<ByTxHash>().begin() ? it : std::prev(it);
        const bool has_successor = it->IsSelected() && best->m_hash == it->m_hash &&
                                   best->State() == AnnouncementState::CANDIDATE_READY;
        SetState(it, state);
        if (has_successor) SetState(best, AnnouncementState::CANDIDATE_BEST);
    }

    // Expects an announcement that isn't completed. Open ones sort before completed ones, so a
    // look at both neighbours is enough.
    bool IsOnlyOpenOne(Iterator<ByTxHash> it) const
    {
        const auto& by_hash = m_index.get<ByTxHash>();
        if (it != by_hash.begin() && std::prev(it)->m_hash == it->m_hash) return false;
        const auto following = std::next(it);
        return following == by_hash.end() || following->m_hash != it->m_hash ||
               following->State() == AnnouncementState::COMPLETED;
    }

    // False when that was the last hope for the hash, whose announcements are then all erased.
    bool Complete(Iterator<ByTxHash> it)
    {
        if (it->State() == AnnouncementState::COMPLETED) return true;
        if (IsOnlyOpenOne(it)) {
            // A copy, because the entry that holds the hash is the first to be erased. Being the
            // only open one it is also the first of its hash, so going forward reaches all the
            // completed ones.
            const uint256 hash = it->m_hash;
            while (it != m_index.get<ByTxHash>().end() && it->m_hash == hash) it = Erase<ByTxHash>(it);
            return false;
        }
        // Others can still deliver, so the entry stays as a completed one, and the best ready peer
        // takes over if this one was selected.
        ChangeAndReselect(it, AnnouncementState::COMPLETED);
        return true;
    }

    // Has to be declared before m_index, whose key function is built with a copy of it.
    const PriorityComputer m_computer;
    AnnouncementIndex m_index;
    PeerInfoMap m_peerinfo; // only peers with announcements
    uint64_t m_current_seq{0};
};

TxRequestTracker::TxRequestTracker(bool deterministic) : m_impl{std::make_unique<Impl>(deterministic)} {}
// Defined here because std::unique_ptr needs the complete Impl to destroy it.
TxRequestTracker::~TxRequestTracker() = default;

void TxRequestTracker::RecordAnnouncement(NodeId peer, const GenTxid& gtxid, bool preferred,
                                          microseconds request_time)
{
    m_impl->RecordAnnouncement(peer, gtxid, preferred, request_time);
}

std::vector<GenTxid> TxRequestTracker::SelectRequestable(NodeId peer, microseconds now,
                                                         std::vector<std::pair<NodeId, GenTxid>>* expired)
{
    return m_impl->SelectRequestable(peer, now, expired);
}

void TxRequestTracker::MarkRequested(NodeId peer, const uint256& hash, microseconds expiry)
{
    m_impl->MarkRequested(peer, hash, expiry);
}

void TxRequestTracker::MarkResponded(NodeId peer, const uint256& hash) { m_impl->MarkResponded(peer, hash); }
void TxRequestTracker::ForgetHash(const uint256& hash) { m_impl->ForgetHash(hash); }
void TxRequestTracker::DisconnectedPeer(NodeId peer) { m_impl->DisconnectedPeer(peer); }

void TxRequestTracker::ListCandidatePeers(const uint256& hash, std::vector<NodeId>& peers) const
{
    m_impl->ListCandidatePeers(hash, peers);
}

// Includes completed announcements, unlike CountPending.
size_t TxRequestTracker::Count(NodeId peer) const { return m_impl->InfoOf(peer).m_total; }
size_t TxRequestTracker::CountRequested(NodeId peer) const { return m_impl->InfoOf(peer).m_requested; }

size_t TxRequestTracker::CountPending(NodeId peer) const
{
    const PeerInfo info = m_impl->InfoOf(peer);
    // With 10 announcements, 3 of them completed and 2 requested, 5 are still candidates.
    return info.m_total - info.m_completed - info.m_requested;
}

size_t TxRequestTracker::Size() const { return m_impl->Size(); }
void TxRequestTracker::SanityCheck() const { m_impl->SanityCheck(); }
void TxRequestTracker::CheckTimeConsistency(microseconds now) const { m_impl->CheckTimeConsistency(now); }
