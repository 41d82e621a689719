#include "interfaces/chain_interface.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "util/clock.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <stdexcept>

namespace wallet {

using namespace std::chrono_literals;

namespace {

// At a time that tells nobody whose transactions they are.
constexpr std::chrono::hours SHORTEST_RESEND_DELAY{12};
constexpr std::chrono::hours LONGEST_RESEND_DELAY{36};

std::chrono::nanoseconds RandomDelay(std::chrono::nanoseconds shortest, std::chrono::nanoseconds longest)
{
    const std::chrono::nanoseconds range = longest - shortest;
    return shortest + std::chrono::nanoseconds{FastRandomGenerator{}.UniformBelow(range.count())};
}

int64_t ToSeconds(std::chrono::system_clock::time_point time)
{
    return std::chrono::duration_cast<std::chrono::seconds>(time.time_since_epoch()).count();
}

// A crash may come before any peer has heard of a payment. Then all is due soon after the next start, as far
// as no block has it by then.
void MakeResendDueAfterStart(WalletDatabase& database)
try {
    WalletBatch batch{database};
    const int64_t now = ToSeconds(GetMockableTime());
    int64_t next = 0;
    if (batch.ReadNextResendRecord(next) && next > now) batch.WriteNextResendRecord(now);
} catch (const std::runtime_error&) {
    // The payment is made, and whoever heard of an error would make it again.
}

} // namespace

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
    if (std::holds_alternative<TxConfirmed>(wtx->m_state)) return {};
    MakeResendDueAfterStart(Database());
    if (!m_broadcast_transactions) {
        wtx->awaits_relay = true;
        return {};
    }
    std::string error;
    if (SubmitToMempoolAndRelay(*wtx, tx, error, /*relay=*/true)) return {};
    WalletLogPrintf("CommitTransaction(): Transaction cannot be broadcast immediately, %s\n", error);
    NoteRivalsInMempool(*tx);
    return UntranslatedString(error);
}

bool CWallet::SubmitWaitingTransaction(const uint256& txid, bool relay)
{
    const UniqueLock lock{m_wallet_mutex};
    const auto waiting = mapWallet.find(txid);
    if (waiting == mapWallet.end() || (!relay && chain().isTxInMempool(txid))) return false;
    const TransactionRef tx = ReadWholeTransaction(waiting->second);
    std::string ignored_error;
    return tx && SubmitToMempoolAndRelay(waiting->second, tx, ignored_error, relay);
}

bool CWallet::SubmitToMempoolAndRelay(CWalletTx& wtx, const TransactionRef& tx, std::string& error,
                                      bool relay)
{
    if (!m_broadcast_transactions || wtx.IsAbandoned() || wtx.IsCoinBase()) return false;
    if (wtx.IsSettledByBlock()) {
        error = "Transaction has been mined, or is conflicted with a mined transaction";
        return false;
    }
    wtx.awaits_relay |= relay;
    if (wtx.awaits_relay) {
        WalletLogPrintf("Submitting wtx %s to mempool for relay\n", wtx.GetHash().ToString());
    }
    if (!chain().submitTransaction(tx, m_settings.max_tx_fee, wtx.awaits_relay, error)) return false;
    wtx.awaits_relay = false;
    wtx.m_state = TxInMempool{};
    WalletBatch batch{Database(), /*flush_on_close=*/false};
    MarkSpentAddressesUsed(batch, *tx);
    ForgetAmounts(wtx);
    NoteMempoolConflicts(*tx);
    return true;
}

bool CWallet::WasPassedOver(const CWalletTx& wtx) const
{
    // The last blocks had no time for younger ones. Nobody knows the age of those from the future.
    return wtx.time_received <= m_best_block_time - 300 || wtx.time_received > GetMockableTimeSeconds();
}

bool CWallet::ShouldResend() const
{
    const auto next = m_next_resend.load();
    const bool is_in_service = next != std::chrono::system_clock::time_point{};
    if (!m_broadcast_transactions || !is_in_service || m_best_block_time == 0) return false;
    if (!chain().readyToBroadcast() || chain().inInitialBlockDownload()) return false;
    const auto left = next - GetMockableTime();
    // After a step back of the clock the time may be far away.
    return left <= 0s || left > LONGEST_RESEND_DELAY;
}

void CWallet::SetNextResend()
{
    m_next_resend = GetMockableTime() + RandomDelay(SHORTEST_RESEND_DELAY, LONGEST_RESEND_DELAY);
    StoreNextResend();
}

void CWallet::StoreNextResend()
try {
    const int64_t next = ToSeconds(m_next_resend);
    if (next == 0) return; // a start that came to nothing
    const UniqueLock lock{m_wallet_mutex};
    // The mempool's file does not know what the mempool has not taken yet.
    const bool keeps_payment_back = std::ranges::any_of(mapWallet, [](const auto& entry) {
        const CWalletTx& wtx = entry.second;
        return wtx.from_me && wtx.awaits_relay && !wtx.IsSettledByBlock() && !wtx.IsAbandoned();
    });
    if (keeps_payment_back) return;
    if (!WalletBatch{Database()}.WriteNextResendRecord(next)) {
        WalletLogPrintf("The time of the next resubmission could not be written\n");
    }
} catch (const std::runtime_error& error) {
    WalletLogPrintf("The time of the next resubmission could not be written: %s\n", error.what());
}

// The time also passes while the program does not run. Whoever sends his payments at each start shows that
// they are his: those that are due wait a little. The next block must have had time for the last ones.
void CWallet::RestoreNextResend()
{
    int64_t stored;
    {
        const UniqueLock lock{m_wallet_mutex};
        if (!WalletBatch{Database()}.ReadNextResendRecord(stored)) return SetNextResend();
    }
    const auto now = GetMockableTime();
    const std::chrono::system_clock::time_point next{std::chrono::seconds{stored}};
    const auto earliest = now + RandomDelay(10min, 30min);
    m_next_resend = next > now + LONGEST_RESEND_DELAY ? earliest : std::max(next, earliest);
}

} // namespace wallet
