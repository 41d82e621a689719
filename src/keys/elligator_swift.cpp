/*
 * Converts secp256k1 public keys to and from 64-byte pairs of field elements, u and t, and
 * multiplies a key so encoded by a secret. XFromPair maps a pair to an x coordinate, and PairForX
 * goes the other way for a given u; both must use the same root of -3. EncodeEllSwift draws values
 * until PairForX has an answer that XFromPair confirms, and lets the parity of t carry the parity
 * of y. MultiplyEllSwift decodes first and leaves the secret to libsecp256k1, so the variable-time
 * arithmetic does not touch it.
 */
#include "keys/elligator_swift.h"

#include "crypto/sha256.h"
#include "util/byte_order.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cstdint>
#include <optional>

#include <secp256k1_ecdh.h>

namespace {

using Limbs = std::array<uint64_t, 4>;
__extension__ using Wide = unsigned __int128;

// A number modulo the field prime of secp256k1, always fully reduced.
//
// Its operations take time that depends on their values: only for what the other side may know.
class FieldElement
{
public:
    FieldElement() = default;
    explicit FieldElement(uint64_t value) : m_limbs{value} {}

    // Numbers from the prime on wrap around.
    static FieldElement FromBytes(std::span<const unsigned char, 32> bytes)
    {
        FieldElement element;
        for (size_t limb = 0; limb < 4; ++limb)
            element.m_limbs[limb] = ReadBigEndian64(bytes.data() + 8 * (3 - limb));
        return element.Reduced(0);
    }

    void ToBytes(std::span<unsigned char, 32> bytes) const
    {
        for (size_t limb = 0; limb < 4; ++limb)
            WriteBigEndian64(bytes.data() + 8 * (3 - limb), m_limbs[limb]);
    }

    bool IsZero() const { return m_limbs == Limbs{}; }
    bool IsOdd() const { return m_limbs[0] & 1; }
    friend bool operator==(const FieldElement&, const FieldElement&) = default;

    friend FieldElement operator+(const FieldElement& left, const FieldElement& right)
    {
        FieldElement sum;
        Wide carry = 0;
        for (size_t limb = 0; limb < 4; ++limb) {
            carry += Wide{left.m_limbs[limb]} + right.m_limbs[limb];
            sum.m_limbs[limb] = static_cast<uint64_t>(carry);
            carry >>= 64;
        }
        // Two values below the prime can add up to more than 2^256, so the last carry goes along.
        // Prime - 1 plus 2 ends as 1.
        return sum.Reduced(static_cast<uint64_t>(carry));
    }

    FieldElement operator-() const
    {
        // The prime minus zero would be the prime itself, which is not a reduced value.
        if (IsZero()) return *this;
        FieldElement negative;
        uint64_t borrow = 0;
        for (size_t limb = 0; limb < 4; ++limb) {
            const Wide difference = Wide{PRIME[limb]} - m_limbs[limb] - borrow;
            negative.m_limbs[limb] = static_cast<uint64_t>(difference);
            borrow = static_cast<uint64_t>(difference >> 64) & 1;
        }
        return negative;
    }
    friend FieldElement operator-(const FieldElement& left, const FieldElement& right)
    {
        return left + -right;
    }

    friend FieldElement operator*(const FieldElement& left, const FieldElement& right)
    {
        std::array<uint64_t, 8> product{};
        for (size_t i = 0; i < 4; ++i) {
            uint64_t carry = 0;
            for (size_t j = 0; j < 4; ++j) {
                // Cannot overflow: with m = 2^64 - 1 the largest term is m * m + m + m, which is
                // exactly 2^128 - 1.
                const Wide term = Wide{left.m_limbs[i]} * right.m_limbs[j] + product[i + j] + carry;
                product[i + j] = static_cast<uint64_t>(term);
                carry = static_cast<uint64_t>(term >> 64);
            }
            product[i + 4] = carry;
        }
        FieldElement result;
        // The upper four limbs count multiples of 2^256, which is FOLD modulo the prime, so they
        // are multiplied by FOLD and added to the lower four. Reduced folds in what still runs
        // over.
        Wide carry = 0;
        for (size_t limb = 0; limb < 4; ++limb) {
            carry += Wide{product[limb + 4]} * FOLD + product[limb];
            result.m_limbs[limb] = static_cast<uint64_t>(carry);
            carry >>= 64;
        }
        return result.Reduced(static_cast<uint64_t>(carry));
    }

