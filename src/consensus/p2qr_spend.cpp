/*
 * Decides whether an input may spend a P2QR coin, be it native, time-locked or carried by P2SH,
 * and counts the signatures that such a check would verify. The three verifying functions share
 * one path: check the arguments, take the program from the output or the redeem script, split the
 * input script into pushes, then compare key or policy with the program and verify the signatures.
 * The helpers that parse or count do no signature verification. Pushes are views of the input
 * script, so the transaction must outlive them.
 */
#include "consensus/p2qr_spend.h"

#include "consensus/p2qr_sighash.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"

#include <optional>
#include <span>
#include <string_view>
#include <utility>

namespace {

// The largest policies have 1,024 signers. A legacy spend by all of them has n + 2m + 2 pushes, one that
// names its signers by their programs n + 3m + 2.
constexpr size_t MAX_PUSHES = 2 + 3 * P2QR_MULTISIG_MAX_SIGNERS;
// Room for n + 3m + 2 at 1,024-of-1,024, which is 4,098 pushes. The smaller limit of 3,074 fits a
// legacy spend of that size, but with 1,024 programs it leaves room for at most 682 signatures:
// 1,024 + 3 * 682 + 2 = 3,072.
constexpr size_t MAX_PUSHES_EXTENDED = 2 + 4 * P2QR_MULTISIG_MAX_SIGNERS;

// Covers the pushes that authorise the spend. Callers that handle P2SH add one for the redeem
// script.
size_t PushLimit(bool extended_limit) { return extended_limit ? MAX_PUSHES_EXTENDED : MAX_PUSHES; }

bool Fail(std::string& error, std::string_view reason)
{
    error = reason;
    return false;
}

bool ParseP2QRScriptSigPushes(const CScript& script_sig, std::vector<P2QRPush>& pushes, std::string& error,
                              size_t max_pushes)
{
    std::string reason;
    return ParseP2QRScriptPushes(script_sig, pushes, &reason, max_pushes) ||
           Fail(error, "QUORVANE_P2QR scriptSig push format invalid: " + reason);
}

CScript ScriptOf(P2QRPush push) { return CScript(push.begin(), push.end()); }

// The program that a P2SH-carried spend commits to. Takes the redeem script off the pushes; nothing when it
// is none or does not hash to the output.
std::optional<uint256> TakeRedeemProgram(std::vector<P2QRPush>& pushes, const Blob160& script_hash)
{
    // There is a last push to take, because the parser refuses an empty script. It comes off the
    // list even when the result is nothing.
    const CScript redeem_script{ScriptOf(pushes.back())};
    pushes.pop_back();
    uint256 program;
    // Both conditions are needed: the script must have the P2QR form, and the output must have
    // committed to exactly this script.
    if (!ExtractP2QRProgram(redeem_script, program) || ScriptId{redeem_script} != script_hash)
        return std::nullopt;
    return program;
}

size_t CountSignatures(std::span<const P2QRPush> pushes)
{
    // A multisig spend has at least five pushes, so two can only mean signature and public key.
    // Their sizes are not looked at here.
    if (pushes.size() == 2) return 1;
    P2QRMultisigSpend spend;
    // The parser demands exactly the required number of signatures, so a 2-of-3 spend counts as 2.
    // A malformed one counts as 0.
    return ParseP2QRMultisigSpend(pushes, spend) ? spend.signatures.size() : 0;
}

// One input that claims to spend a P2QR output of some kind. `kind` opens the texts that differ between the
// kinds.
class P2QRInput
{
public:
    P2QRInput(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
              const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
              std::string& error, std::string_view kind)
        : m_tx(tx), m_input_index(input_index), m_spent_output(spent_output), m_spent_outputs(spent_outputs),
          m_midstate(midstate), m_error(error), m_kind(kind)
    {
        // A message left from an earlier call must not survive, so that after success the text is
        // empty. The other arguments are held by reference and must outlive this object.
        m_error.clear();
    }

