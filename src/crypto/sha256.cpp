/*
 * Hashes with SHA-256 through a set of routine pointers that can be switched to faster code for
 * the processor at hand. Sha256Hasher goes through the single-stream pointer, while
 * DoubleSha256Blocks64() spreads many 64-byte inputs over the widest routines installed.
 * SelectSha256Implementation() refills the pointers and then tests what it installed against known
 * values. The pointers are shared by the whole process and carry no lock, so the selection belongs
 * before other threads start hashing.
 */
#include "crypto/sha256.h"

#include "crypto/message_blocks.h"
#include "crypto/processor_features.h"
#include "crypto/sha256_lanes.h"
#include "crypto/sha256_routines.h"
#include "crypto/sha256_self_test.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <array>
#include <cstring>

// Set at compile time, so hashing already works in the constructors of static objects, before any
// selection has run.
constinit Sha256TransformRoutine* Sha256BlockTransform = GenericSha256BlockTransform;
constinit DoubleSha256Routine* Sha256Double64 = GenericSha256Double64;
// Null means that no routine of this width is installed; HashGroups() then passes on to the next
// narrower one.
constinit DoubleSha256Routine* Sha256Double64x2 = nullptr;
constinit DoubleSha256Routine* Sha256Double64x4 = nullptr;
constinit DoubleSha256Routine* Sha256Double64x8 = nullptr;

namespace {

void LoadMessage(uint32_t (&message)[16], const unsigned char* data)
{
    for (size_t i = 0; i < 16; ++i) message[i] = ReadBigEndian32(data + 4 * i);
}

void StoreDigest(unsigned char* out, const uint32_t (&state)[8])
{
    for (size_t i = 0; i < 8; ++i) WriteBigEndian32(out + 4 * i, state[i]);
}

// The last block of a message of `length` bytes, at most 64, with zeros where message bytes belong.
constexpr std::array<unsigned char, 64> LastBlock(size_t length)
{
    std::array<unsigned char, 64> block{};
    // For 64 bytes the mark falls on byte 0 and the length of 512 bits is stored as 2, 0. For 32
    // bytes it falls on byte 32, and 256 bits are stored as 1, 0.
    block[length % 64] = 0x80;
    block[62] = static_cast<unsigned char>(length * 8 >> 8);
    block[63] = static_cast<unsigned char>(length * 8);
    return block;
}

constexpr std::array<unsigned char, 64> PADDING_OF_64_BYTES = LastBlock(64);

// The double hash of a 64-byte input, made of a transform for single blocks.
template <Sha256TransformRoutine TRANSFORM>
void Double64FromBlockTransform(unsigned char* out, const unsigned char* in)
{
    uint32_t state[8];
    std::copy_n(SHA256_INITIAL_STATE, 8, state);
    TRANSFORM(state, in, 1);
    TRANSFORM(state, PADDING_OF_64_BYTES.data(), 1);

    std::array<unsigned char, 64> second_message = LastBlock(32);
    // The digest fills the first 32 bytes and leaves the padding behind it as it was.
    StoreDigest(second_message.data(), state);
    std::copy_n(SHA256_INITIAL_STATE, 8, state);
    TRANSFORM(state, second_message.data(), 1);
    StoreDigest(out, state);
}

// An empty slot passes, as there is nothing to test. Otherwise the routine must match on as many
// digests as it produces in one call.
bool MatchesSelfTest(DoubleSha256Routine* routine, size_t inputs)
{
    if (!routine) return true;
    unsigned char digests[sizeof(SELF_TEST_DIGESTS)];
    routine(digests, SELF_TEST_TEXT);
    return std::memcmp(digests, SELF_TEST_DIGESTS, 32 * inputs) == 0;
}

// True when every installed routine gives the expected values.
bool SelfTest()
{
    // Starts at zero blocks, which must leave the state as it was.
    for (size_t blocks = 0; blocks <= 8; ++blocks) {
        uint32_t state[8];
        std::copy_n(SHA256_INITIAL_STATE, 8, state);
        Sha256BlockTransform(state, SELF_TEST_TEXT, blocks);
        if (!std::equal(state, state + 8, SELF_TEST_STATES[blocks])) return false;
    }
    return MatchesSelfTest(Sha256Double64, 1) && MatchesSelfTest(Sha256Double64x2, 2) &&
           MatchesSelfTest(Sha256Double64x4, 4) && MatchesSelfTest(Sha256Double64x8, 8);
}

// Fills the slots and names what went into them.
std::string InstallRoutines(Sha256ImplMask allowed)
{
    // Back to the generic routines first, so that a second, narrower selection keeps nothing from
    // an earlier one.
    Sha256BlockTransform = GenericSha256BlockTransform;
    Sha256Double64 = GenericSha256Double64;
    Sha256Double64x2 = Sha256Double64x4 = Sha256Double64x8 = nullptr;

    const auto allows = [allowed](Sha256ImplMask family) {
        return (static_cast<uint8_t>(allowed) & static_cast<uint8_t>(family)) != 0;
    };
    const ProcessorFeatures& features = GetProcessorFeatures();
    // Every faster routine lies behind this test: a mask that shares no bit with Sse4 gets the
    // generic code, whatever else it allows.
    if (!allows(Sha256ImplMask::Sse4) || !features.sse41) return "standard";

    // Returns without filling the four-way and eight-way slots, so large batches go through in
    // pairs.
    if (allows(Sha256ImplMask::ShaNi) && features.sha) {
        Sha256BlockTransform = Sha256TransformShaNi;
        Sha256Double64 = Double64FromBlockTransform<Sha256TransformShaNi>;
        Sha256Double64x2 = DoubleSha256TwoWayShaNi;
        return "x86_shani(1way,2way)";
    }

    Sha256BlockTransform = Sse4Sha256BlockTransform;
    Sha256Double64 = Double64FromBlockTransform<Sse4Sha256BlockTransform>;
    Sha256Double64x4 = DoubleSha256FourWaySse41;
    if (!allows(Sha256ImplMask::Avx2) || !features.avx2) return "sse4(1way),sse41(4way)";
    Sha256Double64x8 = DoubleSha256EightWayAvx2;
    return "sse4(1way),sse41(4way),avx2(8way)";
}

// Hashes as many groups of WAYS inputs as there are, and moves on behind them.
template <size_t WAYS>
void HashGroups(DoubleSha256Routine* routine, unsigned char*& out, const unsigned char*& in, size_t& blocks)
{
    // The pointers and the count are references, so the next call takes up the inputs left over
    // here.
    if (!routine) return;
    for (; blocks >= WAYS; blocks -= WAYS) {
        routine(out, in);
        out += 32 * WAYS;
        in += 64 * WAYS;
    }
}

} // namespace

