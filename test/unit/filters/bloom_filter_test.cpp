/*
 * Checks the hash function against fixed values, then a filter for what it keeps, its size limits
 * and its matching of transactions, and last the rolling filter that forgets. Filters come from
 * the constructor, or from Received, which passes raw fields through a stream to get sizes of its
 * own choosing. Matching a transaction may also write to the filter, so the order of calls within
 * a test matters.
 */
#include "filters/bloom_filter.h"

#include "filters/rolling_bloom_filter.h"
#include "serialize/streams.h"
#include "util/byte_order.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <array>

namespace {

std::vector<unsigned char> BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

std::array<unsigned char, 4> Key(uint32_t number)
{
    std::array<unsigned char, 4> key;
    WriteLittleEndian32(key.data(), number);
    return key;
}

CScript Script(std::string_view hex)
{
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    return {bytes.begin(), bytes.end()};
}

// The filter that a peer would send.
BloomFilter Received(size_t bytes, uint32_t hash_functions)
{
    DataStream stream;
    // No bit is set in the data, and the sizes bypass what the constructor would choose.
    stream << std::vector<unsigned char>(bytes) << hash_functions << uint32_t{0} << uint8_t{0};
    BloomFilter filter;
    stream >> filter;
    return filter;
}

TEST(MurmurHash, GivesThePublishedValues)
{
    EXPECT_EQ(MurmurHash3(0, {}), 0U);
    EXPECT_EQ(MurmurHash3(0xFBA4C795, {}), 0x6A396F08U);
    EXPECT_EQ(MurmurHash3(0, BytesOf("test")), 0xBA6BD213U);
    EXPECT_EQ(MurmurHash3(0x9747B28C, BytesOf("Hello, world!")), 0x24884CBAU);
    EXPECT_EQ(MurmurHash3(0x9747B28C, BytesOf("The quick brown fox jumps over the lazy dog")), 0x2FA826CDU);
}

TEST(BloomFilter, KeepsWhatIsInsertedAndLittleElse)
{
    BloomFilter filter{1000, 0.01, 5, BloomFilter::UPDATE_NONE};
    for (uint32_t number = 0; number < 1000; ++number) filter.Insert(Key(number));
    int false_positives = 0;
    for (uint32_t number = 0; number < 1000; ++number) {
        EXPECT_TRUE(filter.Contains(Key(number)));
        false_positives += filter.Contains(Key(number + 1000));
    }
    // At a rate of 0.01 about 10 of the 1000 absent keys should match, so 30 leaves a wide margin.
    EXPECT_LT(false_positives, 30);
}

TEST(BloomFilter, SizesAreLimited)
{
    EXPECT_TRUE(Received(36000, 50).IsWithinSizeLimits());
    EXPECT_FALSE(Received(36001, 50).IsWithinSizeLimits());
    EXPECT_FALSE(Received(36000, 51).IsWithinSizeLimits());
    // By the usual formula this many elements at this rate need about 24 million bytes, so the
    // constructor has to cap the size. The extra parentheses keep the macro from splitting its
    // argument at the commas.
    EXPECT_TRUE((BloomFilter{10'000'000, 0.0001, 0, 0}.IsWithinSizeLimits()));
    // With no bytes there is no bit to look at, and the answer is yes even for a key that was
    // never inserted.
    EXPECT_TRUE(Received(0, 1).Contains(Key(1)));
}

TEST(BloomFilter, MatchedOutputsAreFollowedAsTheFlagsSay)
{
    const std::string hash(40, 'a');
    const std::string key = "02" + std::string(64, 'b');
    struct Case {
        uint8_t flags;
        std::string output_script;
        bool follows;
    };
    // The scripts pay to a key (21...ac), to a key hash (76a914...88ac) and to one key of one
    // (5121...51ae). The flag value 3 matches but follows nothing, even where UPDATE_PUBKEY_ONLY
    // would.
    const std::vector<Case> cases{
        {BloomFilter::UPDATE_NONE, "21" + key + "ac", false},
        {BloomFilter::UPDATE_ALL, "76a914" + hash + "88ac", true},
        {BloomFilter::UPDATE_PUBKEY_ONLY, "76a914" + hash + "88ac", false},
        {BloomFilter::UPDATE_PUBKEY_ONLY, "21" + key + "ac", true},
        {BloomFilter::UPDATE_PUBKEY_ONLY, "5121" + key + "51ae", true},
        {3, "21" + key + "ac", false},
    };
    for (const Case& test : cases) {
        BloomFilter filter{10, 0.000001, 0, test.flags};
        filter.Insert(ParseHexBytes(hash));
        filter.Insert(ParseHexBytes(key));
        CMutableTransaction paying;
        // This output pushes no data, so the match is at index 1 and the filter has to learn that
        // index, not simply 0.
        paying.vout.emplace_back(1, Script("51"));
        paying.vout.emplace_back(1, Script(test.output_script));
        const COutPoint output{paying.GetHash(), 1};
        CMutableTransaction spending;
        spending.vin.emplace_back(output);

        // The spending transaction is unknown until the paying one has been seen, so this check
        // must come first.
        EXPECT_FALSE(filter.IsRelevantAndUpdate(CTransaction{spending}));
        EXPECT_TRUE(filter.IsRelevantAndUpdate(CTransaction{paying}));
        EXPECT_EQ(filter.ContainsOutpoint(output), test.follows) << test.output_script;
        EXPECT_EQ(filter.IsRelevantAndUpdate(CTransaction{spending}), test.follows) << test.output_script;
    }
}

TEST(BloomFilter, InputsMatchByTheirScripts)
{
    BloomFilter filter{10, 0.000001, 0, BloomFilter::UPDATE_ALL};
    filter.Insert(ParseHexBytes("aabbcc"));
    CMutableTransaction transaction;
    transaction.vin.emplace_back(COutPoint{{}, 1}, Script("51"
                                                          "03aabbcc"));
    EXPECT_TRUE(filter.IsRelevantAndUpdate(CTransaction{transaction}));
    // Nothing is looked for behind a push that is cut off.
    transaction.vin[0].scriptSig = Script("05"
                                          "03aabbcc");
    // The 05 announces five bytes and only four follow, so aabbcc is not found although it stands
    // there.
    EXPECT_FALSE(filter.IsRelevantAndUpdate(CTransaction{transaction}));
}

TEST(RollingBloomFilter, RemembersTheLastKeysOnly)
{
    RollingBloomFilter filter{100, 0.000001};
    for (uint32_t number = 0; number < 1000; ++number) {
        filter.Insert(Key(number));
        // The bound keeps number - back from wrapping below zero: for number 3 it checks the keys
        // 3 to 0.
        for (uint32_t back = 0; back <= std::min(number, 100U); ++back)
            ASSERT_TRUE(filter.Contains(Key(number - back))) << number << " " << back;
        // Keys 101 to 149 insertions back may be present or gone; the test leaves that open.
        if (number >= 150) {
            ASSERT_FALSE(filter.Contains(Key(number - 150))) << number;
        }
    }
    filter.Reset();
    for (uint32_t number = 0; number < 1000; ++number) EXPECT_FALSE(filter.Contains(Key(number)));
}

} // namespace
