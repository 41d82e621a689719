/*
 * Implements the PSBT methods that work without keys: combining, finalizing, creating, converting
 * and joining. Each public function returns a description together with the handler that runs the
 * call. A handler decodes its text arguments, changes the PSBT or transaction in memory and
 * encodes the result, so nothing is kept between calls. Combining is the longest path, as it
 * merges twice to judge every party's signatures by the knowledge of all. Joining builds a new
 * transaction from several and then shuffles it. Bad input is refused by throwing an error object.
 */
#include "codec/json_encoding.h"
#include "node/node_context.h"
#include "psbt/psbt_signing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "rpc/raw_transaction_methods.h"
#include "script/signing/provider.h"
#include "system/fast_random.h"
#include "util/format.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <numeric>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// Keeps the order of the array. That matters to CombinePsbts, where the first signature of a key
// is taken at first.
std::vector<Psbt> ReadPsbts(const UniValue& texts)
{
    std::vector<Psbt> psbts;
    for (const UniValue& text : texts.get_array()) psbts.push_back(ParsePsbtArgument(text));
    return psbts;
}

// Whether a key has one signature here and another one there.
bool SignaturesDiffer(const PsbtInput& here, const PsbtInput& there)
{
    // A key that only one side has is no conflict, since merging just adds it. With A:s1 here,
    // A:s1 and B:s2 there give false, while A:s3 there gives true. Which of two signatures is
    // valid is not decided here.
    return std::ranges::any_of(there.partial_signatures, [&](const auto& entry) {
        const auto own = here.partial_signatures.find(entry.first);
        return own != here.partial_signatures.end() && own->second != entry.second;
    });
}

// The provider holds no keys, so no signature can be added; the call is made for how PsbtSignInput
// treats those already present. Finalizing is off because CombinePsbts still merges other parties'
// data into this input.
void RemoveForgedSignatures(Psbt& psbt, size_t input, const PrecomputedTxData& txdata)
{
    PsbtSignInput(NULL_SIGNING_PROVIDER, psbt, input, &txdata, SIGHASH_ALL, /*missing=*/nullptr,
                  /*finalize=*/false);
}

// Merges everything once to learn the spent outputs, judges each PSBT with them, merges again, and
// then settles keys for which the parties brought different signatures.
UniValue CombinePsbts(const RPCCall& call)
{
    const UniValue& texts = call["txs"];
    const RPCServer& server = *EnsureAnyNodeContext(call.request.context).rpc_server;
    // Without this check there would be no transaction to start from. The help marks the array's
    // elements as optional, so an empty array is not ruled out there.
    if (texts.empty()) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Parameter 'txs' cannot be empty");
    std::vector<Psbt> psbts = ReadPsbts(texts);
    Psbt combined;
    // Success means that all PSBTs are for the same transaction. The loops below depend on it when
    // they use one index for the inputs of both combined and psbt.
    if (!PsbtCombine(combined, psbts)) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "PSBTs not compatible (different transactions)");
    }
    // All that is known of the spent outputs helps to judge what each party has brought.
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(combined);
    for (Psbt& psbt : psbts) {
        server.ThrowIfInterrupted();
        // A party may have sent signatures without the outputs they refer to. Each PSBT therefore
        // gets the merged outputs first, and PsbtDropMisfits must come after this loop to make use
        // of them.
        for (size_t i = 0; i < psbt.inputs.size(); ++i) {
            psbt.inputs[i].non_witness_utxo = combined.inputs[i].non_witness_utxo;
            psbt.inputs[i].witness_utxo = combined.inputs[i].witness_utxo;
        }
        PsbtDropMisfits(psbt, txdata);
    }
    // The result is not looked at, because the first call has already ruled out PSBTs of different
    // transactions.
    PsbtCombine(combined, psbts);
    // The first signature of a key was taken, whoever had put it there.
    for (const Psbt& psbt : psbts) {
        server.ThrowIfInterrupted();
        for (size_t i = 0; i < psbt.inputs.size(); ++i) {
            // Suppose the first party brought a bad signature for a key and the second a good one.
            // The bad one is in combined, the two differ, and it has to go before Merge can fill
            // the gap with the good one.
            if (SignaturesDiffer(combined.inputs[i], psbt.inputs[i]))
                RemoveForgedSignatures(combined, i, txdata);
            // Runs for every input, also without a conflict. Since the removal deals with the
            // whole input and not just the disputed key, other signatures may have gone too; the
            // last loop restores those.
            combined.inputs[i].Merge(psbt.inputs[i]);
        }
    }
    // What no other signature has replaced comes back: this node may have judged it wrongly.
    for (const Psbt& psbt : psbts) combined.Merge(psbt);
    return PsbtToBase64(combined);
}

