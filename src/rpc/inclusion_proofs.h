#pragma once

class RPCCommandTable;

// gettxoutproof and verifytxoutproof.
void RegisterTxOutProofCommands(RPCCommandTable& table);
