/*
 * Checks method descriptions from their construction to the handling of a call: faulty
 * descriptions are refused when made, arguments are counted, type-checked and filled with
 * defaults, and results are compared with their documentation. Method builds a description, Call
 * sends JSON parameters through HandleRequest, and FailedCheck reduces a failed internal check to
 * its expression so that a test can name the rule that was broken. The last test switches a
 * process-wide option on and has to switch it off again.
 */
#include "rpc/framework/method_description.h"

#include "test/unit/rpc/framework/short_names.h"

#include "common/args.h"
#include "util/checks.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

namespace {

// Without a handler, a method serves only for its description or for calls that are turned down
// before a handler is needed.
RPCHelpMan Method(std::vector<RPCArg> args, RPCHelpMan::Handler handler = {},
                  RPCResultSet results = RPCResult{Result::UNCHECKED, "", ""})
{
    return {"method", "", std::move(args), std::move(results), RPCExampleText{""}, std::move(handler)};
}

UniValue Call(const RPCHelpMan& method, const char* params)
{
    JSONRPCRequest request;
    request.params = UniValue::Parse(params).value();
    return method.HandleRequest(request);
}

// The check that a faulty description fails; nothing for a sound one.
std::string FailedCheck(const std::function<void()>& make)
{
    // Only failed internal checks are caught; any other exception passes through to the test.
    try {
        make();
    } catch (const NonFatalCheckError& error) {
        const std::string text = error.what();
        // Keeps what stands between the first colon with a space and the end of that line: "bug: n
        // > 0" followed by a newline and a location gives "n > 0".
        const size_t start = text.find(": ") + 2;
        return text.substr(start, text.find('\n') - start);
    }
    return "";
}

} // namespace

TEST(RPCHelpMan, FaultyDescriptionsFailWhenTheyAreMade)
{
    const RPCArg a{"a", Arg::NUM, REQUIRED, ""};
    // Builds an options object with one inner argument, whose name may repeat that of a positional
    // argument only if also_positional is set.
    const auto options = [](const char* name, bool also_positional) {
        return RPCArg{"options",
                      Arg::OBJ_NAMED_PARAMS,
                      OPTIONAL,
                      "",
                      {{name, Arg::NUM, OPTIONAL, "", RPCArgSettings{.also_positional = also_positional}}}};
    };
    EXPECT_EQ(FailedCheck([&] { Method({a, options("a", true)}); }), "");
    // Every alias counts as a name, so the a in x|a collides with the first argument.
    EXPECT_EQ(FailedCheck([&] {
                  Method({a, {"x|a", Arg::NUM, OPTIONAL, ""}});
              }),
              "!(param_type & POSITIONAL)");
    EXPECT_EQ(FailedCheck([&] {
                  Method({a, options("a", false)});
              }),
              "!(param_type & POSITIONAL) || inner.m_opts.also_positional");
    // A default written as a string suits only string, hex and amount arguments. The same "6" is
    // therefore refused for a number and accepted for an amount.
    EXPECT_EQ(FailedCheck([] {
                  Method({{"n", Arg::NUM, RPCArg::Default{"6"}, ""}});
              }),
              "type == RPCArg::Type::STR || type == RPCArg::Type::STR_HEX || type == RPCArg::Type::AMOUNT");
    EXPECT_EQ(FailedCheck([] { Method({{"n", Arg::AMOUNT, RPCArg::Default{"6"}, ""}}); }), "");
    // One check covers both directions: an array without an inner description fails, and so does a
    // string that has one.
    EXPECT_EQ(FailedCheck([] { RPCResult(Result::ARR, "", ""); }), "inner_needed != m_inner.empty()");
    EXPECT_EQ(FailedCheck([] {
                  RPCResult(Result::STR, "", "", {{Result::STR, "", ""}});
              }),
              "inner_needed != m_inner.empty()");
    // The constructor that takes a condition first demands that it is not empty.
    EXPECT_EQ(FailedCheck([] { RPCResult("", Result::STR, "", ""); }), "!m_cond.empty()");
}

