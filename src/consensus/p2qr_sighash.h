#pragma once

#include "primitives/transaction.h"
#include "script/sighash.h"
#include "util/uint256.h"

#include <cstdint>
#include <vector>

// Throws std::invalid_argument unless there is one spent output for each input.
P2QRSighashMidstate BuildSighashMidstate(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs);

// The message that every P2QR signature of an input signs. The caller has checked that the arguments fit
// together.
uint256 P2QRSignatureHashCore(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                              const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate);

// The same for signers: each accepts one kind of spent output and throws std::invalid_argument when an
// argument does not fit.
uint256 SignatureHash(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                      const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate);
uint256 SignatureHashTimeLock(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                              const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate);
uint256 SignatureHashP2SHWrapped(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                                 const std::vector<CTxOut>& spent_outputs,
                                 const P2QRSighashMidstate& midstate);
