/*
 * Checks ML-DSA-87 keys, signatures and verification on two levels. MakeKeys, SignWith and
 * VerifyWith call the internal functions with a chosen implementation, a fixed seed and constant
 * randomness, so that results repeat and the AVX2 and AVX-512 forms can be compared with the
 * portable one. The parameterized tests run once for each form and are skipped where the processor
 * lacks it. The tests on MLDSASignatureTest start from one portable signature and pass changed
 * hints, sizes, seeds and contexts to the functions that take no implementation.
 */
#include "crypto/mldsa87.h"
#include "crypto/mldsa87_implementation.h"
#include "crypto/processor_features.h"
#include "crypto/sha256.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

// The standard puts two bytes before the message: 0 for a message that is not hashed beforehand,
// then the length of the context, here 0.
constexpr unsigned char EMPTY_CONTEXT_PREFIX[2] = {0, 0};
// The signature ends with 75 bytes of hint positions and 8 counts, one for each row: 75 + 8 = 83.
constexpr size_t HINT_POSITIONS = MLDSA87_SIGNATURE_SIZE - 83, HINT_COUNTS = MLDSA87_SIGNATURE_SIZE - 8;

// Shortens keys and signatures to 32 bytes, so that the tests can state the expected ones in a
// line.
std::string HashOf(const Bytes& bytes)
{
    unsigned char hash[32];
    Sha256Hasher().Write(bytes.data(), bytes.size()).Finalize(hash);
    return BytesToHex(hash);
}

// Both vectors have their full size from the start, which the spans of fixed extent rely on:
// first<N>() needs at least N bytes. The spans point into the vectors, so the pair has to outlive
// them and keep its sizes.
struct KeyPair {
    Bytes public_key = Bytes(MLDSA87_PUBLIC_KEY_SIZE);
    Bytes secret_key = Bytes(MLDSA87_SECRET_KEY_SIZE);

    std::span<const unsigned char, MLDSA87_PUBLIC_KEY_SIZE> Public() const
    {
        return std::span{public_key}.first<MLDSA87_PUBLIC_KEY_SIZE>();
    }
    std::span<const unsigned char, MLDSA87_SECRET_KEY_SIZE> Secret() const
    {
        return std::span{secret_key}.first<MLDSA87_SECRET_KEY_SIZE>();
    }
};

// The pair of the seed that counts up from `first`.
KeyPair MakeKeys(const MLDSAImplementation& implementation, unsigned char first = 0)
{
    unsigned char seed[32];
    // With `first` = 10 the seed holds the bytes 10 to 41.
    std::iota(std::begin(seed), std::end(seed), first);
    KeyPair keys;
    MLDSAKeyPairFromSeed(std::span{keys.public_key}.first<MLDSA87_PUBLIC_KEY_SIZE>(),
                         std::span{keys.secret_key}.first<MLDSA87_SECRET_KEY_SIZE>(), seed, implementation);
    return keys;
}

Bytes SignWith(const MLDSAImplementation& implementation, const KeyPair& keys, const Bytes& message)
{
    // Signing mixes in these 32 bytes. Held constant, they make the signature depend on key and
    // message alone, without which forms could not be compared byte for byte.
    const unsigned char rnd[32] = {};
    Bytes signature(MLDSA87_SIGNATURE_SIZE);
    size_t length = 0;
    MLDSASignInternal(std::span{signature}.first<MLDSA87_SIGNATURE_SIZE>(), length, message,
                      EMPTY_CONTEXT_PREFIX, rnd, keys.Secret(), implementation);
    EXPECT_EQ(length, MLDSA87_SIGNATURE_SIZE);
    return signature;
}

// The internal function returns 0 for a valid signature. The prefix has to be the one SignWith
// used, since it is part of what is signed.
bool VerifyWith(const MLDSAImplementation& implementation, const KeyPair& keys, const Bytes& message,
                const Bytes& signature)
{
    return MLDSAVerifyInternal(signature, message, EMPTY_CONTEXT_PREFIX, keys.Public(), implementation) == 0;
}

// The name also ends the name of the test, so it has to be unique and made of characters that
// GoogleTest allows there.
struct Form {
    std::string name;
    const MLDSAImplementation* implementation;
    bool available;
};

class MLDSAFormTest : public testing::TestWithParam<Form>
{
protected:
    void SetUp() override
    {
        // A skip in SetUp keeps the test body from running, so no instruction is reached that the
        // processor does not know.
        if (!GetParam().available) GTEST_SKIP() << "the processor lacks " << GetParam().name;
    }
    // Bound when the fixture is constructed, before SetUp, which does no harm: taking a reference
    // runs none of the form's code.
    const MLDSAImplementation& m_form = *GetParam().implementation;
};

