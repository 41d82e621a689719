#include "interfaces/chain_interface.h"
#include "kernel/block_info.h"
#include "util/checks.h"
#include "util/clock.h"
#include "wallet/due_search.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <exception>
#include <set>
#include <utility>

namespace wallet {
namespace {

// Clocks of miners and of the one who made the key may differ by this much.
constexpr int64_t BIRTH_TIME_TOLERANCE = 4 * 60 * 60;
// A wallet whose file takes no more data must not fill the disk with blocks: after two days they may go.
constexpr int MAX_BLOCKS_KEPT = 2'880;
// Strangers can replace a payment thousands of times for the fee of one, and a full mempool throws out what
// they need not pay at all. Each answer that lists what waits tells of every output, and with it names all
// versions: more than these could fill the memory.
constexpr size_t MAX_VERSIONS_KEPT = 10;
constexpr size_t MAX_LOST_OUTPUTS_KEPT = 1'000;
// The same goes for a single payment that its maker takes back before a block holds it. With more outputs for
// the wallet it counts only from its block on.
constexpr int MAX_UNCONFIRMED_OUTPUTS = 10'000;

class MempoolReader final : public interfaces::Chain::Notifications
{
public:
    void transactionAddedToMempool(const TransactionRef& tx) override { transactions.push_back(tx); }

