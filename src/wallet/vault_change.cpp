/*
 * Looks up the vault behind each script and compares vaults: an output to one is change when the
 * spent outputs, found through the wallet's stored transactions, all lead to that same vault.
 */
#include "wallet/vault_change.h"

#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

std::optional<uint256> FindVault(const CWallet& wallet, const CScript& script)
{
    const auto info = wallet.GetP2QRSpendInfo(script);
    if (!info || !info->multisig) return std::nullopt;
    return info->program;
}

} // namespace

std::optional<uint256> FindCommonVault(const CWallet& wallet, const std::vector<CScript>& scripts)
{
    std::optional<uint256> common;
    for (const CScript& script : scripts) {
        const auto vault = FindVault(wallet, script);
        // One script outside any vault, or in a second one, spoils the whole list: A, A, B gives
        // nothing. So does an empty list.
        if (!vault || (common && *common != *vault)) return std::nullopt;
        common = vault;
    }
    return common;
}

bool HaveOneOwner(const CWallet& wallet, const std::vector<CScript>& scripts)
{
    return FindCommonVault(wallet, scripts) || std::ranges::none_of(scripts, [&](const CScript& script) {
               return FindVault(wallet, script).has_value();
           });
}

bool IsChangeOfPayment(const CWallet& wallet, const std::vector<CTxIn>& inputs, const CTxOut& output)
{
    const auto vault = FindVault(wallet, output.scriptPubKey);
    if (!vault) return wallet.IsChangeOutput(output);
    std::vector<CScript> spent;
    for (const CTxIn& input : inputs) {
        const CWalletTx* previous = wallet.GetWalletTx(input.prevout.hash);
        // Without the spent output its vault is unknown, so the payment can't be shown to come
        // from one vault.
        if (!previous || input.prevout.n >= previous->tx->vout.size()) return false;
        spent.push_back(previous->tx->vout[input.prevout.n].scriptPubKey);
    }
    // `vault` is set here, so the empty result for mixed inputs, or for none, compares unequal and
    // gives false.
    return FindCommonVault(wallet, spent) == vault;
}

bool StaysInVault(const CWallet& wallet, const TxOutline& payment)
{
    return std::ranges::all_of(payment.vout, [&](const CTxOut& output) {
        return FindVault(wallet, output.scriptPubKey) && IsChangeOfPayment(wallet, payment.vin, output);
    });
}

} // namespace wallet
