#pragma once

#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/interpreter.h"
#include "script/script_error.h"
#include "script/signature_checker.h"
#include "script/verify_flags.h"

#include <cstdint>
#include <span>
#include <vector>

// Whether an input's script and witness may spend an output: P2SH, witness version 0 and taproot included, as
// the flags demand. P2QR spends never come here; they would fail. `witness` may be null.
bool VerifyInputScript(const CScript& script_sig, const CScript& script_pub_key,
                       const CScriptWitness* witness, uint32_t flags, const BaseSignatureChecker& checker,
                       ScriptError_t* error = nullptr);

bool VerifyWitnessProgramScript(const CScriptWitness& witness, int version,
                                const std::vector<unsigned char>& program, uint32_t flags,
                                const BaseSignatureChecker& checker, ScriptError_t* error, bool inside_p2sh);

bool ExecuteWitnessStack(std::span<const std::vector<unsigned char>> items, const CScript& script,
                         uint32_t flags, SigVersion version, const BaseSignatureChecker& checker,
                         ScriptExecData& execution, ScriptError_t* error);

uint256 ComputeTapLeafHash(uint8_t leaf_version, std::span<const unsigned char> script);
// The same for (a, b) and (b, a).
uint256 ComputeTapBranchHash(std::span<const unsigned char> a, std::span<const unsigned char> b);
// The control block's size must have been checked.
uint256 TaprootMerkleRootFromControl(std::span<const unsigned char> control, const uint256& leaf_hash);

// Signature operations that an input's witness adds (BIP141). `witness` may be null.
unsigned int CountWitnessSignatureOps(const CScript& script_sig, const CScript& script_pub_key,
                                      const CScriptWitness* witness, uint32_t flags);
unsigned int WitnessProgramSignatureOps(int version, const std::vector<unsigned char>& program,
                                        const CScriptWitness& witness);
