/*
 * Decides whether a transaction or an input script above the ordinary size limits may still enter
 * the mempool, because it has the form of a P2QR payment or spend. An oversized transaction is
 * judged by its outputs, a long input script by the coin it spends and by its pushes. A spend
 * carried in P2SH first gives up its redeem script; from there on it is treated like a native one.
 * Each refusal puts its reason in the state.
 */
#include "validation/p2qr_size_rules.h"

#include "chain/coins.h"
#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_spend.h"
#include "logging/logger.h"
#include "policy/standardness.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"
#include "util/format.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

constexpr auto NOT_STANDARD = TxValidationResult::TX_NOT_STANDARD;

// Pushes of the largest policy spend and a redeem script.
constexpr size_t MAX_PUSHES = 3 + 3 * P2QR_MULTISIG_MAX_SIGNERS;
constexpr size_t MAX_PUSHES_EXTENDED = 3 + 4 * P2QR_MULTISIG_MAX_SIGNERS;

bool IsNativeP2QROutput(const CTxOut& output)
{
    uint256 program;
    return ExtractP2QRProgram(output.scriptPubKey, program);
}

// A signature and a key, or the spend of a policy.
bool HasSpendForm(const std::vector<P2QRPush>& pushes, std::string& error)
{
    if (pushes.size() == 2) return CheckP2QRSingleKeySizes(pushes[0], pushes[1], error);
    P2QRMultisigSpend spend;
    return ParseP2QRMultisigSpend(pushes, spend, &error);
}

// Takes the redeem script off the pushes.
bool CheckRedeemScript(std::vector<P2QRPush>& pushes, const Blob160& script_hash, TxValidationState& state)
{
    // Two pushes for a signature and a key, plus the redeem script, make the smallest spend.
    if (pushes.size() < 3) {
        return state.Invalid(
            NOT_STANDARD, "quor_vane-p2qr-p2sh-scriptsig-format",
            tinyformat::formatString(
                "expected at least 3 pushes for P2SH-carried QUORVANE_P2QR spend, got %u", pushes.size()));
    }
    const CScript redeem_script(pushes.back().begin(), pushes.back().end());
    // The script must go before the form is checked, since HasSpendForm knows a single key by a
    // count of exactly two: three pushes become two here.
    pushes.pop_back();
    uint256 program;
    if (!ExtractP2QRProgram(redeem_script, program)) {
        return state.Invalid(NOT_STANDARD, "quor_vane-p2qr-p2sh-redeemscript",
                             "P2SH-carried QUORVANE_P2QR redeemScript is not native QUORVANE_P2QR");
    }
    // Ties the pushed script to the coin: without this, any native P2QR script could be shown here
    // for any P2SH output.
    if (ScriptId{redeem_script} != script_hash) {
        return state.Invalid(NOT_STANDARD, "quor_vane-p2qr-p2sh-redeemscript-hash",
                             "P2SH-carried QUORVANE_P2QR redeemScript hash does not match prevout");
    }
    return true;
}

bool CheckLongInputScript(const CTxIn& input, const CScript& spent_script, size_t max_pushes,
                          TxValidationState& state)
{
    const bool native = PaysToP2QRProgram(spent_script);
    Blob160 script_hash;
    if (!native && !ExtractP2SHHash(spent_script, script_hash)) {
        // Neither native P2QR nor P2SH: an ordinary coin earns no exception for its long script.
        return state.Invalid(NOT_STANDARD, "scriptsig-size");
    }
    const std::string format_reason =
        native ? "quor_vane-p2qr-scriptsig-format" : "quor_vane-p2qr-p2sh-scriptsig-format";

    std::vector<P2QRPush> pushes;
    std::string error;
    if (!ParseP2QRScriptPushes(input.scriptSig, pushes, &error, max_pushes)) {
        return state.Invalid(NOT_STANDARD, format_reason, error);
    }
    // The callee has set its own reason, so none is added here.
    if (!native && !CheckRedeemScript(pushes, script_hash, state)) return false;
    if (!HasSpendForm(pushes, error)) return state.Invalid(NOT_STANDARD, format_reason, error);

    LOG_DEBUG(LogCategory::MEMPOOL,
              "QUORVANE_P2QR policy debug: accepted %s P2QR oversized scriptSig envelope for prevout=%s:%u\n",
              native ? "native" : "P2SH-carried", input.prevout.hash.GetHex(), input.prevout.n);
    return true;
}

} // namespace

bool CheckOversizedTransaction(const CTransaction& tx, TxValidationState& state)
{
    if (!std::ranges::all_of(tx.vout, IsNativeP2QROutput)) {
        return state.Invalid(NOT_STANDARD, "tx-size");
    }
    LOG_DEBUG(LogCategory::MEMPOOL,
              "QUORVANE_P2QR policy debug: accepted oversized P2QR tx-size exception: tx=%s weight=%u\n",
              tx.GetHash().GetHex(), TransactionWeight(tx));
    return true;
}

bool CheckLongInputScripts(const CTransaction& tx, const CCoinsViewCache& coins, bool extended_limit,
                           TxValidationState& state)
{
    const size_t max_pushes = extended_limit ? MAX_PUSHES_EXTENDED : MAX_PUSHES;
    // Stops at the first input that fails, so the state keeps that one's reason. Short scripts
    // pass without a look at their coin.
    return std::ranges::all_of(tx.vin, [&](const CTxIn& input) {
        return input.scriptSig.size() <= MAX_ORDINARY_SCRIPTSIG_SIZE ||
               CheckLongInputScript(input, coins.PeekCoin(input.prevout).out.scriptPubKey, max_pushes, state);
    });
}
