#pragma once

class RPCCommandTable;

void RegisterMessageSigningRPCs(RPCCommandTable& table);