void GenericSha256BlockTransform(uint32_t* state, const unsigned char* data, size_t blocks)
{
    // Works on a copy and writes the state back once at the end; with no blocks it comes back
    // unchanged.
    uint32_t current[8];
    std::copy_n(state, 8, current);
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t message[16];
        LoadMessage(message, data);
        Sha256Compress(current, message);
    }
    std::copy_n(current, 8, state);
}

void GenericSha256Double64(unsigned char* out, const unsigned char* in)
{
    uint32_t message[16], digest[8];
    LoadMessage(message, in);
    DoubleSha256OfWords(digest, message);
    StoreDigest(out, digest);
}

Sha256Hasher& Sha256Hasher::Reset()
{
    std::copy_n(SHA256_INITIAL_STATE, 8, m_state);
    m_count = 0;
    return *this;
}

Sha256Hasher& Sha256Hasher::Write(const unsigned char* data, size_t length)
{
    WriteInBlocks(m_buffer, m_count, data, length, [this](const unsigned char* blocks, size_t count) {
        // Looks up the pointer on each call, so a hasher made before a selection goes on with the
        // new routine from the same state.
        Sha256BlockTransform(m_state, blocks, count);
    });
    return *this;
}

void Sha256Hasher::Finalize(unsigned char* out)
{
    unsigned char bit_length[8];
    WriteBigEndian64(bit_length, m_count * 8);
    // At least one byte and at most 64, ending 8 bytes before a block boundary. The length taken
    // above fills those.
    Write(MESSAGE_PADDING.data(), 1 + (119 - m_count) % 64);
    Write(bit_length, sizeof(bit_length));
    StoreDigest(out, m_state);
}

void DoubleSha256Blocks64(unsigned char* out, const unsigned char* in, size_t blocks)
{
    // From wide to narrow, each call leaving fewer inputs than its width if its slot is filled.
    // With the AVX2 set, 15 inputs go as 8, then 4, then 3 single ones; with the SHA set, as 7
    // pairs and a single one. The last slot is never null, so nothing remains.
    HashGroups<8>(Sha256Double64x8, out, in, blocks);
    HashGroups<4>(Sha256Double64x4, out, in, blocks);
    HashGroups<2>(Sha256Double64x2, out, in, blocks);
    HashGroups<1>(Sha256Double64, out, in, blocks);
}

std::string SelectSha256Implementation(Sha256ImplMask allowed)
{
    std::string name = InstallRoutines(allowed);
    // Tests through the slots themselves, so it must come after they are filled.
    FATAL_CHECK(SelfTest());
    return name;
}
