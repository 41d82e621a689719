#pragma once

#include "script/script_error.h"
#include "script/verify_flags.h"

#include <cstdint>
#include <vector>

// BIP66, on a signature that ends with its hash-type byte.
bool IsStrictDerSignature(const std::vector<unsigned char>& signature);

// The encoding rules that the flags ask for, on a signature with its hash-type byte. An empty one passes.
bool CheckSigEncoding(const std::vector<unsigned char>& signature, uint32_t flags, ScriptError_t* error);
bool CheckKeyEncoding(const std::vector<unsigned char>& public_key, uint32_t flags, SigVersion version,
                      ScriptError_t* error);
