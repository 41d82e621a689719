/*
 * Decides whether the bytes of signatures and public keys have the form that the verification
 * flags demand; whether a signature fits a message is not tested here. CheckSigEncoding runs the
 * DER test before the low-S one, which needs a signature it can parse. The first broken rule ends
 * a check and goes out through the error argument, and a rule whose flag is not set is not
 * applied.
 */
#include "script/signature_encoding.h"

#include "keys/public_key.h"
#include "script/sighash.h"

#include <span>

namespace {

// Not negative, and without needless leading zeros.
bool IsMinimalDerInteger(std::span<const unsigned char> integer)
{
    // DER integers are signed, so a set top bit would make the number negative.
    if (integer.empty() || integer[0] & 0x80) return false;
    // A leading zero is allowed only to keep the next byte from reading as a sign: 00 80 passes,
    // 00 7f does not, and a lone 00 is zero itself.
    return integer[0] != 0 || integer.size() == 1 || integer[1] & 0x80;
}

bool IsCompressedKey(const std::vector<unsigned char>& key)
{
    return key.size() == CPubKey::COMPRESSED_SIZE && (key[0] == 0x02 || key[0] == 0x03);
}

bool HasDefinedHashType(const std::vector<unsigned char>& signature)
{
    // Reads the last byte, so the signature must not be empty; CheckSigEncoding returns early for
    // that case. 0x81 becomes 0x01 and passes, 0x80 becomes 0 and fails.
    const int base_type = signature.back() & ~SIGHASH_ANYONECANPAY;
    return base_type >= SIGHASH_ALL && base_type <= SIGHASH_SINGLE;
}

} // namespace

bool IsStrictDerSignature(const std::vector<unsigned char>& signature)
{
    // 30 [length] 02 [length of R] [R] 02 [length of S] [S] [hash type]
    const size_t size = signature.size();
    // The least is one byte each for R and S: 6 + 1 + 1 and the hash type make 9. The most is 33
    // bytes each: 6 + 66 + 1 = 73.
    if (size < 9 || size > 73) return false;
    if (signature[0] != 0x30 || signature[1] != size - 3) return false;

    const size_t r_size = signature[3];
    // Keeps the read of S's length in bounds: with size 9, an R length of 4 would put it at index
    // 9.
    if (5 + r_size >= size) return false;
    const size_t s_size = signature[5 + r_size];
    // Six bytes of tags and lengths and one hash type surround R and S, so two 32-byte numbers
    // need a size of 71. The subspans below rely on this sum.
    if (r_size + s_size + 7 != size) return false;

    const std::span bytes{signature};
    return signature[2] == 0x02 && IsMinimalDerInteger(bytes.subspan(4, r_size)) &&
           signature[4 + r_size] == 0x02 && IsMinimalDerInteger(bytes.subspan(6 + r_size, s_size));
}

bool CheckSigEncoding(const std::vector<unsigned char>& signature, uint32_t flags, ScriptError_t* error)
{
    if (signature.empty()) return true;
    constexpr uint32_t needs_der =
        SCRIPT_VERIFY_STRICT_ENCODING | SCRIPT_VERIFY_DER_SIGNATURES | SCRIPT_VERIFY_LOW_S_VALUES;
    if (flags & needs_der && !IsStrictDerSignature(signature)) return FailScript(error, SCRIPT_ERROR_NOT_DER);
    // HasLowS gets the bare DER part, without the hash-type byte.
    if (flags & SCRIPT_VERIFY_LOW_S_VALUES &&
        !CPubKey::HasLowS(std::span{signature}.first(signature.size() - 1))) {
        return FailScript(error, SCRIPT_ERROR_HIGH_S);
    }
    if (flags & SCRIPT_VERIFY_STRICT_ENCODING && !HasDefinedHashType(signature)) {
        return FailScript(error, SCRIPT_ERROR_BAD_HASHTYPE);
    }
    return true;
}

bool CheckKeyEncoding(const std::vector<unsigned char>& public_key, uint32_t flags, SigVersion version,
                      ScriptError_t* error)
{
    if (flags & SCRIPT_VERIFY_STRICT_ENCODING) {
        const bool uncompressed = public_key.size() == CPubKey::SIZE && public_key[0] == 0x04;
        if (!uncompressed && !IsCompressedKey(public_key))
            return FailScript(error, SCRIPT_ERROR_BAD_KEY_ENCODING);
    }
    if (flags & SCRIPT_VERIFY_COMPRESSED_WITNESS_KEYS && version == SigVersion::WITNESS_V0 &&
        !IsCompressedKey(public_key)) {
        return FailScript(error, SCRIPT_ERROR_WITNESS_KEY_NOT_COMPRESSED);
    }
    return true;
}
