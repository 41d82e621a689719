/*
 * Keeps the wallet's transactions in mapWallet and follows what blocks, the mempool and the user
 * do to them. AddToWalletInBatch enters a transaction, reached through AddToWallet or, for what
 * the chain reports, through SyncWalletTransaction. Two indexes go with the map: m_tx_order by
 * position and m_tx_spends by spent output; ForgetTransaction takes an entry out of all three.
 * Conflicts and abandonment spread to descendants through UpdateTxStateRecursively. Records are
 * written through a WalletBatch, and notifications are mostly handed to its WhenStored. All this
 * state belongs under m_wallet_mutex, which some methods take and others expect to be held.
 */
#include "interfaces/chain_interface.h"
#include "system/process.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/text.h"
#include "wallet/balances.h"
#include "wallet/record_loading.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace wallet {
namespace {

// The block that holds the coinbase counts as the first, so 100 more have to follow it.
constexpr int COINBASE_CONFIRMATIONS = 101;

// A payment, and what it was before its fee was raised.
std::vector<uint256> FindReplacedVersions(const CWallet& wallet, const CWalletTx& newest)
{
    std::vector<uint256> versions;
    const CWalletTx* version = &newest;
    // Goes from the newest version back to the oldest. It ends at a version that names no
    // predecessor, at one the wallet does not hold, or at an id already collected, so links that
    // form a circle cannot keep it running.
    while (version && std::ranges::find(versions, version->GetHash()) == versions.end()) {
        versions.push_back(version->GetHash());
        const auto replaced = version->mapValue.find("replaces_txid");
        if (replaced == version->mapValue.end()) break;
        version = wallet.GetWalletTx(ParseUint256Hex(replaced->second).value_or(uint256{}));
    }
    return versions;
}

// Makes one word of the text for a POSIX shell. Inside single quotes only the quote itself is
// special, so it closes the word, adds an escaped quote and opens it again: a'b becomes 'a'\''b'.
std::string ShellWord(std::string_view text)
{
    std::string word{"'"};
    for (const char c : text) c == '\'' ? word += "'\\''" : word += c;
    return word + "'";
}

} // namespace

// ---- Adding and changing ----

CWalletTx* CWallet::AddToWallet(TransactionRef tx, const TxState& state, const UpdateWalletTx& update,
                                bool flush_on_close, bool rescanning_old_block)
{
    const UniqueLock lock{m_wallet_mutex};
    WalletBatch batch{Database(), flush_on_close};
    // Nothing has changed in memory yet, so there is nothing to undo.
    if (!batch.TxnBegin()) return nullptr;
    const uint256 txid = tx->GetHash();
    // Asked before the insertion, since afterwards the id is present either way. Only a
    // transaction that this call brought in may be forgotten again.
    const bool known = mapWallet.contains(txid);
    CWalletTx* wtx = AddToWalletInBatch(batch, std::move(tx), state, update, rescanning_old_block);
    if (wtx && batch.TxnCommit()) return wtx;
    // Reached when a record could not be written and also when the commit failed.
    batch.TxnAbort();
    // Otherwise a payment that was reported as failed would be sent with the next ones.
    if (!known) ForgetTransaction(txid);
    // Amounts worked out in the meantime may have counted the transaction.
    ResetCachedAmounts();
    return nullptr;
}

