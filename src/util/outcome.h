#pragma once

#include "util/checks.h"
#include "util/translation.h"

#include <type_traits>
#include <utility>
#include <variant>

namespace util {

// A value, or the text that tells the user why there is none. Outcome<void> says only whether it worked:
// `return {};` is success.
template <typename T>
class Outcome
{
public:
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

    Outcome() requires std::is_void_v<T> : m_content{std::in_place_index<1>} {}
    Outcome(Value value) : m_content{std::in_place_index<1>, std::move(value)} {}
    Outcome(bilingual_str error) : m_content{std::in_place_index<0>, std::move(error)} {}

    bool has_value() const { return m_content.index() == 1; }
    explicit operator bool() const { return has_value(); }

    // Only for an outcome that has a value.
    const Value& value() const
    {
        FATAL_CHECK(has_value());
        return *std::get_if<1>(&m_content);
    }
    Value& value()
    {
        FATAL_CHECK(has_value());
        return *std::get_if<1>(&m_content);
    }
    const Value& operator*() const { return value(); }
    Value& operator*() { return value(); }
    const Value* operator->() const { return &value(); }
    Value* operator->() { return &value(); }

    template <typename U>
    friend bilingual_str OutcomeErrorText(const Outcome<U>& outcome);

private:
    std::variant<bilingual_str, Value> m_content;
};

// The error's text; empty when the outcome has a value.
template <typename T>
bilingual_str OutcomeErrorText(const Outcome<T>& outcome)
{
    return outcome.has_value() ? bilingual_str{} : std::get<0>(outcome.m_content);
}

} // namespace util
