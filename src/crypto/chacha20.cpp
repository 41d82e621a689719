/*
 * Turns a key, a nonce and a block counter into ChaCha20 keystream and xors it with data, in three
 * layers. The block layer keeps twelve state words and hands whole blocks to the form that suits
 * their number and the processor, moving the counter on after each run. The stream layer serves
 * lengths that are not whole blocks by keeping the last, partly used one. The rekeying layer
 * replaces the key with keystream after a fixed number of messages. Since encryption is an xor,
 * the same calls decrypt if they start from the same position.
 */
#include "crypto/chacha20.h"

#include "crypto/chacha20_rounds.h"
#include "crypto/chacha20_routines.h"
#include "crypto/processor_features.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <algorithm>
#include <bit>

namespace {

// Indexes into the state words: 0 to 7 hold the key, 8 the counter, 9 to 11 the nonce.
constexpr size_t BLOCK_COUNTER = 8, NONCE_FIRST = 9;

struct SingleWord {
    template <int BITS>
    static uint32_t Rotate(uint32_t x)
    {
        return std::rotl(x, BITS);
    }
};

void ProcessBlock(const uint32_t* words, const unsigned char* in, unsigned char* out)
{
    uint32_t initial[16], x[16];
    std::copy_n(CHACHA20_CONSTANTS, 4, initial);
    std::copy_n(words, 12, initial + 4);
    std::copy_n(initial, 16, x);
    ChaCha20Rounds<SingleWord>(x);
    for (size_t i = 0; i < 16; ++i) {
        // Each input word is read before its output word is written, so both may be the same
        // buffer.
        const uint32_t input = in ? ReadLittleEndian32(in + 4 * i) : 0;
        WriteLittleEndian32(out + 4 * i, (x[i] + initial[i]) ^ input);
    }
}

void AdvanceCounter(std::array<uint32_t, 12>& words, size_t blocks)
{
    // The carry goes into the first nonce word: counter 0xffffffff plus 8 blocks leaves 7 and adds
    // 1 to that word, just as the vector lanes count within a run.
    const uint64_t counter = (uint64_t{words[NONCE_FIRST]} << 32 | words[BLOCK_COUNTER]) + blocks;
    words[BLOCK_COUNTER] = static_cast<uint32_t>(counter);
    words[NONCE_FIRST] = static_cast<uint32_t>(counter >> 32);
}

// A run is as many blocks as a routine encrypts at once.
struct RunForm {
    ChaCha20Routine* encrypt;
    size_t blocks;
};

constexpr size_t LONGEST_RUN = 32;

// Vectors pay long before a run is full: eight blocks side by side take the time of three one by one, and the
// newer form takes hardly longer for 32.
RunForm BestForm(size_t blocks)
{
    if (blocks > 8 && GetProcessorFeatures().avx512) return {ChaCha20ThirtyTwoWayAvx512, LONGEST_RUN};
    if (blocks > 3 && GetProcessorFeatures().avx2) return {ChaCha20EightWayAvx2, 8};
    return {ProcessBlock, 1};
}

// Takes the first blocks of a run. Without input, zeros give the keystream itself.
void ProcessPartOfRun(const RunForm& form, const uint32_t* words, const unsigned char* in, unsigned char* out,
                      size_t blocks)
{
    // A routine reads and writes a full run, so a shorter one goes through this buffer to stay
    // within the caller's memory.
    unsigned char run[64 * LONGEST_RUN] = {};
    if (in) std::copy_n(in, 64 * blocks, run);
    form.encrypt(words, run, run);
    std::copy_n(run, 64 * blocks, out);
    // Behind the requested blocks lies keystream that the next call will give out.
    CleanseMemory(run, 64 * form.blocks);
}

void ProcessBlocks(std::array<uint32_t, 12>& words, const unsigned char* in, unsigned char* out,
                   size_t blocks)
{
    while (blocks > 0) {
        // Chosen anew for what is left: with AVX-512 and AVX2, 37 blocks go as 32 and then 5 as
        // part of a run of eight, but 35 as 32 and three single ones.
        const RunForm form = BestForm(blocks);
        const size_t done = std::min(blocks, form.blocks);
        if (done == form.blocks) {
            form.encrypt(words.data(), in, out);
        } else {
            ProcessPartOfRun(form, words.data(), in, out, done);
        }
        AdvanceCounter(words, done);
        // A null input has to stay null, as it asks for bare keystream.
        if (in) in += 64 * done;
        out += 64 * done;
        blocks -= done;
    }
}

} // namespace

ChaCha20Block::ChaCha20Block(std::span<const unsigned char> key) { SetKey(key); }

ChaCha20Block::~ChaCha20Block() { CleanseMemory(m_words.data(), sizeof(m_words)); }

