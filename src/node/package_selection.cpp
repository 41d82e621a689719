#include "node/package_selection.h"

#include "consensus/limits.h"
#include "consensus/p2qr_weight.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/relay/compact_blocks.h"
#include "util/checks.h"

#include <algorithm>

namespace {

// A block is refused whose weight is above the limit without any discount.
constexpr uint64_t MAX_RAW_SIZE = MAX_BLOCK_WEIGHT / WITNESS_SCALE_FACTOR - 1;
// After so many packages in a row that did not fit, a block that is nearly full counts as full.
constexpr int MAX_FAILURES_IN_A_ROW = 1'000;
// A block has a number of places, too, and tiny transactions could take all of them for a sixth of what its
// bytes cost. The last places are for larger ones; no block has room for more of these.
constexpr size_t PLACES_FOR_LARGER_TXS = 8'192;
constexpr int64_t LARGER_TX_SIZE = 4'000;

int32_t AdjustedSize(const CTxMemPoolEntry& entry)
{
    return (entry.GetP2QRAdjustedWeight() + WITNESS_SCALE_FACTOR - 1) / WITNESS_SCALE_FACTOR;
}

} // namespace

PackageSelector::PackageSelector(const CTxMemPool& mempool, CCoinsViewCache& coins_tip,
                                 const BlockTemplateBuilder::Options& options, int32_t height,
                                 int64_t lock_time_cutoff)
    : m_mempool{mempool}, m_unconfirmed_coins{&coins_tip, mempool}, m_options{options}, m_height{height},
      m_lock_time_cutoff{lock_time_cutoff}, m_modified{0}
{
    FATAL_CHECK(cs_main.IsHeld());
}

void PackageSelector::addPackageTxs(BlockTotals& totals, AssembledBlockTemplate& block_template)
{
    const UniqueLock lock{m_mempool.cs_mempool};
    m_progress.assign(m_mempool.size(), {});
    m_modified = ModifiedPackageSet{m_mempool.size()};

    const auto& entries = m_mempool.Entries().get<ByAncestorScore>();
    auto next = entries.begin();
    int failures_in_a_row = 0;
    while (true) {
        while (next != entries.end() && ProgressOf(*next).status != Status::UNTOUCHED) ++next;
        const ModifiedPackageEntry* const modified = m_modified.Best();
        if (next == entries.end() && !modified) return;
        const bool take_modified =
            next == entries.end() ||
            (modified &&
             AncestorScoreOrder{}(*modified->entry, modified->AncestorScore(), *next, next->AncestorScore()));
        const ModifiedPackageEntry package{take_modified ? *modified : ModifiedPackageEntry{*next}};

        const Outcome outcome{TryPackage(package, totals, block_template)};
        if (outcome == Outcome::TAKEN) {
            failures_in_a_row = 0;
            continue;
        }
        if (take_modified) m_modified.Erase(*package.entry);
        ProgressOf(*package.entry).status = Status::REFUSED;
        if (outcome == Outcome::NO_ROOM && ++failures_in_a_row > MAX_FAILURES_IN_A_ROW &&
            totals.weight > m_options.max_block_weight - m_options.block_reserved_weight) {
            return;
        }
    }
}

PackageSelector::Outcome PackageSelector::TryPackage(const ModifiedPackageEntry& package, BlockTotals& totals,
                                                     AssembledBlockTemplate& block_template)
{
    CollectMembers(*package.entry);
    int64_t adjusted_size = 0, raw_size = 0;
    CAmount fees = 0;
    for (const CTxMemPoolEntry* member : m_members) {
        adjusted_size += AdjustedSize(*member);
        raw_size += member->GetTxSize();
        fees = AddSaturating(fees, member->GetModifiedFee());
    }
    const bool is_larger = raw_size >= LARGER_TX_SIZE * std::ssize(m_members);
    const size_t places = MAX_COMPACT_BLOCK_TXS - (is_larger ? 0 : PLACES_FOR_LARGER_TXS);
    if (totals.weight + WITNESS_SCALE_FACTOR * adjusted_size >= m_options.max_block_weight ||
        totals.raw_size + raw_size > MAX_RAW_SIZE ||
        block_template.block.vtx.size() + m_members.size() > places ||
        totals.sigop_cost + package.sigop_cost_with_ancestors >= MAX_BLOCK_SIGOPS_COST) {
        return Outcome::NO_ROOM;
    }
    // One that pays too little does not end the search: packages come by their raw size, but P2QR spends pay
    // for a smaller one.
    if (!PaysEnough(fees, raw_size) ||
        !std::all_of(m_members.begin(), m_members.end(),
                     [&](const CTxMemPoolEntry* member) { return MayBeMined(member->GetTx()); })) {
        return Outcome::PASSED_OVER;
    }

    // Parents before their children.
    std::sort(m_members.begin(), m_members.end(), [](const CTxMemPoolEntry* a, const CTxMemPoolEntry* b) {
        if (a->GetCountWithAncestors() != b->GetCountWithAncestors()) {
            return a->GetCountWithAncestors() < b->GetCountWithAncestors();
        }
        return a->GetTxid() < b->GetTxid();
    });
    for (const CTxMemPoolEntry* member : m_members) AddToBlock(*member, totals, block_template);
    totals.descendants_updated += UpdateDescendants(package);
    block_template.package_feerates.push_back({fees, static_cast<int32_t>(adjusted_size)});
    return Outcome::TAKEN;
}

