// What signing asks for while it fills a script. The input's own data is asked as well as the provider, so
// that a partially signed transaction can bring its keys, scripts and signatures along.
#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/signing/input_signatures.h"
#include "script/verify_flags.h"

#include <optional>
#include <span>
#include <vector>

class BaseSignatureCreator;
class SigningProvider;

bool LookupPubKeyForSigning(const SigningProvider& provider, const InputSigningData& data, const CKeyID& id,
                            CPubKey& pubkey);
bool LookupRedeemScriptForSigning(const SigningProvider& provider, const InputSigningData& data,
                                  const ScriptId& id, CScript& script);

// Both find the signature in the data or have it made, and record it there with the key's origin. The first
// removes a signature that does not verify.
bool MakeKeySignature(const BaseSignatureCreator& creator, InputSigningData& data,
                      const SigningProvider& provider, std::vector<unsigned char>& signature,
                      const CPubKey& pubkey, const CScript& script_code, SigVersion version);
bool MakeTaprootLeafSignature(const BaseSignatureCreator& creator, InputSigningData& data,
                              const SigningProvider& provider, std::vector<unsigned char>& signature,
                              const XOnlyKey& key, const uint256& leaf_hash);

// The key that a script pushes. None unless the length is the one that the first byte announces.
std::optional<CPubKey> ParseSigningPubKey(std::span<const unsigned char> bytes);
