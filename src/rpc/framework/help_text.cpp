#include "rpc/framework/help_text.h"

#include "common/args.h"
#include "script/templates.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr const char* ENDPOINT_URL = "http://127.0.0.1:7778/";
constexpr size_t COLUMN_GAP = 4;

[[noreturn]] void Unreachable(const char* function, int line)
{
    throw NonFatalCheckError{"Unreachable code reached (non-fatal)", SourcePath(), line, function};
}

std::string Quoted(std::string_view text) { return '"' + std::string{text} + '"'; }

std::string Blanks(size_t count) { return std::string(count, ' '); }

// An argument in one line, as an element of an array.
std::string ObjectToString(const RPCArg& arg, bool oneline, const char* end)
{
    std::string text = "{";
    for (const RPCArg& member : arg.m_inner) {
        if (text.size() > 1) text += ',';
        text += member.ToStringObj(oneline);
    }
    return text + end;
}

std::string ArrayToString(const RPCArg& arg, bool oneline)
{
    std::string text = "[";
    for (const RPCArg& element : arg.m_inner) text += element.ToString(oneline) + ",";
    return text + "...]";
}

const char* TypeWord(RPCArg::Type type)
{
    switch (type) {
    case RPCArg::Type::STR:
    case RPCArg::Type::STR_HEX: return "string";
    case RPCArg::Type::NUM: return "numeric";
    case RPCArg::Type::AMOUNT: return "numeric or string";
    case RPCArg::Type::RANGE: return "numeric or array";
    case RPCArg::Type::BOOL: return "boolean";
    case RPCArg::Type::OBJ:
    case RPCArg::Type::OBJ_NAMED_PARAMS:
    case RPCArg::Type::OBJ_USER_KEYS: return "json object";
    case RPCArg::Type::ARR: return "json array";
    }
    Unreachable(__func__, __LINE__);
}

// Lines after the first begin in the same column.
std::string InColumn(std::string_view text, size_t column)
{
    std::string out;
    size_t begin = 0;
    size_t newline = text.find('\n');
    while (true) {
        out += text.substr(begin, newline - begin);
        if (newline == text.npos) return out;
        out += '\n' + Blanks(column);
        begin = text.find_first_not_of(' ', newline + 1);
        if (begin == text.npos) return out;
        newline = text.find('\n', begin + 1);
    }
}

// What the help says of an element of a result.
std::string DescribeResult(const RPCResult& result, const char* type_word)
{
    std::string text = "(" + std::string{type_word};
    if (result.m_is_optional) text += ", optional";
    text += ")";
    if (!result.m_description.empty()) text += " " + result.m_description;
    return text;
}

std::string ShellWord(const UniValue& value)
{
    const std::string text = value.IsString() ? value.get_str() : value.Write();
    if (text.find_first_of(" \"'") == text.npos) return text;
    std::string quoted = "'";
    for (const char c : text) quoted += c == '\'' ? std::string{"'''"} : std::string{c};
    return quoted + "'";
}

std::string CurlExample(std::string_view method, std::string_view params)
{
    return tinyformat::formatString("> curl --user myusername --data-binary '{\"jsonrpc\": \"2.0\", "
                                    "\"id\": \"curltest\", \"method\": \"%s\", \"params\": %s}' "
                                    "-H 'content-type: application/json' %s\n",
                                    method, params, ENDPOINT_URL);
}

} // namespace

std::string RPCArg::ToString(bool oneline) const
{
    if (oneline && !m_opts.oneline_description.empty()) {
        const bool is_text = m_type == Type::STR || m_type == Type::STR_HEX;
        if (m_opts.oneline_description.front() == '"' && !is_text &&
            g_process_args.OptionBool("-rpcdoccheck", false)) {
            throw std::runtime_error{FormatInternalBugText(
                tinyformat::formatString("non-string RPC arg \"%s\" quotes oneline_description:\n%s", m_names,
                                         m_opts.oneline_description),
                SourcePath(), __LINE__, __func__)};
        }
        return m_opts.oneline_description;
    }
    switch (m_type) {
    case Type::STR:
    case Type::STR_HEX: return Quoted(GetPrimaryName());
    case Type::NUM:
    case Type::BOOL:
    case Type::AMOUNT:
    case Type::RANGE: return std::string{GetPrimaryName()};
    case Type::OBJ: return ObjectToString(*this, oneline, "}");
    case Type::OBJ_NAMED_PARAMS:
    case Type::OBJ_USER_KEYS: return ObjectToString(*this, oneline, ",...}");
    case Type::ARR: return ArrayToString(*this, oneline);
    }
    Unreachable(__func__, __LINE__);
}

std::string RPCArg::ToStringObj(bool oneline) const
{
    const std::string key = Quoted(GetPrimaryName()) + (oneline ? ":" : ": ");
    switch (m_type) {
    case Type::STR: return key + "\"str\"";
    case Type::STR_HEX: return key + "\"hex\"";
    case Type::NUM: return key + "n";
    case Type::RANGE: return key + "n or [n,n]";
    case Type::AMOUNT: return key + "amount";
    case Type::BOOL: return key + "bool";
    case Type::ARR: return key + ArrayToString(*this, oneline);
    case Type::OBJ:
    case Type::OBJ_NAMED_PARAMS:
    case Type::OBJ_USER_KEYS: break;
    }
    Unreachable(__func__, __LINE__);
}

