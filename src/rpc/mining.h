#pragma once

#include "consensus/validation_state.h"
#include "rpc/framework/method_description.h"
#include "json/univalue.h"

class RPCCommandTable;

void RegisterMiningRPCs(RPCCommandTable& table);

// What miners are told of a checked block (BIP22): null when it is valid, else why not. Throws an error
// object when the check itself failed.
UniValue BlockStateToJSON(const BlockValidationState& state);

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
