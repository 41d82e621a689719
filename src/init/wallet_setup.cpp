/*
 * Creates the wallet loader and hands it to the node as one more chain client, unless wallets are
 * disabled.
 */
#include "init/wallet_setup.h"

#include "common/args.h"
#include "logging/logger.h"
#include "node/node_context.h"
#include "util/checks.h"
#include "wallet/interface/wallet_interface.h"

#include <memory>
#include <utility>

void SetUpWallets(node::NodeContext& node)
{
    FATAL_CHECK(node.args);
    if (node.args->OptionBool("-disablewallet", false)) {
        LOG_INFO("Wallet disabled!\n");
        return;
    }
    std::unique_ptr<interfaces::WalletLoader> loader = wallet::NewWalletLoader(*node.chain, *node.args);
    // Taken before the move below, which leaves loader null; chain_clients owns the object from
    // then on.
    node.wallet_loader = loader.get();
    node.chain_clients.push_back(std::move(loader));
}
