#include "address/address_text.h"
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "consensus/p2qr_spend.h"
#include "node/coin_lookup.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/node_access.h"
#include "rpc/raw_transaction_methods.h"
#include "script/p2qr_scripts.h"
#include "script/signing/provider.h"
#include "script/signing/sign_script.h"
#include "script/signing/sign_transaction.h"
#include "script/signing/signature_creator.h"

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
    for (const CTxIn& input : tx.vin) coins[input.prevout];
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const CTxMemPool& mempool = RequireMemPool(node);
    node::LookupCoins(RequireChainman(node), mempool, coins);
    return coins;
}

std::vector<CMutableTransaction> ReadVariants(const UniValue& texts)
{
    std::vector<CMutableTransaction> variants(texts.size());
    for (size_t i = 0; i < variants.size(); ++i) {
        if (DecodeTransactionHex(variants[i], texts[i].get_str())) continue;
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "TX decode failed for tx " + std::to_string(i) +
                                                                ". Make sure the tx has at least one input.");
    }
    if (variants.empty()) throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Missing transactions");
    return variants;
}

// ML-DSA-87 signatures are not merged: the first variant that has some is taken as it is. Null when there is
// none.
const CScript* FindP2QRInputScript(std::span<const CMutableTransaction> variants, size_t input_index,
                                   const CScript& spent_script)
{
    const bool native = PaysToP2QRProgram(spent_script);
    for (const CMutableTransaction& variant : variants) {
        if (variant.vin.size() <= input_index) continue;
        const CScript& input_script = variant.vin[input_index].scriptSig;
        const bool signed_so = native ? !input_script.empty()
                                      : IsP2SHCarriedP2QRSpend(spent_script, input_script,
                                                               /*extended_limit=*/true);
        if (signed_so) return &input_script;
    }
    return nullptr;
}

void MergeSignatures(CMutableTransaction& merged, uint32_t input_index, const CTxOut& spent,
                     std::span<const CMutableTransaction> variants)
{
    InputSigningData data;
    for (const CMutableTransaction& variant : variants) {
        if (variant.vin.size() > input_index) data.Merge(SignatureDataFromInput(variant, input_index, spent));
    }
    const MutableTransactionSignatureCreator creator{merged, input_index, spent.nValue, SIGHASH_ALL};
    ProduceScriptSignature(NULL_SIGNING_PROVIDER, creator, spent.scriptPubKey, data);
    ApplySignatureToInput(merged.vin[input_index], data);
}

UniValue CombineTransactions(const RPCCall& call)
{
    const std::vector<CMutableTransaction> variants = ReadVariants(call["txs"]);
    CMutableTransaction merged = variants.front();
    const std::map<COutPoint, UnspentCoin> coins = LookUpSpentCoins(call, merged);
    for (uint32_t i = 0; i < merged.vin.size(); ++i) {
        const UnspentCoin& coin = coins.at(merged.vin[i].prevout);
        if (coin.IsSpent()) {
            throw JSONRPCErrorObject(RPC_VERIFY_ERROR, "Input not found or already spent");
        }
        if (const CScript* script = FindP2QRInputScript(variants, i, coin.out.scriptPubKey)) {
            merged.vin[i].scriptSig = *script;
        } else {
            MergeSignatures(merged, i, coin.out, variants);
        }
    }
    return TransactionToHex(CTransaction{merged});
}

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
    std::map<COutPoint, UnspentCoin> coins = LookUpSpentCoins(call, tx);
    LoadPrevoutsFromJson(call["prevtxs"], &provider, coins);
    UniValue result = UniValue::Object();
    SignRawTransactionToJson(tx, provider, coins, call["sighashtype"], result);
    return result;
}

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
    const std::string keys = R"("[\"key1\",\"key2\"]")";
    return {
        METHOD,
        "\nSign inputs for raw transaction (serialized, hex-encoded).\n"
        "The second argument is an array of base58-encoded private\n"
        "keys that will be the only keys used to sign the transaction.\n"
        "The third optional argument (may be null) is an array of previous transaction outputs that\n"
        "this transaction depends on but may not yet be in the block chain.\n",
        SigningArguments(),
        ObjectResult(SigningResultDoc()),
        RPCExampleText{FormatCliExample(METHOD, "\"myhex\" " + keys) +
                       FormatRpcCurlExample(METHOD, "\"myhex\", " + keys)},
        SignTransaction,
    };
}
