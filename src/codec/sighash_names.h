// The names of the signature-hash types that a signature can end with.
#pragma once

#include <array>
#include <string_view>

struct SighashName {
    unsigned char type;
    std::string_view name;
};

inline constexpr std::array<SighashName, 6> SIGHASH_NAMES{{
    {0x01, "ALL"},
    {0x02, "NONE"},
    {0x03, "SINGLE"},
    {0x81, "ALL|ANYONECANPAY"},
    {0x82, "NONE|ANYONECANPAY"},
    {0x83, "SINGLE|ANYONECANPAY"},
}};
