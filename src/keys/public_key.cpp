/*
 * Checks signatures, derives child keys and applies taproot tweaks with public data alone, through
 * libsecp256k1. Keys are held as serialized bytes and parsed into a curve point for each operation
 * that needs one, so a key off the curve shows up there as a failed result. ECDSA signatures pass
 * through one tolerant DER reader before they are verified or tested for a low S. BIP32 derivation
 * runs from the extended key, which fills in the child's metadata, to the plain key, which hashes
 * and then adds the tweak to its point.
 */
#include "keys/public_key.h"

#include "crypto/hmac.h"
#include "keys/elligator_swift.h"
#include "serialize/hash.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <cstring>

#include <secp256k1_extrakeys.h>
#include <secp256k1_recovery.h>
#include <secp256k1_schnorrsig.h>

namespace {

// The library's built-in static context is enough for parsing, verifying and tweaking public keys,
// so nothing here has to be started or stopped first.
const secp256k1_context* Context() { return secp256k1_context_static; }

bool ParsePoint(const CPubKey& key, secp256k1_pubkey& point)
{
    return key.IsValid() && secp256k1_ec_pubkey_parse(Context(), &point, key.data(), key.size());
}

CPubKey SerializePoint(const secp256k1_pubkey& point, bool compressed)
{
    std::array<unsigned char, CPubKey::SIZE> bytes;
    // Goes in as the room available and comes back as the bytes written, 33 or 65.
    size_t length = bytes.size();
    secp256k1_ec_pubkey_serialize(Context(), bytes.data(), &length, &point,
                                  compressed ? SECP256K1_EC_COMPRESSED : SECP256K1_EC_UNCOMPRESSED);
    return CPubKey{std::span{bytes}.first(length)};
}

CPubKey KeyWithHeader(unsigned char header, const XOnlyKey& x)
{
    std::array<unsigned char, CPubKey::COMPRESSED_SIZE> bytes{header};
    std::copy(x.begin(), x.end(), bytes.begin() + 1);
    return CPubKey{bytes};
}

// Takes the integer that the input starts with off its front, without leading zeros.
std::optional<std::span<const unsigned char>> TakeLaxInteger(std::span<const unsigned char>& input)
{
    if (input.size() < 2 || input[0] != 0x02) return std::nullopt;
    size_t length = input[1];
    input = input.subspan(2);
    if (length & 0x80) {
        const size_t length_size = length & 0x7f;
        if (length_size > input.size()) return std::nullopt;
        length = 0;
        for (const unsigned char byte : input.first(length_size)) {
            // Tested before each shift, this keeps the length within three significant bytes, so
            // it cannot overflow however many length bytes follow. Leading zeros are harmless: 02
            // 84 00 00 00 20 announces 32 bytes.
            if (length > 0xffff) return std::nullopt;
            length = length << 8 | byte;
        }
        input = input.subspan(length_size);
    }
    if (length > input.size()) return std::nullopt;
    std::span integer = input.first(length);
    input = input.subspan(length);
    while (!integer.empty() && integer[0] == 0) integer = integer.subspan(1);
    return integer;
}

// The input behind the sequence header, whose length means nothing.
std::optional<std::span<const unsigned char>> SkipSequenceHeader(std::span<const unsigned char> input)
{
    if (input.size() < 2 || input[0] != 0x30) return std::nullopt;
    // A long-form length is stepped over unread: for 30 82 01 00, two more bytes go after the
    // first two.
    const size_t length_size = input[1] & 0x80 ? input[1] & 0x7f : 0;
    input = input.subspan(2);
    if (length_size > input.size()) return std::nullopt;
    return input.subspan(length_size);
}

void FillChild(ExtPubKey& child, const ExtPubKey& parent, uint32_t number)
{
    const CKeyID parent_id = parent.pubkey.ComputeKeyId();
    child.depth = parent.depth + 1;
    std::copy_n(parent_id.begin(), child.fingerprint.size(), child.fingerprint.begin());
    child.child_number = number;
}

} // namespace

