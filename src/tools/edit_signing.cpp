/*
 * Signs the inputs of a transaction with keys and previous outputs taken from JSON registers.
 * TxToolSign first fills a key provider, then a coin cache, and then passes each input whose coin
 * it knows to SignInput. Redeem scripts land in the same provider as the keys, so both registers
 * have to be read before the first signature. A refusal throws at once; inputs signed before it
 * stay signed in the transaction passed in.
 */
#include "tools/edit_signing.h"

#include "address/address_text.h"
#include "chain/coins.h"
#include "codec/json_encoding.h"
#include "codec/sighash_names.h"
#include "keys/private_key.h"
#include "primitives/amount.h"
#include "script/signing/provider.h"
#include "script/signing/sign_script.h"
#include "script/signing/sign_transaction.h"
#include "script/signing/signature_creator.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/uint256.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <utility>

namespace {

// Stands for an amount that was not given.
constexpr CAmount UNKNOWN_AMOUNT = MAX_MONEY_AMOUNT;

[[noreturn]] void RefuseToSign(const std::string& message) { throw std::runtime_error{message}; }

int ParseHashType(const std::string& name)
{
    // An empty name, as a bare sign command gives, selects ALL.
    if (name.empty()) return SIGHASH_ALL;
    if (name == "DEFAULT") return SIGHASH_DEFAULT;
    const auto found = std::find_if(SIGHASH_NAMES.begin(), SIGHASH_NAMES.end(),
                                    [&name](const SighashName& known) { return known.name == name; });
    if (found == SIGHASH_NAMES.end()) RefuseToSign("unknown sighash flag/sign option");
    return found->type;
}

// The reference points into the map and holds until that entry is changed or removed.
const UniValue& RequireRegister(const TxToolRegisters& registers, const std::string& name)
{
    const auto found = registers.find(name);
    if (found == registers.end()) RefuseToSign(name + " register variable must be set.");
    return found->second;
}

// Elements of an array or values of an object; nothing else has any.
template <typename Visitor>
void ForEachElement(const UniValue& list, const Visitor& visit)
{
    for (size_t i = 0; i < list.size(); ++i) visit(list[i]);
}

CKey ParseKey(const UniValue& text)
{
    if (!text.IsString()) RefuseToSign("privatekey not a std::string");
    CKey key{PrivKeyFromWif(text.get_str())};
    if (!key.IsValid()) RefuseToSign("privatekey not valid");
    return key;
}

COutPoint ParseOutPoint(const UniValue& previous)
{
    const std::string& hex = previous["txid"].get_str();
    const auto txid = ParseUint256Hex(hex);
    if (!txid) RefuseToSign(tinyformat::formatString("txid must be hexadecimal string (not '%s')", hex));
    // The index is read as signed so that -1 is refused here and does not turn into 4294967295.
    const auto index = previous["vout"].get_int<int32_t>();
    if (index < 0) RefuseToSign("vout cannot be negative");
    return {*txid, static_cast<uint32_t>(index)};
}

CAmount ParseAmount(const UniValue& value)
{
    if (!value.IsNumber() && !value.IsString()) RefuseToSign("Amount is not a number or string");
    CAmount amount;
    // A JSON number is read from its text, not as a double, and scaled by eight decimals: 0.5
    // becomes 50000000.
    if (!ParseScaledDecimal(value.IsNumber() ? value.get_number_text() : value.get_str(), 8, &amount)) {
        RefuseToSign("Invalid amount");
    }
    if (!MoneyRange(amount)) RefuseToSign("Amount out of range");
    return amount;
}

void AddPreviousOutput(const UniValue& previous, CCoinsViewCache& coins, FillableSigningProvider& keys)
{
    if (!previous.IsObject()) RefuseToSign("expected prevtxs internal object");
    if (!previous["txid"].IsString() || !previous["vout"].IsNumber() ||
        !previous["scriptPubKey"].IsString()) {
        RefuseToSign("prevtxs internal object typecheck fail");
    }
    const COutPoint outpoint{ParseOutPoint(previous)};
    const auto script_bytes = TxToolParseHexField(previous["scriptPubKey"], "scriptPubKey");
    const CScript script{script_bytes.begin(), script_bytes.end()};
    // The same output may be listed twice, but only with the same script; the later entry then
    // replaces the earlier one, its amount included.
    if (const UnspentCoin& known = coins.PeekCoin(outpoint);
        !known.IsSpent() && known.out.scriptPubKey != script) {
        RefuseToSign("Previous output scriptPubKey mismatch:\n" + ScriptToAsmText(known.out.scriptPubKey) +
                     "\nvs:\n" + ScriptToAsmText(script));
    }
    // A missing amount is no error yet; SignInput objects when a witness needs it.
    const UniValue* amount = previous.Find("amount");
    coins.InsertCoin(
        outpoint,
        {CTxOut{amount ? ParseAmount(*amount) : UNKNOWN_AMOUNT, script}, 1, /*from_coinbase=*/false},
        /*possible_overwrite=*/true);

    const UniValue* redeem_script = previous.Find("redeemScript");
    // The field counts only where the output holds a hash of a script; for other outputs it is
    // ignored.
    if (redeem_script && (script.IsP2SH() || script.IsP2WSH())) {
        const auto bytes = TxToolParseHexField(*redeem_script, "redeemScript");
        keys.AddCScript(CScript{bytes.begin(), bytes.end()});
    }
}

void SignInput(CMutableTransaction& tx, uint32_t index, const CTxOut& spent, const SigningProvider& keys,
               int hash_type)
{
    InputSigningData data{SignatureDataFromInput(tx, index, spent)};
    // A SINGLE signature covers the output with the input's index, so there has to be one.
    const bool output_missing =
        (hash_type & ~SIGHASH_ANYONECANPAY) == SIGHASH_SINGLE && index >= tx.vout.size();
    // With ANYONECANPAY masked off, input 2 of a transaction with two outputs is left out under
    // SINGLE; data then holds just what was read from the input.
    if (!output_missing) {
        const MutableTransactionSignatureCreator creator{tx, index, spent.nValue, hash_type};
        ProduceScriptSignature(keys, creator, spent.scriptPubKey, data);
    }
    // Witness signatures commit to the amount, older ones do not. Whether the input has a witness
    // is known once signing has been tried, hence the test at this point.
    if (spent.nValue == UNKNOWN_AMOUNT && !data.input_witness.IsNull()) {
        RefuseToSign("Missing amount for CTxOut with scriptPubKey=" + BytesToHex(spent.scriptPubKey));
    }
    // Scripts that this command does not solve, P2QR among them, may be signed already.
    CTxIn& input = tx.vin[index];
    const bool signed_before = !input.scriptSig.empty() || !input.scriptWitness.IsNull();
    // Applying incomplete data without any ECDSA signature would overwrite what the input already
    // holds.
    if (signed_before && !data.is_complete && data.ecdsa_sigs.empty()) return;
    ApplySignatureToInput(input, data);
}

} // namespace

