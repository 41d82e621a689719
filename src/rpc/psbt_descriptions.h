#pragma once

#include "rpc/framework/method_description.h"

#include <vector>

// What the help of decodepsbt says of a PSBT's records.
std::vector<RPCResult> DecodedPsbtDoc();
