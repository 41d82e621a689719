/*
 * Turns amounts, scripts and transactions into JSON values and text. TxToUniv does the largest
 * job: it builds inputs and outputs through InputToJson and OutputToJson, which pass their scripts
 * on to the script functions. Scripts are read one operation at a time with a cursor that
 * ReadScriptOp moves forward, and a broken tail still yields text. The functions share no changing
 * state; results go into the returned value or the caller's object.
 */
#include "codec/json_encoding.h"

#include "address/address_text.h"
#include "address/destination.h"
#include "chain/undo.h"
#include "codec/sighash_names.h"
#include "primitives/block.h"
#include "primitives/script_number.h"
#include "script/descriptor/descriptor.h"
#include "script/signature_encoding.h"
#include "script/signing/provider.h"
#include "script/templates.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

namespace {

// A signature's hex without its last byte, and that byte's name; the plain hex of everything else.
std::string SignatureText(const std::vector<unsigned char>& data)
{
    // Without this check the last byte of a public key could pass for a signature type.
    // OperationText sends longer data only, so back() has a byte to read.
    if (!CheckSigEncoding(data, SCRIPT_VERIFY_STRICT_ENCODING, nullptr)) return BytesToHex(data);
    const std::string name = SighashTypeToString(data.back());
    if (name.empty()) return BytesToHex(data);
    return BytesToHex(std::span{data}.first(data.size() - 1)) + "[" + name + "]";
}

std::string OperationText(Opcode opcode, const std::vector<unsigned char>& data, bool decode_sighash)
{
    if (opcode > OP_PUSHDATA4) return OpcodeName(opcode);
    // Minimal encoding is not demanded, so a padded number such as the bytes 01 00 prints as 1
    // instead of being rejected.
    if (data.size() <= SCRIPT_NUMBER_DEFAULT_BYTES)
        return std::to_string(CScriptNumber{data, /*require_minimal=*/false}.GetInt64());
    return decode_sighash ? SignatureText(data) : BytesToHex(data);
}

// One word and a blank, or two of them for a push: its prefix and its data.
std::string ParseableWords(Opcode opcode, std::span<const unsigned char> operation,
                           const std::vector<unsigned char>& data)
{
    if (opcode == OP_0) return "0 ";
    // OP_1NEGATE lies two below OP_1, so the subtraction gives -1 for it, 1 for OP_1 and 16 for
    // OP_16.
    if (opcode == OP_1NEGATE || (opcode >= OP_1 && opcode <= OP_16))
        return tinyformat::formatString("%i ", opcode - OP_1 + 1);
    if (opcode >= OP_NOP && opcode <= SCRIPT_MAX_OPCODE) return OpcodeName(opcode).substr(3) + " ";
    if (data.empty()) return "0x" + BytesToHex(operation) + " ";
    // The prefix is whatever precedes the data, which preserves the form of the push: 02 ab cd
    // becomes "0x02 0xabcd", and 4c 02 ab cd becomes "0x4c02 0xabcd".
    return "0x" + BytesToHex(operation.first(operation.size() - data.size())) + " 0x" + BytesToHex(data) +
           " ";
}

UniValue ScriptObject(const CScript& script)
{
    UniValue object = UniValue::Object();
    ScriptPubKeyToJson(script, object, /*include_hex=*/true, /*include_address=*/true);
    return object;
}

UniValue SpentCoinToJson(const UnspentCoin& coin)
{
    UniValue object = UniValue::Object();
    object.Add("generated", coin.IsFromCoinbase());
    object.Add("height", uint32_t{coin.nHeight});
    object.Add("value", AmountToUniv(coin.out.nValue));
    object.Add("scriptPubKey", ScriptObject(coin.out.scriptPubKey));
    return object;
}

// With a null `spent` no "prevout" is added. A coinbase spends no earlier output, so its script is
// given as bare hex without txid and vout.
UniValue InputToJson(const CTxIn& input, bool is_coinbase, const UnspentCoin* spent)
{
    UniValue object = UniValue::Object();
    if (is_coinbase) {
        object.Add("coinbase", BytesToHex(input.scriptSig));
    } else {
        object.Add("txid", input.prevout.hash.GetHex());
        object.Add("vout", input.prevout.n);
        UniValue script = UniValue::Object();
        script.Add("asm", ScriptToAsmText(input.scriptSig, /*decode_sighash=*/true));
        script.Add("hex", BytesToHex(input.scriptSig));
        object.Add("scriptSig", std::move(script));
    }
    if (!input.scriptWitness.IsNull()) {
        UniValue items = UniValue::Array();
        for (const std::vector<unsigned char>& item : input.scriptWitness.stack)
            items.Append(BytesToHex(item));
        object.Add("txinwitness", std::move(items));
    }
    if (spent) object.Add("prevout", SpentCoinToJson(*spent));
    object.Add("sequence", input.nSequence);
    return object;
}

UniValue OutputToJson(const CTxOut& output, size_t index)
{
    UniValue object = UniValue::Object();
    object.Add("value", AmountToUniv(output.nValue));
    object.Add("n", index);
    object.Add("scriptPubKey", ScriptObject(output.scriptPubKey));
    return object;
}

// Pairs inputs and coins by position without a bounds check; TxToUniv makes sure beforehand that
// there are enough coins. Negative when the outputs exceed the inputs.
CAmount SpentMinusCreated(const CTransaction& transaction, const CTxUndo& undo)
{
    CAmount difference = 0;
    for (size_t index = 0; index < transaction.vin.size(); ++index)
        difference += undo.spent_coins[index].out.nValue;
    for (const CTxOut& output : transaction.vout) difference -= output.nValue;
    return difference;
}

} // namespace

