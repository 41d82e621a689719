#pragma once

class RPCCommandTable;

// estimatesmartfee and estimaterawfee.
void RegisterFeeRPCs(RPCCommandTable& table);