    FieldElement Squared() const { return *this * *this; }
    FieldElement Half() const { return *this * HALF; }
    // Zero for zero.
    FieldElement Inverse() const { return ToThe(PRIME_MINUS_2); }

    std::optional<FieldElement> SquareRoot() const
    {
        // The prime is 3 modulo 4, so this power is a root wherever one exists. For a non-square
        // it is a root of the negated value, hence the check.
        const FieldElement root = ToThe(QUARTER_OF_PRIME_PLUS_1);
        if (root.Squared() != *this) return std::nullopt;
        return root;
    }

private:
    // 2^256 modulo the prime.
    static constexpr uint64_t FOLD = 0x1000003d1;
    static constexpr uint64_t ONES = ~uint64_t{0};
    static constexpr Limbs PRIME{0xfffffffefffffc2f, ONES, ONES, ONES};
    static constexpr Limbs PRIME_MINUS_2{0xfffffffefffffc2d, ONES, ONES, ONES};
    static constexpr Limbs QUARTER_OF_PRIME_PLUS_1{0xffffffffbfffff0c, ONES, ONES, 0x3fffffffffffffff};
    static const FieldElement HALF;

    explicit constexpr FieldElement(const Limbs& limbs) : m_limbs{limbs} {}

    // The value of the limbs plus high * 2^256, modulo the prime.
    FieldElement Reduced(uint64_t high) const
    {
        FieldElement result = *this;
        while (high != 0) {
            Wide carry = Wide{high} * FOLD;
            for (uint64_t& limb : result.m_limbs) {
                carry += limb;
                limb = static_cast<uint64_t>(carry);
                carry >>= 64;
            }
            high = static_cast<uint64_t>(carry);
        }
        // Below 2^256 the prime fits in at most once, so one subtraction is enough. From the prime
        // on the upper three limbs are all ones, and subtracting clears them.
        const bool reaches_prime = result.m_limbs[0] >= PRIME[0] && result.m_limbs[1] == ONES &&
                                   result.m_limbs[2] == ONES && result.m_limbs[3] == ONES;
        if (reaches_prime) result.m_limbs = {result.m_limbs[0] - PRIME[0], 0, 0, 0};
        return result;
    }

    FieldElement ToThe(const Limbs& exponent) const
    {
        FieldElement result{1};
        for (int bit = 255; bit >= 0; --bit) {
            result = result.Squared();
            if (exponent[bit / 64] >> (bit % 64) & 1) result = result * *this;
        }
        return result;
    }

    Limbs m_limbs{};
};

// (prime + 1) / 2, which doubled gives 1. Defined here because the class must be complete first;
// constinit has it ready before any dynamic initialization.
constinit const FieldElement FieldElement::HALF{Limbs{0xffffffff7ffffe18, ONES, ONES, 0x7fffffffffffffff}};

const FieldElement& SquareRootOfMinus3()
{
    static const FieldElement root = *(-FieldElement{3}).SquareRoot();
    return root;
}

FieldElement CurveRight(const FieldElement& x) { return x.Squared() * x + FieldElement{7}; }

bool IsOnCurve(const FieldElement& x) { return CurveRight(x).SquareRoot().has_value(); }

// The x coordinate that (u, t) stands for; t and -t stand for the same.
FieldElement XFromPair(FieldElement u, FieldElement t)
{
    // A zero u or t would put a zero into the divisions below. If CurveRight(u) + t^2 is zero, x +
    // t and with it y become zero, which doubling t avoids. So every pair yields an x.
    if (u.IsZero()) u = FieldElement{1};
    if (t.IsZero()) t = FieldElement{1};
    if ((CurveRight(u) + t.Squared()).IsZero()) t = t + t;
    const FieldElement x = (CurveRight(u) - t.Squared()) * (t + t).Inverse();
    const FieldElement y = (x + t) * (SquareRootOfMinus3() * u).Inverse();
    const FieldElement first = u + (y + y).Squared();
    if (IsOnCurve(first)) return first;
    const FieldElement ratio = x * y.Inverse();
    const FieldElement second = (-ratio - u).Half();
    // One of the three always is on the curve.
    return IsOnCurve(second) ? second : (ratio - u).Half();
}

// Finds a t with which (u, t) stands for x. Each of the eight choices has an answer for some u only.
std::optional<FieldElement> PairForX(const FieldElement& x, const FieldElement& u, unsigned choice)
{
    FieldElement v;
    FieldElement s;
    // In both branches s is the (2y)^2 of XFromPair, and v is one of its last two candidates.
    // Without bit 1, x itself is that candidate. With it, x is the first candidate, u + s, and v
    // comes from solving a quadratic equation.
    if ((choice & 2) == 0) {
        // The last two candidates add up to -u, so the other one is -x - u. If that were on the
        // curve too, the first candidate would be as well, and decoding would take it instead of
        // x.
        if (IsOnCurve(-x - u)) return std::nullopt;
        v = x;
        s = -CurveRight(u) * (u.Squared() + u * v + v.Squared()).Inverse();
    } else {
        s = x - u;
        if (s.IsZero()) return std::nullopt;
        const FieldElement square =
            -s * (FieldElement{4} * CurveRight(u) + FieldElement{3} * s * u.Squared());
        const std::optional root = square.SquareRoot();
        // With a zero root both values of bit 0 give the same t apart from its sign, so one of
        // them is refused.
        if (!root || ((choice & 1) != 0 && root->IsZero())) return std::nullopt;
        v = (*root * s.Inverse() - u).Half();
    }
    const std::optional w = s.SquareRoot();
    if (!w) return std::nullopt;
    const FieldElement& c = SquareRootOfMinus3();
    // Bit 0 picks the factor. The sign of t is left open, since it does not change x;
    // EncodeEllSwift settles it.
    const FieldElement factor = (choice & 1) == 0 ? FieldElement{1} - c : FieldElement{1} + c;
    return *w * (u * factor.Half() + v);
}

} // namespace

