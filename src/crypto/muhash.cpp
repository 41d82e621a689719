/*
 * Hashes a multiset of byte strings so that order does not matter and members can be taken out
 * again. Each string becomes a 3072-bit number; inserting multiplies the numerator by it, removing
 * multiplies the denominator, both modulo a prime just below 2^3072. The costly inverse is put off
 * until Finalize(), which divides once and hashes the quotient. Inverse() works on signed limbs of
 * 62 bits: a batch of 62 division steps on the lowest limbs yields a matrix, which is then applied
 * to the full numbers.
 */
#include "crypto/muhash.h"

#include "crypto/chacha20.h"
#include "crypto/sha256.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace {

constexpr size_t LIMBS = BigNum3072::LIMBS;
// The prime is 2^3072 minus this.
constexpr uint64_t PRIME_DIFFERENCE = 1103717;

using Wide = unsigned __int128;
using SignedWide = __int128;

// Three words that sum up products of two limbs.
struct Accumulator {
    Wide low = 0;
    uint64_t high = 0;

    void Add(Wide number) { high += __builtin_add_overflow(low, number, &low); }
    void AddProduct(uint64_t a, uint64_t b) { Add(Wide{a} * b); }

    // Adds the other sum times PRIME_DIFFERENCE: what passes 2^3072 comes back so much heavier.
    void AddFolded(const Accumulator& other)
    {
        AddProduct(static_cast<uint64_t>(other.low), PRIME_DIFFERENCE);
        const Wide upper = (other.low >> 64) * PRIME_DIFFERENCE;
        // The product has up to 85 bits, so the shift pushes some out; the next line adds those to
        // `high`.
        Add(upper << 64);
        high += static_cast<uint64_t>(upper >> 64) + other.high * PRIME_DIFFERENCE;
    }

    uint64_t TakeLow()
    {
        const auto result = static_cast<uint64_t>(low);
        low = low >> 64 | Wide{high} << 64;
        high = 0;
        return result;
    }
};

// Numbers for the inversion: signed limbs of 62 bits.
constexpr int SIGNED_LIMBS = 50;
constexpr int LIMB_BITS = 62;
constexpr uint64_t LIMB_MASK = std::numeric_limits<uint64_t>::max() >> 2;
// The prime's inverse modulo 2^62.
constexpr uint64_t PRIME_INVERSE = 0x070a1421da087d93;

struct SignedNumber {
    int64_t limb[SIGNED_LIMBS] = {};
};

constexpr SignedNumber SignedPrime()
{
    SignedNumber prime;
    // A negative lowest limb leaves the 48 limbs in the middle at zero, which UpdateDE() relies
    // on.
    prime.limb[0] = -static_cast<int64_t>(PRIME_DIFFERENCE);
    // 3072 is 49 limbs and 34 bits.
    prime.limb[SIGNED_LIMBS - 1] = int64_t{1} << 34;
    return prime;
}

constexpr SignedNumber PRIME = SignedPrime();

SignedNumber ToSigned(const std::array<uint64_t, LIMBS>& limbs)
{
    SignedNumber result;
    for (int i = 0; i < SIGNED_LIMBS; ++i) {
        const int bit = i * LIMB_BITS;
        const size_t word = bit / 64, shift = bit % 64;
        uint64_t value = limbs[word] >> shift;
        // 62 bits from `shift` on reach into the next word only when `shift` exceeds 2. Limb 1
        // starts at bit 62: it takes 2 bits from word 0 and 60 from word 1.
        if (shift > 2 && word + 1 < LIMBS) value |= limbs[word + 1] << (64 - shift);
        result.limb[i] = static_cast<int64_t>(value & LIMB_MASK);
    }
    return result;
}

// Takes limbs from 0 up to 2^62, as Normalize() leaves them; the sign bits of a negative one would
// spill into its neighbours.
std::array<uint64_t, LIMBS> FromSigned(const SignedNumber& number)
{
    std::array<uint64_t, LIMBS> limbs{};
    for (int i = 0; i < SIGNED_LIMBS; ++i) {
        const int bit = i * LIMB_BITS;
        const size_t word = bit / 64, shift = bit % 64;
        const auto value = static_cast<uint64_t>(number.limb[i]);
        limbs[word] |= value << shift;
        if (shift > 2 && word + 1 < LIMBS) limbs[word + 1] |= value >> (64 - shift);
    }
    return limbs;
}

// What 62 division steps do to a pair of numbers, times 2^62.
struct StepMatrix {
    // The new f is (u * f + v * g) / 2^62, the new g is (q * f + r * g) / 2^62.
    int64_t u, v, q, r;
};

