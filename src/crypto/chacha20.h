#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

// The 96-bit nonce: its first 4 and its last 8 bytes, both little-endian.
struct ChaCha20Nonce {
    uint32_t first;
    uint64_t second;
};

// ChaCha20 in whole blocks of 64 bytes. Counter and first nonce word count on together as one 64-bit counter.
class ChaCha20Block
{
public:
    static constexpr size_t KEYLEN = 32;
    static constexpr size_t BLOCKLEN = 64;

    explicit ChaCha20Block(std::span<const unsigned char> key);
    ChaCha20Block(const ChaCha20Block&) = default;
    ChaCha20Block& operator=(const ChaCha20Block&) = default;
    ~ChaCha20Block();

    // Sets counter and nonce to zero as well.
    void SetKey(std::span<const unsigned char> key);
    void Seek(ChaCha20Nonce nonce, uint32_t block_counter);
    void Keystream(std::span<unsigned char> output);
    // Both spans may be the same bytes.
    void Crypt(std::span<const unsigned char> in_bytes, std::span<unsigned char> out_bytes);

private:
    // The key, the block counter and the three nonce words.
    std::array<uint32_t, 12> m_words;
};

// ChaCha20 for runs of any length: Keystream() and Crypt() share one position in one keystream.
class ChaCha20Stream
{
public:
    static constexpr size_t KEYLEN = ChaCha20Block::KEYLEN;
    static constexpr size_t BLOCKLEN = ChaCha20Block::BLOCKLEN;

    explicit ChaCha20Stream(std::span<const unsigned char> key) : m_block(key) {}
    ChaCha20Stream(const ChaCha20Stream&) = default;
    ChaCha20Stream& operator=(const ChaCha20Stream&) = default;
    ~ChaCha20Stream();

    void SetKey(std::span<const unsigned char> key);
    void Seek(ChaCha20Nonce nonce, uint32_t block_counter);
    void Keystream(std::span<unsigned char> output)
    {
        if (m_used < BLOCKLEN) {
            const size_t reused = std::min(BLOCKLEN - m_used, output.size());
            std::memcpy(output.data(), m_buffer.data() + m_used, reused);
            m_used += reused;
            output = output.subspan(reused);
        }
        if (!output.empty()) GenerateKeystream(output);
    }
    void Crypt(std::span<const unsigned char> input, std::span<unsigned char> output);

private:
    // Fills what is left when the buffer is used up.
    void GenerateKeystream(std::span<unsigned char> output);

    ChaCha20Block m_block;
    // The last block of keystream; its first m_used bytes are gone.
    std::array<unsigned char, BLOCKLEN> m_buffer;
    size_t m_used = BLOCKLEN;
};

// ChaCha20 that takes a new key from its own keystream after every `rekey_interval` messages.
class RekeyingChaCha20
{
public:
    static constexpr size_t KEYLEN = ChaCha20Block::KEYLEN;

    RekeyingChaCha20(std::span<const unsigned char> key, uint32_t rekey_interval)
        : m_stream(key), m_rekey_interval(rekey_interval)
    {
    }
    // Encrypts or decrypts one message.
    void Crypt(std::span<const unsigned char> input, std::span<unsigned char> output);

private:
    ChaCha20Stream m_stream;
    uint32_t m_rekey_interval;
    uint32_t m_chunk_counter = 0;
    uint64_t m_rekey_counter = 0;
};
