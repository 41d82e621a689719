/*
 * Encrypts and decrypts with AES in a bit-sliced form, and adds CBC chaining with optional padding
 * for 256-bit keys. LoadState spreads a block over eight 16-bit slices, one for each bit position,
 * in which the bit of row r and column c sits at place 4r + c; the round steps then work by
 * shifts, AND and XOR on whole slices, and StoreState gathers the bytes again. Setup expands the
 * key into round keys of the same sliced form, which both directions share. The CBC classes keep
 * key and IV unchanged, so each call starts a new chain from the same IV.
 */
#include "crypto/aes.h"

#include "util/cleanse.h"

#include <algorithm>
#include <utility>

// No table look-up and no branch depends on key or data: the S-box is a circuit over the slices, which treats
// all 16 bytes at once.

namespace {

// Eight bits of every byte, the least significant first.
using Slices = std::array<uint16_t, 8>;
// The bits of an element of GF(2^4), reduced by z^4 + z + 1.
using Nibble = std::array<uint16_t, 4>;

// Output bit i is the sum of the input bits that are set in row i.
struct BitMatrix {
    uint8_t row[8];
};

// The byte field seen as pairs over GF(2^4), where inverting is cheap. The outer two also carry the S-box's
// own linear step, or its inverse.
constexpr BitMatrix TO_PAIRS = {{0xa1, 0x04, 0xfc, 0x18, 0x70, 0xd2, 0xac, 0xa0}};
constexpr BitMatrix FROM_PAIRS = {{0x81, 0xb0, 0x02, 0xc2, 0xca, 0x54, 0x8e, 0xd4}};
constexpr BitMatrix FROM_PAIRS_THEN_AFFINE = {{0x45, 0x3f, 0x69, 0x25, 0x3b, 0xee, 0xd0, 0x06}};
constexpr BitMatrix INVERSE_AFFINE_THEN_TO_PAIRS = {{0x62, 0x92, 0x12, 0x6f, 0xf7, 0x78, 0x71, 0xc6}};

template <uint8_t ROW, size_t... BITS>
uint16_t SumOfBits(const Slices& in, std::index_sequence<BITS...>)
{
    // The row is a template argument, so the choice of slices is settled at compile time. A row of
    // 0x05 gives in[0] ^ in[2].
    return ((ROW >> BITS & 1 ? in[BITS] : 0) ^ ...);
}

template <BitMatrix MATRIX, size_t... ROWS>
Slices Transform(const Slices& in, std::index_sequence<ROWS...> bits)
{
    // The same sequence 0 to 7 numbers the rows here and, handed on as `bits`, the input slices.
    return {SumOfBits<MATRIX.row[ROWS]>(in, bits)...};
}

template <BitMatrix MATRIX>
Slices Transform(const Slices& in)
{
    return Transform<MATRIX>(in, std::make_index_sequence<8>());
}

// Adds the constant 0x63 of the S-box to every byte.
Slices AddSboxConstant(Slices x)
{
    // 0x63 is 0110 0011 in binary. Adding a set bit to every byte flips the whole slice of that
    // bit, here bits 0, 1, 5 and 6.
    for (const size_t bit : {0, 1, 5, 6}) x[bit] = static_cast<uint16_t>(~x[bit]);
    return x;
}

Nibble operator^(const Nibble& a, const Nibble& b)
{
    // XOR promotes to int, and a braced initialiser does not narrow back without the casts.
    return {static_cast<uint16_t>(a[0] ^ b[0]), static_cast<uint16_t>(a[1] ^ b[1]),
            static_cast<uint16_t>(a[2] ^ b[2]), static_cast<uint16_t>(a[3] ^ b[3])};
}

Nibble operator*(const Nibble& a, const Nibble& b)
{
    // These are the product's coefficients above z^3. They fold back by z^4 = z + 1, z^5 = z^2 + z
    // and z^6 = z^3 + z^2. For example, z^2 times z^2 sets only z4, which becomes z + 1.
    const unsigned z4 = (a[1] & b[3]) ^ (a[2] & b[2]) ^ (a[3] & b[1]);
    const unsigned z5 = (a[2] & b[3]) ^ (a[3] & b[2]);
    const unsigned z6 = a[3] & b[3];
    const unsigned z0 = (a[0] & b[0]) ^ z4;
    const unsigned z1 = (a[0] & b[1]) ^ (a[1] & b[0]) ^ z4 ^ z5;
    const unsigned z2 = (a[0] & b[2]) ^ (a[1] & b[1]) ^ (a[2] & b[0]) ^ z5 ^ z6;
    const unsigned z3 = (a[0] & b[3]) ^ (a[1] & b[2]) ^ (a[2] & b[1]) ^ (a[3] & b[0]) ^ z6;
    return {static_cast<uint16_t>(z0), static_cast<uint16_t>(z1), static_cast<uint16_t>(z2),
            static_cast<uint16_t>(z3)};
}

Nibble Square(const Nibble& a)
{
    // Squaring a sum over GF(2) squares each term, so a1 moves to z^2, a2 to z^4 = z + 1 and a3 to
    // z^6 = z^3 + z^2. No AND is needed.
    return {static_cast<uint16_t>(a[0] ^ a[2]), a[2], static_cast<uint16_t>(a[1] ^ a[3]), a[3]};
}

// Multiplies by z^3, the constant of the pairs' own polynomial Y^2 + Y + z^3.
Nibble TimesPairConstant(const Nibble& a)
{
    return {a[1], static_cast<uint16_t>(a[1] ^ a[2]), static_cast<uint16_t>(a[2] ^ a[3]),
            static_cast<uint16_t>(a[0] ^ a[3])};
}

// The inverse is the 14th power; zero stays zero.
Nibble Invert(const Nibble& a)
{
    // Any non-zero element has a 15th power of 1, so the 14th is its inverse, and 14 = 2 + 4 + 8.
    const Nibble a2 = Square(a), a4 = Square(a2), a8 = Square(a4);
    return a2 * a4 * a8;
}

// Inverts every byte of the pairs' field.
Slices InvertPairs(const Slices& x)
{
    const Nibble low = {x[0], x[1], x[2], x[3]}, high = {x[4], x[5], x[6], x[7]};
    const Nibble sum = low ^ high;
    // For high * Y + low the norm is z^3 * high^2 + low * (low + high), and the inverse is (high *
    // Y + low + high) divided by it. The norm is zero only for the zero byte, which Invert then
    // maps to zero, as the S-box requires.
    const Nibble inverse_norm = Invert(TimesPairConstant(Square(high)) ^ low * sum);
    const Nibble new_low = sum * inverse_norm, new_high = high * inverse_norm;
    return {new_low[0],  new_low[1],  new_low[2],  new_low[3],
            new_high[0], new_high[1], new_high[2], new_high[3]};
}

void SubBytes(AesState& state)
{
    state.slice =
        AddSboxConstant(Transform<FROM_PAIRS_THEN_AFFINE>(InvertPairs(Transform<TO_PAIRS>(state.slice))));
}

void InvSubBytes(AesState& state)
{
    // Undoes SubBytes from its last step to its first: the constant comes off before the linear
    // step. The inversion in the middle is its own inverse.
    state.slice = Transform<FROM_PAIRS>(
        InvertPairs(Transform<INVERSE_AFFINE_THEN_TO_PAIRS>(AddSboxConstant(state.slice))));
}

// Row r turns by r columns.
void ShiftRows(AesState& state)
{
    for (uint16_t& x : state.slice) {
        // Row r is the nibble at bits 4r to 4r + 3 with column 0 lowest, so a turn to the left
        // rotates the nibble right by r. In row 1, bits 5 to 7 drop by one and bit 4 goes round to
        // 7. Row 3 turns by three, the same as one the other way.
        x = (x & 0x000f) | (x >> 1 & 0x0070) | (x << 3 & 0x0080) | (x >> 2 & 0x0300) | (x << 2 & 0x0c00) |
            (x >> 3 & 0x1000) | (x << 1 & 0xe000);
    }
}

void InvShiftRows(AesState& state)
{
    for (uint16_t& x : state.slice) {
        // Rows 1 and 3 exchange their rotations; row 2 turns by half, which undoes itself.
        x = (x & 0x000f) | (x << 1 & 0x00e0) | (x >> 3 & 0x0010) | (x >> 2 & 0x0300) | (x << 2 & 0x0c00) |
            (x << 3 & 0x8000) | (x >> 1 & 0x7000);
    }
}

// Moves every byte up by so many rows.
uint16_t MoveRows(uint16_t x, int rows)
{
    // A 16-bit rotation by whole nibbles: row r receives row r + rows, and the lowest rows come
    // round to the top. 0x4321 moved by one row is 0x1432.
    return static_cast<uint16_t>(x >> 4 * rows | x << (16 - 4 * rows));
}

// Multiplies every byte by x, modulo x^8 + x^4 + x^3 + x + 1.
Slices TimesX(const Slices& in)
{
    const auto plus_top = [&in](size_t bit) { return static_cast<uint16_t>(in[bit] ^ in[7]); };
    // Each bit moves up one place, and the old bit 7, now x^8, comes back as x^4 + x^3 + x + 1.
    // The byte 0x80 becomes 0x1b.
    return {in[7], plus_top(0), in[1], plus_top(2), plus_top(3), in[4], in[5], in[6]};
}

void MixColumns(AesState& state)
{
    Slices sums;
    for (size_t i = 0; i < 8; ++i) sums[i] = state.slice[i] ^ MoveRows(state.slice[i], 1);
    const Slices doubled = TimesX(sums);
    for (size_t i = 0; i < 8; ++i) {
        // With a0 to a3 as the bytes from this row on, this is 2(a0 + a1) + a1 + (a2 + a3), hence
        // the factors 2, 3, 1, 1 of the AES matrix.
        state.slice[i] = doubled[i] ^ MoveRows(state.slice[i], 1) ^ MoveRows(sums[i], 2);
    }
}

// The inverse matrix is the matrix of MixColumns times a sparse one.
void InvMixColumns(AesState& state)
{
    Slices sums;
    for (size_t i = 0; i < 8; ++i) sums[i] = state.slice[i] ^ MoveRows(state.slice[i], 2);
    const Slices fourfold = TimesX(TimesX(sums));
    // The sparse matrix has the factors 5, 0, 4, 0. MixColumns after it gives 0e, 0b, 0d, 09; the
    // first is 2 * 5 + 1 * 4 = 0a + 04 = 0e.
    for (size_t i = 0; i < 8; ++i) state.slice[i] ^= fourfold[i];
    MixColumns(state);
}

void AddRoundKey(AesState& state, const AesState& key)
{
    for (size_t i = 0; i < 8; ++i) state.slice[i] ^= key.slice[i];
}

AesState LoadState(const unsigned char* in)
{
    AesState state;
    for (size_t position = 0; position < 16; ++position) {
        // AES fills its state column by column: byte 1 is row 1 of column 0 and goes to place 4,
        // while byte 4 is row 0 of column 1 and goes to place 1.
        const size_t place = position % 4 * 4 + position / 4;
        for (size_t bit = 0; bit < 8; ++bit) state.slice[bit] |= (in[position] >> bit & 1) << place;
    }
    return state;
}

void StoreState(unsigned char* out, const AesState& state)
{
    for (size_t position = 0; position < 16; ++position) {
        const size_t place = position % 4 * 4 + position / 4;
        unsigned char byte = 0;
        for (size_t bit = 0; bit < 8; ++bit) byte |= (state.slice[bit] >> place & 1) << bit;
        out[position] = byte;
    }
}

// The bits of column 0. A word of the key schedule is a state with nothing else in it.
constexpr uint16_t FIRST_COLUMN = 0x1111;

AesState GetColumn(const AesState& state, int column)
{
    AesState word;
    for (size_t i = 0; i < 8; ++i) word.slice[i] = state.slice[i] >> column & FIRST_COLUMN;
    return word;
}

void SetColumn(AesState& state, int column, const AesState& word)
{
    // This only sets bits, so the column must still be zero and may be written just once.
    for (size_t i = 0; i < 8; ++i) state.slice[i] |= word.slice[i] << column;
}

void SubWord(AesState& word)
{
    SubBytes(word);
    // SubBytes turns the empty columns' zero bytes into 0x63. Left in place, they would spill into
    // other columns of the round key in SetColumn.
    for (uint16_t& x : word.slice) x &= FIRST_COLUMN;
}

} // namespace

