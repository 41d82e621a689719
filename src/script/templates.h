// The known forms of output scripts, and the scripts that hold bare keys.
#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"

#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

enum class ScriptTemplateType {
    NONSTANDARD = 0,
    ANCHOR = 1,
    PUBKEY = 2,
    PUBKEYHASH = 3,
    SCRIPTHASH = 4,
    MULTISIG = 5,
    NULL_DATA = 6,
    WITNESS_V0_SCRIPTHASH = 7,
    WITNESS_V0_KEYHASH = 8,
    WITNESS_V1_TAPROOT = 9,
    WITNESS_UNKNOWN = 10,
    QUORVANE_P2QR = 11,
    QUORVANE_P2QR_TIMELOCK = 12,
};

std::string_view TemplateTypeName(ScriptTemplateType type);

// Finds a script's template and what the template carries, in script order: keys, hashes, programs.
// A multisig's first and last items are its two numbers, one raw byte each; an unknown witness program
// comes after one byte with its version.
ScriptTemplateType MatchScriptTemplate(const CScript& script,
                                       std::vector<std::vector<unsigned char>>& solutions);
ScriptTemplateType MatchScriptTemplate(const CScript& script);

// The threshold and the keys of a tapscript k-of-n; the keys are views into the script.
std::optional<std::pair<int, std::vector<std::span<const unsigned char>>>>
MatchMultiAScript(const CScript& script);

CScript ScriptForRawPubKey(const CPubKey& key);
// Neither the threshold nor the number of keys is checked.
CScript MultisigScript(int required, const std::vector<CPubKey>& keys);
