#include "rpc/framework/method_description.h"

#include "common/args.h"
#include "util/build_info.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/text.h"
#include "util/version.h"

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>

namespace {

// How a name of a method's argument may be used.
enum ParamType : int { POSITIONAL = 1, NAMED = 2, NAMED_ONLY = 4 };

// The names of one method; few enough to be searched one by one.
class ParamTypes
{
public:
    int& operator[](std::string_view name)
    {
        for (auto& [known, type] : m_types) {
            if (known == name) return type;
        }
        return m_types.emplace_back(name, 0).second;
    }

private:
    std::vector<std::pair<std::string_view, int>> m_types;
};

template <typename Function>
void ForEachName(std::string_view names, const Function& function)
{
    for (size_t bar; (bar = names.find('|')) != names.npos; names.remove_prefix(bar + 1)) {
        function(names.substr(0, bar));
    }
    function(names);
}

void CheckDefault(const UniValue& value, RPCArg::Type type)
{
    switch (value.GetType()) {
    case UniValue::Type::Null: return;
    case UniValue::Type::Object: NONFATAL_CHECK(type == RPCArg::Type::OBJ); return;
    case UniValue::Type::Array: NONFATAL_CHECK(type == RPCArg::Type::ARR); return;
    case UniValue::Type::String:
        NONFATAL_CHECK(type == RPCArg::Type::STR || type == RPCArg::Type::STR_HEX ||
                       type == RPCArg::Type::AMOUNT);
        return;
    case UniValue::Type::Number:
        NONFATAL_CHECK(type == RPCArg::Type::NUM || type == RPCArg::Type::AMOUNT ||
                       type == RPCArg::Type::RANGE);
        return;
    case UniValue::Type::Bool: NONFATAL_CHECK(type == RPCArg::Type::BOOL); return;
    }
}

// Nothing for types that take anything.
std::optional<UniValue::Type> ExpectedType(RPCArg::Type type)
{
    switch (type) {
    case RPCArg::Type::OBJ:
    case RPCArg::Type::OBJ_NAMED_PARAMS:
    case RPCArg::Type::OBJ_USER_KEYS: return UniValue::Type::Object;
    case RPCArg::Type::ARR: return UniValue::Type::Array;
    case RPCArg::Type::STR:
    case RPCArg::Type::STR_HEX: return UniValue::Type::String;
    case RPCArg::Type::NUM: return UniValue::Type::Number;
    case RPCArg::Type::BOOL: return UniValue::Type::Bool;
    case RPCArg::Type::AMOUNT:
    case RPCArg::Type::RANGE: return std::nullopt;
    }
    throw NonFatalCheckError{"Unreachable code reached (non-fatal)", SourcePath(), __LINE__, __func__};
}

std::optional<UniValue::Type> ExpectedType(RPCResult::Type type)
{
    switch (type) {
    case RPCResult::Type::OBJ:
    case RPCResult::Type::OBJ_MAP: return UniValue::Type::Object;
    case RPCResult::Type::ARR:
    case RPCResult::Type::ARR_TUPLE: return UniValue::Type::Array;
    case RPCResult::Type::STR:
    case RPCResult::Type::STR_HEX: return UniValue::Type::String;
    case RPCResult::Type::NUM:
    case RPCResult::Type::AMOUNT:
    case RPCResult::Type::TIMESTAMP: return UniValue::Type::Number;
    case RPCResult::Type::BOOL: return UniValue::Type::Bool;
    case RPCResult::Type::NULL_VALUE: return UniValue::Type::Null;
    case RPCResult::Type::UNCHECKED:
    case RPCResult::Type::ELLIPSIS: return std::nullopt;
    }
    throw NonFatalCheckError{"Unreachable code reached (non-fatal)", SourcePath(), __LINE__, __func__};
}

bool Matches(const UniValue& report) { return report.IsBool() && report.get_bool(); }

// Reports by key or index; true when there are none.
class Mismatches
{
public:
    void Add(const std::string& key, UniValue report)
    {
        if (!Matches(report)) m_reports.Set(key, std::move(report));
    }
    UniValue Report() { return m_reports.empty() ? UniValue{true} : std::move(m_reports); }

private:
    UniValue m_reports{UniValue::Object()};
};

UniValue CheckElements(const UniValue& array, const std::vector<RPCResult>& described)
{
    Mismatches mismatches;
    for (size_t i = 0; i < array.size(); ++i) {
        mismatches.Add(std::to_string(i), described[std::min(i, described.size() - 1)].TypeCheck(array[i]));
    }
    return mismatches.Report();
}

UniValue CheckAlikeMembers(const UniValue& object, const RPCResult& described)
{
    Mismatches mismatches;
    for (const auto& [key, value] : object.get_object()) mismatches.Add(key, described.TypeCheck(value));
    return mismatches.Report();
}

UniValue CheckMembers(const UniValue& object, const std::vector<RPCResult>& described)
{
    std::set<std::string_view> described_keys;
    for (const RPCResult& member : described) described_keys.insert(member.m_key);
    std::map<std::string_view, const UniValue*> returned;
    for (const auto& [key, value] : object.get_object()) returned[key] = &value;

    Mismatches mismatches;
    for (const auto& [key, value] : returned) {
        if (!described_keys.contains(key)) {
            mismatches.Add(std::string{key}, "key returned that was not in doc");
        }
    }
    for (const RPCResult& member : described) {
        const auto found = returned.find(member.m_key);
        if (found != returned.end()) {
            mismatches.Add(member.m_key, member.TypeCheck(*found->second));
        } else if (!member.m_is_optional) {
            mismatches.Add(member.m_key, "key missing, despite not being optional in doc");
        }
    }
    return mismatches.Report();
}

void AppendArgumentMapEntry(UniValue& list, const std::string& method, size_t position, std::string_view name,
                            RPCArg::Type type)
{
    UniValue entry = UniValue::Array();
    entry.Append(method);
    entry.Append(position);
    entry.Append(name);
    entry.Append(type == RPCArg::Type::STR || type == RPCArg::Type::STR_HEX);
    list.Append(std::move(entry));
}

void CheckRequiredOrDefault(const RPCArg& param)
{
    const auto* presence = std::get_if<RPCArg::Presence>(&param.m_fallback);
    const bool required = presence && *presence == RPCArg::Presence::REQUIRED;
    NONFATAL_CHECK(required || std::holds_alternative<RPCArg::Default>(param.m_fallback));
}

} // namespace

