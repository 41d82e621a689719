// Amounts, scripts and transactions as the JSON and texts that every client of the node sees.
#pragma once

#include "primitives/amount.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdint>
#include <string>

struct CTxUndo;
class SigningProvider;

// How much a transaction's JSON shows; TxToUniv starts at SHOW_DETAILS.
enum class TxVerbosity : int {
    SHOW_TXID = 0,
    SHOW_DETAILS = 1,
    SHOW_DETAILS_WITH_PREVOUT = 2,
};

// Always with eight decimals.
UniValue AmountToUniv(CAmount amount);

// Empty for a type without a name.
std::string SighashTypeToString(unsigned char type);

// The script's operations in words; decoding shows the type of the signatures in a scriptSig.
std::string ScriptToAsmText(const CScript& script, bool decode_sighash = false);
// A compact form that ParseScriptAsm reads.
std::string ScriptToParseableText(const CScript& script);

// Both append to the object. The provider may know more about the script than it shows itself.
void ScriptPubKeyToJson(const CScript& script, UniValue& object, bool include_hex,
                        bool include_address = false, const SigningProvider* provider = nullptr);
// The undo data must hold the coin of every input. Throws NonFatalCheckError when the fee makes no sense.
void TxToUniv(const CTransaction& transaction, const uint256& block_hash, UniValue& object,
              bool include_hex = true, const CTxUndo* undo = nullptr,
              TxVerbosity verbosity = TxVerbosity::SHOW_DETAILS);

std::string TransactionToHex(const CTransaction& transaction);