// Entry k is -1 / (2k + 1) modulo 256.
constexpr std::array<uint8_t, 128> NegativeInverses()
{
    std::array<uint8_t, 128> table{};
    for (unsigned k = 0; k < table.size(); ++k) {
        const unsigned odd = 2 * k + 1;
        unsigned inverse = odd; // right in three bits; each step doubles them
        inverse *= 2 - odd * inverse;
        inverse *= 2 - odd * inverse;
        table[k] = static_cast<uint8_t>(0 - inverse);
    }
    return table;
}

constexpr std::array<uint8_t, 128> NEGATIVE_INVERSES = NegativeInverses();

// Does 62 division steps on the lowest limbs of f and g.
StepMatrix DivisionSteps(int64_t& eta, uint64_t f, uint64_t g)
{
    // Starts as the identity. f must be odd to have an inverse modulo a power of two; a swap
    // happens only when g is odd, which keeps it so.
    uint64_t u = 1, v = 0, q = 0, r = 1;
    for (int left = LIMB_BITS;;) {
        // The ones from bit `left` on cap the count, so even a g of 0 ends the batch at exactly 62
        // steps.
        const int zeros = std::countr_zero(g | std::numeric_limits<uint64_t>::max() << left);
        g >>= zeros;
        // Instead of halving the row of g, the row of f is doubled, which keeps the entries whole.
        u <<= zeros;
        v <<= zeros;
        eta -= zeros;
        left -= zeros;
        if (left == 0) break;
        if (eta < 0) {
            eta = -eta;
            std::swap(f, g);
            std::swap(u, q);
            std::swap(v, r);
            g = 0 - g;
            q = 0 - q;
            r = 0 - r;
        }
        const int limit = static_cast<int>(std::min<int64_t>({eta + 1, left, 8}));
        // Picks w so that g + f * w ends in `limit` zeros. With f = 3, g = 1 and a limit of 2, w
        // is 85 & 3 = 1 and g becomes 4. The limit stops at `eta` + 1, as a swap may be due after
        // that, and at the table's 8 bits.
        const uint64_t w = g * NEGATIVE_INVERSES[f >> 1 & 127] & ((uint64_t{1} << limit) - 1);
        g += f * w;
        q += u * w;
        r += v * w;
    }
    return {static_cast<int64_t>(u), static_cast<int64_t>(v), static_cast<int64_t>(q),
            static_cast<int64_t>(r)};
}

// Applies the matrix to (d, e) and divides by 2^62, adding multiples of the prime that make the division
// exact.
void UpdateDE(SignedNumber& d, SignedNumber& e, const StepMatrix& t)
{
    const int64_t d_sign = d.limb[SIGNED_LIMBS - 1] >> 63, e_sign = e.limb[SIGNED_LIMBS - 1] >> 63;
    // A negative d or e counts as if the prime had been added to it, which keeps the results
    // between -2 and 1 primes.
    int64_t md = (t.u & d_sign) + (t.v & e_sign);
    int64_t me = (t.q & d_sign) + (t.r & e_sign);
    SignedWide cd = SignedWide{t.u} * d.limb[0] + SignedWide{t.v} * e.limb[0];
    SignedWide ce = SignedWide{t.q} * d.limb[0] + SignedWide{t.r} * e.limb[0];
    // Makes cd + prime * md a multiple of 2^62, so the shift below drops only zeros.
    md -= static_cast<int64_t>((PRIME_INVERSE * static_cast<uint64_t>(cd) + md) & LIMB_MASK);
    me -= static_cast<int64_t>((PRIME_INVERSE * static_cast<uint64_t>(ce) + me) & LIMB_MASK);

    cd += SignedWide{PRIME.limb[0]} * md;
    ce += SignedWide{PRIME.limb[0]} * me;
    cd >>= LIMB_BITS;
    ce >>= LIMB_BITS;
    for (int i = 1; i < SIGNED_LIMBS; ++i) {
        cd += SignedWide{t.u} * d.limb[i] + SignedWide{t.v} * e.limb[i];
        ce += SignedWide{t.q} * d.limb[i] + SignedWide{t.r} * e.limb[i];
        // Between its lowest and its highest limb the prime is all zeros.
        if (i == SIGNED_LIMBS - 1) {
            cd += SignedWide{PRIME.limb[i]} * md;
            ce += SignedWide{PRIME.limb[i]} * me;
        }
        d.limb[i - 1] = static_cast<int64_t>(static_cast<uint64_t>(cd) & LIMB_MASK);
        e.limb[i - 1] = static_cast<int64_t>(static_cast<uint64_t>(ce) & LIMB_MASK);
        cd >>= LIMB_BITS;
        ce >>= LIMB_BITS;
    }
    d.limb[SIGNED_LIMBS - 1] = static_cast<int64_t>(cd);
    e.limb[SIGNED_LIMBS - 1] = static_cast<int64_t>(ce);
}

