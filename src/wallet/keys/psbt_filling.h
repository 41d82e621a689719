// What all key managers do alike when they fill a PSBT.
#pragma once

#include "common/message_codes.h"
#include "primitives/script.h"
#include "script/signing/provider.h"

#include <functional>
#include <memory>
#include <optional>

struct PrecomputedTxData;
struct Psbt;
struct PsbtInput;

namespace wallet {

struct PsbtFilling {
    int hash_type;
    bool sign;
    bool bip32_derivs;
    bool finalize;
};

// Gives what a manager knows of a script that is spent, or, without an input, of one that is paid. Null when
// that is nothing.
using PsbtProviderFinder =
    std::function<std::unique_ptr<SigningProvider>(const CScript& script, const PsbtInput* input)>;

// Adds to `signed_count` the inputs that are final afterwards, or, without signing, all that it could look
// at.
std::optional<PsbtErrorCode> FillPsbtFrom(const PsbtProviderFinder& find, Psbt& psbt,
                                          const PrecomputedTxData& txdata, const PsbtFilling& filling,
                                          int* signed_count);

} // namespace wallet
