/*
 * Builds the input script and witness that spend an output, working from the outer script inwards.
 * SignStep matches one script against the known templates and yields either the items that satisfy
 * it or the script or program it names; ProduceScriptSignature then goes one layer deeper through
 * P2SH and the witness forms. Scripts behind a witness hash or in a taproot leaf can also be
 * solved through miniscript. The steps share one InputSigningData, which collects signatures,
 * scripts and missing items even when signing fails, and a final verification decides whether the
 * input is complete.
 */
#include "script/signing/sign_script.h"

#include "crypto/ripemd160.h"
#include "script/input_verification.h"
#include "script/miniscript/from_script.h"
#include "script/miniscript/satisfaction.h"
#include "script/signing/key_lookups.h"
#include "script/signing/provider.h"
#include "script/signing/satisfiers.h"
#include "script/signing/signature_creator.h"
#include "serialize/serialize.h"

#include <cstddef>
#include <cstdint>
#include <utility>

namespace {

using Stack = std::vector<std::vector<unsigned char>>;

std::vector<unsigned char> ScriptBytes(const CScript& script) { return {script.begin(), script.end()}; }
CScript ScriptOf(const std::vector<unsigned char>& bytes) { return CScript(bytes.begin(), bytes.end()); }

// What every step of one signing works with.
struct Signer {
    const SigningProvider& provider;
    const BaseSignatureCreator& creator;
    // The methods are const, yet they write through this reference; the caller's data is the
    // lasting result of each step.
    InputSigningData& data;

    bool SignStep(const CScript& script, Stack& solution, ScriptTemplateType& type, SigVersion version) const;
    // Both sign what a witness program stands for.
    bool SignWitnessKeyHash(Stack& solution) const;
    bool SignWitnessScriptHash(Stack& solution) const;

private:
    bool SignKey(const CPubKey& pubkey, const CScript& script, SigVersion version, Stack& solution) const;
    bool SignKeyHash(const CKeyID& id, const CScript& script, SigVersion version, Stack& solution) const;
    bool SignMultisig(const CScript& script, std::span<const std::vector<unsigned char>> pushes,
                      SigVersion version, Stack& solution) const;
    bool FindScript(const ScriptId& id, Stack& solution) const;

