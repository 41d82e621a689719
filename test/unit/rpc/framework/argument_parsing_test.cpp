/*
 * Feeds the helpers that turn JSON arguments into typed values with good and bad input, and
 * compares the errors as code and message in one string. ErrorOf runs a callable and returns that
 * string, which is empty when nothing was thrown. Many cases sit on the last accepted value and
 * the first refused one, and some inputs have two faults at once to fix which is reported.
 */
#include "rpc/framework/argument_parsing.h"

#include "test/unit/rpc/framework/thrown_error.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace {

UniValue Json(const char* text) { return UniValue::Parse(text).value(); }

// A compressed key: 66 hex digits, which make 33 bytes.
constexpr const char* KEY = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";

} // namespace

TEST(ArgumentParsing, AmountsStayWithinTheMoneySupply)
{
    EXPECT_EQ(AmountFromUniValue(Json("0.00000001")), 1);
    EXPECT_EQ(AmountFromUniValue(Json("\"1e-8\"")), 1);
    // The second argument is the number of decimals: 1.5 with three of them is 1,500 units, while
    // the default of eight makes one unit 0.00000001.
    EXPECT_EQ(AmountFromUniValue(Json("1.5"), 3), 1500);
    // This is the upper limit and is itself allowed; the second case below is one unit more. The
    // first case fails for its ninth decimal, which is refused rather than rounded.
    EXPECT_EQ(AmountFromUniValue(Json("231000000")), 23'100'000'000'000'000);
    const struct {
        const char* value;
        const char* error;
    } cases[]{
        {"0.000000001", "-3 Invalid amount"},
        {"231000000.00000001", "-3 Amount out of range"},
        {"-1", "-3 Amount out of range"},
        {"true", "-3 Amount is not a number or string"},
    };
    for (const auto& [value, error] : cases) {
        EXPECT_EQ(ErrorOf([text = value] { AmountFromUniValue(Json(text)); }), error) << value;
    }
    // The limit of one coin is excluded, so the highest rate accepted is one unit below it.
    EXPECT_EQ(FeeRateFromUniValue(Json("0.99999999")).FeePerKvB(), 99'999'999);
    EXPECT_EQ(ErrorOf([] { FeeRateFromUniValue(Json("1")); }),
              "-8 Fee rates larger than or equal to 1ZEMT/kvB are not accepted");
}

TEST(ArgumentParsing, HashesAreCheckedForLengthFirst)
{
    // These digits are both too short and not hexadecimal, and the length is what gets reported.
    // With one more z the length is right and the other fault shows.
    const std::string digits(63, 'z');
    EXPECT_EQ(ErrorOf([&] { ParseHashValue(digits, "txid"); }),
              "-8 txid must be of length 64 (not 63, for '" + digits + "')");
    EXPECT_EQ(ErrorOf([&] { ParseHashValue(digits + "z", "txid"); }),
              "-8 txid must be hexadecimal string (not '" + digits + "z')");
    // A missing hash is a type error of the JSON value, not an RPC error. A number in place of hex
    // text is treated as an empty string, hence the empty quotes in the message below.
    EXPECT_THROW(ParseHashField(Json("{}"), "txid"), UniValue::type_error);
    EXPECT_EQ(ErrorOf([] { ParseHexField(Json(R"({"hex":5})"), "hex"); }),
              "-8 hex must be hexadecimal string (not '')");
    EXPECT_EQ(ParseHexValue("00ff", "x"), (std::vector<unsigned char>{0, 255}));
}

TEST(ArgumentParsing, PublicKeysMustBeOnTheCurve)
{
    EXPECT_TRUE(HexToPublicKey(KEY).IsCompressed());
    EXPECT_EQ(ErrorOf([] { HexToPublicKey("xy"); }), "-5 Pubkey \"xy\" must be a hex string");
    EXPECT_EQ(ErrorOf([] { HexToPublicKey("02"); }),
              "-5 Pubkey \"02\" must have a length of either 33 or 65 bytes");
    // The result still has 33 bytes and passes the length check, but 04 is the prefix of a key of
    // 65 bytes, so the validity check refuses it.
    const std::string wrong = "04" + std::string{KEY}.substr(2);
    EXPECT_EQ(ErrorOf([&] { HexToPublicKey(wrong); }),
              "-5 Pubkey \"" + wrong + "\" must be cryptographically valid.");
}

TEST(ArgumentParsing, RangesHoldAtMostAMillionPositions)
{
    const auto range = [](const char* text) { return ParseDescriptorRangeValue(Json(text)); };
    // A single number is the end of a range that starts at 0.
    EXPECT_EQ(range("5"), (std::pair<int64_t, int64_t>{0, 5}));
    EXPECT_EQ(range("[3,3]"), (std::pair<int64_t, int64_t>{3, 3}));
    // Both ends are included, so this is exactly 1,000,000 positions, and an end of 1,000,000 is
    // one too many.
    EXPECT_EQ(range("[0,999999]").second, 999'999);
    // An end has to fit in 31 bits, so 2147483648, which is 2^31, is the first refused. A lone -1
    // is also an end, not a begin, and gets the same message.
    const struct {
        const char* value;
        const char* error;
    } cases[]{
        {"[2,1]", "-8 Range specified as [begin,end] must not have begin after end"},
        {"[-1,5]", "-8 Range should be greater or equal than 0"},
        {"-1", "-8 End of range is too high"},
        {"2147483648", "-8 End of range is too high"},
        {"[0,1000000]", "-8 Range is too large"},
        {"[1,2,3]", "-8 Range must be specified as end or as [begin,end]"},
        {"\"5\"", "-8 Range must be specified as end or as [begin,end]"},
    };
    for (const auto& [value, error] : cases) {
        EXPECT_EQ(ErrorOf([&, text = value] { range(text); }), error) << value;
    }
}

TEST(ArgumentParsing, SmallChoicesAreChecked)
{
    // A missing value takes the default in the second argument; true counts as 1, but just where
    // the third argument allows booleans.
    EXPECT_EQ(ParseVerbosityValue({}, 1, false), 1);
    EXPECT_EQ(ParseVerbosityValue(true, 0, true), 1);
    EXPECT_EQ(ErrorOf([] { ParseVerbosityValue(true, 0, false); }),
              "-3 Verbosity was boolean but only integer allowed");
    // Both bounds are included: 1008 passes as its own maximum, and 0 is the first value below the
    // range.
    EXPECT_EQ(ParseConfirmationTarget(1008, 1008), 1008);
    EXPECT_EQ(ErrorOf([] { ParseConfirmationTarget(0, 1008); }),
              "-8 Invalid conf_target, must be between 1 and 1008");
    EXPECT_EQ(ParseSighashName({}), 0);
    // ALL is 1 and ANYONECANPAY is 128, together 129. Names are matched with their case, so "all"
    // is refused.
    EXPECT_EQ(ParseSighashName("ALL|ANYONECANPAY"), 129);
    EXPECT_EQ(ErrorOf([] { ParseSighashName("all"); }), "-8 'all' is not a valid sighash parameter.");
    // A text passed along replaces the standard message of the error; without one, as in the next
    // check, the standard message is used.
    EXPECT_EQ(JSONRPCTxSubmitErrorObject(TxSubmitError::MEMPOOL_REJECTED, "why").Write(),
              R"({"code":-26,"message":"why"})");
    EXPECT_EQ(JSONRPCPsbtErrorObject(PsbtErrorCode::MISSING_INPUTS).Write(),
              R"({"code":-25,"message":"Inputs missing or spent"})");
}

TEST(ArgumentParsing, ObjectsAreHeldToTheirTable)
{
    using Type = UniValue::Type;
    // An empty entry, as for b, accepts a value of any type.
    const std::map<std::string, ExpectedValueType> table{{"a", {Type::Number}}, {"b", {}}};
    const auto check = [&](const char* object, bool allow_null, bool strict) {
        return ErrorOf([&] { CheckObjectKeyTypes(Json(object), table, allow_null, strict); });
    };
    EXPECT_EQ(check(R"({"a":1,"b":"any"})", false, true), "");
    // This object lacks a and has an unknown x, and the missing key is reported first. Allowing
    // nulls excuses the missing key, and x is then refused only in strict mode.
    EXPECT_EQ(check(R"({"x":1})", false, true), "-3 Missing a");
    EXPECT_EQ(check(R"({"x":1})", true, true), "-3 Unexpected key x");
    EXPECT_EQ(check(R"({"x":1})", true, false), "");
    // Allowing nulls does not loosen the types: a key that is present still has to match its
    // entry.
    EXPECT_EQ(check(R"({"a":"1"})", true, false),
              "-3 JSON value of type string for field a is not of expected type number");
}
