#include "wallet/address_forms.h"

#include "wallet/wallet.h"

namespace wallet {

const AddressBookEntry* FindEntryOfAnyForm(const CWallet& wallet, const TxDestination& destination)
{
    if (const AddressBookEntry* entry = wallet.LookupAddressBookEntry(destination)) return entry;
    const auto info = wallet.GetP2QRSpendInfo(ScriptForDestination(destination));
    return info ? wallet.LookupAddressBookEntry(QuorvaneP2QRDestination{info->program}) : nullptr;
}

} // namespace wallet