CWalletTx* CWallet::AddToWalletInBatch(WalletBatch& batch, TransactionRef tx, const TxState& state,
                                       const UpdateWalletTx& update, bool rescanning_old_block)
{
    // Nobody has seen the others, and some are given up before anybody does.
    if (!std::holds_alternative<TxInactive>(state)) MarkSpentAddressesUsed(batch, *tx);

    const uint256 txid = tx->GetHash();
    // An entry that exists already is left as it was, so the second branch below has to compare
    // state and witness itself.
    const auto [position, inserted] = mapWallet.try_emplace(txid, tx, state);
    CWalletTx& wtx = position->second;
    bool updated = false;
    if (inserted) {
        if (update) update(wtx, /*inserted=*/true);
        // The order matters. ComputeTimeSmart falls back on time_received. AlignVersions, called
        // by RecordSpends, sorts by order_position and may replace smart_time with that of an
        // older version, so both must be set before. The birth time comes last because it uses the
        // time that results.
        wtx.time_received = static_cast<uint32_t>(GetMockableTimeSeconds());
        wtx.order_position = TakeOrderPosition(batch);
        // The index holds the address of the map entry, so an entry must leave the index before it
        // leaves the map.
        wtx.order_index_position = m_tx_order.emplace(wtx.order_position, &wtx);
        wtx.smart_time = ComputeTimeSmart(wtx, rescanning_old_block);
        RecordSpends(batch, wtx);
        InheritConflicts(batch, wtx);
        NoteBirthTime(wtx.EffectiveTime());
    } else {
        updated = update && update(wtx, /*inserted=*/false);
        if (wtx.m_state != state) {
            wtx.m_state = state;
            updated = true;
        }
        // The id does not cover the witness, so the same transaction can arrive first without and
        // later with one. A copy with a witness replaces one without, but a different witness does
        // not replace the one already held.
        const bool adds_witness = tx->HasWitness() && !wtx.tx->HasWitness();
        updated |= adds_witness;
        if (adds_witness || tx->GetWitnessHash() == wtx.tx->GetWitnessHash()) wtx.SetTransaction(tx);
    }
    if (wtx.IsCoinBase() && std::holds_alternative<TxInactive>(wtx.m_state))
        AbandonWithDescendants(batch, txid);
    ForgetAmounts(wtx);
    WalletLogPrintf("AddToWallet %s  %s%s %s\n", txid.ToString(), inserted ? "new" : "",
                    updated ? "update" : "", TxStateText(wtx.m_state));
    // What was missed may be this transaction.
    const bool is_due = inserted || updated || m_missed_writes > 0;
    // On null the caller decides: AddToWallet undoes the addition, while SyncWalletTransaction
    // keeps the transaction and counts a missed write.
    if (is_due && !batch.WriteTxRecord(wtx)) return nullptr;

    // The entry may be gone when this runs, so it captures the id and looks it up again. The
    // command is put together now and shows the state the transaction has at this point.
    batch.WhenStored([this, txid, change = inserted ? ChangeType::NEW : ChangeType::UPDATED,
                      command = NotifyCommandFor(wtx)] {
        // From here on ReadWholeTransaction can get it from the file.
        if (const auto stored = mapWallet.find(txid); stored != mapWallet.end()) stored->second.whole.reset();
        NotifyTransactionUpdated(txid, change);
        if (!command.empty()) RunCommandInTurn(txid.ToString(), command);
    });
    return &wtx;
}

// A payment from an address that was spent from before shows that both have one owner.
void CWallet::MarkSpentAddressesUsed(WalletBatch& batch, const CTransaction& tx)
{
    if (!IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE)) return;
    bool marked = false;
    for (const CTxIn& input : tx.vin) {
        TxDestination destination;
        const CWalletTx* spent = GetWalletTx(input.prevout.hash);
        // The spent transaction may be unknown to the wallet, and the index comes from the input,
        // so it is checked before vout is read.
        if (!spent || input.prevout.n >= spent->tx->vout.size()) continue;
        if (!DestinationFromScript(spent->tx->vout[input.prevout.n].scriptPubKey, destination)) continue;
        if (IsDestinationUsed(destination) || IsMineDestination(destination) == ISMINE_NO) continue;
        LoadAddressUsedMark(destination);
        // The mark in memory stays when the write fails. The count makes AddToWalletInBatch write
        // records that it would otherwise skip as unchanged.
        if (!batch.WriteAddressUsedRecord(destination, true)) ++m_missed_writes;
        marked = true;
    }
    if (!marked) return;
    // All transactions that pay to these addresses are affected. Of many events the last one looks for them.
    m_used_marks_changed = true;
    if (m_recording_depth == 0) ForgetAmountsOfUsedAddresses();
}

void CWallet::ForgetAmountsOfUsedAddresses()
{
    // Clears the flag while reading it, so many marks cost one reset.
    if (std::exchange(m_used_marks_changed, false)) ResetCachedAmounts();
}

int64_t CWallet::TakeOrderPosition(WalletBatch& batch)
{
    // If the next position is 7, the caller gets 7 and the file is told 8.
    const int64_t position = m_next_order_position++;
    if (!batch.WriteOrderPosNextRecord(m_next_order_position)) ++m_missed_writes;
    return position;
}

// An output that is spent needs no lock. A lock that stays in the file by mistake does no harm.
void CWallet::RecordSpends(WalletBatch& batch, const CWalletTx& wtx)
{
    m_tx_spends.Add(*wtx.tx);
    // A coinbase spends no coins. The check for an empty list also protects the call to front
    // below.
    if (wtx.IsCoinBase() || wtx.tx->vin.empty()) return;
    for (const CTxIn& input : wtx.tx->vin) UnlockOutput(input.prevout, &batch);
    // Versions of one payment spend the same coins.
    AlignVersions(wtx.tx->vin.front().prevout);
}

