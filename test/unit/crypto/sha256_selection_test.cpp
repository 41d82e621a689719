/*
 * Checks that the SHA-256 routines chosen by a mask agree with the plain ones, and that the choice
 * reports the right name. The selection holds for the whole process, so expected values are
 * computed before Select or with GenericSha256BlockTransform, and TearDown goes back to the mask
 * None. Each test then runs many inputs or blocks through the chosen routines and compares the
 * bytes.
 */
#include "crypto/processor_features.h"
#include "crypto/sha256.h"
#include "crypto/sha256_routines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

// Two full rounds of the widest routine named below, with eight ways, and one input left over.
constexpr size_t MOST_INPUTS = 17;

// Two plain passes of the hasher for every 64 bytes.
std::vector<unsigned char> DoubleHashes(const unsigned char* in, size_t inputs)
{
    std::vector<unsigned char> digests(32 * inputs);
    for (size_t i = 0; i < inputs; ++i) {
        unsigned char first[32];
        Sha256Hasher().Write(in + 64 * i, 64).Finalize(first);
        Sha256Hasher().Write(first, 32).Finalize(digests.data() + 32 * i);
    }
    return digests;
}

class Sha256SelectionTest : public testing::TestWithParam<int>
{
protected:
    std::string Select() { return SelectSha256Implementation(static_cast<Sha256ImplMask>(GetParam())); }
    // Without this the next test would compute its expected values with the routine under test.
    void TearDown() override { SelectSha256Implementation(Sha256ImplMask::None); }
};

TEST_P(Sha256SelectionTest, HashesManyInputsAsTheHasherDoes)
{
    // The extra byte lets the data begin at an odd offset, so that the routines have to cope with
    // unaligned input.
    std::vector<unsigned char> input(64 * MOST_INPUTS + 1);
    for (size_t i = 0; i < input.size(); ++i) input[i] = static_cast<unsigned char>(i * i >> 3);
    const std::vector<unsigned char> expected = DoubleHashes(input.data() + 1, MOST_INPUTS);

    Select();
    EXPECT_EQ(DoubleHashes(input.data() + 1, MOST_INPUTS), expected);
    for (size_t inputs = 0; inputs <= MOST_INPUTS; ++inputs) {
        // A marked byte on either side shows a write outside the 32 * inputs bytes of output.
        std::vector<unsigned char> apart(32 * inputs + 2, 0xee);
        DoubleSha256Blocks64(apart.data() + 1, input.data() + 1, inputs);
        EXPECT_TRUE(std::equal(apart.begin() + 1, apart.end() - 1, expected.begin())) << inputs;
        EXPECT_TRUE(apart.front() == 0xee && apart.back() == 0xee) << inputs;

        std::vector<unsigned char> in_place = input;
        // Output over input: digest 1 goes to bytes 32 to 63, which belong to input 0, so a
        // routine has to read its inputs before it stores over them.
        DoubleSha256Blocks64(in_place.data() + 1, in_place.data() + 1, inputs);
        EXPECT_TRUE(std::equal(expected.begin(), expected.begin() + 32 * inputs, in_place.begin() + 1))
            << inputs;
    }
}

TEST_P(Sha256SelectionTest, TheTransformTakesAnyNumberOfBlocks)
{
    std::vector<unsigned char> input(64 * 5 + 1, 0x5a);
    // The transform has to work from any state, not just from the usual initial one.
    uint32_t expected[8] = {1, 2, 3, 4, 5, 6, 7, 8}, one_by_one[8], at_once[8];
    std::copy_n(expected, 8, one_by_one);
    std::copy_n(expected, 8, at_once);
    GenericSha256BlockTransform(expected, input.data() + 1, 5);

    Select();
    Sha256BlockTransform(at_once, input.data() + 1, 5);
    for (size_t i = 0; i < 5; ++i) Sha256BlockTransform(one_by_one, input.data() + 1 + 64 * i, 1);
    // Zero blocks must leave the state as it is.
    Sha256BlockTransform(one_by_one, input.data(), 0);
    EXPECT_TRUE(std::equal(expected, expected + 8, at_once));
    EXPECT_TRUE(std::equal(expected, expected + 8, one_by_one));
}

// As the names below show, 1 permits SSE4, 3 adds AVX2 and 7 adds the SHA instructions.
INSTANTIATE_TEST_SUITE_P(Masks, Sha256SelectionTest, testing::Values(0, 1, 3, 7));

TEST(Sha256SelectionNameTest, NamesWhatTheProcessorAndTheCallerAllow)
{
    const ProcessorFeatures& features = GetProcessorFeatures();
    const std::string sse4 = features.sse41 ? "sse4(1way),sse41(4way)" : "standard";
    const std::string avx2 = features.avx2 ? sse4 + ",avx2(8way)" : sse4;
    // The SHA routines also need SSE4.1; if either is lacking, mask 7 falls back to the name for
    // mask 3.
    const std::string all = features.sse41 && features.sha ? "x86_shani(1way,2way)" : avx2;
    // Without the lowest bit the others have no effect, so 4 and 6 give "standard" on any
    // processor.
    const std::pair<int, std::string> cases[] = {{0, "standard"}, {4, "standard"}, {6, "standard"},
                                                 {1, sse4},       {3, avx2},       {7, all}};
    for (const auto& [mask, name] : cases) {
        EXPECT_EQ(SelectSha256Implementation(static_cast<Sha256ImplMask>(mask)), name) << mask;
    }
    // This test has no fixture to restore the selection.
    SelectSha256Implementation(Sha256ImplMask::None);
}

} // namespace
