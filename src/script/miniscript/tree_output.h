// Writes miniscript trees as scripts and as texts.
#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/miniscript/tree.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>

namespace miniscript {

// The keys are those that the tree's indexes mean. Tapscript uses their x coordinates alone.
CScript EmitScript(const Node& root, std::span<const CPubKey> keys);

// None when one of the keys has no text.
std::optional<std::string> EmitText(const Node& root,
                                    const std::function<std::optional<std::string>(uint32_t)>& text_of_key);

} // namespace miniscript
