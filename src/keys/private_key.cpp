/*
 * Does the work that needs a private key: ECDSA and Schnorr signatures, DER export and import,
 * BIP32 derivation and the BIP324 key exchange. StartSigningContext must run before anything here
 * computes a public key, signs or exchanges keys, since all of that shares one libsecp256k1
 * context. A secret is checked for its range when it is set, drawn or derived, so later steps just
 * ask whether the key is valid. New signatures are verified before they are reported as made.
 * ExtKey adds the chain code and the place in the tree to a key, and leaves the arithmetic to
 * CKey::DeriveChildKey.
 */
#include "keys/private_key.h"

#include "crypto/hmac.h"
#include "keys/elligator_swift.h"
#include "serialize/hash.h"
#include "system/random.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include <secp256k1_extrakeys.h>
#include <secp256k1_recovery.h>
#include <secp256k1_schnorrsig.h>

namespace {

// Shared by all signing, and set and cleared without a lock: start it before the first thread that
// signs and stop it after the last.
secp256k1_context* secp256k1_context_sign = nullptr;

secp256k1_pubkey CreatePoint(const CKey& key)
{
    secp256k1_pubkey point;
    const bool ret = secp256k1_ec_pubkey_create(secp256k1_context_sign, &point, key.data());
    FATAL_CHECK(ret);
    return point;
}

// In DER a number whose first byte is 0x80 or more gets a zero byte in front, so a low R saves one
// byte.
bool SignatureHasLowR(const secp256k1_ecdsa_signature& signature)
{
    std::array<unsigned char, 64> compact;
    secp256k1_ecdsa_signature_serialize_compact(secp256k1_context_static, compact.data(), &signature);
    return compact[0] < 0x80;
}

// Signs with extra entropy for the nonce unless the counter is 0.
secp256k1_ecdsa_signature SignWithCounter(const CKey& key, const uint256& hash, uint32_t counter)
{
    // The same key, hash and counter give the same signature, as the RFC 6979 nonce depends on
    // nothing else here. Another counter gives another nonce.
    std::array<unsigned char, 32> extra_entropy{};
    WriteLittleEndian32(extra_entropy.data(), counter);
    secp256k1_ecdsa_signature signature;
    const bool ret =
        secp256k1_ecdsa_sign(secp256k1_context_sign, &signature, hash.data(), key.data(),
                             secp256k1_nonce_function_rfc6979, counter != 0 ? extra_entropy.data() : nullptr);
    FATAL_CHECK(ret);
    return signature;
}

// ---- The DER form: an ECPrivateKey structure that spells out the curve's parameters ----

constexpr unsigned char COMPRESSED_START[]{0x30, 0x81, 0xd3, 0x02, 0x01, 0x01, 0x04, 0x20};
constexpr unsigned char UNCOMPRESSED_START[]{0x30, 0x82, 0x01, 0x13, 0x02, 0x01, 0x01, 0x04, 0x20};
constexpr unsigned char COMPRESSED_PARAMETERS[]{0xa0, 0x81, 0x85, 0x30, 0x81, 0x82};
constexpr unsigned char UNCOMPRESSED_PARAMETERS[]{0xa0, 0x81, 0xa5, 0x30, 0x81, 0xa2};
// The prime field, and the curve's coefficients 0 and 7.
constexpr unsigned char FIELD_AND_CURVE[]{
    0x02, 0x01, 0x01, 0x30, 0x2c, 0x06, 0x07, 0x2a, 0x86, 0x48, 0xce, 0x3d, 0x01, 0x01, 0x02,
    0x21, 0x00, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xfe,
    0xff, 0xff, 0xfc, 0x2f, 0x30, 0x06, 0x04, 0x01, 0x00, 0x04, 0x01, 0x07, 0x04};
constexpr unsigned char GENERATOR_X[]{0x79, 0xbe, 0x66, 0x7e, 0xf9, 0xdc, 0xbb, 0xac, 0x55, 0xa0, 0x62,
                                      0x95, 0xce, 0x87, 0x0b, 0x07, 0x02, 0x9b, 0xfc, 0xdb, 0x2d, 0xce,
                                      0x28, 0xd9, 0x59, 0xf2, 0x81, 0x5b, 0x16, 0xf8, 0x17, 0x98};
constexpr unsigned char GENERATOR_Y[]{0x48, 0x3a, 0xda, 0x77, 0x26, 0xa3, 0xc4, 0x65, 0x5d, 0xa4, 0xfb,
                                      0xfc, 0x0e, 0x11, 0x08, 0xa8, 0xfd, 0x17, 0xb4, 0x48, 0xa6, 0x85,
                                      0x54, 0x19, 0x9c, 0x47, 0xd0, 0x8f, 0xfb, 0x10, 0xd4, 0xb8};
constexpr unsigned char ORDER_AND_COFACTOR[]{0x02, 0x21, 0x00, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,
                                             0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xfe, 0xba,
                                             0xae, 0xdc, 0xe6, 0xaf, 0x48, 0xa0, 0x3b, 0xbf, 0xd2, 0x5e,
                                             0x8c, 0xd0, 0x36, 0x41, 0x41, 0x02, 0x01, 0x01};
constexpr unsigned char COMPRESSED_KEY_START[]{0xa1, 0x24, 0x03, 0x22, 0x00};
constexpr unsigned char UNCOMPRESSED_KEY_START[]{0xa1, 0x44, 0x03, 0x42, 0x00};

// Finds the secret in the DER form; everything behind it is ignored. Empty when the structure is wrong.
std::span<const unsigned char> FindDerSecret(std::span<const unsigned char> der)
{
    if (der.size() < 2 || der[0] != 0x30 || (der[1] & 0x80) == 0) return {};
    // Only the long form of the length is accepted, with one or two bytes behind the first: 0x81
    // 0xd3 announces 211 bytes, and they must all be there.
    const size_t length_size = der[1] & 0x7f;
    der = der.subspan(2);
    if (length_size < 1 || length_size > 2 || der.size() < length_size) return {};
    const size_t length = length_size == 1 ? der[0] : ReadBigEndian16(der.data());
    der = der.subspan(length_size);
    if (length > der.size()) return {};
    constexpr unsigned char VERSION_AND_TAG[]{0x02, 0x01, 0x01, 0x04};
    if (der.size() < 5 || !std::equal(std::begin(VERSION_AND_TAG), std::end(VERSION_AND_TAG), der.begin()))
        return {};
    const size_t secret_size = der[4];
    der = der.subspan(5);
    if (secret_size > CKey::SECRET_SIZE || secret_size > der.size()) return {};
    return der.first(secret_size);
}

} // namespace

