// Adds inputs, change and a fee to a transaction, as its caller's options say.
#pragma once

#include "primitives/transaction.h"
#include "rpc/framework/method_description.h"
#include "wallet/spend/transaction_building.h"
#include "json/univalue.h"

#include <string>
#include <vector>

namespace wallet {

class CoinControlSettings;
class CWallet;

// The transaction has inputs, but no outputs: they come from the recipients. The options are an object, or null,
// or a flag that stands for "include_watching"; they go into the settings.
BuiltTransaction FundTransaction(CWallet& wallet, const CMutableTransaction& tx,
                                 const std::vector<SpendRecipient>& recipients, const UniValue& options,
                                 CoinControlSettings& settings, bool override_min_fee);

// ---- Descriptions of options that several methods have ----

// How the fee is chosen, and what foreign inputs are solved with.
std::vector<RPCArg> FundingOptionsArguments();
// Which coins may be chosen.
std::vector<RPCArg> CoinChoiceArguments(RPCArg add_inputs);
// `element` describes one input.
RPCArg InputsArgument(std::string description, RPCArg::Fallback fallback, std::vector<RPCArg> element);
std::vector<RPCArg> InputElement(const std::string& sequence_hint);
RPCArg InputWeightArg(RPCArg::Fallback fallback, const std::string& which_signatures);
RPCArg ChangeTypeArg(const std::string& address_option, const std::string& types);
RPCArg IncludeWatchingArg(const std::string& name, const std::string& description);
RPCArg SubtractFeeArg(const std::string& name, const std::string& which_outputs);
RPCArg MaxTxWeightArg();
inline constexpr const char* ONLY_SOLVABLE_NOTE{
    "\nOnly solvable inputs can be used. Watch-only destinations are solvable if the public key and/or output "
    "script was imported,\ne.g. with 'importpubkey' or 'importmulti' with the 'pubkeys' or 'desc' field."};

} // namespace wallet
