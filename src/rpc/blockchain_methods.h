// The definitions of the blockchain methods, each in the file of its subject.
#pragma once

#include "rpc/framework/method_description.h"

// State of the chain; REST answers with the first two as well. [blockchain.cpp]
RPCHelpMan getblockchaininfo();
RPCHelpMan getdeploymentinfo();
RPCHelpMan getblockcount();
RPCHelpMan getbestblockhash();
RPCHelpMan getdifficulty();
RPCHelpMan getchaintips();
RPCHelpMan getchainstates();
