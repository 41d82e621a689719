/*
 * Checks that key paths are read from text, written back and ordered as parts of key origins.
 */
#include "keys/key_path.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

// The top bit of a step marks it as hardened.
constexpr uint32_t HARD = 0x80000000;

TEST(KeyPath, TextsGiveTheStepsTheyName)
{
    using Steps = std::vector<uint32_t>;
    // Steps{} means accepted with no steps, {} means refused. 2147483648 without a mark already
    // has the top bit, so it equals 0'. 4294967296 no longer fits in 32 bits.
    const std::vector<std::pair<std::string_view, std::optional<Steps>>> cases{
        {"m", Steps{}},
        {"", Steps{}},
        {"m/", Steps{}},
        {"m/0'/1/2'", Steps{HARD, 1, HARD | 2}},
        {"0/1", Steps{0, 1}},
        {"m/007", Steps{7}},
        {"m/2147483648", Steps{HARD}},
        {"m/4294967295'", Steps{0xffffffff}},
        {"m/1h", {}},
        {"m/1''", {}},
        {"m/'1", {}},
        {"m/'", {}},
        {"m//1", {}},
        {"/1", {}},
        {"/", {}},
        {"m/m", {}},
        {"1/m", {}},
        {"m/+1", {}},
        {"m/ 1", {}},
        {"m/-1", {}},
        {"m/4294967296", {}},
    };
    for (const auto& [text, expected] : cases) {
        Steps steps;
        EXPECT_EQ(ParseKeyPathString(text, steps), expected.has_value()) << text;
        if (expected) {
            EXPECT_EQ(steps, *expected) << text;
        }
    }
}

TEST(KeyPath, HardenedStepsAreWrittenInEitherStyle)
{
    EXPECT_EQ(KeyPathToString({HARD, 1}, true), "m/0'/1");
    EXPECT_EQ(KeyPathToString({HARD, 1}, false), "m/0h/1");
    EXPECT_EQ(FormatKeyPathSteps({}, true), "");
}

TEST(KeyPath, OriginsOrderByFingerprintThenByLength)
{
    // A shorter path comes first, so {HARD} precedes {0, 0} despite its larger step. The last
    // origin has no steps, but its fingerprint decides first, and 0x80 must count as 128, not as a
    // negative byte.
    const std::vector<KeyOrigin> ascending{
        {{0, 0, 0, 1}, {1}}, {{0, 0, 0, 1}, {HARD}}, {{0, 0, 0, 1}, {0, 0}}, {{0, 0, 0, 0x80}, {}}};
    EXPECT_TRUE(std::is_sorted(ascending.begin(), ascending.end()));
    EXPECT_LT(ascending[0], ascending[1]);
    EXPECT_LT(ascending[1], ascending[2]);
    EXPECT_LT(ascending[2], ascending[3]);
}

} // namespace
