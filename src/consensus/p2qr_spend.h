#pragma once

#include "consensus/p2qr_multisig.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/sighash.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// `extended_limit`, here and below, admits the larger policies that come with the ZEIP-3 activation height.
// It must be the same for all calls about one input.

// Whether an input may spend a native P2QR output, a P2SH output through a P2QR redeem script, or a P2QR
// time-lock output. The last does not look at the lock: Consensus::CheckTxInputs does. On false `error` holds
// the reason.
bool VerifyP2QRSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                     const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                     std::string& error, bool extended_limit);
bool VerifyP2SHCarriedP2QRSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                                const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                                std::string& error, bool extended_limit);
bool VerifyP2QRTimeLockSpend(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                             const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                             std::string& error, bool extended_limit);

// Take a single-key input script apart. The pushes point into it.
bool ParseP2QRScriptSig(const CScript& script_sig, P2QRPush& signature, P2QRPush& public_key,
                        std::string& error);
// Does not compare the redeem script with any output.
bool ParseP2SHCarriedP2QRScriptSig(const CScript& script_sig, P2QRPush& signature, P2QRPush& public_key,
                                   CScript& redeem_script, uint256& program, std::string& error);
// Whether a signature and a key have their sizes.
bool CheckP2QRSingleKeySizes(P2QRPush signature, P2QRPush public_key, std::string& error);

// Whether a P2SH output is spent through a P2QR redeem script. Any other P2SH spend is an ordinary one.
bool IsP2SHCarriedP2QRSpend(const CScript& script_pub_key, const CScript& script_sig, bool extended_limit);

// ML-DSA-87 verifications that the input will need; 0 when it is no well-formed P2QR spend.
size_t CountP2QRInputSignatureChecks(const CScript& script_sig, const CScript& script_pub_key,
                                     bool extended_limit);
