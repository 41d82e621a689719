#pragma once

#include "primitives/transaction.h"
#include "tools/edit_commands.h"
#include "json/univalue.h"

#include <string>
#include <string_view>
#include <vector>

// Adds the signatures that the keys in the register "privatekeys" allow for the outputs in "prevtxs". Inputs
// that cannot be signed stay as they are. Needs the signing context.
void TxToolSign(CMutableTransaction& tx, const TxToolRegisters& registers, const std::string& hash_type_name);

std::vector<unsigned char> TxToolParseHexField(const UniValue& value, std::string_view name);
