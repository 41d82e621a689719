#include "interfaces/chain_interface.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "util/clock.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <stdexcept>

namespace wallet {

using namespace std::chrono_literals;

util::Outcome<void> CWallet::CommitTransaction(TransactionRef tx,
                                               std::map<std::string, std::string> value_map,
                                               std::vector<std::pair<std::string, std::string>> order_form)
{
    const UniqueLock lock{m_wallet_mutex};
    std::string text = tx->ToString();
    if (text.ends_with('\n')) text.pop_back();
    WalletLogPrintf("CommitTransaction:\n%s\n", text);

    const CWalletTx* known = GetWalletTx(tx->GetHash());
    const TxState state = known && known->IsSettledByBlock() ? known->m_state : TxInactive{};
    CWalletTx* wtx = AddToWallet(tx, state, [&](CWalletTx& added, bool) {
        NONFATAL_CHECK(added.mapValue.empty());
        NONFATAL_CHECK(added.vOrderForm.empty());
        added.mapValue = std::move(value_map);
        added.vOrderForm = std::move(order_form);
        added.time_received_is_tx_time = 1;
        added.from_me = true;
        return true;
    });
    if (!wtx) throw std::runtime_error{"CommitTransaction: Wallet db error, transaction commit failed"};

    // Some coins may be another wallet's.
    for (const CTxIn& input : tx->vin) {
        const auto spent = mapWallet.find(input.prevout.hash);
        if (spent == mapWallet.end()) continue;
        ForgetAmounts(spent->second);
        NotifyTransactionUpdated(input.prevout.hash, ChangeType::UPDATED);
    }
    if (!m_broadcast_transactions || std::holds_alternative<TxConfirmed>(wtx->m_state)) return {};
    std::string error;
    if (SubmitToMempoolAndRelay(*wtx, error, /*relay=*/true)) return {};
    WalletLogPrintf("CommitTransaction(): Transaction cannot be broadcast immediately, %s\n", error);
    NoteRivalsInMempool(*tx);
    return UntranslatedString(error);
}

bool CWallet::SubmitToMempoolAndRelay(CWalletTx& wtx, std::string& error, bool relay)
{
    if (!m_broadcast_transactions || wtx.IsAbandoned() || wtx.IsCoinBase()) return false;
    if (wtx.IsSettledByBlock()) {
        error = "Transaction has been mined, or is conflicted with a mined transaction";
        return false;
    }
    WalletLogPrintf("Submitting wtx %s to mempool for relay\n", wtx.GetHash().ToString());
    if (!chain().submitTransaction(wtx.tx, m_settings.max_tx_fee, relay, error)) return false;
    wtx.m_state = TxInMempool{};
    WalletBatch batch{Database(), /*flush_on_close=*/false};
    MarkSpentAddressesUsed(batch, *wtx.tx);
    ForgetAmounts(wtx);
    NoteMempoolConflicts(*wtx.tx);
    return true;
}

void CWallet::ResubmitWalletTransactions(bool relay, bool force)
{
    if (!m_broadcast_transactions) return;
    int submitted = 0;
    {
        const UniqueLock lock{m_wallet_mutex};
        std::vector<CWalletTx*> waiting;
        for (const auto& [position, wtx] : m_tx_order) {
            const bool unconfirmed = !wtx->IsAbandoned() && wtx->mempool_conflicts.empty() &&
                                     !std::holds_alternative<TxBlockConflicted>(wtx->m_state) &&
                                     !std::holds_alternative<TxConfirmed>(wtx->m_state);
            // The last blocks had no time for younger ones. Nobody knows the age of those from the future.
            const bool passed_over = wtx->time_received <= m_best_block_time - 300 ||
                                     wtx->time_received > GetMockableTimeSeconds();
            if (unconfirmed && (force || passed_over)) waiting.push_back(wtx);
        }
        std::string ignored_error;
        for (CWalletTx* wtx : waiting) submitted += SubmitToMempoolAndRelay(*wtx, ignored_error, relay);
    }
    if (submitted > 0) WalletLogPrintf("%s: resubmit %u unconfirmed transactions\n", __func__, submitted);
}

bool CWallet::ShouldResend() const
{
    return m_broadcast_transactions && chain().readyToBroadcast() &&
           GetMockableTime() >= m_next_resend.load();
}

// At a time that tells nobody whose transactions they are.
void CWallet::SetNextResend()
{
    const std::chrono::nanoseconds delay{
        FastRandomGenerator{}.UniformBelow(std::chrono::nanoseconds{24h}.count())};
    m_next_resend = GetMockableTime() + 12h + delay;
}

} // namespace wallet
