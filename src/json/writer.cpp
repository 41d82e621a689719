#include "json/univalue.h"

#include "util/hex.h"
#include "util/utf8.h"

#include <array>
#include <ranges>

namespace {

// What stands for each byte inside a JSON text: 0 for the byte itself, 'u' for its number, '8' for a part of
// a longer character, else a letter.
constexpr std::array<char, 256> ESCAPES = [] {
    std::array<char, 256> escapes{};
    for (int byte = 0; byte < 0x20; ++byte) escapes[byte] = 'u';
    escapes[0x7f] = 'u';
    for (int byte = 0x80; byte <= 0xff; ++byte) escapes[byte] = '8';
    escapes['"'] = '"';
    escapes['\\'] = '\\';
    escapes['\b'] = 'b';
    escapes['\f'] = 'f';
    escapes['\n'] = 'n';
    escapes['\r'] = 'r';
    escapes['\t'] = 't';
    return escapes;
}();

constexpr std::string_view REPLACEMENT_CHARACTER = "\ufffd";

void WriteText(std::string& out, std::string_view text)
{
    out += '"';
    size_t copied = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const unsigned char byte = text[i];
        const char escape = ESCAPES[byte];
        if (!escape) continue;
        if (escape == '8') {
            if (const size_t size = Utf8CharacterSize(text.substr(i))) {
                i += size - 1;
                continue;
            }
            // No reader would take the text otherwise. Names of files and labels may hold anything.
            out.append(text, copied, i - copied).append(REPLACEMENT_CHARACTER);
            copied = i + 1;
            continue;
        }
        out.append(text, copied, i - copied).append(1, '\\').append(1, escape);
        if (escape == 'u') out.append("00").append(BytesToHex({&byte, 1}));
        copied = i + 1;
    }
    out.append(text, copied).append(1, '"');
}

// What a value's text takes up without indentation and escapes.
size_t PlainLength(const UniValue& value)
{
    size_t length = 2; // quotation marks, brackets
    switch (value.GetType()) {
    case UniValue::Type::Null:
    case UniValue::Type::Bool: return 5;
    case UniValue::Type::Number: return value.get_number_text().size();
    case UniValue::Type::String: return length + value.get_str().size();
    case UniValue::Type::Array:
        if (const UniValue::ElementMaker* maker = value.GetElementMaker()) return length + maker->text_size;
        for (const UniValue& element : value.get_array()) length += PlainLength(element) + 1;
        return length;
    case UniValue::Type::Object:
        for (const auto& [name, member] : value.get_object()) length += name.size() + PlainLength(member) + 4;
        return length;
    }
    return length;
}

class Writer
{
public:
    Writer(std::string& out, unsigned indentation) : m_out{out}, m_indentation{indentation} {}

    void Write(const UniValue& value)
    {
        switch (value.GetType()) {
        case UniValue::Type::Null: m_out += "null"; break;
        case UniValue::Type::Bool: m_out += value.get_bool() ? "true" : "false"; break;
        case UniValue::Type::Number: m_out += value.get_number_text(); break;
        case UniValue::Type::String: WriteText(m_out, value.get_str()); break;
        case UniValue::Type::Array: WriteArray(value); break;
        case UniValue::Type::Object:
            WriteItems('{', value.get_object(), '}', [&](const UniValue::Member& member) {
                WriteText(m_out, member.name);
                m_out += m_indentation ? ": " : ":";
                Write(member.value);
            });
            break;
        }
    }

private:
    void WriteArray(const UniValue& array)
    {
        if (const UniValue::ElementMaker* maker = array.GetElementMaker()) {
            WriteItems('[', std::views::iota(size_t{0}, maker->size), ']',
                       [&](size_t index) { Write(maker->make(index)); });
        } else {
            WriteItems('[', array.get_array(), ']', [&](const UniValue& element) { Write(element); });
        }
    }

    template <typename Items, typename WriteItem>
    void WriteItems(char open, const Items& items, char close, const WriteItem& write_item)
    {
        m_out += open;
        ++m_level;
        bool first = true;
        for (const auto& item : items) {
            if (!first) m_out += ',';
            first = false;
            StartLine();
            write_item(item);
        }
        --m_level;
        StartLine();
        m_out += close;
    }

    void StartLine()
    {
        if (m_indentation) m_out.append(1, '\n').append(size_t{m_level} * m_indentation, ' ');
    }

    std::string& m_out;
    unsigned m_indentation;
    unsigned m_level{0};
};

} // namespace

std::string UniValue::Write(unsigned indentation) const
{
    std::string out;
    WriteTo(out, indentation);
    return out;
}

void UniValue::WriteTo(std::string& out, unsigned indentation) const
{
    // Texts of many megabytes would be copied again and again while they grow.
    out.reserve(out.size() + PlainLength(*this) + 1);
    Writer{out, indentation}.Write(*this);
}
