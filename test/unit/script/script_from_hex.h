#pragma once

#include "primitives/script.h"
#include "util/hex.h"

#include <string>

inline CScript ScriptFromHex(const std::string& hex)
{
    const auto bytes = ParseHexBytes(hex);
    return CScript(bytes.begin(), bytes.end());
}
