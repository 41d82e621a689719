// How an RPC method describes itself. One description checks the arguments and the result, finds the
// arguments, names them for callers and writes the help text.
//
// A method is a function that returns its description; the last part of it is the handler, which gets each
// call as an RPCCall:
//
//     RPCHelpMan getblockhash()
//     {
//         return {
//             "getblockhash",
//             "\nReturns hash of block in best-block-chain at height provided.\n",
//             {{"height", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The height index"}},
//             RPCResult{RPCResult::Type::STR_HEX, "", "The block hash"},
//             BothExamples("getblockhash", "1000"),
//             [](const RPCCall& call) -> UniValue {
//                 const int height = call.ArgOrDefault<int>("height");
//                 ...
//             },
//         };
//     }
//
// An entry {"blockchain", &getblockhash} of a table of CRPCCommand makes the description once; every call, on
// any thread, then uses the same one. So it must not depend on what changes while the process runs.
//
// A description that contradicts itself throws NonFatalCheckError as soon as it is made.
#pragma once

#include "rpc/protocol/request.h"
#include "json/univalue.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

struct RPCArgSettings {
    bool no_type_check{false};
    // Stands for the argument in the first line of the help.
    std::string oneline_description{};
    // None or two: the value's text as a member of an object, and the name of the type.
    std::vector<std::string> type_words{};
    // Leaves this argument and all after it out of the help.
    bool help_hidden{false};
    // An option that may have the name of an argument of the method.
    bool also_positional{false};
};

struct RPCArg {
    enum class Type : uint32_t {
        OBJ,
        ARR,
        STR,
        NUM,
        BOOL,
        OBJ_NAMED_PARAMS, // its members may also be given as named arguments of the method
        OBJ_USER_KEYS,    // the caller chooses the keys
        AMOUNT,           // a number or a text
        STR_HEX,
        RANGE, // a number, or an array of two
    };

    enum class Presence { REQUIRED, OPTIONAL_NO_DEFAULT };
    // What the help shows as the default; the method sees that there is no value.
    using DefaultText = std::string;
    // What the method sees when there is no value.
    using Default = UniValue;
    using Fallback = std::variant<Presence, DefaultText, Default>;

    // Names separated by "|": the first is shown, all are taken.
    std::string m_names;
    Type m_type;
    std::vector<RPCArg> m_inner;
    Fallback m_fallback;
    std::string m_description;
    RPCArgSettings m_opts;

    RPCArg(std::string names, Type type, Fallback fallback, std::string description,
           RPCArgSettings settings = {});
    // For objects and arrays.
    RPCArg(std::string names, Type type, Fallback fallback, std::string description,
           std::vector<RPCArg> inner, RPCArgSettings settings = {});

    std::string_view GetPrimaryName() const;
    // Only for an argument that has no other names.
    const std::string& GetName() const;
    bool IsOmittable() const;

    // True, or a text that says what is wrong.
    UniValue TypeCheck(const UniValue& value) const;

    // For the help text.
    std::string ToString(bool oneline) const;
    std::string ToStringObj(bool oneline) const;
    std::string DescribeForHelp(bool named) const;
};

struct RPCResult {
    enum class Type : uint32_t {
        OBJ,
        ARR,
        STR,
        NUM,
        BOOL,
        NULL_VALUE,
        UNCHECKED, // anything; not in the help
        AMOUNT,
        STR_HEX,
        OBJ_MAP,   // the keys are data; all values are alike
        ARR_TUPLE, // each element has its own description
        TIMESTAMP,
        ELLIPSIS, // more than is described
    };

    Type m_type;
    // In the object that holds it.
    std::string m_key;
    std::vector<RPCResult> m_inner;
    bool m_is_optional{false};
    bool m_no_type_check{false};
    std::string m_description;
    // When this is what the method returns; empty for always.
    std::string m_cond;

    RPCResult(Type type, std::string key, std::string description, std::vector<RPCResult> inner = {},
              bool no_type_check = false);
    template <std::same_as<bool> Flag> // a text must not pass for it
    RPCResult(Type type, std::string key, Flag is_optional, std::string description,
              std::vector<RPCResult> inner = {}, bool no_type_check = false)
        : RPCResult{type, std::move(key), std::move(description), std::move(inner), no_type_check}
    {
        m_is_optional = is_optional;
    }
    // One of several forms of a result.
    RPCResult(std::string condition, Type type, std::string key, std::string description,
              std::vector<RPCResult> inner = {});

