/*
 * Turns hex text into a script byte for byte, without adding pushes.
 */
#pragma once

#include "primitives/script.h"
#include "util/hex.h"

#include <string_view>

inline CScript ScriptFromHex(std::string_view hex)
{
    const auto bytes = ParseHexBytes(hex);
    return CScript(bytes.begin(), bytes.end());
}
