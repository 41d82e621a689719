#pragma once

#include <charconv>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// A JSON value.
//
// Numbers keep their exact text; objects keep their members in order, repeated names included.
// Reading a value as a type that it does not have throws type_error.
class UniValue
{
public:
    enum class Type { Null, Bool, Number, String, Array, Object };

    struct type_error : std::runtime_error {
        using std::runtime_error::runtime_error;
    };

    // A name and a value; complete below this class.
    struct Member;

    // Makes the elements of an array whose text is large.
    struct ElementMaker {
        size_t size;
        size_t text_size; // about
        std::function<UniValue(size_t index)> make;
    };

    UniValue() = default;
    template <std::same_as<bool> T>
    UniValue(T flag) : m_content{flag}
    {
    }
    template <std::integral T>
    requires(!std::same_as<T, bool> && !std::same_as<T, char>) UniValue(T number);
    // At most 16 significant digits; null when not finite, which JSON cannot express.
    UniValue(double number);
    UniValue(std::string text);
    UniValue(std::string_view text);
    UniValue(const char* text);
    UniValue(std::vector<UniValue> elements);

    static UniValue Array();
    // Writing makes one element after the other, so that they never lie in memory together. Whoever reads the
    // array gets all of them made first.
    static UniValue ArrayMadeWhenWritten(ElementMaker maker);
    static UniValue Object();
    // `text` must be a JSON number; it is kept and written as it stands.
    static UniValue Number(std::string text);

    Type GetType() const { return GetElementMaker() ? Type::Array : static_cast<Type>(m_content.index()); }
    // "null", "bool", "number", "string", "array", "object".
    static std::string_view TypeName(Type type);
    bool IsNull() const { return GetType() == Type::Null; }
    bool IsBool() const { return GetType() == Type::Bool; }
    bool IsNumber() const { return GetType() == Type::Number; }
    bool IsString() const { return GetType() == Type::String; }
    bool IsArray() const { return GetType() == Type::Array; }
    bool IsObject() const { return GetType() == Type::Object; }

    bool get_bool() const;
    const std::string& get_str() const;
    const std::string& get_number_text() const;
    // Refuses fractions, exponents and what does not fit: std::runtime_error "JSON integer out of range".
    template <std::integral T>
    T get_int() const;
    double get_real() const;
    const std::vector<UniValue>& get_array() const;
    std::vector<UniValue>& get_array();
    // Null unless the elements of this array have still to be made.
    const ElementMaker* GetElementMaker() const
    {
        const MakerPointer* const maker = std::get_if<MakerPointer>(&m_content);
        return maker ? maker->get() : nullptr;
    }
    const std::vector<Member>& get_object() const;
    std::vector<Member>& get_object();

    // Elements of an array or members of an object; 0 for everything else.
    size_t size() const;
    bool empty() const { return size() == 0; }

    // The element or member value at `index`, or the first member called `name`; a null value when there is
    // none.
    const UniValue& operator[](size_t index) const;
    const UniValue& operator[](std::string_view name) const;
    // The same, but a null pointer when there is none.
    const UniValue* Find(std::string_view name) const;
    UniValue* Find(std::string_view name);

    // Adds to the end of an array.
    void Append(UniValue value);
    // Adds to the end of an object without looking for the name.
    void Add(std::string name, UniValue value);
    // Replaces the first member called `name` in its place, or adds one.
    void Set(std::string name, UniValue value);

    // Compact without indentation; else each element and member stands on a line of its own.
    std::string Write(unsigned indentation = 0) const;
    void WriteTo(std::string& out, unsigned indentation = 0) const;

    // Any one JSON value in UTF-8, nested at most MAX_DEPTH deep; white space may surround it, nothing else.
    static std::optional<UniValue> Parse(std::string_view text);
    static constexpr size_t MAX_DEPTH = 512;

    bool operator==(const UniValue& other) const;

private:
    using MakerPointer = std::shared_ptr<const ElementMaker>;
    struct NumberText {
        std::string text;
        bool operator==(const NumberText&) const = default;
    };

    template <std::integral T>
    static std::string IntegerText(T number)
    {
        char digits[24];
        return {digits, std::to_chars(digits, digits + sizeof(digits), number).ptr};
    }
    template <typename Content>
    const Content& Require(Type expected) const;
    [[noreturn]] static void ThrowOutOfRange();

    // In the order of Type. Reading an array puts its elements in the place of their maker.
    mutable std::variant<std::monostate, bool, NumberText, std::string, std::vector<UniValue>,
                         std::vector<Member>, MakerPointer>
        m_content;
};

struct UniValue::Member {
    std::string name;
    UniValue value;

    bool operator==(const Member&) const = default;
};

template <std::integral T>
requires(!std::same_as<T, bool> && !std::same_as<T, char>) UniValue::UniValue(T number)
    : m_content{NumberText{IntegerText(number)}}
{
}

template <std::integral T>
T UniValue::get_int() const
{
    const std::string& text = get_number_text();
    T number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size()) ThrowOutOfRange();
    return number;
}