// Works on its own copy of the PSBT, since finalizing fills in final scripts. These are kept even
// when some inputs stay incomplete, so a partly finalized PSBT can be returned.
UniValue FinalizePsbt(Psbt psbt, bool extract)
{
    CMutableTransaction tx;
    const bool complete = FinalizeAndExtractPSBT(psbt, tx);
    UniValue result = UniValue::Object();
    // The transaction is used only if it is complete. A complete PSBT with extract off is still
    // returned as "psbt", with "complete" true, so a client must not take the absence of "hex" as
    // a sign of missing signatures.
    if (complete && extract) {
        result.Add("hex", TransactionToHex(CTransaction{tx}));
    } else {
        result.Add("psbt", PsbtToBase64(psbt));
    }
    result.Add("complete", complete);
    return result;
}

// JoinPsbts needs two such shells with the same version and lock time, one to collect and one to
// shuffle into. Inputs and outputs are then appended together with their records, which keeps both
// lists in step.
Psbt EmptyPsbt(uint32_t version, uint32_t lock_time)
{
    CMutableTransaction tx;
    tx.version = version;
    tx.nLockTime = lock_time;
    return Psbt{std::move(tx)};
}

// In a PSBT nothing else tells inputs apart.
using JoinedInputs = std::set<std::pair<COutPoint, uint32_t>>;

// Takes all that the other PSBT has, but no signatures.
void Join(Psbt& joined, JoinedInputs& joined_inputs, Psbt& other)
{
    // Uses up the other PSBT: its input records are moved out and its global entries are taken
    // over, so it must not be read afterwards.
    for (size_t i = 0; i < other.inputs.size(); ++i) {
        const CTxIn& input = other.tx->vin[i];
        // The emplace reports false for a pair that is already there. As the set spans all PSBTs
        // handled so far, a repeat within a single PSBT is refused too.
        if (!joined_inputs.emplace(input.prevout, input.nSequence).second) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     tinyformat::formatString("Input %s:%d exists in multiple PSBTs",
                                                              input.prevout.hash.ToString(),
                                                              input.prevout.n));
        }
        // A signature over all inputs and outputs of the old transaction would not hold for the
        // joined one, which has more of them.
        joined.AppendInput(input, std::move(other.inputs[i]));
    }
    // Outputs are not checked for repeats: two equal ones are two payments and both stay.
    for (size_t i = 0; i < other.outputs.size(); ++i)
        joined.AppendOutput(other.tx->vout[i], other.outputs[i]);
    // Indexing creates an empty entry for a new origin; merge then takes only the keys that are
    // not there yet.
    for (auto& [origin, keys] : other.global_xpubs) joined.global_xpubs[origin].merge(keys);
    // If two PSBTs have the same unknown key, the entry of the earlier one stays.
    joined.unknown.merge(other.unknown);
}

// Returns each index from 0 to count - 1 exactly once, such as 2, 0, 1 for a count of 3. JoinPsbts
// moves records out by index, so a repeated index would yield an emptied one.
std::vector<size_t> RandomOrder(size_t count)
{
    std::vector<size_t> order(count);
    std::iota(order.begin(), order.end(), size_t{0});
    FastRandomGenerator random;
    Shuffle(order.begin(), order.end(), random);
    return order;
}