    bool SignTaproot(const XOnlyKey& output_key, Stack& solution) const;
    void LearnTaproot(const XOnlyKey& output_key) const;
    bool SignTaprootKeyPath(const XOnlyKey& output_key) const;
    bool SatisfyLeaf(const CScript& script, Stack& solution) const;
    bool SatisfyWitnessScript(const CScript& script, Stack& solution) const;
};

// Adds to the solution only on success, so a failed attempt leaves it unchanged.
bool Signer::SignKey(const CPubKey& pubkey, const CScript& script, SigVersion version, Stack& solution) const
{
    std::vector<unsigned char> signature;
    if (!MakeKeySignature(creator, data, provider, signature, pubkey, script, version)) return false;
    solution.push_back(std::move(signature));
    return true;
}

// The signature goes in before the key, because the script duplicates and hashes the top item,
// which has to be the key.
bool Signer::SignKeyHash(const CKeyID& id, const CScript& script, SigVersion version, Stack& solution) const
{
    CPubKey pubkey;
    if (!LookupPubKeyForSigning(provider, data, id, pubkey)) {
        data.absent_pubkeys.push_back(id);
        return false;
    }
    if (!SignKey(pubkey, script, version, solution)) return false;
    solution.push_back(PubKeyBytes(pubkey));
    return true;
}

// The pushes are the threshold, the keys and the key count. For 2 of 3 they are 2, K1, K2, K3, 3,
// so full_size is 3 and the subspan covers the three keys. If only K2 can sign, the solution is an
// empty item and one signature; it is padded to three items and the result is false.
bool Signer::SignMultisig(const CScript& script, std::span<const std::vector<unsigned char>> pushes,
                          SigVersion version, Stack& solution) const
{
    // The operation takes one item more than it needs.
    const size_t full_size = 1 + size_t{pushes.front().front()};
    solution.emplace_back();
    // Signatures beyond the threshold are kept for others to choose from.
    for (const auto& key : pushes.subspan(1, pushes.size() - 2)) {
        std::vector<unsigned char> signature;
        if (!MakeKeySignature(creator, data, provider, signature, CPubKey{key}, script, version)) continue;
        // Keys are tried in script order, which is also the order in which OP_CHECKMULTISIG wants
        // their signatures.
        if (solution.size() < full_size) solution.push_back(std::move(signature));
    }
    // Has to be read before the resize, which makes the sizes equal in any case.
    const bool enough = solution.size() == full_size;
    solution.resize(full_size);
    return enough;
}

bool Signer::FindScript(const ScriptId& id, Stack& solution) const
{
    CScript script;
    if (!LookupRedeemScriptForSigning(provider, data, id, script)) return false;
    solution.push_back(ScriptBytes(script));
    return true;
}

// Clears the solution first, so the script passed in must not refer to bytes held there. A true
// result with a hash or version 0 program type means that the next layer was found, not that
// anything was signed.
bool Signer::SignStep(const CScript& script, Stack& solution, ScriptTemplateType& type,
                      SigVersion version) const
{
    Stack pushes;
    solution.clear();
    // Set before anything can fail, so callers can rely on the type after a false result too.
    type = MatchScriptTemplate(script, pushes);
    switch (type) {
    case ScriptTemplateType::NONSTANDARD:
    case ScriptTemplateType::NULL_DATA:
    case ScriptTemplateType::WITNESS_UNKNOWN:
    case ScriptTemplateType::QUORVANE_P2QR:
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: return false;
    // Needs no signature: success with an empty solution.
    case ScriptTemplateType::ANCHOR: return true;
    case ScriptTemplateType::PUBKEY: return SignKey(CPubKey{pushes[0]}, script, version, solution);
    case ScriptTemplateType::PUBKEYHASH:
        return SignKeyHash(CKeyID{Blob160{pushes[0]}}, script, version, solution);
    case ScriptTemplateType::MULTISIG: return SignMultisig(script, pushes, version, solution);
    case ScriptTemplateType::WITNESS_V0_KEYHASH: solution.push_back(std::move(pushes[0])); return true;
    case ScriptTemplateType::WITNESS_V1_TAPROOT: return SignTaproot(XOnlyKey{pushes[0]}, solution);
    case ScriptTemplateType::SCRIPTHASH: {
        const ScriptId id{Blob160{pushes[0]}};
        if (FindScript(id, solution)) return true;
        data.absent_redeem_script = id;
        return false;
    }
    case ScriptTemplateType::WITNESS_V0_SCRIPTHASH: {
        Blob160 id;
        // The witness program is the SHA256 of the script, while scripts are looked up by their
        // HASH160, which is RIPEMD160 over SHA256. Hashing the program once more gives that id
        // without knowing the script.
        Ripemd160Hasher{}.Write(pushes[0].data(), pushes[0].size()).Finalize(id.data());
        if (FindScript(ScriptId{id}, solution)) return true;
        data.absent_witness_script = uint256{pushes[0]};
        return false;
    }
    }
    return false;
}

// Merges what the provider knows into what the data already holds, so it has to run before the key
// path or a leaf is tried: both read the internal key, merkle root and leaf scripts from the data.
void Signer::LearnTaproot(const XOnlyKey& output_key) const
{
    TaprootSpendInfo spend;
    if (provider.LookupTaprootSpendData(output_key, spend)) data.taproot_spend.MergeFrom(std::move(spend));
    TaprootBuilder builder;
    if (provider.LookupTaprootBuilder(output_key, builder)) data.taproot_builder = std::move(builder);

    const XOnlyKey& internal_key = data.taproot_spend.internal_key;
    for (const CKeyID& id : internal_key.GetKeyIDs()) {
        KeyOrigin origin;
        if (!provider.LookupKeyOrigin(id, origin)) continue;
        // An origin already recorded for this key is kept. The set of leaf hashes is empty, as the
        // internal key is not tied to a leaf here. The first id with a known origin ends the
        // search.
        data.taproot_key_origins.try_emplace(internal_key, std::set<uint256>{}, std::move(origin));
        return;
    }
}

bool Signer::SignTaprootKeyPath(const XOnlyKey& output_key) const
{
    // A signature brought along in the data, perhaps from another signer, is used as it is.
    if (!data.taproot_key_sig.empty()) return true;
    const TaprootSpendInfo& spend = data.taproot_spend;
    std::vector<unsigned char> signature;
    // The output key is the internal key tweaked with the merkle root, so that pair is tried
    // first. The second attempt takes the output key itself, without a root, for a provider that
    // holds its private key directly.
    if (!creator.CreateSchnorrSignature(provider, signature, spend.internal_key, nullptr, &spend.merkle_root,
                                        SigVersion::TAPROOT) &&
        !creator.CreateSchnorrSignature(provider, signature, output_key, nullptr, nullptr,
                                        SigVersion::TAPROOT)) {
        return false;
    }
    data.taproot_key_sig = std::move(signature);
    return true;
}

bool Signer::SatisfyLeaf(const CScript& script, Stack& solution) const
{
    TapscriptSatisfier satisfier{provider, data, creator, ComputeTapLeafHash(TAPSCRIPT_LEAF_VERSION, script)};
    // Reading the script registers its keys in the satisfier, whose numbers the search on the next
    // line uses. A script that is not valid miniscript gives no tree and counts as unsolved.
    const miniscript::NodePtr tree = miniscript::NodeFromScript(script, satisfier);
    return tree && FindSatisfaction(*tree, satisfier, solution) == Availability::AVAILABLE;
}

// Prefers the key path and otherwise takes the leaf whose witness serializes smallest. With
// candidates of 140, 105 and 105 bytes, the first is taken, the second replaces it and the third
// is passed over, since a tie keeps the earlier one.
bool Signer::SignTaproot(const XOnlyKey& output_key, Stack& solution) const
{
    LearnTaproot(output_key);
    if (SignTaprootKeyPath(output_key)) {
        solution.push_back(data.taproot_key_sig);
        return true;
    }

    uint64_t smallest_size = 0;
    for (const auto& [leaf, control_blocks] : data.taproot_spend.leaf_scripts) {
        const auto& [script, leaf_version] = leaf;
        if (leaf_version != TAPSCRIPT_LEAF_VERSION) continue;
        Stack candidate;
        if (!SatisfyLeaf(ScriptOf(script), candidate)) continue;
        // The witness order is fixed by taproot: the items for the leaf, then its script, then the
        // control block last.
        candidate.push_back(script);
        candidate.push_back(*control_blocks.begin());
        const uint64_t size = GetSerializedSize(candidate);
        // An empty solution means that no leaf has been accepted yet. Accepted candidates hold at
        // least the script and control block, so smallest_size is not consulted before it is set.
        if (!solution.empty() && size >= smallest_size) continue;
        smallest_size = size;
        solution = std::move(candidate);
    }
    return !solution.empty();
}

bool Signer::SignWitnessKeyHash(Stack& solution) const
{
    // A version 0 key hash is signed as if it were the matching P2PKH script. It is built before
    // SignStep clears the solution that holds the hash.
    const CScript script = ScriptFromParts(OP_DUP, OP_HASH160, solution.front(), OP_EQUALVERIFY, OP_CHECKSIG);
    ScriptTemplateType type;
    return SignStep(script, solution, type, SigVersion::WITNESS_V0);
}

bool Signer::SignWitnessScriptHash(Stack& solution) const
{
    // Copied out first, because satisfying the script clears the solution.
    const CScript script = ScriptOf(solution.front());
    data.p2wsh_script = script;
    const bool solved = SatisfyWitnessScript(script, solution);
    // Added even when signing failed, so that a partly signed witness still carries the script for
    // the next signer.
    solution.push_back(ScriptBytes(script));
    return solved;
}

bool Signer::SatisfyWitnessScript(const CScript& script, Stack& solution) const
{
    ScriptTemplateType type;
    if (SignStep(script, solution, type, SigVersion::WITNESS_V0)) {
        // For these types SignStep merely found another layer, and a witness script may not hide
        // one, so that success does not count.
        return type != ScriptTemplateType::SCRIPTHASH && type != ScriptTemplateType::WITNESS_V0_SCRIPTHASH &&
               type != ScriptTemplateType::WITNESS_V0_KEYHASH;
    }
    // Signatures of a multisig that lacks others are worth keeping.
    if (!solution.empty()) return false;
    // Reached when the templates left nothing behind, such as for a nonstandard script or one
    // whose key is unknown.
    WitnessV0ScriptSatisfier satisfier{provider, data, creator, script};
    const miniscript::NodePtr tree = miniscript::NodeFromScript(script, satisfier);
    return tree && FindSatisfaction(*tree, satisfier, solution) == Availability::AVAILABLE;
}

// Standard verification demands the shortest push. The single byte 5 goes in as the number 5 and
// 0x81, the script encoding of minus one, as -1; other items, empty ones included, are pushed as
// data.
void AppendMinimalPush(CScript& script, const std::vector<unsigned char>& item)
{
    if (item.size() == 1 && item[0] >= 1 && item[0] <= 16) {
        script.AppendNumber(item[0]);
    } else if (item.size() == 1 && item[0] == 0x81) {
        script.AppendNumber(-1);
    } else {
        script.AppendPushData(item);
    }
}

} // namespace

