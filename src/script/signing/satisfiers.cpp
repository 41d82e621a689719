/*
 * Answers what miniscript asks while a script is read and then satisfied: which key some bytes or
 * a hash stand for, whether a signature or preimage can be had, whether a time lock is met. Keys
 * met while reading go into m_keys and are handed out as numbers; the signing calls take those
 * numbers back, so one object has to serve both phases in that order. Preimages come from the
 * signing data, and key hashes that cannot be resolved are noted there.
 */
#include "script/signing/satisfiers.h"

#include "primitives/script_number.h"
#include "script/signing/key_lookups.h"
#include "script/signing/provider.h"
#include "script/signing/signature_creator.h"

#include <map>

namespace {

// An empty value satisfies nothing; partially signed transactions can hold one all the same.
Availability NeedsContent(bool found, const std::vector<unsigned char>& value)
{
    return found && !value.empty() ? Availability::AVAILABLE : Availability::NO;
}

// Leaves preimage alone when the hash is unknown. An empty entry is still copied out before the
// answer becomes NO, so go by the result and not by the buffer.
Availability LookupPreimage(const std::map<std::vector<unsigned char>, std::vector<unsigned char>>& preimages,
                            std::span<const unsigned char> hash, std::vector<unsigned char>& preimage)
{
    const auto found = preimages.find({hash.begin(), hash.end()});
    if (found == preimages.end()) return Availability::NO;
    preimage = found->second;
    return NeedsContent(true, preimage);
}

// A key's number is its index, so the third key added gets 2. Nothing is removed from the list,
// which keeps earlier numbers valid; a key that occurs twice gets two numbers.
template <typename Key>
uint32_t AddKey(std::vector<Key>& keys, const Key& key)
{
    keys.push_back(key);
    return static_cast<uint32_t>(keys.size() - 1);
}

} // namespace

// Asks the checker that also verifies the finished input, so that no branch is chosen whose lock
// this verification would refuse.
bool SigningSatisfier::CheckAbsoluteLock(uint32_t value)
{
    return creator.VerifyingChecker().CheckLockTime(CScriptNumber{value});
}

bool SigningSatisfier::CheckRelativeLock(uint32_t value)
{
    return creator.VerifyingChecker().CheckSequence(CScriptNumber{value});
}

// The hash functions have separate maps because length does not tell them apart: SHA256 and
// HASH256 both give 32 bytes, RIPEMD160 and HASH160 both 20.
Availability SigningSatisfier::PreimageForSha256(std::span<const unsigned char> hash,
                                                 std::vector<unsigned char>& preimage)
{
    return LookupPreimage(signing_data.preimages_sha256, hash, preimage);
}

Availability SigningSatisfier::PreimageForHash256(std::span<const unsigned char> hash,
                                                  std::vector<unsigned char>& preimage)
{
    return LookupPreimage(signing_data.preimages_hash256, hash, preimage);
}

Availability SigningSatisfier::PreimageForRipemd160(std::span<const unsigned char> hash,
                                                    std::vector<unsigned char>& preimage)
{
    return LookupPreimage(signing_data.preimages_ripemd160, hash, preimage);
}

Availability SigningSatisfier::PreimageForHash160(std::span<const unsigned char> hash,
                                                  std::vector<unsigned char>& preimage)
{
    return LookupPreimage(signing_data.preimages_hash160, hash, preimage);
}

std::optional<CPubKey> SigningSatisfier::LookupKeyHash(std::span<const unsigned char> hash)
{
    const CKeyID id{Blob160{hash}};
    CPubKey pubkey;
    if (LookupPubKeyForSigning(provider, signing_data, id, pubkey)) return pubkey;
    // Appended on each miss, so a key hash that occurs twice in a script can be listed twice.
    signing_data.absent_pubkeys.push_back(id);
    return std::nullopt;
}

std::optional<uint32_t> WitnessV0ScriptSatisfier::KeyFromBytes(std::span<const unsigned char> bytes)
{
    const std::optional<CPubKey> pubkey = ParseSigningPubKey(bytes);
    // Refusing the bytes leaves m_keys as it was, so no number is used up.
    if (!pubkey) return std::nullopt;
    return AddKey(m_keys, *pubkey);
}

std::optional<uint32_t> WitnessV0ScriptSatisfier::KeyFromHash(std::span<const unsigned char> hash)
{
    const std::optional<CPubKey> pubkey = LookupKeyHash(hash);
    if (!pubkey) return std::nullopt;
    return AddKey(m_keys, *pubkey);
}

// The key must be a number that this object gave out, as it indexes m_keys directly.
Availability WitnessV0ScriptSatisfier::SignForKey(uint32_t key, std::vector<unsigned char>& signature)
{
    const bool signed_for = MakeKeySignature(creator, signing_data, provider, signature, m_keys[key], script,
                                             SigVersion::WITNESS_V0);
    return NeedsContent(signed_for, signature);
}

std::optional<uint32_t> TapscriptSatisfier::KeyFromBytes(std::span<const unsigned char> bytes)
{
    // Tapscript keys are x-only, so a 33-byte compressed key is refused here.
    if (bytes.size() != XOnlyKey::size()) return std::nullopt;
    return AddKey(m_keys, XOnlyKey{bytes});
}

std::optional<uint32_t> TapscriptSatisfier::KeyFromHash(std::span<const unsigned char> hash)
{
    const std::optional<CPubKey> pubkey = LookupKeyHash(hash);
    if (!pubkey) return std::nullopt;
    // The lookup yields a full public key; the conversion drops the byte that tells its parity, as
    // tapscript works with the x coordinate alone.
    return AddKey(m_keys, XOnlyKey{*pubkey});
}

Availability TapscriptSatisfier::SignForKey(uint32_t key, std::vector<unsigned char>& signature)
{
    const bool signed_for =
        MakeTaprootLeafSignature(creator, signing_data, provider, signature, m_keys[key], leaf_hash);
    return NeedsContent(signed_for, signature);
}

std::vector<unsigned char> TapscriptSatisfier::KeyBytes(uint32_t key)
{
    return {m_keys[key].begin(), m_keys[key].end()};
}
