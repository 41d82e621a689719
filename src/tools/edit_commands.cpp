/*
 * Turns the text of each editing command into a change of a transaction or of the JSON registers.
 * The functions that add an output cut the text at colons, read the amount, build a script and
 * append the result; those that take flags pass the script through WrapScript first. Bad input
 * ends in Fail, which throws. The change itself comes last in each function, so a command that
 * throws on its input leaves the transaction and the registers as they were.
 */
#include "tools/edit_commands.h"

#include "address/address_text.h"
#include "address/destination.h"
#include "codec/hex_decoding.h"
#include "keys/public_key.h"
#include "script/templates.h"
#include "system/files.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/paths.h"
#include "util/text.h"
#include "util/uint256.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <limits>
#include <memory>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

namespace {

// No block could hold a transaction with more outputs.
constexpr int64_t MAX_OUTPUT_INDEX = 3'555'555;
// BIP 125 counts an input as replaceable when its sequence number is at most this value.
constexpr uint32_t SEQUENCE_REPLACEABLE = CTxIn::SEQUENCE_FINAL - 2;

[[noreturn]] void Fail(const std::string& message) { throw std::runtime_error{message}; }

// An index below `count`.
size_t ParseIndex(const std::string& value, size_t count, std::string_view kind)
{
    int64_t index;
    // With three inputs, 0 to 2 pass; with none, every index is refused.
    if (!ParseDecimalI64(value, &index) || index < 0 || static_cast<uint64_t>(index) >= count) {
        Fail(tinyformat::formatString("Invalid TX %s index '%s'", kind, value));
    }
    return static_cast<size_t>(index);
}

CPubKey ParsePubKey(std::string_view hex)
{
    const CPubKey key{ParseHexBytes(hex)};
    if (!key.ParsesOnCurve()) Fail("invalid TX output pubkey");
    return key;
}

// The letters count wherever they stand, so "SW" means the same as "WS"; the empty default sets
// neither.
struct WrapFlags {
    bool witness;
    bool script_hash;

    explicit WrapFlags(std::string_view text = {})
        : witness{text.find('W') != text.npos}, script_hash{text.find('S') != text.npos}
    {
    }
};

void RequireCompressed(const CPubKey& key)
{
    if (!key.IsCompressed()) Fail("Uncompressed pubkeys are not useable for SegWit outputs");
}

CScript WrapScript(CScript script, WrapFlags flags)
{
    // The witness step comes first: with both flags, the script hash then covers the short witness
    // program and not the script itself, and the size limit below applies to that program.
    if (flags.witness) script = ScriptForDestination(WitnessV0ScriptHash{script});
    if (!flags.script_hash) return script;
    // Spending a pay-to-script-hash output pushes the redeem script as one stack element, so a
    // script above the element limit could never be spent.
    if (script.size() > SCRIPT_ELEMENT_MAX_BYTES) {
        Fail(tinyformat::formatString("redeemScript exceeds size limit: %d > %d", script.size(),
                                      SCRIPT_ELEMENT_MAX_BYTES));
    }
    return ScriptForDestination(ScriptHash{script});
}

// The two sides of the first ":"; neither may be empty.
std::pair<std::string, std::string> SplitRegister(const std::string& value, const char* error)
{
    const size_t colon = value.find(':');
    if (colon == value.npos || colon == 0 || colon + 1 == value.size()) Fail(error);
    // JSON has colons of its own, which stay in the second part: a:{"b":1} gives a and {"b":1}.
    return {value.substr(0, colon), value.substr(colon + 1)};
}

} // namespace

CAmount TxToolParseOutputValue(std::string_view text)
{
    const std::optional<CAmount> amount{ParseCoinAmount(text)};
    if (!amount) Fail("invalid TX output value");
    return *amount;
}

uint32_t TxToolParseUInt32(std::string_view text, std::string_view error)
{
    const auto number = ParseIntegral<uint32_t>(TrimWhitespace(text));
    if (!number) Fail(tinyformat::formatString("%s '%s'", error, text));
    return *number;
}

void SetTxVersion(CMutableTransaction& tx, const std::string& value)
{
    uint32_t version;
    if (!ParseDecimalU32(value, &version) || version < 1 || version > 3) {
        Fail(tinyformat::formatString("Invalid TX version requested: '%s'", value));
    }
    tx.version = version;
}

