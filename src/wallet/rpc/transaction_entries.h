// Wallet transactions as the history methods show them. With the wallet's mutex held.
#pragma once

#include "address/destination.h"
#include "rpc/framework/method_description.h"
#include "wallet/loaded_wallets.h"
#include "wallet/records/ownership.h"
#include "json/univalue.h"

#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace wallet {

class CWallet;
class CWalletTx;

// Which outputs of a transaction are listed, and how.
struct TxEntryQuery {
    OwnershipFilter filter{ISMINE_SPENDABLE};
    // Only what was received with this label.
    std::optional<std::string> label;
    bool include_change{false};
    // Of transactions that bring something.
    int min_depth{0};
    bool with_tx_fields{true};
};

// Adds what is known of the transaction as a whole.
void WalletTxToJSON(const CWallet& wallet, const CWalletTx& wtx, UniValue& entry);
std::vector<RPCResult> WalletTxResultFields();

// One object for each output sent, then one for each received. At most `count`, from number `first` on.
std::vector<UniValue> WalletTxEntriesToJSON(const CWallet& wallet, const CWalletTx& wtx,
                                            const TxEntryQuery& query, size_t first, size_t count);
size_t CountWalletTxEntries(const CWallet& wallet, const CWalletTx& wtx, const TxEntryQuery& query);

// The same for any number of transactions. Strangers can pay a million outputs to a wallet, each of which
// takes kilobytes as an object: they are made when the array is written, and need the mutex no longer held.
class TxEntryArray
{
public:
    class Part;

    TxEntryArray(WalletRef wallet, TxEntryQuery query);

    void Add(const CWalletTx& wtx);
    UniValue ToJSON() const;

private:
    using Parts = std::map<size_t, Part>; // by the number of their first entry

    const WalletRef m_wallet;
    const TxEntryQuery m_query;
    const std::shared_ptr<Parts> m_parts;
    size_t m_size{0};
};

// Nothing for a destination without an address.
void AddAddressField(UniValue& entry, const TxDestination& destination);

// Elements that the descriptions of all these methods share.
RPCResult CategoryResult(const std::string& introduction = "");
RPCResult SentFeeResult();
RPCResult AbandonedResult();

} // namespace wallet
