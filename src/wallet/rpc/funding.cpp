/*
 * Turns the options of a funding RPC into CoinControlSettings, has the wallet complete a
 * transaction for the given recipients, and describes those options for the help. FundTransaction
 * is the shared entry: OptionReader takes the ordinary options, then solving data, input weights
 * and the weight limit are read, and FundExistingTransaction does the funding. The caller must
 * first move the outputs out of the transaction and pass them as recipients, as FundRawTransaction
 * does. A new option needs an entry in FundingOptionTypes as well as a description, since names
 * missing from that table are refused.
 */
#include "wallet/rpc/funding.h"

#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "consensus/limits.h"
#include "primitives/block.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "script/descriptor/descriptor.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/spend_options.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>

namespace wallet {

using tinyformat::formatString;

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

// With an empty script and an empty witness.
constexpr int64_t MIN_INPUT_WEIGHT{(36 + 1 + 4) * WITNESS_SCALE_FACTOR + 1};

const std::map<std::string, ExpectedValueType>& FundingOptionTypes()
{
    using Value = UniValue::Type;
    // Where an option has an old and a new spelling, such as changePosition and change_position,
    // both are listed. fee_rate and feeRate name no type, which leaves their form to the code that
    // parses them. Entries such as psbt, locktime and add_to_wallet are not read by OptionReader,
    // but they must stand here so that calls which carry them pass the strict check.
    static const std::map<std::string, ExpectedValueType> TYPES{
        {"add_inputs", Value::Bool},
        {"include_unsafe", Value::Bool},
        {"add_to_wallet", Value::Bool},
        {"changeAddress", Value::String},
        {"change_address", Value::String},
        {"changePosition", Value::Number},
        {"change_position", Value::Number},
        {"change_type", Value::String},
        {"includeWatching", Value::Bool},
        {"include_watching", Value::Bool},
        {"inputs", Value::Array},
        {"lockUnspents", Value::Bool},
        {"lock_unspents", Value::Bool},
        {"locktime", Value::Number},
        {"fee_rate", {}},
        {"feeRate", {}},
        {"psbt", Value::Bool},
        {"solving_data", Value::Object},
        {"subtractFeeFromOutputs", Value::Array},
        {"subtract_fee_from_outputs", Value::Array},
        {"replaceable", Value::Bool},
        {"conf_target", Value::Number},
        {"estimate_mode", Value::String},
        {"minconf", Value::Number},
        {"maxconf", Value::Number},
        {"input_weights", Value::Array},
        {"max_tx_weight", Value::Number},
    };
    return TYPES;
}

// Never returns, and the code below relies on that: it uses a value right after the test that
// refuses a bad one.
[[noreturn]] void RefuseFunding(const std::string& text, int code = RPC_INVALID_PARAMETER)
{
    throw JSONRPCErrorObject(code, text);
}

// Reads the options of one call into the settings.
class OptionReader
{
public:
    OptionReader(const CWallet& wallet, const UniValue& options, CoinControlSettings& settings)
        : m_wallet{wallet}, m_options{options}, m_settings{settings}
    {
    }