// What has made its parents or its coins impossible came before it.
void CWallet::InheritConflicts(WalletBatch& batch, const CWalletTx& wtx)
{
    // A transaction that is in a block has won against its rivals and takes over nothing.
    if (wtx.IsCoinBase() || std::holds_alternative<TxConfirmed>(wtx.m_state)) return;
    for (const CTxIn& input : wtx.tx->vin) {
        if (const CWalletTx* parent = GetWalletTx(input.prevout.hash)) {
            for (const uint256& rival : parent->mempool_conflicts) AddMempoolConflict(wtx.GetHash(), rival);
            if (const auto* conflicted = std::get_if<TxBlockConflicted>(&parent->m_state)) {
                MarkConflicted(batch, conflicted->conflicting_block_hash,
                               conflicted->conflicting_block_height, wtx.GetHash());
            }
        }
        // RecordSpends has run, so the new transaction is among these spenders too. It is not
        // confirmed and so never takes itself for a rival. Each spender must be in mapWallet, or
        // at() throws.
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) {
            if (const auto* confirmed = std::get_if<TxConfirmed>(&mapWallet.at(spender).m_state)) {
                MarkConflicted(batch, confirmed->confirmed_block_hash, confirmed->confirmed_block_height,
                               wtx.GetHash());
            }
        }
    }
}

// Of all versions of a payment, the oldest knows what the user said of it. The latest one learns it.
void CWallet::AlignVersions(const COutPoint& outpoint)
{
    const std::vector<uint256> spenders = m_tx_spends.SpendersOf(outpoint);
    if (spenders.size() < 2) return;
    std::vector<CWalletTx*> versions;
    for (const uint256& txid : spenders) versions.push_back(&mapWallet.at(txid));
    std::ranges::sort(versions, {}, [](const CWalletTx* wtx) { return wtx->order_position; });
    CWalletTx& latest = *versions.back();
    // The latest is itself in the list. If the search gets as far as that one, there is no older
    // equivalent and nothing to copy.
    const CWalletTx& first = **std::ranges::find_if(
        versions, [&](const CWalletTx* version) { return version->IsEquivalentTo(latest); });
    if (&first == &latest) return;
    // Its own order_position and time_received stay, so it keeps its place in m_tx_order.
    latest.mapValue = first.mapValue;
    latest.vOrderForm = first.vOrderForm;
    latest.smart_time = first.smart_time;
    latest.from_me = first.from_me;
}

// Picks the time to show for a transaction. Without a block or a chain, or when the block is not
// found, that is the time of receipt. During a rescan of old blocks it is the maximum time
// reported for the block, as the time of receipt would only be that of the rescan.
uint32_t CWallet::ComputeTimeSmart(const CWalletTx& wtx, bool rescanning_old_block) const
{
    const uint256* block = nullptr;
    if (const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state))
        block = &confirmed->confirmed_block_hash;
    if (const auto* conflicted = std::get_if<TxBlockConflicted>(&wtx.m_state)) {
        block = &conflicted->conflicting_block_hash;
    }
    if (!block || !HasChain()) return wtx.time_received;

    int64_t block_time = 0;
    int64_t max_time = 0;
    if (!chain().findBlock(*block, FoundBlock().time(block_time).maxTime(max_time))) {
        WalletLogPrintf("%s: found %s in block %s not in index\n", __func__, wtx.GetHash().ToString(),
                        block->ToString());
        return wtx.time_received;
    }
    if (rescanning_old_block) return static_cast<uint32_t>(max_time);

    // Not before the transaction that came before it, unless that one lies in the future.
    constexpr int64_t CLOCK_TOLERANCE = 300;
    const int64_t received = wtx.time_received;
    int64_t latest_now = received;
    int64_t latest_entry = 0;
    // Newest position first. The transaction is in the index already and must not be compared with
    // itself. The first other entry within the tolerance decides.
    for (auto entry = m_tx_order.rbegin(); entry != m_tx_order.rend(); ++entry) {
        if (entry->second == &wtx) continue;
        const int64_t time = entry->second->EffectiveTime();
        if (time > received + CLOCK_TOLERANCE) continue;
        latest_entry = time;
        latest_now = std::max(latest_now, time);
        break;
    }
    // With receipt at 1000, a block time of 400 and a previous entry at 600, the minimum is 400
    // and the result 600. A previous entry at 1400 is beyond 1000 + 300 and is passed over.
    return static_cast<uint32_t>(std::max(latest_entry, std::min(block_time, latest_now)));
}