void CPubKey::Assign(std::span<const unsigned char> bytes)
{
    // The empty test must come first, as the header is read next. An unknown header announces
    // length 0, which no non-empty input has, so it is refused too.
    if (bytes.empty() || bytes.size() != PubKeyLengthForHeader(bytes[0])) {
        Invalidate();
        return;
    }
    std::copy(bytes.begin(), bytes.end(), m_bytes.begin());
}

std::vector<unsigned char> PubKeyBytes(const CPubKey& key) { return {key.begin(), key.end()}; }

bool CPubKey::ParsesOnCurve() const
{
    secp256k1_pubkey point;
    return ParsePoint(*this, point);
}

// The hash covers the bytes as serialized, so the compressed and uncompressed forms of one point
// have different ids.
CKeyID CPubKey::ComputeKeyId() const { return CKeyID{Hash160(std::span{data(), size()})}; }

bool ParseDerSignatureLax(secp256k1_ecdsa_signature& signature, std::span<const unsigned char> input)
{
    // R and S, 32 bytes each; as zeros they parse but never verify.
    std::array<unsigned char, 64> compact{};
    // Done before the structure is looked at, so that the caller's signature is initialized on
    // every return path.
    secp256k1_ecdsa_signature_parse_compact(Context(), &signature, compact.data());

    std::optional rest = SkipSequenceHeader(input);
    if (!rest) return false;
    const std::optional r = TakeLaxInteger(*rest);
    if (!r) return false;
    const std::optional s = TakeLaxInteger(*rest);
    if (!s) return false;
    // Leading zeros are already gone, so more than 32 bytes means a number too large for the
    // curve. The structure was sound, hence true, with the zero signature left in place.
    if (r->size() > 32 || s->size() > 32) return true;
    // Right-aligns each number in its half: an R of 31 bytes starts at offset 1, an S of 31 bytes
    // at offset 33.
    std::copy(r->begin(), r->end(), compact.begin() + 32 - r->size());
    std::copy(s->begin(), s->end(), compact.end() - s->size());
    // Fails when R or S is not below the group order; the zeros then go back in.
    if (!secp256k1_ecdsa_signature_parse_compact(Context(), &signature, compact.data())) {
        compact.fill(0);
        secp256k1_ecdsa_signature_parse_compact(Context(), &signature, compact.data());
    }
    return true;
}

bool CPubKey::VerifyEcdsa(const uint256& hash, std::span<const unsigned char> signature) const
{
    secp256k1_pubkey point;
    secp256k1_ecdsa_signature parsed;
    if (!ParsePoint(*this, point) || !ParseDerSignatureLax(parsed, signature)) return false;
    // The library's verification accepts only low S, so a high S is first replaced by its
    // equivalent low one.
    secp256k1_ecdsa_signature_normalize(Context(), &parsed, &parsed);
    return secp256k1_ecdsa_verify(Context(), &parsed, hash.data(), &point);
}

bool CPubKey::HasLowS(std::span<const unsigned char> signature)
{
    secp256k1_ecdsa_signature parsed;
    // Normalizing returns 1 when S was high; with no output given it merely tests.
    return ParseDerSignatureLax(parsed, signature) &&
           !secp256k1_ecdsa_signature_normalize(Context(), nullptr, &parsed);
}

bool CPubKey::RecoverFromCompactSignature(const uint256& hash, std::span<const unsigned char> signature)
{
    if (signature.size() != COMPACT_SIGNATURE_SIZE) return false;
    // After the subtraction the low two bits select the recovery id and the next one the
    // compressed form: a first byte of 32 gives 5, so id 1 and a compressed key.
    const auto header = static_cast<unsigned char>(signature[0] - 27);
    secp256k1_ecdsa_recoverable_signature parsed;
    secp256k1_pubkey point;
    if (!secp256k1_ecdsa_recoverable_signature_parse_compact(Context(), &parsed, &signature[1], header & 3) ||
        !secp256k1_ecdsa_recover(Context(), &point, &parsed, hash.data()))
        return false;
    *this = SerializePoint(point, (header & 4) != 0);
    return true;
}

