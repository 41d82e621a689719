// What an output pays to, in the form that addresses, wallets and descriptors work with.
#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/p2qr_scripts.h"
#include "util/uint256.h"

#include <compare>
#include <utility>
#include <variant>
#include <vector>

// A script that has no destination.
struct CNoDestination {
    CScript script;

    CNoDestination() = default;
    explicit CNoDestination(CScript script_in) : script{std::move(script_in)} {}

    friend bool operator==(const CNoDestination& left, const CNoDestination& right)
    {
        return left.script == right.script;
    }
    friend bool operator<(const CNoDestination& left, const CNoDestination& right)
    {
        return left.script < right.script;
    }
};

// A bare public key: known, but without an address.
struct PubKeyDestination {
    CPubKey pubkey;

    PubKeyDestination() = default;
    explicit PubKeyDestination(const CPubKey& key) : pubkey{key} {}

    friend auto operator<=>(const PubKeyDestination&, const PubKeyDestination&) = default;
};

Blob160 KeyHashFromPubKey(const CPubKey& key);

struct PKHash : Blob160 {
    PKHash() = default;
    explicit PKHash(const Blob160& hash) : Blob160{hash} {}
    explicit PKHash(const CPubKey& key) : Blob160{KeyHashFromPubKey(key)} {}
};

struct ScriptHash : Blob160 {
    ScriptHash() = default;
    explicit ScriptHash(const Blob160& hash) : Blob160{hash} {}
    explicit ScriptHash(const CScript& script);
};

struct WitnessV0ScriptHash : uint256 {
    WitnessV0ScriptHash() = default;
    explicit WitnessV0ScriptHash(const uint256& hash) : uint256{hash} {}
    explicit WitnessV0ScriptHash(const CScript& script);
};

struct WitnessV0KeyHash : Blob160 {
    WitnessV0KeyHash() = default;
    explicit WitnessV0KeyHash(const Blob160& hash) : Blob160{hash} {}
    explicit WitnessV0KeyHash(const CPubKey& key) : Blob160{KeyHashFromPubKey(key)} {}
};

struct WitnessV1Taproot : XOnlyKey {
    WitnessV1Taproot() = default;
    explicit WitnessV1Taproot(const XOnlyKey& output_key) : XOnlyKey{output_key} {}
};

struct QuorvaneP2QRDestination {
    uint256 program;

    friend auto operator<=>(const QuorvaneP2QRDestination&, const QuorvaneP2QRDestination&) = default;
};

struct QuorvaneP2QRTimeLockDestination {
    uint256 program;
    P2QRTimeLockDescriptor descriptor;

    friend auto operator<=>(const QuorvaneP2QRTimeLockDestination&,
                            const QuorvaneP2QRTimeLockDestination&) = default;
};

// A witness program that has no destination type of its own.
struct WitnessUnknown {
    unsigned int version{0};
    std::vector<unsigned char> program;

    WitnessUnknown() = default;
    WitnessUnknown(unsigned int version_in, std::vector<unsigned char> program_in)
        : version{version_in}, program{std::move(program_in)}
    {
    }

    friend auto operator<=>(const WitnessUnknown&, const WitnessUnknown&) = default;
};

struct PayToAnchor : WitnessUnknown {
    PayToAnchor() : WitnessUnknown{1, {0x4e, 0x73}} {}
};

// The order of the alternatives is the order of destinations in sorted containers.
using TxDestination = std::variant<CNoDestination, PubKeyDestination, PKHash, ScriptHash, WitnessV0ScriptHash,
                                   WitnessV0KeyHash, WitnessV1Taproot, QuorvaneP2QRDestination,
                                   QuorvaneP2QRTimeLockDestination, PayToAnchor, WitnessUnknown>;

// Always sets the destination; true when it has an address.
bool DestinationFromScript(const CScript& script, TxDestination& destination);
CScript ScriptForDestination(const TxDestination& destination);
bool DestinationHasAddress(const TxDestination& destination);

// The same 20 bytes under their other names.
CKeyID KeyIdFromPKHash(const PKHash& hash);
CKeyID KeyIdFromWitnessKeyHash(const WitnessV0KeyHash& hash);
ScriptId ScriptIdFromScriptHash(const ScriptHash& hash);