UniValue AmountToUniv(CAmount amount)
{
    constexpr size_t DECIMALS = 8;
    std::string text = std::to_string(amount);
    const size_t sign = amount < 0 ? 1 : 0;
    const size_t digits = text.size() - sign;
    // Zeros go in after the sign until nine digits stand there, one of them before the point. For
    // -5, eight zeros make "-000000005" and the point gives "-0.00000005"; 123456789 needs none
    // and becomes "1.23456789".
    if (digits <= DECIMALS) text.insert(sign, DECIMALS + 1 - digits, '0');
    text.insert(text.size() - DECIMALS, 1, '.');
    return UniValue::Number(std::move(text));
}

// The whole byte must match an entry: 0x81 has a name, 0x80 has none, and SignatureText then falls
// back to plain hex.
std::string SighashTypeToString(unsigned char type)
{
    const auto entry = std::find_if(SIGHASH_NAMES.begin(), SIGHASH_NAMES.end(),
                                    [type](const SighashName& candidate) { return candidate.type == type; });
    return entry == SIGHASH_NAMES.end() ? std::string{} : std::string{entry->name};
}

std::string ScriptToAsmText(const CScript& script, bool decode_sighash)
{
    // An unspendable script holds no signature that will be checked, so data there that merely
    // looks like one stays plain hex.
    decode_sighash = decode_sighash && !script.IsProvablyUnspendable();
    std::string text;
    const unsigned char* cursor = script.begin();
    Opcode opcode;
    std::vector<unsigned char> data;
    while (cursor != script.end()) {
        if (!text.empty()) text += ' ';
        // The words read so far are kept when an operation cannot be read, as in "OP_DUP [error]",
        // and reading stops there.
        if (!ReadScriptOp(cursor, script.end(), opcode, &data)) return text + "[error]";
        text += OperationText(opcode, data, decode_sighash);
    }
    return text;
}

