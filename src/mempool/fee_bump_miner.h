#pragma once

#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

class CTxMemPool;

namespace node {

// A transaction of the mempool, copied. The totals fall as ancestors are mined. Sizes are virtual bytes, less
// the discount for P2QR signatures.
struct BumpFeeMinerEntry {
    TransactionRef tx;
    int64_t size;
    int64_t size_with_ancestors;
    CAmount fee; // modified, and so is the next
    CAmount fees_with_ancestors;
};

// Tells what a payment must add so that miners take the unconfirmed transactions that it spends from.
//
// Copies what is connected to these transactions, mines it until the target fee rate is no longer met, and
// looks at what is left. Answers one question, by one of the Calculate operations or InclusionOrder().
class BumpFeeMiner
{
public:
    // Locks the mempool while it copies.
    BumpFeeMiner(const CTxMemPool& mempool, const std::vector<COutPoint>& outpoints);
    // Takes copies as they are; each transaction must be among its own descendants.
    BumpFeeMiner(const std::vector<BumpFeeMinerEntry>& entries,
                 const std::map<uint256, std::set<uint256>>& descendants);

    // The fee for each outpoint alone; 0 for one that needs none. Empty when too much is connected to them.
    std::map<COutPoint, CAmount> CalculateBumpFees(CFeeRatePerKvB target_feerate);
    // The fee for all outpoints together, with shared ancestors counted once.
    std::optional<CAmount> CalculateTotalBumpFee(CFeeRatePerKvB target_feerate);
    // In which round each transaction is mined when everything is.
    std::map<uint256, uint32_t> InclusionOrder();

private:
    std::set<uint256> FindReplaced(const CTxMemPool& mempool, const std::vector<COutPoint>& outpoints);
    void BuildMockTemplate(std::optional<CFeeRatePerKvB> target_feerate);
    const BumpFeeMinerEntry& BestEntry() const;
    std::set<uint256> WithUnminedAncestors(std::set<uint256> txids) const;
    void RemoveMinedPackage(const std::set<uint256>& package);

    bool m_ready{true};
    std::map<uint256, std::vector<COutPoint>> m_requested; // by the transaction that creates them
    std::map<COutPoint, CAmount> m_bump_fees;
    std::map<uint256, uint32_t> m_inclusion_order;
    std::map<uint256, BumpFeeMinerEntry> m_entries; // not mined yet
    std::map<uint256, std::vector<uint256>> m_descendants;
};

} // namespace node
