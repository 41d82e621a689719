/*
 * Converts between output scripts and typed destinations, in both directions.
 * DestinationFromScript matches a script against the known templates and wraps the pieces that the
 * match yields in the type for that template; ScriptForDestination visits the variant and builds
 * the script from those pieces again. A script that fits no destination type is carried whole in
 * CNoDestination, so it survives the way back unchanged. The other functions hash keys and scripts
 * or pass a hash on as an id.
 */
#include "address/destination.h"

#include "script/templates.h"
#include "serialize/hash.h"
#include "util/checks.h"

#include <span>

namespace {

std::span<const unsigned char> BytesOf(const CScript& script) { return {script.data(), script.size()}; }

// The matched type decides what solutions holds, so each case reads only the elements that belong
// to it.
TxDestination DestinationFromTemplate(const CScript& script)
{
    std::vector<std::vector<unsigned char>> solutions;
    switch (MatchScriptTemplate(script, solutions)) {
    case ScriptTemplateType::PUBKEY: return PubKeyDestination{CPubKey{solutions[0]}};
    case ScriptTemplateType::PUBKEYHASH: return PKHash{Blob160{solutions[0]}};
    case ScriptTemplateType::SCRIPTHASH: return ScriptHash{Blob160{solutions[0]}};
    case ScriptTemplateType::WITNESS_V0_KEYHASH: return WitnessV0KeyHash{Blob160{solutions[0]}};
    case ScriptTemplateType::WITNESS_V0_SCRIPTHASH: return WitnessV0ScriptHash{uint256{solutions[0]}};
    case ScriptTemplateType::WITNESS_V1_TAPROOT: return WitnessV1Taproot{XOnlyKey{solutions[0]}};
    case ScriptTemplateType::ANCHOR: return PayToAnchor{};
    // The version is the first byte of the first element; the program is the second and can be
    // moved, as solutions is not read again.
    case ScriptTemplateType::WITNESS_UNKNOWN: return WitnessUnknown{solutions[0][0], std::move(solutions[1])};
    case ScriptTemplateType::QUORVANE_P2QR: return QuorvaneP2QRDestination{uint256{solutions[0]}};
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: {
        QuorvaneP2QRTimeLockDestination destination{uint256{solutions[0]}, {}};
        // A match alone is not enough: when the descriptor does not decode, the half-filled
        // destination is dropped and the script kept instead.
        if (!DecodeP2QRTimeLockDescriptor(solutions[1], destination.descriptor))
            return CNoDestination{script};
        return destination;
    }
    case ScriptTemplateType::MULTISIG:
    case ScriptTemplateType::NULL_DATA:
    case ScriptTemplateType::NONSTANDARD: return CNoDestination{script};
    }
    // Each listed type returns above, so only a value outside the enum gets here.
    FATAL_CHECK(false);
    return {};
}

// PayToAnchor has no overload here and is taken by its base WitnessUnknown, which gives version 1
// and the two-byte program.
struct ScriptBuilder {
    CScript operator()(const CNoDestination& destination) const { return destination.script; }
    CScript operator()(const PubKeyDestination& destination) const
    {
        return ScriptForRawPubKey(destination.pubkey);
    }
    CScript operator()(const PKHash& hash) const
    {
        return ScriptFromParts(OP_DUP, OP_HASH160, hash, OP_EQUALVERIFY, OP_CHECKSIG);
    }
    CScript operator()(const ScriptHash& hash) const { return ScriptFromParts(OP_HASH160, hash, OP_EQUAL); }
    CScript operator()(const WitnessV0ScriptHash& hash) const { return ScriptFromParts(OP_0, hash); }
    CScript operator()(const WitnessV0KeyHash& hash) const { return ScriptFromParts(OP_0, hash); }
    CScript operator()(const WitnessV1Taproot& key) const
    {
        return ScriptFromParts(OP_1, std::span{key.data(), key.size()});
    }
    CScript operator()(const QuorvaneP2QRDestination& destination) const
    {
        return GetScriptForP2QR(destination.program);
    }
    CScript operator()(const QuorvaneP2QRTimeLockDestination& destination) const
    {
        return GetScriptForP2QRTimeLock(destination.program, destination.descriptor);
    }
    CScript operator()(const WitnessUnknown& witness) const
    {
        // Witness versions run from 0 to 16, the numbers that have an opcode of their own; 17
        // fails the check.
        FATAL_CHECK(witness.version <= 16);
        return ScriptFromParts(witness.version, witness.program);
    }
};

} // namespace

Blob160 KeyHashFromPubKey(const CPubKey& key) { return key.ComputeKeyId(); }

ScriptHash::ScriptHash(const CScript& script) : Blob160{Hash160(BytesOf(script))} {}

// One SHA-256 gives 32 bytes, where a key hash has 20. Both follow OP_0, so the length alone tells
// the two programs apart.
WitnessV0ScriptHash::WitnessV0ScriptHash(const CScript& script) : uint256{SingleSha256(BytesOf(script))} {}

bool DestinationFromScript(const CScript& script, TxDestination& destination)
{
    destination = DestinationFromTemplate(script);
    // A bare public key gives false as well, though the destination then holds the key; only the
    // variant tells this from a script without destination.
    return DestinationHasAddress(destination);
}

CScript ScriptForDestination(const TxDestination& destination)
{
    return std::visit(ScriptBuilder{}, destination);
}

bool DestinationHasAddress(const TxDestination& destination)
{
    return !std::holds_alternative<CNoDestination>(destination) &&
           !std::holds_alternative<PubKeyDestination>(destination);
}

CKeyID KeyIdFromPKHash(const PKHash& hash) { return CKeyID{hash}; }

CKeyID KeyIdFromWitnessKeyHash(const WitnessV0KeyHash& hash) { return CKeyID{hash}; }

ScriptId ScriptIdFromScriptHash(const ScriptHash& hash) { return ScriptId{hash}; }
