#include "json/univalue.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace {

constinit const UniValue NULL_VALUE;

} // namespace

UniValue::UniValue(double number)
{
    if (!std::isfinite(number)) return;
    char digits[32];
    const auto [end, error] =
        std::to_chars(digits, digits + sizeof(digits), number, std::chars_format::general, 16);
    m_content = NumberText{{digits, end}};
}

UniValue::UniValue(std::string text) : m_content{std::move(text)} {}

UniValue::UniValue(std::string_view text) : m_content{std::string{text}} {}

UniValue::UniValue(const char* text) : m_content{std::string{text}} {}

UniValue::UniValue(std::vector<UniValue> elements) : m_content{std::move(elements)} {}

UniValue UniValue::Array() { return std::vector<UniValue>{}; }

UniValue UniValue::ArrayMadeWhenWritten(ElementMaker maker)
{
    UniValue array;
    array.m_content = std::make_shared<const ElementMaker>(std::move(maker));
    return array;
}

UniValue UniValue::Object()
{
    UniValue object;
    object.m_content = std::vector<Member>{};
    return object;
}

UniValue UniValue::Number(std::string text)
{
    UniValue number;
    number.m_content = NumberText{std::move(text)};
    return number;
}

std::string_view UniValue::TypeName(Type type)
{
    static constexpr std::array<std::string_view, 6> NAMES{"null",   "bool",  "number",
                                                           "string", "array", "object"};
    return NAMES.at(static_cast<size_t>(type));
}

template <typename Content>
const Content& UniValue::Require(Type expected) const
{
    if (const Content* content = std::get_if<Content>(&m_content)) return *content;
    std::string message{"JSON value of type "};
    message.append(TypeName(GetType())).append(" is not of expected type ").append(TypeName(expected));
    throw type_error{message};
}

void UniValue::ThrowOutOfRange() { throw std::runtime_error{"JSON integer out of range"}; }

bool UniValue::get_bool() const { return Require<bool>(Type::Bool); }

const std::string& UniValue::get_str() const { return Require<std::string>(Type::String); }

const std::string& UniValue::get_number_text() const { return Require<NumberText>(Type::Number).text; }

double UniValue::get_real() const
{
    const std::string& text = get_number_text();
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size()) {
        throw std::runtime_error{"JSON double out of range"};
    }
    return number;
}

const std::vector<UniValue>& UniValue::get_array() const
{
    if (const ElementMaker* maker = GetElementMaker()) {
        std::vector<UniValue> elements;
        elements.reserve(maker->size);
        for (size_t i = 0; i < maker->size; ++i) elements.push_back(maker->make(i));
        m_content = std::move(elements);
    }
    return Require<std::vector<UniValue>>(Type::Array);
}

std::vector<UniValue>& UniValue::get_array()
{
    return const_cast<std::vector<UniValue>&>(std::as_const(*this).get_array());
}

const std::vector<UniValue::Member>& UniValue::get_object() const
{
    return Require<std::vector<Member>>(Type::Object);
}

std::vector<UniValue::Member>& UniValue::get_object()
{
    return const_cast<std::vector<Member>&>(std::as_const(*this).get_object());
}

size_t UniValue::size() const
{
    if (IsArray()) return get_array().size();
    if (IsObject()) return get_object().size();
    return 0;
}

const UniValue& UniValue::operator[](size_t index) const
{
    if (index >= size()) return NULL_VALUE;
    return IsArray() ? get_array()[index] : get_object()[index].value;
}

const UniValue& UniValue::operator[](std::string_view name) const
{
    const UniValue* value = Find(name);
    return value ? *value : NULL_VALUE;
}

const UniValue* UniValue::Find(std::string_view name) const
{
    if (!IsObject()) return nullptr;
    const std::vector<Member>& members = get_object();
    const auto member = std::ranges::find(members, name, &Member::name);
    return member == members.end() ? nullptr : &member->value;
}

UniValue* UniValue::Find(std::string_view name)
{
    return const_cast<UniValue*>(std::as_const(*this).Find(name));
}

void UniValue::Append(UniValue value) { get_array().push_back(std::move(value)); }

void UniValue::Add(std::string name, UniValue value)
{
    get_object().emplace_back(std::move(name), std::move(value));
}

void UniValue::Set(std::string name, UniValue value)
{
    if (UniValue* present = Find(name)) {
        *present = std::move(value);
    } else {
        Add(std::move(name), std::move(value));
    }
}

bool UniValue::operator==(const UniValue& other) const
{
    if (IsArray() && other.IsArray()) return get_array() == other.get_array();
    return m_content == other.m_content;
}
