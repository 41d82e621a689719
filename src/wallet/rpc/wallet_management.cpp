/*
 * Gathers the RPC methods of the wallet into one table and hands out a view of it, so that whoever
 * registers them needs no list of their own. Each row pairs a category with the address of a
 * function; functions such as getwalletinfo return a method's description together with its
 * handler. A method that is described and handled elsewhere but has no row here is not part of
 * what this table offers.
 */
#include "wallet/rpc/wallet_management.h"

#include "rpc/framework/command_table.h"
#include "wallet/rpc/wallet_methods.h"

namespace wallet {

// The table is a static local: it is built during the first call, and later calls return a view of
// the same rows. The span owns nothing, so with an automatic array it would dangle as soon as the
// function returned. The category belongs to the row and not to the position: fundrawtransaction
// and getauxblock stand under "rawtransactions" and "mining", although they are listed with the
// wallet's methods.
std::span<const CRPCCommand> ListWalletRpcCommands()
{
    // clang-format off
    static const CRPCCommand COMMANDS[]{
        {"rawtransactions", &fundrawtransaction},
        {"wallet", &abandontransaction},
        {"wallet", &abortrescan},
        {"wallet", &addmultisigaddress},
        {"wallet", &createp2qrmultisig},
        {"wallet", &backupwallet},
        {"wallet", &bumpfee},
        {"wallet", &psbtbumpfee},
        {"wallet", &createwallet},
        {"wallet", &createwalletdescriptor},
        {"wallet", &restorewallet},
        {"wallet", &dumpquorvanep2qrseed},
        {"wallet", &dumpquorvanevaultbackup},
        {"wallet", &importquorvanevaultbackup},
        {"wallet", &getnewquorvanep2qraddress},
        {"wallet", &getnewquorvanep2qrminingaddress},
        {"wallet", &importquorvanep2qrseed},
        {"wallet", &encryptwallet},
        {"wallet", &getaddressesbylabel},
        {"wallet", &getaddressinfo},
        {"wallet", &getbalance},
        {"wallet", &gethdkeys},
        {"wallet", &getnewaddress},
        {"wallet", &getnewtimelockaddress},
        {"wallet", &getrawchangeaddress},
        {"wallet", &getreceivedbyaddress},
        {"wallet", &getreceivedbylabel},
        {"wallet", &gettransaction},
        {"wallet", &getunconfirmedbalance},
        {"wallet", &getbalances},
        {"wallet", &getwalletinfo},
        {"wallet", &importdescriptors},
        {"wallet", &keypoolrefill},
        {"wallet", &listaddressgroupings},
        {"wallet", &listdescriptors},
        {"wallet", &listlabels},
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
        {"wallet", &migratewallet},
        {"wallet", &newkeypool},
        {"wallet", &rescanblockchain},
        {"wallet", &send},
        {"wallet", &sendmany},
        {"wallet", &sendtoaddress},
        {"wallet", &sethdseed},
        {"wallet", &setlabel},
        {"wallet", &settxfee},
        {"wallet", &setwalletflag},
        {"wallet", &signmessage},
        {"wallet", &signrawtransactionwithwallet},
        {"wallet", &simulaterawtransaction},
        {"wallet", &sendall},
        {"wallet", &unloadwallet},
        {"wallet", &upgradewallet},
        {"wallet", &walletcreatefundedpsbt},
        {"wallet", &walletlock},
        {"wallet", &walletpassphrase},
        {"wallet", &walletpassphrasechange},
        {"wallet", &walletprocesspsbt},
        {"mining", &getauxblock},
    };
    // clang-format on
    return COMMANDS;
}

} // namespace wallet
