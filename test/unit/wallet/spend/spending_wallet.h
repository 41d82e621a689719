/*
 * Gives tests a wallet, a chain and short ways from coin to payment. A coin is made as a
 * transaction, entered among the chain's coins and connected in a block, from which the wallet
 * learns of it. Send builds a payment with the shared settings, and Commit hands it to the wallet,
 * so that later payments see its coins as spent.
 */
#pragma once

#include "script/p2qr_scripts.h"
#include "test/unit/wallet/test_wallet.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/transaction_building.h"

#include <cstdint>
#include <string>
#include <vector>

namespace wallet {

// A wallet with P2QR coins.
class SpendingTest : public WalletTest
{
protected:
    enum Form { NATIVE, WRAPPED };

    // Each call takes a new address; coins that should share one need the same script passed to
    // AddCoin.
    CScript NewP2QRScript(Form form = NATIVE)
    {
        const uint256 program = wallet->GetNewP2QRDestination("")->program;
        return form == NATIVE ? GetScriptForP2QR(program) : GetScriptForP2SHCarriedP2QR(program);
    }
    // In a block of its own.
    COutPoint AddCoin(CAmount value, const CScript& script)
    {
        const TransactionRef tx = MakeCoin(value, script);
        chain.Connect({tx});
        return {tx->GetHash(), 0};
    }
    COutPoint AddCoin(CAmount value = COIN, Form form = NATIVE)
    {
        return AddCoin(value, NewP2QRScript(form));
    }
    // The chain knows the coin from here on, the wallet only once a block or the mempool brings
    // the transaction. The foreign input keeps coins of equal value and script apart.
    TransactionRef MakeCoin(CAmount value, const CScript& script)
    {
        CMutableTransaction tx;
        tx.vin.emplace_back(ForeignCoin());
        tx.vout.emplace_back(value, script);
        chain.coins[{tx.GetHash(), 0}] = UnspentCoin{tx.vout[0], 1, false};
        return MakeTransactionRef(std::move(tx));
    }

    static SpendRecipient To(const CScript& script, CAmount amount, bool subtract_fee = false)
    {
        SpendRecipient recipient{{}, amount, subtract_fee};
        DestinationFromScript(script, recipient.destination);
        return recipient;
    }
    util::Outcome<BuiltTransaction> Send(const std::vector<SpendRecipient>& recipients)
    {
        return BuildTransaction(*wallet, recipients, {}, settings);
    }
    // Empty when the payment succeeds. Nothing is committed, so the same coins serve the next
    // call.
    std::string ErrorOf(const std::vector<SpendRecipient>& recipients)
    {
        return util::OutcomeErrorText(Send(recipients)).untranslated;
    }
    void Commit(const BuiltTransaction& payment) { wallet->CommitTransaction(payment.tx, {}, {}); }

    // Somebody else's.
    const CScript payee = GetScriptForP2QR(uint256{});
    const CScript wrapped_payee = GetScriptForP2SHCarriedP2QR(uint256{});
    // Changes last for the rest of the test, over all its calls of Send.
    CoinControlSettings settings;

private:
    // Tests may ask the wallet whatever they like.
    const UniqueLock<RecursiveMutex> m_lock{wallet->m_wallet_mutex};
};

inline std::vector<CAmount> AmountsOf(const BuiltTransaction& payment)
{
    std::vector<CAmount> amounts;
    for (const CTxOut& output : payment.tx->vout) amounts.push_back(output.nValue);
    return amounts;
}

} // namespace wallet