TEST(RPCHelpMan, AWrongNumberOfArgumentsIsAnsweredWithTheHelp)
{
    const RPCHelpMan optional_last =
        Method({{"a", Arg::NUM, REQUIRED, ""}, {"b", Arg::NUM, REQUIRED, ""}, {"c", Arg::NUM, OPTIONAL, ""}});
    const RPCHelpMan optional_first = Method({{"a", Arg::NUM, OPTIONAL, ""}, {"b", Arg::NUM, REQUIRED, ""}});
    // Only optional arguments at the end may be left out. With c last, 2 or 3 arguments are
    // accepted; with the optional a ahead of the required b, a still needs its place and only 2
    // will do.
    for (size_t count = 0; count <= 4; ++count) {
        EXPECT_EQ(optional_last.AcceptsArgCount(count), count == 2 || count == 3) << count;
        EXPECT_EQ(optional_first.AcceptsArgCount(count), count == 2) << count;
    }
    try {
        Call(optional_last, "[1]");
        // Reached only if the call returns normally, which would otherwise pass unnoticed.
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_EQ(error.what(), optional_last.HelpText());
    }
}

TEST(RPCHelpMan, WrongTypesAreNamedByPosition)
{
    const RPCHelpMan method = Method({{"height", Arg::NUM, REQUIRED, ""},
                                      {"amount", Arg::AMOUNT, REQUIRED, ""},
                                      {"verbosity|verbose", Arg::NUM, RPCArg::Default{1}, ""}},
                                     [](const RPCCall&) { return UniValue{true}; });
    // An amount may come as a string, and null stands for an argument left out, so neither counts
    // as a wrong type.
    EXPECT_EQ(Call(method, R"([1,"2",null])"), UniValue{true});
    try {
        // The amount given as a number is accepted too, so only places 1 and 3 are reported, both
        // in a single error. Positions in the message count from 1.
        Call(method, R"(["x",1,true])");
        FAIL();
    } catch (const UniValue& error) {
        EXPECT_EQ(error["code"].get_int<int>(), RPC_TYPE_ERROR);
        EXPECT_EQ(
            error["message"].get_str(),
            "Wrong type passed:\n{\n"
            "    \"Position 1 (height)\": \"JSON value of type string is not of expected type number\",\n"
            "    \"Position 3 (verbosity|verbose)\": \"JSON value of type bool is not of expected type "
            "number\"\n}");
    }
}

TEST(RPCHelpMan, ArgumentsAreReadWithTheirDefaults)
{
    const RPCHelpMan method =
        Method({{"count|number", Arg::NUM, RPCArg::Default{6}, ""},
                {"name", Arg::STR, OPTIONAL, ""},
                {"flag", Arg::BOOL, OPTIONAL, ""}},
               [](const RPCCall& call) -> UniValue {
                   // An absent string comes back as a null pointer and an absent bool as an empty
                   // optional, so both must be tested before use.
                   const std::string* name = call.OptionalArg<std::string>("name");
                   const std::optional<bool> flag = call.OptionalArg<bool>("flag");
                   // Asking for a default that the description does not declare is a programming
                   // error and fails a check, whether or not the caller passed a value.
                   EXPECT_EQ(FailedCheck([&] { call.ArgOrDefault<std::string>("name"); }),
                             "required || std::holds_alternative<RPCArg::Default>(param.m_fallback)");
                   // Access by name fills in the declared default as well, so both ways of reading
                   // count agree even for an empty call.
                   EXPECT_EQ(call["count"].get_int<int64_t>(), call.ArgOrDefault<int64_t>("count"));
                   EXPECT_EQ(call["name"].IsNull(), name == nullptr);
                   // A dash marks an absent value: [7,null,false] gives 7, a dash and 0, since
                   // false is printed as a number.
                   return std::to_string(call.ArgOrDefault<uint8_t>("count")) + (name ? *name : "-") +
                          (flag ? std::to_string(*flag) : "-");
               });
    EXPECT_EQ(Call(method, "[]"), UniValue{"6--"});
    EXPECT_EQ(Call(method, R"([null,"x"])"), UniValue{"6x-"});
    EXPECT_EQ(Call(method, R"([7,null,false])"), UniValue{"7-0"});
    // 256 is one more than uint8_t can hold, so reading it throws instead of wrapping to 0.
    EXPECT_THROW(Call(method, "[256]"), std::runtime_error);
}