std::string CWallet::NotifyCommandFor(const CWalletTx& wtx) const
{
    std::string command = m_settings.notify_command;
    // An empty command stays empty, and AddToWalletInBatch then runs nothing.
    if (command.empty()) return command;
    const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state);
    ReplaceAllMatches(command, "%s", wtx.GetHash().ToString());
    ReplaceAllMatches(command, "%b", confirmed ? confirmed->confirmed_block_hash.ToString() : "unconfirmed");
    ReplaceAllMatches(command, "%h", confirmed ? std::to_string(confirmed->confirmed_block_height) : "-1");
    // Last, and no pattern: a name may hold "%s" or "$1".
    const std::string name = ShellWord(GetName());
    // The search goes on behind the inserted name, so a "%w" within the name is not replaced
    // again, which would never end.
    for (size_t at = 0; (at = command.find("%w", at)) != std::string::npos; at += name.size()) {
        command.replace(at, 2, name);
    }
    return command;
}

bool CWallet::LoadWalletTransaction(const uint256& txid, const UpdateWalletTx& fill)
{
    const UniqueLock lock{m_wallet_mutex};
    // The entry starts without a transaction. The fill function must supply one before it returns
    // true, since the code below reads it.
    const auto [position, inserted] = mapWallet.try_emplace(txid, nullptr, TxInactive{});
    CWalletTx& wtx = position->second;
    bool filled = false;
    try {
        filled = fill(wtx, inserted);
    } catch (...) {
        // An entry without contents must not stay in the map. One that was there before is not
        // removed.
        if (inserted) mapWallet.erase(position);
        throw;
    }
    if (!filled) {
        if (inserted) mapWallet.erase(position);
        return false;
    }
    wtx.whole.reset();
    // An entry that is filled a second time is in both indexes already.
    if (inserted) {
        wtx.order_index_position = m_tx_order.emplace(wtx.order_position, &wtx);
        m_tx_spends.Add(*wtx.tx);
    }
    NoteBirthTime(wtx.EffectiveTime());
    return true;
}

WalletLoadStatus CWallet::AssignMissingOrderPositions()
{
    const UniqueLock lock{m_wallet_mutex};
    std::vector<CWalletTx*> unordered;
    for (auto& [txid, wtx] : mapWallet) {
        if (wtx.order_position == -1) unordered.push_back(&wtx);
    }
    // Oldest first. With 5 as the next position, transactions received at 100 and 200 get 5 and 6,
    // and 7 is written as the next one.
    std::ranges::sort(unordered, {}, [](const CWalletTx* wtx) { return wtx->time_received; });
    const bool stored = RunWithinTxn(Database(), "order of transactions", [&](WalletBatch& batch) {
        for (CWalletTx* wtx : unordered) {
            // The position is the key of the index, so the entry is taken out and put in again
            // under the new one.
            m_tx_order.erase(wtx->order_index_position);
            wtx->order_position = m_next_order_position++;
            wtx->order_index_position = m_tx_order.emplace(wtx->order_position, wtx);
            if (!batch.WriteTxRecord(*wtx)) return false;
        }
        return batch.WriteOrderPosNextRecord(m_next_order_position);
    });
    return stored ? WalletLoadStatus::OK : WalletLoadStatus::FAILED;
}

// ---- What chain and mempool say ----

bool CWallet::Concerns(const CTransaction& tx) const
{
    return mapWallet.contains(tx.GetHash()) || TransactionHasOwnOutput(tx) ||
           std::ranges::any_of(tx.vin, [&](const CTxIn& input) {
               return m_tx_spends.HasSpender(input.prevout) || IsMineOutPoint(input.prevout) != ISMINE_NO;
           });
}

