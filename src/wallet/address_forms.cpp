/*
 * Credits a payment to the entry of its exact address first, and tries related forms unless a time
 * lock on it is closed.
 */
#include "wallet/address_forms.h"

#include "wallet/time_locks.h"
#include "wallet/wallet.h"

namespace wallet {

const AddressBookEntry* FindEntryOfPayment(const CWallet& wallet, const TxDestination& destination)
{
    if (const AddressBookEntry* entry = wallet.LookupAddressBookEntry(destination)) return entry;
    const bool is_closed = TimeLocks{wallet}.StateOf(ScriptForDestination(destination)) == TimeLock::Closed;
    return is_closed ? nullptr : wallet.FindEntryOfAnyForm(destination);
}

} // namespace wallet