// The entry and its ancestors that are not in the block.
void PackageSelector::CollectMembers(const CTxMemPoolEntry& entry)
{
    ++m_walk;
    m_members.assign(1, &entry);
    for (size_t i = 0; i < m_members.size(); ++i) {
        for (const CTxMemPoolEntry* parent : m_members[i]->GetMemPoolParentsConst()) {
            Progress& progress = ProgressOf(*parent);
            if (progress.status == Status::IN_BLOCK || progress.visited_in == m_walk) continue;
            progress.visited_in = m_walk;
            m_members.push_back(parent);
        }
    }
}

bool PackageSelector::MayBeMined(const CTransaction& tx) const
{
    return IsFinalTransaction(tx, m_height, m_lock_time_cutoff);
}

bool PackageSelector::PaysEnough(CAmount fees, int64_t raw_size)
{
    const auto pays_for = [&](int64_t size) {
        return fees >= m_options.min_feerate.FeeFor(static_cast<uint32_t>(size));
    };
    // The size that fees are charged on is never larger; to know it takes the spent coins.
    if (pays_for(raw_size)) return true;
    int64_t fee_size = 0;
    for (const CTxMemPoolEntry* member : m_members) fee_size += FeeSizeOf(*member);
    return fee_size < raw_size && pays_for(fee_size);
}

int32_t PackageSelector::FeeSizeOf(const CTxMemPoolEntry& entry)
{
    // Only what has a discount on its weight has one on its fee.
    if (entry.GetP2QRAdjustedWeight() == entry.GetTxWeight()) return entry.GetTxSize();
    int32_t& fee_size = ProgressOf(entry).fee_size;
    if (fee_size == 0) {
        if (!m_coins) m_coins.emplace(&m_unconfirmed_coins);
        fee_size = static_cast<int32_t>(GetP2QRFeeSize(entry.GetTx(), *m_coins, entry.GetTxSize()));
    }
    return fee_size;
}

void PackageSelector::AddToBlock(const CTxMemPoolEntry& entry, BlockTotals& totals,
                                 AssembledBlockTemplate& block_template)
{
    Status& status = ProgressOf(entry).status;
    FATAL_CHECK(status != Status::IN_BLOCK);
    if (status == Status::MODIFIED) m_modified.Erase(entry);
    status = Status::IN_BLOCK;

    block_template.block.vtx.push_back(entry.GetSharedTx());
    block_template.transaction_fees.push_back(entry.GetFee());
    block_template.transaction_sigop_costs.push_back(entry.GetSigOpCost());
    totals.weight += entry.GetP2QRAdjustedWeight();
    totals.raw_size += entry.GetTxSize();
    totals.sigop_cost += entry.GetSigOpCost();
    totals.fees += entry.GetFee();
    ++totals.transaction_count;
    if (m_options.print_modified_fee) {
        const CFeeRatePerKvB feerate{entry.GetModifiedFee(), static_cast<uint32_t>(AdjustedSize(entry))};
        LOG_INFO("fee rate %s txid %s\n", feerate.ToString(), entry.GetTxid().ToString());
    }
}

// Takes what the block holds now out of the totals of all that descend from it. Gives the number of ancestors
// taken out, counted for each descendant.
int PackageSelector::UpdateDescendants(const ModifiedPackageEntry& mined)
{
    // What descends from the entry itself descends from all members.
    const uint32_t settled_walk = m_walk + 1;
    int updated = RemoveFromDescendants(*mined.entry, mined.size_with_ancestors, mined.fees_with_ancestors,
                                        mined.sigop_cost_with_ancestors, settled_walk) *
                  static_cast<int>(m_members.size());
    // Most packages are chains, from which nothing else descends.
    const auto has_other_children = [&](const CTxMemPoolEntry* member) {
        const EntrySet& children = member->GetMemPoolChildrenConst();
        return std::any_of(children.begin(), children.end(), [&](const CTxMemPoolEntry* child) {
            const Progress& progress = ProgressOf(*child);
            return progress.status != Status::IN_BLOCK && progress.visited_in != settled_walk;
        });
    };
    if (std::none_of(m_members.begin(), m_members.end(), has_other_children)) return updated;
    for (const CTxMemPoolEntry* member : m_members) {
        if (member == mined.entry) continue;
        updated += RemoveFromDescendants(*member, member->GetTxSize(), member->GetModifiedFee(),
                                         member->GetSigOpCost(), settled_walk);
    }
    return updated;
}

// Leaves out those that the settled walk met.
int PackageSelector::RemoveFromDescendants(const CTxMemPoolEntry& ancestor, int64_t size,
                                           FeeSum modified_fees, int64_t sigop_cost, uint32_t settled_walk)
{
    int updated = 0;
    ++m_walk;
    m_descendants.assign(1, &ancestor);
    for (size_t i = 0; i < m_descendants.size(); ++i) {
        for (const CTxMemPoolEntry* child : m_descendants[i]->GetMemPoolChildrenConst()) {
            Progress& progress = ProgressOf(*child);
            if (progress.visited_in == m_walk || progress.visited_in == settled_walk) continue;
            progress.visited_in = m_walk;
            m_descendants.push_back(child);
            // Members of the same package.
            if (progress.status == Status::IN_BLOCK) continue;
            progress.status = Status::MODIFIED;
            m_modified.RemoveAncestors(*child, size, modified_fees, sigop_cost);
            ++updated;
        }
    }
    return updated;
}
