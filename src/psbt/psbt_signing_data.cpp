// Moves the records of a PSBT into signing data and back. Both ways, what the receiver has stays.
#include "psbt/psbt.h"

#include "script/signing/input_signatures.h"
#include "serialize/hash.h"
#include "util/checks.h"

namespace {

using Bytes = std::vector<unsigned char>;

// The hashes become byte vectors, so one template serves hash types of different lengths. A
// preimage that the target already has for a hash is kept.
void FillPreimages(std::map<Bytes, Bytes>& target, const auto& preimages)
{
    for (const auto& [hash, preimage] : preimages) target.try_emplace({hash.begin(), hash.end()}, preimage);
}

void FillKeyOrigins(InputSigningData& data, const std::map<CPubKey, KeyOrigin>& bip32_derivs)
{
    // Filed under the key's ID, with public key and origin together as the value.
    // TakeScriptsAndKeys can thus put the pair back without the ID.
    for (const auto& [pubkey, origin] : bip32_derivs)
        data.key_origins.try_emplace(pubkey.ComputeKeyId(), pubkey, origin);
}

void FillTaprootKeys(InputSigningData& data,
                     const std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>>& derivs)
{
    for (const auto& [key, leaves_and_origin] : derivs) {
        data.taproot_key_origins.try_emplace(key, leaves_and_origin);
        // This ID hashes the x-only key, without a parity byte, so it differs from the ID of the
        // same key in key_origins.
        data.taproot_keys_by_id.try_emplace(CKeyID{Hash160(key)}, key);
    }
}

// What input and output records have in common.
void TakeScriptsAndKeys(auto& record, const InputSigningData& data)
{
    // Scripts just fill gaps: one that the record has is not replaced, even by a different one.
    if (record.redeem_script.empty()) record.redeem_script = data.p2sh_script;
    if (record.witness_script.empty()) record.witness_script = data.p2wsh_script;
    for (const auto& [id, key_and_origin] : data.key_origins) record.bip32_derivs.insert(key_and_origin);
    // Unlike the scripts, a known internal key replaces the one in the record.
    if (!data.taproot_spend.internal_key.IsNull())
        record.taproot_internal_key = data.taproot_spend.internal_key;
    record.taproot_bip32_derivs.insert(data.taproot_key_origins.begin(), data.taproot_key_origins.end());
}

} // namespace

void PsbtInput::FillSigningData(InputSigningData& data) const
{
    if (!final_scriptSig.empty()) data.input_script = final_scriptSig;
    if (!final_scriptwitness.IsNull()) data.input_witness = final_scriptwitness;
    if (HasFinalScripts()) data.is_complete = true;
    // A finished input hands over its final scripts and nothing else. The same holds when the
    // caller's data were complete before the call.
    if (data.is_complete) return;

    data.ecdsa_sigs.insert(partial_signatures.begin(), partial_signatures.end());
    // A script of the input replaces one in `data`, whereas the signatures above are inserted and
    // yield to those already there.
    if (!redeem_script.empty()) data.p2sh_script = redeem_script;
    if (!witness_script.empty()) data.p2wsh_script = witness_script;
    FillKeyOrigins(data, bip32_derivs);

    if (!taproot_key_path_sig.empty()) data.taproot_key_sig = taproot_key_path_sig;
    data.taproot_leaf_sigs.insert(taproot_script_path_sigs.begin(), taproot_script_path_sigs.end());
    if (!taproot_internal_key.IsNull()) data.taproot_spend.internal_key = taproot_internal_key;
    if (!taproot_merkle_root.IsNull()) data.taproot_spend.merkle_root = taproot_merkle_root;
    data.taproot_spend.leaf_scripts.insert(taproot_scripts.begin(), taproot_scripts.end());
    FillTaprootKeys(data, taproot_bip32_derivs);

    FillPreimages(data.preimages_ripemd160, ripemd160_preimages);
    FillPreimages(data.preimages_sha256, sha256_preimages);
    FillPreimages(data.preimages_hash160, hash160_preimages);
    FillPreimages(data.preimages_hash256, hash256_preimages);
}

void PsbtInput::FromSigningData(const InputSigningData& data)
{
    if (data.is_complete) {
        // What led to the final scripts is no longer needed. The UTXO fields are not touched, so
        // the input can still be checked afterwards.
        partial_signatures.clear();
        bip32_derivs.clear();
        redeem_script = {};
        witness_script = {};
        // An empty script does not overwrite a stored one; a native witness spend, for example,
        // has just the witness to give.
        if (!data.input_script.empty()) final_scriptSig = data.input_script;
        if (!data.input_witness.IsNull()) final_scriptwitness = data.input_witness;
        return;
    }
    TakeScriptsAndKeys(*this, data);
    // Assigned and not inserted, so `data` must already hold the input's own signatures.
    // FillSigningData puts them there when the input is not final.
    partial_signatures = data.ecdsa_sigs;
    if (!data.taproot_key_sig.empty()) taproot_key_path_sig = data.taproot_key_sig;
    taproot_script_path_sigs.insert(data.taproot_leaf_sigs.begin(), data.taproot_leaf_sigs.end());
    if (!data.taproot_spend.merkle_root.IsNull()) taproot_merkle_root = data.taproot_spend.merkle_root;
    taproot_scripts.insert(data.taproot_spend.leaf_scripts.begin(), data.taproot_spend.leaf_scripts.end());
}

void PsbtOutput::FillSigningData(InputSigningData& data) const
{
    if (!redeem_script.empty()) data.p2sh_script = redeem_script;
    if (!witness_script.empty()) data.p2wsh_script = witness_script;
    FillKeyOrigins(data, bip32_derivs);
    // The tree can be turned into spending data just with a valid internal key; otherwise it is
    // passed over.
    if (!taproot_tree.empty() && taproot_internal_key.IsFullyValid()) {
        TaprootBuilder builder;
        // Leaves go in by the order of the record, which decides how they pair up. Depths 1, 2, 2
        // make a whole tree, as do 1, 1; a lone leaf at depth 1 does not and fails the check
        // below.
        for (const auto& [depth, leaf_version, script] : taproot_tree)
            builder.AddLeaf(depth, script, leaf_version);
        FATAL_CHECK(builder.IsComplete());
        builder.FinalizeWithInternalKey(taproot_internal_key);
        data.taproot_spend.internal_key = taproot_internal_key;
        data.taproot_spend.MergeFrom(builder.SpendInfo());
    }
    FillTaprootKeys(data, taproot_bip32_derivs);
}

void PsbtOutput::FromSigningData(const InputSigningData& data)
{
    TakeScriptsAndKeys(*this, data);
    // FillSigningData does not set this builder, since its own is local. Without one from the
    // signing step the stored tree stays.
    if (!data.taproot_builder) return;
    auto tree = data.taproot_builder->TreeTuples();
    // A builder without leaves, as for an output with a key path alone, does not erase the stored
    // tree.
    if (!tree.empty()) taproot_tree = std::move(tree);
}