template <int KEY_WORDS>
AesSchedule<KEY_WORDS>::~AesSchedule()
{
    CleanseMemory(m_round_keys.data(), sizeof(m_round_keys));
}

template <int KEY_WORDS>
void AesSchedule<KEY_WORDS>::Setup(const unsigned char* key)
{
    // Clears the keys of an earlier Setup, which SetColumn would otherwise mix with the new ones.
    m_round_keys.fill({});
    for (int i = 0; i < KEY_WORDS; ++i) {
        unsigned char column[16] = {};
        std::copy_n(key + 4 * i, 4, column);
        SetColumn(m_round_keys[i / 4], i % 4, LoadState(column));
        CleanseMemory(column, sizeof(column));
    }
    AesState round_constant;
    // The constant 1 sits in row 0 of column 0. TimesX doubles it after each use: 1, 2, 4 and so
    // on to 0x80, then 0x1b.
    round_constant.slice[0] = 1;
    for (int i = KEY_WORDS; i < 4 * (ROUNDS + 1); ++i) {
        AesState word = GetColumn(m_round_keys[(i - 1) / 4], (i - 1) % 4);
        if (i % KEY_WORDS == 0) {
            SubWord(word);
            // Row 1 moves to row 0 and row 0 goes round to row 3. Rotating after SubWord gives the
            // same as before it, since every byte is substituted alike.
            for (uint16_t& x : word.slice) x = MoveRows(x, 1);
            AddRoundKey(word, round_constant);
            round_constant.slice = TimesX(round_constant.slice);
        } else if (KEY_WORDS > 6 && i % KEY_WORDS == 4) {
            // Only 256-bit keys get here: words 12, 20 and so on are substituted without rotation
            // or constant.
            SubWord(word);
        }
        // Each new word is the worked-over previous word plus the word KEY_WORDS places back.
        AddRoundKey(word, GetColumn(m_round_keys[(i - KEY_WORDS) / 4], (i - KEY_WORDS) % 4));
        SetColumn(m_round_keys[i / 4], i % 4, word);
    }
}