    std::vector<TransactionRef> transactions;
};

// All that events may have changed. False while the disk does not take it.
bool WriteWhatIsKnown(const CWallet& wallet, int64_t next_order_position)
{
    return RunWithinTxn(wallet.Database(), "events that were missed", [&](WalletBatch& batch) {
        return std::ranges::all_of(wallet.Transactions(),
                                   [&](const auto& entry) { return batch.WriteTxRecord(entry.second); }) &&
               std::ranges::all_of(wallet.GetAddressBook(),
                                   [&](const auto& entry) {
                                       return !entry.second.used ||
                                              batch.WriteAddressUsedRecord(entry.first, true);
                                   }) &&
               batch.WriteOrderPosNextRecord(next_order_position);
    });
}

// As the next start would: an event may have been given up halfway. False when one is missing.
bool ReadBlocksSinceStoredOne(CWallet& wallet)
{
    int height = wallet.chain().findLocatorForkHeight(ReadSeenBlocks(wallet.Database())).value_or(-1) + 1;
    for (; height <= wallet.GetLastBlockHeight(); ++height) {
        uint256 hash;
        CBlock block;
        if (!wallet.chain().findAncestorByHeight(wallet.GetLastBlockHash(), height,
                                                 FoundBlock().hash(hash).blockData(block)) ||
            block.vtx.empty()) {
            return false;
        }
        wallet.SyncBlock(block, hash, height);
    }
    return true;
}

bool HasTooManyOutputs(const CWallet& wallet, const CTransaction& tx)
{
    return tx.vout.size() > MAX_UNCONFIRMED_OUTPUTS &&
           std::ranges::count_if(tx.vout, [&](const CTxOut& output) {
               return wallet.IsMineOutput(output) != ISMINE_NO;
           }) > MAX_UNCONFIRMED_OUTPUTS;
}

// Whether much of what others have paid lately has come to nothing.
bool HoldsManyLostPayments(const CWallet& wallet)
{
    constexpr int MAX_LOOKED_AT = 1'000;
    size_t outputs = 0;
    int looked_at = 0;
    const TxOrderIndex& transactions = wallet.OrderedTransactions();
    for (auto entry = transactions.rbegin(); entry != transactions.rend(); ++entry) {
        if (++looked_at > MAX_LOOKED_AT || outputs > MAX_LOST_OUTPUTS_KEPT) break;
        const CWalletTx& wtx = *entry->second;
        const bool is_lost = !std::holds_alternative<TxConfirmed>(wtx.m_state) && !wtx.InMempool();
        if (is_lost && !wtx.from_me) outputs += wtx.tx->vout.size();
    }
    return outputs > MAX_LOST_OUTPUTS_KEPT;
}

} // namespace

// ---- Writing ----

void CWallet::RecordEvent(const std::function<void(WalletBatch& batch)>& record)
{
    RecordTogether([&] {
        try {
            record(EventBatch());
        } catch (const std::exception& error) {
            NoteMissedWrite(error.what());
        }
    });
}

void CWallet::RecordTogether(const std::function<void()>& function)
{
    const UniqueLock lock{m_wallet_mutex};
    ++m_recording_depth;
    try {
        function();
    } catch (...) {
        FinishRecording();
        throw;
    }
    FinishRecording();
}

WalletBatch& CWallet::EventBatch()
{
    if (!m_event_batch) {
        m_event_batch = std::make_unique<WalletBatch>(Database(), /*flush_on_close=*/false);
        if (!m_event_batch->TxnBegin()) NoteMissedWrite("no transaction of the database");
    }
    return *m_event_batch;
}

void CWallet::FinishRecording()
{
    if (--m_recording_depth > 0) return;
    ForgetAmountsOfUsedAddresses();
    // Listeners hear of the events now, and may cause others.
    const std::unique_ptr<WalletBatch> batch = std::move(m_event_batch);
    if (!batch || !batch->HasActiveTxn()) return;
    try {
        if (!batch->TxnCommit()) NoteMissedWrite("the transaction of the database failed");
    } catch (const std::exception& error) {
        NoteMissedWrite(error.what());
    }
}

void CWallet::NoteMissedWrite(std::string_view reason)
{
    WalletLogPrintf("An event of the chain could not be written: %s\n", reason);
    ++m_missed_writes;
}

// ---- Mempool ----

void CWallet::transactionAddedToMempool(const TransactionRef& tx)
{
    const UniqueLock lock{m_wallet_mutex};
    if (!Concerns(*tx)) return;
    const bool is_there = chain().isTxInMempool(tx->GetHash());
    // Strangers can replace a payment ten thousand times for the fee of one, and each would be looked at
    // again with all later ones. What is gone before the wallet comes to it was never paid.
    const bool is_strangers =
        !mapWallet.contains(tx->GetHash()) && GetDebit(*this, tx->vin, OWNED_ANYHOW) == 0;
    if (is_strangers && (!is_there || HasTooManyOutputs(*this, *tx))) return;
    SyncUnconfirmed(tx);
    if (is_there) NoteMempoolConflicts(*tx);
}

void CWallet::transactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason)
{
    const UniqueLock lock{m_wallet_mutex};
    if (!Concerns(*tx)) return;
    if (const auto found = mapWallet.find(tx->GetHash()); found != mapWallet.end()) {
        RefreshMempoolState(found->second);
    }
    // The user's command shall hear of a payment that a block has made impossible.
    if (reason == MemPoolRemovalReason::CONFLICT) SyncUnconfirmed(tx);
    ForgetMempoolConflicts(*tx);

    using enum MemPoolRemovalReason;
    if (reason != REPLACED && reason != CONFLICT && reason != SIZELIMIT && reason != EXPIRY) return;
    const bool has_many_versions = std::ranges::any_of(tx->vin, [&](const CTxIn& input) {
        return m_tx_spends.SpendersOf(input.prevout).size() > MAX_VERSIONS_KEPT;
    });
    if (!has_many_versions && !HoldsManyLostPayments(*this)) return;
    // With what the stranger has spent of it. A payment that the wallet has a part in stays.
    std::vector<uint256> family{tx->GetHash()};
    for (size_t i = 0; i < family.size(); ++i) {
        const CWalletTx* wtx = GetWalletTx(family[i]);
        if (!wtx || std::holds_alternative<TxConfirmed>(wtx->m_state)) return;
        if (wtx->from_me || GetDebit(*this, wtx->tx->vin, OWNED_ANYHOW) > 0) return;
        for (uint32_t index = 0; index < wtx->tx->vout.size(); ++index) {
            for (const uint256& spender : m_tx_spends.SpendersOf({wtx->GetHash(), index})) {
                if (std::ranges::find(family, spender) == family.end()) family.push_back(spender);
            }
        }
    }
    RecordEvent([&](WalletBatch& batch) {
        for (const uint256& txid : family) {
            if (!batch.EraseTxRecord(txid)) ++m_missed_writes;
            ForgetTransaction(txid);
        }
    });
}

// The mempool may have changed since the event, and a scan may have seen later blocks.
void CWallet::SyncUnconfirmed(const TransactionRef& tx)
{
    const CWalletTx* known = GetWalletTx(tx->GetHash());
    if (known && known->IsSettledByBlock()) return;
    SyncTxState state = TxInactive{.abandoned = known && known->IsAbandoned()};
    if (chain().isTxInMempool(tx->GetHash())) state = TxInMempool{};
    RecordEvent([&](WalletBatch& batch) { SyncWalletTransaction(batch, tx, state); });
}

