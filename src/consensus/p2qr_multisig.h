#pragma once

#include "primitives/script.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

inline constexpr size_t P2QR_MULTISIG_MAX_SIGNERS = 1'024;

// An m-of-n policy, or a spend under one. It names its signers either by their public keys (legacy) or by
// their P2QR programs; the other list is empty.
struct P2QRMultisigPolicy {
    uint16_t required{0};
    uint16_t total{0};
    std::vector<std::vector<unsigned char>> signatures;
    std::vector<uint16_t> signer_indexes; // whose signatures these are, strictly ascending
    std::vector<std::vector<unsigned char>> pubkeys;
    std::vector<std::vector<unsigned char>> signing_pubkeys; // with programs: the key behind each signature
    std::vector<uint256> signer_programs;
};

// One push of a script, inside that script.
using P2QRPush = std::span<const unsigned char>;

// A spend as P2QRMultisigPolicy holds it, without copies: a spend can exceed 7 MB.
struct P2QRMultisigSpend {
    uint16_t required{0};
    uint16_t total{0};
    std::span<const P2QRPush> signatures;
    std::vector<uint16_t> signer_indexes;
    std::span<const P2QRPush> pubkeys;
    std::span<const P2QRPush> signing_pubkeys;
    std::vector<uint256> signer_programs;
};

// The programs that outputs commit to. None of them checks its input.
uint256 ComputeP2QRLegacyMultisigProgram(uint16_t required,
                                         const std::vector<std::vector<unsigned char>>& pubkeys);
uint256 ComputeP2QRLegacyMultisigProgram(uint16_t required, std::span<const P2QRPush> pubkeys);
uint256 ComputeP2QRSignerPolicyProgram(uint16_t required, const std::vector<uint256>& signer_programs);

// `required` is taken in full width, so that a count above 65,535 is refused instead of wrapped. On false the
// reason is stored in `error`, which may be null.
bool ValidateP2QRMultisigPolicy(size_t required, const std::vector<uint256>& signer_programs,
                                std::string* error = nullptr);
bool ValidateP2QRLegacyMultisigPolicy(size_t required, const std::vector<std::vector<unsigned char>>& pubkeys,
                                      std::string* error = nullptr);

// The shortest push opcode for the data's length. Unlike the interpreter's rule, the values 1 to 16 are
// pushed as data too.
bool IsCanonicalP2QRPush(Opcode opcode, std::span<const unsigned char> data);

// Splits an input script of canonical pushes. A limit of 0 means none. On false `pushes` may be partly
// filled.
bool ParseP2QRScriptPushes(const CScript& script, std::vector<std::vector<unsigned char>>& pushes,
                           std::string* error = nullptr, size_t max_pushes = 0);
bool ParseP2QRScriptPushes(const CScript& script, std::vector<P2QRPush>& pushes, std::string* error = nullptr,
                           size_t max_pushes = 0);

// Check the structure of a multisig spend, not its signatures or the program it belongs to. On false the
// result must not be used.
bool ParseP2QRMultisigSpend(const std::vector<std::vector<unsigned char>>& pushes, P2QRMultisigPolicy& policy,
                            std::string* error = nullptr);
bool ParseP2QRMultisigSpend(std::span<const P2QRPush> pushes, P2QRMultisigSpend& spend,
                            std::string* error = nullptr);
