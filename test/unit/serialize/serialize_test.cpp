/*
 * Pins the byte layout of the encoders and decoders by comparing hex strings. Encoded writes a
 * value into a fresh stream and gives its bytes as hex, FromHex goes the other way, and FailureOf
 * turns a stream failure into text that a table can hold. The integer tests look at the last value
 * of one length and the first of the next. Later tests turn to containers, the memory they take
 * while reading, parameters carried by the stream and packed doubles.
 */
#include "serialize/serialize.h"

#include "serialize/packed_double.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "util/uint256.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <functional>
#include <string>

namespace {

std::string Encoded(const auto& value)
{
    DataStream stream;
    stream << value;
    return BytesToHex(stream);
}

DataStream FromHex(std::string_view hex) { return DataStream{ParseHexBytes(hex)}; }

// What the failure says, without the part that the standard library adds.
std::string FailureOf(const std::function<void()>& action)
{
    // An action that ends without a failure gives "none", while an exception of another type
    // passes through and fails the test. If the suffix is absent, rfind returns npos and substr
    // keeps the whole text.
    try {
        action();
    } catch (const std::ios_base::failure& failure) {
        const std::string text = failure.what();
        return text.substr(0, text.rfind(": iostream error"));
    }
    return "none";
}

TEST(CompactSize, TakesTheShortestForm)
{
    // Up to 252 the value is its own byte. Above that a marker fd, fe or ff announces 2, 4 or 8
    // little-endian bytes, so 65'536 is fe followed by 00 00 01 00.
    const struct {
        uint64_t n;
        std::string hex;
    } cases[] = {
        {252, "fc"},
        {253, "fdfd00"},
        {65'535, "fdffff"},
        {65'536, "fe00000100"},
        {4'294'967'295, "feffffffff"},
        {4'294'967'296, "ff0000000001000000"},
    };
    for (const auto& [n, hex] : cases) {
        EXPECT_EQ(Encoded(FieldAs<CompactSizeFormatter<>>(n)), hex);
        DataStream stream = FromHex(hex);
        // False lifts the size limit, without which the two largest values here would be refused.
        EXPECT_EQ(ReadCompactSize(stream, false), n);
        EXPECT_EQ(CompactSizeLength(n), hex.size() / 2);
    }
}

TEST(CompactSize, RefusesWhatIsNotCanonicalOrTooLarge)
{
    // The first three store 252, 65'535 and 4'294'967'295 one form longer than needed. The size
    // limit is 40'000'000, or 0x02625a00: that value passes and the next one fails. In the last
    // row the marker promises two bytes and only one follows.
    const struct {
        std::string hex;
        std::string failure;
    } cases[] = {
        {"fdfc00", "non-canonical ReadCompactSize()"},
        {"feffff0000", "non-canonical ReadCompactSize()"},
        {"ffffffffff00000000", "non-canonical ReadCompactSize()"},
        {"fe005a6202", "none"},
        {"fe015a6202", "ReadCompactSize(): size too large"},
        {"fd01", "DataStream::read(): end of data"},
    };
    for (const auto& [hex, failure] : cases) {
        // Dereferencing the unique_ptr makes an lvalue of a temporary stream, which lives until
        // the call is over.
        EXPECT_EQ(FailureOf([&] { ReadCompactSize(*std::make_unique<DataStream>(FromHex(hex))); }), failure)
            << hex;
    }
    DataStream stream = FromHex("fe015a6202");
    EXPECT_EQ(ReadCompactSize(stream, false), 40'000'001U);

    uint16_t index;
    EXPECT_EQ(FailureOf([&] { FromHex("fe00000100") >> FieldAs<CompactSizeFormatter<>>(index); }),
              "CompactSize exceeds limit of type");
}

TEST(VarInt, EveryValueHasOneEncoding)
{
    // A byte holds seven bits, and its high bit says that another follows. At each such step one
    // is added to the value, so no number has two forms: 80 00 is (0 + 1) * 128 + 0 = 128, and 80
    // 7f is (0 + 1) * 128 + 127 = 255.
    const struct {
        uint64_t n;
        std::string hex;
    } cases[] = {
        {0, "00"},
        {127, "7f"},
        {128, "8000"},
        {255, "807f"},
        {256, "8100"},
        {16'383, "fe7f"},
        {16'384, "ff00"},
        {16'511, "ff7f"},
        {65'535, "82fe7f"},
        {4'294'967'295, "8efefefe7f"},
        {~uint64_t{0}, "80fefefefefefefefe7f"},
    };
    for (const auto& [n, hex] : cases) {
        EXPECT_EQ(Encoded(FieldAs<VarIntFormatter>(n)), hex);
        DataStream stream = FromHex(hex);
        EXPECT_EQ(ReadVarInt<uint64_t>(stream), n);
    }
}

TEST(VarInt, StopsAtTheTypesLimit)
{
    uint64_t wide;
    FromHex("8efefeff00") >> FieldAs<VarIntFormatter>(wide);
    EXPECT_EQ(wide, 4'294'967'296U);
    int32_t number;
    FromHex("86fefefe7f") >> FieldAs<VarIntFormatter>(number);
    EXPECT_EQ(number, 2'147'483'647);

    uint32_t narrow;
    const std::string too_large = "ReadVarInt(): size too large";
    // These inputs are the limits of the three types plus one. For int32_t, 86fefefe7f is the
    // maximum and 86fefeff00 the next number.
    EXPECT_EQ(FailureOf([&] { FromHex("8efefeff00") >> FieldAs<VarIntFormatter>(narrow); }), too_large);
    EXPECT_EQ(FailureOf([&] { FromHex("86fefeff00") >> FieldAs<VarIntFormatter>(number); }), too_large);
    EXPECT_EQ(FailureOf([&] { FromHex("80fefefefefefefeff00") >> FieldAs<VarIntFormatter>(wide); }),
              too_large);
}

TEST(Fields, AskForTheirOwnEncodings)
{
    EXPECT_EQ(Encoded(FieldAs<CustomUintFormatter<6>>(0xFFFF'FFFF'FFFF)), "ffffffffffff");
    EXPECT_EQ(FailureOf([] { Encoded(FieldAs<CustomUintFormatter<6>>(uint64_t{1} << 48)); }),
              "CustomUintFormatter value out of range");
    uint16_t port = 7777;
    EXPECT_EQ(Encoded(FieldAs<CustomUintFormatter<2, std::endian::big>>(port)), "1e61");
    FromHex("0102") >> FieldAs<CustomUintFormatter<2, std::endian::big>>(port);
    EXPECT_EQ(port, 0x0102);

    // The writer keeps the low 32 bits of the seconds and does not fail, so 0x1'0000'0002 becomes
    // 2. The reader takes the field as unsigned, so ffffffff is a late time and not one second
    // before the epoch.
    std::chrono::system_clock::time_point time{std::chrono::seconds{0x1'0000'0002}};
    EXPECT_EQ(Encoded(FieldAs<SecondsFormatter<uint32_t>>(time)), "02000000");
    FromHex("ffffffff") >> FieldAs<SecondsFormatter<uint32_t>>(time);
    EXPECT_EQ(time.time_since_epoch(), std::chrono::seconds{0xFFFFFFFF});

    std::string agent;
    FromHex("03616263") >> FieldAs<LimitedStringFormatter<3>>(agent);
    EXPECT_EQ(agent, "abc");
    EXPECT_EQ(FailureOf([&] { FromHex("0461626364") >> FieldAs<LimitedStringFormatter<3>>(agent); }),
              "String length limit exceeded");
}

TEST(Containers, AreWrittenInOrderAndReadBack)
{
    const std::map<std::string, int64_t> map{{"b", -1}, {"a", 2}};
    EXPECT_EQ(Encoded(map), "02"
                            "0161"
                            "0200000000000000"
                            "0162"
                            "ffffffffffffffff");
    std::map<std::string, int64_t> read;
    FromHex(Encoded(map)) >> read;
    EXPECT_EQ(read, map);

    // Of two entries with one key the first stays.
    std::map<uint8_t, bool> repeated;
    // A count of 3, then pairs of key and value. The value byte 05 reads as true, and the later
    // false for key 5 is dropped.
    FromHex("03"
            "0505"
            "0500"
            "0701") >>
        repeated;
    EXPECT_EQ(repeated, (std::map<uint8_t, bool>{{5, true}, {7, true}}));

    EXPECT_EQ(Encoded(std::set<uint16_t>{258, 1}), "02"
                                                   "0100"
                                                   "0201");
    EXPECT_EQ(Encoded(std::pair{std::string{"k"}, std::vector<uint32_t>{1}}), "016b"
                                                                              "0101000000");
    EXPECT_EQ(GetSerializedSize(std::string(253, 'x')), 256U);
}

// A source that never ends but counts what was read.
struct EndlessSource {
    size_t left;
    void read(std::span<unsigned char> bytes)
    {
        if (bytes.size() > left) throw std::ios_base::failure("dry");
        left -= bytes.size();
    }
};

TEST(Containers, TakeNoMemoryFarAheadOfTheData)
{
    EndlessSource source{6'000'000};
    std::vector<unsigned char> bytes;
    // The source delivers zeros only in the sense that it leaves them; so the length comes from a real
    // stream.
    struct {
        DataStream head = FromHex("fe001bb700");
        EndlessSource& rest;
        void read(std::span<unsigned char> target)
        {
            if (head.empty()) {
                rest.read(target);
            } else {
                head.read(target);
            }
        }
    } twelve_million{.rest = source};
    EXPECT_THROW(Unserialize(twelve_million, bytes), std::ios_base::failure);
    // The length announces 12'000'000 bytes and the source has half of them. A reader that resized
    // up front would exceed this bound.
    EXPECT_LE(bytes.capacity(), 10'000'000U);

    std::vector<uint256> hashes;
    EXPECT_THROW(FromHex("fe005a6202") >> hashes, std::ios_base::failure);
    // Of 40'000'000 announced hashes none arrives. The bound is 5'000'000 bytes at 32 bytes a
    // hash.
    EXPECT_LE(hashes.capacity(), 156'250U);
}

// Counts how often a container takes memory.
template <typename T>
struct CountingAllocator : std::allocator<T> {
    static inline int allocations = 0;

    T* allocate(size_t count)
    {
        ++allocations;
        return std::allocator<T>::allocate(count);
    }
};

// Millions of empty items fit into one message.
TEST(Containers, LongListsAreMovedFewTimes)
{
    using Item = std::vector<unsigned char>;
    DataStream stream = FromHex("fec0c62d00"); // 3,000,000
    stream.write(std::vector<unsigned char>(3'000'000));
    std::vector<Item, CountingAllocator<Item>> items;
    stream >> items;
    EXPECT_EQ(items.size(), 3'000'000U);
    // Growing by doubling from a single item would take more than twenty.
    EXPECT_LE(CountingAllocator<Item>::allocations, 8);
}

struct Outer {
    int value;
};
struct Inner : Outer {
    int more;
};
struct NeedsParams {
    int seen = 0;
    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        sink << ParamsOf<Outer>(sink).value;
    }
};

TEST(Parameters, TheNearestRecordThatFitsWins)
{
    // Inner derives from Outer, so a search for an Outer accepts it and sees its base part with
    // the value 2. An int does not fit, and the search goes past it to the record further out.
    static constexpr Outer OUTER{1};
    static constexpr Inner INNER{{2}, 3};
    static constexpr int UNRELATED = 9;
    EXPECT_EQ(Encoded(WithParams(OUTER, NeedsParams{})), "01000000");
    EXPECT_EQ(Encoded(WithParams(OUTER, WithParams(INNER, NeedsParams{}))), "02000000");
    EXPECT_EQ(Encoded(WithParams(INNER, WithParams(UNRELATED, NeedsParams{}))), "02000000");
}

TEST(PackedDouble, IsTheBitPatternWithOneKindOfNan)
{
    const struct {
        double value;
        uint64_t bits;
    } cases[] = {
        {0.0, 0},
        {-0.0, 0x8000000000000000},
        {1.0, 0x3FF0000000000000},
        {-2.0, 0xC000000000000000},
        {INFINITY, 0x7FF0000000000000},
        {std::numeric_limits<double>::denorm_min(), 1},
    };
    for (const auto& [value, bits] : cases) {
        // The bits are compared because 0.0 == -0.0 holds for the values and would hide a lost
        // sign.
        EXPECT_EQ(PackDouble(value), bits);
        EXPECT_EQ(PackDouble(UnpackDouble(bits)), bits);
    }
    // Both the sign and the payload of a NaN are dropped, so different NaNs end up as the same
    // bytes.
    EXPECT_EQ(PackDouble(-NAN), 0x7FF8000000000000U);
    EXPECT_EQ(PackDouble(UnpackDouble(0xFFF8000000000001)), 0x7FF8000000000000U);
}

} // namespace