    // When their options are absent, change_position and lock_inputs stay as the caller set them,
    // while m_allow_watch_only is written on each call. The recipient count is needed as the upper
    // bound of the change position.
    void ReadInto(std::optional<uint32_t>& change_position, bool& lock_inputs, size_t recipient_count,
                  bool override_min_fee)
    {
        // Comes first so that a misspelled option stops the call before any setting is changed,
        // instead of being silently ignored.
        CheckObjectKeyTypes(m_options, FundingOptionTypes(), /*allow_null=*/true, /*strict=*/true);
        if (const UniValue* value = m_options.Find("add_inputs")) {
            m_settings.m_add_wallet_inputs = value->get_bool();
        }
        ReadChange(change_position, recipient_count);
        // An absent option is passed on as null, so that IncludeWatchOnlyFromParam can settle the
        // value from the wallet itself.
        const UniValue* watching = FindEither("include_watching", "includeWatching");
        m_settings.m_allow_watch_only =
            IncludeWatchOnlyFromParam(watching ? *watching : UniValue{}, m_wallet);
        if (const UniValue* value = FindEither("lock_unspents", "lockUnspents")) {
            lock_inputs = value->get_bool();
        }
        if (const UniValue* value = m_options.Find("include_unsafe")) {
            m_settings.m_allow_unsafe = value->get_bool();
        }
        ReadFeePerKvB();
        if (const UniValue* value = m_options.Find("replaceable")) m_settings.m_rbf = value->get_bool();
        ReadDepths();
        // Runs after ReadFeePerKvB, which refuses feeRate together with any of these three
        // options. So when feeRate has set the rate, the three values handed over here are all
        // null.
        ApplyFeeInstructions(m_wallet, m_settings, m_options["conf_target"], m_options["estimate_mode"],
                             m_options["fee_rate"], override_min_fee);
    }

private:
    // The new name goes before the old one.
    const UniValue* FindEither(const char* name, const char* old_name) const
    {
        // If both spellings are given, the old one is ignored without an error: change_position 1
        // with changePosition 0 gives 1.
        const UniValue* value = m_options.Find(name);
        return value ? value : m_options.Find(old_name);
    }

    void ReadChange(std::optional<uint32_t>& position, size_t recipient_count)
    {
        // The pointer is used again further down, where change_type is refused if an address is
        // given: a fixed address already settles the type of the change output.
        const UniValue* address = FindEither("change_address", "changeAddress");
        if (address) {
            const TxDestination destination = ParseAddress(address->get_str());
            if (!DestinationHasAddress(destination)) {
                RefuseFunding("Change address must be a valid quorvane address", RPC_INVALID_ADDRESS_OR_KEY);
            }
            m_settings.m_change_dest = destination;
        }
        if (const UniValue* value = FindEither("change_position", "changePosition")) {
            const int wanted = value->get_int<int>();
            // The position may equal the number of recipients, which puts the change last: with 2
            // recipients, 0, 1 and 2 are valid and 3 is refused. The test for a negative number
            // must come before the cast, which would turn -1 into a huge value.
            if (wanted < 0 || static_cast<size_t>(wanted) > recipient_count) {
                RefuseFunding("changePosition out of bounds");
            }
            position = static_cast<uint32_t>(wanted);
        }
        if (const UniValue* value = m_options.Find("change_type")) {
            if (address) RefuseFunding("Cannot specify both change address and address type options");
            // The result is empty for a name that is not an output type, and the next lines turn
            // that into an error.
            m_settings.m_change_output_type = OutputTypeFromString(value->get_str());
            if (!m_settings.m_change_output_type) {
                RefuseFunding(formatString("Unknown change type '%s'", value->get_str()),
                              RPC_INVALID_ADDRESS_OR_KEY);
            }
        }
    }

    void ReadFeePerKvB()
    {
        // Handles only the older option, which counts per 1000 virtual bytes. It excludes the
        // other ways to set a fee, so each of them is refused here by name, which tells the client
        // what to remove.
        const UniValue* rate = m_options.Find("feeRate");
        if (!rate) return;
        if (m_options.Find("fee_rate")) {
            RefuseFunding("Cannot specify both fee_rate (quark/vB) and feeRate (ZEMT/kvB)");
        }
        if (m_options.Find("conf_target")) {
            RefuseFunding(
                "Cannot specify both conf_target and feeRate. Please provide either a confirmation target "
                "in blocks for automatic fee estimation, or an explicit fee rate.");
        }
        if (m_options.Find("estimate_mode")) RefuseFunding("Cannot specify both estimate_mode and feeRate");
        m_settings.m_fee_rate = CFeeRatePerKvB{AmountFromUniValue(*rate)};
        // Rate and flag are set as a pair here. The newer fee_rate does not pass through this
        // method but goes to ApplyFeeInstructions.
        m_settings.m_force_fee_rate = true;
    }