void CWallet::NoteMempoolConflicts(const CTransaction& tx)
{
    // It has replaced its own rivals. Until events tell of their end, its coins must not seem free.
    const CWalletTx* known = GetWalletTx(tx.GetHash());
    if (known && !known->mempool_conflicts.empty()) {
        const std::set<uint256> replaced = known->mempool_conflicts;
        UpdateTxStateRecursively(nullptr, tx.GetHash(), [&](CWalletTx& wtx) {
            const size_t forgotten = std::erase_if(
                wtx.mempool_conflicts, [&](const uint256& rival) { return replaced.contains(rival); });
            return forgotten > 0;
        });
    }
    for (const CTxIn& input : tx.vin) {
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) {
            if (spender != tx.GetHash()) AddMempoolConflict(spender, tx.GetHash());
        }
    }
}

void CWallet::AddMempoolConflict(const uint256& txid, const uint256& rival)
{
    UpdateTxStateRecursively(nullptr, txid, [&](CWalletTx& wtx) {
        // Its coin was made a second time.
        if (std::holds_alternative<TxConfirmed>(wtx.m_state)) return false;
        if (!wtx.mempool_conflicts.insert(rival).second) return false;
        // The rival has taken its place, of which an event will tell.
        if (wtx.InMempool()) wtx.m_state = TxInactive{};
        return true;
    });
}

// Of a payment that came after them.
void CWallet::NoteRivalsInMempool(const CTransaction& tx)
{
    std::set<COutPoint> spent;
    for (const CTxIn& input : tx.vin) spent.insert(input.prevout);
    MempoolReader mempool;
    chain().replayMempoolTransactions(mempool);
    for (const TransactionRef& other : mempool.transactions) {
        const bool is_rival = std::ranges::any_of(
            other->vin, [&](const CTxIn& input) { return spent.contains(input.prevout); });
        if (is_rival) NoteMempoolConflicts(*other);
    }
}

void CWallet::ForgetMempoolConflicts(const CTransaction& tx)
{
    for (const CTxIn& input : tx.vin) {
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) {
            if (!mapWallet.at(spender).mempool_conflicts.contains(tx.GetHash())) continue;
            UpdateTxStateRecursively(nullptr, spender, [&](CWalletTx& wtx) {
                return wtx.mempool_conflicts.erase(tx.GetHash()) > 0;
            });
        }
    }
}

void CWallet::SyncWithMempool()
{
    // The wallet writes to the disk, which must not wait under the node's locks.
    MempoolReader mempool;
    chain().replayMempoolTransactions(mempool);
    RecordTogether([&] {
        for (const TransactionRef& tx : mempool.transactions) {
            // Of what has left meanwhile, the wallet has heard by events.
            if (chain().isTxInMempool(tx->GetHash())) transactionAddedToMempool(tx);
        }
    });
}

// ---- Blocks ----

void CWallet::blockAttached(ChainstateRole role, const interfaces::BlockInfo& block)
{
    if (role == ChainstateRole::BACKGROUND) return;
    FATAL_CHECK(block.data);
    const UniqueLock lock{m_wallet_mutex};
    if (HasLastBlock() && block.height > GetLastBlockHeight() + 1) {
        WalletLogPrintf(
            "Blocks before block %d are missing. The wallet reads them when it is opened again.\n",
            block.height);
        m_attaching_chain = true;
    }
    SetLastBlockProcessed(block.height, block.hash);
    if (block.max_time >= BirthTime() - BIRTH_TIME_TOLERANCE) {
        SyncBlock(*block.data, block.hash, block.height);
    }
    // What a disk did not take is written as soon as it does.
    if (m_missed_writes > 0) stateFlushed(role, {});
}

void CWallet::SyncBlock(const CBlock& block, const uint256& hash, int height, bool update,
                        bool rescanning_old_block)
{
    // Most blocks hold nothing for this wallet, and need no database.
    const auto first = std::ranges::find_if(block.vtx, [&](const auto& tx) { return Concerns(*tx); });
    if (first == block.vtx.end()) return;
    RecordEvent([&](WalletBatch& batch) {
        for (auto tx = first; tx != block.vtx.end(); ++tx) {
            const auto position = static_cast<int32_t>(tx - block.vtx.begin());
            SyncWalletTransaction(batch, *tx, TxConfirmed{hash, height, position}, update,
                                  rescanning_old_block);
            ForgetMempoolConflicts(**tx);
        }
    });
}