// Applies the matrix to (f, g) and divides by 2^62, which is exact.
void UpdateFG(SignedNumber& f, SignedNumber& g, const StepMatrix& t, int length)
{
    // The matrix was built from these lowest limbs so that the low 62 bits of both sums are 0.
    SignedWide cf = SignedWide{t.u} * f.limb[0] + SignedWide{t.v} * g.limb[0];
    SignedWide cg = SignedWide{t.q} * f.limb[0] + SignedWide{t.r} * g.limb[0];
    cf >>= LIMB_BITS;
    cg >>= LIMB_BITS;
    for (int i = 1; i < length; ++i) {
        cf += SignedWide{t.u} * f.limb[i] + SignedWide{t.v} * g.limb[i];
        cg += SignedWide{t.q} * f.limb[i] + SignedWide{t.r} * g.limb[i];
        f.limb[i - 1] = static_cast<int64_t>(static_cast<uint64_t>(cf) & LIMB_MASK);
        g.limb[i - 1] = static_cast<int64_t>(static_cast<uint64_t>(cg) & LIMB_MASK);
        cf >>= LIMB_BITS;
        cg >>= LIMB_BITS;
    }
    f.limb[length - 1] = static_cast<int64_t>(cf);
    g.limb[length - 1] = static_cast<int64_t>(cg);
}

// Drops the top limbs while both are mere signs, which the limbs below take over.
void Shorten(SignedNumber& f, SignedNumber& g, int& length)
{
    const auto is_sign = [](int64_t limb) { return limb == 0 || limb == -1; };
    const int64_t f_top = f.limb[length - 1], g_top = g.limb[length - 1];
    if (length == 1 || !is_sign(f_top) || !is_sign(g_top)) return;
    // The lower limb has 62 bits, so the sign fills bits 62 and 63: a top of -1 over 5 becomes 5 -
    // 2^62.
    f.limb[length - 2] |= static_cast<int64_t>(static_cast<uint64_t>(f_top) << LIMB_BITS);
    g.limb[length - 2] |= static_cast<int64_t>(static_cast<uint64_t>(g_top) << LIMB_BITS);
    --length;
}

// The shift rounds down, so a negative limb borrows from the next: -5 becomes 2^62 - 5 and the
// next loses 1. Afterwards only the top limb can be negative.
void CarryLimbs(SignedNumber& number)
{
    for (int i = 0; i + 1 < SIGNED_LIMBS; ++i) {
        number.limb[i + 1] += number.limb[i] >> LIMB_BITS;
        number.limb[i] &= static_cast<int64_t>(LIMB_MASK);
    }
}

// Brings a number between -2 and 1 primes into [0, prime), negated first when asked.
void Normalize(SignedNumber& number, bool negate)
{
    const auto add_prime_if_negative = [&number] {
        if (number.limb[SIGNED_LIMBS - 1] >= 0) return;
        number.limb[0] += PRIME.limb[0];
        number.limb[SIGNED_LIMBS - 1] += PRIME.limb[SIGNED_LIMBS - 1];
    };
    add_prime_if_negative();
    if (negate) {
        for (int64_t& limb : number.limb) limb = -limb;
    }
    // The sign can be read off the top limb only after carrying, so this must come before the
    // second check.
    CarryLimbs(number);
    add_prime_if_negative();
    CarryLimbs(number);
}

// The hash keys a ChaCha20 stream of 384 bytes. The number may reach the prime or pass it;
// Multiply() takes such input too.
BigNum3072 ToElement(std::span<const unsigned char> data)
{
    unsigned char hash[Sha256Hasher::OUTPUT_SIZE];
    Sha256Hasher().Write(data.data(), data.size()).Finalize(hash);
    std::array<unsigned char, BigNum3072::BYTE_SIZE> bytes;
    ChaCha20Block(hash).Keystream(bytes);
    return BigNum3072{bytes};
}

} // namespace

BigNum3072::BigNum3072(std::span<const unsigned char, BYTE_SIZE> bytes)
{
    for (size_t i = 0; i < LIMBS; ++i) m_limbs[i] = ReadLittleEndian64(bytes.data() + 8 * i);
}

std::array<unsigned char, BigNum3072::BYTE_SIZE> BigNum3072::ToBytes() const
{
    std::array<unsigned char, BYTE_SIZE> bytes;
    for (size_t i = 0; i < LIMBS; ++i) WriteLittleEndian64(bytes.data() + 8 * i, m_limbs[i]);
    return bytes;
}

void BigNum3072::SetToOne()
{
    m_limbs.fill(0);
    m_limbs[0] = 1;
}

bool BigNum3072::IsOverflow() const
{
    constexpr uint64_t ALL_ONES = std::numeric_limits<uint64_t>::max();
    // The prime is all ones above its lowest limb, which is 2^64 - 1103717.
    return m_limbs[0] > ALL_ONES - PRIME_DIFFERENCE &&
           std::all_of(m_limbs.begin() + 1, m_limbs.end(), [](uint64_t limb) { return limb == ALL_ONES; });
}

