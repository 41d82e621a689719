// The definitions of the blockchain methods, each in the file of its subject.
#pragma once

#include "rpc/framework/method_description.h"

// [blockchain.cpp] REST answers with the first two as well.
RPCHelpMan getblockchaininfo();
RPCHelpMan getdeploymentinfo();
RPCHelpMan getblockcount();
RPCHelpMan getbestblockhash();
RPCHelpMan getdifficulty();
RPCHelpMan getchaintips();
RPCHelpMan getchainstates();

// [block_retrieval.cpp]
RPCHelpMan getblockhash();
RPCHelpMan getblockheader();
RPCHelpMan getblock();
RPCHelpMan getblockfrompeer();

// [block_waits.cpp]
RPCHelpMan waitfornewblock();
RPCHelpMan waitforblock();
RPCHelpMan waitforblockheight();
RPCHelpMan syncwithvalidationinterfacequeue();

// [block_statistics.cpp]
RPCHelpMan getblockstats();
RPCHelpMan getchaintxstats();

// [chain_control.cpp]
RPCHelpMan invalidateblock();
RPCHelpMan reconsiderblock();
RPCHelpMan preciousblock();
RPCHelpMan verifychain();
RPCHelpMan pruneblockchain();

// [utxo_set.cpp]
RPCHelpMan gettxoutsetinfo();
RPCHelpMan gettxout();

// [snapshot_methods.cpp]
RPCHelpMan dumptxoutset();
RPCHelpMan loadtxoutset();

// [scan_utxo_set.cpp, scan_block_filters.cpp, descriptor_activity.cpp]
RPCHelpMan scantxoutset();
RPCHelpMan scanblocks();
RPCHelpMan getblockfilter();
RPCHelpMan getdescriptoractivity();
