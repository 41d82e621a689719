#include "wallet/keys/p2qr_input_scripts.h"

#include "consensus/p2qr_spend.h"
#include "script/templates.h"
#include "wallet/records/key_records.h"

#include <string_view>

namespace wallet {

namespace {

// With the low byte first; zero is one byte, too.
std::vector<unsigned char> EncodeMinimalUInt16(size_t number)
{
    const auto low = static_cast<unsigned char>(number & 0xff);
    const auto high = static_cast<unsigned char>(number >> 8);
    if (high == 0) return {low};
    return {low, high};
}

} // namespace

CScript VaultInputScript(const P2QRSignerPolicy& policy, const std::vector<VaultSignature>& signatures)
{
    CScript script;
    for (const VaultSignature& each : signatures) script.AppendPushData(each.signature);
    for (const VaultSignature& each : signatures)
        script.AppendPushData(EncodeMinimalUInt16(each.signer_index));
    for (const VaultSignature& each : signatures) script.AppendPushData(each.pubkey);
    for (const uint256& signer : policy.signer_programs) script.AppendPushData(signer);
    script.AppendPushData(EncodeMinimalUInt16(policy.required));
    return script.AppendPushData(EncodeMinimalUInt16(policy.signer_programs.size()));
}

std::optional<std::string> FindP2QRInputFault(const CTransaction& tx, size_t input_index,
                                              const std::vector<CTxOut>& spent_outputs,
                                              const P2QRSighashMidstate& midstate)
{
    static constexpr bool EXTENDED_LIMIT = true;
    const CTxOut& spent = spent_outputs[input_index];
    const auto check = [&](auto verify, std::string_view failure) {
        std::string error;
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
        if (!IsP2SHCarriedP2QRSpend(spent.scriptPubKey, tx.vin[input_index].scriptSig, EXTENDED_LIMIT))
            return {};
        return check(VerifyP2SHCarriedP2QRSpend, "QUORVANE_P2QR P2SH self-verification failed: ");
    default: return {};
    }
}

} // namespace wallet
