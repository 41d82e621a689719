// The public side of secp256k1 keys: key bytes and their ids, verification, public BIP32 derivation.
#pragma once

#include "serialize/serialize.h"
#include "util/uint256.h"

#include <algorithm>
#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include <secp256k1.h>

// HASH160 of a serialized public key.
class CKeyID : public Blob160
{
public:
    CKeyID() = default;
    explicit CKeyID(const Blob160& hash) : Blob160{hash} {}
};

// The length that a key's first byte announces: 33, 65, or 0 for no key at all.
constexpr size_t PubKeyLengthForHeader(unsigned char header)
{
    switch (header) {
    case 0x02:
    case 0x03: return 33;
    case 0x04:
    case 0x06:
    case 0x07: return 65;
    default: return 0;
    }
}

// A serialized public key, or the invalid key. A valid key has the right length for its first byte;
// whether it is a point of the curve, only ParsesOnCurve tells.
class CPubKey
{
public:
    static constexpr size_t SIZE = 65;
    static constexpr size_t COMPRESSED_SIZE = 33;
    static constexpr size_t MAX_SIGNATURE_SIZE = 72;
    static constexpr size_t COMPACT_SIGNATURE_SIZE = 65;

    CPubKey() { Invalidate(); }
    explicit CPubKey(std::span<const unsigned char> bytes) { Assign(bytes); }

    // Takes the bytes as the key; bytes whose length does not fit their first byte make the key invalid.
    void Assign(std::span<const unsigned char> bytes);

    size_t size() const { return PubKeyLengthForHeader(m_bytes[0]); }
    const unsigned char* data() const { return m_bytes.data(); }
    const unsigned char* begin() const { return data(); }
    const unsigned char* end() const { return data() + size(); }
    unsigned char operator[](size_t position) const { return m_bytes[position]; }

    bool IsValid() const { return size() > 0; }
    bool IsCompressed() const { return size() == COMPRESSED_SIZE; }
    bool ParsesOnCurve() const;
    CKeyID ComputeKeyId() const;

    // Accepts high S values and every DER form that ParseDerSignatureLax reads.
    bool VerifyEcdsa(const uint256& hash, std::span<const unsigned char> signature) const;
    static bool HasLowS(std::span<const unsigned char> signature);

    // Becomes the key that made the 65-byte signature.
    bool RecoverFromCompactSignature(const uint256& hash, std::span<const unsigned char> signature);
    bool ToUncompressed();

    // BIP32 derivation of a child that is not hardened, from a compressed key.
    bool DeriveChildKey(CPubKey& child, uint256& child_chain_code, uint32_t child_number,
                        const uint256& chain_code) const;

    // A length and the key's bytes. Reading takes bytes that are no key as the invalid key.
    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        WriteCompactSize(sink, size());
        sink.write(std::span{data(), size()});
    }
    template <typename Source>
    void Unserialize(Source& source)
    {
        Invalidate();
        const uint64_t length = ReadCompactSize(source);
        if (length > SIZE) {
            source.ignore(length);
            return;
        }
        std::array<unsigned char, SIZE> bytes;
        source.read(std::span{bytes}.first(length));
        Assign(std::span{bytes}.first(length));
    }

    friend bool operator==(const CPubKey& left, const CPubKey& right)
    {
        return left.m_bytes[0] == right.m_bytes[0] && std::equal(left.begin(), left.end(), right.begin());
    }
    friend std::strong_ordering operator<=>(const CPubKey& left, const CPubKey& right)
    {
        if (const auto header = left.m_bytes[0] <=> right.m_bytes[0]; header != 0) return header;
        return std::lexicographical_compare_three_way(left.begin(), left.end(), right.begin(), right.end());
    }

private:
    void Invalidate() { m_bytes[0] = 0xff; }

    std::array<unsigned char, SIZE> m_bytes;
};

std::vector<unsigned char> PubKeyBytes(const CPubKey& key);

// Reads a signature as the network always has: padding, long lengths and trailing bytes are ignored, and
// numbers out of range become a signature that never verifies. False only for a broken structure.
bool ParseDerSignatureLax(secp256k1_ecdsa_signature& signature, std::span<const unsigned char> input);