void SetTxLockTime(CMutableTransaction& tx, const std::string& value)
{
    // Reading into 64 bits lets the range test see what would not fit: 4294967295 passes,
    // 4294967296 is refused.
    int64_t lock_time;
    if (!ParseDecimalI64(value, &lock_time) || lock_time < 0 ||
        lock_time > std::numeric_limits<uint32_t>::max()) {
        Fail(tinyformat::formatString("Invalid TX locktime requested: '%s'", value));
    }
    tx.nLockTime = static_cast<uint32_t>(lock_time);
}

void MakeTxReplaceable(CMutableTransaction& tx, const std::string& value)
{
    const auto opt_in = [](CTxIn& input) {
        // Lowers a sequence number but never raises one: a final input goes to
        // SEQUENCE_REPLACEABLE, while one at 10 keeps its 10.
        input.nSequence = std::min(input.nSequence, SEQUENCE_REPLACEABLE);
    };
    // No value means all inputs, which for a transaction without any does nothing; an index would
    // throw there.
    if (value.empty()) {
        std::for_each(tx.vin.begin(), tx.vin.end(), opt_in);
    } else {
        opt_in(tx.vin[ParseIndex(value, tx.vin.size(), "input")]);
    }
}

void DeleteTxInput(CMutableTransaction& tx, const std::string& value)
{
    // Later inputs move down by one, so after input 0 is deleted the next command has to name the
    // former input 1 as 0.
    tx.vin.erase(tx.vin.begin() + ParseIndex(value, tx.vin.size(), "input"));
}

void DeleteTxOutput(CMutableTransaction& tx, const std::string& value)
{
    tx.vout.erase(tx.vout.begin() + ParseIndex(value, tx.vout.size(), "output"));
}

void AddTxInput(CMutableTransaction& tx, const std::string& value)
{
    const auto pieces = SplitText(value, ':');
    if (pieces.size() < 2) Fail("TX input missing separator");
    const auto txid = ParseUint256Hex(pieces[0]);
    if (!txid) Fail("invalid TX input txid");
    int64_t index;
    if (!ParseDecimalI64(pieces[1], &index) || index < 0 || index > MAX_OUTPUT_INDEX) {
        Fail(tinyformat::formatString("invalid TX input vout '%s'", pieces[1]));
    }
    // Without a third piece the input gets the final sequence number, so a replaceable command has
    // to come after this one to affect it.
    const uint32_t sequence =
        pieces.size() > 2 ? TxToolParseUInt32(pieces[2], "invalid TX sequence id") : CTxIn::SEQUENCE_FINAL;
    tx.vin.emplace_back(*txid, static_cast<uint32_t>(index), CScript{}, sequence);
}

void AddTxAddressOutput(CMutableTransaction& tx, const std::string& value)
{
    const auto pieces = SplitText(value, ':');
    if (pieces.size() != 2) Fail("TX output missing or too many separators");
    const CAmount amount = TxToolParseOutputValue(pieces[0]);
    const TxDestination destination{ParseAddress(pieces[1])};
    if (!DestinationHasAddress(destination)) Fail("invalid TX output address");
    tx.vout.emplace_back(amount, ScriptForDestination(destination));
}

void AddTxPubKeyOutput(CMutableTransaction& tx, const std::string& value)
{
    const auto pieces = SplitText(value, ':');
    if (pieces.size() < 2 || pieces.size() > 3) Fail("TX output missing or too many separators");
    const CAmount amount = TxToolParseOutputValue(pieces[0]);
    const CPubKey key{ParsePubKey(pieces[1])};
    WrapFlags flags{pieces.size() == 3 ? pieces[2] : std::string_view{}};
    CScript script{ScriptForRawPubKey(key)};
    if (flags.witness) {
        RequireCompressed(key);
        // A single key has a witness form of its own.
        script = ScriptForDestination(WitnessV0KeyHash{key});
        // The script already is a witness program. With the flag left set, WrapScript would hash
        // it into a second one.
        flags.witness = false;
    }
    tx.vout.emplace_back(amount, WrapScript(std::move(script), flags));
}

