#include "wallet/rpc/wallet_management.h"

#include "rpc/framework/command_table.h"
#include "wallet/rpc/wallet_methods.h"

namespace wallet {

std::span<const CRPCCommand> ListWalletRpcCommands()
{
    static const CRPCCommand COMMANDS[]{
        {"wallet", &createwallet}, {"wallet", &listwalletdir}, {"wallet", &listwallets},
        {"wallet", &loadwallet},   {"wallet", &unloadwallet},
    };
    return COMMANDS;
}

} // namespace wallet