// HMAC-SHA-512 under the chain code: the tweak in the first 32 bytes, the child's chain code in the rest.
void ComputeBIP32ChildHash(const uint256& chain_code, uint32_t child_number, unsigned char header,
                           std::span<const unsigned char, 32> data, std::span<unsigned char, 64> output);

// The x coordinate of a point whose y is even (BIP340).
class XOnlyKey
{
public:
    XOnlyKey() = default;
    explicit XOnlyKey(std::span<const unsigned char> bytes) : m_x{bytes} {}
    explicit XOnlyKey(const CPubKey& key) : m_x{std::span{key.data() + 1, uint256::size()}} {}

    static constexpr size_t size() { return uint256::size(); }
    const unsigned char* data() const { return m_x.data(); }
    const unsigned char* begin() const { return data(); }
    const unsigned char* end() const { return data() + size(); }
    unsigned char operator[](size_t position) const { return data()[position]; }

    bool IsNull() const { return m_x.IsNull(); }
    bool IsFullyValid() const;

    // The ids of the two compressed keys with this x, the even one first.
    std::vector<CKeyID> GetKeyIDs() const;
    CPubKey GetEvenCorrespondingCPubKey() const;

    bool VerifySchnorr(const uint256& message, std::span<const unsigned char> signature) const;

    // "No merkle root" and "a merkle root of zeros" are different things.
    uint256 ComputeTapTweakHash(const uint256* merkle_root) const;
    bool VerifyTaprootTweak(const XOnlyKey& internal_key, const uint256& merkle_root, bool parity) const;
    // The output key of this internal key, with the parity of its y.
    std::optional<std::pair<XOnlyKey, bool>> TaprootTweak(const uint256* merkle_root) const;

    static void VisitFields(auto& self, auto& fields) { fields(self.m_x); }

    friend bool operator==(const XOnlyKey&, const XOnlyKey&) = default;
    friend auto operator<=>(const XOnlyKey&, const XOnlyKey&) = default;

private:
    uint256 m_x;
};

// A public key as 64 bytes that look random (BIP324). Every 64 bytes stand for some key.
class EllSwiftKey
{
public:
    static constexpr size_t SIZE = 64;

    EllSwiftKey() = default;
    explicit EllSwiftKey(std::span<const unsigned char> ellswift);

    static constexpr size_t size() { return SIZE; }
    const unsigned char* data() const { return m_bytes.data(); }
    const unsigned char* begin() const { return data(); }
    const unsigned char* end() const { return data() + SIZE; }

    CPubKey ToPubKey() const;

    friend bool operator==(const EllSwiftKey&, const EllSwiftKey&) = default;

private:
    std::array<unsigned char, SIZE> m_bytes{};
};

// A BIP32 extended public key.
struct ExtPubKey {
    static constexpr size_t ENCODED_SIZE = 74;
    static constexpr size_t VERSIONED_SIZE = 78;

    std::array<unsigned char, 4> version{};
    unsigned char depth{0};
    std::array<unsigned char, 4> fingerprint{};
    uint32_t child_number{0};
    uint256 chain_code;
    CPubKey pubkey;

    void Encode(std::span<unsigned char, ENCODED_SIZE> output) const;
    // Bytes that make no sense leave an invalid public key.
    void Decode(std::span<const unsigned char, ENCODED_SIZE> input);
    void EncodeWithVersion(std::span<unsigned char, VERSIONED_SIZE> output) const;
    void DecodeWithVersion(std::span<const unsigned char, VERSIONED_SIZE> input);

    bool DeriveChild(ExtPubKey& child, uint32_t number) const;

    friend bool operator==(const ExtPubKey&, const ExtPubKey&) = default;
    // Orders by public key and chain code alone.
    friend bool operator<(const ExtPubKey& left, const ExtPubKey& right)
    {
        if (left.pubkey != right.pubkey) return left.pubkey < right.pubkey;
        return left.chain_code < right.chain_code;
    }
};
