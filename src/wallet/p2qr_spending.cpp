/*
 * Works out what it takes to spend a P2QR output, and passes key requests and loaded records on to
 * the P2QR key manager. That manager may not exist: the queries then come back empty or false,
 * while the Load methods create it.
 */
#include "wallet/p2qr_spending.h"

#include "script/p2qr_scripts.h"
#include "script/templates.h"
#include "wallet/key_manager_registry.h"

#include <algorithm>

namespace wallet {

namespace {

// What a signed input takes: outpoint, sequence, and the input script with its length.
int32_t SignedP2QRInputSize(const P2QRSpendInfo& info)
{
    static constexpr int32_t OUTPOINT_AND_SEQUENCE = 40;
    static constexpr int32_t SIGNATURE_AND_KEY = 7'225;
    static constexpr int32_t REDEEM_SCRIPT = 35;
    // With the index of its signer.
    static constexpr int32_t APPROVAL = 7'228;
    static constexpr int32_t SIGNER_PROGRAM = 33;
    static constexpr int32_t VAULT_COUNTS = 6;

    int32_t script_size = info.wrapped ? REDEEM_SCRIPT : 0;
    if (info.multisig) {
        const auto signers = static_cast<int32_t>(info.signer_programs.size());
        script_size += SIGNER_PROGRAM * signers + APPROVAL * info.required + VAULT_COUNTS;
    } else {
        script_size += SIGNATURE_AND_KEY;
    }
    // A plain key gives 7225 + 3 + 40 = 7268, the 3 being the length prefix of a script from 253
    // to 65535 bytes. Two of three signers give 99 + 14456 + 6 = 14561 for the script and 14604 in
    // all.
    return script_size + static_cast<int32_t>(CompactSizeLength(script_size)) + OUTPOINT_AND_SEQUENCE;
}

} // namespace

std::optional<P2QRSpendInfo> KeyManagerRegistry::GetP2QRSpendInfo(const CScript& script) const
{
    if (!m_p2qr_key_manager) return {};
    const auto program = m_p2qr_key_manager->ProgramForScript(script);
    if (!program) return {};

    P2QRSpendInfo info;
    info.program = *program;
    info.script = GetScriptForP2QR(*program);
    info.wrapped = script.IsP2SH();
    // A script that has a program but is neither P2SH nor the plain form for that program is taken
    // as time-locked.
    info.time_locked = !info.wrapped && script != info.script;
    P2QRSignerPolicy policy;
    // The policy comes first, so a multisig needs no key of this wallet: own_signers may be 0. A
    // lone program without a key record gives nothing.
    if (m_p2qr_key_manager->GetMultisigPolicy(*program, policy)) {
        info.multisig = true;
        info.required = policy.required;
        info.signer_programs = std::move(policy.signer_programs);
        info.own_signers = static_cast<uint16_t>(
            std::count_if(info.signer_programs.begin(), info.signer_programs.end(),
                          [&](const uint256& signer) { return m_p2qr_key_manager->HasKeyRecord(signer); }));
    } else if (!m_p2qr_key_manager->HasKeyRecord(*program)) {
        return {};
    }
    // Has to come last, as the size depends on wrapped, multisig, required and signer_programs.
    info.input_size = SignedP2QRInputSize(info);
    return info;
}

bool KeyManagerRegistry::GetP2QRProgramForScript(const CScript& script, uint256& program) const
{
    // Time-locked scripts are refused here, though GetP2QRSpendInfo takes them. So are multisig
    // programs, unless there is a key record for the program itself. The output argument is
    // written only on success.
    if (!m_p2qr_key_manager || MatchScriptTemplate(script) == ScriptTemplateType::QUORVANE_P2QR_TIMELOCK) {
        return false;
    }
    const auto found = m_p2qr_key_manager->ProgramForScript(script);
    if (!found || !m_p2qr_key_manager->HasKeyRecord(*found)) return false;
    program = *found;
    return true;
}

bool KeyManagerRegistry::GetP2QRPubKey(const uint256& program, std::vector<unsigned char>& pubkey) const
{
    return m_p2qr_key_manager && m_p2qr_key_manager->GetPubKeyForProgram(program, pubkey);
}

bool KeyManagerRegistry::GetP2QRSeed(const uint256& program, SecureBytes& seed) const
{
    return m_p2qr_key_manager && m_p2qr_key_manager->GetSeed(program, seed);
}

bool KeyManagerRegistry::LoadQuorvaneP2QRKey(const uint256& program, const P2QRKeyRecord& record)
{
    const bool loaded = GetOrCreateP2QRKeyManager().LoadKey(program, record);
    // A later key that loads well does not clear this. A multisig policy that fails to load does
    // not set it, but only gives false.
    if (!loaded) m_has_damaged_p2qr_keys = true;
    return loaded;
}

bool KeyManagerRegistry::LoadCryptedQuorvaneP2QRKey(const uint256& program,
                                                    const P2QRCryptedKeyRecord& record)
{
    const bool loaded = GetOrCreateP2QRKeyManager().LoadCryptedKey(program, record);
    if (!loaded) m_has_damaged_p2qr_keys = true;
    return loaded;
}

bool KeyManagerRegistry::LoadQuorvaneP2QRMultisig(const uint256& program, const P2QRSignerPolicy& policy)
{
    return GetOrCreateP2QRKeyManager().LoadMultisigPolicy(program, policy);
}

} // namespace wallet
