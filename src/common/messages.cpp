#include "common/messages.h"

#include "util/checks.h"
#include "util/text.h"

#include <ranges>
#include <span>

using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace common {

namespace {

constexpr std::array<std::string_view, 9> FEE_REASONS{
    "None",
    "Half Target 60% Threshold",
    "Target 85% Threshold",
    "Double Target 95% Threshold",
    "Conservative Double Target longer horizon",
    "Mempool Min Fee",
    "PayTxFee set",
    "Fallback fee",
    "Minimum Required Fee",
};

constexpr std::array<std::string_view, 6> PSBT_ERRORS{
    "Inputs missing or spent",
    "Specified sighash value does not match value stored in PSBT",
    "External signer not found",
    "External signer failed to sign",
    "Signer does not support PSBT",
    "Native P2QR (post-quantum, ML-DSA-87) inputs are not supported in PSBT. Spend them directly with "
    "sendtoaddress/sendmany (single-key), or the vault-payment flow (P2QR multisig).",
};

constexpr std::array<std::string_view, 8> SUBMIT_ERRORS{
    "No error",
    "Inputs missing or spent",
    "Transaction outputs already in utxo set",
    "Transaction rejected by mempool",
    "Mempool internal error",
    "Fee exceeds maximum configured by user (e.g. -maxtxfee, maxfeerate)",
    "Unspendable output exceeds maximum configured by user (maxburnamount)",
    "Transaction rejected due to invalid package",
};

bilingual_str TextOf(std::span<const std::string_view> texts, size_t code)
{
    FATAL_CHECK(code < texts.size());
    return UntranslatedString(std::string{texts[code]});
}

} // namespace

bool ParseFeeMode(std::string_view name, FeeMode& mode)
{
    const std::string wanted = LowercaseAscii(name);
    for (const auto& [known, known_mode] : FeeModeTable) {
        if (known != wanted) continue;
        mode = known_mode;
        return true;
    }
    return false;
}

std::string FeeModeNames(std::string_view delimiter)
{
    return JoinTexts(FeeModeTable | std::views::keys, delimiter);
}

std::string FeeModeDescription(const std::pair<std::string_view, FeeMode>& entry,
                               std::string_view default_info)
{
    const auto& [name, mode] = entry;
    switch (mode) {
    case FeeMode::UNSET: return formatString("%s means no mode set (%s). \n", name, default_info);
    case FeeMode::ECONOMICAL:
        return formatString("%s estimates use a shorter time horizon, making them more\n"
                            "responsive to short-term drops in the prevailing fee market. This mode\n"
                            "potentially returns a lower fee rate estimate.\n",
                            name);
    case FeeMode::CONSERVATIVE:
        return formatString("%s estimates use a longer time horizon, making them\n"
                            "less responsive to short-term drops in the prevailing fee market. This mode\n"
                            "potentially returns a higher fee rate estimate.\n",
                            name);
    case FeeMode::PER_KVB:
    case FeeMode::PER_VB: break;
    }
    FATAL_CHECK(false);
    return {};
}

std::string FeeModesHelp(std::string_view default_info)
{
    std::string descriptions;
    for (const auto& entry : FeeModeTable) descriptions += FeeModeDescription(entry, default_info);
    return formatString("%s \n%s", FeeModeNames(", "), descriptions);
}

std::string InvalidFeeModeError()
{
    return "Invalid estimate_mode parameter, must be one of: \"" + FeeModeNames("\", \"") + "\"";
}

std::string FeeReasonText(FeeEstimateReason reason)
{
    const auto code = static_cast<size_t>(reason);
    return std::string{code < FEE_REASONS.size() ? FEE_REASONS[code] : "Unknown"};
}

bilingual_str PsbtErrorText(PsbtErrorCode code) { return TextOf(PSBT_ERRORS, static_cast<size_t>(code)); }

bilingual_str TransactionErrorText(TxSubmitError code)
{
    return TextOf(SUBMIT_ERRORS, static_cast<size_t>(code));
}

bilingual_str AmountTooHighWarning(const std::string& option)
{
    return formatBilingual(Tr("%s is set very high!"), option);
}

bilingual_str InvalidPortError(const std::string& option, const std::string& value)
{
    return formatBilingual(Tr("Invalid port specified in %s: '%s'"), option, value);
}

bilingual_str UnresolvableAddressError(const std::string& option, const std::string& value)
{
    return formatBilingual(Tr("Cannot resolve -%s address: '%s'"), option, value);
}

bilingual_str InvalidAmountError(const std::string& option, const std::string& value)
{
    return formatBilingual(Tr("Invalid amount for -%s=<amount>: '%s'"), option, value);
}

} // namespace common
