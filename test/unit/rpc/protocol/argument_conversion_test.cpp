/*
 * Checks how words from a command line become the parameters of an RPC call. A table of methods
 * and parameters decides which words are parsed as JSON; the rest stay strings. One conversion
 * goes by position and gives an array, the other splits name=value and gives an object.
 */
#include "rpc/protocol/argument_conversion.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace {

// The words given for a method, and the JSON text expected from them.
struct Call {
    const char* method;
    std::vector<std::string> args;
    const char* params;
};

TEST(ArgumentConversion, ByPositionTheTableDecidesWhatIsJson)
{
    // Method names are matched with their case, so GetBlockHash is not in the table and keeps its
    // string. For echojson the table ends at index 9, and the eleventh word stays text.
    const Call calls[]{
        {"getblockhash", {"1000"}, "[1000]"},
        {"echo", {"1", "2"}, R"(["1","2"])"},
        {"GetBlockHash", {"1000"}, R"(["1000"])"},
        {"send", {"{}", "6", "unset", "1.5", "{}"}, R"([{},6,"unset",1.5,{}])"},
        {"getblock", {"00", "true"}, R"(["00",true])"},
        {"echojson",
         {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "10"},
         R"([0,1,2,3,4,5,6,7,8,9,"10"])"},
    };
    for (const auto& [method, args, params] : calls) {
        EXPECT_EQ(ConvertRPCArgs(method, args).Write(), params);
    }
}

TEST(ArgumentConversion, NamedArgumentsBecomeMembers)
{
    // Words are split at the first equals sign, so label keeps x=y. A repeated name takes the last
    // value but the first place. Words without a name are gathered in args, even next to a member
    // given that name.
    const Call calls[]{
        {"sendtoaddress",
         {"address=a", "amount=0.1", "label=x=y", "amount=0.2"},
         R"({"address":"a","amount":0.2,"label":"x=y"})"},
        {"nosuch", {"x", "y=1", "z"}, R"({"y":"1","args":["x","z"]})"},
        // Positions count the words without a name.
        {"getblockhash", {"a=1", "7"}, R"({"a":"1","args":[7]})"},
        {"echo", {"args=[1]", "2"}, R"({"args":"[1]","args":["2"]})"},
        {"fundrawtransaction",
         {"feeRate=1", "add_inputs=true", "=3"},
         R"({"feeRate":1,"add_inputs":true,"":"3"})"},
    };
    for (const auto& [method, args, params] : calls) {
        EXPECT_EQ(ConvertNamedRPCArgs(method, args).Write(), params);
    }
}

TEST(ArgumentConversion, WhatShouldBeJsonMustBe)
{
    // The hint about commas is added only where the text has one.
    for (const auto& [text, reason] :
         {std::pair{"1 2", "Error parsing JSON: 1 2"},
          {"1,5", "Error parsing JSON: 1,5 (write numbers with a decimal point and without commas)"}}) {
        try {
            ConvertRPCArgs("getblockhash", {text});
            FAIL();
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    }
}

} // namespace
