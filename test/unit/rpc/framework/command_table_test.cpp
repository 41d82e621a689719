/*
 * Checks how the command table turns a JSON-RPC request into a handler call, and the outcome into
 * a value or an error. The fixture registers a method that returns its own parameters, so the
 * placing of named parameters can be read from the result; Add registers further commands and Run
 * sends a request to the table. The table is given bare pointers, so each command registered here
 * has to outlive the last call that reaches it.
 */
#include "rpc/framework/command_table.h"

#include "test/unit/rpc/framework/short_names.h"
#include "test/unit/rpc/framework/thrown_error.h"

#include <gtest/gtest.h>

#include <any>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

// Gives its parameters back.
RPCHelpMan echo()
{
    // Positions run a 0, b|c 1, options 2 and d 3. The inner o has no position of its own and
    // travels inside options.
    return {
        "echo",
        "Says it again.",
        {{"a", RPCArg::Type::NUM, OPTIONAL, ""},
         {"b|c", RPCArg::Type::NUM, OPTIONAL, ""},
         {"options", RPCArg::Type::OBJ_NAMED_PARAMS, OPTIONAL, "", {{"o", RPCArg::Type::NUM, OPTIONAL, ""}}},
         {"d", RPCArg::Type::NUM, OPTIONAL, ""}},
        RPCResult{RPCResult::Type::UNCHECKED, "", ""},
        RPCExampleText{""},
        [](const RPCCall& call) { return call.request.params; }};
}

class CommandTable : public testing::Test
{
protected:
    CommandTable() { m_table.appendCommand(m_echo.name, &m_echo); }

    UniValue Run(const std::string& method, const char* params = "[]")
    {
        // Text that is not JSON throws from value() and never reaches the table.
        return m_table.execute({.method = method, .params = UniValue::Parse(params).value()});
    }
    void Add(const std::string& category, const std::string& name, CRPCCommand::Actor actor)
    {
        // Each command has its own heap allocation, because growth of the vector would otherwise
        // move the commands and leave the table with dangling pointers. The size is read before
        // the push, so the commands are numbered 0, 1, 2 and so on.
        m_commands.push_back(std::make_unique<CRPCCommand>(category, name, std::move(actor), RPCArgNames{},
                                                           m_commands.size()));
        m_table.appendCommand(name, m_commands.back().get());
    }

    // The commands are declared before the table and therefore destroyed after it.
    const CRPCCommand m_echo{"control", echo};
    std::vector<std::unique_ptr<CRPCCommand>> m_commands;
    RPCCommandTable m_table;
};

} // namespace

TEST_F(CommandTable, NamedParametersFindTheirPlaces)
{
    // Skipped places before the last given one become null, while places after it are left off: d
    // alone gives three nulls and then 3. The positional values in args fill places from the
    // front, so with args [1] the alias c takes place 1 and the result is [1,3].
    const struct {
        const char* given;
        const char* placed;
    } cases[]{
        {"{}", "[]"},
        {R"({"a":1})", "[1]"},
        {R"({"c":3})", "[null,3]"},
        {R"({"d":3})", "[null,null,null,3]"},
        {R"({"o":1})", R"([null,null,{"o":1}])"},
        {R"({"options":{"o":2},"a":1})", R"([1,null,{"o":2}])"},
        {R"({"args":[1,2],"d":3})", "[1,2,null,3]"},
        {R"({"args":[1],"c":3})", "[1,3]"},
        {R"({"args":5})", "[]"},
    };
    for (const auto& [given, placed] : cases) EXPECT_EQ(Run("echo", given).Write(), placed) << given;

    // Once b has claimed its place, the alias c finds none left and is reported as unknown. With
    // args [1,2] place 1 is already taken, so b collides with a positional value instead. Names
    // are case-sensitive.
    const struct {
        const char* given;
        const char* message;
    } errors[]{
        {R"({"a":1,"a":2})", "Parameter a specified multiple times"},
        {R"({"b":1,"c":2})", "Unknown named parameter c"},
        {R"({"B":1})", "Unknown named parameter B"},
        {R"({"o":1,"options":{}})", "Parameter options conflicts with parameter o"},
        {R"({"args":[1,2],"b":3})", "Parameter b|c specified twice both as positional and named argument"},
    };
    for (const auto& [given, message] : errors) {
        // The init-capture hands the lambda an ordinary variable instead of a structured binding.
        // ErrorOf joins code and message with a space.
        EXPECT_EQ(ErrorOf([&, text = given] { Run("echo", text); }), "-8 " + std::string{message});
    }
}

