// The words of RPC help texts.
#pragma once

#include "rpc/framework/method_description.h"
#include "json/univalue.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Where an element stands that the help shows.
enum class ParentKind { IN_ARRAY, IN_OBJECT, TOP_LEVEL };

struct HelpSection {
    std::string m_left;
    std::string m_right;
};

// Rows in two columns; the right one begins after the widest text on the left.
class HelpSections
{
public:
    void AddRow(HelpSection row);
    // What an argument is made of; nothing for simple ones at the top level, whose row the caller adds.
    void AddArg(const RPCArg& arg, size_t indentation = 5, ParentKind parent = ParentKind::TOP_LEVEL);
    void AddResult(const RPCResult& result, size_t indentation = 0,
                   ParentKind parent = ParentKind::TOP_LEVEL);

    bool empty() const { return m_rows.empty(); }
    std::string ToString() const;

private:
    void AddResultList(const RPCResult& result, size_t indentation, const std::string& key,
                       const std::string& separator);

    std::vector<HelpSection> m_rows;
    size_t m_widest_left{0};
};

// One line each that shows how to call a method. `args` is the text that stands between the method and the
// end of the line, or between the brackets of "params".
std::string FormatCliExample(std::string_view method, std::string_view args);
std::string FormatRpcCurlExample(std::string_view method, std::string_view args);
// Both lines, for arguments that look the same in both.
RPCExampleText BothExamples(std::string_view method, std::string_view args = {});

using RPCNamedArgList = std::vector<std::pair<std::string, UniValue>>;
std::string FormatCliExampleNamed(std::string_view method, const RPCNamedArgList& args);
std::string FormatRpcCurlExampleNamed(std::string_view method, const RPCNamedArgList& args);

// The names of all types of output scripts.
std::string JoinedTypeNames();

inline constexpr const char* UNIX_EPOCH_TIME = "UNIX epoch time";
