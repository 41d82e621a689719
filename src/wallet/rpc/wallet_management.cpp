#include "wallet/rpc/wallet_management.h"

#include "rpc/framework/command_table.h"
#include "wallet/rpc/wallet_methods.h"

namespace wallet {

std::span<const CRPCCommand> ListWalletRpcCommands()
{
    // clang-format off
    static const CRPCCommand COMMANDS[]{
        {"wallet", &abandontransaction},
        {"wallet", &abortrescan},
        {"wallet", &createwallet},
        {"wallet", &getbalance},
        {"wallet", &getreceivedbyaddress},
        {"wallet", &getreceivedbylabel},
        {"wallet", &gettransaction},
        {"wallet", &getunconfirmedbalance},
        {"wallet", &getbalances},
        {"wallet", &listlockunspent},
        {"wallet", &listreceivedbyaddress},
        {"wallet", &listreceivedbylabel},
        {"wallet", &listsinceblock},
        {"wallet", &listtransactions},
        {"wallet", &listunspent},
        {"wallet", &listwalletdir},
        {"wallet", &listwallets},
        {"wallet", &loadwallet},
        {"wallet", &lockunspent},
        {"wallet", &rescanblockchain},
        {"wallet", &sendmany},
        {"wallet", &sendtoaddress},
        {"wallet", &settxfee},
        {"wallet", &unloadwallet},
    };
    // clang-format on
    return COMMANDS;
}

} // namespace wallet
