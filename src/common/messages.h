#pragma once

#include "common/message_codes.h"
#include "util/translation.h"

#include <array>
#include <string>
#include <string_view>
#include <utility>

// Texts that node, wallet and RPC show alike.
namespace common {

// The modes that users can name.
inline constexpr std::array<std::pair<std::string_view, FeeMode>, 3> FeeModeTable{{
    {"unset", FeeMode::UNSET},
    {"economical", FeeMode::ECONOMICAL},
    {"conservative", FeeMode::CONSERVATIVE},
}};

// In any letter case. An unknown name leaves `mode` as it was.
bool ParseFeeMode(std::string_view name, FeeMode& mode);
std::string FeeModeNames(std::string_view delimiter);
// `default_info` says which mode applies when none is chosen.
std::string FeeModeDescription(const std::pair<std::string_view, FeeMode>& entry,
                               std::string_view default_info);
std::string FeeModesHelp(std::string_view default_info);
std::string InvalidFeeModeError();

std::string FeeReasonText(FeeEstimateReason reason);
bilingual_str PsbtErrorText(PsbtErrorCode code);
bilingual_str TransactionErrorText(TxSubmitError code);

// These two take the option with its dash.
bilingual_str AmountTooHighWarning(const std::string& option);
bilingual_str InvalidPortError(const std::string& option, const std::string& value);
// And these two without.
bilingual_str UnresolvableAddressError(const std::string& option, const std::string& value);
bilingual_str InvalidAmountError(const std::string& option, const std::string& value);

} // namespace common
