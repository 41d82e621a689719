#include "rpc/protocol/argument_conversion.h"

#include "rpc/protocol/conversion_table.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <utility>

UniValue ParseJsonArgument(std::string_view text)
{
    std::optional<UniValue> value{UniValue::Parse(text)};
    if (value) return std::move(*value);
    std::string error = "Error parsing JSON: " + std::string{text};
    const bool has_comma = text.find(',') != text.npos;
    if (has_comma && text.find_first_not_of("-0123456789.,") == text.npos) {
        error += " (write numbers with a decimal point and without commas)";
    }
    throw std::runtime_error{error};
}

UniValue ConvertRPCArgs(std::string_view method, const std::vector<std::string>& args)
{
    UniValue params{UniValue::Array()};
    for (const std::string& arg : args) {
        params.Append(RPCConvertTable::ArgToJsonByPosition(arg, method, static_cast<int32_t>(params.size())));
    }
    return params;
}

UniValue ConvertNamedRPCArgs(std::string_view method, const std::vector<std::string>& args)
{
    UniValue params{UniValue::Object()};
    UniValue positional{UniValue::Array()};
    for (const std::string& arg : args) {
        const size_t separator = arg.find('=');
        if (separator == arg.npos) {
            positional.Append(
                RPCConvertTable::ArgToJsonByPosition(arg, method, static_cast<int32_t>(positional.size())));
            continue;
        }
        std::string name{arg.substr(0, separator)};
        const std::string value{arg.substr(separator + 1)};
        const bool is_json = RPCConvertTable::ShouldConvertName(method, name);
        params.Set(std::move(name), is_json ? ParseJsonArgument(value) : UniValue{value});
    }
    // Added even beside an "args" that the user named, so that the server sees both.
    if (!positional.empty()) params.Add("args", std::move(positional));
    return params;
}