void StartSigningContext()
{
    // A second start without a stop in between would lose the first context.
    FATAL_CHECK(secp256k1_context_sign == nullptr);
    secp256k1_context* ctx = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
    FATAL_CHECK(ctx != nullptr);
    // The seed blinds the computations with secrets against side channels; it does not change
    // their results.
    SecureBytes seed(32);
    FillRandomBytes(seed);
    const bool ret = secp256k1_context_randomize(ctx, seed.data());
    FATAL_CHECK(ret);
    secp256k1_context_sign = ctx;
}

void StopSigningContext()
{
    if (secp256k1_context* ctx = std::exchange(secp256k1_context_sign, nullptr))
        secp256k1_context_destroy(ctx);
}

bool KeySanityCheck()
{
    const CKey key = CKey::GenerateRandom(true);
    return key.CheckPubKeyMatch(key.ComputePubKey());
}

bool CKey::IsValidSecret(std::span<const unsigned char, SECRET_SIZE> secret)
{
    // Zero and numbers from the curve's order on are not valid secrets.
    return secp256k1_ec_seckey_verify(secp256k1_context_static, secret.data());
}

CKey CKey::GenerateRandom(bool compressed)
{
    CKey key;
    key.FillRandom(compressed);
    return key;
}

void CKey::Set(std::span<const unsigned char> secret, bool compressed)
{
    // A wrong size or range leaves an empty key, not the old one, so callers have to ask IsValid
    // afterwards.
    if (secret.size() != SECRET_SIZE || !IsValidSecret(secret.first<SECRET_SIZE>())) {
        *this = CKey{};
        return;
    }
    m_secret.assign(secret.begin(), secret.end());
    m_compressed = compressed;
}

