/*
 * Tests which outputs count as change once coins have sat in a multisig vault of the wallet.
 * Payments are built with Pay(), and those spent later are put into blocks first. One test asks
 * IsChangeOfPayment() directly, and both check how many entries CachedTxGetAmounts() lists.
 */
#include "wallet/vault_change.h"

#include "script/p2qr_scripts.h"
#include "test/unit/wallet/test_wallet.h"

namespace wallet {

using VaultChange = WalletTest;

TEST_F(VaultChange, OnlyWhatComesBackToAVaultIsItsChange)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, ""));
    const CScript other_vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(2, {own, uint256{}}, ""));
    const COutPoint coin = Fund(5);
    const TransactionRef filled = Pay({coin}, {{4, vault}, {1, other_vault}});
    chain.Connect({filled});
    const TransactionRef spent = Pay({{filled->GetHash(), 0}}, {{1, foreign}, {3, vault}});
    chain.Connect({spent});
    // Takes 1 from the other vault and 3 from this one. The 4 that arrive did not all come from
    // here, so they are no change.
    const TransactionRef mixed = Pay({{filled->GetHash(), 1}, {spent->GetHash(), 1}}, {{4, vault}});

    const UniqueLock lock{wallet->m_wallet_mutex};
    const auto is_change = [&](const TransactionRef& payment, size_t output) {
        return IsChangeOfPayment(*wallet, payment->vin, payment->vout[output]);
    };
    EXPECT_FALSE(is_change(filled, 0));
    EXPECT_FALSE(is_change(spent, 0));
    EXPECT_TRUE(is_change(spent, 1));
    EXPECT_FALSE(is_change(mixed, 0));
    EXPECT_EQ(CachedTxGetAmounts(*wallet, *wallet->GetWalletTx(spent->GetHash()), ISMINE_SPENDABLE, false)
                  .sent.size(),
              1);
}

TEST_F(VaultChange, WhatAVaultPaysToItselfIsListed)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    const uint256 program = *wallet->AddP2QRMultisig(1, {own, uint256{}}, "");
    const CScript vault = GetScriptForP2QR(program);
    const TransactionRef filled = Pay({}, {{5, vault}});
    chain.Connect({filled});
    // Both outputs lead to the same program, one of them in P2SH form. Nothing leaves the vault,
    // so the 3 is listed too instead of being dropped as change.
    const TransactionRef payment =
        Pay({{filled->GetHash(), 0}}, {{1, GetScriptForP2SHCarriedP2QR(program)}, {3, vault}});
    chain.Connect({payment});
    const TxAmounts amounts = CachedTxGetAmounts(*wallet, Find(payment), ISMINE_SPENDABLE, false);
    EXPECT_EQ(amounts.sent.size(), 2);
    EXPECT_EQ(amounts.received.size(), 2);
}

} // namespace wallet
