// Fills the script and the witness of an input that spends a given output.
#pragma once

#include "primitives/script.h"
#include "script/signing/input_signatures.h"
#include "script/templates.h"
#include "script/verify_flags.h"

#include <vector>

class BaseSignatureCreator;
class SigningProvider;

// Solves one script, not those inside it. The solution is what satisfies it, or the script or program that it
// names; a multisig that lacks signatures fails with empty items in their places.
bool SignScriptStep(const SigningProvider& provider, const BaseSignatureCreator& creator,
                    const CScript& script, std::vector<std::vector<unsigned char>>& solution,
                    ScriptTemplateType& type, SigVersion version, InputSigningData& data);

// Signs as far as the keys go and keeps in the data whatever it makes, learns or misses. True when the input
// is complete and verifies. P2QR outputs are never signed here.
bool ProduceScriptSignature(const SigningProvider& provider, const BaseSignatureCreator& creator,
                            const CScript& output_script, InputSigningData& data);
