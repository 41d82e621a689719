// Typed values from the JSON arguments of RPC methods. What is not sound throws an error object.
#pragma once

#include "common/message_codes.h"
#include "keys/public_key.h"
#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "rpc/framework/method_description.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A number or a text, with at most that many decimals: 8 for ZEMT, 3 for quarks per virtual byte.
CAmount AmountFromUniValue(const UniValue& value, int decimals = 8);
// In ZEMT per 1,000 virtual bytes, below 1.
CFeeRatePerKvB FeeRateFromUniValue(const UniValue& value);
// Null gives the default type, 0.
int ParseSighashName(const UniValue& value);
int ParseVerbosityValue(const UniValue& value, int default_verbosity, bool allow_bool);
unsigned int ParseConfirmationTarget(const UniValue& value, unsigned int max_target);

// Errors call the value by `name`.
std::vector<unsigned char> ParseHexValue(const UniValue& value, std::string_view name);
std::vector<unsigned char> ParseHexField(const UniValue& object, std::string_view key);
uint256 ParseHashValue(const UniValue& value, std::string_view name);
uint256 ParseHashField(const UniValue& object, std::string_view key);
CPubKey HexToPublicKey(const std::string& hex);

// What a member of an object must be.
struct ExpectedValueType {
    bool any{false};
    UniValue::Type type{UniValue::Type::Null};

    ExpectedValueType() : any{true} {}
    ExpectedValueType(UniValue::Type expected) : type{expected} {}
};

// With `strict`, members that the table does not name are refused.
void CheckObjectKeyTypes(const UniValue& object, const std::map<std::string, ExpectedValueType>& expected,
                         bool allow_null = false, bool strict = false);

// [begin, end], both included, or only the end. At most 1,000,000 positions.
std::pair<int64_t, int64_t> ParseDescriptorRangeValue(const UniValue& value);

// Error objects for the caller to throw.
UniValue JSONRPCPsbtErrorObject(PsbtErrorCode code);
// With the code's own text unless one is given.
UniValue JSONRPCTxSubmitErrorObject(TxSubmitError code, const std::string& text = "");