    void ReadDepths()
    {
        // Zero is allowed and asks for no confirmations at all. Only a negative number is refused.
        if (const UniValue* value = m_options.Find("minconf")) {
            m_settings.m_min_confirmations = value->get_int<int>();
            if (m_settings.m_min_confirmations < 0) RefuseFunding("Negative minconf");
        }
        ApplyMaxDepth(m_settings, m_options);
    }

    // All three are references, so a reader must not outlive the call whose wallet, options and
    // settings it was given. FundTransaction uses it as a temporary within one statement.
    const CWallet& m_wallet;
    const UniValue& m_options;
    CoinControlSettings& m_settings;
};

// The key alone is enough to solve outputs that pay to the key or its hash. The added script
// covers the P2SH-wrapped form: such an output shows only a script hash, so the P2WPKH script
// behind it has to be found by its ScriptId.
void AddSolvingKey(FlatSigningProvider& provider, const UniValue& text)
{
    const CPubKey key = HexToPublicKey(text.get_str());
    provider.pubkey_map.emplace(key.ComputeKeyId(), key);
    const CScript witness_script = ScriptForDestination(WitnessV0KeyHash{key});
    provider.script_map.emplace(ScriptId{witness_script}, witness_script);
}

void AddSolvingScript(FlatSigningProvider& provider, const UniValue& text)
{
    const auto bytes = TryParseHexBytes<unsigned char>(text.get_str());
    // Text that parses to no bytes at all is refused with the same message as text that is not
    // hex.
    if (!bytes || bytes->empty()) {
        RefuseFunding(formatString("'%s' is not hex", text.get_str()), RPC_INVALID_ADDRESS_OR_KEY);
    }
    const CScript script(bytes->begin(), bytes->end());
    // Filed by the hash of the script, which is how an output refers to it. A script given twice
    // changes nothing, as emplace keeps the first entry.
    provider.script_map.emplace(ScriptId{script}, script);
}

void AddSolvingDescriptor(FlatSigningProvider& provider, const UniValue& text)
{
    // Collects keys and scripts apart from the caller's provider, which receives them only once
    // the whole text has been parsed and expanded.
    FlatSigningProvider expanded;
    std::string error;
    const auto descriptors =
        ParseDescriptorString(text.get_str(), expanded, error, /*require_checksum=*/true);
    if (descriptors.empty()) {
        RefuseFunding(formatString("Unable to parse descriptor '%s': %s", text.get_str(), error));
    }
    std::vector<CScript> scripts;
    for (const auto& descriptor : descriptors) descriptor->ExpandAt(0, expanded, scripts, expanded);
    provider.MergeFrom(expanded);
}

void ReadSolvingData(const UniValue& data, FlatSigningProvider& provider)
{
    // Pairs the name of a list with the function that adds one of its elements. A new kind of
    // solving data needs a row here and a list in FundingOptionsArguments.
    constexpr std::pair<const char*, void (*)(FlatSigningProvider&, const UniValue&)> LISTS[]{
        {"pubkeys", AddSolvingKey}, {"scripts", AddSolvingScript}, {"descriptors", AddSolvingDescriptor}};
    for (const auto& [name, add] : LISTS) {
        const UniValue* list = data.Find(name);
        if (!list) continue;
        for (const UniValue& text : list->get_array()) add(provider, text);
    }
}

// Records the weight the caller expects for one input, found by its txid and output number. This
// matters for inputs whose final signature size the wallet cannot work out by itself.
void ReadInputWeight(const UniValue& input, CoinControlSettings& settings)
{
    const uint256 txid = ParseHashField(input, "txid");
    // A missing key reads as null, which is not a number, so this covers both an absent value and
    // one of the wrong type.
    if (!input["vout"].IsNumber()) RefuseFunding("Invalid parameter, missing vout key");
    const int index = input["vout"].get_int<int>();
    // Has to come before the cast to uint32_t at the end, which would turn -1 into 4294967295.
    if (index < 0) RefuseFunding("Invalid parameter, vout cannot be negative");
    if (!input["weight"].IsNumber()) RefuseFunding("Invalid parameter, missing weight key");
    const auto weight = input["weight"].get_int<int64_t>();
    // The smallest input has 36 bytes of outpoint, 1 for an empty script and 4 of sequence: 41 * 4
    // + 1 = 165. So 164 is refused and 165 passes. The message writes these numbers out and must
    // change with the constant.
    if (weight < MIN_INPUT_WEIGHT) {
        RefuseFunding(
            "Invalid parameter, weight cannot be less than 165 (41 bytes (size of outpoint + sequence + "
            "empty scriptSig) * 4 (witness scaling factor)) + 1 (empty witness)");
    }
    // The limit itself still passes; one unit more is refused, as a single input would then
    // outweigh a whole standard transaction.
    if (weight > MAX_ORDINARY_TX_WEIGHT) {
        RefuseFunding(formatString(
            "Invalid parameter, weight cannot be greater than the maximum standard tx weight of %d",
            MAX_ORDINARY_TX_WEIGHT));
    }
    settings.SetPresetWeight({txid, static_cast<uint32_t>(index)}, weight);
}

} // namespace

