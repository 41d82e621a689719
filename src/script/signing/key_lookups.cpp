/*
 * Finds or makes what is needed to fill an input's script: public keys, redeem scripts and
 * signatures. The lookups draw on both the input's record and the provider. The two signing
 * functions reuse a recorded signature where they can, otherwise ask the creator, and write the
 * result back to the record, so a later call for the same key finds it there.
 */
#include "script/signing/key_lookups.h"

#include "script/signature_encoding.h"
#include "script/signing/provider.h"
#include "script/signing/signature_creator.h"
#include "util/checks.h"

namespace {

// An x-only key lacks the parity of its full key, so the provider may know it under any of several
// ids. The first id with an origin settles it; if none has one, nothing is recorded.
void RecordLeafOrigin(InputSigningData& data, const SigningProvider& provider, const XOnlyKey& key,
                      const uint256& leaf_hash)
{
    KeyOrigin origin;
    for (const CKeyID& id : key.GetKeyIDs()) {
        if (!provider.LookupKeyOrigin(id, origin)) continue;
        const auto [entry, added] = data.taproot_key_origins.try_emplace(key);
        // Only the first leaf stores the origin. Later leaves that use the same key just add their
        // hash to the set.
        if (added) entry->second.second = std::move(origin);
        entry->second.first.insert(leaf_hash);
        return;
    }
}

} // namespace

bool LookupPubKeyForSigning(const SigningProvider& provider, const InputSigningData& data, const CKeyID& id,
                            CPubKey& pubkey)
{
    if (const auto found = data.ecdsa_sigs.find(id); found != data.ecdsa_sigs.end()) {
        pubkey = found->second.first;
        return true;
    }
    if (const auto found = data.key_origins.find(id); found != data.key_origins.end()) {
        pubkey = found->second.first;
        return true;
    }
    if (const auto found = data.taproot_keys_by_id.find(id); found != data.taproot_keys_by_id.end()) {
        // The 32 bytes do not tell which of the two points was meant, so the even one stands in to
        // make a full key.
        pubkey = found->second.GetEvenCorrespondingCPubKey();
        return true;
    }
    return provider.LookupPubKey(id, pubkey);
}

bool LookupRedeemScriptForSigning(const SigningProvider& provider, const InputSigningData& data,
                                  const ScriptId& id, CScript& script)
{
    // The provider goes first here, whereas LookupPubKeyForSigning asks it last.
    if (provider.LookupScript(id, script)) return true;
    for (const CScript* known : {&data.p2sh_script, &data.p2wsh_script}) {
        // The record keeps its scripts without their ids, so each is hashed to see whether it is
        // the one asked for.
        if (ScriptId{*known} == id) {
            script = *known;
            return true;
        }
    }
    return false;
}

bool MakeKeySignature(const BaseSignatureCreator& creator, InputSigningData& data,
                      const SigningProvider& provider, std::vector<unsigned char>& signature,
                      const CPubKey& pubkey, const CScript& script_code, SigVersion version)
{
    const CKeyID id = pubkey.ComputeKeyId();
    if (const auto found = data.ecdsa_sigs.find(id); found != data.ecdsa_sigs.end()) {
        signature = found->second.second;
        // The encoding is tested under the standard flags, not just the signature's validity, so a
        // signature that relay policy would refuse is replaced too. An empty one passes this test
        // and is left to the checker.
        if (CheckSigEncoding(signature, STANDARD_SCRIPT_VERIFY_FLAGS, nullptr) &&
            creator.VerifyingChecker().CheckEcdsaSignature(signature, PubKeyBytes(pubkey), script_code,
                                                           version)) {
            return true;
        }
        // Anybody may have put it there; the key's owner can still sign.
        data.ecdsa_sigs.erase(found);
    }
    KeyOrigin origin;
    // Done before signing, so the origin is on record even when no signature can be made and
    // another signer has to take over. An origin already there is kept.
    if (provider.LookupKeyOrigin(id, origin)) data.key_origins.try_emplace(id, pubkey, std::move(origin));
    if (!creator.CreateEcdsaSignature(provider, signature, id, script_code, version)) {
        data.absent_sigs.push_back(id);
        return false;
    }
    // The insertion must succeed: either no entry existed for this id, or the one that failed to
    // verify was erased above. Without that erase the check below would abort.
    const auto i = data.ecdsa_sigs.try_emplace(id, pubkey, signature);
    FATAL_CHECK(i.second);
    return true;
}

bool MakeTaprootLeafSignature(const BaseSignatureCreator& creator, InputSigningData& data,
                              const SigningProvider& provider, std::vector<unsigned char>& signature,
                              const XOnlyKey& key, const uint256& leaf_hash)
{
    // Comes before the search, so the leaf is noted even if its signature exists already or cannot
    // be made.
    RecordLeafOrigin(data, provider, key, leaf_hash);
    // A tapscript signature commits to its leaf, so the same key needs a separate one for each
    // leaf.
    const std::pair place{key, leaf_hash};
    if (const auto found = data.taproot_leaf_sigs.find(place); found != data.taproot_leaf_sigs.end()) {
        signature = found->second;
        return true;
    }
    if (!creator.CreateSchnorrSignature(provider, signature, key, &leaf_hash, nullptr, SigVersion::TAPSCRIPT))
        return false;
    data.taproot_leaf_sigs.emplace(place, signature);
    return true;
}

std::optional<CPubKey> ParseSigningPubKey(std::span<const unsigned char> bytes)
{
    // The empty test must come first, since the header byte is read next. A push that starts with
    // 0x02, for example, has to be 33 bytes long.
    if (bytes.empty() || bytes.size() != PubKeyLengthForHeader(bytes[0])) return std::nullopt;
    return CPubKey{bytes};
}
