/*
 * Merges the signatures of several copies of one transaction, or signs one transaction with keys
 * given in the call. Both paths decode hex and look up the outputs being spent, which signatures
 * are checked and made against. Merging takes the first transaction as its base, picks one whole
 * script for a P2QR input and joins signature data for the others. Signing builds a key provider
 * for this one call and lets the caller's previous outputs add to the coins found before the
 * shared signing code runs.
 */
#include "address/address_text.h"
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "consensus/limits.h"
#include "consensus/p2qr_spend.h"
#include "node/coin_lookup.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "rpc/raw_transaction_methods.h"
#include "script/signing/p2qr_input_check.h"
#include "script/signing/provider.h"
#include "script/signing/sign_script.h"
#include "script/signing/sign_transaction.h"
#include "script/signing/signature_creator.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// With a spent coin for every output that is not there.
std::map<COutPoint, UnspentCoin> LookUpSpentCoins(const RPCCall& call, const CMutableTransaction& tx)
{
    std::map<COutPoint, UnspentCoin> coins;
    // Indexing the map creates an entry for the outpoint, and these keys tell LookupCoins what to
    // look for. Inputs that name the same outpoint share one entry.
    for (const CTxIn& input : tx.vin) coins[input.prevout];
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const CTxMemPool& mempool = RequireMemPool(node);
    node::LookupCoins(RequireChainman(node), mempool, coins);
    return coins;
}

// Keeps the given order, since the first transaction becomes the base of the merge. One bad text
// refuses the whole call, and the message counts from zero: a broken second text is reported as tx
// 1.
std::vector<CMutableTransaction> ReadVariants(const UniValue& texts)
{
    std::vector<CMutableTransaction> variants(texts.size());
    for (size_t i = 0; i < variants.size(); ++i) {
        if (DecodeTransactionHex(variants[i], texts[i].get_str())) continue;
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "TX decode failed for tx " + std::to_string(i) +
                                                                ". Make sure the tx has at least one input.");
    }
    // An empty array passes the loop untouched and has to be refused here, because the callers
    // take front() of the result.
    if (variants.empty()) throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Missing transactions");
    return variants;
}

// Gives the spent outputs in input order, so that one index serves both this list and tx.vin. A
// single missing or spent coin fails the call, as its script and amount are needed to judge
// signatures.
std::vector<CTxOut> FindSpentOutputs(const RPCCall& call, const CMutableTransaction& tx)
{
    const std::map<COutPoint, UnspentCoin> coins = LookUpSpentCoins(call, tx);
    std::vector<CTxOut> outputs;
    for (const CTxIn& input : tx.vin) {
        const UnspentCoin& coin = coins.at(input.prevout);
        if (coin.IsSpent()) throw JSONRPCErrorObject(RPC_VERIFY_ERROR, "Input not found or already spent");
        outputs.push_back(coin.out);
    }
    return outputs;
}

// Works on its own copy, as the scripts are cleared before hashing. Witnesses can stay because a
// txid leaves them out. Copies that differ just in how far they are signed thus get the same hash,
// while a changed output amount gives another.
uint256 HashWithoutInputScripts(CMutableTransaction tx)
{
    for (CTxIn& input : tx.vin) input.scriptSig.clear();
    return tx.GetHash();
}

