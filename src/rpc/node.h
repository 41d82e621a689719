#pragma once

class RPCCommandTable;

// The log, memory, indexes, and what tests need.
void RegisterNodeRPCs(RPCCommandTable& table);
