/*
 * Works out, on private copies of mempool entries, what fee is still missing for miners to take
 * unconfirmed transactions. A constructor fills m_entries and m_descendants; the one that reads
 * the mempool also sorts the outpoints into m_requested and m_bump_fees. BuildMockTemplate() then
 * moves the best package out of m_entries, round after round, and the public operations answer
 * from what is left or from the rounds. This uses up the copies, so m_ready turns false and an
 * object mines only once.
 */
#include "mempool/fee_bump_miner.h"

#include "mempool/mempool.h"
#include "policy/feerate_diagram.h"

#include <algorithm>

namespace node {

namespace {

// What a miner gains by taking the transaction: its own rate, or that of its package when this is lower.
FeeAndSize MiningScore(const BumpFeeMinerEntry& entry)
{
    // Both rates matter. A child that pays 2000 for 100 bytes, on a parent that pays 0 for 300,
    // scores 2000 for 400, since the parent has to come along. A child that pays 0 gains nothing
    // from a rich parent, which can be mined without it.
    const FeeAndSize package{entry.fees_with_ancestors, static_cast<int32_t>(entry.size_with_ancestors)};
    const FeeAndSize own{entry.fee, static_cast<int32_t>(entry.size)};
    return std::min(package, own);
}

CAmount MissingFee(CFeeRatePerKvB target_feerate, int64_t size, CAmount fee)
{
    return target_feerate.FeeFor(static_cast<uint32_t>(size)) - fee;
}

} // namespace

BumpFeeMiner::BumpFeeMiner(const CTxMemPool& mempool, const std::vector<COutPoint>& outpoints)
{
    const UniqueLock lock{mempool.cs_mempool};
    const std::set<uint256> replaced{FindReplaced(mempool, outpoints)};
    if (m_requested.empty()) return;

    std::vector<uint256> requested_txids;
    for (const auto& [txid, outputs] : m_requested) requested_txids.push_back(txid);
    const auto cluster = mempool.CollectClusters(requested_txids);
    // The requested transactions were found under this same lock, so an empty cluster means that
    // too much is connected to them.
    m_ready = !cluster.empty();
    for (const CTxMemPoolEntry* entry : cluster) {
        const uint256& txid = entry->GetTxid();
        if (replaced.contains(txid)) {
            // The outputs go with their transaction.
            if (const auto gone = m_requested.extract(txid)) {
                for (const COutPoint& outpoint : gone.mapped()) m_bump_fees.emplace(outpoint, 0);
            }
            continue;
        }
        // The size with ancestors starts at 0 and is added up below from adjusted sizes. The fees
        // can be copied as they are: what is replaced takes all its descendants along, so an entry
        // that stays has no replaced ancestor.
        m_entries.emplace(txid, BumpFeeMinerEntry{entry->GetSharedTx(), entry->GetP2QRAdjustedSize(), 0,
                                                  entry->GetModifiedFee(), entry->GetModFeesWithAncestors()});
        EntrySet descendants;
        mempool.CollectDescendants(*entry, descendants);
        for (const CTxMemPoolEntry* descendant : descendants) {
            if (!replaced.contains(descendant->GetTxid()))
                m_descendants[txid].push_back(descendant->GetTxid());
        }
    }
    // The lists include the transaction itself, so a parent of 200 bytes and its child of 100 end
    // with totals of 200 and 300.
    for (const auto& [txid, descendants] : m_descendants) {
        const int64_t size = m_entries.at(txid).size;
        for (const uint256& descendant : descendants) m_entries.at(descendant).size_with_ancestors += size;
    }
}

BumpFeeMiner::BumpFeeMiner(const std::vector<BumpFeeMinerEntry>& entries,
                           const std::map<uint256, std::set<uint256>>& descendants)
{
    for (const BumpFeeMinerEntry& entry : entries) m_entries.emplace(entry.tx->GetHash(), entry);
    for (const auto& [txid, entry] : m_entries) {
        const auto found = descendants.find(txid);
        m_ready = found != descendants.end() && !found->second.empty() &&
                  std::all_of(found->second.begin(), found->second.end(),
                              [&](const uint256& descendant) { return m_entries.contains(descendant); });
        if (!m_ready) return;
        m_descendants[txid].assign(found->second.begin(), found->second.end());
    }
}

// Sorts the outpoints by what creates them, and gives the transactions that a payment from them would
// replace.
std::set<uint256> BumpFeeMiner::FindReplaced(const CTxMemPool& mempool,
                                             const std::vector<COutPoint>& outpoints)
{
    EntrySet replaced;
    for (const COutPoint& outpoint : outpoints) {
        if (!mempool.GetEntry(outpoint.hash)) {
            m_bump_fees.emplace(outpoint, 0);
            continue;
        }
        m_requested[outpoint.hash].push_back(outpoint);
        // A new payment from this outpoint conflicts with the present spender, which would go with
        // everything built on it.
        if (const CTransaction* spender = mempool.FindSpender(outpoint)) {
            mempool.CollectDescendants(*mempool.GetEntry(spender->GetHash()), replaced);
        }
    }
    std::set<uint256> txids;
    for (const CTxMemPoolEntry* entry : replaced) txids.insert(entry->GetTxid());
    return txids;
}

const BumpFeeMinerEntry& BumpFeeMiner::BestEntry() const
{
    // The first of equal ones, which has the lowest txid.
    return std::max_element(
               m_entries.begin(), m_entries.end(),
               [](const auto& a, const auto& b) { return MiningScore(a.second) < MiningScore(b.second); })
        ->second;
}

std::set<uint256> BumpFeeMiner::WithUnminedAncestors(std::set<uint256> txids) const
{
    // The set also records what was visited, so a shared ancestor is walked once. The walk can
    // stop at a parent that is not in m_entries: mined transactions left together with their
    // ancestors.
    std::vector<uint256> to_visit(txids.begin(), txids.end());
    while (!to_visit.empty()) {
        const BumpFeeMinerEntry& entry = m_entries.at(to_visit.back());
        to_visit.pop_back();
        for (const CTxIn& input : entry.tx->vin) {
            const uint256& parent = input.prevout.hash;
            if (m_entries.contains(parent) && txids.insert(parent).second) to_visit.push_back(parent);
        }
    }
    return txids;
}

void BumpFeeMiner::RemoveMinedPackage(const std::set<uint256>& package)
{
    for (const uint256& txid : package) {
        const BumpFeeMinerEntry mined{m_entries.at(txid)};
        for (const uint256& descendant : m_descendants.at(txid)) {
            const auto found = m_entries.find(descendant);
            if (found == m_entries.end()) continue;
            // With a parent of 200 bytes mined, a second child of 300 falls from 500 to 300 and
            // competes by its own rate from then on.
            found->second.size_with_ancestors -= mined.size;
            found->second.fees_with_ancestors -= mined.fee;
        }
    }
    for (const uint256& txid : package) m_entries.erase(txid);
}

void BumpFeeMiner::BuildMockTemplate(std::optional<CFeeRatePerKvB> target_feerate)
{
    for (uint32_t round = 0; !m_entries.empty(); ++round) {
        const BumpFeeMinerEntry& best = BestEntry();
        // A package that pays exactly the target is still mined. Without a target the loop ends
        // when no entry is left.
        if (target_feerate &&
            MissingFee(*target_feerate, best.size_with_ancestors, best.fees_with_ancestors) > 0) {
            break;
        }
        const std::set<uint256> package{WithUnminedAncestors({best.tx->GetHash()})};
        for (const uint256& txid : package) m_inclusion_order.emplace(txid, round);
        RemoveMinedPackage(package);
    }
    m_ready = false;
}

std::map<COutPoint, CAmount> BumpFeeMiner::CalculateBumpFees(CFeeRatePerKvB target_feerate)
{
    if (!m_ready) return {};
    BuildMockTemplate(target_feerate);
    for (const auto& [txid, outpoints] : m_requested) {
        const auto left = m_entries.find(txid);
        CAmount fee = 0;
        if (left != m_entries.end()) {
            // Enough for the transaction with what is left of its ancestors, and for itself.
            const BumpFeeMinerEntry& entry = left->second;
            // The second term matters when ancestors share a poor parent. At 10 per byte and 100
            // bytes each, let A pay 0, its children B and C 1900 each, and their child E 500. No
            // package of B or C reaches 10, so all stay. E with its ancestors has 4300 for 400
            // bytes, 300 too much, but alone it lacks 500, and that is its fee.
            fee = std::max(MissingFee(target_feerate, entry.size_with_ancestors, entry.fees_with_ancestors),
                           MissingFee(target_feerate, entry.size, entry.fee));
        }
        for (const COutPoint& outpoint : outpoints) m_bump_fees.emplace(outpoint, fee);
    }
    return m_bump_fees;
}

std::optional<CAmount> BumpFeeMiner::CalculateTotalBumpFee(CFeeRatePerKvB target_feerate)
{
    if (!m_ready) return std::nullopt;
    BuildMockTemplate(target_feerate);
    std::set<uint256> left_behind;
    for (const auto& [txid, outpoints] : m_requested) {
        if (m_entries.contains(txid)) left_behind.insert(txid);
    }
    int64_t size = 0;
    CAmount fees = 0;
    // The set merges the ancestors. Two children that pay 500 each on a parent that pays 0, all of
    // 100 bytes, lack 1500 each at 10 per byte, but 3000 - 1000 = 2000 together.
    for (const uint256& txid : WithUnminedAncestors(std::move(left_behind))) {
        size += m_entries.at(txid).size;
        fees += m_entries.at(txid).fee;
    }
    return MissingFee(target_feerate, size, fees);
}

std::map<uint256, uint32_t> BumpFeeMiner::InclusionOrder()
{
    // A second call gives the stored rounds again, as nothing is left to mine.
    if (m_ready) BuildMockTemplate(std::nullopt);
    return m_inclusion_order;
}

} // namespace node
