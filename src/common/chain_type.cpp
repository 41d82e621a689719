#include "common/chain_type.h"

#include "util/checks.h"

#include <algorithm>
#include <array>

namespace {

// In the order of ChainType.
constexpr std::array<std::string_view, 4> CHAIN_NAMES{"main", "signet", "regtest", "testnet5"};

} // namespace

std::string ChainTypeName(ChainType type)
{
    const auto index = static_cast<size_t>(type);
    FATAL_CHECK(index < CHAIN_NAMES.size());
    return std::string{CHAIN_NAMES[index]};
}

std::optional<ChainType> ChainTypeFromName(std::string_view name)
{
    const auto entry = std::ranges::find(CHAIN_NAMES, name);
    if (entry == CHAIN_NAMES.end()) return std::nullopt;
    return static_cast<ChainType>(entry - CHAIN_NAMES.begin());
}
