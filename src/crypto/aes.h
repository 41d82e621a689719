#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// One AES state, cut into slices: bit b of the byte in row r and column c is bit 4 * r + c of slice b.
struct AesState {
    std::array<uint16_t, 8> slice{};
};

// The round keys of one AES key, wiped when they go. Time never depends on key or data.
template <int KEY_WORDS>
class AesSchedule
{
public:
    static constexpr size_t KEYLEN = 4 * KEY_WORDS;
    static constexpr int ROUNDS = KEY_WORDS + 6;

    ~AesSchedule();
    void Setup(const unsigned char* key);
    // Each block of 16 bytes on its own, without chaining.
    void EncryptBlocks(size_t blocks, unsigned char* out, const unsigned char* in) const;
    void DecryptBlocks(size_t blocks, unsigned char* out, const unsigned char* in) const;

private:
    std::array<AesState, ROUNDS + 1> m_round_keys;
};

using Aes128Schedule = AesSchedule<4>;
using Aes192Schedule = AesSchedule<6>;
using Aes256Schedule = AesSchedule<8>;

constexpr size_t AES_BLOCKSIZE = 16;

class Aes256BlockEncryptor
{
public:
    explicit Aes256BlockEncryptor(const unsigned char* key) { m_schedule.Setup(key); }
    void Encrypt(unsigned char* out, const unsigned char* in) const { m_schedule.EncryptBlocks(1, out, in); }

private:
    Aes256Schedule m_schedule;
};

class Aes256BlockDecryptor
{
public:
    explicit Aes256BlockDecryptor(const unsigned char* key) { m_schedule.Setup(key); }
    void Decrypt(unsigned char* out, const unsigned char* in) const { m_schedule.DecryptBlocks(1, out, in); }

private:
    Aes256Schedule m_schedule;
};

// AES-256 in CBC mode; every call is a whole message that starts from `iv`. `out` must not overlap `data`.
class Aes256CbcEncryptor
{
public:
    // `key` has 32 bytes, `iv` 16.
    Aes256CbcEncryptor(const unsigned char* key, const unsigned char* iv, bool pad);
    // Returns the bytes written: at most size + 16 with padding, `size` without. 0 is a failure.
    int Encrypt(const unsigned char* data, int size, unsigned char* out) const;

private:
    Aes256BlockEncryptor m_encryptor;
    bool m_pad;
    std::array<unsigned char, AES_BLOCKSIZE> m_iv;
};

class Aes256CbcDecryptor
{
public:
    Aes256CbcDecryptor(const unsigned char* key, const unsigned char* iv, bool pad);
    // Writes `size` bytes and returns how many of them are plaintext. 0 is a failure.
    int Decrypt(const unsigned char* data, int size, unsigned char* out) const;

private:
    Aes256BlockDecryptor m_decryptor;
    bool m_pad;
    std::array<unsigned char, AES_BLOCKSIZE> m_iv;
};