TEST_F(CommandTable, ACommandMayLeaveTheCallToTheNext)
{
    // Returning false declines the call even though result has already been written. With
    // only_as_last set, the command accepts only when the table says that no other candidate
    // follows.
    const auto accept = [](const char* name, bool only_as_last) {
        return [name, only_as_last](const JSONRPCRequest&, UniValue& result, bool last) {
            result = name;
            return last || !only_as_last;
        };
    };
    Add("x", "shared", accept("first", true));
    EXPECT_EQ(Run("shared"), UniValue{"first"});
    Add("x", "shared", accept("second", false));
    EXPECT_EQ(Run("shared"), UniValue{"second"});

    // Removal goes by pointer, not by name alone, and reports whether anything was removed, so
    // repeating it gives false.
    EXPECT_TRUE(m_table.dropCommand("shared", m_commands[1].get()));
    EXPECT_FALSE(m_table.dropCommand("shared", m_commands[1].get()));
    EXPECT_EQ(Run("shared"), UniValue{"first"});
    m_table.dropCommand("shared", m_commands[0].get());
    EXPECT_EQ(ErrorOf([&] { Run("shared"); }), "-32601 Method not found");
    // The name stays listed after its last command is gone, although calling it fails.
    EXPECT_EQ(m_table.listCommands(), (std::vector<std::string>{"echo", "shared"}));
}

TEST_F(CommandTable, ADescriptionIsMadeOnceAndServesEveryContext)
{
    // Static, so that the factory can count without capturing anything.
    static int made = 0;
    const CRPCCommand command{"x", []() -> RPCHelpMan {
                                  ++made;
                                  return {"number",
                                          "",
                                          {},
                                          RPCResult{RPCResult::Type::NUM, "", ""},
                                          RPCExampleText{""},
                                          [](const RPCCall& call) -> UniValue {
                                              return *std::any_cast<int*>(call.request.context);
                                          }};
                              }};
    int five = 5;
    // The context travels as std::any and the handler's cast needs the exact stored type, here
    // int*.
    const CRPCCommand bound = command.WithContext(&five);
    m_table.appendCommand(bound.name, &bound);
    EXPECT_EQ(Run("number"), UniValue{5});
    EXPECT_EQ(Run("number"), UniValue{5});
    EXPECT_EQ(made, 1);
    EXPECT_EQ(m_table.help("number", {}), "number\n\n\n\nResult:\nn    (numeric)\n");
}

TEST_F(CommandTable, ExceptionsBecomeErrorObjects)
{
    // The explicit bool is needed, since a lambda that only throws would be deduced to return
    // void.
    Add("x", "type", [](const JSONRPCRequest&, UniValue&, bool) -> bool { throw UniValue::type_error{"t"}; });
    Add("x", "other", [](const JSONRPCRequest&, UniValue&, bool) -> bool { throw std::runtime_error{"o"}; });
    Add("x", "own",
        [](const JSONRPCRequest&, UniValue&, bool) -> bool { throw JSONRPCErrorObject(-5, "5"); });
    // Type errors get code -3 and other standard exceptions -1, while a thrown error object keeps
    // the code it brought.
    EXPECT_EQ(ErrorOf([&] { Run("type"); }), "-3 t");
    EXPECT_EQ(ErrorOf([&] { Run("other"); }), "-1 o");
    EXPECT_EQ(ErrorOf([&] { Run("own"); }), "-5 5");
}

TEST_F(CommandTable, HelpListsMethodsUnderTheirHeadings)
{
    // For a command made from a bare actor, the table asks for help by calling it in GET_HELP mode
    // and takes the text of the exception as the answer.
    const auto help = [](const char* text) {
        return [text](const JSONRPCRequest& request, UniValue&, bool) -> bool {
            EXPECT_EQ(request.mode, JSONRPCRequest::GET_HELP);
            throw std::runtime_error{text};
        };
    };
    Add("blocks", "b2", help("b2 x\n\nmore"));
    Add("blocks", "b1", help("b1"));
    Add("hidden", "secret", help("secret"));
    // Headings and methods come out sorted, although b2 was added before b1. Only the first line
    // of each help text is listed, and the hidden category is left out but still answers by name.
    EXPECT_EQ(m_table.help("", {}), "== Blocks ==\nb1\nb2 x\n\n== Control ==\necho ( a b {\"o\":n,...} d )");
    EXPECT_EQ(m_table.help("b2", {}), "b2 x\n\nmore");
    EXPECT_EQ(m_table.help("secret", {}), "secret");
    EXPECT_EQ(m_table.help("none", {}), "help: unknown command: none");
    EXPECT_EQ(m_table.help("echo", {}), echo().HelpText());
}