    // True, or what is wrong: a text, or an object of such reports by key or index.
    UniValue TypeCheck(const UniValue& value) const;

private:
    void CheckInnerDoc() const;
};

// What most methods return: one object, or a list of objects with the same fields.
RPCResult ObjectResult(std::vector<RPCResult> fields);
RPCResult ListResult(std::vector<RPCResult> fields);

struct RPCResultSet {
    std::vector<RPCResult> m_alternatives;

    RPCResultSet(RPCResult result) { m_alternatives.push_back(std::move(result)); }
    RPCResultSet(std::vector<RPCResult> alternatives) : m_alternatives{std::move(alternatives)} {}
    RPCResultSet(std::initializer_list<RPCResult> alternatives) : m_alternatives{alternatives} {}

    std::string DescribeForHelp() const;
};

// Made of the lines that FormatCliExample and its relatives give.
struct RPCExampleText {
    std::string m_text;

    explicit RPCExampleText(std::string text) : m_text{std::move(text)} {}

    std::string DescribeForHelp() const;
};

// A name under which an argument may be given, and whether it is one of the options that have only a name.
using RPCArgNames = std::vector<std::pair<std::string, bool>>;

class RPCHelpMan;

// One call of a method, for its handler: the request, with its arguments by name.
//
// The arguments have the types that the description says. To refuse a call, throw JSONRPCErrorObject(code,
// text), or a std::exception for RPC_MISC_ERROR.
class RPCCall
{
public:
    const RPCHelpMan& method;
    const JSONRPCRequest& request;

    RPCCall(const RPCHelpMan& called_method, const JSONRPCRequest& its_request)
        : method{called_method}, request{its_request}
    {
    }

    // The argument as JSON: its value, else its Default, else null.
    const UniValue& operator[](std::string_view name) const;

    // For arguments that must be given or have a Default. R is bool, a kind of number or std::string; a
    // number that it cannot hold refuses the call.
    template <typename R>
    decltype(auto) ArgOrDefault(std::string_view name) const
    {
        return Read<R>(RequiredArg(name));
    }
    // For any argument; nothing when there is no value: an optional, or a pointer for std::string.
    template <typename R>
    auto OptionalArg(std::string_view name) const
    {
        const UniValue& value = (*this)[name];
        if constexpr (std::is_arithmetic_v<R>) {
            return value.IsNull() ? std::nullopt : std::optional<R>{Read<R>(value)};
        } else {
            return value.IsNull() ? nullptr : &Read<R>(value);
        }
    }

private:
    template <typename R>
    static decltype(auto) Read(const UniValue& value)
    {
        if constexpr (std::is_same_v<R, bool>) {
            return value.get_bool();
        } else if constexpr (std::is_integral_v<R>) {
            return value.get_int<R>();
        } else if constexpr (std::is_floating_point_v<R>) {
            return value.get_real();
        } else {
            static_assert(std::is_same_v<R, std::string>);
            return value.get_str();
        }
    }
    const UniValue& RequiredArg(std::string_view name) const;
};

class RPCHelpMan
{
public:
    using Handler = std::function<UniValue(const RPCCall& call)>;

    RPCHelpMan(std::string name, std::string description, std::vector<RPCArg> args, RPCResultSet results,
               RPCExampleText examples, Handler handler = {});

    // Runs the method, or does what the request's mode asks for. A wrong number of arguments throws the help
    // text, a wrong type an error object.
    UniValue HandleRequest(const JSONRPCRequest& request) const;

    const std::string& GetMethodName() const { return m_name; }
    const std::vector<RPCArg>& GetArgs() const { return m_args; }
    RPCArgNames ArgNameList() const;
    std::string HelpText() const;
    // An array of [method, position, name, is text].
    UniValue ArgConversionMap() const;
    bool AcceptsArgCount(size_t count) const;

    // By its first name.
    size_t GetParamIndex(std::string_view name) const;

private:
    void CheckArgTable() const;
    void CheckArgTypes(const JSONRPCRequest& request) const;
    void CheckResult(const UniValue& result) const;

    std::string m_name;
    Handler m_handler;
    std::string m_description;
    std::vector<RPCArg> m_args;
    RPCResultSet m_result_set;
    RPCExampleText m_example_text;
};
