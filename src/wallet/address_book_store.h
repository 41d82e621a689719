#pragma once

#include "primitives/transaction.h"
#include "wallet/address_book.h"
#include "wallet/change_type.h"

#include <boost/signals2/signal.hpp>

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace wallet {

class KeyManagerRegistry;
class WalletBatch;

// What a wallet remembers of addresses, and which coins it is not to spend; each with its record.
//
// With the wallet's mutex held, unless an operation says that it takes it.
class AddressBookStore
{
public:
    // The keys tell which addresses are the wallet's own. They outlive the store.
    explicit AddressBookStore(KeyManagerRegistry& keys) : m_keys{keys} {}

    // ---- Entries; these three take the mutex ----

    bool StoreAddressBookEntry(const TxDestination& destination, const std::string& label,
                               const std::optional<AddressPurpose>& purpose);
    bool StoreAddressBookEntryInBatch(WalletBatch& batch, const TxDestination& destination,
                                      const std::string& label, const std::optional<AddressPurpose>& purpose);
    // Never one of the wallet's own.
    bool DelAddressBook(const TxDestination& destination);

    // ---- Look-ups ----

    struct AddrBookFilter {
        std::optional<std::string> label;
        bool ignore_change{true};
    };
    const AddressBook& GetAddressBook() const { return m_address_book; }
    const AddressBookEntry* LookupAddressBookEntry(const TxDestination& destination,
                                                   bool allow_change = false) const;
    // Whoever has a P2QR address may also pay to its wrapped form, or with a time lock: these share its
    // entry, unless they have their own. Null for change.
    const AddressBookEntry* FindEntryOfAnyForm(const TxDestination& destination) const;
    void ForEachAddressBookEntry(
        const std::function<void(const TxDestination& destination, const std::string& label, bool is_change,
                                 const std::optional<AddressPurpose>& purpose)>& function) const;
    std::set<std::string> ListAddrBookLabels(const std::optional<AddressPurpose>& purpose) const;
    std::vector<TxDestination> ListAddrBookAddresses(const std::optional<AddrBookFilter>& filter = {}) const;
    AddressBookEntry& LoadAddressBookEntry(const TxDestination& destination)
    {
        return m_address_book[destination];
    }

    bool IsChangeScript(const CScript& script) const;
    bool IsChangeOutput(const CTxOut& output) const { return IsChangeScript(output.scriptPubKey); }
    bool IsDestinationUsed(const TxDestination& destination) const;
    bool IsUsedDestinationScript(const CScript& script) const;
    void LoadAddressUsedMark(const TxDestination& destination);

    // ---- Receive requests ----

    std::vector<std::string> ListReceiveRequests() const;
    bool StoreReceiveRequest(WalletBatch& batch, const TxDestination& destination, const std::string& id,
                             const std::string& request);
    bool EraseReceiveRequest(WalletBatch& batch, const TxDestination& destination, const std::string& id);
    void LoadReceiveRequest(const TxDestination& destination, const std::string& id,
                            const std::string& request);

    // ---- Locked coins ----

    // Without a batch the lock ends with the wallet.
    bool LockOutput(const COutPoint& outpoint, WalletBatch* batch = nullptr);
    bool UnlockOutput(const COutPoint& outpoint, WalletBatch* batch = nullptr);
    bool UnlockAllOutputs();
    bool IsOutputLocked(const COutPoint& outpoint) const { return m_locked_outputs.contains(outpoint); }
    const LockedOutputs& ListLockedOutputs() const { return m_locked_outputs; }

    boost::signals2::signal<void(const TxDestination& destination, const std::string& label, bool is_mine,
                                 AddressPurpose purpose, ChangeType change)>
        NotifyAddressBookEdited;

private:
    KeyManagerRegistry& m_keys;
    AddressBook m_address_book;
    LockedOutputs m_locked_outputs;
};

} // namespace wallet