void ChaCha20Block::SetKey(std::span<const unsigned char> key)
{
    FATAL_CHECK(key.size() == KEYLEN);
    for (size_t i = 0; i < 8; ++i) m_words[i] = ReadLittleEndian32(key.data() + 4 * i);
    std::fill(m_words.begin() + BLOCK_COUNTER, m_words.end(), 0);
}

void ChaCha20Block::Seek(ChaCha20Nonce nonce, uint32_t block_counter)
{
    m_words[BLOCK_COUNTER] = block_counter;
    m_words[NONCE_FIRST] = nonce.first;
    m_words[10] = static_cast<uint32_t>(nonce.second);
    m_words[11] = static_cast<uint32_t>(nonce.second >> 32);
}

void ChaCha20Block::Keystream(std::span<unsigned char> output)
{
    // The state has no place for a position inside a block, so only whole blocks are accepted.
    const size_t blocks = output.size() / BLOCKLEN;
    FATAL_CHECK(blocks * BLOCKLEN == output.size());
    ProcessBlocks(m_words, nullptr, output.data(), blocks);
}

void ChaCha20Block::Crypt(std::span<const unsigned char> in_bytes, std::span<unsigned char> out_bytes)
{
    const size_t blocks = out_bytes.size() / BLOCKLEN;
    FATAL_CHECK(in_bytes.size() == out_bytes.size());
    FATAL_CHECK(blocks * BLOCKLEN == out_bytes.size());
    ProcessBlocks(m_words, in_bytes.data(), out_bytes.data(), blocks);
}

ChaCha20Stream::~ChaCha20Stream() { CleanseMemory(m_buffer.data(), m_buffer.size()); }

void ChaCha20Stream::SetKey(std::span<const unsigned char> key)
{
    m_block.SetKey(key);
    // Marks the buffer as used up, so that no keystream of the old key is given out.
    m_used = BLOCKLEN;
    CleanseMemory(m_buffer.data(), m_buffer.size());
}

void ChaCha20Stream::Seek(ChaCha20Nonce nonce, uint32_t block_counter)
{
    m_block.Seek(nonce, block_counter);
    m_used = BLOCKLEN;
}

void ChaCha20Stream::GenerateKeystream(std::span<unsigned char> output)
{
    // Whole blocks go straight to the output and only the rest takes a buffered one: 150 bytes are
    // 128 written directly and 22 copied, which leaves m_used at 22.
    const size_t whole = output.size() / BLOCKLEN * BLOCKLEN;
    m_block.Keystream(output.first(whole));
    output = output.subspan(whole);
    if (output.empty()) return;
    m_block.Keystream(m_buffer);
    std::copy_n(m_buffer.begin(), output.size(), output.begin());
    m_used = output.size();
}

void ChaCha20Stream::Crypt(std::span<const unsigned char> input, std::span<unsigned char> output)
{
    FATAL_CHECK(input.size() == output.size());
    const auto combine = [&](const unsigned char* keystream, size_t length) {
        for (size_t i = 0; i < length; ++i) output[i] = input[i] ^ keystream[i];
        input = input.subspan(length);
        output = output.subspan(length);
    };
    // Leftover keystream comes first to keep the position unbroken. With m_used at 60, 100 bytes
    // take 4 from the buffer, 64 directly and 32 from a new block.
    if (const size_t reused = std::min(BLOCKLEN - m_used, input.size())) {
        const unsigned char* const keystream = m_buffer.data() + m_used;
        m_used += reused;
        combine(keystream, reused);
    }
    const size_t whole = input.size() / BLOCKLEN * BLOCKLEN;
    m_block.Crypt(input.first(whole), output.first(whole));
    input = input.subspan(whole);
    output = output.subspan(whole);
    if (input.empty()) return;
    m_block.Keystream(m_buffer);
    m_used = input.size();
    combine(m_buffer.data(), input.size());
}

void RekeyingChaCha20::Crypt(std::span<const unsigned char> input, std::span<unsigned char> output)
{
    FATAL_CHECK(input.size() == output.size());
    m_stream.Crypt(input, output);
    if (++m_chunk_counter != m_rekey_interval) return;

    unsigned char new_key[KEYLEN];
    // Has to come before SetKey, which resets the position: the new key is the 32 bytes of old
    // keystream right behind the last message.
    m_stream.Keystream(new_key);
    m_stream.SetKey(new_key);
    CleanseMemory(new_key, sizeof(new_key));
    // SetKey has zeroed the nonce, so this must follow it. The nonce is the number of the
    // rekeying, 1 for the first.
    m_stream.Seek({0, ++m_rekey_counter}, 0);
    m_chunk_counter = 0;
}
