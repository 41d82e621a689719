/*
 * Translates between address kinds and their option names, and derives destinations from public
 * keys. Names and kinds are tied by position alone: the number of an OutputType is its index in
 * one array. Witness key hashes are made from compressed keys only, so both functions that start
 * from a key give other keys their plain key hash.
 */
#include "address/output_type.h"

#include "util/checks.h"

#include <array>
#include <utility>

namespace {

// Must stay in the order of OutputType, as both directions index by its number.
constexpr std::array<std::string_view, 6> NAMES{"legacy",  "p2sh-segwit", "bech32",
                                                "bech32m", "p2qr",        "unknown"};

// The P2SH-wrapped form of a witness key hash.
ScriptHash WrapInScriptHash(const WitnessV0KeyHash& hash) { return ScriptHash{ScriptForDestination(hash)}; }

} // namespace

std::optional<OutputType> OutputTypeFromString(std::string_view name)
{
    // The loop ends before UNKNOWN, so that name gives null like a misspelled one. Letter case
    // counts.
    for (size_t number = 0; number < static_cast<size_t>(OutputType::UNKNOWN); ++number)
        if (name == NAMES[number]) return static_cast<OutputType>(number);
    return std::nullopt;
}

std::string_view OutputTypeToString(OutputType type)
{
    const auto number = static_cast<size_t>(type);
    FATAL_CHECK(number < NAMES.size());
    return NAMES[number];
}

std::optional<OutputType> OutputTypeForDestination(const TxDestination& destination)
{
    const auto holds = [&destination]<typename... Alternatives>() {
        return (std::holds_alternative<Alternatives>(destination) || ...);
    };
    // A script hash counts as legacy even when it wraps a witness program, since the hash does not
    // reveal what is inside.
    if (holds.operator()<PKHash, ScriptHash>()) return OutputType::LEGACY;
    if (holds.operator()<WitnessV0KeyHash, WitnessV0ScriptHash>()) return OutputType::BECH32;
    if (holds.operator()<WitnessV1Taproot, WitnessUnknown>()) return OutputType::BECH32M;
    return std::nullopt;
}

std::vector<TxDestination> AllDestinationsForPubKey(const CPubKey& key)
{
    const PKHash key_hash{key};
    if (!key.IsCompressed()) return {key_hash};
    const WitnessV0KeyHash witness{key};
    return {key_hash, WrapInScriptHash(witness), witness};
}

TxDestination DestinationForPubKey(const CPubKey& key, OutputType type)
{
    switch (type) {
    case OutputType::LEGACY: return PKHash{key};
    case OutputType::P2SH_SEGWIT:
    case OutputType::BECH32: {
        // The result can thus be of another kind than the one asked for.
        if (!key.IsCompressed()) return PKHash{key};
        const WitnessV0KeyHash witness{key};
        if (type == OutputType::BECH32) return witness;
        return WrapInScriptHash(witness);
    }
    // Asking for one of these is a caller's error and fails the check below.
    case OutputType::BECH32M:
    case OutputType::P2QR:
    case OutputType::UNKNOWN: break;
    }
    FATAL_CHECK(false);
    return {};
}