std::string RPCArg::DescribeForHelp(bool named) const
{
    std::string text = "(";
    text += m_opts.type_words.empty() ? TypeWord(m_type) : m_opts.type_words.at(1);
    if (const auto* default_text = std::get_if<DefaultText>(&m_fallback)) {
        text += ", optional, default=" + *default_text;
    } else if (const auto* default_value = std::get_if<Default>(&m_fallback)) {
        text += ", optional, default=" + default_value->Write();
    } else if (!IsOmittable()) {
        text += ", required";
    } else if (named) {
        text += ", optional";
    }
    text += ")";
    if (m_type == Type::OBJ_NAMED_PARAMS) {
        text += " Options object that can be used to pass named arguments, listed below.";
    }
    if (!m_description.empty()) text += " " + m_description;
    return text;
}

std::string RPCResultSet::DescribeForHelp() const
{
    std::string text;
    for (const RPCResult& alternative : m_alternatives) {
        if (alternative.m_type == RPCResult::Type::UNCHECKED) continue;
        text += alternative.m_cond.empty() ? "\nResult:\n" : "\nResult (" + alternative.m_cond + "):\n";
        HelpSections sections;
        sections.AddResult(alternative);
        text += sections.ToString();
    }
    return text;
}

std::string RPCExampleText::DescribeForHelp() const
{
    return m_text.empty() ? m_text : "\nExamples:\n" + m_text;
}

std::string RPCHelpMan::HelpText() const
{
    const auto shown_end =
        std::find_if(m_args.begin(), m_args.end(), [](const RPCArg& arg) { return arg.m_opts.help_hidden; });

    std::string text = m_name;
    bool was_omittable = false;
    for (auto arg = m_args.begin(); arg != shown_end; ++arg) {
        const bool is_omittable = arg->IsOmittable();
        text += ' ';
        if (is_omittable && !was_omittable) text += "( ";
        if (!is_omittable && was_omittable) text += ") ";
        text += arg->ToString(/*oneline=*/true);
        was_omittable = is_omittable;
    }
    if (was_omittable) text += " )";

    text += "\n\n" + std::string{TrimWhitespace(m_description)} + "\n";

    HelpSections args;
    HelpSections named_args;
    for (auto arg = m_args.begin(); arg != shown_end; ++arg) {
        args.AddRow({tinyformat::formatString("%d. %s", arg - m_args.begin() + 1, arg->GetPrimaryName()),
                     arg->DescribeForHelp(/*named=*/true)});
        args.AddArg(*arg);
        if (arg->m_type != RPCArg::Type::OBJ_NAMED_PARAMS) continue;
        for (const RPCArg& inner : arg->m_inner) {
            named_args.AddRow({std::string{inner.GetPrimaryName()}, inner.DescribeForHelp(/*named=*/true)});
            named_args.AddArg(inner);
        }
    }
    if (!args.empty()) text += "\nArguments:\n" + args.ToString();
    if (!named_args.empty()) text += "\nNamed Arguments:\n" + named_args.ToString();

    return text + m_result_set.DescribeForHelp() + m_example_text.DescribeForHelp();
}

void HelpSections::AddRow(HelpSection row)
{
    m_widest_left = std::max(m_widest_left, row.m_left.size());
    m_rows.push_back(std::move(row));
}

void HelpSections::AddArg(const RPCArg& arg, size_t indentation, ParentKind parent)
{
    const bool is_top = parent == ParentKind::TOP_LEVEL;
    const bool is_member = parent == ParentKind::IN_OBJECT;
    const std::string indent = Blanks(indentation);
    const std::string inner_indent = Blanks(indentation + 2);
    const char* const separator = is_top ? "" : ",";

    switch (arg.m_type) {
    case RPCArg::Type::STR:
    case RPCArg::Type::STR_HEX:
    case RPCArg::Type::NUM:
    case RPCArg::Type::AMOUNT:
    case RPCArg::Type::RANGE:
    case RPCArg::Type::BOOL:
    case RPCArg::Type::OBJ_NAMED_PARAMS: {
        if (is_top) return;
        std::string left = indent;
        if (is_member && !arg.m_opts.type_words.empty()) {
            left += Quoted(arg.GetName()) + ": " + arg.m_opts.type_words.front();
        } else {
            left += is_member ? arg.ToStringObj(/*oneline=*/false) : arg.ToString(/*oneline=*/false);
        }
        AddRow({left + ",", arg.DescribeForHelp(is_member)});
        return;
    }
    case RPCArg::Type::OBJ:
    case RPCArg::Type::OBJ_USER_KEYS:
    case RPCArg::Type::ARR: {
        const bool is_array = arg.m_type == RPCArg::Type::ARR;
        const std::string key = is_member ? Quoted(arg.GetName()) + ": " : "";
        AddRow({indent + key + (is_array ? "[" : "{"), is_top ? "" : arg.DescribeForHelp(is_member)});
        for (const RPCArg& inner : arg.m_inner) {
            AddArg(inner, indentation + 2, is_array ? ParentKind::IN_ARRAY : ParentKind::IN_OBJECT);
        }
        if (arg.m_type != RPCArg::Type::OBJ) AddRow({inner_indent + "...", ""});
        AddRow({indent + (is_array ? "]" : "}") + separator, ""});
        return;
    }
    }
}

