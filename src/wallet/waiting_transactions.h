// Transactions that wait for their block, and how they come back to a node that has refused or lost them.
//
// The node's own mempool gets them as soon as it may take them: their change counts only there. Its peers
// hear of them once or twice a day, at a time that tells nobody whose they are; at once only of those that no
// mempool has taken yet, or none has taken back when their block was undone; and some minutes after the
// start that follows a crash, since nobody may have heard of the last payments.
#pragma once

#include "wallet/loaded_wallets.h"

namespace wallet {

// After a start, and when a wallet has come or learned of more keys.
void OfferWaitingTransactions(const WalletContext& context);
// After a block: what the wallets pay, with all that it builds on. What others pay could be any amount of
// work.
void OfferWaitingPayments(const WalletContext& context);
// Tells the peers, for each wallet whose time has come; of what others pay only when the mempool has lost it.
void ResubmitAllWalletTransactions(const WalletContext& context);

} // namespace wallet