template <int KEY_WORDS>
void AesSchedule<KEY_WORDS>::EncryptBlocks(size_t blocks, unsigned char* out, const unsigned char* in) const
{
    for (; blocks > 0; --blocks, in += AES_BLOCKSIZE, out += AES_BLOCKSIZE) {
        // The whole block is loaded before anything is written, so `out` may be the same buffer as
        // `in`. Blocks are not chained here.
        AesState state = LoadState(in);
        AddRoundKey(state, m_round_keys[0]);
        for (int round = 1; round < ROUNDS; ++round) {
            SubBytes(state);
            ShiftRows(state);
            MixColumns(state);
            AddRoundKey(state, m_round_keys[round]);
        }
        // The last round has no MixColumns, as AES defines it.
        SubBytes(state);
        ShiftRows(state);
        AddRoundKey(state, m_round_keys[ROUNDS]);
        StoreState(out, state);
    }
}

template <int KEY_WORDS>
void AesSchedule<KEY_WORDS>::DecryptBlocks(size_t blocks, unsigned char* out, const unsigned char* in) const
{
    for (; blocks > 0; --blocks, in += AES_BLOCKSIZE, out += AES_BLOCKSIZE) {
        AesState state = LoadState(in);
        AddRoundKey(state, m_round_keys[ROUNDS]);
        for (int round = ROUNDS - 1; round > 0; --round) {
            InvShiftRows(state);
            InvSubBytes(state);
            AddRoundKey(state, m_round_keys[round]);
            // Mixing after the round key has been added exactly reverses the encryption round, so
            // the same round keys serve both ways.
            InvMixColumns(state);
        }
        InvShiftRows(state);
        InvSubBytes(state);
        AddRoundKey(state, m_round_keys[0]);
        StoreState(out, state);
    }
}