bool CPubKey::ToUncompressed()
{
    secp256k1_pubkey point;
    if (!ParsePoint(*this, point)) return false;
    *this = SerializePoint(point, false);
    return true;
}

// The HMAC message is 37 bytes: header, 32 data bytes, then the child number, most significant
// byte first.
void ComputeBIP32ChildHash(const uint256& chain_code, uint32_t child_number, unsigned char header,
                           std::span<const unsigned char, 32> data, std::span<unsigned char, 64> output)
{
    std::array<unsigned char, 4> number;
    WriteBigEndian32(number.data(), child_number);
    HmacSha512{chain_code.data(), chain_code.size()}
        .Write(&header, 1)
        .Write(data.data(), data.size())
        .Write(number.data(), number.size())
        .Finalize(output.data());
}

bool CPubKey::DeriveChildKey(CPubKey& child, uint256& child_chain_code, uint32_t nChild,
                             const uint256& chain_code) const
{
    FATAL_CHECK(IsValid());
    // Numbers from 2^31 up are hardened children, whose derivation needs the private key.
    FATAL_CHECK((nChild >> 31) == 0);
    FATAL_CHECK(size() == COMPRESSED_SIZE);

    std::array<unsigned char, 64> hash;
    // All input is hashed before any output is written, so the child may share storage with its
    // parent.
    ComputeBIP32ChildHash(chain_code, nChild, m_bytes[0], std::span{m_bytes}.subspan<1, 32>(), hash);
    child_chain_code = uint256{std::span{hash}.last(32)};
    secp256k1_pubkey point;
    // The tweak fails if it is not below the group order or the sum is the point at infinity. The
    // child's chain code has been overwritten by then, but the child key has not.
    if (!ParsePoint(*this, point) || !secp256k1_ec_pubkey_tweak_add(Context(), &point, hash.data()))
        return false;
    child = SerializePoint(point, true);
    return true;
}

bool XOnlyKey::IsFullyValid() const
{
    // Parsing looks for a point with this x; about half of all 32-byte values have none.
    secp256k1_xonly_pubkey point;
    return secp256k1_xonly_pubkey_parse(Context(), &point, data());
}

std::vector<CKeyID> XOnlyKey::GetKeyIDs() const
{
    return {KeyWithHeader(0x02, *this).ComputeKeyId(), KeyWithHeader(0x03, *this).ComputeKeyId()};
}

CPubKey XOnlyKey::GetEvenCorrespondingCPubKey() const { return KeyWithHeader(0x02, *this); }

bool XOnlyKey::VerifySchnorr(const uint256& message, std::span<const unsigned char> sigbytes) const
{
    FATAL_CHECK(sigbytes.size() == 64);
    secp256k1_xonly_pubkey point;
    return secp256k1_xonly_pubkey_parse(Context(), &point, data()) &&
           secp256k1_schnorrsig_verify(Context(), sigbytes.data(), message.data(), message.size(), &point);
}

uint256 XOnlyKey::ComputeTapTweakHash(const uint256* merkle_root) const
{
    // The tag is hashed once, and each call continues from a copy of that state.
    static const HashingWriter tagged = MakeTaggedHasher("TapTweak");
    HashingWriter writer = tagged;
    writer << *this;
    // Without a root the hash covers 32 bytes after the tag, with one 64, so a root of zeros gives
    // another tweak than none.
    if (merkle_root) writer << *merkle_root;
    return writer.Sha256();
}

bool XOnlyKey::VerifyTaprootTweak(const XOnlyKey& internal_key, const uint256& merkle_root, bool parity) const
{
    secp256k1_xonly_pubkey point;
    if (!secp256k1_xonly_pubkey_parse(Context(), &point, internal_key.data())) return false;
    const uint256 tweak = internal_key.ComputeTapTweakHash(&merkle_root);
    // This object is the output key; both its x and the parity must match the tweaked internal
    // key.
    return secp256k1_xonly_pubkey_tweak_add_check(Context(), data(), parity, &point, tweak.data());
}

