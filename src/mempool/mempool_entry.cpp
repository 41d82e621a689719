/*
 * Keeps an entry's totals over its relatives, and the two feerate scores derived from them, in
 * step. Each change to a total or to the modified fee ends in UpdateScores, so the scores never
 * lag behind the numbers. The comparison functions at the end read those scores, or the base fee,
 * to give strict orders with tie-breaks.
 */
#include "mempool/mempool_entry.h"

#include "policy/transaction_size.h"
#include "util/checks.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace {

FeerateScore ScoreOf(CAmount fee, int64_t size)
{
    return {static_cast<double>(fee), static_cast<double>(size)};
}

} // namespace

// The initializers build on each other: the weight needs m_tx, and the virtual size needs the
// weight and the sigop cost. Members are initialized in the order of their declaration, so moving
// them in the class can break this.
CTxMemPoolEntry::CTxMemPoolEntry(const MempoolCandidate& candidate, uint64_t arrival)
    : m_tx{candidate.tx}, m_fee{candidate.fee},
      m_sigop_cost{candidate.sigop_cost}, m_weight{static_cast<int32_t>(TransactionWeight(*m_tx))},
      m_virtual_size{static_cast<int32_t>(VirtualSizeFromWeight(m_weight, m_sigop_cost, g_bytes_per_sigop))},
      m_p2qr_adjusted_weight{candidate.p2qr_adjusted_weight > 0 ? candidate.p2qr_adjusted_weight : m_weight},
      m_height{candidate.height}, m_time{candidate.time}, m_sequence{candidate.sequence}, m_arrival{arrival},
      m_memory_usage{TransactionMemoryUsage(*m_tx)}, m_spends_coinbase{candidate.spends_coinbase},
      m_modified_fee{m_fee}, m_size_with_descendants{m_virtual_size}, m_fees_with_descendants{m_fee},
      m_size_with_ancestors{m_virtual_size}, m_fees_with_ancestors{m_fee},
      m_sigop_cost_with_ancestors{m_sigop_cost}, m_lock_points{candidate.lock_points}
{
    UpdateScores();
}

// Equals GetTxSize when the candidate gave no adjusted weight, as long as g_bytes_per_sigop keeps
// its value.
int32_t CTxMemPoolEntry::GetP2QRAdjustedSize() const
{
    return static_cast<int32_t>(
        VirtualSizeFromWeight(m_p2qr_adjusted_weight, m_sigop_cost, g_bytes_per_sigop));
}

void CTxMemPoolEntry::AdjustDescendantState(int64_t size_delta, FeeSum fee_delta, int64_t count_delta)
{
    m_size_with_descendants += size_delta;
    // The total includes the entry's own size, so taking relatives away must leave it positive:
    // 200 with a child of 150 makes 350, and a delta of -150 returns it to 200. Fees have no such
    // check, because a modified fee may be negative.
    FATAL_CHECK(m_size_with_descendants > 0);
    m_fees_with_descendants += fee_delta;
    m_count_with_descendants += count_delta;
    FATAL_CHECK(m_count_with_descendants > 0);
    UpdateScores();
}

void CTxMemPoolEntry::AdjustAncestorState(int64_t size_delta, FeeSum fee_delta, int64_t count_delta,
                                          int64_t sigop_delta)
{
    m_size_with_ancestors += size_delta;
    FATAL_CHECK(m_size_with_ancestors > 0);
    m_fees_with_ancestors += fee_delta;
    m_count_with_ancestors += count_delta;
    FATAL_CHECK(m_count_with_ancestors > 0);
    m_sigop_cost_with_ancestors += sigop_delta;
    FATAL_CHECK(m_sigop_cost_with_ancestors >= 0);
    UpdateScores();
}

FeeSum CTxMemPoolEntry::SetFeeDelta(CAmount delta)
{
    // The delta counts from the base fee and replaces the last one. With a base fee of 1000, a
    // delta of 500 gives 1500; a later delta of 200 gives 1200 and returns -300.
    const CAmount old_fee = std::exchange(m_modified_fee, AddSaturating(m_fee, delta));
    // Widened before the subtraction, since two saturated amounts at opposite ends differ by more
    // than CAmount holds.
    const FeeSum change = FeeSum{m_modified_fee} - old_fee;
    m_fees_with_descendants += change;
    m_fees_with_ancestors += change;
    UpdateScores();
    return change;
}

CAmount CTxMemPoolEntry::ToAmount(FeeSum fees)
{
    constexpr CAmount GREATEST = std::numeric_limits<CAmount>::max();
    return static_cast<CAmount>(std::clamp<FeeSum>(fees, -GREATEST, GREATEST));
}

void CTxMemPoolEntry::UpdateScores()
{
    const FeerateScore own{ScoreOf(m_modified_fee, m_virtual_size)};
    // For mining, costly ancestors pull the score down, but cheap ones never lift it above the
    // entry's own rate. A fee of 1000 for 100 bytes, with ancestor totals of 1200 for 300, scores
    // 4 rather than 10. The descendant score takes the higher rate instead, so a well-paying child
    // protects its parent.
    m_ancestor_score = LowerFeerate(own, ScoreOf(GetModFeesWithAncestors(), m_size_with_ancestors));
    m_descendant_score = HigherFeerate(own, ScoreOf(GetModFeesWithDescendants(), m_size_with_descendants));
}

bool DescendantScoreOrder::operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const
{
    if (b.DescendantScore().IsHigherThan(a.DescendantScore())) return true;
    if (a.DescendantScore().IsHigherThan(b.DescendantScore())) return false;
    // Among equal scores the newer entry sorts first, and arrival decides within the same second.
    if (a.GetTime() != b.GetTime()) return a.GetTime() > b.GetTime();
    return a.GetArrival() > b.GetArrival();
}

// Takes the base fee, so an operator's delta does not move an entry in this order.
DepthAndScore::DepthAndScore(const CTxMemPoolEntry& entry)
    : depth{entry.GetCountWithAncestors()}, score{ScoreOf(entry.GetFee(), entry.GetTxSize())},
      txid{entry.GetTxid()}
{
}

bool DepthAndScore::operator<(const DepthAndScore& other) const
{
    if (depth != other.depth) return depth < other.depth;
    if (score.IsHigherThan(other.score)) return true;
    if (other.score.IsHigherThan(score)) return false;
    return other.txid < txid;
}

bool DepthAndScoreOrder::operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const
{
    return DepthAndScore{a} < DepthAndScore{b};
}
