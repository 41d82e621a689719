/*
 * Turns BIP32 paths from text into numbers and back, with the hardened mark kept in bit 31 of the
 * number, and orders key origins.
 */
#include "keys/key_path.h"

#include "util/format.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <optional>

namespace {

std::optional<uint32_t> ParseStep(std::string_view item)
{
    const bool hardened = item.ends_with('\'');
    if (hardened) item.remove_suffix(1);
    const std::optional number = ParseIntegral<uint32_t>(item);
    if (!number) return std::nullopt;
    // A plain number may bring bit 31 itself: "2147483649" gives the same step as "1'".
    return *number | (hardened ? HARDENED_STEP : 0);
}

} // namespace

std::strong_ordering operator<=>(const KeyOrigin& left, const KeyOrigin& right)
{
    if (const auto order = left.fingerprint <=> right.fingerprint; order != 0) return order;
    // Comparing the vectors alone would put {1, 2} before {5}; by size {5} comes first.
    if (const auto order = left.path.size() <=> right.path.size(); order != 0) return order;
    return left.path <=> right.path;
}

bool ParseKeyPathString(std::string_view text, std::vector<uint32_t>& steps)
{
    // A slash ends an item, so nothing follows the last one.
    for (bool first = true; !text.empty(); first = false) {
        const size_t end = std::min(text.find('/'), text.size());
        const std::string_view item = text.substr(0, end);
        // The last item has no slash behind it, so the cut is capped at the end of the text.
        // "m/0'/1" appends 0x80000000 and 1.
        text.remove_prefix(std::min(end + 1, text.size()));
        if (first && item == "m") continue;
        const std::optional step = ParseStep(item);
        if (!step) return false;
        steps.push_back(*step);
    }
    return true;
}

std::string FormatKeyPathSteps(const std::vector<uint32_t>& steps, bool apostrophe)
{
    std::string text;
    for (const uint32_t step : steps) {
        text += tinyformat::formatString("/%i", step & ~HARDENED_STEP);
        if (step & HARDENED_STEP) text += apostrophe ? '\'' : 'h';
    }
    return text;
}

std::string KeyPathToString(const std::vector<uint32_t>& steps, bool apostrophe)
{
    return "m" + FormatKeyPathSteps(steps, apostrophe);
}