void CKey::FillRandom(bool compressed)
{
    m_secret.resize(SECRET_SIZE);
    // Nearly every 32-byte number is in range, so a second draw is very rare. Drawing anew keeps
    // all secrets equally likely, which reducing modulo the order would not.
    do {
        FillStrongRandomBytes(m_secret);
    } while (!IsValidSecret(std::span{m_secret}.first<SECRET_SIZE>()));
    m_compressed = compressed;
}

CPubKey CKey::ComputePubKey() const
{
    FATAL_CHECK(IsValid());
    const secp256k1_pubkey point = CreatePoint(*this);
    std::array<unsigned char, CPubKey::SIZE> bytes;
    size_t length = bytes.size();
    secp256k1_ec_pubkey_serialize(secp256k1_context_static, bytes.data(), &length, &point,
                                  m_compressed ? SECP256K1_EC_COMPRESSED : SECP256K1_EC_UNCOMPRESSED);
    const CPubKey result{std::span{bytes}.first(length)};
    FATAL_CHECK(result.IsValid());
    return result;
}

bool CKey::CheckPubKeyMatch(const CPubKey& pubkey) const
{
    // Both forms of a public key verify the same signatures, so a mismatch of the form would go
    // unnoticed below.
    if (pubkey.IsCompressed() != m_compressed) return false;
    constexpr std::string_view TEXT{"Quorvane key verification\n"};
    std::vector<unsigned char> message{TEXT.begin(), TEXT.end()};
    message.resize(TEXT.size() + 8);
    FillRandomBytes(std::span{message}.last(8));
    const uint256 hash = DoubleSha256(message);
    std::vector<unsigned char> signature;
    return SignEcdsa(hash, signature) && pubkey.VerifyEcdsa(hash, signature);
}

bool CKey::SignEcdsa(const uint256& hash, std::vector<unsigned char>& signature, bool grind,
                     uint32_t test_case) const
{
    if (!IsValid()) return false;
    secp256k1_ecdsa_signature made = SignWithCounter(*this, hash, grind ? 0 : test_case);
    // About half of all nonces give a low R, so two signatures are made on average. The counters
    // run in a fixed order, so the same key and hash still end at the same signature.
    for (uint32_t counter = 1; grind && !SignatureHasLowR(made); ++counter)
        made = SignWithCounter(*this, hash, counter);
    signature.resize(CPubKey::MAX_SIGNATURE_SIZE);
    size_t length = signature.size();
    bool ret =
        secp256k1_ecdsa_signature_serialize_der(secp256k1_context_static, signature.data(), &length, &made);
    FATAL_CHECK(ret);
    signature.resize(length);

    // A signature made on a faulty machine can give the secret away.
    const secp256k1_pubkey point = CreatePoint(*this);
    ret = secp256k1_ecdsa_verify(secp256k1_context_static, &made, hash.data(), &point);
    FATAL_CHECK(ret);
    return true;
}

bool CKey::SignCompactRecoverable(const uint256& hash, std::vector<unsigned char>& signature) const
{
    if (!IsValid()) return false;
    secp256k1_ecdsa_recoverable_signature made;
    bool ret = secp256k1_ecdsa_sign_recoverable(secp256k1_context_sign, &made, hash.data(), data(),
                                                secp256k1_nonce_function_rfc6979, nullptr);
    FATAL_CHECK(ret);
    signature.resize(CPubKey::COMPACT_SIGNATURE_SIZE);
    int rec = -1;
    ret = secp256k1_ecdsa_recoverable_signature_serialize_compact(secp256k1_context_static, &signature[1],
                                                                  &rec, &made);
    FATAL_CHECK(ret);
    FATAL_CHECK(rec != -1);
    // The first byte tells how to recover the key and in which form: 27 to 30 for uncompressed
    // keys, 31 to 34 for compressed ones. A compressed key with rec 1 gives 32.
    signature[0] = static_cast<unsigned char>(27 + rec + (m_compressed ? 4 : 0));

    // Recovery has to lead back to this very key, which tests the signature and rec together.
    const secp256k1_pubkey point = CreatePoint(*this);
    secp256k1_pubkey recovered;
    ret = secp256k1_ecdsa_recover(secp256k1_context_static, &recovered, &made, hash.data());
    FATAL_CHECK(ret);
    FATAL_CHECK(secp256k1_ec_pubkey_cmp(secp256k1_context_static, &point, &recovered) == 0);
    return true;
}

