/*
 * Keeps address labels, used marks, receive requests and locked coins in memory, in step with
 * their records in the wallet database. Changes go through a WalletBatch. Where its transaction
 * may still fail, memory is either changed only once the records are stored or put back by a
 * callback on abort. The Load methods touch memory alone. The wallet mutex of m_keys guards all
 * this: some methods take it, others check that it is held.
 */
#include "wallet/address_book_store.h"

#include "address/address_text.h"
#include "util/build_info.h"
#include "util/checks.h"
#include "wallet/key_manager_registry.h"

#include <algorithm>

namespace wallet {

// ---- Entries ----

bool AddressBookStore::StoreAddressBookEntry(const TxDestination& destination, const std::string& label,
                                             const std::optional<AddressPurpose>& purpose)
{
    const UniqueLock lock{m_keys.m_wallet_mutex};
    // Purpose and name are written in one transaction, so that neither is stored without the
    // other.
    return RunWithinTxn(m_keys.Database(), "address book entry", [&](WalletBatch& batch) {
        return StoreAddressBookEntryInBatch(batch, destination, label, purpose);
    });
}

bool AddressBookStore::StoreAddressBookEntryInBatch(WalletBatch& batch, const TxDestination& destination,
                                                    const std::string& label,
                                                    const std::optional<AddressPurpose>& purpose)
{
    // StoreAddressBookEntry holds this mutex already when it calls, so the mutex must let the same
    // thread lock it again.
    const UniqueLock lock{m_keys.m_wallet_mutex};
    AddressBookEntry& entry = m_address_book[destination];
    // Asked before the label is set, because the label is what ends an entry's time as change. An
    // address that the line above has just created, or that was known only as change, is thus
    // announced as NEW.
    const ChangeType change = entry.IsChange() ? ChangeType::NEW : ChangeType::UPDATED;
    // Its key may be lost with the transaction: nobody may be shown the address then.
    if (batch.HasActiveTxn()) {
        // The old label and purpose are copied now, before they are overwritten below. For a new
        // address both are empty, so after an abort it counts as change again, though its entry
        // stays. The callback looks the entry up anew, as it runs later and must not rely on a
        // reference from this call.
        batch.AddTxnCallbacks({.commit_action = [] {},
                               .abort_action =
                                   [this, destination, old_label = entry.label, old_purpose = entry.purpose] {
                                       AddressBookEntry& lost = m_address_book[destination];
                                       lost.label = old_label;
                                       lost.purpose = old_purpose;
                                   }});
    }
    entry.label = label;
    // Without a given purpose, the earlier one stays, in memory as on disk.
    if (purpose) entry.purpose = purpose;
    const bool is_mine = m_keys.IsMineDestination(destination) != ISMINE_NO;

    const std::string address = DestinationToAddress(destination);
    if (purpose && !batch.WritePurposeRecord(address, AddressPurposeText(*purpose))) {
        m_keys.WalletLogPrintf("Error: fail to write address book 'purpose' entry\n");
        return false;
    }
    if (!batch.WriteNameRecord(address, label)) {
        m_keys.WalletLogPrintf("Error: fail to write address book 'name' entry\n");
        return false;
    }
    // An entry without a purpose is announced by ownership: RECEIVE for our own address, SEND for
    // another's. This choice is not stored.
    const AddressPurpose announced =
        entry.purpose.value_or(is_mine ? AddressPurpose::RECEIVE : AddressPurpose::SEND);
    // Listeners hear of the change only once it is stored. The values are captured by copy, since
    // this function may have returned by then.
    batch.WhenStored([this, destination, label, is_mine, announced, change] {
        NotifyAddressBookEdited(destination, label, is_mine, announced, change);
    });
    return true;
}

bool AddressBookStore::DelAddressBook(const TxDestination& destination)
{
    const UniqueLock lock{m_keys.m_wallet_mutex};
    // An address of our own must be known as used for ever.
    if (m_keys.IsMineDestination(destination) != ISMINE_NO) {
        m_keys.WalletLogPrintf("DelAddressBookWithDB called with IsMine address, NOT SUPPORTED. Please "
                               "report this bug! %s\n",
                               QUORVANE_ISSUE_ADDRESS);
        return false;
    }
    const std::string address = DestinationToAddress(destination);
    return RunWithinTxn(m_keys.Database(), "address book entry removal", [&](WalletBatch& batch) {
        // Logs a failure and hands the result on, so that each step below can end the removal at
        // the first record that cannot be erased.
        const auto erased = [&](bool success, const char* what) {
            if (!success) m_keys.WalletLogPrintf("Error: cannot erase address book entry %s\n", what);
            return success;
        };
        if (!erased(batch.EraseAddressDataRecords(destination), "data")) return false;
        if (!erased(batch.ErasePurposeRecord(address), "purpose")) return false;
        if (!erased(batch.EraseNameRecord(address), "name")) return false;
        // Memory gives up the entry only after the records are gone. A failed removal therefore
        // needs nothing put back.
        batch.WhenStored([this, destination] {
            m_address_book.erase(destination);
            NotifyAddressBookEdited(destination, "", /*is_mine=*/false, AddressPurpose::SEND,
                                    ChangeType::DELETED);
        });
        return true;
    });
}

// An entry may exist without a label, for instance just for its used mark. Such change entries are
// hidden unless the caller allows them. The pointer is good only until the entry is erased, so it
// should not be kept beyond the lock.
const AddressBookEntry* AddressBookStore::LookupAddressBookEntry(const TxDestination& destination,
                                                                 bool allow_change) const
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    const auto entry = m_address_book.find(destination);
    if (entry == m_address_book.end() || (entry->second.IsChange() && !allow_change)) return nullptr;
    return &entry->second;
}