TEST(RPCHelpMan, EveryNameOfAnArgumentIsListed)
{
    const RPCHelpMan method = Method({{"x|y", Arg::STR_HEX, REQUIRED, ""},
                                      {"opts",
                                       Arg::OBJ_NAMED_PARAMS,
                                       OPTIONAL,
                                       "",
                                       {{"p", Arg::STR, OPTIONAL, ""}, {"q", Arg::NUM, OPTIONAL, ""}}}});
    // The flag is true for names that can only be given by name. Inner options are listed ahead of
    // the object that holds them.
    EXPECT_EQ(method.ArgNameList(), (RPCArgNames{{"x|y", false}, {"p", true}, {"q", true}, {"opts", false}}));
    // Each alias gets its own row, and p and q carry the position of opts, which is 1. The final
    // flag is true for string types, here x, y and p.
    EXPECT_EQ(method.ArgConversionMap().Write(),
              R"([["method",0,"x",true],["method",0,"y",true],["method",1,"opts",false],)"
              R"(["method",1,"p",true],["method",1,"q",false]])");
}

TEST(RPCResult, ReportsWhatItsDescriptionDoesNotSay)
{
    // TypeCheck gives true for a match and otherwise an object that maps each offending key or
    // array index to its complaint.
    const RPCResult object{
        Result::OBJ, "", "", {{Result::NUM, "n", ""}, {Result::STR, "s", /*is_optional=*/true, ""}}};
    const RPCResult list{Result::ARR, "", "", {{Result::NUM, "", ""}}};
    const RPCResult map{Result::OBJ_MAP, "", "", {{Result::BOOL, "key", ""}}};
    // An ellipsis inside an object admits keys that are not described.
    const RPCResult open{Result::OBJ, "", "", {{Result::ELLIPSIS, "", ""}}};
    const struct {
        const RPCResult& description;
        const char* value;
        const char* report;
    } cases[]{
        {object, R"({"n":1})", "true"},
        {object, R"({"s":1,"k":2})",
         R"({"k":"key returned that was not in doc","n":"key missing, despite not being optional in doc",)"
         R"("s":"returned type is number, but declared as string in doc"})"},
        {list, "[1,\"a\"]", R"({"1":"returned type is string, but declared as number in doc"})"},
        {list, "[]", "true"},
        {map, R"({"a":true,"b":1})", R"({"b":"returned type is number, but declared as bool in doc"})"},
        {open, R"({"anything":1})", "true"},
    };
    for (const auto& [description, value, report] : cases) {
        EXPECT_EQ(description.TypeCheck(UniValue::Parse(value).value()).Write(), report) << value;
    }
}

TEST(RPCHelpMan, ResultsAreCheckedOnRequest)
{
    const RPCHelpMan::Handler five = [](const RPCCall&) { return UniValue{5}; };
    const RPCHelpMan wrong = Method({}, five, RPCResult{Result::STR, "", ""});
    // The handler returns a number where a string is documented; with the option off, the value
    // passes through unchecked.
    EXPECT_EQ(Call(wrong, "[]"), UniValue{5});
    g_process_args.ForceOption("-rpcdoccheck", "1");
    EXPECT_THROW(Call(wrong, "[]"), std::runtime_error);
    // Where several results are documented, matching one is enough: 5 fails a but fits b.
    EXPECT_EQ(
        Call(Method({}, five, {RPCResult{"a", Result::STR, "", ""}, RPCResult{"b", Result::NUM, "", ""}}),
             "[]"),
        UniValue{5});
    // The option belongs to the whole process, so leaving it on would change how later tests run.
    g_process_args.ForceOption("-rpcdoccheck", "0");
}
