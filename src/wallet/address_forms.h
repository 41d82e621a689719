#pragma once

#include "address/destination.h"

namespace wallet {

class CWallet;
struct AddressBookEntry;

// The entry that a payment counts for. Under a closed time lock only an address of its own has one: else a
// customer could pay an invoice with coins that are locked for a hundred years. Under the wallet's mutex.
const AddressBookEntry* FindEntryOfPayment(const CWallet& wallet, const TxDestination& destination);

} // namespace wallet
