// Reads the key expressions of descriptors.
#pragma once

#include "script/descriptor/key_expressions.h"
#include "script/signing/provider.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// One key for each branch of a multipath key, else a single one; none on failure. Private keys of the text go
// into `out` in any case.
std::vector<std::unique_ptr<PubkeyProvider>> ParseKeyExpression(uint32_t key_index, std::string_view text,
                                                                ScriptNestingContext context,
                                                                FlatSigningProvider& out, std::string& error);