void HelpSections::AddResult(const RPCResult& result, size_t indentation, ParentKind parent)
{
    const std::string separator = parent == ParentKind::TOP_LEVEL ? "" : ",";
    const std::string indent = Blanks(indentation);
    const std::string key = parent == ParentKind::IN_OBJECT ? Quoted(result.m_key) + " : " : "";
    const auto add = [&](const char* value, const char* type_word) {
        AddRow({indent + key + value + separator, DescribeResult(result, type_word)});
    };

    switch (result.m_type) {
    case RPCResult::Type::ELLIPSIS: AddRow({indent + "..." + separator, result.m_description}); return;
    case RPCResult::Type::NULL_VALUE:
        AddRow({indent + "null" + separator, DescribeResult(result, "json null")});
        return;
    case RPCResult::Type::STR: return add("\"str\"", "string");
    case RPCResult::Type::STR_HEX: return add("\"hex\"", "string");
    case RPCResult::Type::NUM:
    case RPCResult::Type::AMOUNT: return add("n", "numeric");
    case RPCResult::Type::TIMESTAMP: return add("xxx", "numeric");
    case RPCResult::Type::BOOL: return add("true|false", "boolean");
    case RPCResult::Type::OBJ:
    case RPCResult::Type::OBJ_MAP:
        if (result.m_inner.empty()) return add("{}", "empty JSON object");
        [[fallthrough]];
    case RPCResult::Type::ARR:
    case RPCResult::Type::ARR_TUPLE: return AddResultList(result, indentation, key, separator);
    case RPCResult::Type::UNCHECKED: break;
    }
    Unreachable(__func__, __LINE__);
}

// Brackets with the elements between them.
void HelpSections::AddResultList(const RPCResult& result, size_t indentation, const std::string& key,
                                 const std::string& separator)
{
    const bool is_array =
        result.m_type == RPCResult::Type::ARR || result.m_type == RPCResult::Type::ARR_TUPLE;
    const bool is_open = result.m_type == RPCResult::Type::ARR || result.m_type == RPCResult::Type::OBJ_MAP;
    NONFATAL_CHECK(!result.m_inner.empty());

    AddRow({Blanks(indentation) + key + (is_array ? "[" : "{"),
            DescribeResult(result, is_array ? "json array" : "json object")});
    for (const RPCResult& inner : result.m_inner) {
        AddResult(inner, indentation + 2, is_array ? ParentKind::IN_ARRAY : ParentKind::IN_OBJECT);
    }
    if (is_open && result.m_inner.back().m_type != RPCResult::Type::ELLIPSIS) {
        AddRow({Blanks(indentation + 2) + "...", ""});
    } else {
        // Nothing follows the last one.
        m_rows.back().m_left.pop_back();
    }
    AddRow({Blanks(indentation) + (is_array ? "]" : "}") + separator, ""});
}

std::string HelpSections::ToString() const
{
    const size_t column = m_widest_left + COLUMN_GAP;
    std::string text;
    for (const HelpSection& s : m_rows) {
        NONFATAL_CHECK(s.m_left.find('\n') == std::string::npos);
        text += s.m_left;
        if (!s.m_right.empty()) text += Blanks(column - s.m_left.size()) + InColumn(s.m_right, column);
        text += '\n';
    }
    return text;
}

std::string FormatCliExample(std::string_view method, std::string_view args)
{
    return tinyformat::formatString("> quorvane-cli %s %s\n", method, args);
}

std::string FormatRpcCurlExample(std::string_view method, std::string_view args)
{
    return CurlExample(method, "[" + std::string{args} + "]");
}

RPCExampleText BothExamples(std::string_view method, std::string_view args)
{
    return RPCExampleText{FormatCliExample(method, args) + FormatRpcCurlExample(method, args)};
}

std::string FormatCliExampleNamed(std::string_view method, const RPCNamedArgList& args)
{
    std::string text = "> quorvane-cli -named " + std::string{method};
    for (const auto& [name, value] : args) text += " " + name + "=" + ShellWord(value);
    return text + "\n";
}

std::string FormatRpcCurlExampleNamed(std::string_view method, const RPCNamedArgList& args)
{
    UniValue params = UniValue::Object();
    for (const auto& [name, value] : args) params.Add(name, value);
    return CurlExample(method, params.Write());
}

std::string JoinedTypeNames()
{
    std::string names;
    for (int type = 0; type <= static_cast<int>(ScriptTemplateType::QUORVANE_P2QR_TIMELOCK); ++type) {
        if (type > 0) names += ", ";
        names += TemplateTypeName(static_cast<ScriptTemplateType>(type));
    }
    return names;
}
