/*
 * Decides whether a transaction has a form ordinary enough for relay, under a RelayPolicy for its
 * outputs and fixed limits for the rest. IsStandardTransaction checks version, weight, input
 * scripts and outputs without the coins spent; InputsAreStandard adds the checks that need the
 * spent scripts. Two size failures have reasons of their own, and IsStandardApartFromSize repeats
 * the push and output checks without the size limits. Inputs are judged by push sizes, script
 * templates and signature operation counts, not by verifying signatures. The functions share no
 * state, and a reason is written only on failure.
 */
#include "policy/standardness.h"

#include "chain/coins.h"
#include "consensus/limits.h"
#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "script/interpreter.h"
#include "script/p2qr_scripts.h"
#include "serialize/serialize.h"

#include <algorithm>
#include <span>

namespace {

// The input that will spend an output.
constexpr uint32_t WITNESS_INPUT_SIZE = 67;
constexpr uint32_t OTHER_INPUT_SIZE = 148;

bool PermitsMultisig(const std::vector<std::vector<unsigned char>>& solutions)
{
    // Needs the solutions of a matched multisig script: the first item holds the required count
    // and the last the number of keys, so neither may be empty.
    const int required = solutions.front()[0];
    const int keys = solutions.back()[0];
    return keys >= 1 && keys <= MAX_BARE_MULTISIG_KEYS && required >= 1 && required <= keys;
}

bool HasValidTimeLock(const CScript& script)
{
    // Matching the template is not enough; the descriptor inside must be valid too.
    uint256 program;
    P2QRTimeLockDescriptor descriptor;
    return ExtractP2QRTimeLockProgram(script, program, descriptor) && descriptor.IsValid();
}

bool ScriptSigsArePushes(const CTransaction& tx)
{
    return std::all_of(tx.vin.begin(), tx.vin.end(),
                       [](const CTxIn& input) { return input.scriptSig.OnlyPushes(); });
}

bool OutputsAreStandard(const CTransaction& tx, const RelayPolicy& policy, std::string& reason)
{
    int null_data_outputs = 0;
    for (const CTxOut& output : tx.vout) {
        ScriptTemplateType type;
        if (!IsStandardOutput(output.scriptPubKey, policy, type)) {
            reason = "scriptpubkey";
            return false;
        }
        if (type == ScriptTemplateType::NULL_DATA) ++null_data_outputs;
        if (type == ScriptTemplateType::MULTISIG && !policy.permit_bare_multisig) {
            reason = "bare-multisig";
            return false;
        }
    }
    if (GetDustOutputs(tx, policy.dust_relay_feerate).size() > MAX_DUST_OUTPUTS) {
        reason = "dust";
        return false;
    }
    if (null_data_outputs > MAX_NULL_DATA_OUTPUTS) {
        reason = "multi-op-return";
        return false;
    }
    return true;
}

// What an input script pushes, in any encoding; nothing when it does more than push.
std::optional<std::vector<P2QRPush>> ReadPushes(const CScript& script)
{
    std::vector<P2QRPush> pushes;
    for (const unsigned char* cursor = script.begin(); cursor < script.end();) {
        // Must be taken before ReadScriptOp moves the cursor past the push. For OP_PUSHDATA1 with
        // 200 bytes, the data starts 2 bytes after the opcode's position and the cursor ends 202
        // bytes after it.
        const unsigned char* data = cursor + 1;
        Opcode opcode;
        if (!ReadScriptOp(cursor, script.end(), opcode) || opcode > OP_16) return std::nullopt;
        if (opcode == OP_PUSHDATA1) data += 1;
        if (opcode == OP_PUSHDATA2) data += 2;
        if (opcode == OP_PUSHDATA4) data += 4;
        pushes.emplace_back(data, cursor);
    }
    return pushes;
}

bool HasFormOfP2QRSpend(std::span<const P2QRPush> pushes)
{
    // Two pushes are a single-key spend, signature then public key, judged by length alone. Any
    // other number must parse as a multisig spend.
    if (pushes.size() == 2) {
        return pushes[0].size() == MLDSA87_SIGNATURE_SIZE && pushes[1].size() == MLDSA87_PUBLIC_KEY_SIZE;
    }
    P2QRMultisigSpend spend;
    return ParseP2QRMultisigSpend(pushes, spend);
}

// The script that a P2SH spend runs: the last item that the input script leaves.
std::optional<CScript> RedeemScriptOf(const CScript& script_sig)
{
    ScriptStack stack;
    if (!EvaluateScript(stack, script_sig, SCRIPT_VERIFY_NONE, BaseSignatureChecker{}, SigVersion::BASE) ||
        stack.empty()) {
        return std::nullopt;
    }
    return CScript(stack.back().begin(), stack.back().end());
}

bool IsStandardP2SHInput(const CScript& script_sig, const Blob160& script_hash)
{
    const auto pushes = ReadPushes(script_sig);
    // A single-key spend has three pushes here: signature, public key and redeem script. Once the
    // redeem script proves to be a P2QR program, the answer is final and the signature operation
    // count below is not used.
    if (pushes && pushes->size() >= 3) {
        const CScript redeem_script(pushes->back().begin(), pushes->back().end());
        uint256 program;
        if (ExtractP2QRProgram(redeem_script, program)) {
            return ScriptId{redeem_script} == script_hash &&
                   HasFormOfP2QRSpend(std::span{*pushes}.first(pushes->size() - 1));
        }
    }
    // A failed run or an empty stack gives no redeem script, which makes the input nonstandard.
    const auto redeem_script = RedeemScriptOf(script_sig);
    return redeem_script && redeem_script->CountSigOps(/*accurate=*/true) <= MAX_P2SH_SIGOPS;
}

bool IsStandardInput(const CScript& script_sig, const CScript& spent_script)
{
    switch (MatchScriptTemplate(spent_script)) {
    case ScriptTemplateType::NONSTANDARD:
    case ScriptTemplateType::WITNESS_UNKNOWN: return false;
    case ScriptTemplateType::QUORVANE_P2QR: {
        const auto pushes = ReadPushes(script_sig);
        return pushes && HasFormOfP2QRSpend(*pushes);
    }
    case ScriptTemplateType::SCRIPTHASH: {
        Blob160 script_hash;
        ExtractP2SHHash(spent_script, script_hash);
        return IsStandardP2SHInput(script_sig, script_hash);
    }
    // The other templates pass without a look at the input script.
    default: return true;
    }
}

} // namespace

