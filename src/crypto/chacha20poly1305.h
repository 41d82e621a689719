#pragma once

#include "crypto/chacha20.h"

#include <cstddef>
#include <cstdint>
#include <span>

// The authenticated cipher ChaCha20-Poly1305. The plaintext comes in two pieces that form one ciphertext,
// which is EXPANSION bytes longer than both.
class AeadChaCha20Poly1305
{
public:
    static constexpr size_t KEYLEN = 32;
    static constexpr size_t EXPANSION = 16;

    explicit AeadChaCha20Poly1305(std::span<const unsigned char> key);
    void SetKey(std::span<const unsigned char> key);

    void Encrypt(std::span<const unsigned char> plain1, std::span<const unsigned char> plain2,
                 std::span<const unsigned char> aad, ChaCha20Nonce nonce, std::span<unsigned char> cipher);
    // False, with nothing written, when the tag is wrong.
    bool Decrypt(std::span<const unsigned char> cipher, std::span<const unsigned char> aad,
                 ChaCha20Nonce nonce, std::span<unsigned char> plain1, std::span<unsigned char> plain2);
    // The keystream with which Encrypt() would encrypt under this nonce.
    void Keystream(ChaCha20Nonce nonce, std::span<unsigned char> keystream);

private:
    ChaCha20Stream m_stream;
};

// The cipher with its own packet numbers as nonces and a new key after every `rekey_interval` packets.
class RekeyingChaCha20Poly1305
{
public:
    static constexpr size_t KEYLEN = AeadChaCha20Poly1305::KEYLEN;
    static constexpr size_t EXPANSION = AeadChaCha20Poly1305::EXPANSION;

    RekeyingChaCha20Poly1305(std::span<const unsigned char> key, uint32_t rekey_interval)
        : m_aead(key), m_rekey_interval(rekey_interval)
    {
    }
    void Encrypt(std::span<const unsigned char> plain1, std::span<const unsigned char> plain2,
                 std::span<const unsigned char> aad, std::span<unsigned char> cipher);
    // A packet that fails uses up its number all the same.
    bool Decrypt(std::span<const unsigned char> cipher, std::span<const unsigned char> aad,
                 std::span<unsigned char> plain1, std::span<unsigned char> plain2);

private:
    void NextPacket();
    void Rekey();

    AeadChaCha20Poly1305 m_aead;
    uint32_t m_rekey_interval;
    uint32_t m_packet_counter = 0;
    uint64_t m_rekey_counter = 0;
};
