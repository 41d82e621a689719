#pragma once

#include "chain/coins.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/signing/input_signatures.h"
#include "util/translation.h"

#include <cstddef>
#include <cstdint>
#include <map>

class SigningProvider;
struct PrecomputedTxData;

// What an input carries already: its scripts, the inner ones only if the output asks for them, and the
// signatures that verify. Taproot signatures can be judged only with precomputed data.
InputSigningData SignatureDataFromInput(const CMutableTransaction& tx, uint32_t input_index,
                                        const CTxOut& spent_output,
                                        const PrecomputedTxData* precomputed = nullptr);
void ApplySignatureToInput(CTxIn& input, const InputSigningData& data);

// Whether an input asks for so many signature checks that a transaction with this many inputs could fill a
// block's share of them. Whoever wants to be relayed asks for 20 at most.
bool AsksForTooManyChecks(const CScript& input_script, const CScriptWitness& witness,
                          const CScript& spent_script, size_t input_count);

// Signs every input that it can, and rewrites all of them. `errors` gets a text for each input that does not
// verify afterwards, and loses those of inputs that do; true when none is left. Hash type 0 is the default.
//
// P2QR coins cannot be signed for here, but the signatures of others stay. All inputs stay as they are when
// the transaction is so large that it may only spend P2QR coins: each ordinary signature would hash all of
// it.
//
// An unknown amount is passed as MAX_MONEY_AMOUNT.
bool SignTransactionInputs(CMutableTransaction& tx, const SigningProvider& provider,
                           const std::map<COutPoint, UnspentCoin>& coins, int hash_type,
                           std::map<int, bilingual_str>& errors);

// Whether the script is a witness program, or P2SH around one that the provider knows.
bool IsWitnessOutputScript(const SigningProvider& provider, const CScript& script);
