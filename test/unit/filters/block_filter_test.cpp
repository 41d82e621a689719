/*
 * Checks Golomb-coded sets and the block filters built on them. CodedSet and Paying make sets and
 * transactions from short lists, so the tests can compare exact encodings, look elements up and
 * feed in malformed bytes. The filter tests then fix which scripts of a block and of its undo data
 * enter the set, and how a filter is stored and named.
 */
#include "filters/block_filter.h"

#include "crypto/siphash.h"
#include "filters/bit_codes.h"
#include "serialize/hash.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <array>
#include <span>

namespace {

using Bytes = std::vector<unsigned char>;

GolombCodedSetFilter CodedSet(const GolombCodedSetParams& params, const std::vector<Bytes>& elements)
{
    // The spans only point into `elements`, which has to live until the set is built.
    const std::vector<std::span<const unsigned char>> spans{elements.begin(), elements.end()};
    return {params, spans};
}

Bytes BytesOf(const CScript& script) { return {script.begin(), script.end()}; }

TransactionRef Paying(const std::vector<CScript>& scripts)
{
    // One input without content, and one output of value 1 for each script in the given order.
    CMutableTransaction tx;
    tx.vin.resize(1);
    for (const CScript& script : scripts) tx.vout.emplace_back(1, script);
    return MakeTransactionRef(tx);
}

TEST(GolombCodedSet, CodesDifferencesInAFewBits)
{
    // The value of an element of a set of one is its hash, scaled to the range 0 to 7.
    const GolombCodedSetParams params{.m_P = 2, .m_M = 8};
    // The top three bits of the hash are the value for a range of 8, so the loop looks for an
    // element with the value 5.
    Bytes element{0};
    while (SipHasher{0, 0}.Write(element).Finalize() >> 61 != 5) ++element[0];
    // The count 01 comes first. With two remainder bits 5 = 1 * 4 + 1 is coded as quotient 10 and
    // remainder 01, filled up with zeros to 1001 0000, which is 0x90.
    EXPECT_EQ(BytesToHex(CodedSet(params, {element}).EncodedBytes()), "0190");
    EXPECT_EQ(BytesToHex(CodedSet(params, {}).EncodedBytes()), "00");
    EXPECT_EQ(BytesToHex(GolombCodedSetFilter{params}.EncodedBytes()), "00");
}

TEST(GolombCodedSet, CountsEqualValuesButNotEqualElements)
{
    // With M = 1 four elements have values from 0 to 3, so that some of many sets share one.
    const GolombCodedSetParams params{.m_P = 1, .m_M = 1};
    for (unsigned char i = 0; i < 50; ++i) {
        const Bytes same{i, 1};
        // `same` stands there twice but is one element, so four remain; elements that merely share
        // a value still count apart.
        const GolombCodedSetFilter set = CodedSet(params, {{i, 0}, same, {i, 2}, same, {i, 3}});
        ASSERT_EQ(set.ElementCount(), 4);
        // Equal values have a difference of 0, which the decoding check has to accept.
        EXPECT_NO_THROW(GolombCodedSetFilter(params, set.EncodedBytes(), /*skip_decode_check=*/false));
        EXPECT_TRUE(set.MatchOne(same));
    }
}

TEST(GolombCodedSet, FindsWhatItHoldsAndHardlyAnythingElse)
{
    const GolombCodedSetParams params{.m_sip_k0 = 1, .m_sip_k1 = 2, .m_P = 19, .m_M = 784'931};
    std::vector<Bytes> elements;
    FilterElementSet strangers;
    for (unsigned char i = 0; i < 200; ++i) {
        elements.push_back({i});
        // Two bytes against one in the set, so no stranger is an element.
        strangers.insert({i, i});
    }
    const GolombCodedSetFilter set = CodedSet(params, elements);
    for (const Bytes& element : elements) {
        EXPECT_TRUE(set.MatchOne(element));
        EXPECT_TRUE(set.MatchAny({{0, 1, 2}, element, {0xff, 0xff}}));
    }
    // Each stranger hits a value by chance about once in 784,931 times. The keys are fixed, so the
    // result is the same in each run.
    EXPECT_FALSE(set.MatchAny(strangers));
    EXPECT_FALSE(set.MatchAny({}));
    EXPECT_FALSE(CodedSet(params, {}).MatchOne(elements[0]));
}

TEST(GolombCodedSet, RefusesMalformedBytes)
{
    const GolombCodedSetParams params{.m_P = 2, .m_M = 8};
    // Compare with 0190, the valid set of one element: 01 alone lacks its bits, and fd0100 is the
    // same count 1 in three bytes.
    for (const std::string_view hex : {
             "", "01",             // too short
             "fd010090",           // the count in a longer form than it needs
             "feff5b620200000000", // 40,000,255 elements
             "019000",             // a byte too many
         }) {
        EXPECT_THROW(GolombCodedSetFilter(params, ParseHexBytes(hex), false), std::ios_base::failure) << hex;
    }
    // Without the decoding check the byte too many goes unnoticed, and the count is still read.
    EXPECT_EQ(
        GolombCodedSetFilter(params, ParseHexBytes("019000"), /*skip_decode_check=*/true).ElementCount(), 1);
}

TEST(BlockFilter, CodesAKnownBlock)
{
    const uint256 block_hash{"47f56596a23f141a5135385a50c968bba4e074111cc9446680933921307d8b5a"};
    const Bytes script =
        ParseHexBytes("502078630624d93a988e3f6e87924045f6bce335b8e9fe61fab0494f0d57c5e54191");
    const BlockFilter filter{BlockFilterType::BASIC, block_hash, ParseHexBytes("016a0730"), false};
    // The SipHash keys come from the block hash, so the set has to be rebuilt with the filter's
    // own parameters to give the same bytes.
    EXPECT_EQ(BytesToHex(CodedSet(filter.CodedSet().GetParameters(), {script}).EncodedBytes()), "016a0730");
    EXPECT_EQ(filter.NextHeader({}).GetHex(),
              "ab36784c307948b440a089986c99d4ebd53272d441113ad85cf754ff02a530c5");

    DataStream stream;
    stream << filter;
    // The type as one byte, the block hash, then the length 04 and the four bytes of the set.
    EXPECT_EQ(BytesToHex(stream), "00" + BytesToHex(block_hash) + "04016a0730");
}

TEST(BlockFilter, HoldsScriptsPaidToAndSpentFrom)
{
    const CScript paid = CScript{} << OP_1, spent = CScript{} << OP_2, data = CScript{} << OP_RETURN << OP_3,
                  spent_data = CScript{} << OP_RETURN << OP_4;
    CBlock block;
    block.vtx = {Paying({paid, data, {}}), Paying({paid, spent})};
    CBlockUndo undo;
    // One entry for two transactions: the first one in a block is the coinbase, which spends no
    // coins.
    undo.transactions.resize(1);
    for (const CScript& script : {spent, spent_data, CScript{}}) {
        undo.transactions[0].spent_coins.emplace_back(CTxOut{1, script}, 1, false);
    }
    const BlockFilter filter{BlockFilterType::BASIC, block, undo};
    const GolombCodedSetFilter& set = filter.CodedSet();
    // `paid` occurs twice and `spent` both as output and as spent coin, yet each counts once. An
    // OP_RETURN script is left out as an output but kept as a spent coin, and empty scripts are
    // left out on both sides.
    EXPECT_EQ(set.ElementCount(), 3);
    for (const CScript& script : {paid, spent, spent_data}) EXPECT_TRUE(set.MatchOne(BytesOf(script)));
    EXPECT_FALSE(set.MatchOne(BytesOf(data)));

    // Nothing is left to enter the set, so only the count 0 is encoded.
    block.vtx = {Paying({data, {}})};
    EXPECT_EQ(BytesToHex(BlockFilter(BlockFilterType::BASIC, block, {}).EncodedBytes()), "00");
}

TEST(BlockFilter, TypesHaveNames)
{
    EXPECT_EQ(FilterTypeName(BlockFilterType::BASIC), "basic");
    // An unknown type gets an empty name here, whereas building a filter of it throws.
    EXPECT_EQ(FilterTypeName(BlockFilterType{1}), "");
    EXPECT_EQ(FilterTypeFromName("basic"), BlockFilterType::BASIC);
    EXPECT_FALSE(FilterTypeFromName("Basic"));
    EXPECT_EQ(ListFilterTypeNames(), "basic");
    EXPECT_THROW(BlockFilter(BlockFilterType{1}, CBlock{}, {}), std::invalid_argument);
}

} // namespace
