// Says how far a partially signed transaction is from being complete.
#pragma once

#include "keys/public_key.h"
#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "primitives/script.h"
#include "psbt/psbt.h"
#include "util/uint256.h"

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

struct PsbtInputAnalysis {
    bool has_utxo{false};
    bool is_final{false};
    PSBTRole next{PSBTRole::CREATOR};

    std::vector<CKeyID> absent_pubkeys;
    std::vector<CKeyID> absent_sigs;
    ScriptId absent_redeem_script;
    // SHA-256 of the script.
    uint256 absent_witness_script;
};

struct PsbtAnalysis {
    // Known when everything but signatures is there.
    std::optional<size_t> estimated_vsize;
    std::optional<CFeeRatePerKvB> estimated_feerate;
    // Known when all spent outputs are.
    std::optional<CAmount> fee;
    std::vector<PsbtInputAnalysis> inputs;
    PSBTRole next{PSBTRole::CREATOR};
    // Why the PSBT can never become a valid transaction; all else is empty then.
    std::string error;

    void MarkInvalid(std::string message);
};

PsbtAnalysis PsbtAnalyze(Psbt psbt);
