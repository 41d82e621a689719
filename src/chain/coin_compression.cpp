/*
 * Turns amounts and common output scripts into short forms and back. A script's form is one type
 * byte and a payload: types 0 and 1 carry a key hash or script hash, 2 and 3 a compressed key, 4
 * and 5 an uncompressed key cut down to x and the parity of y. Encoder, size table and decoder
 * must agree on these numbers, since stored data depends on them.
 */
#include "chain/coin_compression.h"

#include "keys/public_key.h"
#include "util/checks.h"

#include <algorithm>
#include <array>

namespace {

// What surrounds the hash or key of the four scripts with a short form.
constexpr std::array<unsigned char, 3> KEY_HASH_START{OP_DUP, OP_HASH160, 20};
constexpr std::array<unsigned char, 2> KEY_HASH_END{OP_EQUALVERIFY, OP_CHECKSIG};
constexpr std::array<unsigned char, 2> SCRIPT_HASH_START{OP_HASH160, 20};

template <size_t START, size_t END>
bool IsSurrounded(const CScript& script, const std::array<unsigned char, START>& start, size_t payload,
                  const std::array<unsigned char, END>& end)
{
    // The size is compared first, so that neither comparison reads outside the script.
    return script.size() == START + payload + END && std::equal(start.begin(), start.end(), script.begin()) &&
           std::equal(end.begin(), end.end(), script.end() - END);
}

void SetCompressed(CompressedScript& compressed, unsigned char type, std::span<const unsigned char> payload)
{
    // Payloads of 20 or 32 bytes make 21 or 33, which fits the inline room of CompressedScript.
    compressed.resize_uninitialized(static_cast<uint32_t>(payload.size()) + 1);
    compressed[0] = type;
    std::copy(payload.begin(), payload.end(), compressed.begin() + 1);
}

CScript PayToPubKey(std::span<const unsigned char> key)
{
    return CScript{}.AppendPushData(key) << OP_CHECKSIG;
}

} // namespace

// Splits off up to nine trailing zeros as an exponent. 1230 becomes 123 with exponent 1, and the
// code is 1 + (12 * 9 + 3 - 1) * 10 + 1 = 1102. Zero keeps code 0 for itself, hence the 1 added
// elsewhere.
uint64_t EncodeCompressedAmount(uint64_t amount)
{
    if (amount == 0) return 0;
    unsigned exponent = 0;
    for (; amount % 10 == 0 && exponent < 9; ++exponent) amount /= 10;
    // The loop may have stopped at its limit, so the last digit can be zero here and is not coded
    // apart: 5000000000 gives 1 + 4 * 10 + 9 = 50.
    if (exponent == 9) return 1 + (amount - 1) * 10 + 9;
    // From 1 to 9, as the loop ended on a digit that is not zero; nine values are enough to code
    // it.
    const uint64_t last_digit = amount % 10;
    return 1 + (amount / 10 * 9 + last_digit - 1) * 10 + exponent;
}

uint64_t DecodeCompressedAmount(uint64_t code)
{
    if (code == 0) return 0;
    --code;
    const unsigned exponent = code % 10;
    code /= 10;
    // For 1102 the exponent is 1 and the rest 110: 110 / 9 * 10 + 110 % 9 + 1 = 123, then times 10
    // is 1230.
    uint64_t amount = exponent == 9 ? code + 1 : code / 9 * 10 + code % 9 + 1;
    for (unsigned i = 0; i < exponent; ++i) amount *= 10;
    return amount;
}

size_t CompressedScriptSize(unsigned type)
{
    if (type < 2) return 20;
    return type < SPECIAL_SCRIPT_TYPES ? 32 : 0;
}

bool EncodeCompressedScript(const CScript& script, CompressedScript& compressed)
{
    const std::span<const unsigned char> bytes = script;
    if (IsSurrounded(script, KEY_HASH_START, 20, KEY_HASH_END)) {
        SetCompressed(compressed, 0, bytes.subspan(3, 20));
        return true;
    }
    if (IsSurrounded(script, SCRIPT_HASH_START, 20, std::array<unsigned char, 1>{OP_EQUAL})) {
        SetCompressed(compressed, 1, bytes.subspan(2, 20));
        return true;
    }
    // The key's first byte, 2 or 3, serves as the type. No curve check is needed, as decoding puts
    // the same bytes back.
    if (bytes.size() == 35 && bytes[0] == 33 && (bytes[1] == 2 || bytes[1] == 3) &&
        bytes[34] == OP_CHECKSIG) {
        SetCompressed(compressed, bytes[1], bytes.subspan(2, 32));
        return true;
    }
    // Decoding computes y from x, so a key that is not on the curve could not be restored and gets
    // no short form.
    if (bytes.size() == 67 && bytes[0] == 65 && bytes[1] == 4 && bytes[66] == OP_CHECKSIG &&
        CPubKey{bytes.subspan(1, 65)}.ParsesOnCurve()) {
        // Besides x, only the parity of y is needed to find the key again.
        SetCompressed(compressed, 4 | (bytes[65] & 1), bytes.subspan(2, 32));
        return true;
    }
    return false;
}

bool DecodeCompressedScript(CScript& script, unsigned type, std::span<const unsigned char> payload)
{
    if (type == 0) {
        script = ScriptFromParts(OP_DUP, OP_HASH160, payload, OP_EQUALVERIFY, OP_CHECKSIG);
        return true;
    }
    if (type == 1) {
        script = ScriptFromParts(OP_HASH160, payload, OP_EQUAL);
        return true;
    }
    if (type >= SPECIAL_SCRIPT_TYPES) return false;

    std::array<unsigned char, CPubKey::COMPRESSED_SIZE> compressed_key;
    // Types 4 and 5 become the prefixes 2 and 3, for even and odd y.
    compressed_key[0] = static_cast<unsigned char>(type < 4 ? type : type - 2);
    // The payload must have exactly the size CompressedScriptSize gives for the type, here 32
    // bytes.
    std::copy(payload.begin(), payload.end(), compressed_key.begin() + 1);
    if (type < 4) {
        script = PayToPubKey(compressed_key);
        return true;
    }
    CPubKey pubkey{compressed_key};
    // Fails when no point of the curve has this x.
    if (!pubkey.ToUncompressed()) return false;
    FATAL_CHECK(pubkey.size() == 65);
    script = PayToPubKey(pubkey);
    return true;
}
