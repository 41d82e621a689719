#include "wallet/waiting_transactions.h"

#include "interfaces/chain_interface.h"
#include "wallet/balances.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>
#include <vector>

namespace wallet {

namespace {

// What a wallet has to do with a transaction. The greatest part decides whether it is given up.
enum class Part { RECEIVES, PAYS, HAS_MADE_IT };

Part PartIn(const CWallet& wallet, const CWalletTx& wtx)
{
    if (wtx.from_me) return Part::HAS_MADE_IT;
    return CachedTxIsFromMe(wallet, wtx, OWNED_ANYHOW) ? Part::PAYS : Part::RECEIVES;
}

bool WasReplaced(const CWalletTx& wtx) { return wtx.mapValue.contains("replaced_by_txid"); }

// Whether a rival in the mempool stays there. One that its payer has replaced came back only because its
// replacement was not final yet.
bool HasToGiveWay(const CWallet& wallet, const CWalletTx& wtx)
{
    return std::ranges::any_of(wtx.mempool_conflicts, [&](const uint256& txid) {
        const CWalletTx* const rival = wallet.GetWalletTx(txid);
        return WasReplaced(wtx) || !rival || !WasReplaced(*rival);
    });
}

struct WaitingTransaction {
    TxOutlineRef tx;
    WalletRef wallet;
    Part part{};
    bool was_given_up{false};
    bool was_replaced{false};
    bool was_passed_over{false};
};

// What waits in some wallets, each transaction once.
class WaitingTransactions
{
public:
    explicit WaitingTransactions(const std::vector<WalletRef>& wallets)
    {
        for (const WalletRef& wallet : wallets) Collect(wallet);
        std::erase_if(m_waiting, [](const auto& entry) { return entry.second.was_given_up; });
    }

    // Hands in those that are wanted, and before each one what it spends.
    void Submit(const std::function<bool(const WaitingTransaction&)>& is_wanted, bool relay)
    {
        std::vector<WaitingTransaction> ordered = TakeParentsFirst(is_wanted);
        // A replaced one could, with what spends it, keep out its replacement.
        std::ranges::stable_partition(ordered, std::logical_not{}, &WaitingTransaction::was_replaced);
        std::map<WalletRef, int> counts;
        for (const WaitingTransaction& waiting : ordered) {
            counts[waiting.wallet] += waiting.wallet->SubmitWaitingTransaction(waiting.tx->GetHash(), relay);
        }
        for (const auto& [wallet, count] : counts) {
            if (count == 0) continue;
            wallet->WalletLogPrintf("ResubmitWalletTransactions: resubmit %u unconfirmed transactions\n",
                                    count);
        }
    }

private:
    void Collect(const WalletRef& wallet)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        for (const auto& [position, wtx] : wallet->OrderedTransactions()) {
            if (wtx->IsSettledByBlock() || wtx->IsCoinBase()) continue;
            const Part part = PartIn(*wallet, *wtx);
            // A payee gives up for himself alone.
            if (wtx->IsAbandoned() && part == Part::RECEIVES) continue;
            // A rival that pays less would have to go.
            if (!wtx->IsAbandoned() && HasToGiveWay(*wallet, *wtx)) continue;
            m_order.push_back(wtx->GetHash());
            WaitingTransaction& waiting = m_waiting[wtx->GetHash()];
            if (waiting.tx && (part < waiting.part || (part == waiting.part && waiting.was_given_up))) {
                continue;
            }
            waiting = {.tx = wtx->tx,
                       .wallet = wallet,
                       .part = part,
                       .was_given_up = wtx->IsAbandoned(),
                       .was_replaced = WasReplaced(*wtx),
                       .was_passed_over = wallet->WasPassedOver(*wtx)};
        }
    }

    std::vector<WaitingTransaction>
    TakeParentsFirst(const std::function<bool(const WaitingTransaction&)>& is_wanted)
    {
        // The last one is the next.
        std::vector<uint256> to_do;
        for (auto txid = m_order.rbegin(); txid != m_order.rend(); ++txid) {
            const auto waiting = m_waiting.find(*txid);
            if (waiting != m_waiting.end() && is_wanted(waiting->second)) to_do.push_back(*txid);
        }
        std::vector<WaitingTransaction> ordered;
        while (!to_do.empty()) {
            const auto next = m_waiting.find(to_do.back());
            if (next == m_waiting.end()) {
                to_do.pop_back();
                continue;
            }
            const size_t count = to_do.size();
            for (const CTxIn& input : next->second.tx->vin) {
                if (m_waiting.contains(input.prevout.hash)) to_do.push_back(input.prevout.hash);
            }
            if (to_do.size() > count) continue;
            ordered.push_back(std::move(next->second));
            m_waiting.erase(next);
            to_do.pop_back();
        }
        return ordered;
    }

    std::vector<uint256> m_order; // of their arrival in each wallet
    std::map<uint256, WaitingTransaction> m_waiting;
};

} // namespace

void OfferWaitingTransactions(const WalletContext& context)
{
    WaitingTransactions{ListLoadedWallets(context)}.Submit([](const WaitingTransaction&) { return true; },
                                                           /*relay=*/false);
}

void OfferWaitingPayments(const WalletContext& context)
{
    if (!context.chain->readyToBroadcast()) return;
    WaitingTransactions{ListLoadedWallets(context)}.Submit(
        [](const WaitingTransaction& waiting) { return waiting.part != Part::RECEIVES; }, /*relay=*/false);
}

void ResubmitAllWalletTransactions(const WalletContext& context)
{
    if (!context.chain->readyToBroadcast()) return;
    const std::vector<WalletRef> wallets = ListLoadedWallets(context);
    for (const WalletRef& wallet : wallets) {
        if (!wallet->ShouldResend()) continue;
        WaitingTransactions{wallets}.Submit(
            [&](const WaitingTransaction& waiting) {
                if (waiting.wallet != wallet || !waiting.was_passed_over) return false;
                // While others have it, only its payer has a reason to speak of it.
                return waiting.part != Part::RECEIVES || !context.chain->isTxInMempool(waiting.tx->GetHash());
            },
            /*relay=*/true);
        wallet->SetNextResend();
    }
}

} // namespace wallet