RPCArg::RPCArg(std::string names, Type type, Fallback fallback, std::string description,
               RPCArgSettings settings)
    : m_names{std::move(names)}, m_type{type}, m_fallback{std::move(fallback)},
      m_description{std::move(description)}, m_opts{std::move(settings)}
{
    NONFATAL_CHECK(type != Type::ARR && type != Type::OBJ && type != Type::OBJ_NAMED_PARAMS &&
                   type != Type::OBJ_USER_KEYS);
}

RPCArg::RPCArg(std::string names, Type type, Fallback fallback, std::string description,
               std::vector<RPCArg> inner, RPCArgSettings settings)
    : m_names{std::move(names)}, m_type{type}, m_inner{std::move(inner)}, m_fallback{std::move(fallback)},
      m_description{std::move(description)}, m_opts{std::move(settings)}
{
    NONFATAL_CHECK(type == Type::ARR || type == Type::OBJ || type == Type::OBJ_NAMED_PARAMS ||
                   type == Type::OBJ_USER_KEYS);
}

std::string_view RPCArg::GetPrimaryName() const
{
    return std::string_view{m_names}.substr(0, m_names.find('|'));
}

const std::string& RPCArg::GetName() const
{
    NONFATAL_CHECK(std::string::npos == m_names.find('|'));
    return m_names;
}

bool RPCArg::IsOmittable() const
{
    const auto* presence = std::get_if<Presence>(&m_fallback);
    return !presence || *presence != Presence::REQUIRED;
}

