#pragma once

#include <span>

struct CRPCCommand;

namespace wallet {

// All methods of the wallet, in their order. They live as long as the process.
std::span<const CRPCCommand> ListWalletRpcCommands();

} // namespace wallet
