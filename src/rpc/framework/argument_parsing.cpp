/*
 * Converts JSON arguments of RPC methods into checked C++ values. The parsers share one way out:
 * Refuse throws an error object, so a caller that gets a value back needs no further test of what
 * was checked here. The Field variants look up a member and pass it to the matching Value variant,
 * with the key as the name in errors. Two functions at the end instead map internal error codes to
 * RPC codes and return the object for the caller to throw.
 */
#include "rpc/framework/argument_parsing.h"

#include "codec/hex_decoding.h"
#include "common/messages.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <algorithm>

namespace {

// Counts positions with both ends included.
constexpr int64_t MAX_RANGE_POSITIONS = 1'000'000;

// The format type carries the number of arguments, which ties the placeholders to what is passed.
// Because this does not return, functions with a result, such as ReadRange, may end in a call to
// it.
template <typename... Args>
[[noreturn]] void Refuse(RPCErrorCode code, tinyformat::FormatLiteral<sizeof...(Args)> format,
                         const Args&... args)
{
    throw JSONRPCErrorObject(code, tinyformat::formatString(format, args...));
}

[[noreturn]] void RefuseNoHex(std::string_view name, const std::string& text)
{
    Refuse(RPC_INVALID_PARAMETER, "%s must be hexadecimal string (not '%s')", name, text);
}

void CheckMemberType(const UniValue& member, const std::string& key, const ExpectedValueType& expected)
{
    if (expected.any || member.GetType() == expected.type) return;
    Refuse(RPC_TYPE_ERROR, "JSON value of type %s for field %s is not of expected type %s",
           UniValue::TypeName(member.GetType()), key, UniValue::TypeName(expected.type));
}

// A lone number is the end of a range from 0. A negative one passes here and is refused by
// ParseDescriptorRangeValue; for a pair, the two checks below already ensure 0 <= begin <= end.
std::pair<int64_t, int64_t> ReadRange(const UniValue& value)
{
    if (value.IsNumber()) return {0, value.get_int<int64_t>()};
    if (value.IsArray() && value.size() == 2 && value[size_t{0}].IsNumber() && value[1].IsNumber()) {
        const auto begin = value[size_t{0}].get_int<int64_t>();
        const auto end = value[1].get_int<int64_t>();
        if (begin > end) {
            Refuse(RPC_INVALID_PARAMETER, "Range specified as [begin,end] must not have begin after end");
        }
        if (begin < 0) Refuse(RPC_INVALID_PARAMETER, "Range should be greater or equal than 0");
        return {begin, end};
    }
    Refuse(RPC_INVALID_PARAMETER, "Range must be specified as end or as [begin,end]");
}

// Codes not named here fall back to the general verification error, so a new PsbtErrorCode
// compiles without an entry but reports only that.
RPCErrorCode CodeOf(PsbtErrorCode code)
{
    switch (code) {
    case PsbtErrorCode::SIGHASH_MISMATCH: return RPC_DESERIALIZATION_ERROR;
    case PsbtErrorCode::UNSUPPORTED:
    case PsbtErrorCode::P2QR_UNSUPPORTED: return RPC_INVALID_PARAMETER;
    default: return RPC_VERIFY_ERROR;
    }
}

RPCErrorCode CodeOf(TxSubmitError code)
{
    switch (code) {
    case TxSubmitError::ALREADY_IN_UTXO_SET: return RPC_TRANSACTION_ALREADY_IN_UTXO_SET;
    case TxSubmitError::MEMPOOL_REJECTED: return RPC_VERIFY_REJECTED;
    default: return RPC_VERIFY_ERROR;
    }
}

} // namespace

// Works on the number's own text and not on a floating-point value, so no digit is lost to
// rounding. The result counts units of the last allowed decimal: "1.5" gives 150,000,000 with 8
// decimals and 1500 with 3.
CAmount AmountFromUniValue(const UniValue& value, int decimals)
{
    if (!value.IsNumber() && !value.IsString()) {
        Refuse(RPC_TYPE_ERROR, "Amount is not a number or string");
    }
    CAmount amount;
    if (!ParseScaledDecimal(value.IsNumber() ? value.get_number_text() : value.get_str(), decimals,
                            &amount)) {
        Refuse(RPC_TYPE_ERROR, "Invalid amount");
    }
    // The range is tested after scaling, as the limits apply to the smallest units.
    if (!MoneyRange(amount)) Refuse(RPC_TYPE_ERROR, "Amount out of range");
    return amount;
}

CFeeRatePerKvB FeeRateFromUniValue(const UniValue& value)
{
    const CAmount per_kvb = AmountFromUniValue(value);
    // The bound itself is refused: 0.99999999 gives 99,999,999 units and passes, 1 does not.
    if (per_kvb >= COIN) {
        Refuse(RPC_INVALID_PARAMETER, "Fee rates larger than or equal to 1%s/kvB are not accepted",
               COIN_NAME);
    }
    return CFeeRatePerKvB{per_kvb};
}

// Null is handled before the text is read, since it means that the argument was left out and not
// that it has a wrong type.
int ParseSighashName(const UniValue& value)
{
    if (value.IsNull()) return 0;
    const util::Outcome<int> type = SighashFromString(value.get_str());
    if (!type) Refuse(RPC_INVALID_PARAMETER, "%s", OutcomeErrorText(type).untranslated);
    return *type;
}