// Expects a transaction that holds at most its inputs, with the outputs given as recipients in
// their original order. Fills the caller's settings along the way, and every refusal leaves as a
// JSON-RPC error. override_min_fee has an effect only when options is an object, since it goes
// through OptionReader.
BuiltTransaction FundTransaction(CWallet& wallet, const CMutableTransaction& tx,
                                 const std::vector<SpendRecipient>& recipients, const UniValue& options,
                                 CoinControlSettings& settings, bool override_min_fee)
{
    // Outputs left in the transaction as well as in the recipients would be stated twice.
    NONFATAL_CHECK(tx.vout.empty());
    // Done before anything is read from the wallet, so that the choice of inputs rests on the
    // blocks known at the time of the call.
    wallet.WaitUntilChainSynced();
    std::optional<uint32_t> change_position;
    bool lock_inputs = false;
    // An older form of the call passes a plain true or false here, which means watch-only inputs
    // and nothing else. Null takes the same path and leaves the choice to the wallet.
    if (options.IsNull() || options.IsBool()) {
        settings.m_allow_watch_only = IncludeWatchOnlyFromParam(options, wallet);
    } else {
        OptionReader{wallet, options, settings}.ReadInto(change_position, lock_inputs, recipients.size(),
                                                         override_min_fee);
    }
    // Read after OptionReader, whose check has by then made sure of the names and outer types. The
    // elements inside are checked by the functions that read them.
    if (const UniValue* data = options.Find("solving_data")) ReadSolvingData(*data, settings.m_solving_data);
    if (const UniValue* weights = options.Find("input_weights")) {
        for (const UniValue& input : weights->get_array()) ReadInputWeight(input, settings);
    }
    if (const UniValue* weight = options.Find("max_tx_weight")) {
        settings.m_weight_limit = weight->get_int<int32_t>();
    }
    // Tested after the options, so a bad option is reported before missing outputs are.
    if (recipients.empty()) RefuseFunding("TX must have at least one output");

    auto funded = FundExistingTransaction(wallet, tx, recipients, change_position, lock_inputs, settings);
    // A failure at this point lies in the wallet or its coins and not in the form of the request,
    // so it gets a wallet error code instead of the default one.
    if (!funded) RefuseFunding(OutcomeErrorText(funded).untranslated, RPC_WALLET_ERROR);
    return std::move(*funded);
}

// ---- Descriptions ----

