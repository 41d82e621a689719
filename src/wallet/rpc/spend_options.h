// The arguments that all spending methods have in common. What is not sound throws an error object.
#pragma once

#include "address/destination.h"
#include "primitives/amount.h"
#include "rpc/framework/method_description.h"
#include "wallet/spend/transaction_building.h"
#include "json/univalue.h"

#include <set>
#include <string>
#include <utility>
#include <vector>

namespace wallet {

class CoinControlSettings;
class CWallet;

// Null stands for an argument that was not given. A fee rate in quarks per virtual byte makes the payment
// replaceable, unless the settings say already whether it is; with `override_min_fee` it counts even below
// the minimum.
void ApplyFeeInstructions(const CWallet& wallet, CoinControlSettings& settings, const UniValue& conf_target,
                          const UniValue& estimate_mode, const UniValue& fee_rate, bool override_min_fee);
// Takes "maxconf" from the options, after "minconf".
void ApplyMaxDepth(CoinControlSettings& settings, const UniValue& options);
// Puts the fee arguments into the options, where they may stand instead.
void MergeFeeArguments(const UniValue& conf_target, const UniValue& estimate_mode, const UniValue& fee_rate,
                       UniValue& options);
void RejectOldOptionNames(const UniValue& options);
// Puts the inputs that bring a weight into the options.
void CollectInputWeights(const UniValue& inputs, UniValue& options);

// Positions of outputs, which the instructions name by number or by destination.
std::set<int> ParseSubtractFeeOutputs(const UniValue& instructions,
                                      const std::vector<std::string>& destinations);
std::vector<SpendRecipient> BuildRecipients(const std::vector<std::pair<TxDestination, CAmount>>& outputs,
                                            const std::set<int>& subtract_fee_outputs);

// ---- Descriptions ----

RPCArg ConfTargetArg(RPCArgSettings settings = {});
RPCArg EstimateModeArg(RPCArgSettings settings = {});
RPCArg FeeRateArg(RPCArgSettings settings = {});
// The old way to say it.
RPCArg FeePerKvBArg();
// The two forms of an element of "outputs".
std::vector<RPCArg> OutputsArgument();

} // namespace wallet
