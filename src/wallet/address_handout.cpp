/*
 * Hands out receiving and change addresses. Those of the ordinary key managers for change come
 * through a reservation, which is either kept or given back when it goes out of scope. P2QR
 * addresses take another path: a shared helper makes the key and stores the label inside one
 * database transaction, and each caller passes in only how its key is made. Change gets no address
 * book entry on either path.
 */
#include "wallet/address_handout.h"

#include "wallet/wallet.h"

#include <algorithm>
#include <functional>
#include <optional>

using tinyformat::formatBilingual;

namespace wallet {

namespace {

bilingual_str NoAddressesError(OutputType type)
{
    return formatBilingual(Tr("Error: No %s addresses available."), OutputTypeToString(type));
}

// Makes the key and names its address in one transaction: nobody may see an address whose key can be lost.
// Without a label the address is one of change.
template <typename Destination>
util::Outcome<Destination>
NewP2QRAddress(CWallet& wallet, const std::optional<std::string>& label,
               const std::function<util::Outcome<Destination>(WalletBatch& batch)>& make,
               const TranslatableText& address_book_error)
{
    // Stays empty when the transaction ends without having run the function, which the check below
    // tells apart from a failed key.
    std::optional<util::Outcome<Destination>> made;
    const bool stored = RunWithinTxn(wallet.Database(), "new P2QR address", [&](WalletBatch& batch) {
        made = make(batch);
        if (!*made) return false;
        if (!label || wallet.StoreAddressBookEntryInBatch(batch, **made, *label, AddressPurpose::RECEIVE)) {
            return true;
        }
        // Replaces the address just made, so that the check below finds this error and not a
        // usable address.
        made = TranslatedLiteralToBilingual(address_book_error);
        return false;
    });
    // An address in hand with stored false means that the transaction itself failed: that address
    // is withheld and the write error returned. An error from inside the transaction goes out as
    // it is.
    if (stored || (made && !*made)) return *made;
    return TranslatedLiteralToBilingual(
        Tr("Error: Failed to write ZEMT P2QR key to wallet database. Is the disk full, or was the wallet's "
           "file moved or replaced?"));
}

} // namespace

// ---- Reservations ----

AddressReservation::~AddressReservation()
{
    // An index of -1 means that nothing is held: never reserved, failed, or already kept.
    if (m_index != -1) m_manager->ReturnReservedDestination(m_index, m_internal, m_destination);
}

util::Outcome<TxDestination> AddressReservation::Reserve(bool internal)
{
    // A repeated call gives the same address and draws nothing more, whatever it passes for
    // internal.
    if (m_index != -1) return m_destination;
    m_manager = m_wallet.ActiveKeyManagerFor(m_type, internal);
    if (!m_manager) return NoAddressesError(m_type);
    int64_t index;
    KeyPoolEntry entry;
    // Fills locals first: after a failure m_index is still -1, and the destructor has nothing to
    // give back.
    util::Outcome<TxDestination> destination = m_manager->ReserveDestination(m_type, internal, index, entry);
    if (!destination) return destination;
    m_index = index;
    // Taken from the pool's entry and not from the argument, as the destructor passes it back with
    // the index.
    m_internal = entry.internal;
    m_destination = *destination;
    return destination;
}

void AddressReservation::Keep()
{
    if (m_index != -1) m_manager->KeepReservedDestination(m_index, m_type);
    // Keeps the destructor from returning an address that is now in use. A later Reserve draws a
    // fresh one.
    m_index = -1;
}

// ---- New addresses ----

util::Outcome<TxDestination> CWallet::GetNewDestination(OutputType type, const std::string& label)
{
    const UniqueLock lock{m_wallet_mutex};
    ScriptPubKeyMan* manager = ActiveKeyManagerFor(type, /*internal=*/false);
    if (!manager) return NoAddressesError(type);
    util::Outcome<TxDestination> destination = manager->GetNewDestination(type);
    // Without an entry, what others pay to it would be taken for change.
    if (destination && !StoreAddressBookEntry(*destination, label, AddressPurpose::RECEIVE))
        return TranslatedLiteralToBilingual(Tr("Error: Failed to add address to address book."));
    return destination;
}

util::Outcome<TxDestination> CWallet::NewChangeDestination(OutputType type)
{
    const UniqueLock lock{m_wallet_mutex};
    // Declared after the lock and so destroyed before it: an address that is given back goes back
    // under the mutex.
    AddressReservation reservation{*this, type};
    util::Outcome<TxDestination> destination = reservation.Reserve(/*internal=*/true);
    // Without this the address would return to the manager on leaving, although the caller has it.
    if (destination) reservation.Keep();
    return destination;
}

util::Outcome<QuorvaneP2QRDestination> CWallet::GetNewP2QRDestination(const std::string& label,
                                                                      bool label_wrapper)
{
    const UniqueLock lock{m_wallet_mutex};
    const TranslatableText address_book_error = Tr("Error: Failed to add ZEMT P2QR address to address book.");
    const auto make = [&](WalletBatch& batch) -> util::Outcome<QuorvaneP2QRDestination> {
        const auto native = GetOrCreateP2QRKeyManager().NewDestination(batch);
        if (!native || !label_wrapper) return native;
        const ScriptHash wrapper{ScriptForDestination(*native)};
        // The wrapped form gets its entry in the same batch as the key and the native entry, which
        // the helper adds afterwards. If either entry fails, the caller gets the error and no
        // address.
        if (StoreAddressBookEntryInBatch(batch, wrapper, label, AddressPurpose::RECEIVE)) return native;
        return TranslatedLiteralToBilingual(address_book_error);
    };
    return NewP2QRAddress<QuorvaneP2QRDestination>(*this, label, make, address_book_error);
}

util::Outcome<QuorvaneP2QRTimeLockDestination>
CWallet::GetNewP2QRTimeLockDestination(bool by_time, uint64_t lock_value, const std::string& label)
{
    const UniqueLock lock{m_wallet_mutex};
    return NewP2QRAddress<QuorvaneP2QRTimeLockDestination>(
        *this, label,
        [&](WalletBatch& batch) {
            return GetOrCreateP2QRKeyManager().NewTimeLockDestination(batch, by_time ? 1 : 0, lock_value);
        },
        Tr("Error: Failed to add ZEMT P2QR time-lock address to address book."));
}

util::Outcome<CScript> NewNativeP2QRChangeScript(CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const auto destination = NewP2QRAddress<QuorvaneP2QRDestination>(
        wallet, std::nullopt,
        [&](WalletBatch& batch) { return wallet.GetOrCreateP2QRKeyManager().NewDestination(batch); },
        Tr("Error: Failed to add ZEMT P2QR address to address book."));
    // The outcome is of another type than the one returned, so its error text is carried over.
    if (!destination) return OutcomeErrorText(destination);
    return ScriptForDestination(*destination);
}

util::Outcome<CScript> NewWrappedP2QRChangeScript(CWallet& wallet)
{
    const auto native = NewNativeP2QRChangeScript(wallet);
    if (!native) return native;
    return ScriptForDestination(ScriptHash{*native});
}

} // namespace wallet
