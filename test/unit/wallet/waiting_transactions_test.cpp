/*
 * Tests how payments that no block holds yet are offered to the mempool again, and when peers are
 * told of them. The tests steer the chain object through its refusal text, its pool and its
 * relayed list, then let the functions under test work through the wallets in the context. Time is
 * the mock clock. Reload() brings the wallet back from its records, so whatever was not stored
 * before it is lost, as in a crash.
 */
#include "wallet/waiting_transactions.h"

#include "test/unit/wallet/test_wallet.h"

#include <gmock/gmock.h>

#include <algorithm>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointee;

namespace wallet {
namespace {

constexpr int64_t HOUR = 3'600;

class WaitingTransactionsTest : public WalletTest
{
protected:
    WaitingTransactionsTest()
    {
        context.chain = &chain;
        context.wallets = {wallet};
    }
    ~WaitingTransactionsTest() override
    {
        // The friend's wallet may still be attached to the chain, and the mock clock is global: 0
        // gives later tests the real time back.
        m_friend->DetachFromChain();
        SetMockTime(0);
    }

    // Stays outside the mempool.
    TransactionRef PayInVain(std::vector<COutPoint> inputs, std::vector<std::pair<CAmount, CScript>> outputs)
    {
        const TransactionRef payment = Pay(std::move(inputs), std::move(outputs));
        // The wallet still records the payment when the chain refuses it. Clearing the refusal
        // afterwards lets later submissions through.
        chain.refusal = "mempool full";
        wallet->CommitTransaction(payment, {}, {});
        chain.refusal.clear();
        return payment;
    }
    // The same time later, with a block since.
    void Pass(int64_t seconds)
    {
        SetMockTime(GetMockableTimeSeconds() + seconds);
        Mine(1);
    }

    // Somebody else whose wallet is open on the same node.
    CWallet& Friend()
    {
        // The first call sets the wallet up, later ones return it. It goes to the front of the
        // context's list, ahead of the payer's wallet.
        if (m_friend->HasChain()) return *m_friend;
        m_friend->m_settings.keypool_size = 3;
        m_friend->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        m_friend->SetupDescriptorScriptPubKeyMans();
        m_friend->NoteBirthTime(0);
        std::vector<bilingual_str> warnings;
        EXPECT_TRUE(m_friend->AttachToChain(chain, /*rescan_required=*/false, error, warnings));
        context.wallets.insert(context.wallets.begin(), m_friend);
        return *m_friend;
    }
    CScript FriendsScript()
    {
        return ScriptForDestination(*Friend().GetNewDestination(OutputType::BECH32, ""));
    }

    WalletContext context;

private:
    const std::shared_ptr<CWallet> m_friend = std::make_shared<CWallet>(
        nullptr, "friend", std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>()));
};

TEST_F(WaitingTransactionsTest, ALongChainComesBackInItsOrder)
{
    std::vector<TransactionRef> payments{PayInVain({Fund(31)}, {{1, foreign}, {30, NewChangeScript()}})};
    // Each payment spends the change of the one before and sends 1 away, so 31 shrinks to 30, 29
    // and finally 1. That makes 30 payments, and the two that involve the friend bring the chain
    // to 32.
    for (int left = 29; left > 0; --left) {
        payments.push_back(
            PayInVain({{payments.back()->GetHash(), 1}}, {{1, foreign}, {left, NewChangeScript()}}));
    }
    // The last one goes to a friend, who has passed it on and whose wallet comes first.
    const TransactionRef to_friend = PayInVain({{payments.back()->GetHash(), 1}}, {{1, FriendsScript()}});
    payments.push_back(to_friend);
    payments.push_back(Pay({{to_friend->GetHash(), 0}}, {{1, foreign}}));
    Friend().AddToWallet(to_friend, TxInactive{});
    Friend().CommitTransaction(payments.back(), {}, {});
    chain.pool.clear();

    std::vector<TransactionRef> taken;
    // Notes the order of submission; the empty text stands for no refusal. The comparison below
    // goes by content, not by pointer.
    chain.submit = [&](const TransactionRef& tx) {
        taken.push_back(tx);
        return std::string{};
    };
    OfferWaitingPayments(context);
    EXPECT_TRUE(std::ranges::equal(taken, payments, [](const auto& a, const auto& b) { return *a == *b; }));
}

TEST_F(WaitingTransactionsTest, WhatItsPayerGaveUpIsNotMadeByThePayee)
{
    const TransactionRef debt = PayInVain({Fund(4)}, {{4, FriendsScript()}});
    // The payee's wallet holds the same unconfirmed transaction and could offer it, but the
    // payer's decision has to count.
    Friend().AddToWallet(debt, TxInactive{});
    EXPECT_TRUE(wallet->AbandonTransaction(debt->GetHash()));
    OfferWaitingTransactions(context);
    EXPECT_THAT(chain.pool, IsEmpty());
}

TEST_F(WaitingTransactionsTest, WhoOnlyWatchesAPaymentGivesItUpForNobodyElse)
{
    const COutPoint coin = Fund(4);
    // The store is copied after the coin arrived and before the payment, so the copy gets the
    // payment through AddToWallet() instead of committing it. Giving it up there must not stop the
    // wallet that made it.
    const auto copy = std::make_shared<CWallet>(
        &chain, "copy", std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>(*store)));
    {
        WalletBatch batch{copy->Database()};
        ASSERT_EQ(LoadWalletRecords(*copy, batch), WalletLoadStatus::OK);
    }
    context.wallets.push_back(copy);
    const TransactionRef payment = PayInVain({coin}, {{4, foreign}});
    copy->AddToWallet(payment, TxInactive{});
    EXPECT_TRUE(copy->AbandonTransaction(payment->GetHash()));
    OfferWaitingPayments(context);
    EXPECT_TRUE(chain.pool.contains(payment->GetHash()));
}

