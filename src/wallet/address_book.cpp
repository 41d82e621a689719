/*
 * Turns an address purpose into its text and back. The enumerator's number is the index into
 * PURPOSE_TEXTS, so both must keep the same order; an unknown text gives no purpose.
 */
#include "wallet/address_book.h"

#include <array>

namespace wallet {
namespace {

constexpr std::array<std::string_view, 3> PURPOSE_TEXTS{"receive", "send", "refund"};

} // namespace

std::string AddressPurposeText(AddressPurpose purpose)
{
    return std::string{PURPOSE_TEXTS.at(static_cast<size_t>(purpose))};
}

std::optional<AddressPurpose> ParseAddressPurpose(std::string_view text)
{
    for (size_t index = 0; index < PURPOSE_TEXTS.size(); ++index) {
        if (PURPOSE_TEXTS[index] == text) return static_cast<AddressPurpose>(index);
    }
    return std::nullopt;
}

} // namespace wallet