// The member templates are defined in this source, so only the key sizes instantiated here can be
// linked.
template class AesSchedule<4>;
template class AesSchedule<6>;
template class AesSchedule<8>;

Aes256CbcEncryptor::Aes256CbcEncryptor(const unsigned char* key, const unsigned char* iv, bool pad)
    : m_encryptor(key), m_pad(pad)
{
    std::copy_n(iv, AES_BLOCKSIZE, m_iv.begin());
}

// Returns the number of bytes written, or 0 for refused input. With padding the output is always
// longer than the input, by up to a whole block: 20 bytes give 32, and 32 give 48, so `out` needs
// that room.
int Aes256CbcEncryptor::Encrypt(const unsigned char* data, int size, unsigned char* out) const
{
    constexpr int BLOCK = AES_BLOCKSIZE;
    if (size <= 0 || !data || !out) return 0;
    if (!m_pad && size % BLOCK != 0) return 0;

    std::array<unsigned char, AES_BLOCKSIZE> chained = m_iv;
    int written = 0;
    const auto encrypt_chained = [&] {
        m_encryptor.Encrypt(out + written, chained.data());
        std::copy_n(out + written, BLOCK, chained.begin());
        written += BLOCK;
    };
    while (written + BLOCK <= size) {
        for (int i = 0; i < BLOCK; ++i) chained[i] ^= data[written + i];
        encrypt_chained();
    }
    if (!m_pad) return written;

    const int rest = size - written;
    for (int i = 0; i < rest; ++i) chained[i] ^= data[written + i];
    // Each padding byte holds the padding's length: 20 bytes leave a rest of 4 and add twelve
    // bytes of value 12. A rest of 0 adds a full block of 16s, so the end can always be told.
    for (int i = rest; i < BLOCK; ++i) chained[i] ^= BLOCK - rest;
    encrypt_chained();
    return written;
}

