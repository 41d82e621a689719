// The commands that change a transaction, each with the text behind its "=". What does not fit throws
// std::runtime_error with the text for the user.
#pragma once

#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

// JSON values that `load` and `set` leave for `sign`, by name.
using TxToolRegisters = std::map<std::string, UniValue>;

CAmount TxToolParseOutputValue(std::string_view text);
// White space around the digits is allowed.
uint32_t TxToolParseUInt32(std::string_view text, std::string_view error);

void SetTxVersion(CMutableTransaction& tx, const std::string& value);
void SetTxLockTime(CMutableTransaction& tx, const std::string& value);
void MakeTxReplaceable(CMutableTransaction& tx, const std::string& value);
void DeleteTxInput(CMutableTransaction& tx, const std::string& value);
void DeleteTxOutput(CMutableTransaction& tx, const std::string& value);
void AddTxInput(CMutableTransaction& tx, const std::string& value);
void AddTxAddressOutput(CMutableTransaction& tx, const std::string& value);
// Checking public keys needs no signing context, only the making of signatures does.
void AddTxPubKeyOutput(CMutableTransaction& tx, const std::string& value);
void AddTxMultisigOutput(CMutableTransaction& tx, const std::string& value);
void AddTxScriptOutput(CMutableTransaction& tx, const std::string& value);
void AddTxDataOutput(CMutableTransaction& tx, const std::string& value);

void TxToolRegisterJson(TxToolRegisters& registers, const std::string& name, std::string_view json);
void LoadRegister(TxToolRegisters& registers, const std::string& value);
void SetRegister(TxToolRegisters& registers, const std::string& value);