// Collects everything in joined, which also finds repeated inputs, and copies it in random order
// to the PSBT that is returned.
UniValue JoinPsbts(const UniValue& texts)
{
    if (texts.size() < 2) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "At least two PSBTs are required to join PSBTs.");
    }
    std::vector<Psbt> psbts = ReadPsbts(texts);
    // The highest version and the lowest lock time win. Versions 1 and 2 with lock times 500 and 0
    // give version 2 and lock time 0. The starting values are chosen so that the PSBTs replace
    // them, except that the version is never below 1.
    uint32_t version = 1;
    uint32_t lock_time = std::numeric_limits<uint32_t>::max();
    for (const Psbt& psbt : psbts) {
        version = std::max(version, psbt.tx->version);
        lock_time = std::min(lock_time, psbt.tx->nLockTime);
    }
    Psbt joined = EmptyPsbt(version, lock_time);
    JoinedInputs joined_inputs;
    for (Psbt& psbt : psbts) Join(joined, joined_inputs, psbt);

    // Nobody shall see who brought what.
    Psbt shuffled = EmptyPsbt(version, lock_time);
    // The same index picks the input and its record, so they stay together. Inputs and outputs get
    // separate random orders, which leaves no link between their positions.
    for (const size_t i : RandomOrder(joined.inputs.size())) {
        shuffled.AppendInput(joined.tx->vin[i], std::move(joined.inputs[i]));
    }
    for (const size_t i : RandomOrder(joined.outputs.size())) {
        shuffled.AppendOutput(joined.tx->vout[i], joined.outputs[i]);
    }
    // Global entries belong to no input or output and have no position to shuffle, but the new
    // shell lacks them, so they are handed over here.
    shuffled.global_xpubs = std::move(joined.global_xpubs);
    shuffled.unknown = std::move(joined.unknown);
    return PsbtToBase64(shuffled);
}

// The transaction inside a PSBT has to be unsigned, so signature data is either refused or thrown
// away. A refusal midway loses nothing, because the inputs before it were empty.
void RemoveSignatures(CMutableTransaction& tx, bool permitted)
{
    for (CTxIn& input : tx.vin) {
        if (!permitted && (!input.scriptSig.empty() || !input.scriptWitness.IsNull())) {
            throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                     "Inputs must not have scriptSigs and scriptWitnesses");
        }
        input.scriptSig.clear();
        input.scriptWitness.stack.clear();
    }
}

// The list itself is required in both methods; only the presence of its elements differs, optional
// for combinepsbt and required for joinpsbts.
RPCArg PsbtListArgument(RPCArg::Presence element_presence)
{
    return {"txs",
            RPCArg::Type::ARR,
            RPCArg::Presence::REQUIRED,
            "The base64 strings of partially signed transactions",
            {{"psbt", RPCArg::Type::STR, element_presence, "A base64 string of a PSBT"}}};
}

RPCResult PsbtResult(const char* description) { return {Type::STR, "", description}; }

} // namespace

RPCHelpMan combinepsbt()
{
    return {
        "combinepsbt",
        "\nCombine multiple partially signed Quorvane transactions into one transaction.\n"
        "Implements the Combiner role.\n",
        {PsbtListArgument(RPCArg::Presence::OPTIONAL_NO_DEFAULT)},
        PsbtResult("The base64-encoded partially signed transaction"),
        RPCExampleText{FormatCliExample("combinepsbt", R"('["mybase64_1", "mybase64_2", "mybase64_3"]')")},
        CombinePsbts,
    };
}

