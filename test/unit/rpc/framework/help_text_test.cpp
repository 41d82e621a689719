/*
 * Compares the help text rendered from method descriptions with literal strings, so spacing,
 * commas and column widths are all part of what is checked. Help builds a method named m from the
 * given arguments, results and examples and renders it; FirstLine cuts the signature line from
 * that text. The remaining tests cover the command-line and curl examples and the list of script
 * type names.
 */
#include "rpc/framework/help_text.h"

#include "test/unit/rpc/framework/short_names.h"

#include <gtest/gtest.h>

namespace {

// The default result type UNCHECKED adds no Result section, which lets a test look at the
// arguments alone. The blanks around the description D are trimmed in the output.
std::string Help(std::vector<RPCArg> args, RPCResultSet results = RPCResult{Result::UNCHECKED, "", ""},
                 std::string examples = "")
{
    return RPCHelpMan{"m", " D\n", std::move(args), std::move(results), RPCExampleText{std::move(examples)}}
        .HelpText();
}

std::string FirstLine(std::vector<RPCArg> args)
{
    const std::string help = Help(std::move(args));
    return help.substr(0, help.find('\n'));
}

} // namespace

TEST(RPCHelpText, AMethodWithoutArgumentsTakesTenLines)
{
    const RPCHelpMan method{
        "uptime",
        "\nReturns the total uptime of the server.\n",
        {},
        RPCResult{Result::NUM, "", "The number of seconds that the server has been running"},
        RPCExampleText{FormatCliExample("uptime", "") + FormatRpcCurlExample("uptime", "")}};
    // Without arguments there is no Arguments section. The command-line example keeps the space
    // that comes before its empty argument string.
    EXPECT_EQ(
        method.HelpText(),
        "uptime\n\nReturns the total uptime of the server.\n\nResult:\n"
        "n    (numeric) The number of seconds that the server has been running\n\nExamples:\n"
        "> quorvane-cli uptime \n"
        "> curl --user myusername --data-binary '{\"jsonrpc\": \"2.0\", \"id\": \"curltest\", \"method\": "
        "\"uptime\", \"params\": []}' -H 'content-type: application/json' http://127.0.0.1:7778/\n");
}

TEST(RPCHelpText, TheFirstLineShowsWhatMayBeLeftOut)
{
    // In the signature, string arguments appear in quotes and numbers do not, and of the aliases
    // c|d only the first is shown.
    const RPCArg a{"a", Arg::NUM, REQUIRED, ""};
    const RPCArg b{"b", Arg::STR, OPTIONAL, ""};
    const RPCArg c{"c|d", Arg::NUM, RPCArg::Default{1}, ""};
    const RPCArg e{"e", Arg::NUM, REQUIRED, ""};
    const RPCArg hidden{"h", Arg::NUM, OPTIONAL, "", RPCArgSettings{.help_hidden = true}};
    // Neighbouring optional arguments share one pair of parentheses, which closes as soon as a
    // required one follows. A hidden argument ends the line, so b is missing after it too.
    EXPECT_EQ(FirstLine({a, b, c}), "m a ( \"b\" c )");
    EXPECT_EQ(FirstLine({c, a}), "m ( c ) a");
    EXPECT_EQ(FirstLine({a, c, e}), "m a ( c ) e");
    EXPECT_EQ(FirstLine({a, hidden, b}), "m a");
}

TEST(RPCHelpText, ArgumentsStandInTwoColumns)
{
    // The widest left entry sets the right column: the txid line has 9 spaces and 14 characters,
    // which makes 23, and a gap of four puts the descriptions at 27. Continuation lines lose their
    // own indentation and start at that column. Named arguments are measured separately, so rate
    // gets a column at 8.
    EXPECT_EQ(
        Help({
            {"list",
             Arg::ARR,
             REQUIRED,
             "Line one\n    Line two",
             {{"",
               Arg::OBJ,
               OPTIONAL,
               "",
               {{"txid", Arg::STR_HEX, REQUIRED, "The id"},
                {"n", Arg::NUM, RPCArg::DefaultText{"all"}, ""}}}}},
            {"options", Arg::OBJ_NAMED_PARAMS, OPTIONAL, "", {{"rate", Arg::AMOUNT, OPTIONAL, "Fee"}}},
        }),
        "m [{\"txid\":\"hex\",\"n\":n},...] ( {\"rate\":amount,...} )\n\nD\n\nArguments:\n"
        "1. list                    (json array, required) Line one\n"
        "                           Line two\n"
        "     [\n"
        "       {                   (json object)\n"
        "         \"txid\": \"hex\",    (string, required) The id\n"
        "         \"n\": n,           (numeric, optional, default=all)\n"
        "       },\n"
        "       ...\n"
        "     ]\n"
        "2. options                 (json object, optional) Options object that can be used to pass named "
        "arguments, listed below.\n\n"
        "Named Arguments:\n"
        "rate    (numeric or string, optional) Fee\n");
}

TEST(RPCHelpText, TheLastElementOfAResultHasNoComma)
{
    // An array or map may go on, so its sample element keeps the comma and is followed by dots. A
    // tuple or object has a fixed end, so its last element has no comma. Each result has its own
    // column: in the second one the key line is 14 wide, and four more make 18.
    EXPECT_EQ(Help({}, {RPCResult{"all",
                                  Result::OBJ,
                                  "",
                                  "",
                                  {{Result::ARR, "a", "", {{Result::STR, "", ""}}},
                                   {Result::OBJ, "o", "Nothing"},
                                   {Result::ARR_TUPLE,
                                    "t",
                                    /*is_optional=*/true,
                                    "",
                                    {{Result::NUM, "", ""}, {Result::BOOL, "", ""}}}}},
                        RPCResult{"map", Result::OBJ_MAP, "", "", {{Result::TIMESTAMP, "key", ""}}}}),
              "m\n\nD\n\nResult (all):\n"
              "{                  (json object)\n"
              "  \"a\" : [          (json array)\n"
              "    \"str\",         (string)\n"
              "    ...\n"
              "  ],\n"
              "  \"o\" : {},        (empty JSON object) Nothing\n"
              "  \"t\" : [          (json array, optional)\n"
              "    n,             (numeric)\n"
              "    true|false     (boolean)\n"
              "  ]\n"
              "}\n\n"
              "Result (map):\n"
              "{                 (json object)\n"
              "  \"key\" : xxx,    (numeric)\n"
              "  ...\n"
              "}\n");
}

TEST(RPCHelpText, NamedExamplesQuoteWhatTheShellWouldSplit)
{
    // The space in the label calls for quotes, while the number 3 is written bare.
    EXPECT_EQ(FormatCliExampleNamed("m", {{"label", "my label"}, {"n", 3}, {"q", "it's"}}),
              "> quorvane-cli -named m label='my label' n=3 q='it'''s'\n");
    // Only the params part is searched for. There the number stays a JSON number and the string a
    // JSON string.
    EXPECT_NE(FormatRpcCurlExampleNamed("m", {{"n", 3}, {"s", "x"}}).find(R"("params": {"n":3,"s":"x"}})"),
              std::string::npos);
}

TEST(RPCHelpText, AllScriptTypesAreNamed)
{
    // The whole joined text is compared, so a changed name or a changed order of the types shows
    // up here.
    EXPECT_EQ(
        JoinedTypeNames(),
        "nonstandard, anchor, pubkey, pubkeyhash, scripthash, multisig, nulldata, witness_v0_scripthash, "
        "witness_v0_keyhash, witness_v1_taproot, witness_unknown, quorvane_p2qr, quorvane_p2qr_timelock");
}