TEST_P(MLDSAFormTest, GivesTheExpectedKeysAndSignature)
{
    const KeyPair keys = MakeKeys(m_form);
    EXPECT_EQ(HashOf(keys.public_key), "91dc389cfaa01470b7f66eee45a4ae9026d154817c754dfe22298b3fa241ffcd");
    EXPECT_EQ(HashOf(keys.secret_key), "764d1fdfd21cd58426bd26a6f508772392560330a51337c9047305ba6e05360c");
    const Bytes message(32);
    const Bytes signature = SignWith(m_form, keys, message);
    EXPECT_EQ(HashOf(signature), "66f5acff51da6d20ee62ebdabc6906f9b6896fb2744709f5843fac49beecb5ce");
    EXPECT_TRUE(VerifyWith(m_form, keys, message, signature));
}

// Over many keys and messages, so that rare turns of the samplers and of signing are met.
TEST_P(MLDSAFormTest, AgreesWithThePortableFormByteForByte)
{
    // The seeds start from 10 to 39 and the messages have 0 to 29 bytes, so the first round signs
    // an empty message.
    for (int i = 0; i < 30; ++i) {
        const KeyPair keys = MakeKeys(m_form, 10 + i), expected = MakeKeys(MLDSA_PORTABLE, 10 + i);
        ASSERT_EQ(keys.public_key, expected.public_key) << i;
        ASSERT_EQ(keys.secret_key, expected.secret_key) << i;
        const Bytes message(i, 7);
        const Bytes signature = SignWith(m_form, keys, message);
        ASSERT_EQ(signature, SignWith(MLDSA_PORTABLE, keys, message)) << i;
        ASSERT_TRUE(VerifyWith(m_form, keys, message, signature)) << i;
        // Each signature is verified by both forms, so a fault in one verifier cannot hide behind
        // its own signer.
        ASSERT_TRUE(VerifyWith(MLDSA_PORTABLE, keys, message, signature)) << i;
    }
}

TEST_P(MLDSAFormTest, AnyChangeMakesASignatureInvalid)
{
    KeyPair keys = MakeKeys(m_form);
    const Bytes message(32, 5);
    const Bytes signature = SignWith(m_form, keys, message);
    // Steps of 13 reach from the front of the signature into its hints. As 13 is odd, the changed
    // bit runs through all eight places: 0, 5, 2, 7, 4, 1, 6, 3.
    for (size_t byte = 0; byte < signature.size(); byte += 13) {
        Bytes changed = signature;
        changed[byte] ^= 1 << byte % 8;
        EXPECT_FALSE(VerifyWith(m_form, keys, message, changed)) << byte;
    }
    // Next the signature stays whole and one other input changes: the message, the key pair, then
    // a single bit of the public key.
    EXPECT_FALSE(VerifyWith(m_form, keys, Bytes(32, 4), signature));
    EXPECT_FALSE(VerifyWith(m_form, MakeKeys(m_form, 1), message, signature));
    keys.public_key.back() ^= 0x80;
    EXPECT_FALSE(VerifyWith(m_form, keys, message, signature));
}

// The portable form counts as available everywhere and so is never skipped; the others depend on
// the processor that runs the test.
INSTANTIATE_TEST_SUITE_P(Forms, MLDSAFormTest,
                         testing::Values(Form{"portable", &MLDSA_PORTABLE, true},
                                         Form{"avx2", &MLDSA_AVX2, GetProcessorFeatures().avx2},
                                         Form{"avx512", &MLDSA_AVX512, GetProcessorFeatures().avx512}),
                         [](const auto& info) { return info.param.name; });

// The order of the members matters: they are initialized as declared, and the signature needs the
// keys and the message. GoogleTest builds a new fixture for each test, so a test may spoil
// m_signature freely.
class MLDSASignatureTest : public testing::Test
{
protected:
    const KeyPair m_keys = MakeKeys(MLDSA_PORTABLE);
    const Bytes m_message = Bytes(32);
    Bytes m_signature = SignWith(MLDSA_PORTABLE, m_keys, m_message);

    bool Verify() const { return MLDSA87Verify(m_keys.public_key, m_message, m_signature); }
};

