/*
 * Gives each script error a fixed English sentence. The error's number serves directly as the
 * index into a table, so the table and the ScriptError_t enumeration must keep the same order.
 * Numbers outside the enumeration share the text of the unknown error.
 */
#include "script/script_error.h"

#include <array>
#include <string_view>

namespace {

// The text at index n belongs to the error with the value n. A new error needs its text at the
// same place; two texts in the wrong order still compile and simply describe each other's error.
constexpr std::array<std::string_view, SCRIPT_ERROR_COUNT> ERROR_TEXTS{{
    "No error",
    "unknown error",
    "Script evaluated without error but finished with a false/empty top stack element",
    "OP_RETURN was encountered",

    "Script is too big",
    "Push value size limit exceeded",
    "Operation limit exceeded",
    "Stack size limit exceeded",
    "Signature count negative or greater than pubkey count",
    "Pubkey count negative or limit exceeded",

    "Script failed an OP_VERIFY operation",
    "Script failed an OP_EQUALVERIFY operation",
    "Script failed an OP_CHECKMULTISIGVERIFY operation",
    "Script failed an OP_CHECKSIGVERIFY operation",
    "Script failed an OP_NUMEQUALVERIFY operation",

    "Opcode missing or not understood",
    "Attempted to use a disabled opcode",
    "Operation not valid with the current stack size",
    "Operation not valid with the current altstack size",
    "Invalid OP_IF construction",

    "Negative locktime",
    "Locktime requirement not satisfied",

    "Signature hash type missing or not understood",
    "Non-canonical DER signature",
    "Data push larger than necessary",
    "Only push operators allowed in signatures",
    "Non-canonical signature: S value is unnecessarily high",
    "Dummy CHECKMULTISIG argument must be zero",
    "Public key is neither compressed or uncompressed",
    "Stack size must be exactly one after execution",
    "OP_IF/NOTIF argument must be minimal",
    "Signature must be zero for failed CHECK(MULTI)SIG operation",

    "NOPx reserved for soft-fork upgrades",
    "Witness version reserved for soft-fork upgrades",
    "Taproot version reserved for soft-fork upgrades",
    "OP_SUCCESSx reserved for soft-fork upgrades",
    "Public key version reserved for soft-fork upgrades",

    "Witness program has incorrect length",
    "Witness program was passed an empty witness",
    "Witness program hash mismatch",
    "Witness requires empty scriptSig",
    "Witness requires only-redeemscript scriptSig",
    "Witness provided for non-witness script",
    "Using non-compressed keys in segwit",

    "Invalid Schnorr signature size",
    "Invalid Schnorr signature hash type",
    "Invalid Schnorr signature",
    "Invalid Taproot control block size",
    "Too much signature validation relative to witness weight",
    "OP_CHECKMULTISIG(VERIFY) is not available in tapscript",
    "OP_IF/NOTIF argument must be minimal in tapscript",

    "Using OP_CODESEPARATOR in non-witness script",
    "Signature is found in scriptCode",
}};
// Texts that are lacking leave empty places at the end of the array: one more error without a text
// makes the last place empty and stops the build. Too many texts do not compile anyway. This
// watches over the number of texts, not their order.
static_assert(!ERROR_TEXTS.back().empty());

} // namespace

std::string ScriptErrorText(ScriptError_t error)
{
    // Tested before the table is read, since a number converted to the enumeration may be
    // anything. SCRIPT_ERROR_COUNT is itself one past the last text and counts as unknown.
    const bool known = error >= SCRIPT_ERROR_NONE && error < SCRIPT_ERROR_COUNT;
    return std::string{ERROR_TEXTS[known ? error : SCRIPT_ERROR_UNKNOWN]};
}