bool CWallet::SyncWalletTransaction(WalletBatch& batch, const TransactionRef& tx, const SyncTxState& state,
                                    bool update, bool rescanning_old_block)
{
    // Comes before the early returns, because a transaction in a block that has nothing else to do
    // with the wallet may still spend the same coins as one of its payments.
    if (const auto* confirmed = std::get_if<TxConfirmed>(&state)) MarkConflictsWith(batch, *tx, *confirmed);
    const bool known = mapWallet.contains(tx->GetHash());
    // False means that nothing was taken in, either because a known transaction was not to be
    // updated or because it neither pays the wallet nor spends from it.
    if (known && !update) return false;
    if (!known && !TransactionHasOwnOutput(*tx) && GetDebit(*this, tx->vin, OWNED_ANYHOW) <= 0) return false;

    for (const CTxOut& output : tx->vout) NoteAddressesAsUsed(batch, output.scriptPubKey);
    if (!AddToWalletInBatch(batch, tx, ToTxState(state), {}, rescanning_old_block)) {
        WalletLogPrintf("DB error adding transaction to wallet, write failed\n");
        // The transaction stays in memory and counts as taken in. The next one added is then
        // written even if it has not changed.
        ++m_missed_writes;
    }
    // What is left of the transactions that supplied these coins is different now.
    MarkSpentInputsDirty(tx->vin);
    return true;
}

void CWallet::MarkConflictsWith(WalletBatch& batch, const CTransaction& tx, const TxConfirmed& state)
{
    if (tx.IsCoinBase()) return;
    // Starts with the transaction's own id, so that it is no rival to itself. A rival that shares
    // three inputs with it is marked once, not three times.
    std::set<uint256> known{tx.GetHash()};
    for (const CTxIn& input : tx.vin) {
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) {
            if (!known.insert(spender).second) continue;
            WalletLogPrintf(
                "Transaction %s (in block %s) conflicts with wallet transaction %s (both spend %s:%i)\n",
                tx.GetHash().ToString(), state.confirmed_block_hash.ToString(), spender.ToString(),
                input.prevout.hash.ToString(), input.prevout.n);
            MarkConflicted(batch, state.confirmed_block_hash, state.confirmed_block_height, spender);
        }
    }
}

// An address that the chain shows to be used counts as handed out, by another copy of this wallet perhaps.
void CWallet::NoteAddressesAsUsed(WalletBatch& batch, const CScript& script)
{
    for (ScriptPubKeyMan* manager : KeyManagersForScript(script)) {
        for (const WalletDestination& used : manager->MarkUnusedAddresses(batch, script)) {
            const std::optional<bool> internal =
                used.internal ? used.internal : IsInternalScriptPubKeyMan(*manager);
            // When neither the destination nor its manager can tell, the address is taken for an
            // internal one and gets no entry in the address book. An existing entry is left alone.
            if (internal.value_or(true) || LookupAddressBookEntry(used.destination)) continue;
            StoreAddressBookEntryInBatch(batch, used.destination, "", AddressPurpose::RECEIVE);
        }
    }
}

// Applies the change to a transaction and, where it was accepted, to the transactions that spend
// its outputs. A refusal ends that branch, so descendants below it are reached only by another
// way. The first id must be in the wallet.
bool CWallet::UpdateTxStateRecursively(WalletBatch* batch, const uint256& txid,
                                       const TryUpdateState& try_update)
{
    bool stored = true;
    std::set<uint256> to_do{txid};
    std::set<uint256> done;
    while (!to_do.empty()) {
        const uint256 now = *to_do.begin();
        to_do.erase(to_do.begin());
        done.insert(now);
        CWalletTx& wtx = mapWallet.at(now);
        if (!try_update(wtx)) continue;
        ForgetAmounts(wtx);
        MarkSpentInputsDirty(wtx.tx->vin);
        for (uint32_t index = 0; index < wtx.tx->vout.size(); ++index) {
            for (const uint256& spender : m_tx_spends.SpendersOf({now, index})) {
                // A transaction can spend outputs of several others in the chain of payments; done
                // keeps it from being visited twice.
                if (!done.contains(spender)) to_do.insert(spender);
            }
        }
        // A failed write does not stop the walk, so that memory is brought up to date for all
        // descendants. The whole walk counts as one missed write.
        if (batch) stored &= batch->WriteTxRecord(wtx);
        const auto announce = [this, now] { NotifyTransactionUpdated(now, ChangeType::UPDATED); };
        // Without a batch no record is written. The notification then joins the open event if
        // there is one and otherwise goes out at once.
        if (WalletBatch* const open = batch ? batch : m_event_batch.get()) {
            open->WhenStored(announce);
        } else {
            announce();
        }
    }
    if (!stored) ++m_missed_writes;
    return stored;
}