// Each case writes the same hints in a second way, or none at all.
TEST_F(MLDSASignatureTest, HintsHaveOneEncoding)
{
    // Without this start, the refusals below could have another cause than the changed hints.
    ASSERT_TRUE(Verify());
    const Bytes original = m_signature;
    // Both pointers are used again after each restore, so m_signature has to keep its storage;
    // assigning a vector of equal size needs no new one.
    unsigned char* const positions = m_signature.data() + HINT_POSITIONS;
    unsigned char* const counts = m_signature.data() + HINT_COUNTS;
    // Two hints in row 0 make positions[0] and positions[1] neighbours in one row, whose order is
    // fixed. They also keep counts[0] - 1 below from wrapping around.
    ASSERT_GE(counts[0], 2) << "the case needs two hints in one row";
    // Fewer than 75 hints leave positions[74] unused, and unused positions have to be zero.
    ASSERT_LT(counts[7], 75);

    std::swap(positions[0], positions[1]);
    EXPECT_FALSE(Verify()) << "descending positions";
    m_signature = original;
    positions[1] = positions[0];
    EXPECT_FALSE(Verify()) << "equal positions";
    m_signature = original;
    positions[74] = 1;
    EXPECT_FALSE(Verify()) << "a byte behind the last position";
    m_signature = original;
    counts[7] = 76;
    EXPECT_FALSE(Verify()) << "more positions than there is room for";
    m_signature = original;
    // The counts are running totals over the rows, so none may be below the one before: if row 0
    // ends at 4, row 1 cannot end at 3.
    counts[1] = counts[0] - 1;
    EXPECT_FALSE(Verify()) << "a falling count";
}

TEST_F(MLDSASignatureTest, WrongSizesAreRefusedAndLeaveOutputsAlone)
{
    for (const int difference : {-1, 1}) {
        Bytes key = m_keys.public_key, signature = m_signature;
        // The int -1 becomes the largest size_t, and the sum wraps around to one byte less.
        key.resize(key.size() + difference);
        signature.resize(signature.size() + difference);
        EXPECT_FALSE(MLDSA87Verify(key, m_message, m_signature));
        EXPECT_FALSE(MLDSA87Verify(m_keys.public_key, m_message, signature));

        // One marked byte in each output shows whether a refused call has written to it.
        Bytes public_key{1}, secret_key{2}, output{3}, secret = m_keys.secret_key;
        secret.resize(secret.size() + difference);
        EXPECT_FALSE(MLDSA87KeyGenFromSeed(Bytes(32 + difference), public_key, secret_key));
        EXPECT_FALSE(MLDSA87Sign(secret, m_message, output));
        EXPECT_EQ(public_key, Bytes{1});
        EXPECT_EQ(secret_key, Bytes{2});
        EXPECT_EQ(output, Bytes{3});
    }
}

TEST_F(MLDSASignatureTest, AKeyShowsItsSeed)
{
    Bytes seed(32, 9), public_key, secret_key;
    ASSERT_TRUE(MLDSA87KeyGenFromSeed(seed, public_key, secret_key));
    EXPECT_TRUE(MLDSA87SeedFitsKey(seed, public_key));
    // Changes the last byte, so that a comparison which stops early would be noticed.
    seed[31] ^= 1;
    EXPECT_FALSE(MLDSA87SeedFitsKey(seed, public_key));
    EXPECT_FALSE(MLDSA87SeedFitsKey({}, public_key));
    EXPECT_FALSE(MLDSA87SeedFitsKey(seed, {}));
}

TEST_F(MLDSASignatureTest, TwoSignaturesOfOneMessageDifferAndBothVerify)
{
    Bytes first, second;
    // Unlike SignWith, this call is given no randomness and draws its own, so two signatures of
    // the same empty message differ.
    ASSERT_TRUE(MLDSA87Sign(m_keys.secret_key, {}, first));
    ASSERT_TRUE(MLDSA87Sign(m_keys.secret_key, {}, second));
    EXPECT_NE(first, second);
    EXPECT_TRUE(MLDSA87Verify(m_keys.public_key, {}, first));
    EXPECT_TRUE(MLDSA87Verify(m_keys.public_key, {}, second));
}

TEST_F(MLDSASignatureTest, AContextIsPartOfWhatIsSigned)
{
    const Bytes context{'c'};
    Bytes signature(MLDSA87_SIGNATURE_SIZE);
    // A view of `signature`, so what MLDSASignHedged writes is what the checks below read.
    const std::span output = std::span{signature}.first<MLDSA87_SIGNATURE_SIZE>();
    size_t length = 0;
    ASSERT_EQ(MLDSASignHedged(output, length, m_message, context, m_keys.Secret()), 0);
    EXPECT_EQ(MLDSAVerifyWithContext(signature, m_message, context, m_keys.Public()), 0);
    EXPECT_EQ(MLDSAVerifyWithContext(signature, m_message, {}, m_keys.Public()), -1);
    // The length of a context has to fit into one byte, so 255 is the most and 256 is refused,
    // both in signing and in verifying.
    EXPECT_EQ(MLDSASignHedged(output, length, m_message, Bytes(256), m_keys.Secret()), -1);
    EXPECT_EQ(MLDSAVerifyWithContext(m_signature, m_message, Bytes(256), m_keys.Public()), -1);
}

} // namespace