SchnorrKeyPair CKey::MakeTweakedKeyPair(const uint256* merkle_root) const
{
    return SchnorrKeyPair{*this, merkle_root};
}

bool CKey::SignSchnorrTaproot(const uint256& hash, std::span<unsigned char> signature,
                              const uint256* merkle_root, const uint256& auxiliary) const
{
    return MakeTweakedKeyPair(merkle_root).Sign(hash, signature, auxiliary);
}

// Without a root the key stays as it is. A root that IsNull tweaks it for an output without
// scripts, and any other root goes into the tweak. After a failure the pair is left empty instead
// of untweaked, so nothing can be signed for the wrong output key.
SchnorrKeyPair::SchnorrKeyPair(const CKey& key, const uint256* merkle_root)
{
    if (!key.IsValid()) return;
    m_keypair = MakeSecureUnique<secp256k1_keypair>();
    if (!secp256k1_keypair_create(secp256k1_context_sign, m_keypair.get(), key.data())) {
        m_keypair.reset();
        return;
    }
    if (!merkle_root) return;
    secp256k1_xonly_pubkey point;
    std::array<unsigned char, 32> x;
    bool success = secp256k1_keypair_xonly_pub(secp256k1_context_static, &point, nullptr, m_keypair.get()) &&
                   secp256k1_xonly_pubkey_serialize(secp256k1_context_static, x.data(), &point);
    if (success) {
        const uint256 tweak = XOnlyKey{x}.ComputeTapTweakHash(merkle_root->IsNull() ? nullptr : merkle_root);
        // Taproot tweaks the point with even y, so libsecp256k1 negates the secret first where y
        // is odd.
        success = secp256k1_keypair_xonly_tweak_add(secp256k1_context_static, m_keypair.get(), tweak.data());
    }
    if (!success) m_keypair.reset();
}

bool SchnorrKeyPair::Sign(const uint256& hash, std::span<unsigned char> sig, const uint256& auxiliary) const
{
    FATAL_CHECK(sig.size() == 64);
    if (!IsValid()) return false;
    secp256k1_xonly_pubkey point;
    const bool success =
        secp256k1_schnorrsig_sign32(secp256k1_context_sign, sig.data(), hash.data(), m_keypair.get(),
                                    auxiliary.data()) &&
        secp256k1_keypair_xonly_pub(secp256k1_context_static, &point, nullptr, m_keypair.get()) &&
        secp256k1_schnorrsig_verify(secp256k1_context_static, sig.data(), hash.data(), hash.size(), &point);
    // A faulty signature could betray the secret, so it must not stay in the caller's buffer.
    if (!success) CleanseMemory(sig.data(), sig.size());
    return success;
}

