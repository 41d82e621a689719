#pragma once

class RPCCommandTable;

// Adds every method that the node itself brings. Options that change help texts must be settled.
void RegisterNodeMethods(RPCCommandTable& table);
