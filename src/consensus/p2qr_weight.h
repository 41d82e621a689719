#pragma once

#include "crypto/mldsa87.h"

#include <cstddef>
#include <cstdint>

class CCoinsViewCache;
class CTransaction;

// A signature and a key in an input script, each behind a push opcode with a length of two bytes.
inline constexpr size_t P2QR_SINGLE_KEY_PUSHES = 3 + MLDSA87_SIGNATURE_SIZE + 3 + MLDSA87_PUBLIC_KEY_SIZE;

// P2QR signatures and keys are large but cheap to carry, so weight limits and fees charge less for them. The
// coins view holds the coins that the transaction spends; an input whose coin is absent is passed over.

int64_t GetTransactionMLDSAVerificationCount(const CTransaction& tx, const CCoinsViewCache& coins,
                                             bool extended_limit);

// Bytes outside the witness that are charged as if they were inside.
int64_t GetP2QRWeightDiscount(const CTransaction& tx, const CCoinsViewCache& coins);
int64_t GetP2QRAdjustedTransactionWeight(const CTransaction& tx, const CCoinsViewCache& coins);
int64_t GetP2QRAdjustedVirtualSize(const CTransaction& tx, const CCoinsViewCache& coins);

// The size on which minimum fees are charged, for a transaction of the given virtual size.
int64_t GetP2QRFeeSize(const CTransaction& tx, const CCoinsViewCache& coins, int64_t virtual_size);
// The size on which the fee rates are charged that peers ask for. Goes by the form of the inputs alone.
uint32_t FeeFilterSize(const CTransaction& tx, int64_t virtual_size);
