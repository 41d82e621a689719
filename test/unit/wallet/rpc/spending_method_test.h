/*
 * Gives spending tests a wallet with one confirmed coin and a payee outside it. AddCoin puts a
 * coin into both the block and the chain's coin table.
 */
#pragma once

#include "address/address_text.h"
#include "script/p2qr_scripts.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include <string>

namespace wallet {

// A wallet with one P2QR coin of 50.
class SpendingMethodTest : public WalletMethodTest
{
protected:
    SpendingMethodTest() { AddCoin(50); }

    // The amount is in whole coins.
    COutPoint AddCoin(CAmount coins)
    {
        const TransactionRef tx = Pay({}, {{coins, ScriptForDestination(*wallet->GetNewP2QRDestination(""))}});
        chain.Connect({tx});
        chain.coins[{tx->GetHash(), 0}] = UnspentCoin{tx->vout[0], 1, false};
        return {tx->GetHash(), 0};
    }
    // The reference outlives the lock, so the transaction must stay in the wallet while a test
    // uses it.
    const CWalletTx& Payment(const UniValue& txid)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return *wallet->GetWalletTx(*ParseUint256Hex(txid.get_str()));
    }

    // Somebody else's.
    const CScript payee_script = GetScriptForP2QR(uint256{});
    const std::string payee = DestinationToAddress(QuorvaneP2QRDestination{uint256{}});
};

} // namespace wallet
