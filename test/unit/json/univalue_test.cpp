/*
 * Checks the JSON value type from both ends: which texts the parser takes or refuses, and what the
 * writer makes of values built in code. Most tests go through Parse, then either Write the value
 * again or read it with a typed getter. Getters and changes made to the wrong type throw, while a
 * lookup that finds nothing gives a null value.
 */
#include "json/univalue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

TEST(UniValueTest, TextSurvivesReadingAndWriting)
{
    // Each text must come back byte for byte. Numbers therefore keep their spelling, so 1.10 does
    // not become 1.1, and objects keep their order and repeated names. The string case holds the
    // escapes in the form in which the writer puts them out, with the slash and é left plain.
    const std::string texts[]{
        "null",
        "true",
        "0",
        "-0",
        "1.10",
        "1e3",
        "123456789012345678901234567890",
        "\"\"",
        "[]",
        "{}",
        R"([1,"a",[null,false],{"b":{}}])",
        R"({"b":1,"a":2,"b":3})",
        R"("\"\\\b\f\n\r\t\u0001\u007f/é")",
    };
    for (const std::string& text : texts) {
        // The four blanks that JSON allows may stand on either side of the value, and they are not
        // written back.
        const std::optional<UniValue> value = UniValue::Parse(" \t\r\n" + text + " \t\r\n");
        ASSERT_TRUE(value) << text;
        EXPECT_EQ(value->Write(), text);
    }
    // The last two escapes are a surrogate pair, which must be joined into one character.
    EXPECT_EQ(UniValue::Parse(R"("\u00e9\ud83d\ude00")")->get_str(), "é😀");
}

TEST(UniValueTest, RefusesWhatIsNotOneJsonValue)
{
    // The length is given for the text with a zero byte, since a plain literal would end at that
    // byte and leave a valid "1".
    const std::string texts[]{"",
                              " ",
                              "nul",
                              "1 2",
                              "[1,]",
                              "{\"a\":1,}",
                              "{a:1}",
                              "01",
                              "+1",
                              "1.",
                              ".5",
                              "'a'",
                              "[1] x",
                              "// x\n1",
                              "\"a",
                              "\"\n\"",
                              "\"\xff\"",
                              "\"\\ud800\"",
                              std::string("1\0", 2),
                              "NaN"};
    for (const std::string& text : texts) EXPECT_FALSE(UniValue::Parse(text)) << text;
}

// Names of files and labels may hold any bytes.
TEST(UniValueTest, WritesOnlyWhatItReads)
{
    // Each byte that is not part of well-formed UTF-8 becomes one U+FFFD, so the cut-off pair e2
    // 82 gives two. The later cases are an overlong form, an encoded surrogate and a code point
    // above U+10FFFF. U+FFFF is well formed and stays.
    const std::pair<std::string, std::string> texts[]{
        {"M\xfcller", "M\ufffdller"},
        {"é€😀\u07ff\uffff", "é€😀\u07ff\uffff"},
        {"\xe2\x82", "\ufffd\ufffd"},
        {"\xc0\xaf", "\ufffd\ufffd"},
        {"\xed\xa0\x80x", "\ufffd\ufffd\ufffdx"},
        {"\xf4\x90\x80\x80", "\ufffd\ufffd\ufffd\ufffd"},
    };
    for (const auto& [text, written] : texts) {
        const auto read = UniValue::Parse(UniValue{text}.Write());
        ASSERT_TRUE(read) << text;
        EXPECT_EQ(read->get_str(), written);
    }
}

TEST(UniValueTest, ReadsOnlySoDeep)
{
    const auto nested = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_TRUE(UniValue::Parse(nested(UniValue::MAX_DEPTH)));
    EXPECT_FALSE(UniValue::Parse(nested(UniValue::MAX_DEPTH + 1)));
    // A million open brackets must be refused at the depth limit instead of using up the stack.
    EXPECT_FALSE(UniValue::Parse(std::string(1'000'000, '[')));
}

TEST(UniValueTest, IndentedFormPutsEachItemOnItsLine)
{
    EXPECT_EQ(UniValue::Parse(R"({"a":"1","b":[1,{"c":null}]})")->Write(4),
              "{\n    \"a\": \"1\",\n    \"b\": [\n        1,\n        {\n            \"c\": null\n        "
              "}\n    ]\n}");
}