// A script may be known under another destination than the one in the book. If the first lookup
// fails, the P2QR program that m_keys has for the script is tried as a destination.
const AddressBookEntry* AddressBookStore::FindEntryOfAnyForm(const TxDestination& destination) const
{
    if (const AddressBookEntry* entry = LookupAddressBookEntry(destination)) return entry;
    const auto info = m_keys.GetP2QRSpendInfo(ScriptForDestination(destination));
    return info ? LookupAddressBookEntry(QuorvaneP2QRDestination{info->program}) : nullptr;
}

void AddressBookStore::ForEachAddressBookEntry(
    const std::function<void(const TxDestination& destination, const std::string& label, bool is_change,
                             const std::optional<AddressPurpose>& purpose)>& function) const
{
    // The function is called with the mutex held and in the middle of the loop, so it must not add
    // or remove entries. A change entry comes with an empty label; is_change tells it from an
    // address whose label is really empty.
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    for (const auto& [destination, entry] : m_address_book) {
        function(destination, entry.label.value_or(""), entry.IsChange(), entry.purpose);
    }
}

std::set<std::string> AddressBookStore::ListAddrBookLabels(const std::optional<AddressPurpose>& purpose) const
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    std::set<std::string> labels;
    for (const auto& [destination, entry] : m_address_book) {
        // An empty label is listed, a missing one is not. When a purpose is asked for, entries
        // without any purpose do not match.
        if (entry.label && (!purpose || entry.purpose == purpose)) labels.insert(*entry.label);
    }
    return labels;
}

std::vector<TxDestination>
AddressBookStore::ListAddrBookAddresses(const std::optional<AddrBookFilter>& filter) const
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    const AddrBookFilter wanted = filter.value_or(AddrBookFilter{});
    std::vector<TxDestination> destinations;
    for (const auto& [destination, entry] : m_address_book) {
        if (wanted.ignore_change && entry.IsChange()) continue;
        // A missing label compares as an empty one: a filter for "" that does not ignore change
        // finds change entries as well.
        if (wanted.label && wanted.label != entry.label.value_or("")) continue;
        destinations.push_back(destination);
    }
    return destinations;
}

// Addresses that were given to somebody have a label, be it an empty one.
bool AddressBookStore::IsChangeScript(const CScript& script) const
{
    if (m_keys.IsMine(script) == ISMINE_NO) return false;
    TxDestination destination;
    // A script of our own that has no destination form cannot have a label, so it counts as
    // change.
    return !DestinationFromScript(script, destination) || !FindEntryOfAnyForm(destination);
}

// ---- Used addresses ----

bool AddressBookStore::IsDestinationUsed(const TxDestination& destination) const
{
    // Change is allowed here because LoadAddressUsedMark may have made an entry that has no label.
    const AddressBookEntry* entry = LookupAddressBookEntry(destination, /*allow_change=*/true);
    return entry && entry->used;
}