void CWallet::MarkConflicted(WalletBatch& batch, const uint256& block_hash, int block_height,
                             const uint256& txid)
{
    if (!HasLastBlock() || block_height < 0) return;
    // With the tip at 105 and the conflict in block 100 this is -6. A block above the tip gives 0
    // or more, and nothing is marked.
    const int conflict_depth = -(GetLastBlockHeight() - block_height + 1);
    if (conflict_depth >= 0) return;
    UpdateTxStateRecursively(&batch, txid, [&](CWalletTx& wtx) {
        // The deeper conflict stays. At -6, a transaction already conflicted at -8 is left alone,
        // while one at -3 or an unconfirmed one at 0 goes on.
        if (conflict_depth >= TxDepthInMainChain(wtx)) return false;
        // Coins of a chain's first blocks may have been made twice, and then both spends count.
        const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state);
        // Only a confirmation in a block of the current chain counts. One in a block that has
        // dropped out of it gives way to the conflict.
        if (confirmed && chain().findAncestorWithHash(GetLastBlockHash(), confirmed->confirmed_block_hash)) {
            return false;
        }
        wtx.m_state = TxBlockConflicted{block_hash, block_height, wtx.WasAbandoned()};
        return true;
    });
}

// Coins of a block that is no longer in the chain will never exist again, unless the block comes back.
void CWallet::AbandonWithDescendants(WalletBatch& batch, const uint256& txid)
{
    UpdateTxStateRecursively(&batch, txid, [](CWalletTx& wtx) {
        if (wtx.IsAbandoned()) return false;
        wtx.m_state = TxInactive{.abandoned = true};
        return true;
    });
}

// A block may have come or gone since the states were stored.
void CWallet::CompareStatesWithChain(const CBlockLocator& last_seen)
{
    // While a node builds its chain anew, it has not come to the block yet.
    const auto was_replaced = [&](const uint256& block) {
        int height = 0;
        bool active = false;
        // All three must hold: the block is known, it is not in the active chain, and the tip has
        // reached its height. A block at 120 does not count as replaced while the tip is at 80.
        return chain().findBlock(block, FoundBlock().height(height).onActiveChain(active)) && !active &&
               height <= chain().getTipHeight().value_or(-1);
    };
    RecordEvent([&](WalletBatch& batch) {
        bool any_replaced = false;
        for (auto& [txid, wtx] : mapWallet) {
            // Taken before UpdateState, which may change the state and with it the block it names.
            const uint256 stored_block = TxStateSerializedBlockHash(wtx.m_state);
            wtx.UpdateState(chain());
            if (!wtx.IsCoinBase() || !std::holds_alternative<TxInactive>(wtx.m_state)) continue;
            if (!was_replaced(stored_block)) continue;
            AbandonWithDescendants(batch, txid);
            any_replaced = true;
        }
        if (!any_replaced) return;
        // If the block comes back while the wallet is closed, the next start must read it again.
        StoreBestBlock(chain().getBlockHash(chain().findLocatorForkHeight(last_seen).value_or(0)));
    });
}

void CWallet::RefreshMempoolState(CWalletTx& wtx)
{
    // Blocks say more than the mempool, which may be ahead of them.
    if (wtx.IsSettledByBlock()) return;
    // There are three outcomes. A transaction found in the mempool is marked so, one that was
    // marked but is gone becomes inactive, and any other keeps its state, an abandoned one for
    // instance.
    if (chain().isTxInMempool(wtx.GetHash())) {
        wtx.m_state = TxInMempool{};
    } else if (wtx.InMempool()) {
        wtx.m_state = TxInactive{};
    }
    ForgetAmounts(wtx);
}

void CWallet::MarkSpentInputsDirty(const std::vector<CTxIn>& inputs)
{
    for (const CTxIn& input : inputs) {
        // Inputs that come from transactions outside the wallet have no amounts here to forget.
        const auto spent = mapWallet.find(input.prevout.hash);
        if (spent != mapWallet.end()) ForgetAmounts(spent->second);
    }
}

void CWallet::ForgetAmounts(CWalletTx& wtx)
{
    wtx.MarkDirty();
    // The balances are sums over many transactions, so a change to one makes them all stale.
    m_known_balances.clear();
}

void CWallet::ResetCachedAmounts()
{
    // AddToWallet and AbandonTransaction call this with the lock already held, so the mutex must
    // allow the same thread to lock it again.
    const UniqueLock lock{m_wallet_mutex};
    for (auto& [txid, wtx] : mapWallet) wtx.MarkDirty();
    m_known_balances.clear();
}

// ---- What the user does ----

bool CWallet::IsWaiting(const CWalletTx& wtx) const
{
    // The mempool may be ahead of its events.
    return !wtx.IsSettledByBlock() && !(HasChain() && chain().isTxInMempool(wtx.GetHash()));
}