// The input scripts that spend P2QR coins; null for other inputs. ML-DSA-87 signatures are not merged: the
// first script that may spend its coin is taken as it is, or the first one of that form.
std::vector<const CScript*> FindP2QRInputScripts(std::span<const CMutableTransaction> variants,
                                                 const std::vector<CTxOut>& spent)
{
    // These point into the variants, which must outlive the result.
    std::vector<const CScript*> scripts(spent.size());
    std::vector<bool> is_sound(spent.size());
    const uint256 wanted = HashWithoutInputScripts(variants.front());
    for (const CMutableTransaction& variant : variants) {
        // Stays false throughout for a variant that is a different transaction. Its scripts can
        // still be taken for their form.
        std::vector<bool> sound_here(variant.vin.size());
        if (HashWithoutInputScripts(variant) == wanted)
            sound_here = FindSoundP2QRInputs(CTransaction{variant}, spent);
        // A variant may have more or fewer inputs than the first one, so both lengths bound the
        // index.
        for (size_t i = 0; i < std::min(spent.size(), variant.vin.size()); ++i) {
            const CScript& script = variant.vin[i].scriptSig;
            // A sound script replaces one that merely has the form, and the first sound one stays.
            // With a form-only script in variant 0 and sound ones in variants 1 and 2, the pointer
            // goes to 0, then to 1, and remains there.
            const bool is_better = sound_here[i] && !is_sound[i];
            const bool has_form =
                CountP2QRInputSignatureChecks(script, spent[i].scriptPubKey, /*extended_limit=*/true) > 0;
            if (is_better || (has_form && !scripts[i])) scripts[i] = &script;
            if (is_better) is_sound[i] = true;
        }
    }
    return scripts;
}

// Judges what the variants have in this place by the merged transaction, whatever else they hold.
void MergeSignatures(CMutableTransaction& merged, uint32_t input_index, const CTxOut& spent,
                     const PrecomputedTxData& precomputed, std::span<const CMutableTransaction> variants)
{
    // The variants' scripts and witnesses are placed in this input in turn, because
    // SignatureDataFromInput reads them from the merged transaction. ApplySignatureToInput writes
    // the final ones at the end.
    CTxIn& input = merged.vin[input_index];
    InputSigningData data;
    for (const CMutableTransaction& variant : variants) {
        if (variant.vin.size() <= input_index) continue;
        input.scriptSig = variant.vin[input_index].scriptSig;
        input.scriptWitness = variant.vin[input_index].scriptWitness;
        data.Merge(SignatureDataFromInput(merged, input_index, spent, &precomputed));
        if (data.is_complete) break;
    }
    const MutableTransactionSignatureCreator creator{merged, input_index, spent.nValue, &precomputed,
                                                     SIGHASH_ALL};
    // The provider holds no keys, so no new signature is made: the collected ones are arranged as
    // the output's script wants them. The return value is not needed, since a partly signed input
    // is a valid outcome.
    ProduceScriptSignature(NULL_SIGNING_PROVIDER, creator, spent.scriptPubKey, data);
    ApplySignatureToInput(input, data);
}

UniValue CombineTransactions(const RPCCall& call)
{
    const std::vector<CMutableTransaction> variants = ReadVariants(call["txs"]);
    const RPCServer& server = *EnsureAnyNodeContext(call.request.context).rpc_server;
    CMutableTransaction merged = variants.front();
    const std::vector<CTxOut> spent = FindSpentOutputs(call, merged);
    const std::vector<const CScript*> p2qr_scripts = FindP2QRInputScripts(variants, spent);
    // Drops what the first variant brought along. This has to precede the weight test, so that
    // ordinary signatures neither count there nor end up in the early result.
    for (size_t i = 0; i < spent.size(); ++i) {
        merged.vin[i].scriptSig = p2qr_scripts[i] ? *p2qr_scripts[i] : CScript{};
        merged.vin[i].scriptWitness.SetNull();
    }
    // Ordinary signatures would be worthless, and each hashes all of it.
    if (TransactionWeight(CTransaction{merged}) > MAX_ORDINARY_TX_WEIGHT)
        return TransactionToHex(CTransaction{merged});

    // Computed once for the whole loop. The shared hashes do not cover input scripts or witnesses,
    // so they stay right while MergeSignatures changes those.
    PrecomputedTxData precomputed;
    precomputed.Init(merged, std::vector<CTxOut>{spent}, /*force=*/true);
    for (uint32_t i = 0; i < merged.vin.size(); ++i) {
        server.ThrowIfInterrupted();
        if (!p2qr_scripts[i]) MergeSignatures(merged, i, spent[i], precomputed, variants);
    }
    return TransactionToHex(CTransaction{merged});
}