SecureBytes CKey::ExportDer() const
{
    FATAL_CHECK(IsValid());
    const CPubKey pubkey = ComputePubKey();
    SecureBytes der;
    der.reserve(SIZE);
    const auto append = [&der](std::span<const unsigned char> bytes) {
        der.insert(der.end(), bytes.begin(), bytes.end());
    };
    const unsigned char generator_header = m_compressed ? 0x02 : 0x04;
    // The pieces add up to 214 bytes for a compressed key and 279 for an uncompressed one. The
    // lengths written inside the constants fit these pieces only, so none can change its size
    // alone.
    if (m_compressed) {
        append(COMPRESSED_START);
        append(m_secret);
        append(COMPRESSED_PARAMETERS);
    } else {
        append(UNCOMPRESSED_START);
        append(m_secret);
        append(UNCOMPRESSED_PARAMETERS);
    }
    append(FIELD_AND_CURVE);
    // This is the length of the generator point, not of the key. Both have the same form, so the
    // sizes agree: 33 bytes with X alone, 65 with Y.
    der.push_back(static_cast<unsigned char>(pubkey.size()));
    der.push_back(generator_header);
    append(GENERATOR_X);
    if (!m_compressed) append(GENERATOR_Y);
    append(ORDER_AND_COFACTOR);
    if (m_compressed)
        append(COMPRESSED_KEY_START);
    else
        append(UNCOMPRESSED_KEY_START);
    append(std::span{pubkey.data(), pubkey.size()});
    return der;
}

bool CKey::LoadDer(std::span<const unsigned char> der, const CPubKey& pubkey, bool skip_check)
{
    const std::span found = FindDerSecret(der);
    SecureBytes secret(SECRET_SIZE);
    // Aligned to the right, as leading zero bytes may be missing: 31 bytes found go to positions 1
    // to 31. When nothing was found the secret stays zero, which Set refuses.
    std::copy(found.begin(), found.end(), secret.end() - found.size());
    Set(secret, pubkey.IsCompressed());
    return IsValid() && (skip_check || CheckPubKeyMatch(pubkey));
}

bool CKey::DeriveChildKey(CKey& child, uint256& child_chain_code, uint32_t child_number,
                          const uint256& chain_code) const
{
    FATAL_CHECK(IsValid());
    FATAL_CHECK(IsCompressed());
    SecureBytes hash(64);
    const std::span hash_bytes = std::span{hash}.first<64>();
    // Plain steps hash the public key, so child public keys can be derived without the secret.
    // Hardened steps, from 0x80000000 on, hash a zero byte and the secret instead, which rules
    // that out.
    if (child_number >> 31 == 0) {
        const CPubKey pubkey = ComputePubKey();
        ComputeBIP32ChildHash(chain_code, child_number, pubkey[0],
                              std::span{pubkey.data() + 1, 32}.first<32>(), hash_bytes);
    } else {
        ComputeBIP32ChildHash(chain_code, child_number, 0, std::span{m_secret}.first<32>(), hash_bytes);
    }
    child_chain_code = uint256{hash_bytes.last(32)};
    child = *this;
    // The first 32 bytes of the hash are added to the secret. This fails if they are not below the
    // curve's order or the sum is zero; the chain code is already written then.
    if (!secp256k1_ec_seckey_tweak_add(secp256k1_context_static, child.m_secret.data(), hash.data())) {
        child = CKey{};
        return false;
    }
    return true;
}

EllSwiftKey CKey::MakeEllSwiftKey(std::span<const unsigned char> ent32) const
{
    FATAL_CHECK(IsValid());
    FATAL_CHECK(ent32.size() == 32);
    // EncodeEllSwift takes the 33-byte form, so a copy of the key is switched to it; the point
    // stays the same.
    CKey compressed = *this;
    compressed.m_compressed = true;
    const CPubKey pubkey = compressed.ComputePubKey();
    return EllSwiftKey{
        EncodeEllSwift(std::span{pubkey.data(), pubkey.size()}.first<33>(), ent32.first<32>())};
}