    // Whether the arguments belong together and the input has no witness.
    bool CheckSetting()
    {
        // The index and the length of the list come first because the tests below use the index on
        // both lists.
        if (m_input_index >= m_tx.vin.size()) return FailKind("input index out of range");
        if (m_spent_outputs.size() != m_tx.vin.size())
            return FailKind("validation requires all spent outputs");
        // The digest function treats these conditions as fatal. Here they become an ordinary
        // refusal with a reason.
        if (!m_midstate.m_ready || m_midstate.m_txid != m_tx.GetHash()) {
            return FailKind("sighash midstate is missing or not bound to this transaction");
        }
        // The digest takes in this output directly and the whole list through the midstate, so the
        // two must tell the same story about the coin.
        if (m_spent_outputs[m_input_index] != m_spent_output) {
            return FailKind("spent_output does not match spent_outputs[input_index]");
        }
        // The authorisation is read from scriptSig alone; witness data would play no part in it.
        if (!m_tx.vin[m_input_index].scriptWitness.IsNull()) {
            return FailKind("spends must not contain witness data");
        }
        return true;
    }

    bool Split(std::vector<P2QRPush>& pushes, size_t max_pushes)
    {
        return ParseP2QRScriptSigPushes(m_tx.vin[m_input_index].scriptSig, pushes, m_error, max_pushes);
    }

    // Whether the pushes authorise a spend from this program.
    bool CheckAuthorisation(std::span<const P2QRPush> pushes, const uint256& program)
    {
        // The number of pushes chooses the kind of spend. Anything but two goes to the multisig
        // parser, which refuses fewer than five. A redeem script must be off the list by now, or a
        // single-key spend would have three.
        if (pushes.size() == 2) return VerifyP2QRSingleKey(pushes[0], pushes[1], program);
        P2QRMultisigSpend spend;
        std::string reason;
        if (!ParseP2QRMultisigSpend(pushes, spend, &reason))
            return FailKind("multisig spend invalid: " + reason);
        return VerifyP2QRMultisig(spend, program);
    }

private:
    bool FailKind(const std::string& reason) { return Fail(m_error, std::string{m_kind} + " " + reason); }

    // It does not depend on the signer, so all signatures of one input sign the same digest.
    uint256 Digest() const
    {
        return P2QRSignatureHashCore(m_tx, m_input_index, m_spent_output, m_spent_outputs, m_midstate);
    }

    // The cheap tests come first: sizes, then the hash of the key, and the signature last. Without
    // the comparison with the program, a valid signature by a stranger's key would do.
    bool VerifyP2QRSingleKey(P2QRPush signature, P2QRPush public_key, const uint256& program)
    {
        if (!CheckP2QRSingleKeySizes(signature, public_key, m_error)) return false;
        if (ComputeP2QRProgram(public_key) != program) {
            return Fail(m_error, "QUORVANE_P2QR public key does not match committed program");
        }
        return MLDSA87Verify(public_key, Digest(), signature) ||
               Fail(m_error, "QUORVANE_P2QR ML-DSA-87 signature verification failed");
    }

    // The parser has established that counts, sizes, order and signing keys fit together.
    bool VerifyP2QRMultisig(const P2QRMultisigSpend& spend, const uint256& program)
    {
        // A parsed spend has at least one signer and fills one of the two lists, so this tells the
        // forms apart.
        const bool legacy = !spend.pubkeys.empty();
        // The policy is compared before a signature is verified. It binds the threshold as well as
        // the signers, so a spender cannot lower `required` or swap a key.
        if (legacy) {
            if (ComputeP2QRLegacyMultisigProgram(spend.required, spend.pubkeys) != program) {
                return Fail(m_error,
                            "QUORVANE_P2QR legacy multisig pubkey policy does not match committed program");
            }
        } else if (ComputeP2QRSignerPolicyProgram(spend.required, spend.signer_programs) != program) {
            return Fail(m_error,
                        "QUORVANE_P2QR multisig signer address policy does not match committed program");
        }

        // Computed once, outside the loop: a spend can bring up to 1,024 signatures.
        const uint256 digest{Digest()};
        for (size_t i = 0; i < spend.signatures.size(); ++i) {
            // With the indexes 0 and 2, the second signature is checked against the third legacy
            // key. In the other form the keys already stand in the order of the signatures, and
            // the parser has matched them to their programs.
            const P2QRPush key{legacy ? spend.pubkeys[spend.signer_indexes[i]] : spend.signing_pubkeys[i]};
            // Every signature must hold, and the first that fails ends the check. A spend carries
            // just as many as the policy requires, so there is no spare one to fall back on.
            if (MLDSA87Verify(key, digest, spend.signatures[i])) continue;
            return Fail(m_error, legacy
                                     ? "QUORVANE_P2QR legacy multisig ML-DSA-87 signature verification failed"
                                     : "QUORVANE_P2QR multisig ML-DSA-87 signature verification failed");
        }
        return true;
    }