void AddTxMultisigOutput(CMutableTransaction& tx, const std::string& value)
{
    const auto pieces = SplitText(value, ':');
    if (pieces.size() < 3) Fail("Not enough multisig parameters");
    const CAmount amount = TxToolParseOutputValue(pieces[0]);
    const uint32_t required = TxToolParseUInt32(pieces[1], "invalid multisig required number");
    const uint32_t total = TxToolParseUInt32(pieces[2], "invalid multisig total number");
    // Keys take the places from 3 up to end_of_keys. In 1:2:3:A:B:C:W the total is 3, so
    // end_of_keys is 6, the keys sit at 3 to 5 and the flags at 6. The sum is made in 64 bits
    // because a total of 4294967295 would wrap to 2 in 32 bits and pass the next test.
    const uint64_t end_of_keys = uint64_t{total} + 3;
    if (pieces.size() < end_of_keys) Fail("incorrect number of multisig pubkeys");
    if (required < 1 || total > MULTISIG_MAX_KEYS || total < required) {
        Fail(tinyformat::formatString("multisig parameter mismatch. Required %d of %dsignatures.", required,
                                      total));
    }
    std::vector<CPubKey> keys;
    for (size_t i = 3; i < end_of_keys; ++i) keys.push_back(ParsePubKey(pieces[i]));
    if (pieces.size() > end_of_keys + 1) Fail("Too many parameters");
    const WrapFlags flags{pieces.size() > end_of_keys ? pieces.back() : std::string_view{}};
    if (flags.witness) std::for_each(keys.begin(), keys.end(), RequireCompressed);
    tx.vout.emplace_back(amount, WrapScript(MultisigScript(static_cast<int>(required), keys), flags));
}

void AddTxScriptOutput(CMutableTransaction& tx, const std::string& value)
{
    const auto pieces = SplitText(value, ':');
    if (pieces.size() < 2) Fail("TX output missing separator");
    const CAmount amount = TxToolParseOutputValue(pieces[0]);
    CScript script{ParseScriptAsm(pieces[1])};
    const WrapFlags flags{pieces.size() == 3 ? pieces[2] : std::string_view{}};
    if (script.size() > SCRIPT_MAX_BYTES) {
        Fail(tinyformat::formatString("script exceeds size limit: %d > %d", script.size(), SCRIPT_MAX_BYTES));
    }
    tx.vout.emplace_back(amount, WrapScript(std::move(script), flags));
}

void AddTxDataOutput(CMutableTransaction& tx, const std::string& value)
{
    const size_t colon = value.find(':');
    if (colon == 0) Fail("TX output value not specified");
    // A value without a colon is all data and pays 0: 0.5:abcd carries 0.5, abcd alone carries
    // nothing. Coins in an OP_RETURN output can never be spent.
    const CAmount amount = colon == value.npos ? 0 : TxToolParseOutputValue(value.substr(0, colon));
    const std::string data{colon == value.npos ? value : value.substr(colon + 1)};
    if (!IsHexString(data)) Fail("invalid TX output data");
    tx.vout.emplace_back(amount, ScriptFromParts(OP_RETURN, ParseHexBytes(data)));
}

void TxToolRegisterJson(TxToolRegisters& registers, const std::string& name, std::string_view json)
{
    std::optional<UniValue> value{UniValue::Parse(json)};
    if (!value) Fail("Cannot parse JSON for key " + name);
    // A second value under the same name replaces the first. Text that does not parse has thrown
    // before this, so the old value survives it.
    registers[name] = std::move(*value);
}

void LoadRegister(TxToolRegisters& registers, const std::string& value)
{
    const auto [name, path] = SplitRegister(value, "Register load requires NAME:FILENAME");
    // The pointer closes the file on every way out, the throws below included, and skips fclose
    // when opening failed.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file{OpenFileAtPath(path, "r"), std::fclose};
    if (!file) Fail("Cannot open file " + path);
    const auto contents = ReadToEnd(file.get());
    if (!contents) Fail("Error reading file " + path);
    TxToolRegisterJson(registers, name, *contents);
}

void SetRegister(TxToolRegisters& registers, const std::string& value)
{
    const auto [name, json] = SplitRegister(value, "Register input requires NAME:VALUE");
    TxToolRegisterJson(registers, name, json);
}
