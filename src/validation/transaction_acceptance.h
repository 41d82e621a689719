#pragma once

#include "chain/active_chain.h"
#include "consensus/validation_state.h"
#include "policy/fee_rate.h"
#include "policy/packages.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <utility>
#include <vector>

class CBlockIndex;
class CCoinsView;
class CCoinsViewCache;
class CTxMemPool;
class Chainstate;

// What became of one transaction offered to the mempool. Built by its factories only.
struct MempoolAcceptResult {
    enum class ResultType {
        ACCEPTED,
        REJECTED,
        MEMPOOL_ENTRY,            // this very transaction is in the mempool already
        OTHER_WITNESS_IN_MEMPOOL, // the same transaction with another witness is, and was kept
    };

    const ResultType m_result_type;
    const TxValidationState m_tx_state{};

    std::list<TransactionRef> m_replaced_txs{};
    const std::optional<int64_t> m_virtual_size{};
    const std::optional<CAmount> m_fee_paid{};
    // The fee rate by which the transaction was judged, and the transactions that make it up.
    const std::optional<CFeeRatePerKvB> m_feerate_used{};
    const std::optional<std::vector<uint256>> m_feerate_wtxids{};
    const std::optional<uint256> m_witness_in_pool{};

    static MempoolAcceptResult Rejected(TxValidationState state)
    {
        return {ResultType::REJECTED, std::move(state)};
    }
    static MempoolAcceptResult RejectedForFee(TxValidationState state, CFeeRatePerKvB feerate,
                                              const std::vector<uint256>& wtxids)
    {
        return {ResultType::REJECTED, std::move(state), {}, {}, {}, feerate, wtxids};
    }
    static MempoolAcceptResult Accepted(std::list<TransactionRef>&& replaced, int64_t virtual_size,
                                        CAmount fee, CFeeRatePerKvB feerate,
                                        const std::vector<uint256>& wtxids)
    {
        return {ResultType::ACCEPTED, {}, std::move(replaced), virtual_size, fee, feerate, wtxids};
    }
    static MempoolAcceptResult AlreadyInPool(int64_t virtual_size, CAmount fee)
    {
        return {ResultType::MEMPOOL_ENTRY, {}, {}, virtual_size, fee};
    }
    static MempoolAcceptResult OtherWitnessInPool(const uint256& wtxid)
    {
        return {ResultType::OTHER_WITNESS_IN_MEMPOOL, {}, {}, {}, {}, {}, {}, wtxid};
    }
};

struct PackageMempoolAcceptResult {
    PackageValidationState m_state;
    std::map<uint256, MempoolAcceptResult>
        m_tx_results; // by wtxid; may lack transactions that were not judged

    PackageMempoolAcceptResult(PackageValidationState state, std::map<uint256, MempoolAcceptResult>&& results)
        : m_state{std::move(state)}, m_tx_results{std::move(results)}
    {
    }
    PackageMempoolAcceptResult(const uint256& wtxid, const MempoolAcceptResult& result)
        : m_tx_results{{wtxid, result}}
    {
    }
};

// All that follows requires cs_main.

// Offers a transaction to the chainstate's mempool, which must exist. Bypassing the limits is for
// transactions of disconnected blocks. A test leaves the mempool as it is.
MempoolAcceptResult AcceptToMemoryPool(Chainstate& active_chainstate, const TransactionRef& tx,
                                       int64_t accept_time, bool bypass_limits, bool test_accept);

// Offers a child with its unconfirmed parents, the child last; a test takes any well-formed package.
PackageMempoolAcceptResult ProcessPackage(Chainstate& active_chainstate, CTxMemPool& mempool,
                                          const Package& package, bool test_accept,
                                          const std::optional<CFeeRatePerKvB>& client_max_feerate);

// Offer what a mempool has held since the given time: a reorganisation may have brought a transaction back to
// more descendants, or to those of another version, than newcomers may have.
MempoolAcceptResult TakeBackIntoMemoryPool(Chainstate& active_chainstate, const TransactionRef& tx,
                                           int64_t accept_time);
PackageMempoolAcceptResult TakeBackPackage(Chainstate& active_chainstate, CTxMemPool& mempool,
                                           const Package& package, int64_t accept_time);

// When the relative locks of the transaction end, as seen from the tip; none when the view lacks an input.
std::optional<LockPoints> CalculateLockPointsAtTip(const CBlockIndex* tip, const CCoinsView& view,
                                                   const CTransaction& tx);
bool IsFinalAtNextBlock(const CBlockIndex& tip, const CTransaction& tx);
bool SequenceLocksPassAtNextBlock(const CBlockIndex* tip, const LockPoints& lock_points);

// Drops what is too old or too much, and the coins that only it needed. With the mempool locked as well.
void LimitMempoolSize(CTxMemPool& mempool, CCoinsViewCache& coins_cache);