std::string ScriptToParseableText(const CScript& script)
{
    std::string text;
    const unsigned char* cursor = script.begin();
    Opcode opcode;
    std::vector<unsigned char> data;
    while (cursor != script.end()) {
        // Taken before the read moves the cursor: from here to the new cursor lies one operation,
        // and after a failed read the rest from here is written as raw hex.
        const unsigned char* start = cursor;
        if (!ReadScriptOp(cursor, script.end(), opcode, &data))
            return text + "0x" + BytesToHex({start, script.end()});
        text += ParseableWords(opcode, {start, cursor}, data);
    }
    if (!text.empty()) text.pop_back();
    return text;
}

// Asking for the address also adds the descriptor. A script that has no destination gets no
// "address" key, so readers must not count on one.
void ScriptPubKeyToJson(const CScript& script, UniValue& object, bool include_hex, bool include_address,
                        const SigningProvider* provider)
{
    object.Add("asm", ScriptToAsmText(script));
    if (include_address)
        object.Add("desc",
                   DescriptorFromScript(script, provider ? *provider : NULL_SIGNING_PROVIDER)->PublicText());
    if (include_hex) object.Add("hex", BytesToHex(script));
    const ScriptTemplateType type = MatchScriptTemplate(script);
    TxDestination destination;
    if (include_address && DestinationFromScript(script, destination))
        object.Add("address", DestinationToAddress(destination));
    object.Add("type", TemplateTypeName(type));
}

// The fee is checked after the inputs and outputs were added, so when that check throws, the
// object is left partly filled.
void TxToUniv(const CTransaction& transaction, const uint256& block_hash, UniValue& object, bool include_hex,
              const CTxUndo* undo, TxVerbosity verbosity)
{
    NONFATAL_CHECK(verbosity >= TxVerbosity::SHOW_DETAILS);
    NONFATAL_CHECK(!undo || undo->spent_coins.size() >= transaction.vin.size());

    const int64_t weight = TransactionWeight(transaction);
    object.Add("txid", transaction.GetHash().GetHex());
    object.Add("hash", transaction.GetWitnessHash().GetHex());
    object.Add("version", transaction.version);
    object.Add("size", transaction.TotalSerializedSize());
    // Rounds up: with a scale factor of 4, a weight of 560 gives 140, and 561 gives 564 / 4 = 141.
    object.Add("vsize", (weight + WITNESS_SCALE_FACTOR - 1) / WITNESS_SCALE_FACTOR);
    object.Add("weight", weight);
    object.Add("locktime", transaction.nLockTime);

    // Undo data alone is enough for the fee below; showing the spent coins also takes the higher
    // verbosity.
    const bool show_spent = undo && verbosity >= TxVerbosity::SHOW_DETAILS_WITH_PREVOUT;
    UniValue inputs = UniValue::Array();
    for (size_t index = 0; index < transaction.vin.size(); ++index) {
        inputs.Append(InputToJson(transaction.vin[index], transaction.IsCoinBase(),
                                  show_spent ? &undo->spent_coins[index] : nullptr));
    }
    object.Add("vin", std::move(inputs));
    UniValue outputs = UniValue::Array();
    for (size_t index = 0; index < transaction.vout.size(); ++index)
        outputs.Append(OutputToJson(transaction.vout[index], index));
    object.Add("vout", std::move(outputs));

    if (undo) {
        const CAmount fee = SpentMinusCreated(transaction, *undo);
        NONFATAL_CHECK(MoneyRange(fee));
        object.Add("fee", AmountToUniv(fee));
    }
    if (!block_hash.IsNull()) object.Add("blockhash", block_hash.GetHex());
    // Callers may have reserved another place for it.
    if (include_hex) object.Set("hex", TransactionToHex(transaction));
}

std::string TransactionToHex(const CTransaction& transaction)
{
    // Reserving the full size first spares the stream from growing repeatedly while a large
    // transaction is written.
    DataStream stream;
    stream.reserve(transaction.TotalSerializedSize());
    stream << WithParams(WITH_WITNESS, transaction);
    return BytesToHex(stream);
}
