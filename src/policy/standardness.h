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

// What users can set of it. The rules of the network forbid null-data outputs and bare multisig ones anyway.
struct RelayPolicy {
    CFeeRatePerKvB dust_relay_feerate{3'000};
    // The largest null-data output script; without a value none is standard.
    std::optional<uint32_t> max_datacarrier_bytes{83};
    bool permit_bare_multisig{true};
};

// Reasons of IsStandardTransaction that are no refusal yet: whether the size is allowed depends on the spent
// outputs.
inline constexpr std::string_view SCRIPTSIG_SIZE_DEFERRED{"p2qr-scriptsig-size-deferred"};
inline constexpr std::string_view TX_SIZE_DEFERRED{"p2qr-tx-size-deferred"};

// The value below which spending the output would cost more than it brings; 0 for one that is never spent.
CAmount DustThresholdFor(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate);
bool IsDustOutput(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate);
// Positions of the dust outputs.
std::vector<uint32_t> GetDustOutputs(const CTransaction& tx, CFeeRatePerKvB dust_relay_feerate);

bool IsStandardOutput(const CScript& script, const RelayPolicy& policy, ScriptTemplateType& type);

// Looks at the transaction alone. On false `reason` tells the first rule that failed.
bool IsStandardTransaction(const CTransaction& tx, const RelayPolicy& policy, std::string& reason);
// What SCRIPTSIG_SIZE_DEFERRED left unexamined, for a transaction whose long input scripts are allowed.
bool IsStandardApartFromSize(const CTransaction& tx, const RelayPolicy& policy, std::string& reason);

// Needs every coin that the transaction spends.
bool InputsAreStandard(const CTransaction& tx, const CCoinsViewCache& coins);