UniValue RPCArg::TypeCheck(const UniValue& value) const
{
    if (m_opts.no_type_check) return true;
    if (IsOmittable() && value.IsNull()) return true;
    const std::optional<UniValue::Type> expected = ExpectedType(m_type);
    if (!expected || value.GetType() == *expected) return true;
    return tinyformat::formatString("JSON value of type %s is not of expected type %s",
                                    UniValue::TypeName(value.GetType()), UniValue::TypeName(*expected));
}

RPCResult::RPCResult(Type type, std::string key, std::string description, std::vector<RPCResult> inner,
                     bool no_type_check)
    : m_type{type}, m_key{std::move(key)}, m_inner{std::move(inner)}, m_no_type_check{no_type_check},
      m_description{std::move(description)}
{
    CheckInnerDoc();
}

RPCResult::RPCResult(std::string condition, Type type, std::string key, std::string description,
                     std::vector<RPCResult> inner)
    : RPCResult{type, std::move(key), std::move(description), std::move(inner)}
{
    m_cond = std::move(condition);
    NONFATAL_CHECK(!m_cond.empty());
}

void RPCResult::CheckInnerDoc() const
{
    if (m_type == Type::OBJ) return;
    const bool inner_needed = m_type == Type::ARR || m_type == Type::ARR_TUPLE || m_type == Type::OBJ_MAP;
    NONFATAL_CHECK(inner_needed != m_inner.empty());
}

UniValue RPCResult::TypeCheck(const UniValue& value) const
{
    if (m_no_type_check) return true;
    const std::optional<UniValue::Type> expected = ExpectedType(m_type);
    if (!expected) return true;
    if (value.GetType() != *expected) {
        return tinyformat::formatString("returned type is %s, but declared as %s in doc",
                                        UniValue::TypeName(value.GetType()), UniValue::TypeName(*expected));
    }
    if (value.IsArray()) return CheckElements(value, m_inner);
    if (!value.IsObject()) return true;
    if (!m_inner.empty() && m_inner.front().m_type == Type::ELLIPSIS) return true;
    return m_type == Type::OBJ_MAP ? CheckAlikeMembers(value, m_inner.front()) : CheckMembers(value, m_inner);
}

RPCResult ObjectResult(std::vector<RPCResult> fields)
{
    return {RPCResult::Type::OBJ, "", "", std::move(fields)};
}

RPCResult ListResult(std::vector<RPCResult> fields)
{
    return {RPCResult::Type::ARR, "", "", {ObjectResult(std::move(fields))}};
}

const UniValue& RPCCall::operator[](std::string_view name) const
{
    const size_t position = method.GetParamIndex(name);
    const UniValue& given = request.params[position];
    if (!given.IsNull()) return given;
    const auto* value = std::get_if<RPCArg::Default>(&method.GetArgs()[position].m_fallback);
    return value ? *value : given;
}

const UniValue& RPCCall::RequiredArg(std::string_view name) const
{
    CheckRequiredOrDefault(method.GetArgs()[method.GetParamIndex(name)]);
    return (*this)[name];
}

RPCHelpMan::RPCHelpMan(std::string name, std::string description, std::vector<RPCArg> args,
                       RPCResultSet results, RPCExampleText examples, Handler handler)
    : m_name{std::move(name)}, m_handler{std::move(handler)}, m_description{std::move(description)},
      m_args{std::move(args)}, m_result_set{std::move(results)}, m_example_text{std::move(examples)}
{
    CheckArgTable();
}

void RPCHelpMan::CheckArgTable() const
{
    ParamTypes types;
    for (const RPCArg& arg : m_args) {
        ForEachName(arg.m_names, [&](std::string_view name) {
            int& param_type = types[name];
            NONFATAL_CHECK(!(param_type & POSITIONAL));
            NONFATAL_CHECK(!(param_type & NAMED_ONLY));
            param_type |= POSITIONAL;
        });
        if (arg.m_type == RPCArg::Type::OBJ_NAMED_PARAMS) {
            for (const RPCArg& inner : arg.m_inner) {
                ForEachName(inner.m_names, [&](std::string_view name) {
                    int& param_type = types[name];
                    NONFATAL_CHECK(!(param_type & POSITIONAL) || inner.m_opts.also_positional);
                    NONFATAL_CHECK(!(param_type & NAMED));
                    NONFATAL_CHECK(!(param_type & NAMED_ONLY));
                    param_type |= inner.m_opts.also_positional ? NAMED : NAMED_ONLY;
                });
            }
        }
        if (const auto* value = std::get_if<RPCArg::Default>(&arg.m_fallback)) {
            CheckDefault(*value, arg.m_type);
        }
    }
}