SecureBytes CKey::ComputeEllSwiftSharedSecret(const EllSwiftKey& theirs, const EllSwiftKey& ours,
                                              bool initiating) const
{
    FATAL_CHECK(IsValid());
    SecureBytes secret(32);
    const bool success = MultiplyEllSwift(secp256k1_context_sign, std::span{secret}.first<32>(),
                                          std::span{theirs.data(), theirs.size()}.first<64>(),
                                          std::span{m_secret}.first<32>());
    // Any 64 bytes from the other side stand for a point on the curve, so with a valid secret the
    // multiplication cannot fail.
    FATAL_CHECK(success);

    HashingWriter writer = MakeTaggedHasher("bip324_ellswift_xonly_ecdh");
    // Both sides must hash the encodings in the same order, so the initiator's comes first on
    // either end. The caller has to pass as ours the encoding that was sent for this key: another
    // one raises no error here but gives a different secret than the other side gets.
    const EllSwiftKey& initiator = initiating ? ours : theirs;
    const EllSwiftKey& responder = initiating ? theirs : ours;
    writer.write(std::span{initiator.data(), initiator.size()});
    writer.write(std::span{responder.data(), responder.size()});
    writer.write(secret);
    uint256 hash = writer.Sha256();
    std::copy(hash.begin(), hash.end(), secret.begin());
    CleanseMemory(hash.data(), hash.size());
    return secret;
}

bool operator==(const CKey& left, const CKey& right)
{
    return left.m_compressed == right.m_compressed && left.m_secret == right.m_secret;
}

void ExtKey::InitFromSeed(std::span<const unsigned char> seed)
{
    // BIP32 fixes this key for every master key.
    constexpr unsigned char MASTER_KEY_CONSTANT[]{0x42, 0x69, 0x74, 0x63, 0x6f, 0x69,
                                                  0x6e, 0x20, 0x73, 0x65, 0x65, 0x64};
    SecureBytes hash(64);
    HmacSha512{MASTER_KEY_CONSTANT, sizeof(MASTER_KEY_CONSTANT)}
        .Write(seed.data(), seed.size())
        .Finalize(hash.data());
    // The left half becomes the secret, the right half the chain code. If the left half is out of
    // range the key ends up empty, so callers have to check it.
    key.Set(std::span{hash}.first(32), true);
    chain_code = uint256{std::span{hash}.last(32)};
    depth = 0;
    child_number = 0;
    fingerprint = {};
}

bool ExtKey::DeriveChild(ExtKey& child, uint32_t number) const
{
    // The depth has one byte in the encoded form, so a key at depth 255 can have no children.
    if (depth == 255) return false;
    const CKeyID parent_id = key.ComputePubKey().ComputeKeyId();
    child.depth = depth + 1;
    std::copy_n(parent_id.begin(), child.fingerprint.size(), child.fingerprint.begin());
    child.child_number = number;
    // The other fields of the child are already written when this fails, and its key is then
    // empty.
    return key.DeriveChildKey(child.key, child.chain_code, number, chain_code);
}

ExtPubKey ExtKey::ToExtPubKey() const
{
    ExtPubKey result;
    result.depth = depth;
    result.fingerprint = fingerprint;
    result.child_number = child_number;
    result.chain_code = chain_code;
    result.pubkey = key.ComputePubKey();
    return result;
}

void ExtKey::Encode(std::span<unsigned char, ENCODED_SIZE> output) const
{
    FATAL_CHECK(key.size() == 32);
    // Depth is at 0, the fingerprint at 1, the child number at 5, the chain code at 9 and the
    // secret at 42. The zero at 41 fills the secret up to 33 bytes, the size of a compressed
    // public key.
    output[0] = depth;
    std::copy(fingerprint.begin(), fingerprint.end(), output.begin() + 1);
    WriteBigEndian32(&output[5], child_number);
    std::copy(chain_code.begin(), chain_code.end(), output.begin() + 9);
    output[41] = 0;
    std::copy(key.begin(), key.end(), output.begin() + 42);
}

void ExtKey::Decode(std::span<const unsigned char, ENCODED_SIZE> input)
{
    depth = input[0];
    std::copy_n(input.begin() + 1, fingerprint.size(), fingerprint.begin());
    child_number = ReadBigEndian32(&input[5]);
    chain_code = uint256{input.subspan(9, 32)};
    key.Set(input.last(32), true);
    // A master key has neither a parent nor a child number. Input that says otherwise, or lacks
    // the zero at 41, loses its key while the other fields stay filled, so a failure shows in the
    // key alone.
    const bool claims_parent = child_number != 0 || fingerprint != decltype(fingerprint){};
    if ((depth == 0 && claims_parent) || input[41] != 0) key = CKey{};
}
