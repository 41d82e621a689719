// What the blockchain methods describe alike in their help.
#pragma once

#include "rpc/framework/method_description.h"

#include <vector>

// The proof of a merged-mined block.
RPCResult AuxPowResultDescription();
// The inputs of a transaction with the outputs that they spend.
RPCResult PrevoutInputResultDescription();
std::vector<RPCResult> DeploymentResultDescription();
std::vector<RPCResult> ChainstateResultDescription();

// Both scans are started, watched and ended alike.
RPCArg ScanActionArgument();
RPCArg ScanObjectsArgument();
RPCResult ScanAbortResult();
RPCResult ScanProgressResult();
RPCResult ScanIdleResult();
