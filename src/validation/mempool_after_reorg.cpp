#include "chain/active_chain.h"
#include "consensus/limits.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "script/p2qr_scripts.h"
#include "util/checks.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"
#include "validation/disconnected_transactions.h"
#include "validation/transaction_acceptance.h"

#include <algorithm>
#include <list>
#include <optional>
#include <vector>

namespace {

// Tells which transactions of the mempool can no longer be in the next block.
class ReorgRemovalFilter
{
public:
    ReorgRemovalFilter(Chainstate& chainstate, const CTxMemPool& mempool)
        : m_chain{chainstate.m_chain}, m_coins_tip{chainstate.CoinsTip()}, m_mempool{mempool},
          m_coins_with_mempool{&m_coins_tip, mempool}, m_tip{*m_chain.Tip()},
          m_spend_height{m_chain.Height() + 1}, m_median_time{m_tip.MedianTimePast()},
          m_time_locks_active{m_spend_height >= chainstate.m_chainman.GetConsensus().nZEIP3ActivationHeight}
    {
    }

    bool operator()(const CTxMemPoolEntry& entry) const
    {
        return !IsFinalAtNextBlock(m_tip, entry.GetTx()) || !UpdateRelativeLocks(entry) ||
               (entry.GetSpendsCoinbase() && SpendsImmatureCoinbase(entry.GetTx())) ||
               BreaksTimeLockRules(entry.GetTx());
    }

private:
    // Stores new lock points in the entry when its own are no longer valid; false when they do not pass.
    bool UpdateRelativeLocks(const CTxMemPoolEntry& entry) const
    {
        if (TestLockPointValidity(m_chain, entry.GetLockPoints())) {
            return SequenceLocksPassAtNextBlock(&m_tip, entry.GetLockPoints());
        }
        const std::optional<LockPoints> lock_points =
            CalculateLockPointsAtTip(&m_tip, m_coins_with_mempool, entry.GetTx());
        if (!lock_points || !SequenceLocksPassAtNextBlock(&m_tip, *lock_points)) return false;
        entry.UpdateLockPoints(*lock_points);
        return true;
    }

    bool SpendsImmatureCoinbase(const CTransaction& tx) const
    {
        return std::ranges::any_of(tx.vin, [&](const CTxIn& input) {
            if (m_mempool.exists(GenTxid::Txid(input.prevout.hash))) return false;
            const UnspentCoin& coin = m_coins_tip.PeekCoin(input.prevout);
            // When a full disk ends the move to another block, the coins have made it already.
            return coin.IsSpent() || (coin.IsFromCoinbase() &&
                                      m_spend_height - static_cast<int>(coin.nHeight) < COINBASE_MATURITY);
        });
    }

    bool BreaksTimeLockRules(const CTransaction& tx) const
    {
        uint256 program;
        P2QRTimeLockDescriptor lock;
        if (!m_time_locks_active) {
            return std::ranges::any_of(tx.vout, [&](const CTxOut& output) {
                return ExtractP2QRTimeLockProgram(output.scriptPubKey, program, lock);
            });
        }
        return std::ranges::any_of(tx.vin, [&](const CTxIn& input) {
            const std::optional<UnspentCoin> coin = m_coins_with_mempool.LookupCoin(input.prevout);
            return coin && ExtractP2QRTimeLockProgram(coin->out.scriptPubKey, program, lock) &&
                   !IsUnlocked(lock);
        });
    }

    bool IsUnlocked(const P2QRTimeLockDescriptor& lock) const
    {
        if (!lock.IsValid()) return false;
        const int64_t now =
            lock.lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT ? m_spend_height : m_median_time;
        return static_cast<uint64_t>(now) >= lock.lock_value;
    }

    const CBlockIndexChain& m_chain;
    CCoinsViewCache& m_coins_tip;
    const CTxMemPool& m_mempool;
    const CCoinsViewMemPool m_coins_with_mempool;
    const CBlockIndex& m_tip;
    const int m_spend_height;
    const int64_t m_median_time;
    const bool m_time_locks_active;
};

} // namespace

void Chainstate::MaybeUpdateMempoolForReorg(DisconnectedBlockTransactions& queue, bool add_back)
{
    if (!m_mempool || !m_chain.Tip()) return; // the genesis block could not be connected
    FATAL_CHECK(cs_main.IsHeld() && m_mempool->cs_mempool.IsHeld());

    // From the back: the lowest block first, so that parents come before their children.
    const std::list<TransactionRef> disconnected = queue.TakeQueued();
    std::vector<uint256> returned;
    for (auto tx = disconnected.rbegin(); tx != disconnected.rend(); ++tx) {
        const bool accepted = add_back && !(*tx)->IsCoinBase() &&
                              AcceptToMemoryPool(*this, *tx, SteadySecondsNow().count(),
                                                 /*bypass_limits=*/true, /*test_accept=*/false)
                                      .m_result_type == MempoolAcceptResult::ResultType::ACCEPTED;
        if (!accepted) {
            m_mempool->RemoveWithDescendants(**tx, MemPoolRemovalReason::REORG);
        } else if (m_mempool->exists(GenTxid::Txid((*tx)->GetHash()))) {
            returned.push_back((*tx)->GetHash());
        }
    }
    // Acceptance links a transaction to its parents; its children may have been here all the time.
    m_mempool->UpdateTransactionsFromBlock(returned);

    m_mempool->RemoveForReorg(m_chain, ReorgRemovalFilter{*this, *m_mempool});
    LimitMempoolSize(*m_mempool, CoinsTip());

    // Where the network had parted, the other side's miners have never heard of them. Peers that know them do
    // not ask for them again.
    EntrySet families;
    for (const uint256& txid : returned) {
        if (const CTxMemPoolEntry* entry = m_mempool->GetEntry(txid)) {
            m_mempool->CollectDescendants(*entry, families);
        }
    }
    for (const CTxMemPoolEntry* member : families) m_mempool->AddUnbroadcastTx(member->GetTxid());
}

void LimitMempoolSize(CTxMemPool& mempool, CCoinsViewCache& coins_cache)
{
    FATAL_CHECK(cs_main.IsHeld() && mempool.cs_mempool.IsHeld());
    const int expired = mempool.ExpireOlderThan(SteadySecondsNow().count() - mempool.m_opts.expiry.count());
    if (expired != 0) {
        LOG_DEBUG(LogCategory::MEMPOOL, "Expired %i transactions from the memory pool\n", expired);
    }
    std::vector<COutPoint> unused;
    mempool.TrimToSize(mempool.m_opts.max_size_bytes, &unused);
    for (const COutPoint& outpoint : unused) coins_cache.EvictIfClean(outpoint);
}