UniValue RPCHelpMan::HandleRequest(const JSONRPCRequest& request) const
{
    if (request.mode == JSONRPCRequest::GET_ARG_NAMES) return ArgConversionMap();
    if (request.mode == JSONRPCRequest::GET_HELP || !AcceptsArgCount(request.params.size())) {
        throw std::runtime_error{HelpText()};
    }
    CheckArgTypes(request);

    UniValue result = m_handler(RPCCall{*this, request});
    if (g_process_args.OptionBool("-rpcdoccheck", false)) CheckResult(result);
    return result;
}

bool RPCHelpMan::AcceptsArgCount(size_t count) const
{
    size_t required = m_args.size();
    while (required > 0 && m_args[required - 1].IsOmittable()) --required;
    return required <= count && count <= m_args.size();
}

void RPCHelpMan::CheckArgTypes(const JSONRPCRequest& request) const
{
    UniValue mismatches = UniValue::Object();
    for (size_t i = 0; i < m_args.size(); ++i) {
        UniValue report = m_args[i].TypeCheck(request.params[i]);
        if (Matches(report)) continue;
        mismatches.Add(tinyformat::formatString("Position %s (%s)", i + 1, m_args[i].m_names),
                       std::move(report));
    }
    if (mismatches.empty()) return;
    throw JSONRPCErrorObject(RPC_TYPE_ERROR, "Wrong type passed:\n" + mismatches.Write(4));
}

void RPCHelpMan::CheckResult(const UniValue& result) const
{
    UniValue reports = UniValue::Array();
    for (const RPCResult& alternative : m_result_set.m_alternatives) {
        UniValue report = alternative.TypeCheck(result);
        if (Matches(report)) return;
        reports.Append(std::move(report));
    }
    const std::string explanation = reports.empty()       ? "no possible results defined"
                                    : reports.size() == 1 ? reports[size_t{0}].Write(4)
                                                          : reports.Write(4);
    throw std::runtime_error{tinyformat::formatString(
        "Internal bug detected: RPC call \"%s\" returned incorrect type:\n%s\n%s %s\n"
        "Please report this issue here: %s\n",
        m_name, explanation, PRODUCT_NAME, FullVersionString(), QUORVANE_ISSUE_ADDRESS)};
}

RPCArgNames RPCHelpMan::ArgNameList() const
{
    RPCArgNames names;
    for (const RPCArg& arg : m_args) {
        if (arg.m_type == RPCArg::Type::OBJ_NAMED_PARAMS) {
            for (const RPCArg& inner : arg.m_inner) names.emplace_back(inner.m_names, true);
        }
        names.emplace_back(arg.m_names, false);
    }
    return names;
}

UniValue RPCHelpMan::ArgConversionMap() const
{
    UniValue map = UniValue::Array();
    for (size_t i = 0; i < m_args.size(); ++i) {
        const RPCArg& arg = m_args[i];
        ForEachName(arg.m_names, [&](std::string_view name) {
            AppendArgumentMapEntry(map, m_name, i, name, arg.m_type);
            if (arg.m_type != RPCArg::Type::OBJ_NAMED_PARAMS) return;
            for (const RPCArg& inner : arg.m_inner) {
                ForEachName(inner.m_names, [&](std::string_view inner_name) {
                    AppendArgumentMapEntry(map, m_name, i, inner_name, inner.m_type);
                });
            }
        });
    }
    return map;
}

size_t RPCHelpMan::GetParamIndex(std::string_view name) const
{
    const auto it = std::find_if(m_args.begin(), m_args.end(),
                                 [name](const RPCArg& arg) { return arg.GetPrimaryName() == name; });
    NONFATAL_CHECK(it != m_args.end());
    return it - m_args.begin();
}
