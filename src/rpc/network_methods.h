// The definitions of the network methods, each in the file of its subject.
#pragma once

#include "rpc/framework/method_description.h"

// [network.cpp]
RPCHelpMan getpeerinfo();
RPCHelpMan getnettotals();
RPCHelpMan getnetworkinfo();
// [network_connections.cpp]
RPCHelpMan getconnectioncount();
RPCHelpMan ping();
RPCHelpMan addnode();
RPCHelpMan disconnectnode();
RPCHelpMan getaddednodeinfo();
RPCHelpMan setnetworkactive();
RPCHelpMan addconnection();
RPCHelpMan sendmsgtopeer();
// [network_bans.cpp]
RPCHelpMan setban();
RPCHelpMan listbanned();
RPCHelpMan clearbanned();
// [network_addresses.cpp]
RPCHelpMan getnodeaddresses();
RPCHelpMan getaddrmaninfo();
RPCHelpMan addpeeraddress();
RPCHelpMan getrawaddrman();
