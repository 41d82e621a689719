// The output scripts that pay to a P2QR program: the commitment to an ML-DSA-87 key or to a policy of keys.
#pragma once

#include "primitives/script.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

// When a time-locked output may be spent.
struct P2QRTimeLockDescriptor {
    static constexpr size_t ENCODED_SIZE = 10;
    static constexpr uint8_t VERSION = 1;
    static constexpr uint8_t LOCK_HEIGHT = 0;
    static constexpr uint8_t LOCK_MEDIAN_TIME = 1;

    uint8_t version{VERSION};
    uint8_t lock_type{LOCK_HEIGHT};
    uint64_t lock_value{0};

    bool IsValid() const;

    friend auto operator<=>(const P2QRTimeLockDescriptor&, const P2QRTimeLockDescriptor&) = default;
};

std::vector<unsigned char> EncodeP2QRTimeLockDescriptor(const P2QRTimeLockDescriptor& descriptor);
// Checks the size alone; the descriptor stays as it was when that is wrong.
bool DecodeP2QRTimeLockDescriptor(std::span<const unsigned char> bytes, P2QRTimeLockDescriptor& descriptor,
                                  std::string* error = nullptr);

uint256 ComputeP2QRProgram(std::span<const unsigned char> public_key);

CScript GetScriptForP2QR(const uint256& program);
CScript GetScriptForP2SHCarriedP2QR(const uint256& program);
// Writes any descriptor, valid or not.
CScript GetScriptForP2QRTimeLock(const uint256& program, const P2QRTimeLockDescriptor& descriptor);

// Each is true for its own kind of script alone, and writes its results only then.
bool ExtractP2QRProgram(const CScript& script, uint256& program);
bool ExtractP2QRTimeLockProgram(const CScript& script, uint256& program, P2QRTimeLockDescriptor& descriptor);
bool ExtractP2SHHash(const CScript& script, Blob160& hash);

// Native and time-locked scripts do, P2SH-carried ones hide it.
bool PaysToP2QRProgram(const CScript& script);

// Whether a native P2QR output is among them; time-locked and P2SH-carried ones do not count.
bool HasP2QROutput(const std::vector<CTxOut>& outputs);