    const CTransaction& m_tx;
    uint32_t m_input_index;
    const CTxOut& m_spent_output;
    const std::vector<CTxOut>& m_spent_outputs;
    const P2QRSighashMidstate& m_midstate;
    std::string& m_error;
    std::string_view m_kind;
};

} // namespace

bool VerifyP2QRSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                     const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                     std::string& error, bool extended_limit)
{
    P2QRInput input{tx, input_index, spent_output, spent_outputs, midstate, error, "QUORVANE_P2QR"};
    if (!input.CheckSetting()) return false;
    uint256 program;
    if (!ExtractP2QRProgram(spent_output.scriptPubKey, program)) {
        return Fail(error, "QUORVANE_P2QR validation called for non-P2QR output");
    }
    std::vector<P2QRPush> pushes;
    // The split must succeed first: on failure the list may be partly filled and must not be
    // judged.
    return input.Split(pushes, PushLimit(extended_limit)) && input.CheckAuthorisation(pushes, program);
}

bool VerifyP2SHCarriedP2QRSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                                const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                                std::string& error, bool extended_limit)
{
    P2QRInput input{tx, input_index, spent_output, spent_outputs, midstate, error, "QUORVANE_P2QR P2SH"};
    if (!input.CheckSetting()) return false;
    Blob160 script_hash;
    if (!ExtractP2SHHash(spent_output.scriptPubKey, script_hash)) {
        return Fail(error, "QUORVANE_P2QR P2SH validation called for non-P2SH output");
    }
    std::vector<P2QRPush> pushes;
    // One push more than the native limit, for the redeem script at the end.
    if (!input.Split(pushes, PushLimit(extended_limit) + 1)) return false;

    // The same steps as TakeRedeemProgram, taken apart so that each failure has its own text.
    const CScript redeem_script{ScriptOf(pushes.back())};
    pushes.pop_back();
    uint256 program;
    if (!ExtractP2QRProgram(redeem_script, program)) {
        return Fail(error, "QUORVANE_P2QR P2SH redeem script is not a P2QR redeem script");
    }
    // Ties the redeem script to the coin. Otherwise a spender could bring a script with a program
    // of their own and sign for that.
    if (ScriptId{redeem_script} != script_hash) {
        return Fail(error, "QUORVANE_P2QR P2SH redeem script hash does not match prevout");
    }
    return input.CheckAuthorisation(pushes, program);
}

bool VerifyP2QRTimeLockSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                             const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                             std::string& error, bool extended_limit)
{
    P2QRInput input{tx, input_index, spent_output, spent_outputs, midstate, error, "QUORVANE_P2QR_TIMELOCK"};
    if (!input.CheckSetting()) return false;
    uint256 program;
    // Filled along with the program and not used further: this function settles who may spend, not
    // whether the lock has run out.
    P2QRTimeLockDescriptor lock;
    if (!ExtractP2QRTimeLockProgram(spent_output.scriptPubKey, program, lock)) {
        return Fail(error, "QUORVANE_P2QR_TIMELOCK validation called for non-timelock output");
    }
    std::vector<P2QRPush> pushes;
    return input.Split(pushes, PushLimit(extended_limit)) && input.CheckAuthorisation(pushes, program);
}

