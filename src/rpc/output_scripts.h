#pragma once

#include "json/univalue.h"

#include <cstdint>

class RPCServer;
class Descriptor;
class FlatSigningProvider;
class RPCCommandTable;

// Addresses, descriptors and multisig scripts; none of these methods needs a node.
void RegisterOutputScriptRPCs(RPCCommandTable& table);

// The addresses of all positions from begin to end, both included. Throws an error object when a position
// cannot be expanded or has a script without an address.
UniValue DeriveAddressList(const Descriptor& descriptor, int64_t begin, int64_t end,
                           const FlatSigningProvider& keys, const RPCServer& server);