CAmount DustThresholdFor(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate)
{
    // With a threshold of 0 such an output is not dust even when its value is 0, since
    // IsDustOutput compares strictly.
    if (output.scriptPubKey.IsProvablyUnspendable()) return 0;
    const size_t script_size = output.scriptPubKey.size();
    const auto output_size =
        static_cast<uint32_t>(sizeof(output.nValue) + CompactSizeLength(script_size) + script_size);
    int version;
    std::vector<unsigned char> program;
    const bool witness = output.scriptPubKey.MatchWitnessProgram(version, program);
    // For a 25-byte script that is no witness program, 8 + 1 + 25 + 148 = 182 bytes; at a rate of
    // 3,000 the threshold is 546, so 545 is dust and 546 is not.
    return dust_relay_feerate.FeeFor(output_size + (witness ? WITNESS_INPUT_SIZE : OTHER_INPUT_SIZE));
}

bool IsDustOutput(const CTxOut& output, CFeeRatePerKvB dust_relay_feerate)
{
    return output.nValue < DustThresholdFor(output, dust_relay_feerate);
}

std::vector<uint32_t> GetDustOutputs(const CTransaction& tx, CFeeRatePerKvB dust_relay_feerate)
{
    std::vector<uint32_t> positions;
    for (uint32_t i = 0; i < tx.vout.size(); ++i) {
        if (IsDustOutput(tx.vout[i], dust_relay_feerate)) positions.push_back(i);
    }
    return positions;
}

bool IsStandardOutput(const CScript& script, const RelayPolicy& policy, ScriptTemplateType& type)
{
    std::vector<std::vector<unsigned char>> solutions;
    type = MatchScriptTemplate(script, solutions);
    switch (type) {
    case ScriptTemplateType::NONSTANDARD: return false;
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: return HasValidTimeLock(script);
    case ScriptTemplateType::MULTISIG: return PermitsMultisig(solutions);
    case ScriptTemplateType::NULL_DATA:
        // An unset limit refuses all null data outputs. The limit covers the whole script, opcodes
        // included, not just the data.
        return policy.max_datacarrier_bytes && script.size() <= *policy.max_datacarrier_bytes;
    default: return true;
    }
}

bool IsStandardTransaction(const CTransaction& tx, const RelayPolicy& policy, std::string& reason)
{
    if (tx.version < 1 || tx.version > MAX_STANDARD_TX_VERSION) {
        reason = "version";
        return false;
    }
    const int64_t weight = TransactionWeight(tx);
    if (weight > MAX_STANDARD_TX_WEIGHT) {
        reason = "tx-size";
        return false;
    }
    for (const CTxIn& input : tx.vin) {
        // This failure returns before later inputs and the outputs are seen, so
        // IsStandardApartFromSize has to go through all of them itself.
        if (input.scriptSig.size() > MAX_ORDINARY_SCRIPTSIG_SIZE) {
            reason = SCRIPTSIG_SIZE_DEFERRED;
            return false;
        }
        if (!input.scriptSig.OnlyPushes()) {
            reason = "scriptsig-not-pushonly";
            return false;
        }
    }
    if (!OutputsAreStandard(tx, policy, reason)) return false;
    // Tested last, so this reason means that everything else passed.
    if (weight > MAX_ORDINARY_TX_WEIGHT) {
        reason = TX_SIZE_DEFERRED;
        return false;
    }
    return true;
}

bool IsStandardApartFromSize(const CTransaction& tx, const RelayPolicy& policy, std::string& reason)
{
    // The version is not looked at here; IsStandardTransaction tests it before it can give either
    // deferred reason.
    if (!ScriptSigsArePushes(tx)) {
        reason = "scriptsig-not-pushonly";
        return false;
    }
    return OutputsAreStandard(tx, policy, reason);
}

bool InputsAreStandard(const CTransaction& tx, const CCoinsViewCache& coins)
{
    // A coinbase input spends no earlier output, so there is no script to look up.
    return tx.IsCoinBase() || std::all_of(tx.vin.begin(), tx.vin.end(), [&](const CTxIn& input) {
               return IsStandardInput(input.scriptSig, coins.PeekCoin(input.prevout).out.scriptPubKey);
           });
}
