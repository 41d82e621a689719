#pragma once

#include "primitives/transaction.h"
#include "serialize/serialize.h"
#include "util/prevector.h"

#include <cstddef>
#include <cstdint>
#include <span>

// Outputs as files keep them: amounts without trailing zeros, common scripts as a type and a hash or key.

uint64_t EncodeCompressedAmount(uint64_t amount);
uint64_t DecodeCompressedAmount(uint64_t code);

using CompressedScript = prevector<33, unsigned char>;

// Scripts without a short form are written as their length plus this number, and their bytes.
inline constexpr unsigned SPECIAL_SCRIPT_TYPES = 6;

// Bytes that follow the type; 0 for what is no type.
size_t CompressedScriptSize(unsigned type);
// False when the script has no short form.
bool EncodeCompressedScript(const CScript& script, CompressedScript& compressed);
// False, with the script unchanged, when the type or the key is invalid.
bool DecodeCompressedScript(CScript& script, unsigned type, std::span<const unsigned char> payload);

// An output in its compressed form: `fields(FieldAs<CompressedOutputFormatter>(coin.out))`.
struct CompressedOutputFormatter {
    static void Write(auto& sink, const CTxOut& output)
    {
        WriteVarInt(sink, EncodeCompressedAmount(static_cast<uint64_t>(output.nValue)));
        CompressedScript compressed;
        if (EncodeCompressedScript(output.scriptPubKey, compressed)) {
            sink.write(compressed);
            return;
        }
        WriteVarInt(sink, output.scriptPubKey.size() + SPECIAL_SCRIPT_TYPES);
        sink.write(output.scriptPubKey);
    }

    static void Read(auto& source, CTxOut& output)
    {
        output.nValue = static_cast<CAmount>(DecodeCompressedAmount(ReadVarInt<uint64_t>(source)));
        output.scriptPubKey.clear();
        const auto code = ReadVarInt<uint32_t>(source);
        if (code < SPECIAL_SCRIPT_TYPES) {
            CompressedScript payload(CompressedScriptSize(code));
            source.read(payload);
            DecodeCompressedScript(output.scriptPubKey, code, payload);
            return;
        }
        const uint32_t length = code - SPECIAL_SCRIPT_TYPES;
        if (length > SCRIPT_MAX_BYTES) {
            output.scriptPubKey << OP_RETURN;
            source.ignore(length);
            return;
        }
        output.scriptPubKey.resize_uninitialized(length);
        source.read(output.scriptPubKey);
    }
};
