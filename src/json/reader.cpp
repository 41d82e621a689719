#include "json/univalue.h"

#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/src.hpp>

#include <utility>

namespace {

using boost::json::error_code;
using boost::json::string_view;

// Builds the value from the parser's events.
class Builder
{
public:
    static constexpr size_t max_array_size = -1;
    static constexpr size_t max_object_size = -1;
    static constexpr size_t max_string_size = -1;
    static constexpr size_t max_key_size = -1;

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }
    bool on_array_begin(error_code&) { return Open(UniValue::Array()); }
    bool on_array_end(size_t, error_code&) { return Close(); }
    bool on_object_begin(error_code&) { return Open(UniValue::Object()); }
    bool on_object_end(size_t, error_code&) { return Close(); }
    bool on_key_part(string_view part, size_t, error_code&) { return Collect(part); }
    bool on_key(string_view part, size_t, error_code&)
    {
        Collect(part);
        m_open.back().name = std::exchange(m_text, {});
        return true;
    }
    bool on_string_part(string_view part, size_t, error_code&) { return Collect(part); }
    bool on_string(string_view part, size_t, error_code&)
    {
        Collect(part);
        return Attach(std::exchange(m_text, {}));
    }
    bool on_number_part(string_view part, error_code&) { return Collect(part); }
    bool on_int64(int64_t, string_view part, error_code&) { return AttachNumber(part); }
    bool on_uint64(uint64_t, string_view part, error_code&) { return AttachNumber(part); }
    bool on_double(double, string_view part, error_code&) { return AttachNumber(part); }
    bool on_bool(bool flag, error_code&) { return Attach(flag); }
    bool on_null(error_code&) { return Attach({}); }
    bool on_comment_part(string_view, error_code&) { return true; }
    bool on_comment(string_view, error_code&) { return true; }

    UniValue TakeRoot() { return std::move(m_root); }

private:
    // An array or object that is still being read, and the name of its next member.
    struct OpenValue {
        UniValue value;
        std::string name;
    };

    bool Collect(string_view part)
    {
        m_text.append(part.data(), part.size());
        return true;
    }

    bool Open(UniValue value)
    {
        m_open.push_back({std::move(value), {}});
        return true;
    }

    bool Close()
    {
        UniValue value = std::move(m_open.back().value);
        m_open.pop_back();
        return Attach(std::move(value));
    }

    bool Attach(UniValue value)
    {
        if (m_open.empty()) {
            m_root = std::move(value);
        } else if (OpenValue& parent = m_open.back(); parent.value.IsArray()) {
            parent.value.Append(std::move(value));
        } else {
            parent.value.Add(std::move(parent.name), std::move(value));
        }
        return true;
    }

    bool AttachNumber(string_view part)
    {
        Collect(part);
        return Attach(UniValue::Number(std::exchange(m_text, {})));
    }

    std::vector<OpenValue> m_open;
    std::string m_text;
    UniValue m_root;
};

} // namespace

std::optional<UniValue> UniValue::Parse(std::string_view text)
{
    boost::json::parse_options options;
    options.max_depth = MAX_DEPTH;
    boost::json::basic_parser<Builder> parser{options};
    error_code error;
    const size_t used = parser.write_some(false, text.data(), text.size(), error);
    if (error || !parser.done()) return std::nullopt;
    if (text.find_first_not_of(" \t\r\n", used) != text.npos) return std::nullopt;
    return parser.handler().TakeRoot();
}