// After a crash the chain may be too low for the lock time of the last version when both are offered.
TEST_F(WaitingTransactionsTest, ARaisedFeeComesBackToAnEarlierVersionInTheMempool)
{
    const COutPoint coin = Fund(4);
    const TransactionRef cheap = PayInVain({coin}, {{4, foreign}});
    // Both versions spend the same coin of 4: the first leaves no fee, this one leaves 1.
    const TransactionRef raised = PayInVain({coin}, {{3, foreign}});
    ASSERT_TRUE(wallet->MarkReplaced(cheap->GetHash(), raised->GetHash()));
    chain.AddToMempool(cheap);
    OfferWaitingPayments(context);
    EXPECT_TRUE(chain.pool.contains(raised->GetHash()));
}

TEST_F(WaitingTransactionsTest, PeersHearOfThemOnceADayAtATimeOfNoMeaning)
{
    SetMockTime(1'800'000'000);
    wallet->CompleteStartup();
    const TransactionRef payment = Pay({Fund(3)}, {{3, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    chain.relayed.clear();
    chain.pool.clear(); // lost in a crash

    // Nothing may be due a minute short of 12 hours after the start, though the payment does
    // return to the pool. The second step adds 24 hours and 61 seconds, which makes 36 hours and a
    // second, and by then a resend must be due.
    Pass(12 * HOUR - 60);
    OfferWaitingPayments(context);
    ResubmitAllWalletTransactions(context);
    EXPECT_TRUE(chain.pool.contains(payment->GetHash()));
    EXPECT_THAT(chain.relayed, IsEmpty());
    Pass(24 * HOUR + 61);
    ResubmitAllWalletTransactions(context);
    EXPECT_THAT(chain.relayed, ElementsAre(Pointee(*payment)));
    // The resend has moved the due time on, so calling again at once tells peers nothing.
    ResubmitAllWalletTransactions(context);
    EXPECT_EQ(chain.relayed.size(), 1u);
}

TEST_F(WaitingTransactionsTest, APayeeSpeaksOnlyOfWhatTheMempoolHasLost)
{
    SetMockTime(1'800'000'000);
    wallet->CompleteStartup();
    const TransactionRef income = Pay({}, {{3, NewScript()}});
    chain.AddToMempool(income);
    // 37 hours are past the 36 by which a resend is due, so the silence comes from the pool still
    // holding the income and not from the clock.
    Pass(37 * HOUR);
    ResubmitAllWalletTransactions(context);
    EXPECT_THAT(chain.relayed, IsEmpty());

    chain.RemoveFromMempool(income, MemPoolRemovalReason::EXPIRY);
    // Another full wait makes a resend due again even if the silent call has moved the time on.
    Pass(37 * HOUR);
    ResubmitAllWalletTransactions(context);
    EXPECT_THAT(chain.relayed, ElementsAre(Pointee(*income)));
}

TEST_F(WaitingTransactionsTest, TheirTimeComesAlsoForAComputerThatIsMostlyOff)
{
    SetMockTime(1'800'000'000);
    wallet->CompleteStartup();
    // The due time passes while the wallet is closed. After the start it is put off a little: not
    // reached after 4 minutes, but reached after 4 + 27 = 31.
    SetMockTime(1'800'000'000 + 36 * HOUR);
    ASSERT_TRUE(Reload());
    wallet->CompleteStartup();
    Pass(4 * 60);
    EXPECT_FALSE(wallet->ShouldResend()); // a start tells nothing
    Pass(27 * 60);
    EXPECT_TRUE(wallet->ShouldResend());

    // The clock was ahead.
    SetMockTime(1'700'000'000);
    // The time stored before lies about 100 million seconds ahead, more than three years. Waiting
    // for it would silence the wallet, so 31 minutes must be enough here too.
    ASSERT_TRUE(Reload());
    wallet->CompleteStartup();
    Pass(31 * 60);
    EXPECT_TRUE(wallet->ShouldResend());
}

TEST_F(WaitingTransactionsTest, ACrashBeforeAnybodyHeardOfAPaymentCostsNoDay)
{
    SetMockTime(1'800'000'000);
    const COutPoint coin = Fund(3);
    wallet->CompleteStartup();
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    // Reloading without StoreNextResend() plays the crash. The first round relays the payment and
    // that resend is remembered, so the second round relays nothing after the same 31 minutes.
    for (const bool is_resent : {true, false}) {
        chain.relayed.clear();
        chain.pool.clear();
        ASSERT_TRUE(Reload());
        context.wallets = {wallet};
        wallet->CompleteStartup();
        Pass(31 * 60);
        ResubmitAllWalletTransactions(context);
        EXPECT_EQ(chain.relayed.size(), is_resent ? 1u : 0u); // not at each start
    }

    // After a clean end the mempool's file knows it.
    wallet->CommitTransaction(Pay({Fund(2)}, {{2, foreign}}), {}, {});
    // With the payment accepted, storing at the end keeps the later due time, so nothing is due 31
    // minutes after the start.
    wallet->StoreNextResend();
    ASSERT_TRUE(Reload());
    context.wallets = {wallet};
    wallet->CompleteStartup();
    Pass(31 * 60);
    EXPECT_FALSE(wallet->ShouldResend());

    // But not what it has refused so far.
    PayInVain({Fund(1)}, {{1, foreign}});
    wallet->StoreNextResend();
    ASSERT_TRUE(Reload());
    wallet->CompleteStartup();
    Pass(31 * 60);
    EXPECT_TRUE(wallet->ShouldResend());

    // Nor what was paid while the node sent nothing.
    context.wallets = {wallet};
    // Uses up the resend that has just come due, so the check after the next reload depends on the
    // unsent payment alone.
    ResubmitAllWalletTransactions(context);
    wallet->StoreNextResend();
    EXPECT_FALSE(wallet->ShouldResend());
    wallet->m_broadcast_transactions = false;
    wallet->CommitTransaction(Pay({Fund(4)}, {{4, foreign}}), {}, {});
    wallet->StoreNextResend();
    ASSERT_TRUE(Reload());
    wallet->CompleteStartup();
    Pass(31 * 60);
    EXPECT_TRUE(wallet->ShouldResend());
}

TEST_F(WaitingTransactionsTest, WhatWasRefusedWhenItWasDueIsRelayedOnceItIsTaken)
{
    const TransactionRef payment = PayInVain({Fund(3)}, {{3, foreign}});
    // No time has to pass. The payment was refused on commit and peers have not heard of it, so
    // the offer that succeeds also relays it.
    OfferWaitingPayments(context);
    EXPECT_THAT(chain.relayed, ElementsAre(Pointee(*payment)));
}

TEST_F(WaitingTransactionsTest, WhatAnUndoneBlockHeldIsRelayedAgain)
{
    const TransactionRef payment = Pay({Fund(3)}, {{3, foreign}});
    // The wallet learns of the payment from the block alone, without a commit. Once the block is
    // undone the payment waits like any other.
    chain.Connect({payment});
    chain.DisconnectTip();
    OfferWaitingPayments(context);
    EXPECT_THAT(chain.relayed, ElementsAre(Pointee(*payment)));
}

TEST_F(WaitingTransactionsTest, APaymentFromTheFutureIsOld)
{
    SetMockTime(1'800'000'000);
    const TransactionRef payment = PayInVain({Fund(3)}, {{3, foreign}});
    EXPECT_FALSE(wallet->WasPassedOver(Find(payment)));
    // Sets the clock back by 10 million seconds, so the payment's time lies ahead of now. With a
    // block mined since, it must count as passed over rather than as brand new.
    SetMockTime(1'790'000'000);
    Mine(1);
    EXPECT_TRUE(wallet->WasPassedOver(Find(payment)));
}

} // namespace
} // namespace wallet
