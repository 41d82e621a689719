// Raw transactions out of JSON arguments, and what signing them gave as JSON.
//
// Whatever a caller got wrong is thrown as a JSON-RPC error.
#pragma once

#include "address/destination.h"
#include "chain/coins.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "psbt/psbt.h"
#include "rpc/framework/method_description.h"
#include "util/translation.h"
#include "json/univalue.h"

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

class FlatSigningProvider;

// `replaceable` chooses the sequence numbers of inputs that bring none, and is checked when it is true.
CMutableTransaction BuildRawTransaction(const UniValue& inputs, const UniValue& outputs,
                                        const UniValue& lock_time, std::optional<bool> replaceable);

// The lock time must have been set: default sequence numbers depend on it.
void AddRawTxInputs(CMutableTransaction& tx, const UniValue& inputs, std::optional<bool> replaceable);
void AddRawTxOutputs(CMutableTransaction& tx, const UniValue& outputs);

// One object out of an array of objects with one key each. Keys may repeat.
UniValue NormalizeRawTxOutputs(const UniValue& outputs);
// Data outputs are destinations without an address.
std::vector<std::pair<TxDestination, CAmount>> ParseRawTxOutputs(const UniValue& outputs);

// Adds the outputs that a caller describes to the coins, and their scripts to the provider, if there is one.
// An output without an amount counts as MAX_MONEY_AMOUNT.
void LoadPrevoutsFromJson(const UniValue& previous_outputs, FlatSigningProvider* provider,
                          std::map<COutPoint, UnspentCoin>& coins);

Psbt ParsePsbtArgument(const UniValue& text);

void SignRawTransactionToJson(CMutableTransaction& tx, const FlatSigningProvider& provider,
                              const std::map<COutPoint, UnspentCoin>& coins, const UniValue& hash_type,
                              UniValue& result);
void SigningResultToJson(const CMutableTransaction& tx, bool complete,
                         const std::map<COutPoint, UnspentCoin>& coins,
                         const std::map<int, bilingual_str>& errors, UniValue& result);

// The argument that says how a transaction is written, and the transaction read so.
RPCArg IsWitnessArgument();
CMutableTransaction DecodeTransactionArgument(const UniValue& hex, const UniValue& is_witness);

// ---- What methods that sign say of themselves ----

// `introduction` ends in front of the list of types.
RPCArg SighashTypeArg(const std::string& introduction);
// For LoadPrevoutsFromJson.
RPCArg PreviousOutputsArg(const std::string& script_description);
// What SigningResultToJson writes.
std::vector<RPCResult> SigningResultDoc();
