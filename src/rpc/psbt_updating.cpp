/*
 * Completes a PSBT with what the node and the given descriptors know and, for one of its two
 * methods, signs it. Both methods expand the descriptors into a provider and go through
 * PsbtUpdateAndSign; they differ in the SigningWish and in what HidingSigningProvider withholds.
 * There the spent outputs are added first, because the data for signing is computed from them,
 * then inputs and outputs are processed. Nothing is stored between calls.
 */
#include "codec/json_encoding.h"
#include "mempool/mempool.h"
#include "node/coin_lookup.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "psbt/psbt_signing.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "rpc/raw_transaction_methods.h"
#include "script/signing/provider.h"
#include "script/signing/sign_transaction.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <any>
#include <map>
#include <optional>

namespace {

using Type = RPCResult::Type;

// What the two methods do with the inputs.
struct SigningWish {
    // The defaults stand for signing in full, and each method names only what differs. Designated
    // initializers must keep the order of these fields.
    bool sign{true};
    int hash_type{SIGHASH_ALL};
    bool finalize{true};
};

// Gives the inputs the outputs that they spend, as far as the node knows them.
void AddSpentOutputs(Psbt& psbt, const node::NodeContext& node, const SigningProvider& provider)
{
    const CTxMemPool& mempool = RequireMemPool(node);
    const node::BlockManager& blockman = RequireChainman(node).m_blockman;
    // Collects the outputs whose transaction was not attached, so that one lookup can serve them
    // all.
    std::map<COutPoint, UnspentCoin> coins;
    size_t added = 0;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInput& input = psbt.inputs[i];
        // What the PSBT already brings is kept and costs neither a search nor a part of the size
        // limit.
        if (input.non_witness_utxo) continue;
        node.rpc_server->ThrowIfInterrupted();
        const COutPoint& prevout = psbt.tx->vin[i].prevout;
        TransactionRef previous;
        uint256 block_hash;
        // The limit is checked before a transaction is added, so the last one may exceed it. After
        // that the previous transaction stays null and the remaining inputs turn to the coin
        // lookup.
        if (added < MAX_ADDED_PREVIOUS_SIZE)
            previous = node::FindTransaction(/*block=*/nullptr, &mempool, prevout.hash, block_hash, blockman);
        // An input may name an output that the transaction does not have: with 2 outputs the index
        // 2 fails here, and the input is treated like one whose transaction was not found.
        if (previous && prevout.n < previous->vout.size()) {
            added += previous->TotalSerializedSize();
            input.non_witness_utxo = previous;
        } else {
            // Not an idle expression: indexing inserts the outpoint with a default coin, which
            // LookupCoins is to fill in.
            coins[prevout];
        }
    }
    if (coins.empty()) return;

    node::LookupCoins(RequireChainman(node), mempool, coins);
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInput& input = psbt.inputs[i];
        if (input.non_witness_utxo) continue;
        // The entry must exist, because the first loop put in the outpoint of every input that it
        // left without a whole transaction.
        const UnspentCoin& coin = coins.at(psbt.tx->vin[i].prevout);
        // Other inputs need the whole transaction.
        if (!coin.IsSpent() && IsWitnessOutputScript(provider, coin.out.scriptPubKey)) {
            // Inputs with a spent or unknown coin, or with another kind of script, are left as
            // they are and raise no error. The provider is consulted because a script hash alone
            // does not show whether a witness program is behind it.
            input.witness_utxo = coin.out;
        }
    }
}

// When nothing is to be signed the wished type is taken as it is, so a differing type in the PSBT
// cannot make a mere update fail. For signing, an empty result means that the two do not agree.
int HashTypeFor(const PsbtInput& input, const SigningWish& wish)
{
    const auto hash_type = wish.sign ? PsbtHashTypeFor(input, wish.hash_type) : wish.hash_type;
    if (!hash_type) throw JSONRPCPsbtErrorObject(PsbtErrorCode::SIGHASH_MISMATCH);
    return *hash_type;
}

// The order of the steps matters. An error at one input ends the call, so a half processed PSBT is
// never returned.
Psbt PsbtUpdateAndSign(const UniValue& text, const std::any& context, const SigningProvider& provider,
                       const SigningWish& wish)
{
    Psbt psbt = ParsePsbtArgument(text);
    AddSpentOutputs(psbt, EnsureAnyNodeContext(context), provider);

    // Computed once for all inputs, and only after AddSpentOutputs, since it draws on the spent
    // outputs.
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        // Finished inputs are passed over entirely, so their hash type is not compared either.
        if (psbt.inputs[i].HasFinalScripts()) continue;
        PsbtSignInput(provider, psbt, i, &txdata, HashTypeFor(psbt.inputs[i], wish), /*missing=*/nullptr,
                      wish.finalize);
    }
    for (size_t i = 0; i < psbt.outputs.size(); ++i) UpdatePSBTOutput(provider, psbt, i);
    // Comes last, so that whole previous transactions were still at hand while the inputs were
    // processed.
    PsbtDropNonWitnessUtxos(psbt, SIGHASH_ALL);
    return psbt;
}

// All descriptors add to the same provider. Without the argument, which utxoupdatepsbt allows, it
// stays empty and the PSBT is completed from the node's data alone.
FlatSigningProvider ExpandDescriptors(const RPCCall& call, bool with_private_keys)
{
    FlatSigningProvider provider;
    const UniValue& descriptors = call["descriptors"];
    if (descriptors.IsNull()) return provider;
    const RPCServer& server = *EnsureAnyNodeContext(call.request.context).rpc_server;
    for (const UniValue& descriptor : descriptors.get_array()) {
        EvalDescriptorStringOrObjectValue(descriptor, provider, server, with_private_keys);
    }
    return provider;
}

