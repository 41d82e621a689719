#pragma once

#include "rpc/framework/method_description.h"

#include <vector>

namespace interfaces {

// Describes what MergedMiner::createAuxBlock gives.
std::vector<RPCResult> DescribeAuxBlock();

} // namespace interfaces
