#pragma once

#include "primitives/transaction.h"
#include "script/sighash.h"

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

// Why an input must not spend its P2QR output; empty when it may. None when it spends no such output.
std::optional<std::string> FindP2QRInputFault(const CTransaction& tx, size_t input_index,
                                              const std::vector<CTxOut>& spent_outputs,
                                              const P2QRSighashMidstate& midstate);

// For every input, whether it spends a P2QR output and may do so. There is one spent output for each.
std::vector<bool> FindSoundP2QRInputs(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs);