std::vector<unsigned char> TxToolParseHexField(const UniValue& value, std::string_view name)
{
    const std::string text{value.IsString() ? value.get_str() : ""};
    if (!IsHexString(text)) {
        RefuseToSign(tinyformat::formatString("%s must be hexadecimal string (not '%s')", name, text));
    }
    return ParseHexBytes(text);
}

void TxToolSign(CMutableTransaction& tx, const TxToolRegisters& registers, const std::string& hash_type_name)
{
    const int hash_type = ParseHashType(hash_type_name);
    FillableSigningProvider keys;
    ForEachElement(RequireRegister(registers, "privatekeys"),
                   [&](const UniValue& text) { keys.AddPrivateKey(ParseKey(text)); });

    // The cache stands on an empty view, so a lookup finds what prevtxs supplied and nothing else.
    // The view is declared first because the cache points to it.
    CCoinsView no_coins;
    CCoinsViewCache coins{&no_coins};
    ForEachElement(RequireRegister(registers, "prevtxs"),
                   [&](const UniValue& previous) { AddPreviousOutput(previous, coins, keys); });

    for (uint32_t i = 0; i < tx.vin.size(); ++i) {
        const UnspentCoin& coin = coins.PeekCoin(tx.vin[i].prevout);
        // An outpoint that prevtxs did not name comes back as a spent coin, and its input is
        // skipped without an error.
        if (!coin.IsSpent()) SignInput(tx, i, coin.out, keys, hash_type);
    }
}
