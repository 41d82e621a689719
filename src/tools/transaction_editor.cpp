/*
 * Runs editing commands from text against one transaction, reads that transaction from hex, and
 * registers the options with their help. RunCommand parts the name from the value, tries the table
 * of edits and then sign, load and set, which need the registers as well. The registers live for
 * one call of RunEditCommands, so a load or set has to stand before the sign that uses it. Errors
 * leave as exceptions, with the edits of earlier commands still in place.
 */
#include "tools/transaction_editor.h"

#include "codec/hex_decoding.h"
#include "common/args.h"
#include "common/base_params.h"
#include "keys/private_key.h"
#include "system/files.h"
#include "tools/edit_commands.h"
#include "tools/edit_signing.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <string_view>

namespace {

using Edit = void (*)(CMutableTransaction&, const std::string&);

struct EditCommand {
    std::string_view name;
    Edit edit;
};

// Names are compared whole, so "in" does not catch "delin" and the order of the rows has no
// effect. A new row needs a function of the Edit signature; commands that use registers belong in
// RunCommand.
constexpr EditCommand EDIT_COMMANDS[]{
    {"nversion", SetTxVersion},
    {"locktime", SetTxLockTime},
    {"replaceable", MakeTxReplaceable},
    {"delin", DeleteTxInput},
    {"in", AddTxInput},
    {"delout", DeleteTxOutput},
    {"outaddr", AddTxAddressOutput},
    {"outpubkey", AddTxPubKeyOutput},
    {"outmultisig", AddTxMultisigOutput},
    {"outscript", AddTxScriptOutput},
    {"outdata", AddTxDataOutput},
};

void RunCommand(CMutableTransaction& tx, TxToolRegisters& registers, std::string_view command)
{
    // Only the first "=" separates, so a value may hold more of them: set=a:"x=y" gives the name
    // set and the value a:"x=y".
    const size_t separator = command.find('=');
    const std::string_view name{command.substr(0, separator)};
    // Without "=" the whole text is the name and the value is empty, which MakeTxReplaceable takes
    // as all inputs and TxToolSign as SIGHASH_ALL.
    const std::string value{separator == command.npos ? "" : command.substr(separator + 1)};

    const auto* edit = std::find_if(std::begin(EDIT_COMMANDS), std::end(EDIT_COMMANDS),
                                    [name](const EditCommand& known) { return known.name == name; });
    if (edit != std::end(EDIT_COMMANDS)) {
        edit->edit(tx, value);
    } else if (name == "sign") {
        // Making signatures needs this context, so it has to live until TxToolSign returns; the
        // other commands do without it.
        const SigningContext context;
        TxToolSign(tx, registers, value);
    } else if (name == "load") {
        LoadRegister(registers, value);
    } else if (name == "set") {
        SetRegister(registers, value);
    } else {
        throw std::runtime_error{"unknown command"};
    }
}

} // namespace

void RegisterEditorOptions(ArgsManager& args)
{
    args.RegisterHelpOptions();
    const auto option = [&args](std::string_view name, const char* help) {
        args.AddArg(name, help, ArgsManager::ANY_VALUE, OptionCategory::General);
    };
    option("-version", "Print version and exit");
    option("-create", "Create new, empty TX.");
    option("-json", "Select JSON output");
    option("-txid", "Output only the hex-encoded transaction id of the resultant transaction.");
    AddChainSelectionOptions(args);

    // Listed with the options, but never parsed as one: they have no dash.
    const auto command = [&args](std::string_view name, const char* help) {
        args.AddArg(name, help, ArgsManager::ANY_VALUE, OptionCategory::Commands);
    };
    // These entries only describe; the names that work are those in EDIT_COMMANDS and RunCommand,
    // so a new command needs a change in both places.
    command("delin=N", "Delete input N from TX");
    command("delout=N", "Delete output N from TX");
    command("in=TXID:VOUT(:SEQUENCE_NUMBER)", "Add input to TX");
    command("locktime=N", "Set TX lock time to N");
    command("nversion=N", "Set TX version to N");
    command("outaddr=VALUE:ADDRESS", "Add address-based output to TX");
    command("outdata=[VALUE:]DATA", "Add data-based output to TX");
    // PUBKEYS is the count of the keys that follow, and AddTxMultisigOutput finds the flags by it.
    command("outmultisig=VALUE:REQUIRED:PUBKEYS:PUBKEY1:PUBKEY2:....[:FLAGS]",
            "Add Pay To n-of-m Multi-sig output to TX. n = REQUIRED, m = PUBKEYS. Optionally add the \"W\" "
            "flag to produce a pay-to-witness-script-hash output. Optionally add the \"S\" flag to wrap the "
            "output in a pay-to-script-hash. With both flags, nobody can ever spend the coins.");
    command("outpubkey=VALUE:PUBKEY[:FLAGS]",
            "Add pay-to-pubkey output to TX. Optionally add the \"W\" flag to produce a "
            "pay-to-witness-pubkey-hash output. Optionally add the \"S\" flag to wrap the output in a "
            "pay-to-script-hash. With both flags, nobody can ever spend the coins.");
    command("outscript=VALUE:SCRIPT[:FLAGS]",
            "Add raw script output to TX. Optionally add the \"W\" flag to produce a "
            "pay-to-witness-script-hash output. Optionally add the \"S\" flag to wrap the output in a "
            "pay-to-script-hash. With both flags, nobody can ever spend the coins.");
    command("replaceable(=N)",
            "Sets Replace-By-Fee (RBF) opt-in sequence number for input N. If N is not provided, the command "
            "attempts to opt-in all available inputs for RBF. If the transaction has no inputs, this option "
            "is ignored.");
    command("sign=SIGHASH-FLAGS",
            "Add zero or more signatures to transaction. This command requires JSON registers:prevtxs=JSON "
            "object, privatekeys=JSON object. See signrawtransactionwithkey docs for format of sighash "
            "flags, JSON objects.");

    // These two fill registers and leave the transaction alone, and are listed in a category of
    // their own.
    args.AddArg("load=NAME:FILENAME", "Load JSON file FILENAME into register NAME", ArgsManager::ANY_VALUE,
                OptionCategory::RegisterCommands);
    args.AddArg("set=NAME:JSON-STRING", "Set register NAME to given JSON-STRING", ArgsManager::ANY_VALUE,
                OptionCategory::RegisterCommands);
}

void RunEditCommands(CMutableTransaction& tx, std::span<const char* const> commands)
{
    TxToolRegisters registers;
    for (const char* command : commands) RunCommand(tx, registers, command);
}

CMutableTransaction ReadEditedTransaction(const std::string& text)
{
    std::string hex{text};
    if (text == "-") {
        // Takes standard input to its end, so nothing is left there for a later reader.
        const std::optional<std::string> input{ReadToEnd(stdin)};
        if (!input) throw std::runtime_error{"error reading stdin"};
        // Piped text commonly ends in a line break, which is not part of the hex. Text given
        // directly is used as it stands.
        hex = TrimWhitespace(*input);
    }
    CMutableTransaction tx;
    if (!DecodeTransactionHex(tx, hex, /*permit_legacy=*/true))
        throw std::runtime_error{"invalid transaction encoding"};
    return tx;
}