bool CheckP2QRSingleKeySizes(P2QRPush signature, P2QRPush public_key, std::string& error)
{
    if (signature.size() != MLDSA87_SIGNATURE_SIZE)
        return Fail(error, "QUORVANE_P2QR signature has invalid size");
    if (public_key.size() != MLDSA87_PUBLIC_KEY_SIZE)
        return Fail(error, "QUORVANE_P2QR public key has invalid size");
    return true;
}

// For single-key spends. The results point into `script_sig`, which must outlive them, and they
// are already set when the final size check fails, so use them just on true.
bool ParseP2QRScriptSig(const CScript& script_sig, P2QRPush& signature, P2QRPush& public_key,
                        std::string& error)
{
    signature = {};
    public_key = {};
    error.clear();
    std::vector<P2QRPush> pushes;
    // With a limit of 2 a third push already fails in the parser, under its text for a bad push
    // format. The test below therefore catches a lone push.
    if (!ParseP2QRScriptSigPushes(script_sig, pushes, error, 2)) return false;
    if (pushes.size() != 2) {
        return Fail(error, "QUORVANE_P2QR scriptSig must contain exactly signature and public key");
    }
    signature = pushes[0];
    public_key = pushes[1];
    return CheckP2QRSingleKeySizes(signature, public_key, error);
}

// Reads the form of the script and has no output to compare with: whether the redeem script hashes
// to the coin's P2SH hash is for the caller to check.
bool ParseP2SHCarriedP2QRScriptSig(const CScript& script_sig, P2QRPush& signature, P2QRPush& public_key,
                                   CScript& redeem_script, uint256& program, std::string& error)
{
    signature = {};
    public_key = {};
    redeem_script.clear();
    program.SetNull();
    error.clear();
    std::vector<P2QRPush> pushes;
    if (!ParseP2QRScriptSigPushes(script_sig, pushes, error, 3)) return false;
    if (pushes.size() != 3) {
        return Fail(error,
                    "QUORVANE_P2QR P2SH scriptSig must contain signature, public key, and redeem script");
    }
    signature = pushes[0];
    public_key = pushes[1];
    redeem_script = ScriptOf(pushes[2]);
    if (!ExtractP2QRProgram(redeem_script, program)) {
        return Fail(error, "QUORVANE_P2QR P2SH redeem script is not a P2QR redeem script");
    }
    return CheckP2QRSingleKeySizes(signature, public_key, error);
}

// A test of form and hash without signatures: the pushes before the redeem script are neither
// counted against a policy nor verified. The transaction weight rule uses it to recognise P2QR
// coins behind P2SH.
bool IsP2SHCarriedP2QRSpend(const CScript& script_pub_key, const CScript& script_sig, bool extended_limit)
{
    Blob160 script_hash;
    std::vector<P2QRPush> pushes;
    return ExtractP2SHHash(script_pub_key, script_hash) &&
           ParseP2QRScriptPushes(script_sig, pushes, nullptr, PushLimit(extended_limit) + 1) &&
           TakeRedeemProgram(pushes, script_hash);
}

// Works from the scripts alone, so the count is known before a signature is verified. Pass the
// same `extended_limit` as for verification; with another, a spend with many pushes could count as
// 0 here and still be accepted there.
size_t CountP2QRInputSignatureChecks(const CScript& script_sig, const CScript& script_pub_key,
                                     bool extended_limit)
{
    Blob160 script_hash;
    std::vector<P2QRPush> pushes;
    if (PaysToP2QRProgram(script_pub_key)) {
        if (!ParseP2QRScriptPushes(script_sig, pushes, nullptr, PushLimit(extended_limit))) return 0;
        return CountSignatures(pushes);
    }
    if (ExtractP2SHHash(script_pub_key, script_hash)) {
        if (!ParseP2QRScriptPushes(script_sig, pushes, nullptr, PushLimit(extended_limit) + 1)) return 0;
        // The redeem script comes off the list before the count, which leaves two pushes of a
        // single-key spend. If it is not a P2QR script or does not match the output, no P2QR
        // signatures are counted.
        return TakeRedeemProgram(pushes, script_hash) ? CountSignatures(pushes) : 0;
    }
    return 0;
}