std::vector<RPCArg> FundingOptionsArguments()
{
    // Builds the description of a list with one kind of element, as the three parts of
    // solving_data differ only in names and texts.
    const auto list = [](const char* name, const char* description, const char* element, ArgType type,
                         const char* element_description) {
        return RPCArg{name,
                      ArgType::ARR,
                      RPCArg::Default{UniValue::Array()},
                      description,
                      {{element, type, Presence::OPTIONAL_NO_DEFAULT, element_description}}};
    };
    return {
        ConfTargetArg({.also_positional = true}),
        EstimateModeArg({.also_positional = true}),
        {"replaceable", ArgType::BOOL, RPCArg::DefaultText{"wallet default"},
         "Marks this transaction as BIP125-replaceable.\nAllows this transaction to be replaced by a "
         "transaction with higher fees"},
        {"solving_data",
         ArgType::OBJ,
         Presence::OPTIONAL_NO_DEFAULT,
         "Keys and scripts needed for producing a final transaction with a dummy signature.\nUsed for fee "
         "estimation during coin selection.",
         {
             list("pubkeys", "Public keys involved in this transaction.", "pubkey", ArgType::STR_HEX,
                  "A public key"),
             list("scripts", "Scripts involved in this transaction.", "script", ArgType::STR_HEX, "A script"),
             list("descriptors", "Descriptors that provide solving data for this transaction.", "descriptor",
                  ArgType::STR, "A descriptor"),
         }},
    };
}

// The caller supplies add_inputs because its default and wording depend on the command;
// fundrawtransaction passes true. The other three are the same for every caller.
std::vector<RPCArg> CoinChoiceArguments(RPCArg add_inputs)
{
    return {
        std::move(add_inputs),
        {"include_unsafe", ArgType::BOOL, RPCArg::Default{false},
         "Include inputs that are not safe to spend (unconfirmed transactions from outside keys and "
         "unconfirmed replacement transactions).\nWarning: the resulting transaction may become invalid if "
         "one of the unsafe inputs disappears.\nIf that happens, you will need to fund the transaction with "
         "different inputs and republish it."},
        {"minconf", ArgType::NUM, RPCArg::Default{0},
         "If add_inputs is specified, require inputs with at least this many confirmations."},
        {"maxconf", ArgType::NUM, Presence::OPTIONAL_NO_DEFAULT,
         "If add_inputs is specified, require inputs with at most this many confirmations."},
    };
}

// Fallback, description and element fields come from the caller and are moved in, so only the name
// and the shape, a list of objects, are fixed here.
RPCArg InputsArgument(std::string description, RPCArg::Fallback fallback, std::vector<RPCArg> element)
{
    return {"inputs",
            ArgType::ARR,
            std::move(fallback),
            std::move(description),
            {{"", ArgType::OBJ, Presence::OPTIONAL_NO_DEFAULT, "", std::move(element)}}};
}

// The hint is plain text for the help and sets nothing, so it has to match what the calling
// command really does.
std::vector<RPCArg> InputElement(const std::string& sequence_hint)
{
    return {
        {"txid", ArgType::STR_HEX, Presence::REQUIRED, "The transaction id"},
        {"vout", ArgType::NUM, Presence::REQUIRED, "The output number"},
        {"sequence", ArgType::NUM, RPCArg::DefaultText{sequence_hint}, "The sequence number"},
    };
}

// The weight covers the whole input and not just the signature. For a P2WPKH input with a 73-byte
// signature and a 33-byte key that is 41 * 4 = 164, plus a witness of 1 + 1 + 73 + 1 + 33 = 109,
// so 273. ReadInputWeight checks the range.
RPCArg InputWeightArg(RPCArg::Fallback fallback, const std::string& which_signatures)
{
    return {"weight", ArgType::NUM, std::move(fallback),
            "The maximum weight for this input, including the weight of the outpoint and sequence number. "
            "Note that " +
                which_signatures +
                " sizes are not guaranteed to be consistent, so the maximum DER signatures size of 73 bytes "
                "should be used when considering ECDSA signatures.Remember to convert serialized sizes to "
                "weight units when necessary."};
}

// The name of the address option is passed in because commands spell it differently. The rule it
// states is enforced by ReadChange.
RPCArg ChangeTypeArg(const std::string& address_option, const std::string& types)
{
    return {"change_type", ArgType::STR, RPCArg::DefaultText{"set by -changetype"},
            "The output type to use. Only valid if " + address_option + " is not specified. Options are " +
                types + "."};
}

