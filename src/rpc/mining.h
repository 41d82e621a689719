#pragma once

#include "consensus/validation_state.h"
#include "rpc/framework/method_description.h"
#include "json/univalue.h"

#include <string_view>

class RPCCommandTable;

void RegisterMiningRPCs(RPCCommandTable& table);

// What miners are told of a checked block (BIP22): null when it is valid, else why not. Throws an error
// object when the check itself failed.
UniValue BlockStateToJSON(const BlockValidationState& state);

// Ends the refusal of work to a miner whose node is in the initial download: nobody else may be able to end a
// standstill.
inline constexpr std::string_view STANDSTILL_HINT{
    " If the whole network has stood still, restart the node with a higher -maxtipage."};

// [block_template_method.cpp]
RPCHelpMan getblocktemplate();
// [block_submission.cpp]
RPCHelpMan submitblock();
RPCHelpMan submitheader();
RPCHelpMan createauxblock();
RPCHelpMan submitauxblock();
// [block_generation.cpp]
RPCHelpMan generatetoaddress();
RPCHelpMan generatetodescriptor();
RPCHelpMan generateblock();
RPCHelpMan generate();
