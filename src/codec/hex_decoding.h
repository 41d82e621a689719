// Scripts, transactions and blocks from the texts that users and client programs supply.
#pragma once

#include "primitives/block.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "util/outcome.h"

#include <string_view>

// Reads a script written as words: numbers, 0x and raw bytes, 'quoted data' and opcode names.
// Throws std::runtime_error at the first word that is none of these.
CScript ParseScriptAsm(std::string_view text);

// The signature-hash type of a name such as "ALL|ANYONECANPAY".
util::Outcome<int> SighashFromString(std::string_view name);

// Tries the readings that are permitted and takes the one with sound scripts. The transaction changes only
// on success.
bool DecodeTransactionHex(CMutableTransaction& transaction, std::string_view hex, bool permit_legacy = false,
                          bool permit_witness = true);

// Bytes that follow are ignored. After a failure the result is to be discarded.
bool DecodeBlockHeaderHex(CBlockHeader& header, std::string_view hex);
bool DecodeBlockHex(CBlock& block, std::string_view hex);