// The provider is a named variable because HidingSigningProvider is given its address, so it has
// to live until the signing is over.
UniValue ProcessWithDescriptors(const RPCCall& call)
{
    const FlatSigningProvider provider = ExpandDescriptors(call, /*with_private_keys=*/true);
    const int hash_type = ParseSighashName(call["sighashtype"]);
    // The argument asks to include the paths whereas the provider is told to hide them, hence the
    // negation.
    const bool hide_origin = !call.ArgOrDefault<bool>("bip32derivs");
    const Psbt psbtx =
        PsbtUpdateAndSign(call["psbt"], call.request.context,
                          HidingSigningProvider{&provider, /*hide_secret=*/false, hide_origin},
                          {.hash_type = hash_type, .finalize = call.ArgOrDefault<bool>("finalize")});

    // Final scripts that somebody else put there need not verify.
    Psbt psbtx_copy = psbtx;
    CMutableTransaction mtx;
    // Finalizing could itself complete an input that has only signatures, so the scripts are
    // checked first. With "finalize" false and one signed but unfinished input, "complete" is
    // false and there is no "hex". The extraction works on the copy, so "psbt" shows the result of
    // the signing alone.
    const bool complete = std::ranges::all_of(psbtx.inputs, &PsbtInput::HasFinalScripts) &&
                          FinalizeAndExtractPSBT(psbtx_copy, mtx);
    UniValue result = UniValue::Object();
    result.Add("psbt", PsbtToBase64(psbtx));
    result.Add("complete", complete);
    if (complete) result.Add("hex", TransactionToHex(CTransaction{mtx}));
    return result;
}

// The presence is a parameter because updating makes sense without descriptors and signing does
// not. The object form exists for giving a range, which a plain string leaves at its default.
RPCArg DescriptorsArgument(RPCArg::Presence presence)
{
    constexpr RPCArg::Presence OPTIONAL = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
    return {"descriptors",
            RPCArg::Type::ARR,
            presence,
            "An array of either strings or objects",
            {
                {"", RPCArg::Type::STR, OPTIONAL, "An output descriptor"},
                {"",
                 RPCArg::Type::OBJ,
                 OPTIONAL,
                 "An object with an output descriptor and extra information",
                 {
                     {"desc", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "An output descriptor"},
                     {"range", RPCArg::Type::RANGE, RPCArg::Default{1000},
                      "Up to what index HD chains should be explored (either end or [begin,end])"},
                 }},
            }};
}

} // namespace

RPCHelpMan utxoupdatepsbt()
{
    return {
        "utxoupdatepsbt",
        "\nUpdates all segwit inputs and outputs in a PSBT with data from output descriptors, the UTXO set, "
        "txindex, or the mempool.\n",
        {
            {"psbt", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "A base64 string of a PSBT"},
            DescriptorsArgument(RPCArg::Presence::OPTIONAL_NO_DEFAULT),
        },
        RPCResult{Type::STR, "", "The base64-encoded partially signed transaction with inputs updated"},
        RPCExampleText{FormatCliExample("utxoupdatepsbt", "\"psbt\"")},
        [](const RPCCall& call) -> UniValue {
            // Private keys are left out when expanding, and the provider below hides secrets as
            // well, so this method adds scripts and key paths but no signatures.
            const FlatSigningProvider provider = ExpandDescriptors(call, /*with_private_keys=*/false);
            return PsbtToBase64(PsbtUpdateAndSign(
                call["psbt"], call.request.context,
                HidingSigningProvider{&provider, /*hide_secret=*/true, /*hide_origin=*/false},
                {.sign = false, .finalize = false}));
        },
    };
}

// Unlike in utxoupdatepsbt, the descriptors are required, as the keys come from them. "hex" is
// optional because it is added only to a complete result.
RPCHelpMan descriptorprocesspsbt()
{
    constexpr const char* METHOD = "descriptorprocesspsbt";
    return {
        METHOD,
        "\nUpdate all segwit inputs in a PSBT with information from output descriptors, the UTXO set or the "
        "mempool. \n"
        "Then, sign the inputs we are able to with information from the output descriptors. ",
        {
            {"psbt", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The transaction base64 string"},
            DescriptorsArgument(RPCArg::Presence::REQUIRED),
            SighashTypeArg(
                "The signature hash type to sign with if not specified by the PSBT. Must be one of"),
            {"bip32derivs", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Include BIP 32 derivation paths for public keys if we know them"},
            {"finalize", RPCArg::Type::BOOL, RPCArg::Default{true}, "Also finalize inputs if possible"},
        },
        ObjectResult({
            {Type::STR, "psbt", "The base64-encoded partially signed transaction"},
            {Type::BOOL, "complete", "If the transaction has a complete set of signatures"},
            {Type::STR_HEX, "hex", true, "The hex-encoded network transaction if complete"},
        }),
        RPCExampleText{FormatCliExample(METHOD, R"("psbt" "[\"descriptor1\", \"descriptor2\"]")") +
                       FormatCliExample(METHOD, R"("psbt" "[{\"desc\":\"mydescriptor\", \"range\":21}]")")},
        ProcessWithDescriptors,
    };
}
