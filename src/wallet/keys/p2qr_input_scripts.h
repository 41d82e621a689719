// The scripts of inputs that spend P2QR outputs.
#pragma once

#include "primitives/script.h"

#include <cstdint>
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

} // namespace wallet