bool AddressBookStore::IsUsedDestinationScript(const CScript& script) const
{
    TxDestination destination;
    if (!DestinationFromScript(script, destination)) return false;
    if (IsDestinationUsed(destination)) {
        // A vault has one address, to which its change returns.
        const auto info = m_keys.GetP2QRSpendInfo(script);
        // A marked destination counts as used unless it is a multisig one.
        return !info || !info->multisig;
    }
    const LegacyDataSPKM* legacy = m_keys.LegacyDataKeyManager();
    if (!legacy) return false;
    // Other addresses of the same key tell as much.
    for (const CKeyID& key : KeyIdsInScript(script, *legacy)) {
        const WitnessV0KeyHash witness{key};
        // One key can be paid as a witness key hash, as the same wrapped in a script hash, and as
        // a plain key hash. If only the plain form is marked, a coin on the witness form counts as
        // used, too.
        if (IsDestinationUsed(witness) || IsDestinationUsed(ScriptHash{ScriptForDestination(witness)}) ||
            IsDestinationUsed(PKHash{key})) {
            return true;
        }
    }
    return false;
}

void AddressBookStore::LoadAddressUsedMark(const TxDestination& destination)
{
    // Creates the entry if there is none; having no label, it still counts as change.
    m_address_book[destination].used = true;
}

// ---- Receive requests ----

std::vector<std::string> AddressBookStore::ListReceiveRequests() const
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    std::vector<std::string> requests;
    for (const auto& [destination, entry] : m_address_book) {
        for (const auto& [id, request] : entry.receive_requests) requests.push_back(request);
    }
    return requests;
}

bool AddressBookStore::StoreReceiveRequest(WalletBatch& batch, const TxDestination& destination,
                                           const std::string& id, const std::string& request)
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    // The record is written first, so a failed write leaves memory untouched. A request with the
    // same id is replaced.
    if (!batch.WriteReceiveRequestRecord(destination, id, request)) return false;
    LoadReceiveRequest(destination, id, request);
    return true;
}

bool AddressBookStore::EraseReceiveRequest(WalletBatch& batch, const TxDestination& destination,
                                           const std::string& id)
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    if (!batch.EraseReceiveRequestRecord(destination, id)) return false;
    // An address without an entry is no error. Only the request goes, while the entry stays in the
    // book.
    if (const auto entry = m_address_book.find(destination); entry != m_address_book.end()) {
        entry->second.receive_requests.erase(id);
    }
    return true;
}

void AddressBookStore::LoadReceiveRequest(const TxDestination& destination, const std::string& id,
                                          const std::string& request)
{
    m_address_book[destination].receive_requests[id] = request;
}

// ---- Locked coins ----

bool AddressBookStore::LockOutput(const COutPoint& outpoint, WalletBatch* batch)
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    // Without a batch the coin is locked in memory only, and no record of the lock is written.
    if (batch && !batch->WriteLockedOutputRecord(outpoint)) return false;
    m_locked_outputs.insert(outpoint);
    return true;
}

bool AddressBookStore::UnlockOutput(const COutPoint& outpoint, WalletBatch* batch)
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    // A coin that is not locked counts as a success, and the database is not touched.
    if (!IsOutputLocked(outpoint)) return true;
    if (batch && !batch->EraseLockedOutputRecord(outpoint)) return false;
    m_locked_outputs.erase(outpoint);
    // Inside a transaction the erased record may come back on abort, so the lock must then come
    // back in memory, too.
    if (batch && batch->HasActiveTxn()) {
        batch->AddTxnCallbacks({.commit_action = [] {},
                                .abort_action = [this, outpoint] { m_locked_outputs.insert(outpoint); }});
    }
    return true;
}

bool AddressBookStore::UnlockAllOutputs()
{
    FATAL_CHECK(m_keys.m_wallet_mutex.IsHeld());
    return RunWithinTxn(m_keys.Database(), "unlock coins", [&](WalletBatch& batch) {
        // Registered first but run only after the records are stored: the loop below still goes
        // through this set, and a failure has to leave the locks in place.
        batch.WhenStored([this] { m_locked_outputs.clear(); });
        // Stops at the first record that cannot be erased and reports failure. With no locked
        // coins the result is true.
        return std::ranges::all_of(m_locked_outputs, [&](const COutPoint& outpoint) {
            return batch.EraseLockedOutputRecord(outpoint);
        });
    });
}

} // namespace wallet
