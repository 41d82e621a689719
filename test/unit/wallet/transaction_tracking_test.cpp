/*
 * Plays the events of a node to a wallet and checks what it makes of them: blocks that come and
 * go, payments that enter, leave or never reach the mempool, rivals for the same coin, and a store
 * that refuses to write. A test builds transactions, lets the chain announce them and then
 * compares balances, states and the number of kept transactions. Some tests hold events back or
 * restart the wallet, because what it has in memory must agree with its file and with a chain that
 * moved on without it.
 */
#include "test/unit/wallet/test_wallet.h"

namespace wallet {
namespace {

class TransactionTracking : public WalletTest
{
};

TEST_F(TransactionTracking, MinedCoinsMatureAndNeverConflict)
{
    const CScript own = NewScript();
    // After 101 blocks only the first reward is deep enough to be spent, so 50 are trusted and 100
    // times 50 are immature. All coinbases have the same empty input, which must not be taken for
    // a coin they compete for.
    for (int block = 0; block < 101; ++block) chain.Connect({Coinbase(own)});
    EXPECT_EQ(Trusted(), 50);
    EXPECT_EQ(Immature(), 5000);
    for (const auto& [txid, wtx] : wallet->Transactions()) EXPECT_TRUE(wallet->ListTxConflicts(wtx).empty());
}

TEST_F(TransactionTracking, ABlockThatGoesTakesItsCoinsAndWhatSpentThem)
{
    const TransactionRef coinbase = Coinbase(NewScript());
    chain.Connect({coinbase});
    const TransactionRef spend = Pay({{coinbase->GetHash(), 0}}, {{50, NewScript()}});
    wallet->CommitTransaction(spend, {}, {});
    // The spend leaves the mempool before the block goes. A coinbase is worth nothing without its
    // block, so both it and the payment that spent it end as abandoned.
    chain.RemoveFromMempool(spend, MemPoolRemovalReason::REORG);
    chain.DisconnectTip();
    EXPECT_TRUE(Find(coinbase).IsAbandoned());
    EXPECT_TRUE(Find(spend).IsAbandoned());
    EXPECT_EQ(Immature(), 0);

    // The same block reward returns, which must lift the mark of abandonment.
    chain.Connect({coinbase});
    EXPECT_EQ(StateOf(coinbase), "Confirmed");
    EXPECT_EQ(Immature(), 50);
}

TEST_F(TransactionTracking, ABlockThatWentWhileTheWalletWasClosedIsGoneToo)
{
    const COutPoint coin = Fund(3);
    const TransactionRef coinbase = Coinbase(NewScript());
    chain.Connect({coinbase});
    // Spends an ordinary coin together with the reward, so losing the reward must free the
    // ordinary coin again.
    const TransactionRef spend = Pay({coin, {coinbase->GetHash(), 0}}, {{53, foreign}});
    wallet->CommitTransaction(spend, {}, {});
    EXPECT_EQ(Trusted(), 0);

    // From here on the wallet hears nothing. Another block takes the place of the one with the
    // coinbase, and only the restart can reveal it.
    wallet->DetachFromChain();
    chain.pool.clear();
    chain.DisconnectTip();
    chain.Connect({});
    ASSERT_TRUE(Reload());
    EXPECT_TRUE(Find(spend).IsAbandoned());
    EXPECT_EQ(Trusted(), 3);
}

TEST_F(TransactionTracking, ABlockThatComesBackWhileTheWalletIsClosedIsReadAgain)
{
    Fund(3);
    // Stores the present tip as the place to continue from. When that block goes, the stored place
    // must go back as well, or the block would be skipped if it returned before the next start.
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    chain.DisconnectTip();
    CBlockLocator next_start;
    ASSERT_TRUE(WalletBatch{wallet->Database()}.ReadBestBlockRecord(next_start));
    EXPECT_EQ(next_start.vHave, chain.getLocatorOfTip().vHave);
}

TEST_F(TransactionTracking, APaymentLosesToAConflictingBlockAndReturnsWithoutIt)
{
    const COutPoint coin = Fund(3);
    // The payment sends one coin away and keeps two as change, which the child then spends to the
    // wallet itself. Both therefore fall together.
    const TransactionRef payment = Pay({coin}, {{1, foreign}, {2, NewChangeScript()}});
    const TransactionRef child = Pay({{payment->GetHash(), 1}}, {{2, NewScript()}});
    wallet->CommitTransaction(payment, {}, {});
    wallet->CommitTransaction(child, {}, {});
    EXPECT_EQ(Trusted(), 2);
    std::set<uint256> changed;
    const boost::signals2::scoped_connection connection = wallet->NotifyTransactionUpdated.connect(
        [&](const uint256& txid, ChangeType) { changed.insert(txid); });

    // Another copy of the wallet has sent everything away.
    const TransactionRef rival = Pay({coin}, {{3, foreign}});
    chain.RemoveFromMempool(payment, MemPoolRemovalReason::CONFLICT);
    chain.RemoveFromMempool(child, MemPoolRemovalReason::CONFLICT);
    // The removals from the mempool were announced too, so the set is emptied to see the effect of
    // the block alone.
    changed.clear();
    chain.Connect({rival});
    // The rival pays nobody in this wallet, but it spends one of its coins and is therefore
    // tracked as well.
    EXPECT_EQ(changed, (std::set{payment->GetHash(), child->GetHash(), rival->GetHash()}));
    EXPECT_EQ(StateOf(payment), "BlockConflicted");
    EXPECT_EQ(StateOf(child), "BlockConflicted");
    EXPECT_EQ(wallet->ListTxConflicts(Find(payment)), std::set<uint256>{rival->GetHash()});
    EXPECT_EQ(Trusted(), 0);

    changed.clear();
    chain.DisconnectTip();
    EXPECT_EQ(changed, (std::set{payment->GetHash(), child->GetHash(), rival->GetHash()}));
    // Without the block both payments are possible again, though not in the mempool, and nobody
    // has abandoned them.
    EXPECT_EQ(StateOf(payment), "Inactive (abandoned=0)");
    EXPECT_EQ(StateOf(child), "Inactive (abandoned=0)");
}

TEST_F(TransactionTracking, WhatABlockHoldsIsNotLostWhenItsCoinIsMadeAndSpentAgain)
{
    const COutPoint strangers_coin = ForeignCoin();
    const TransactionRef payment = Pay({strangers_coin}, {{3, NewScript()}});
    const TransactionRef rival = Pay({strangers_coin}, {{3, foreign}});
    chain.Connect({payment});
    // Spends the output of the confirmed payment, so it would fall too if that payment were
    // wrongly marked as conflicted.
    const TransactionRef next = Pay({{payment->GetHash(), 0}}, {{1, foreign}, {2, NewChangeScript()}});
    wallet->CommitTransaction(next, {}, {});
    chain.AddToMempool(rival);
    EXPECT_EQ(StateOf(next), "InMempool");
    // The rival is mined while the payment's own block still stands. A transaction in a block must
    // not lose to a later one, so the two coins of change go on counting.
    chain.Connect({rival});
    EXPECT_EQ(StateOf(payment), "Confirmed");
    EXPECT_EQ(Trusted(), 2);

    // Now both blocks go and only the rival returns, which makes the conflict real.
    chain.DisconnectTip();
    chain.DisconnectTip();
    chain.Connect({rival});
    EXPECT_EQ(StateOf(payment), "BlockConflicted");
}

TEST_F(TransactionTracking, WhatWasAbandonedStaysSoWhenItsRivalsBlockGoes)
{
    const COutPoint coin = Fund(3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    // The refusal keeps the payment out of the mempool, so that it can be abandoned.
    chain.refusal = "fee too low";
    wallet->CommitTransaction(payment, {}, {});
    EXPECT_TRUE(wallet->AbandonTransaction(payment->GetHash()));
    chain.Connect({Pay({coin}, {{2, foreign}})});
    EXPECT_EQ(StateOf(payment), "BlockConflicted");
    // The user's decision has to survive in the file as well, although the state shown at this
    // moment is the conflict.
    ASSERT_TRUE(Reload());
    chain.DisconnectTip();
    EXPECT_EQ(StateOf(payment), "Inactive (abandoned=1)");
}

TEST_F(TransactionTracking, APaymentThatCouldNotBeStoredIsForgotten)
{
    const COutPoint coin = Fund(3);
    EXPECT_EQ(Trusted(), 3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    store->refuse_commit = true;
    // The write fails, so nothing may remain in memory either: no payment to offer later and no
    // coin that counts as spent.
    EXPECT_THROW(wallet->CommitTransaction(payment, {}, {}), std::runtime_error);
    store->refuse_commit = false;
    OfferWaiting();
    EXPECT_TRUE(chain.pool.empty());
    EXPECT_EQ(Trusted(), 3);
}

TEST_F(TransactionTracking, APaymentThatCouldNotBeStoredHasSpentNothing)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    const COutPoint coin = Fund(3);
    // The lock is held for the calls below that ask about locked outputs.
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_TRUE(wallet->LockOutput(coin));
    store->refuse_commit = true;
    EXPECT_THROW(wallet->CommitTransaction(Pay({coin}, {{3, foreign}}), {}, {}), std::runtime_error);
    EXPECT_EQ(Trusted(), 3); // its address does not count as used
    EXPECT_TRUE(wallet->IsOutputLocked(coin));
}

TEST_F(TransactionTracking, AnAbandonedPaymentGivesItsCoinsBack)
{
    const COutPoint coin = Fund(3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    chain.refusal = "fee too low";
    wallet->CommitTransaction(payment, {}, {});
    // Even a refused payment holds its coin, because it may still be sent later.
    EXPECT_EQ(Trusted(), 0);
    store->refuse_commit = true;
    // If the decision cannot be written it does not take effect, and the coin stays spent.
    EXPECT_FALSE(wallet->AbandonTransaction(payment->GetHash()));
    store->refuse_commit = false;
    EXPECT_EQ(Trusted(), 0);
    EXPECT_TRUE(wallet->AbandonTransaction(payment->GetHash()));
    EXPECT_FALSE(wallet->CanAbandonTransaction(payment->GetHash()));
    EXPECT_EQ(Trusted(), 3);

    // Somebody mines it all the same.
    chain.Connect({payment});
    EXPECT_EQ(Trusted(), 0);
    // Once it is in a block the payment is a fact and can no longer be abandoned.
    EXPECT_FALSE(wallet->AbandonTransaction(payment->GetHash()));
}

TEST_F(TransactionTracking, NoEarlierVersionOfAnAbandonedPaymentIsSent)
{
    const COutPoint coin = Fund(9);
    chain.refusal = "mempool full";
    std::map<std::string, std::string> value_map;
    uint256 newest;
    for (const int amount : {8, 7, 6}) {
        const TransactionRef version = Pay({coin}, {{amount, foreign}});
        // A copy of the map is given away because the next round needs it again. Each version
        // names the one before it: the payment of 7 names that of 8, and the payment of 6 names
        // that of 7.
        wallet->CommitTransaction(version, std::map{value_map}, {});
        newest = version->GetHash();
        value_map["replaces_txid"] = newest.GetHex();
    }
    // Abandoning the newest version has to reach back through these links. Otherwise an earlier
    // one would be offered and would spend the coin after all.
    EXPECT_TRUE(wallet->AbandonTransaction(newest));
    EXPECT_EQ(Trusted(), 9);
    chain.refusal.clear();
    OfferWaiting();
    EXPECT_TRUE(chain.pool.empty());
}

TEST_F(TransactionTracking, ACoinCountsAgainWhileARivalIsInTheMempool)
{
    const COutPoint coin = Fund(3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    const TransactionRef rival = Pay({coin}, {{1, foreign}, {2, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    chain.RemoveFromMempool(payment, MemPoolRemovalReason::REPLACED);
    chain.AddToMempool(rival);
    // The payment remembers the rival only as long as that is in the mempool, and its removal must
    // clear the entry.
    EXPECT_EQ(Find(payment).mempool_conflicts.size(), 1u);
    chain.RemoveFromMempool(rival, MemPoolRemovalReason::EXPIRY);
    EXPECT_TRUE(Find(payment).mempool_conflicts.empty());
}

TEST_F(TransactionTracking, APaymentThatWasReplacedBeforeItWasHeardOfIsNotKept)
{
    const COutPoint strangers_coin = ForeignCoin();
    const TransactionRef payment = Pay({strangers_coin}, {{3, NewChangeScript()}});
    const TransactionRef replacement = Pay({strangers_coin}, {{2, NewChangeScript()}});
    // The events queue up, so the wallet hears of the first payment when it has already been
    // replaced.
    chain.holds_events = true;
    chain.AddToMempool(payment);
    chain.RemoveFromMempool(payment, MemPoolRemovalReason::REPLACED);
    chain.AddToMempool(replacement);
    chain.Deliver(10);
    EXPECT_EQ(wallet->Transactions().size(), 1u);
    EXPECT_EQ(Pending(), 2);
}

TEST_F(TransactionTracking, OfAPaymentThatAStrangerReplacesForEverTheLastVersionCounts)
{
    const COutPoint strangers_coin = ForeignCoin();
    const CScript own = NewChangeScript();
    TransactionRef payment;
    TransactionRef child;
    for (int version = 1; version <= 50; ++version) {
        if (payment) {
            chain.RemoveFromMempool(child, MemPoolRemovalReason::REPLACED);
            chain.RemoveFromMempool(payment, MemPoolRemovalReason::REPLACED);
        }
        payment = Pay({strangers_coin}, {{version, own}, {1, foreign}});
        // The child spends the stranger's own output and pays the wallet one coin, so each version
        // brings two transactions.
        child = Pay({{payment->GetHash(), 1}}, {{1, own}});
        chain.AddToMempool(payment);
        chain.AddToMempool(child);
    }
    // Of the hundred transactions less than a quarter may be kept. The last version pays 50 and
    // its child 1.
    EXPECT_LT(wallet->Transactions().size(), 25u);
    EXPECT_EQ(Pending(), 51);

    // What is mined in the end may be one that was forgotten.
    const TransactionRef forgotten = Pay({strangers_coin}, {{40, own}, {1, foreign}});
    chain.Connect({forgotten});
    EXPECT_EQ(Trusted(), 40);
    ASSERT_TRUE(Reload());
    EXPECT_LT(wallet->Transactions().size(), 25u);
    EXPECT_EQ(Trusted(), 40);
}

TEST_F(TransactionTracking, LargePaymentsThatComeToNothingDoNotPileUp)
{
    COutPoint strangers_coin = ForeignCoin();
    TransactionRef payment;
    for (int version = 0; version < 30; ++version) {
        constexpr std::array REASONS{MemPoolRemovalReason::REPLACED, MemPoolRemovalReason::CONFLICT,
                                     MemPoolRemovalReason::SIZELIMIT};
        // The reasons take turns: version 1 sees a conflict, version 2 the size limit, version 3 a
        // replacement.
        const MemPoolRemovalReason reason = REASONS[version % REASONS.size()];
        if (payment) chain.RemoveFromMempool(payment, reason);
        // Another version, which only miners know.
        if (payment && reason == MemPoolRemovalReason::CONFLICT) {
            chain.Connect({Pay({payment->vin.front().prevout}, {{1, foreign}})});
        }
        // Each one shares a coin with the one before it alone.
        const COutPoint next_coin = ForeignCoin();
        // The list is evaluated from left to right: the exchange yields the old coin and stores
        // the new one for the next round.
        payment = Pay({std::exchange(strangers_coin, next_coin), next_coin},
                      std::vector<std::pair<CAmount, CScript>>(200, {1, NewChangeScript()}));
        chain.AddToMempool(payment);
    }
    // The number kept stays small however many versions came, and only the last one's 200 outputs
    // are pending.
    EXPECT_EQ(wallet->Transactions().size(), 6u);
    EXPECT_EQ(Pending(), 200);
}

TEST_F(TransactionTracking, AStrangersPaymentOfManyOutputsCountsWithItsBlock)
{
    const CScript own = NewScript();
    // With 10,001 outputs to the wallet, the payment is left out until it is mined.
    const TransactionRef large = Pay({}, std::vector<std::pair<CAmount, CScript>>(10'001, {1, own}));
    chain.AddToMempool(large);
    EXPECT_EQ(Pending(), 0);
    chain.Connect({large});
    EXPECT_EQ(Trusted(), 10'001);
    const TransactionRef for_others = Pay({}, std::vector<std::pair<CAmount, CScript>>(10'001, {1, foreign}));
    CMutableTransaction with_one{*for_others};
    // As many outputs, but only one belongs to the wallet, and this payment counts at once. What
    // matters is the number of own outputs, not the size of the payment.
    with_one.vout.front().scriptPubKey = own;
    chain.AddToMempool(MakeTransactionRef(std::move(with_one)));
    EXPECT_EQ(Pending(), 1);
}

TEST_F(TransactionTracking, TwoVersionsThatAreSentAgainNeverFreeTheirCoin)
{
    const COutPoint coin = Fund(3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    const TransactionRef replacement = Pay({coin}, {{2, foreign}});
    chain.refusal = "non-final";
    wallet->CommitTransaction(payment, {}, {});
    wallet->CommitTransaction(replacement, {}, {});
    // Acts like a node that accepts both versions in turn and drops the first for the second.
    chain.submit = [&](const TransactionRef& tx) {
        if (tx == replacement) chain.RemoveFromMempool(payment, MemPoolRemovalReason::REPLACED);
        chain.AddToMempool(tx);
        return std::string{};
    };
    chain.holds_events = true;
    // Both versions are offered before the wallet hears of any event. The coin must be held by one
    // of them at each moment, both before and after the events arrive.
    OfferWaiting();
    EXPECT_EQ(Trusted(), 0);
    chain.Deliver(10);
    EXPECT_EQ(Trusted(), 0);
}

TEST_F(TransactionTracking, VersionsOfAPaymentShareWhatTheUserSaid)
{
    CMutableTransaction tx{*Pay({Fund(3)}, {{3, foreign}})};
    const TransactionRef payment = MakeTransactionRef(tx);
    wallet->CommitTransaction(payment, {{"comment", "rent"}}, {});
    // Another input script changes the id but not what is paid, so the user's comment carries
    // over. With a lower amount it is another payment, and the comment does not.
    tx.vin[0].scriptSig = ScriptFromParts(1);
    const TransactionRef malleated = MakeTransactionRef(tx);
    tx.vout[0].nValue -= COIN;
    const TransactionRef bumped = MakeTransactionRef(tx);
    chain.AddToMempool(malleated);
    chain.AddToMempool(bumped);
    EXPECT_EQ(Find(malleated).mapValue.at("comment"), "rent");
    EXPECT_TRUE(Find(bumped).mapValue.empty());
}

TEST_F(TransactionTracking, RemovingAPaymentLeavesTheCoinToItsReplacement)
{
    const COutPoint coin = Fund(3);
    const TransactionRef payment = Pay({coin}, {{3, foreign}});
    const TransactionRef replacement = Pay({coin}, {{2, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    wallet->CommitTransaction(replacement, {}, {});

    const uint256 unknown = ForeignCoin().hash;
    // One unknown id makes the whole request fail, so the known payment must remain too: the
    // coin's own transaction and two payments make three.
    EXPECT_EQ(util::OutcomeErrorText(wallet->RemoveTxs({payment->GetHash(), unknown})).untranslated,
              "Transaction " + unknown.ToString() + " does not belong to this wallet");
    EXPECT_EQ(wallet->Transactions().size(), 3u);

    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()}));
    EXPECT_EQ(wallet->Transactions().size(), 2u);
    EXPECT_EQ(wallet->OrderedTransactions().size(), 2u);
    // The replacement still spends the coin, so removing the first payment must not free it.
    EXPECT_EQ(Trusted(), 0);
}

TEST_F(TransactionTracking, ASpentCoinIsNoLongerLocked)
{
    const COutPoint coin = Fund(3);
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        WalletBatch batch{wallet->Database()};
        // With a batch the lock is written to the store as well, and its record has to disappear
        // again when the coin is spent.
        EXPECT_TRUE(wallet->LockOutput(coin, &batch));
    }
    const size_t records = store->records.size();
    wallet->CommitTransaction(Pay({coin}, {{3, foreign}}), {}, {});
    EXPECT_FALSE(wallet->IsOutputLocked(coin));
    EXPECT_EQ(store->records.size(), records); // one more transaction, one lock less
}

TEST_F(TransactionTracking, EventsHearOnlyOfWhatIsStored)
{
    std::vector<std::pair<uint256, ChangeType>> heard;
    const boost::signals2::scoped_connection connection = wallet->NotifyTransactionUpdated.connect(
        [&](const uint256& txid, ChangeType change) { heard.emplace_back(txid, change); });
    const TransactionRef payment = Pay({}, {{1, NewScript()}});
    chain.AddToMempool(payment);
    store->refuse_commit = true;
    chain.Connect({payment});
    // Only the arrival in the mempool was stored and announced. The confirmation could not be
    // written and is not announced, although the balance already follows it.
    EXPECT_EQ(heard, (std::vector{std::pair{payment->GetHash(), ChangeType::NEW}}));
    EXPECT_EQ(Trusted(), 1);
}

TEST_F(TransactionTracking, WhatADiskDidNotTakeIsWrittenAsSoonAsItDoes)
{
    // Reads from the store instead of memory. The first entry of the locator is the block from
    // which the wallet would continue.
    const auto stored_best_block = [&] {
        CBlockLocator locator;
        WalletBatch{wallet->Database()}.ReadBestBlockRecord(locator);
        return locator.vHave.at(0);
    };
    chain.Connect({});
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    const uint256 before = chain.getBlockHash(1);
    EXPECT_EQ(stored_best_block(), before);

    const CScript own = NewScript();
    // Another copy of the wallet has handed this one out.
    CWallet copy{nullptr, "copy", std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>(*store))};
    {
        WalletBatch batch{copy.Database()};
        ASSERT_EQ(LoadWalletRecords(copy, batch), WalletLoadStatus::OK);
    }
    // The copy was made after the last address was given out, so it hands out the next one, which
    // the wallet under test has not yet marked as used.
    const TxDestination far_ahead = *copy.GetNewDestination(OutputType::BECH32, "");
    const TransactionRef payment = Pay({}, {{1, own}, {2, ScriptForDestination(far_ahead)}});
    store->refuse_commit = true;
    chain.Connect({payment});
    // Neither a flush nor a backup may move the stored block past changes that are not written, or
    // a restart would never read them again.
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    wallet->BackupToFile("");
    EXPECT_EQ(stored_best_block(), before);
    // The chain is asked to keep its blocks from height 1 on, where the stored state ends.
    EXPECT_EQ(chain.kept_from, std::multiset{1});

    store->refuse_commit = false;
    // The next event brings the missing writes along, then the stored block moves on to height 3
    // and the request to keep blocks is withdrawn.
    chain.Connect({});
    EXPECT_EQ(stored_best_block(), chain.getBlockHash(3));
    EXPECT_TRUE(chain.kept_from.empty());
    // Block 2 with the payment can no longer be read, so the balance of 3 and the used address
    // must come from the file.
    chain.first_stored_height = 3;
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 3);
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_TRUE(wallet->LookupAddressBookEntry(far_ahead));
}

// Strangers could fill the memory with them.
TEST_F(TransactionTracking, SignaturesStayInTheFileAloneOnceItHasThem)
{
    const COutPoint coin = ForeignCoin();
    CMutableTransaction source{*Pay({coin}, {{1, NewScript()}})};
    // A large input script of 500 bytes stands in the place of signatures.
    source.vin[0].scriptSig = CScript{}.AppendPushData(std::vector<unsigned char>(500, 1));
    const TransactionRef payment = MakeTransactionRef(std::move(source));
    const auto expect_whole = [&](const char* state, bool in_memory = false) {
        const UniqueLock lock{wallet->m_wallet_mutex};
        EXPECT_EQ(StateOf(payment), state);
        // The full transaction stays in memory only until the file has it; from either place it
        // must come back with its inputs intact.
        EXPECT_EQ(Find(payment).whole != nullptr, in_memory) << state;
        const TransactionRef whole = wallet->ReadWholeTransaction(Find(payment));
        ASSERT_TRUE(whole) << state;
        EXPECT_EQ(whole->vin, payment->vin) << state;
    };
    store->refuse_commit = true;
    chain.AddToMempool(payment);
    expect_whole("InMempool", /*in_memory=*/true);
    store->refuse_commit = false;
    // The write that failed is made up for with the next block, after which the copy in memory is
    // dropped.
    chain.Connect({});
    expect_whole("InMempool");
    chain.Connect({payment});
    expect_whole("Confirmed");

    // Each new state is written together with what the file has.
    chain.DisconnectTip();
    expect_whole("Inactive (abandoned=0)");
    chain.Connect({Pay({coin}, {{2, foreign}})});
    ASSERT_TRUE(Reload());
    expect_whole("BlockConflicted");
    chain.DisconnectTip();
    ASSERT_TRUE(Reload());
    expect_whole("Inactive (abandoned=0)");
    // What is offered to the node must be the whole transaction again, since it would be worthless
    // without its input scripts.
    OfferWaiting();
    EXPECT_EQ(chain.pool.at(payment->GetHash())->vin, payment->vin);
}

TEST_F(TransactionTracking, AfterAFailedWriteOnlyWhatIsMissingIsWritten)
{
    const CScript address = NewScript();
    std::vector<TransactionRef> payments;
    // These hundred are stored before the disk fails. Writing them all again would exceed the
    // limit of 50 writes below.
    for (int i = 0; i < 100; ++i) payments.push_back(Pay({}, {{1, address}}));
    chain.Connect(payments);
    const TransactionRef last = Pay({}, {{1, address}});
    store->refuse_commit = true;
    chain.Connect({last});
    store->refuse_commit = false;
    const int writes = store->writes;
    chain.Connect({});
    EXPECT_LT(store->writes, writes + 50);
    EXPECT_EQ(wallet->MissedWrites(), 0u);
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 101);
}

TEST_F(TransactionTracking, PruningWaitsForAFailedDiskButNotForEver)
{
    const TransactionRef payment = Pay({}, {{1, NewScript()}});
    store->refuse_commit = true;
    chain.Connect({payment});
    // As long as the payment is missing from the file, the chain is asked to keep its blocks.
    EXPECT_EQ(chain.kept_from, std::multiset{0});
    // The disk goes on refusing for all these blocks, and at last the wallet gives up its claim.
    for (int blocks = 2'880; blocks > 0; --blocks) chain.Connect({});
    EXPECT_TRUE(chain.kept_from.empty());
}

TEST_F(TransactionTracking, EventsThatWaitedTogetherAreStoredTogether)
{
    std::vector<TransactionRef> payments;
    for (int i = 0; i < 100; ++i) payments.push_back(Pay({}, {{1, NewChangeScript()}}));
    const int commits = store->commits;
    wallet->hearTogether([&] {
        for (const TransactionRef& payment : payments) chain.AddToMempool(payment);
    });
    // A hundred payments in one bundle cost a single commit, and still each of them counts.
    EXPECT_EQ(store->commits, commits + 1);
    EXPECT_EQ(Pending(), 100);
}

TEST_F(TransactionTracking, UsedAddressesStayOutOfTheBalanceOfACarefulWallet)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    const CScript address = NewScript();
    const TransactionRef first = Pay({}, {{1, address}});
    const TransactionRef second = Pay({}, {{2, address}});
    chain.Connect({first, second});
    EXPECT_EQ(Trusted(), 3);
    // Spending the first coin makes the address used, so the other 2 coins on it drop out of the
    // balance. They appear again when the reuse of addresses is not to be avoided.
    chain.Connect({Pay({{first->GetHash(), 0}}, {{1, foreign}})});
    EXPECT_EQ(Trusted(), 0);
    EXPECT_EQ(ComputeBalance(*wallet, 0, /*avoid_reuse=*/false).mine_trusted, 2 * COIN);
}

TEST_F(TransactionTracking, APaymentThatNobodyHasSeenUsesNoAddress)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    const CScript address = NewScript();
    const TransactionRef coins = Pay({}, {{1, address}, {2, address}});
    chain.Connect({coins});
    chain.refusal = "fee too low";
    const TransactionRef payment = Pay({{coins->GetHash(), 0}}, {{1, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    // The payment never left the wallet, so giving it up leaves the address unused and both coins
    // count: 1 and 2.
    EXPECT_TRUE(wallet->AbandonTransaction(payment->GetHash()));
    EXPECT_EQ(Trusted(), 3);
    chain.refusal.clear();
    // The empty second output gives this payment another id than the abandoned one. This time it
    // is accepted, so the address is revealed and its remaining 2 coins no longer count.
    wallet->CommitTransaction(Pay({{coins->GetHash(), 0}}, {{1, foreign}, {0, foreign}}), {}, {});
    EXPECT_EQ(Trusted(), 0);
}

} // namespace
} // namespace wallet
