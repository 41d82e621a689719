#pragma once

#include "address/destination.h"

namespace wallet {

class CWallet;
struct AddressBookEntry;

// Whoever has a P2QR address may also pay to its wrapped form, or with a time lock: these share its entry in
// the address book, unless they have their own. Null for change. Under the wallet's mutex.
const AddressBookEntry* FindEntryOfAnyForm(const CWallet& wallet, const TxDestination& destination);

// The entry that a payment counts for. Under a closed time lock only an address of its own has one: else a
// customer could pay an invoice with coins that are locked for a hundred years.
const AddressBookEntry* FindEntryOfPayment(const CWallet& wallet, const TxDestination& destination);

} // namespace wallet
