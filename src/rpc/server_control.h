#pragma once

class RPCCommandTable;

// getrpcinfo, help, stop and uptime.
void RegisterServerControlMethods(RPCCommandTable& table);