bool CWallet::CanAbandonTransaction(const uint256& txid) const
{
    const UniqueLock lock{m_wallet_mutex};
    const CWalletTx* wtx = GetWalletTx(txid);
    return wtx && !wtx->IsAbandoned() && IsWaiting(*wtx);
}

bool CWallet::AbandonTransaction(const uint256& txid)
{
    const UniqueLock lock{m_wallet_mutex};
    const CWalletTx* abandoned = GetWalletTx(txid);
    // Unlike CanAbandonTransaction, this does not refuse one that is already abandoned. Its
    // earlier versions are still gone through, and the call succeeds.
    if (!abandoned || !IsWaiting(*abandoned)) return false;
    std::vector<std::pair<CWalletTx*, TxState>> states_before;
    const auto give_up = [&](CWalletTx& wtx) {
        if (wtx.IsAbandoned() || !IsWaiting(wtx)) return false;
        // The exchange gives back the old state while it sets the new one. An abandoned
        // transaction is refused above, so each is noted once. The pointers hold because no entry
        // is erased while the lock is held.
        states_before.emplace_back(&wtx, std::exchange(wtx.m_state, TxInactive{.abandoned = true}));
        return true;
    };
    // An earlier version would hold the coins, and be sent in place of this one.
    const std::vector<uint256> versions = FindReplacedVersions(*this, *abandoned);
    const bool stored = RunWithinTxn(Database(), "abandon transaction", [&](WalletBatch& batch) {
        // Stops at the first version whose records could not be written, and the false result then
        // fails the whole transaction.
        return std::ranges::all_of(versions, [&](const uint256& version) {
            return UpdateTxStateRecursively(&batch, version, give_up);
        });
    });
    if (stored) return true;
    // After the next start they would be sent again, and their coins may be spent by then.
    for (const auto& [wtx, state] : states_before) wtx->m_state = state;
    // The amounts may have been worked out with the states that were just taken back.
    ResetCachedAmounts();
    return false;
}

bool CWallet::MarkReplaced(const uint256& original, const uint256& replacement)
{
    const UniqueLock lock{m_wallet_mutex};
    const auto found = mapWallet.find(original);
    if (found == mapWallet.end()) return false;
    CWalletTx& wtx = found->second;
    // Does not overwrite. A payment that already names a replacement keeps it, and the call
    // returns false.
    if (!wtx.mapValue.emplace("replaced_by_txid", replacement.ToString()).second) return false;
    if (HasChain()) RefreshMempoolState(wtx);
    const bool stored = WalletBatch{Database()}.WriteTxRecord(wtx);
    if (!stored) WalletLogPrintf("%s: Updating batch tx %s failed\n", __func__, original.ToString());
    // Sent even when the write failed, because the entry in memory has changed in any case.
    NotifyTransactionUpdated(original, ChangeType::UPDATED);
    return stored;
}

util::Outcome<void> CWallet::RemoveTxs(const std::vector<uint256>& txids)
{
    const UniqueLock lock{m_wallet_mutex};
    util::Outcome<void> removed;
    const bool stored = RunWithinTxn(Database(), "remove transactions", [&](WalletBatch& batch) {
        removed = RemoveTxs(batch, txids);
        return removed.has_value();
    });
    // An error from the inner call goes back as it is. If that call succeeded and still nothing
    // was stored, the fault lies with starting or committing.
    if (removed && !stored) {
        return UntranslatedString("Error starting/committing db txn for wallet transactions removal process");
    }
    return removed;
}

util::Outcome<void> CWallet::RemoveTxs(WalletBatch& batch, const std::vector<uint256>& txids)
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    if (!batch.HasActiveTxn()) {
        return UntranslatedString("The transactions removal process can only be executed within a db txn");
    }
    for (const uint256& txid : txids) {
        if (!mapWallet.contains(txid)) {
            return UntranslatedString(
                tinyformat::formatString("Transaction %s does not belong to this wallet", txid.ToString()));
        }
        // An error midway leaves the earlier erasures in the open transaction, so the caller has
        // to give that up, as the overload above does by returning false.
        if (!batch.EraseTxRecord(txid)) {
            return UntranslatedString(
                tinyformat::formatString("Failure removing transaction: %s", txid.ToString()));
        }
    }
    // Memory is left alone until the callback runs. It holds its own copy of the ids, since the
    // caller's list may be gone by then. An id listed twice is simply not found the second time.
    batch.WhenStored([this, txids] {
        for (const uint256& txid : txids) ForgetTransaction(txid);
        ResetCachedAmounts();
    });
    return {};
}