// Where booleans are allowed, false becomes 0 and true becomes 1. Integers are passed on without a
// range check, so the method must cope with levels it does not know.
int ParseVerbosityValue(const UniValue& value, int default_verbosity, bool allow_bool)
{
    if (value.IsNull()) return default_verbosity;
    if (!value.IsBool()) return value.get_int<int>();
    if (!allow_bool) Refuse(RPC_TYPE_ERROR, "Verbosity was boolean but only integer allowed");
    return value.get_bool();
}

unsigned int ParseConfirmationTarget(const UniValue& value, unsigned int max_target)
{
    const int target = value.get_int<int>();
    // The test for less than 1 must come first: cast to unsigned, -1 would be 4,294,967,295.
    if (target < 1 || static_cast<unsigned int>(target) > max_target) {
        Refuse(RPC_INVALID_PARAMETER, "Invalid conf_target, must be between %u and %u", 1, max_target);
    }
    return target;
}

std::vector<unsigned char> ParseHexValue(const UniValue& value, std::string_view name)
{
    // The conditional makes a temporary string in both cases, and the reference keeps it alive
    // until the function ends. A value of another type counts as an empty text here and does not
    // raise a type error.
    const std::string& text = value.IsString() ? value.get_str() : std::string{};
    if (!IsHexString(text)) RefuseNoHex(name, text);
    return ParseHexBytes(text);
}

std::vector<unsigned char> ParseHexField(const UniValue& object, std::string_view key)
{
    return ParseHexValue(object[key], key);
}

uint256 ParseHashValue(const UniValue& value, std::string_view name)
{
    // Two digits per byte: 32 bytes make 64 digits. The length is tested before the digits, so a
    // shortened hash gets an error that states its length.
    constexpr size_t DIGITS = 2 * uint256::WIDTH;
    const std::string& text = value.get_str();
    if (text.size() != DIGITS) {
        Refuse(RPC_INVALID_PARAMETER, "%s must be of length %d (not %d, for '%s')", name, DIGITS, text.size(),
               text);
    }
    const std::optional<uint256> hash = ParseUint256Hex(text);
    if (!hash) RefuseNoHex(name, text);
    return *hash;
}

uint256 ParseHashField(const UniValue& object, std::string_view key)
{
    return ParseHashValue(object[key], key);
}

// The checks build on each other: digits first, then 66 or 130 of them for 33 or 65 bytes, and
// only then whether the bytes name a point on the curve. The local `refuse` throws, so no later
// check sees input that failed an earlier one.
CPubKey HexToPublicKey(const std::string& hex)
{
    const auto refuse = [&hex](const char* reason) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Pubkey \"%s\" %s", hex, reason);
    };
    if (!IsHexString(hex)) refuse("must be a hex string");
    if (hex.size() != 2 * CPubKey::COMPRESSED_SIZE && hex.size() != 2 * CPubKey::SIZE) {
        refuse("must have a length of either 33 or 65 bytes");
    }
    const CPubKey key{ParseHexBytes(hex)};
    if (!key.ParsesOnCurve()) refuse("must be cryptographically valid.");
    return key;
}

// A member that is null counts as missing. Without allow_null each key of the table must therefore
// have a value, even one whose type may be anything.
void CheckObjectKeyTypes(const UniValue& object, const std::map<std::string, ExpectedValueType>& expected,
                         bool allow_null, bool strict)
{
    for (const auto& [key, type] : expected) {
        const UniValue& member = object[key];
        if (!member.IsNull()) {
            CheckMemberType(member, key, type);
        } else if (!allow_null) {
            Refuse(RPC_TYPE_ERROR, "Missing %s", key);
        }
    }
    // The first loop looks only at keys of the table. Finding surplus members takes this second
    // pass over the object itself.
    if (!strict) return;
    for (const auto& [key, value] : object.get_object()) {
        if (!expected.contains(key)) Refuse(RPC_TYPE_ERROR, "Unexpected key %s", key);
    }
}

std::pair<int64_t, int64_t> ParseDescriptorRangeValue(const UniValue& value)
{
    const auto [begin, end] = ReadRange(value);
    // The shift refuses ends from 2^31 on, so 2,147,483,647 is the last that passes. This also
    // keeps the sum in the next check far from overflow.
    if (end < 0 || end >> 31 != 0) Refuse(RPC_INVALID_PARAMETER, "End of range is too high");
    // [0, 999999] holds exactly 1,000,000 positions and passes; [0, 1000000] holds one more and is
    // refused.
    if (end >= begin + MAX_RANGE_POSITIONS) Refuse(RPC_INVALID_PARAMETER, "Range is too large");
    return {begin, end};
}

UniValue JSONRPCPsbtErrorObject(PsbtErrorCode code)
{
    return JSONRPCErrorObject(CodeOf(code), common::PsbtErrorText(code).untranslated);
}

UniValue JSONRPCTxSubmitErrorObject(TxSubmitError code, const std::string& text)
{
    return JSONRPCErrorObject(CodeOf(code),
                              text.empty() ? common::TransactionErrorText(code).untranslated : text);
}