std::array<unsigned char, 33> DecodeEllSwift(std::span<const unsigned char, 64> ellswift)
{
    const FieldElement u = FieldElement::FromBytes(ellswift.first<32>());
    const FieldElement t = FieldElement::FromBytes(ellswift.last<32>());
    std::array<unsigned char, 33> pubkey;
    pubkey[0] = t.IsOdd() ? 0x03 : 0x02;
    XFromPair(u, t).ToBytes(std::span{pubkey}.last<32>());
    return pubkey;
}

std::array<unsigned char, 64> EncodeEllSwift(std::span<const unsigned char, 33> pubkey,
                                             std::span<const unsigned char, 32> entropy)
{
    const FieldElement x = FieldElement::FromBytes(pubkey.last<32>());
    const bool is_odd = pubkey[0] == 0x03;
    Sha256Hasher seeded;
    seeded.Write(pubkey.data(), pubkey.size()).Write(entropy.data(), entropy.size());

    std::array<unsigned char, 64> ellswift;
    // Many draws have no answer, so this runs until one has. The hash covers key, entropy, draw
    // and attempt, so the same arguments give the same encoding.
    for (uint32_t attempt = 0;; ++attempt) {
        std::array<std::array<unsigned char, 32>, 2> draws;
        for (unsigned char draw = 0; draw < 2; ++draw) {
            std::array<unsigned char, 5> suffix{draw};
            WriteLittleEndian32(suffix.data() + 1, attempt);
            Sha256Hasher{seeded}.Write(suffix.data(), suffix.size()).Finalize(draws[draw].data());
        }
        const FieldElement u = FieldElement::FromBytes(draws[0]);
        std::optional t = PairForX(x, u, draws[1][0]);
        // The rare pairs that decoding treats specially drop out here.
        if (!t || t->IsZero() || XFromPair(u, *t) != x) continue;
        // The prime is odd, so negating a nonzero t flips its parity: 2 becomes prime - 2, which
        // is odd.
        if (t->IsOdd() != is_odd) t = -*t;
        u.ToBytes(std::span{ellswift}.first<32>());
        t->ToBytes(std::span{ellswift}.last<32>());
        CleanseMemory(&seeded, sizeof(seeded));
        return ellswift;
    }
}

bool MultiplyEllSwift(const secp256k1_context* context, std::span<unsigned char, 32> x,
                      std::span<const unsigned char, 64> theirs, std::span<const unsigned char, 32> secret)
{
    const std::array<unsigned char, 33> their_key = DecodeEllSwift(theirs);
    secp256k1_pubkey point;
    if (!secp256k1_ec_pubkey_parse(secp256k1_context_static, &point, their_key.data(), their_key.size()))
        return false;
    // By default libsecp256k1 would hash the point; this hands out the bare x, for the caller to
    // hash.
    const auto keep_x = [](unsigned char* output, const unsigned char* x32, const unsigned char*, void*) {
        std::copy_n(x32, 32, output);
        return 1;
    };
    return secp256k1_ecdh(context, x.data(), &point, secret.data(), keep_x, nullptr) == 1;
}