std::optional<std::pair<XOnlyKey, bool>> XOnlyKey::TaprootTweak(const uint256* merkle_root) const
{
    secp256k1_xonly_pubkey point;
    if (!secp256k1_xonly_pubkey_parse(Context(), &point, data())) return std::nullopt;
    const uint256 tweak = ComputeTapTweakHash(merkle_root);
    secp256k1_pubkey tweaked;
    if (!secp256k1_xonly_pubkey_tweak_add(Context(), &tweaked, &point, tweak.data())) return std::nullopt;
    int parity = -1;
    // The tweaked point may have an odd y, which the x-only form drops, so the parity is kept for
    // the caller. Converting a valid point cannot fail.
    const bool ret = secp256k1_xonly_pubkey_from_pubkey(Context(), &point, &parity, &tweaked);
    FATAL_CHECK(ret);
    FATAL_CHECK(parity == 0 || parity == 1);
    std::array<unsigned char, 32> output_key;
    secp256k1_xonly_pubkey_serialize(Context(), output_key.data(), &point);
    return std::pair{XOnlyKey{output_key}, parity == 1};
}

EllSwiftKey::EllSwiftKey(std::span<const unsigned char> ellswift)
{
    FATAL_CHECK(ellswift.size() == SIZE);
    std::copy(ellswift.begin(), ellswift.end(), m_bytes.begin());
}

CPubKey EllSwiftKey::ToPubKey() const { return CPubKey{DecodeEllSwift(m_bytes)}; }

// Layout: depth at 0, fingerprint at 1, child number at 5, chain code at 9, key at 41 to 73. Only
// a 33-byte key fits.
void ExtPubKey::Encode(std::span<unsigned char, ENCODED_SIZE> output) const
{
    FATAL_CHECK(pubkey.size() == CPubKey::COMPRESSED_SIZE);
    output[0] = depth;
    std::copy(fingerprint.begin(), fingerprint.end(), output.begin() + 1);
    WriteBigEndian32(&output[5], child_number);
    std::copy(chain_code.begin(), chain_code.end(), output.begin() + 9);
    std::copy(pubkey.begin(), pubkey.end(), output.begin() + 41);
}

void ExtPubKey::Decode(std::span<const unsigned char, ENCODED_SIZE> input)
{
    depth = input[0];
    std::copy_n(input.begin() + 1, fingerprint.size(), fingerprint.begin());
    child_number = ReadBigEndian32(&input[5]);
    chain_code = uint256{input.subspan(9, 32)};
    pubkey.Assign(input.last(CPubKey::COMPRESSED_SIZE));
    const bool claims_parent = child_number != 0 || fingerprint != decltype(fingerprint){};
    // A master key has no parent, so depth 0 with, say, child number 1 is contradictory. Only the
    // key is invalidated; the other fields keep what was read.
    if ((depth == 0 && claims_parent) || !pubkey.ParsesOnCurve()) pubkey = CPubKey{};
}

void ExtPubKey::EncodeWithVersion(std::span<unsigned char, VERSIONED_SIZE> output) const
{
    std::copy(version.begin(), version.end(), output.begin());
    // The 4 version bytes come first, and the remaining 74 are the plain encoding.
    Encode(output.last<ENCODED_SIZE>());
}

void ExtPubKey::DecodeWithVersion(std::span<const unsigned char, VERSIONED_SIZE> input)
{
    std::copy_n(input.begin(), version.size(), version.begin());
    Decode(input.last<ENCODED_SIZE>());
}

bool ExtPubKey::DeriveChild(ExtPubKey& child, uint32_t number) const
{
    // The depth is a single byte and would wrap to 0.
    if (depth == 255) return false;
    FillChild(child, *this, number);
    return pubkey.DeriveChildKey(child.pubkey, child.chain_code, number, chain_code);
}