void CWallet::blockDisconnected(const interfaces::BlockInfo& block)
{
    FATAL_CHECK(block.data && block.prev_hash);
    const UniqueLock lock{m_wallet_mutex};
    SetLastBlockProcessed(block.height - 1, *block.prev_hash);
    if (std::ranges::none_of(block.data->vtx, [&](const auto& tx) { return Concerns(*tx); })) return;
    RecordEvent([&](WalletBatch& batch) {
        for (const TransactionRef& tx : block.data->vtx) {
            SyncWalletTransaction(batch, tx, TxInactive{});
            // Of a long chain of payments, all mempools take back only the first ones.
            const auto undone = mapWallet.find(tx->GetHash());
            if (undone != mapWallet.end()) undone->second.awaits_relay = true;
            ReviveConflicts(batch, *tx, block.height);
        }
        // If the block comes back while the wallet is closed, the next start must read it again. A wallet
        // from another node may have stored a block that this one does not know.
        const CBlockLocator stored = ReadSeenBlocks(batch);
        if (!stored.IsNull() && chain().findBlock(stored.vHave.front()) &&
            chain().findAncestorWithHash(stored.vHave.front(), block.hash)) {
            StoreBestBlock(*block.prev_hash);
        }
    });
}

// Payments that the block had made impossible may still go through.
void CWallet::ReviveConflicts(WalletBatch& batch, const CTransaction& tx, int disconnected_height)
{
    for (const CTxIn& input : tx.vin) {
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) {
            UpdateTxStateRecursively(&batch, spender, [&](CWalletTx& wtx) {
                const auto* conflicted = std::get_if<TxBlockConflicted>(&wtx.m_state);
                if (!conflicted || conflicted->conflicting_block_height < disconnected_height) {
                    return false;
                }
                wtx.m_state = TxInactive{.abandoned = conflicted->abandoned};
                return true;
            });
        }
    }
}

void CWallet::tipUpdated() { m_best_block_time = GetMockableTimeSeconds(); }

// Stores the last block that was handled, not that of the locator: the coins may be ahead of the events.
void CWallet::stateFlushed(ChainstateRole role, const CBlockLocator& /*locator*/)
{
    if (role == ChainstateRole::BACKGROUND) return;
    const UniqueLock lock{m_wallet_mutex};
    // While blocks below it are yet to be read, the stored one stays.
    if (m_attaching_chain || !HasLastBlock()) return;
    try {
        if (MakeUpForMissedWrites()) StoreBestBlock(GetLastBlockHash());
        KeepBlocksToRead();
    } catch (const std::exception& error) {
        WalletLogPrintf("The best block could not be written: %s\n", error.what());
    }
}

bool CWallet::MakeUpForMissedWrites()
{
    const uint32_t missed = m_missed_writes;
    if (missed == 0) return true;
    if (!WriteWhatIsKnown(*this, m_next_order_position) || !ReadBlocksSinceStoredOne(*this) ||
        m_missed_writes != missed) {
        return false;
    }
    m_missed_writes = 0;
    for (auto& [txid, wtx] : mapWallet) wtx.whole.reset();
    WalletLogPrintf("The events that could not be written are stored now\n");
    return true;
}

// While the disk fails, the next start reads the blocks since the stored one.
void CWallet::KeepBlocksToRead()
{
    std::unique_ptr<interfaces::Handler> kept;
    if (m_missed_writes > 0) {
        const int position = chain().findLocatorForkHeight(ReadSeenBlocks(Database())).value_or(0);
        if (GetLastBlockHeight() - position <= MAX_BLOCKS_KEPT) kept = chain().keepBlocksFrom(position);
    }
    m_kept_blocks = std::move(kept);
}

// ---- Where the wallet stands ----

void CWallet::SetLastBlockProcessed(int height, const uint256& hash)
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    const bool is_next = height == m_last_block_processed_height + 1;
    m_last_block_processed_height = height;
    m_last_block_processed = hash;
    std::erase_if(m_known_balances,
                  [&](const auto& known) { return !is_next || known.second.depends_on_height; });
}

int CWallet::GetLastBlockHeight() const
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    NONFATAL_CHECK(HasLastBlock());
    return m_last_block_processed_height;
}

uint256 CWallet::GetLastBlockHash() const
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    NONFATAL_CHECK(HasLastBlock());
    return m_last_block_processed;
}

void CWallet::WaitUntilChainSynced() const
{
    FATAL_CHECK(m_wallet_mutex.IsNotHeld());
    uint256 last_block;
    {
        const UniqueLock lock{m_wallet_mutex};
        last_block = m_last_block_processed;
    }
    chain().syncNotificationsIfTipChanged(last_block);
}

void CWallet::CompleteStartup()
{
    RestoreNextResend();
    SyncWithMempool();
}

} // namespace wallet