void BigNum3072::FullReduce()
{
    // Adding 1103717 and dropping the carry past 2^3072 subtracts the prime, so this fits only a
    // number that has reached the prime or has already lost one 2^3072.
    Wide carry = PRIME_DIFFERENCE;
    for (uint64_t& limb : m_limbs) {
        carry += limb;
        limb = static_cast<uint64_t>(carry);
        carry >>= 64;
    }
}

void BigNum3072::Multiply(const BigNum3072& a)
{
    Accumulator carry;
    // Kept apart from m_limbs until the end, so `a` may be this very number.
    std::array<uint64_t, LIMBS> product;
    for (size_t j = 0; j < LIMBS; ++j) {
        Accumulator beyond;
#pragma GCC unroll 8
        // Products of limbs whose places add up to 48 + j, past the top; they are folded back onto
        // place j.
        for (size_t i = j + 1; i < LIMBS; ++i) beyond.AddProduct(m_limbs[i], a.m_limbs[LIMBS + j - i]);
        carry.AddFolded(beyond);
#pragma GCC unroll 8
        for (size_t i = 0; i <= j; ++i) carry.AddProduct(m_limbs[i], a.m_limbs[j - i]);
        product[j] = carry.TakeLow();
    }

    // What is left of the carry stands behind the highest limb and comes back once more.
    Accumulator rest;
    rest.AddFolded(carry);
    for (size_t j = 0; j < LIMBS; ++j) {
        rest.Add(product[j]);
        m_limbs[j] = rest.TakeLow();
    }
    const uint64_t c0 = rest.TakeLow(), c1 = rest.TakeLow();
    FATAL_CHECK(c1 == 0);
    FATAL_CHECK(c0 == 0 || c0 == 1);
    if (IsOverflow()) FullReduce();
    if (c0 == 1) FullReduce();
}

BigNum3072 BigNum3072::Inverse() const
{
    // Modulo the prime, d times the number stays f and e times the number stays g. Once g is 0, f
    // is 1 or -1, so d is the inverse up to that sign. The number 0 has no inverse: the loop then
    // ends after one batch and returns 0.
    SignedNumber f = PRIME, g = ToSigned(m_limbs), d, e;
    e.limb[0] = 1;
    int64_t eta = -1;
    for (int length = SIGNED_LIMBS;;) {
        const StepMatrix steps =
            DivisionSteps(eta, static_cast<uint64_t>(f.limb[0]), static_cast<uint64_t>(g.limb[0]));
        UpdateDE(d, e, steps);
        UpdateFG(f, g, steps, length);
        if (std::all_of(g.limb, g.limb + length, [](int64_t limb) { return limb == 0; })) {
            Normalize(d, f.limb[length - 1] < 0);
            BigNum3072 result;
            result.m_limbs = FromSigned(d);
            return result;
        }
        Shorten(f, g, length);
    }
}

void BigNum3072::Divide(const BigNum3072& a)
{
    if (IsOverflow()) FullReduce();
    BigNum3072 divisor = a;
    if (divisor.IsOverflow()) divisor.FullReduce();
    Multiply(divisor.Inverse());
    if (IsOverflow()) FullReduce();
}

MultisetHash3072::MultisetHash3072(std::span<const unsigned char> data) : m_numerator(ToElement(data)) {}

MultisetHash3072& MultisetHash3072::Insert(std::span<const unsigned char> data)
{
    m_numerator.Multiply(ToElement(data));
    return *this;
}

MultisetHash3072& MultisetHash3072::Remove(std::span<const unsigned char> data)
{
    // Only the quotient counts, so an element may be removed before it is inserted.
    m_denominator.Multiply(ToElement(data));
    return *this;
}

MultisetHash3072& MultisetHash3072::operator*=(const MultisetHash3072& other)
{
    m_numerator.Multiply(other.m_numerator);
    m_denominator.Multiply(other.m_denominator);
    return *this;
}

MultisetHash3072& MultisetHash3072::operator/=(const MultisetHash3072& other)
{
    // `other` may be this object: both factors are taken before either changes.
    const BigNum3072 numerator = other.m_numerator, denominator = other.m_denominator;
    m_numerator.Multiply(denominator);
    m_denominator.Multiply(numerator);
    return *this;
}

void MultisetHash3072::Finalize(unsigned char* out)
{
    m_numerator.Divide(m_denominator);
    // The quotient now stands in the numerator, so the object still means the same set and can be
    // used further.
    m_denominator.SetToOne();
    const auto bytes = m_numerator.ToBytes();
    Sha256Hasher().Write(bytes.data(), bytes.size()).Finalize(out);
}
