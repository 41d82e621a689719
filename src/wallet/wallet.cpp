/*
 * Builds a wallet on its bases, and checks at its end that nothing is still connected to
 * `NotifyUnload`.
 */
#include "wallet/wallet.h"

#include "interfaces/chain_interface.h"
#include "util/checks.h"

#include <utility>

namespace wallet {

CWallet::CWallet(interfaces::Chain* chain, std::string name, std::unique_ptr<WalletDatabase> database)
    : WalletEncryption{std::move(name), std::move(database)},
      AddressBookStore{static_cast<KeyManagerRegistry&>(*this)}, m_chain{chain}
{
}

CWallet::~CWallet() { FATAL_CHECK(NotifyUnload.empty()); }

interfaces::Chain& CWallet::chain() const
{
    // The constructor accepts a null chain; such a wallet must not get here.
    FATAL_CHECK(m_chain);
    return *m_chain;
}

} // namespace wallet