RPCArg IncludeWatchingArg(const std::string& name, const std::string& description)
{
    return {name, ArgType::BOOL, RPCArg::DefaultText{"true for watch-only wallets, otherwise false"},
            description};
}

// The indexes count the recipients as given, so index 0 means the first recipient even if the
// change output is later placed before it. With a fee of 1000 and the list [0, 2], each of the two
// receives 500 less.
RPCArg SubtractFeeArg(const std::string& name, const std::string& which_outputs)
{
    return {name,
            ArgType::ARR,
            RPCArg::Default{UniValue::Array()},
            which_outputs +
                "\nThe fee will be equally deducted from the amount of each specified output.\nThose "
                "recipients will receive less quorvanes than you enter in their corresponding amount "
                "field.\nIf no outputs are specified here, the sender pays the fee.",
            {{"vout_index", ArgType::NUM, Presence::OPTIONAL_NO_DEFAULT,
              "The zero-based output index, before a change output is added."}}};
}

// FundTransaction writes m_weight_limit only if the option is present, so this default is not
// applied there. The value used without the option has to agree with it.
RPCArg MaxTxWeightArg()
{
    return {"max_tx_weight", ArgType::NUM, RPCArg::Default{MAX_PAYMENT_WEIGHT},
            "The maximum acceptable transaction weight.\nTransaction building will fail if this can not be "
            "satisfied."};
}

// ---- fundrawtransaction ----

namespace {

// Takes the raw transaction apart and lets FundTransaction put it together again: the inputs stay
// in tx, while the outputs travel as recipients.
UniValue FundRawTransaction(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    CMutableTransaction tx = DecodeTransactionArgument(call["hexstring"], call["iswitness"]);
    std::vector<std::pair<TxDestination, CAmount>> outputs;
    // The order of the outputs is kept, because both the fee list and the change position refer to
    // it. The references point into the vector and are valid only until the next emplace_back, so
    // each pair is completed within its own round.
    for (const CTxOut& output : tx.vout) {
        auto& [destination, amount] = outputs.emplace_back(TxDestination{}, output.nValue);
        DestinationFromScript(output.scriptPubKey, destination);
    }
    // FundTransaction insists on an empty list. Without this line the call would fail at its first
    // check.
    tx.vout.clear();
    const UniValue& options = call["options"];
    // By position alone: outputs have no names here.
    const std::vector<std::string> names(outputs.size(), "dummy");
    const auto recipients =
        BuildRecipients(outputs, ParseSubtractFeeOutputs(options["subtractFeeFromOutputs"], names));

    CoinControlSettings settings;
    // The settings start fresh for each call, so nothing carries over from an earlier one. They
    // are filled inside, from the same options that supplied the fee list above.
    const BuiltTransaction funded =
        FundTransaction(*wallet, tx, recipients, options, settings, /*override_min_fee=*/true);
    UniValue result = UniValue::Object();
    result.Add("hex", TransactionToHex(*funded.tx));
    result.Add("fee", AmountToUniv(funded.fee));
    // A missing position becomes -1, as 0 is a real one: it means that the change is the first
    // output.
    result.Add("changepos", funded.change_pos ? static_cast<int64_t>(*funded.change_pos) : -1);
    return result;
}

// Joins the shared options with those of this command. The camel-case spellings are the old names
// that FindEither accepts as a second choice.
std::vector<RPCArg> FundRawTransactionOptions()
{
    std::vector<RPCArg> options = CoinChoiceArguments(
        {"add_inputs", ArgType::BOOL, RPCArg::Default{true},
         "For a transaction with existing inputs, automatically include more if they are not enough."});
    // Each name must also be in FundingOptionTypes, or the strict check would refuse an option
    // that the help offers.
    const std::vector<RPCArg> own{
        {"changeAddress", ArgType::STR, RPCArg::DefaultText{"automatic"},
         "The quorvane address to receive the change"},
        {"changePosition", ArgType::NUM, RPCArg::DefaultText{"random"}, "The index of the change output"},
        ChangeTypeArg("changeAddress", R"("legacy", "p2sh-segwit", "bech32", and "bech32m")"),
        IncludeWatchingArg("includeWatching",
                           std::string{"Also select inputs which are watch only."} + ONLY_SOLVABLE_NOTE),
        {"lockUnspents", ArgType::BOOL, RPCArg::Default{false}, "Lock selected unspent outputs"},
        FeeRateArg(),
        FeePerKvBArg(),
        SubtractFeeArg("subtractFeeFromOutputs", "The integers."),
        {"input_weights",
         ArgType::ARR,
         Presence::OPTIONAL_NO_DEFAULT,
         "Inputs and their corresponding weights",
         {{"",
           ArgType::OBJ,
           Presence::OPTIONAL_NO_DEFAULT,
           "",
           {
               {"txid", ArgType::STR_HEX, Presence::REQUIRED, "The transaction id"},
               {"vout", ArgType::NUM, Presence::REQUIRED, "The output index"},
               InputWeightArg(Presence::REQUIRED, "serialized signature"),
           }}}},
        MaxTxWeightArg(),
    };
    // The elements of a const vector can only be copied, while the temporary in the next line can
    // be moved from. The order of insertion is the order in the help.
    options.insert(options.end(), own.begin(), own.end());
    std::ranges::move(FundingOptionsArguments(), std::back_inserter(options));
    return options;
}

} // namespace