void CWallet::ForgetTransaction(const uint256& txid)
{
    const auto found = mapWallet.find(txid);
    if (found == mapWallet.end()) return;
    // The indexes need the position and the inputs from the entry, so the entry itself goes last.
    // The id is used once more after that and must not refer into the entry.
    m_tx_order.erase(found->second.order_index_position);
    m_tx_spends.Remove(*found->second.tx);
    mapWallet.erase(found);
    NotifyTransactionUpdated(txid, ChangeType::DELETED);
}

// ---- Questions ----

const CWalletTx* CWallet::GetWalletTx(const uint256& txid) const
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    const auto found = mapWallet.find(txid);
    // The pointer is good only until the entry is erased, so it should not be kept beyond the
    // lock.
    return found == mapWallet.end() ? nullptr : &found->second;
}

TransactionRef CWallet::ReadWholeTransaction(const CWalletTx& wtx) const
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    if (wtx.whole) return wtx.whole;
    try {
        WalletBatch batch{Database(), /*flush_on_close=*/false};
        // An empty result and a runtime_error end the same way, in the log line and a null that
        // callers must expect.
        if (TransactionRef whole = batch.ReadTransaction(wtx.GetHash())) return whole;
    } catch (const std::runtime_error&) {
    }
    WalletLogPrintf("Transaction %s could not be read from the file\n", wtx.GetHash().ToString());
    return nullptr;
}

// Positive for a confirmed transaction, negative for one that a block conflicts with, otherwise 0.
// With the tip at 105, a confirmation in block 105 gives 1 and one in block 100 gives 6, while a
// conflict in block 100 gives -6. Before the wallet has a last block the answer is 0 for all.
int CWallet::TxDepthInMainChain(const CWalletTx& wtx) const
{
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    if (!HasLastBlock()) return 0;
    if (const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state)) {
        FATAL_CHECK(confirmed->confirmed_block_height >= 0);
        return GetLastBlockHeight() - confirmed->confirmed_block_height + 1;
    }
    if (const auto* conflicted = std::get_if<TxBlockConflicted>(&wtx.m_state)) {
        FATAL_CHECK(conflicted->conflicting_block_height >= 0);
        return -(GetLastBlockHeight() - conflicted->conflicting_block_height + 1);
    }
    return 0;
}

// A coinbase of depth 1 needs 100 more blocks and one of depth 101 needs none. At depth 0 the
// answer is 101, and for other transactions it is 0 at any depth.
int CWallet::BlocksToMaturity(const CWalletTx& wtx) const
{
    // Most transactions are so deep that they need not be looked at.
    const int missing = COINBASE_CONFIRMATIONS - TxDepthInMainChain(wtx);
    return missing > 0 && wtx.IsCoinBase() ? missing : 0;
}

bool CWallet::IsImmatureCoinbaseTx(const CWalletTx& wtx) const { return BlocksToMaturity(wtx) > 0; }

bool CWallet::IsOutputSpent(const COutPoint& outpoint) const
{
    // One spender that counts is enough. A confirmed one does in any case. An unconfirmed one does
    // unless it is abandoned, conflicted by a block or has a rival in the mempool, so giving up a
    // payment frees its coins.
    return m_tx_spends.AnySpenderOf(outpoint, [&](const uint256& txid) {
        const CWalletTx& spender = mapWallet.at(txid);
        if (std::holds_alternative<TxConfirmed>(spender.m_state)) return true;
        return !spender.IsAbandoned() && !std::holds_alternative<TxBlockConflicted>(spender.m_state) &&
               spender.mempool_conflicts.empty();
    });
}

bool CWallet::HasSpentOutput(const CWalletTx& wtx) const
{
    for (uint32_t index = 0; index < wtx.tx->vout.size(); ++index) {
        if (IsOutputSpent({wtx.GetHash(), index})) return true;
    }
    return false;
}

// Collects the wallet's own transactions that share an input with this one. The set drops those
// found through several inputs, and the transaction itself, a spender of each, is taken out at the
// end.
std::set<uint256> CWallet::ListTxConflicts(const CWalletTx& wtx) const
{
    std::set<uint256> conflicts;
    for (const CTxIn& input : wtx.tx->vin) {
        for (const uint256& spender : m_tx_spends.SpendersOf(input.prevout)) conflicts.insert(spender);
    }
    conflicts.erase(wtx.GetHash());
    return conflicts;
}

} // namespace wallet
