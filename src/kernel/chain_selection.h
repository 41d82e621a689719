#pragma once

#include "common/chain_type.h"
#include "kernel/chain_params.h"

#include <memory>
#include <optional>

class ArgsManager;

// Builds a network's parameters as the options shape them. Throws std::runtime_error on an invalid option.
std::unique_ptr<const ChainParams> MakeChainParams(const ArgsManager& args, ChainType chain);

// Chooses the network of this process, once, before other threads start. Throws as MakeChainParams; the base
// parameters are then those of the new network already.
void SelectChainParams(ChainType chain);
// A network must have been chosen.
const ChainParams& GetChainParams();

void ReadSignetOptions(const ArgsManager& args, SignetOptions& options);
void ReadRegTestArgs(const ArgsManager& args, RegtestOptions& options);

// The network whose peer messages start with these bytes.
std::optional<ChainType> FindNetworkByMessageStart(const MessageStartChars& message_start);