// The type check for options is switched off because a plain true is still accepted in place of an
// object. FundTransaction tells the two apart, and OptionReader then checks the object itself.
RPCHelpMan fundrawtransaction()
{
    return {
        "fundrawtransaction",
        "\nIf the transaction has no inputs, they will be automatically selected to meet its out value.\n"
        "It will add at most one change output to the outputs.\n"
        "No existing outputs will be modified unless \"subtractFeeFromOutputs\" is specified.\n"
        "Note that inputs which were signed may need to be resigned after completion since in/outputs have "
        "been added.\n"
        "The inputs added will not be signed, use signrawtransactionwithkey\n"
        "or signrawtransactionwithwallet for that.\n"
        "All existing inputs must either have their previous output transaction be in the wallet\n"
        "or be in the UTXO set. Solving data must be provided for non-wallet inputs.\n"
        "Note that all inputs selected must be of standard form and P2SH scripts must be\n"
        "in the wallet using importaddress or addmultisigaddress (to calculate fees).\n"
        "You can see whether this is the case by checking the \"solvable\" field in the listunspent output.\n"
        "Only pay-to-pubkey, multisig, and P2SH versions thereof are currently supported for watch-only\n",
        {
            {"hexstring", ArgType::STR_HEX, Presence::REQUIRED, "The hex string of the raw transaction"},
            {"options", ArgType::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT,
             "For backward compatibility: passing in a true instead of an object will result in "
             "{\"includeWatching\":true}",
             FundRawTransactionOptions(),
             RPCArgSettings{.no_type_check = true, .oneline_description = "options"}},
            IsWitnessArgument(),
        },
        ObjectResult({
            {RPCResult::Type::STR_HEX, "hex", "The resulting raw transaction (hex-encoded string)"},
            {RPCResult::Type::AMOUNT, "fee", "Fee in ZEMT the resulting transaction pays"},
            {RPCResult::Type::NUM, "changepos", "The position of the added change output, or -1"},
        }),
        RPCExampleText{
            "\nCreate a transaction with no inputs\n" +
            FormatCliExample("createrawtransaction", R"("[]" "{\"myaddress\":0.01}")") +
            "\nAdd sufficient unsigned inputs to meet the output value\n" +
            FormatCliExample("fundrawtransaction", R"("rawtransactionhex")") + "\nSign the transaction\n" +
            FormatCliExample("signrawtransactionwithwallet", R"("fundedtransactionhex")") +
            "\nSend the transaction\n" + FormatCliExample("sendrawtransaction", R"("signedtransactionhex")")},
        FundRawTransaction,
    };
}

} // namespace wallet
