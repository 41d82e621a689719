/*
 * Holds payments to P2QR scripts, native or wrapped in a script hash, and builds their change.
 * DetermineP2QRContext derives one domain from the recipients and the preselected coins, and
 * SelectChangeScript checks the user's change address against it. Once coins are selected,
 * MakeChangeOutputs divides the change between the two forms in proportion to what was spent of
 * each. CheckP2QROutputForms tests a list of outputs by their scripts. A refusal is returned as an
 * error text that callers pass on.
 */
#include "wallet/spend/p2qr_spend_rules.h"

#include "script/templates.h"
#include "util/format.h"
#include "wallet/address_handout.h"
#include "wallet/spend/coin_control.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>

namespace wallet {

using tinyformat::formatString;

// Judges by the shape of the script alone. A script hash does not show what it commits to, so
// whatever has that form counts as wrapped; for the wallet's own scripts WalletP2QRDomain gives
// the stricter answer.
P2QRDomain ScriptP2QRDomain(const CScript& script)
{
    switch (MatchScriptTemplate(script)) {
    case ScriptTemplateType::QUORVANE_P2QR:
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: return P2QRDomain::NATIVE;
    case ScriptTemplateType::SCRIPTHASH: return P2QRDomain::WRAPPED;
    default: return P2QRDomain::NOT_P2QR;
    }
}

// Asks the wallet what it can spend, so a script of the right shape that the wallet has no spend
// info for is NOT_P2QR here.
P2QRDomain WalletP2QRDomain(const CWallet& wallet, const CScript& script)
{
    const auto info = wallet.GetP2QRSpendInfo(script);
    if (!info) return P2QRDomain::NOT_P2QR;
    return info->wrapped ? P2QRDomain::WRAPPED : P2QRDomain::NATIVE;
}

util::Outcome<P2QRDomain> DetermineP2QRContext(const CWallet& wallet,
                                               const std::vector<SpendRecipient>& recipients,
                                               const CoinControlSettings& coin_control)
{
    P2QRDomain context = P2QRDomain::NOT_P2QR;
    for (const SpendRecipient& recipient : recipients) {
        const P2QRDomain domain = ScriptP2QRDomain(ScriptForDestination(recipient.destination));
        if (domain == P2QRDomain::NOT_P2QR) {
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet refuses to create transactions to non-P2QR outputs."));
        }
        // The highest value wins, so the order of the enumerators matters: NOT_P2QR has to be the
        // lowest, or the start value would outlast real domains. When both forms occur, the one
        // that ranks higher becomes the context.
        context = std::max(context, domain);
    }
    for (const COutPoint& outpoint : coin_control.SelectedOutpoints()) {
        // Others pay with coins of their own.
        if (wallet.IsMineOutPoint(outpoint) == ISMINE_NO) continue;
        const CWalletTx* wtx = wallet.GetWalletTx(outpoint.hash);
        const P2QRDomain domain = WalletP2QRDomain(wallet, wtx->tx->vout[outpoint.n].scriptPubKey);
        if (domain == P2QRDomain::NOT_P2QR) {
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet refuses to spend non-P2QR wallet inputs."));
        }
        context = std::max(context, domain);
    }
    // Reached with no recipients and no preselected coin of the wallet's own, for instance when
    // the selected coins all belong to others.
    if (context == P2QRDomain::NOT_P2QR) {
        return TranslatedLiteralToBilingual(
            Tr("Quorvane transaction has no native P2QR or compatibility-wrapper P2QR context."));
    }
    return context;
}

// ---- Change ----

util::Outcome<CScript> SelectChangeScript(const CWallet& wallet, const CoinControlSettings& coin_control,
                                          P2QRDomain context)
{
    // The user's address must pass two tests: the wallet can spend from it, and its form equals
    // the context. The form is taken from the spend info, as the script alone could not prove what
    // a script hash wraps.
    if (!std::holds_alternative<CNoDestination>(coin_control.m_change_dest)) {
        const CScript script = ScriptForDestination(coin_control.m_change_dest);
        const P2QRDomain domain = WalletP2QRDomain(wallet, script);
        if (domain == P2QRDomain::NOT_P2QR) {
            return TranslatedLiteralToBilingual(
                Tr("Quorvane change address must be wallet-owned native P2QR or wallet-owned "
                   "compatibility-wrapper P2QR."));
        }
        if (domain != context) {
            return TranslatedLiteralToBilingual(
                Tr("Quorvane change address type must match transaction type: native P2QR "
                   "uses native P2QR change; compatibility-wrapper P2QR uses "
                   "compatibility-wrapper change."));
        }
        return script;
    }

    // No address is handed out at this point. Without a change destination MakeChangeOutputs
    // ignores this script and picks its own once the selected coins are known.
    return context == P2QRDomain::NATIVE ? GetScriptForP2QR(uint256{})
                                         : GetScriptForP2SHCarriedP2QR(uint256{});
}

namespace {

// Where change of the selected coins goes when the user does not say. A vault keeps its own.
class ChangeAddresses
{
public:
    ChangeAddresses(CWallet& wallet, const InputSelection& selection) : m_wallet{wallet}
    {
        std::vector<CScript> scripts;
        for (const CoinRef& coin : selection.InputSet()) scripts.push_back(coin->txout.scriptPubKey);
        // A vault is found from the scripts of the whole selection together, and then serves both
        // forms of change.
        m_vault = FindCommonVault(wallet, scripts);
    }