// Both "psbt" and "hex" are described as optional because a reply has exactly one of them, as
// FinalizePsbt decides.
RPCHelpMan finalizepsbt()
{
    return {
        "finalizepsbt",
        "Finalize the inputs of a PSBT. If the transaction is fully signed, it will produce a\n"
        "network serialized transaction which can be broadcast with sendrawtransaction. Otherwise a PSBT "
        "will be\n"
        "created which has the final_scriptSig and final_scriptWitness fields filled for inputs that are "
        "complete.\n"
        "Implements the Finalizer and Extractor roles.\n",
        {
            {"psbt", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "A base64 string of a PSBT"},
            {"extract", RPCArg::Type::BOOL, RPCArg::Default{true},
             "If true and the transaction is complete,\n"
             "                             extract and return the complete transaction in normal network "
             "serialization instead of the PSBT."},
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "psbt", true, "The base64-encoded partially signed transaction if not extracted"},
                {Type::STR_HEX, "hex", true, "The hex-encoded network transaction if extracted"},
                {Type::BOOL, "complete", "If the transaction has a complete set of signatures"},
            }},
        RPCExampleText{FormatCliExample("finalizepsbt", "\"psbt\"")},
        [](const RPCCall& call) {
            return FinalizePsbt(ParsePsbtArgument(call["psbt"]), call.ArgOrDefault<bool>("extract"));
        },
    };
}

// The handler passes on the whole call, since BuildDescribedTransaction picks out the arguments
// that CreateTransactionArgsDoc describes. The two have to agree on names.
RPCHelpMan createpsbt()
{
    return {
        "createpsbt",
        "\nCreates a transaction in the Partially Signed Transaction format.\n"
        "Implements the Creator role.\n",
        CreateTransactionArgsDoc(),
        PsbtResult("The resulting raw transaction (base64-encoded string)"),
        RPCExampleText{FormatCliExample("createpsbt", R"("[{\"txid\":\"myid\",\"vout\":0}]" )"
                                                      R"("[{\"data\":\"00010203\"}]")")},
        [](const RPCCall& call) -> UniValue { return PsbtToBase64(Psbt{BuildDescribedTransaction(call)}); },
    };
}

RPCHelpMan converttopsbt()
{
    return {
        "converttopsbt",
        "\nConverts a network serialized transaction to a PSBT. This should be used only with "
        "createrawtransaction and fundrawtransaction\n"
        "createpsbt and walletcreatefundedpsbt should be used for new applications.\n",
        {
            {"hexstring", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
             "The hex string of a raw transaction"},
            {"permitsigdata", RPCArg::Type::BOOL, RPCArg::Default{false},
             "If true, any signatures in the input will be discarded and conversion\n"
             "                              will continue. If false, RPC will fail if any signatures are "
             "present."},
            IsWitnessArgument(),
        },
        PsbtResult("The resulting raw transaction (base64-encoded string)"),
        RPCExampleText{"\nCreate a transaction\n" +
                       FormatCliExample("createrawtransaction", R"("[{\"txid\":\"myid\",\"vout\":0}]" )"
                                                                R"("[{\"data\":\"00010203\"}]")") +
                       "\nConvert the transaction to a PSBT\n" +
                       FormatCliExample("converttopsbt", "\"rawtransaction\"")},
        [](const RPCCall& call) -> UniValue {
            CMutableTransaction tx = DecodeTransactionArgument(call["hexstring"], call["iswitness"]);
            // Has to run before the PSBT is built, as that takes the transaction over. By default
            // "permitsigdata" is false, so signature data makes the call fail.
            RemoveSignatures(tx, call.ArgOrDefault<bool>("permitsigdata"));
            return PsbtToBase64(Psbt{std::move(tx)});
        },
    };
}

// That at least two PSBTs are needed is checked in JoinPsbts, not expressed by the argument's
// description.
RPCHelpMan joinpsbts()
{
    return {
        "joinpsbts",
        "\nJoins multiple distinct PSBTs with different inputs and outputs into one PSBT with inputs and "
        "outputs from all of the PSBTs\n"
        "No input in any of the PSBTs can be in more than one of the PSBTs.\n",
        {PsbtListArgument(RPCArg::Presence::REQUIRED)},
        PsbtResult("The base64-encoded partially signed transaction"),
        RPCExampleText{FormatCliExample("joinpsbts", R"('["mybase64_1", "mybase64_2"]')")},
        [](const RPCCall& call) { return JoinPsbts(call["txs"]); },
    };
}