// Files a key under the id of its public key in both maps, so that signing can get from a key id
// in a script to either half. A key given twice is kept once, as emplace leaves an existing entry
// alone.
FlatSigningProvider ReadPrivateKeys(const UniValue& texts)
{
    FlatSigningProvider provider;
    for (const UniValue& text : texts.get_array()) {
        const CKey key = PrivKeyFromWif(text.get_str());
        if (!key.IsValid()) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid private key");
        const CPubKey public_key = key.ComputePubKey();
        provider.pubkey_map.emplace(public_key.ComputeKeyId(), public_key);
        provider.key_map.emplace(public_key.ComputeKeyId(), key);
    }
    return provider;
}

UniValue SignTransaction(const RPCCall& call)
{
    CMutableTransaction tx;
    if (!DecodeTransactionHex(tx, call.ArgOrDefault<std::string>("hexstring"))) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                 "TX decode failed. Make sure the tx has at least one input.");
    }
    FlatSigningProvider provider = ReadPrivateKeys(call["privkeys"]);
    // Outputs that are not found stay in the map as spent coins instead of failing the call,
    // because prevtxs may describe them in the next step. Signing comes last, when both the coins
    // and the provider are filled.
    std::map<COutPoint, UnspentCoin> coins = LookUpSpentCoins(call, tx);
    LoadPrevoutsFromJson(call["prevtxs"], &provider, coins);
    UniValue result = UniValue::Object();
    SignRawTransactionToJson(tx, provider, coins, call["sighashtype"], result);
    return result;
}

// SignTransaction reads its arguments by the names in this list, so the two have to change
// together.
std::vector<RPCArg> SigningArguments()
{
    RPCArg sighash_type = SighashTypeArg("The signature hash type. Must be one of:");
    sighash_type.m_description += '\n';
    return {
        {"hexstring", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The transaction hex string"},
        {"privkeys",
         RPCArg::Type::ARR,
         RPCArg::Presence::REQUIRED,
         "The base58-encoded private keys for signing",
         {{"privatekey", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
           "private key in base58-encoding"}}},
        PreviousOutputsArg("output script"),
        std::move(sighash_type),
    };
}

} // namespace

RPCHelpMan combinerawtransaction()
{
    return {
        "combinerawtransaction",
        "\nCombine multiple partially signed transactions into one transaction.\n"
        "The combined transaction may be another partially signed transaction or a \n"
        "fully signed transaction.",
        {
            {"txs",
             RPCArg::Type::ARR,
             RPCArg::Presence::REQUIRED,
             "The hex strings of partially signed transactions",
             {{"hexstring", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
               "A hex-encoded raw transaction"}}},
        },
        RPCResult{Type::STR, "", "The hex-encoded raw transaction with signature(s)"},
        RPCExampleText{FormatCliExample("combinerawtransaction", R"('["myhex1", "myhex2", "myhex3"]')")},
        CombineTransactions,
    };
}

RPCHelpMan signrawtransactionwithkey()
{
    constexpr const char* METHOD = "signrawtransactionwithkey";
    // Both examples share this text: the command line needs single quotes around it, the JSON
    // request takes it bare.
    const std::string keys = R"(["key1","key2"])";
    return {
        METHOD,
        "\nSign inputs for raw transaction (serialized, hex-encoded).\n"
        "The second argument is an array of base58-encoded private\n"
        "keys that will be the only keys used to sign the transaction.\n"
        "The third optional argument (may be null) is an array of previous transaction outputs that\n"
        "this transaction depends on but may not yet be in the block chain.\n",
        SigningArguments(),
        ObjectResult(SigningResultDoc()),
        RPCExampleText{FormatCliExample(METHOD, "\"myhex\" '" + keys + "'") +
                       FormatRpcCurlExample(METHOD, "\"myhex\", " + keys)},
        SignTransaction,
    };
}
