// Private keys: their making, signatures, BIP32 derivation and the key exchange of encrypted transports.
//
// Key bytes live in locked memory and are wiped when released.
#pragma once

#include "keys/public_key.h"
#include "util/secret_allocators.h"
#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include <secp256k1_extrakeys.h>

class SchnorrKeyPair;

// Private-key operations need the signing context. It is started before the first of them and stopped
// after the last; starting it twice is an internal error.
void StartSigningContext();
void StopSigningContext();

// Keeps the signing context for as long as it lives.
class SigningContext
{
public:
    SigningContext() { StartSigningContext(); }
    ~SigningContext() { StopSigningContext(); }
    SigningContext(const SigningContext&) = delete;
    SigningContext& operator=(const SigningContext&) = delete;
};

// Whether a fresh key signs what its public key verifies.
bool KeySanityCheck();

class CKey
{
public:
    static constexpr size_t SECRET_SIZE = 32;
    // Sizes of the DER form.
    static constexpr size_t SIZE = 279;
    static constexpr size_t COMPRESSED_SIZE = 214;

    static bool IsValidSecret(std::span<const unsigned char, SECRET_SIZE> secret);
    static CKey GenerateRandom(bool compressed = true);

    CKey() = default;

    // Takes the secret; bytes that are no valid secret leave the key invalid.
    void Set(std::span<const unsigned char> secret, bool compressed);
    void FillRandom(bool compressed);

    bool IsValid() const { return !m_secret.empty(); }
    bool IsCompressed() const { return m_compressed; }
    // The secret: 32 bytes, or none when the key is invalid.
    size_t size() const { return m_secret.size(); }
    const unsigned char* data() const { return m_secret.data(); }
    const unsigned char* begin() const { return data(); }
    const unsigned char* end() const { return data() + size(); }

    CPubKey ComputePubKey() const;
    bool CheckPubKeyMatch(const CPubKey& pubkey) const;

    // Signs deterministically. Grinding makes R low, and the signature at most 70 bytes long; without it a
    // test case other than 0 gives another valid signature.
    bool SignEcdsa(const uint256& hash, std::vector<unsigned char>& signature, bool grind = true,
                   uint32_t test_case = 0) const;
    // 65 bytes from which the public key can be recovered.
    bool SignCompactRecoverable(const uint256& hash, std::vector<unsigned char>& signature) const;
    // Signs for the key untweaked when there is no merkle root, else for the taproot output key; an all-zero
    // root stands for an output without scripts.
    bool SignSchnorrTaproot(const uint256& hash, std::span<unsigned char> signature,
                            const uint256* merkle_root, const uint256& auxiliary) const;
    SchnorrKeyPair MakeTweakedKeyPair(const uint256* merkle_root) const;

    // The DER form in which older wallets keep keys.
    SecureBytes ExportDer() const;
    // Whether the key is compressed is the public key's word, not the DER's.
    bool LoadDer(std::span<const unsigned char> der, const CPubKey& pubkey, bool skip_check = false);

    bool DeriveChildKey(CKey& child, uint256& child_chain_code, uint32_t child_number,
                        const uint256& chain_code) const;

    // The entropy must be 32 random bytes.
    EllSwiftKey MakeEllSwiftKey(std::span<const unsigned char> entropy) const;
    SecureBytes ComputeEllSwiftSharedSecret(const EllSwiftKey& theirs, const EllSwiftKey& ours,
                                            bool initiating) const;

    friend bool operator==(const CKey& left, const CKey& right);

private:
    SecureBytes m_secret;
    bool m_compressed{false};
};

// A key pair ready for Schnorr signing.
class SchnorrKeyPair
{
public:
    bool IsValid() const { return m_keypair != nullptr; }
    // The signature must have room for exactly 64 bytes; they are wiped when signing fails.
    bool Sign(const uint256& hash, std::span<unsigned char> signature, const uint256& auxiliary) const;

private:
    friend class CKey;
    SchnorrKeyPair(const CKey& key, const uint256* merkle_root);

    SecureUniquePtr<secp256k1_keypair> m_keypair;
};

// A BIP32 extended private key.
struct ExtKey {
    static constexpr size_t ENCODED_SIZE = 74;

    unsigned char depth{0};
    std::array<unsigned char, 4> fingerprint{};
    uint32_t child_number{0};
    uint256 chain_code;
    CKey key;

    void InitFromSeed(std::span<const unsigned char> seed);
    bool DeriveChild(ExtKey& child, uint32_t number) const;
    ExtPubKey ToExtPubKey() const;

    void Encode(std::span<unsigned char, ENCODED_SIZE> output) const;
    // Bytes that make no sense leave an invalid key.
    void Decode(std::span<const unsigned char, ENCODED_SIZE> input);

    friend bool operator==(const ExtKey&, const ExtKey&) = default;
};
