/*
 * Runs the P2QR spend verifiers on the inputs of a signed transaction, choosing the verifier by
 * the template of the output spent. FindP2QRInputFault handles one input and FindSoundP2QRInputs
 * all of them, building the sighash midstate once and sharing it. Both index the spent outputs by
 * input number, so the two lists must run in the same order.
 */
#include "script/signing/p2qr_input_check.h"

#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "script/templates.h"

#include <string_view>

std::optional<std::string> FindP2QRInputFault(const CTransaction& tx, size_t input_index,
                                              const std::vector<CTxOut>& spent_outputs,
                                              const P2QRSighashMidstate& midstate)
{
    static constexpr bool EXTENDED_LIMIT = true;
    const CTxOut& spent = spent_outputs[input_index];
    const auto check = [&](auto verify, std::string_view failure) {
        std::string error;
        // Success is an empty string, not an empty optional, which would mean that the input
        // spends no P2QR output.
        if (verify(tx, input_index, spent, spent_outputs, midstate, error, EXTENDED_LIMIT))
            return std::string{};
        return std::string{failure} + error;
    };

    switch (MatchScriptTemplate(spent.scriptPubKey)) {
    case ScriptTemplateType::QUORVANE_P2QR:
        return check(VerifyP2QRSpend, "QUORVANE_P2QR self-verification failed: ");
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK:
        return check(VerifyP2QRTimeLockSpend, "QUORVANE_P2QR time-lock self-verification failed: ");
    case ScriptTemplateType::SCRIPTHASH:
        // A script hash does not show what it hides, so the scriptSig has to tell whether P2QR is
        // carried inside. Other P2SH inputs count as not P2QR.
        if (!IsP2SHCarriedP2QRSpend(spent.scriptPubKey, tx.vin[input_index].scriptSig, EXTENDED_LIMIT))
            return {};
        return check(VerifyP2SHCarriedP2QRSpend, "QUORVANE_P2QR P2SH self-verification failed: ");
    default: return {};
    }
}

std::vector<bool> FindSoundP2QRInputs(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs)
{
    // An empty optional does not equal "", so inputs without P2QR come out false, just like faulty
    // ones.
    const P2QRSighashMidstate midstate = BuildSighashMidstate(tx, spent_outputs);
    std::vector<bool> is_sound;
    for (size_t i = 0; i < tx.vin.size(); ++i)
        is_sound.push_back(FindP2QRInputFault(tx, i, spent_outputs, midstate) == "");
    return is_sound;
}
