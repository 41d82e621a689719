#include "system/random.h"

#include "system/entropy_sources.h"
#include "system/fast_random.h"
#include "test/unit/system/captured_log.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <numeric>

using namespace std::chrono_literals;

namespace {

TEST(RandomPool, IsSeededOnceAndFedFromTheEnvironment)
{
    GlobalLog().ActivateCategory(LogCategory::RAND);
    const CapturedLog log;
    std::array<unsigned char, 32> first{};
    std::array<unsigned char, 32> second{};
    FillRandomBytes(first);
    FillStrongRandomBytes(second);
    EXPECT_NE(first, second);
    MixPeriodicEntropy();
    MixEventIntoRng(7);
    GlobalLog().DeactivateCategory(LogCategory::RAND);

    const std::string text{log.Text()};
    const std::string startup{"bytes of environment data into RNG\n"};
    EXPECT_NE(text.find(startup), text.npos);
    EXPECT_EQ(text.find(startup), text.rfind(startup));
    EXPECT_NE(text.find("Feeding 48 bytes of dynamic environment data into RNG\n"), text.npos);
}

TEST(RandomPool, GivesAtMost32Bytes)
{
    std::array<unsigned char, 33> bytes;
    EXPECT_DEATH(FillRandomBytes(bytes), "num <= 32");
    FillRandomBytes({});
}

TEST(RandomPool, TheSelfTestWantsEveryByteToMove)
{
    EXPECT_TRUE(RandomSelfTest());
    EXPECT_FALSE(FillsEveryByte([](std::span<unsigned char, 32> out) {
        std::ranges::fill(out, 1);
        out[17] = 0;
    }));
}

TEST(FastRandom, ADeterministicGeneratorIsTheKeystreamOfTheZeroKey)
{
    EXPECT_EQ(FastRandomGenerator{true}.Rand64(), 0x903df1a0ade0b876);
    FastRandomGenerator bits{true};
    // The low bits come first, and none is lost between draws.
    EXPECT_EQ(bits.RandBits(60), 0x03df1a0ade0b876u);
    const uint64_t across = bits.RandBits(8);
    EXPECT_EQ(across & 0xf, 0x9u);
    FastRandomGenerator words{true};
    words.Rand64();
    const uint64_t second = words.Rand64();
    EXPECT_EQ(across >> 4, second & 0xf);
    EXPECT_EQ(bits.RandBits(0), 0u);
    EXPECT_EQ(bits.RandBits(60), second >> 4);
    EXPECT_NE(FastRandomGenerator{}.Rand64(), FastRandomGenerator{}.Rand64());
}

TEST(FastRandom, DrawsBelowABoundAreUniform)
{
    FastRandomGenerator random{true};
    std::array<int, 5> counts{};
    for (int i = 0; i < 50'000; ++i) ++counts.at(random.UniformBelow(counts.size()));
    for (const int count : counts) EXPECT_NEAR(count, 10'000, 500);
    FastRandomGenerator untouched{true};
    EXPECT_EQ(untouched.UniformBelow(1), 0u);
    EXPECT_EQ(untouched.Rand64(), 0x903df1a0ade0b876);
    EXPECT_LT(random.UniformBelow((uint64_t{1} << 63) + 1), (uint64_t{1} << 63) + 1);
}

TEST(FastRandom, EveryOrderIsEquallyLikely)
{
    FastRandomGenerator random{true};
    std::map<std::string, int> counts;
    for (int i = 0; i < 24'000; ++i) {
        std::string letters{"abcd"};
        Shuffle(letters.begin(), letters.end(), random);
        ++counts[letters];
    }
    EXPECT_EQ(counts.size(), 24u);
    for (const auto& [letters, count] : counts) EXPECT_NEAR(count, 1'000, 200) << letters;
}

TEST(FastRandom, WaitingTimesHaveTheirMean)
{
    EXPECT_EQ(ExponentialFromUniform(2'047), 0.0);
    EXPECT_NEAR(ExponentialFromUniform(uint64_t{1} << 63), 0.693147180559945, 1e-15);
    EXPECT_NEAR(ExponentialFromUniform(UINT64_MAX), 36.7368, 1e-4);
    FastRandomGenerator random{true};
    EXPECT_EQ(random.RandExponentialDuration(0s), 0s);
    std::chrono::microseconds total{0};
    for (int i = 0; i < 20'000; ++i)
        total += random.RandExponentialDuration(std::chrono::microseconds{1'000'000});
    EXPECT_NEAR(total.count() / 20'000.0, 1'000'000, 40'000);
}

} // namespace
