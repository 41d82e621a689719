#pragma once

#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "script/standard_limits.h"
#include "script/templates.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CCoinsViewCache;
class CTransaction;
struct CTxOut;

// Which transactions the node relays, beyond what the rules of the network demand.

// Reasons of IsStandardTransaction that are no refusal yet: whether the size is allowed depends on the spent
// outputs.
inline constexpr std::string_view SCRIPTSIG_SIZE_DEFERRED{"p2qr-scriptsig-size-deferred"};
inline constexpr std::string_view TX_SIZE_DEFERRED{"p2qr-tx-size-deferred"};

// The value below which spending the output would cost more than it brings; 0 for one that is never spent.
CAmount DustThresholdFor(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate);
bool IsDustOutput(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate);
// Positions of the dust outputs.
std::vector<uint32_t> GetDustOutputs(const CTransaction& tx, CFeeRatePerKvB dust_relay_feerate);

// Without a limit for null-data scripts none of them is standard.
bool IsStandardOutput(const CScript& script, const std::optional<uint32_t>& max_datacarrier_bytes,
                      ScriptTemplateType& type);

// Looks at the transaction alone. On false `reason` tells the first rule that failed.
bool IsStandardTransaction(const CTransaction& tx, const std::optional<uint32_t>& max_datacarrier_bytes,
                           bool permit_bare_multisig, CFeeRatePerKvB dust_relay_feerate, std::string& reason);
// What SCRIPTSIG_SIZE_DEFERRED left unexamined, for a transaction whose long input scripts are allowed.
bool IsStandardApartFromSize(const CTransaction& tx, const std::optional<uint32_t>& max_datacarrier_bytes,
                             bool permit_bare_multisig, CFeeRatePerKvB dust_relay_feerate,
                             std::string& reason);

// Needs every coin that the transaction spends.
bool InputsAreStandard(const CTransaction& tx, const CCoinsViewCache& coins);
