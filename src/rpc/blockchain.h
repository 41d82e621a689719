#pragma once

#include "rpc/framework/method_description.h"

// REST answers with these as well.
RPCHelpMan getblockchaininfo();
RPCHelpMan getdeploymentinfo();
