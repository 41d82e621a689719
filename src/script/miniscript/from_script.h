// Finds the miniscript behind a script.
#pragma once

#include "primitives/script.h"
#include "script/miniscript/from_text.h"
#include "script/miniscript/tree.h"

namespace miniscript {

// Null for a script that is no valid miniscript. Whether it is sane, the tree's checks tell.
NodePtr NodeFromScript(const CScript& script, KeyContext& context);

} // namespace miniscript
