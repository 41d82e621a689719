// The scripts of inputs that spend P2QR outputs.
#pragma once

#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/sighash.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace wallet {

struct P2QRSignerPolicy;

struct VaultSignature {
    uint16_t signer_index{0}; // in the policy's list
    std::vector<unsigned char> pubkey;
    std::vector<unsigned char> signature;
};

// Spends a native output of a vault. Takes as many signatures as the policy requires, by ascending signers.
CScript VaultInputScript(const P2QRSignerPolicy& policy, const std::vector<VaultSignature>& signatures);

// Why an input must not spend its P2QR output; empty when it may. None when it spends no such output.
std::optional<std::string> FindP2QRInputFault(const CTransaction& tx, size_t input_index,
                                              const std::vector<CTxOut>& spent_outputs,
                                              const P2QRSighashMidstate& midstate);

} // namespace wallet