bool SignScriptStep(const SigningProvider& provider, const BaseSignatureCreator& creator,
                    const CScript& script, std::vector<std::vector<unsigned char>>& solution,
                    ScriptTemplateType& type, SigVersion version, InputSigningData& data)
{
    return Signer{provider, creator, data}.SignStep(script, solution, type, version);
}

bool ProduceScriptSignature(const SigningProvider& provider, const BaseSignatureCreator& creator,
                            const CScript& output_script, InputSigningData& data)
{
    if (data.is_complete) return true;
    const Signer signer{provider, creator, data};
    Stack solution;
    ScriptTemplateType type;
    // The type now describes the outer script. For P2SH the next step overwrites it with that of
    // the redeem script, so the witness branches below serve bare and wrapped programs alike.
    bool solved = signer.SignStep(output_script, solution, type, SigVersion::BASE);

    const bool p2sh = solved && type == ScriptTemplateType::SCRIPTHASH;
    if (p2sh) {
        // Taken from the solution before the next step clears it. P2SH inside P2SH is refused, as
        // the rules unwrap it just once.
        data.p2sh_script = ScriptOf(solution.front());
        solved = signer.SignStep(data.p2sh_script, solution, type, SigVersion::BASE) &&
                 type != ScriptTemplateType::SCRIPTHASH;
    }

    if (solved && type == ScriptTemplateType::WITNESS_V0_KEYHASH) {
        solved = signer.SignWitnessKeyHash(solution);
        data.is_witness = true;
        // Emptying the solution keeps the witness items out of the input script, which then holds
        // at most the push of the redeem script.
        data.input_witness.stack = std::exchange(solution, {});
    } else if (solved && type == ScriptTemplateType::WITNESS_V0_SCRIPTHASH) {
        solved = signer.SignWitnessScriptHash(solution);
        data.is_witness = true;
        data.input_witness.stack = std::exchange(solution, {});
    } else if (type == ScriptTemplateType::WITNESS_V1_TAPROOT && !p2sh) {
        data.is_witness = true;
        // Without a solution the witness that came with the data is left in place.
        if (solved) data.input_witness.stack = std::exchange(solution, {});
    }
    // Drops a leftover witness, since one on an input that spends no witness program fails
    // verification.
    if (!data.is_witness) data.input_witness.SetNull();

    data.input_script.clear();
    for (const auto& item : solution) AppendMinimalPush(data.input_script, item);
    // The redeem script goes last, where P2SH looks for it, and also when signing fell short.
    if (p2sh) AppendMinimalPush(data.input_script, ScriptBytes(data.p2sh_script));

    // Solving is not enough: locks, limits and signatures from elsewhere are judged by running the
    // scripts.
    data.is_complete = solved && VerifyInputScript(data.input_script, output_script, &data.input_witness,
                                                   STANDARD_SCRIPT_VERIFY_FLAGS, creator.VerifyingChecker());
    return data.is_complete;
}