    util::Outcome<CScript> Native() const
    {
        // Change of a vault returns to the vault's own hash, so no new address is needed.
        if (m_vault) return GetScriptForP2QR(*m_vault);
        return Explain(NewNativeP2QRChangeScript(m_wallet),
                       Tr("Transaction needs a native P2QR change address, but we can't generate it."));
    }
    util::Outcome<CScript> Wrapped() const
    {
        if (m_vault) return GetScriptForP2SHCarriedP2QR(*m_vault);
        return Explain(NewWrappedP2QRChangeScript(m_wallet),
                       Tr("Transaction needs a wrapped P2SH P2QR change address, but we can't generate it."));
    }

private:
    static util::Outcome<CScript> Explain(const util::Outcome<CScript>& script,
                                          const TranslatableText& reason)
    {
        // A script passes through unchanged; a failure keeps its own text behind the general
        // reason, so the user sees both.
        if (script) return script;
        return TranslatedLiteralToBilingual(reason) + UntranslatedString(" ") +
               util::OutcomeErrorText(script);
    }

    CWallet& m_wallet;
    std::optional<uint256> m_vault;
};

// What coins of each form bring, or get back.
struct AmountsByForm {
    CAmount native{0};
    CAmount wrapped{0};
};

util::Outcome<AmountsByForm> SelectedByForm(const CWallet& wallet, const InputSelection& selection)
{
    AmountsByForm selected;
    for (const CoinRef& coin : selection.InputSet()) {
        switch (WalletP2QRDomain(wallet, coin->txout.scriptPubKey)) {
        case P2QRDomain::NATIVE: selected.native += coin->txout.nValue; break;
        case P2QRDomain::WRAPPED: selected.wrapped += coin->txout.nValue; break;
        // One foreign coin fails the whole selection, whatever the others are.
        case P2QRDomain::NOT_P2QR:
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet selected a non-P2QR input. Refusing transaction."));
        }
    }
    // Also true for coins that are worth nothing. Without this check SplitChange would see no
    // wrapped amount and treat the selection as purely native.
    if (selected.native + selected.wrapped == 0) {
        return TranslatedLiteralToBilingual(
            Tr("Quorvane wallet selected no native P2QR or wrapped P2SH P2QR inputs."));
    }
    return selected;
}

// Each form gets its share. One that is not worth an output goes to the fee.
util::Outcome<AmountsByForm> SplitChange(const AmountsByForm& selected, CAmount change_amount,
                                         CAmount min_viable_change)
{
    // With one form there is nothing to divide: the whole change stays together and is not
    // compared with min_viable_change.
    if (selected.wrapped == 0) return AmountsByForm{change_amount, 0};
    if (selected.native == 0) return AmountsByForm{0, change_amount};
    const auto native =
        ProportionalAmount(change_amount, selected.native, selected.native + selected.wrapped);
    if (!native) return util::OutcomeErrorText(native);
    // A change of 1000 from 3000 native and 1000 wrapped splits into 750 and 250. If 300 is the
    // least worth having, the 250 becomes 0 and is left to the fee.
    const auto if_viable = [&](CAmount amount) { return amount >= min_viable_change ? amount : 0; };
    // The second share is what the first leaves over, not a division of its own, so rounding loses
    // nothing: 100 split by 1 and 2 gives 33 and 67.
    return AmountsByForm{if_viable(*native), if_viable(change_amount - *native)};
}

} // namespace

util::Outcome<std::vector<CTxOut>> MakeChangeOutputs(CWallet& wallet, const CoinControlSettings& coin_control,
                                                     const InputSelection& selection,
                                                     const CScript& change_script, CAmount change_amount,
                                                     CAmount min_viable_change)
{
    // The user's destination takes the change as one output, even when coins of both forms are
    // spent.
    if (!std::holds_alternative<CNoDestination>(coin_control.m_change_dest)) {
        return std::vector<CTxOut>{{change_amount, change_script}};
    }
    const auto selected = SelectedByForm(wallet, selection);
    if (!selected) return util::OutcomeErrorText(selected);
    const auto change = SplitChange(*selected, change_amount, min_viable_change);
    if (!change) return util::OutcomeErrorText(change);

    const ChangeAddresses addresses{wallet, selection};
    std::vector<CTxOut> outputs;
    // Addresses are asked for just when a share is left, so a dropped share does not use one up.
    if (change->native > 0) {
        const auto script = addresses.Native();
        if (!script) return util::OutcomeErrorText(script);
        outputs.emplace_back(change->native, *script);
    }
    if (change->wrapped > 0) {
        const auto script = addresses.Wrapped();
        if (!script) return util::OutcomeErrorText(script);
        outputs.emplace_back(change->wrapped, *script);
    }
    // May be empty: a change of 400 from equal amounts gives 200 each, and with 300 as the least
    // viable both go to the fee.
    return outputs;
}

// Gives amount * numerator / denominator, rounded down. The checks come first because they rule
// out division by zero and negative shares.
util::Outcome<CAmount> ProportionalAmount(CAmount amount, CAmount numerator, CAmount denominator)
{
    const auto refuse = [](const char* format, CAmount value) {
        return UntranslatedString(formatString(tinyformat::RuntimeFormat{format}, FormatCoinAmount(value)));
    };
    if (amount < 0) {
        return refuse("Quorvane proportional amount failed: amount is negative: amount=%s", amount);
    }
    if (numerator < 0) {
        return refuse("Quorvane proportional amount failed: numerator is negative: numerator=%s", numerator);
    }
    if (denominator <= 0) {
        return refuse("Quorvane proportional amount failed: denominator is non-positive: denominator=%s",
                      denominator);
    }
    // The product needs more than 64 bits: two amounts of 2,000,000,000,000,000 multiply to 4 *
    // 10^30, while CAmount ends near 9.2 * 10^18.
    const __int128 share = static_cast<__int128>(amount) * numerator / denominator;
    // The numerator may exceed the denominator, so the share can be larger than the amount and has
    // to be checked before it is narrowed.
    if (share > std::numeric_limits<CAmount>::max()) {
        return UntranslatedString(formatString(
            "Quorvane proportional amount overflow: amount=%s numerator=%s denominator=%s",
            FormatCoinAmount(amount), FormatCoinAmount(numerator), FormatCoinAmount(denominator)));
    }
    return static_cast<CAmount>(share);
}

util::Outcome<void> CheckP2QROutputForms(const std::vector<CTxOut>& outputs)
{
    for (const CTxOut& output : outputs) {
        // ScriptP2QRDomain would turn these witness forms down as well; they are matched first to
        // give the user a more exact message.
        switch (MatchScriptTemplate(output.scriptPubKey)) {
        case ScriptTemplateType::WITNESS_V1_TAPROOT:
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet attempted to create Taproot output. Refusing transaction."));
        case ScriptTemplateType::WITNESS_V0_SCRIPTHASH:
        case ScriptTemplateType::WITNESS_V0_KEYHASH:
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet attempted to create SegWit output. Refusing transaction."));
        default: break;
        }
        if (ScriptP2QRDomain(output.scriptPubKey) == P2QRDomain::NOT_P2QR) {
            return TranslatedLiteralToBilingual(
                Tr("Quorvane wallet attempted to create a non-P2QR output. Refusing transaction."));
        }
    }
    return {};
}

} // namespace wallet