TEST(UniValueTest, AnArrayMadeWhenWrittenIsLikeAnyOther)
{
    const UniValue plain = *UniValue::Parse(R"([[0,"x"],[1,"x"],[2,"x"]])");
    const auto make = [](size_t i) { return UniValue{std::vector<UniValue>{i, "x"}}; };
    // The elements come from make, which is called with an index from 0 to 2.
    UniValue made = UniValue::ArrayMadeWhenWritten({.size = 3, .text_size = 10, .make = make});
    ASSERT_TRUE(made.IsArray());
    EXPECT_EQ(made.Write(), plain.Write());
    EXPECT_EQ(made.Write(4), plain.Write(4));
    // Writing twice has not turned the value into a stored array: it still has its maker.
    EXPECT_TRUE(made.GetElementMaker());

    // The copy is taken before the change, so it must keep three elements while made grows to
    // four.
    const UniValue copy = made;
    EXPECT_EQ(made[1], plain[1]);
    made.Append(3);
    EXPECT_EQ(made.size(), 4U);
    EXPECT_EQ(copy, plain);
    EXPECT_EQ(copy.Write(), plain.Write());
}

TEST(UniValueTest, IntegersMustFitWhole)
{
    EXPECT_EQ(UniValue{std::numeric_limits<uint64_t>::max()}.get_int<uint64_t>(),
              std::numeric_limits<uint64_t>::max());
    EXPECT_EQ(UniValue{std::numeric_limits<int64_t>::min()}.get_int<int64_t>(),
              std::numeric_limits<int64_t>::min());
    EXPECT_EQ(UniValue{uint8_t{7}}.Write(), "7");
    // Passes only if read throws with this very message; returning normally counts as a failure.
    const auto expect_refused = [](const char* text, auto read) {
        try {
            read(*UniValue::Parse(text));
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), "JSON integer out of range") << text;
        }
    };
    // 1e3 and 1.0 are whole in value but are not written as integers, so they are refused like
    // 1.5. 2147483648 is one more than int32_t can hold.
    for (const char* text : {"1.5", "1e3", "1.0", "2147483648"}) {
        expect_refused(text, [](const UniValue& value) { return value.get_int<int32_t>(); });
    }
    expect_refused("65536", [](const UniValue& value) { return value.get_int<uint16_t>(); });
    expect_refused("-1", [](const UniValue& value) { return value.get_int<uint64_t>(); });
}

TEST(UniValueTest, RealNumbersKeepSixteenDigits)
{
    // Seventeen digits would show this as 0.10000000000000001.
    EXPECT_EQ(UniValue{0.1}.Write(), "0.1");
    EXPECT_EQ(UniValue{4.656542373906925e-10}.Write(), "4.656542373906925e-10");
    EXPECT_EQ(UniValue{1.0}.Write(), "1");
    // JSON has no way to write NaN, so it becomes null.
    EXPECT_TRUE(UniValue{std::nan("")}.IsNull());
    EXPECT_EQ(UniValue::Parse("1.25e2")->get_real(), 125);
}

TEST(UniValueTest, WrongTypeIsNamed)
{
    const UniValue object = *UniValue::Parse(R"({"a":"1"})");
    try {
        object["a"].get_int<int>();
        FAIL();
    } catch (const UniValue::type_error& error) {
        EXPECT_STREQ(error.what(), "JSON value of type string is not of expected type number");
    }
    // A missing name gives null, and it is reading that null as a string that throws.
    EXPECT_THROW(object["missing"].get_str(), UniValue::type_error);
    EXPECT_THROW(UniValue{}.Append(1), UniValue::type_error);
    EXPECT_THROW(UniValue::Array().Set("a", 1), UniValue::type_error);
}

TEST(UniValueTest, SetReplacesInPlaceAndAddDoesNotLook)
{
    UniValue object = UniValue::Object();
    object.Add("a", 1);
    object.Add("b", "x");
    object.Set("a", true);
    object.Set("c", UniValue::Array());
    object.Add("b", 2);
    // Set changed the first "a" where it stood and appended "c", which was new. Add appended a
    // second "b" without looking for the first.
    EXPECT_EQ(object.Write(), R"({"a":true,"b":"x","c":[],"b":2})");
    // Lookup by name finds the first of two equal names; the second can be reached by its index,
    // 3. An index past the end gives null.
    EXPECT_EQ(object["b"], UniValue{"x"});
    EXPECT_EQ(object[3], UniValue{2});
    EXPECT_TRUE(object[4].IsNull());
    EXPECT_EQ(object.Find("d"), nullptr);
}

} // namespace
