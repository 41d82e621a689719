/*
 * Translates log categories and levels to and from their names. Categories are looked up by name
 * in a sorted table and by bit in an array built from it at compile time, while levels are
 * positions in a list.
 */
#include "logging/categories.h"

#include "util/checks.h"
#include "util/text.h"

#include <algorithm>
#include <bit>
#include <ranges>

namespace {

// The binary search in ParseLogCategory relies on this order.
static_assert(std::ranges::is_sorted(CATEGORY_NAME_TABLE, {}, &LogCategoryName::name));

// The name of each bit; empty for bits without one.
constexpr std::array<std::string_view, 64> LOG_CATEGORIES_BY_FLAG = [] {
    std::array<std::string_view, 64> names{};
    for (const auto& [name, category] : CATEGORY_NAME_TABLE) {
        // The bit's position is the index: category value 8 goes to slot 3.
        names[std::countr_zero(static_cast<uint64_t>(category))] = name;
    }
    return names;
}();

// The order must match the values of LogLevel, as positions are cast both ways: "info" is 2.
constexpr std::array<std::string_view, 5> LEVEL_NAMES{"trace", "debug", "info", "warning", "error"};

} // namespace

bool ParseLogCategory(std::string_view name, LogCategory& category)
{
    if (name.empty() || name == "1" || name == "all") {
        category = LogCategory::ALL;
        return true;
    }
    const auto entry = std::ranges::lower_bound(CATEGORY_NAME_TABLE, name, {}, &LogCategoryName::name);
    // An unknown name leaves the caller's category untouched.
    if (entry == CATEGORY_NAME_TABLE.end() || entry->name != name) return false;
    category = entry->category;
    return true;
}

std::string_view LogCategoryText(LogCategory category)
{
    if (category == LogCategory::ALL) return "all";
    const auto bits = static_cast<uint64_t>(category);
    // Combinations of several bits have no single name.
    FATAL_CHECK(std::has_single_bit(bits));
    const std::string_view name = LOG_CATEGORIES_BY_FLAG[std::countr_zero(bits)];
    FATAL_CHECK(!name.empty());
    return name;
}

std::string LogCategoriesText()
{
    return JoinTexts(CATEGORY_NAME_TABLE | std::views::transform(&LogCategoryName::name));
}

std::optional<LogLevel> ParseLogLevel(std::string_view name)
{
    const auto entry = std::ranges::find(LEVEL_NAMES, name);
    if (entry == LEVEL_NAMES.end()) return std::nullopt;
    return static_cast<LogLevel>(entry - LEVEL_NAMES.begin());
}

std::string_view LogLevelName(LogLevel level)
{
    const auto index = static_cast<size_t>(level);
    FATAL_CHECK(index < LEVEL_NAMES.size());
    return LEVEL_NAMES[index];
}