Aes256CbcDecryptor::Aes256CbcDecryptor(const unsigned char* key, const unsigned char* iv, bool pad)
    : m_decryptor(key), m_pad(pad)
{
    std::copy_n(iv, AES_BLOCKSIZE, m_iv.begin());
}

int Aes256CbcDecryptor::Decrypt(const unsigned char* data, int size, unsigned char* out) const
{
    constexpr int BLOCK = AES_BLOCKSIZE;
    if (!data || size <= 0 || !out || size % BLOCK != 0) return 0;

    // Points at ciphertext within `data`, which is read after the block before has been written
    // out. Hence `out` must not overlap `data`.
    const unsigned char* previous = m_iv.data();
    for (int position = 0; position < size; position += BLOCK) {
        m_decryptor.Decrypt(out + position, data + position);
        for (int i = 0; i < BLOCK; ++i) out[position + i] ^= previous[i];
        previous = data + position;
    }
    if (!m_pad) return size;

    // The padding is plaintext: it is judged without a branch. `greater` is 1 when a > b, for small numbers.
    const auto greater = [](unsigned a, unsigned b) { return (b - a) >> 31; };
    unsigned padding = out[size - 1];
    unsigned failed = greater(1, padding) | greater(padding, BLOCK);
    // failed - 1 is all ones for 0 and zero for 1, so a length out of range becomes 0 and the loop
    // below stays within its small numbers.
    padding &= failed - 1;
    for (unsigned distance = 1; distance <= BLOCK; ++distance) {
        // All of the last 16 bytes are read whatever the length, but a mismatch counts only up to
        // `padding` bytes from the end.
        const unsigned differs = greater(out[size - distance] ^ padding, 0);
        failed |= differs & ~greater(distance, padding);
    }
    // A failure masks the result to 0, which is also the answer for a message that was empty
    // before padding. With 32 bytes ending in twelve 12s the result is 20.
    return static_cast<int>((size - padding) & (failed - 1));
}
