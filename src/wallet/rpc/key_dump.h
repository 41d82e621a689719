// The text file that lists the keys and scripts of a legacy wallet, one a line.
#pragma once

#include "address/destination.h"
#include "keys/private_key.h"

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace wallet {

inline constexpr std::string_view DUMP_LABEL_FIELD = "label=";

// Spaces, control characters, "%" and all beyond ASCII become "%" and two digits.
std::string EscapeDumpLabel(std::string_view label);
std::string UnescapeDumpLabel(std::string_view text);

// The order of keys in the file.
struct KeyBirthOrder {
    int64_t time;
    CKeyID id;

    friend auto operator<=>(const KeyBirthOrder&, const KeyBirthOrder&) = default;
};

} // namespace wallet
