/*
 * Encrypts with ChaCha20 and authenticates with Poly1305, both driven by one shared stream. Block
 * 0 of a nonce's keystream supplies the one-time MAC key and the text uses block 1 onwards, so the
 * stream must be positioned before use. The tag covers the ciphertext, which is why encryption
 * computes it last and decryption first. The rekeying class makes its nonces from two counters,
 * which sender and receiver must advance in step, packet by packet.
 */
#include "crypto/chacha20poly1305.h"

#include "crypto/poly1305.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

namespace {

constexpr size_t TAGLEN = Poly1305Mac::TAGLEN;

// Zeros fill the last 16-byte block: 13 bytes get (16 - 13) % 16 = 3 of them. The outer remainder
// turns 16 into 0, so whole blocks and empty data get none.
void UpdatePadded(Poly1305Mac& mac, std::span<const unsigned char> data)
{
    static constexpr unsigned char ZEROS[16] = {};
    mac.Update(data).Update(std::span{ZEROS}.first((16 - data.size() % 16) % 16));
}

// The stream must stand at block 0 of the nonce; it then stands at block 1.
void ComputeTag(ChaCha20Stream& stream, std::span<const unsigned char> aad,
                std::span<const unsigned char> cipher, std::span<unsigned char> tag)
{
    unsigned char first_block[ChaCha20Stream::BLOCKLEN];
    stream.Keystream(first_block);
    Poly1305Mac mac{std::span{first_block}.first<Poly1305Mac::KEYLEN>()};
    UpdatePadded(mac, aad);
    UpdatePadded(mac, cipher);
    // Padding alone would hide where the data ends: one byte, and the same byte followed by a
    // zero, pad to the same block. The two lengths tell them apart.
    unsigned char lengths[16];
    WriteLittleEndian64(lengths, aad.size());
    WriteLittleEndian64(lengths + 8, cipher.size());
    mac.Update(lengths).Finalize(tag);
}

// Takes the same time wherever the tags differ.
bool EqualTags(std::span<const unsigned char> a, std::span<const unsigned char> b)
{
    // Collects every differing bit instead of returning at the first one, which would reveal how
    // many leading bytes match.
    unsigned char difference = 0;
    for (size_t i = 0; i < TAGLEN; ++i) difference |= a[i] ^ b[i];
    return difference == 0;
}

} // namespace

AeadChaCha20Poly1305::AeadChaCha20Poly1305(std::span<const unsigned char> key) : m_stream(key) {}

void AeadChaCha20Poly1305::SetKey(std::span<const unsigned char> key)
{
    FATAL_CHECK(key.size() == KEYLEN);
    m_stream.SetKey(key);
}

void AeadChaCha20Poly1305::Encrypt(std::span<const unsigned char> plain1,
                                   std::span<const unsigned char> plain2, std::span<const unsigned char> aad,
                                   ChaCha20Nonce nonce, std::span<unsigned char> cipher)
{
    FATAL_CHECK(cipher.size() == plain1.size() + plain2.size() + EXPANSION);
    const std::span<unsigned char> encrypted = cipher.first(cipher.size() - EXPANSION);
    m_stream.Seek(nonce, 1);
    m_stream.Crypt(plain1, encrypted.first(plain1.size()));
    // Carries on in the keystream where the first piece stopped, so no Seek() may come between the
    // two.
    m_stream.Crypt(plain2, encrypted.subspan(plain1.size()));
    // The ciphertext is complete now, and ComputeTag() needs the stream back at block 0 for the
    // MAC key.
    m_stream.Seek(nonce, 0);
    ComputeTag(m_stream, aad, encrypted, cipher.last(EXPANSION));
}

bool AeadChaCha20Poly1305::Decrypt(std::span<const unsigned char> cipher, std::span<const unsigned char> aad,
                                   ChaCha20Nonce nonce, std::span<unsigned char> plain1,
                                   std::span<unsigned char> plain2)
{
    FATAL_CHECK(cipher.size() == plain1.size() + plain2.size() + EXPANSION);
    const std::span<const unsigned char> encrypted = cipher.first(cipher.size() - EXPANSION);
    unsigned char expected_tag[TAGLEN];
    m_stream.Seek(nonce, 0);
    ComputeTag(m_stream, aad, encrypted, expected_tag);
    // Must come before any decryption, so that the caller's buffers never receive unauthenticated
    // text.
    if (!EqualTags(expected_tag, cipher.last(EXPANSION))) return false;
    // No Seek() is needed: ComputeTag() consumed exactly one block, which leaves the stream at
    // block 1, where Encrypt() began.
    m_stream.Crypt(encrypted.first(plain1.size()), plain1);
    m_stream.Crypt(encrypted.subspan(plain1.size()), plain2);
    return true;
}

void AeadChaCha20Poly1305::Keystream(ChaCha20Nonce nonce, std::span<unsigned char> keystream)
{
    m_stream.Seek(nonce, 1);
    m_stream.Keystream(keystream);
}

void RekeyingChaCha20Poly1305::Encrypt(std::span<const unsigned char> plain1,
                                       std::span<const unsigned char> plain2,
                                       std::span<const unsigned char> aad, std::span<unsigned char> cipher)
{
    m_aead.Encrypt(plain1, plain2, aad, {m_packet_counter, m_rekey_counter}, cipher);
    NextPacket();
}

bool RekeyingChaCha20Poly1305::Decrypt(std::span<const unsigned char> cipher,
                                       std::span<const unsigned char> aad, std::span<unsigned char> plain1,
                                       std::span<unsigned char> plain2)
{
    const bool authentic = m_aead.Decrypt(cipher, aad, {m_packet_counter, m_rekey_counter}, plain1, plain2);
    // Runs on failure too; otherwise this side's nonces would fall behind the sender's.
    NextPacket();
    return authentic;
}

void RekeyingChaCha20Poly1305::NextPacket()
{
    // With an interval of 3, packets 0, 1 and 2 share a key; the third increment reaches 3 and the
    // next packet is number 0 under a new key.
    if (++m_packet_counter == m_rekey_interval) Rekey();
}

void RekeyingChaCha20Poly1305::Rekey()
{
    unsigned char block[ChaCha20Stream::BLOCKLEN];
    // Packet numbers stay below the interval, so 0xffffffff never collides with a packet's nonce.
    // The counter must still hold its old value here, since both sides derive the new key from it.
    m_aead.Keystream({0xffffffff, m_rekey_counter}, block);
    m_aead.SetKey(std::span{block}.first<KEYLEN>());
    // The block still holds the new key.
    CleanseMemory(block, sizeof(block));
    ++m_rekey_counter;
    m_packet_counter = 0;
}
