/*
 * Runs a real wallet over a fake chain and an in-memory record store, then checks which payments
 * it ends up with and which block its stored position names. The tests set the chain's stop flag,
 * lowest stored height, unreadable block and filters to cut a search off or take blocks away. Many
 * first remove a known payment, so that only another reading of its block can bring it back, and
 * then open the wallet again. Some act from the progress signal at 0 percent, which puts a
 * reorganisation, a new block or a closing in the middle of a scan.
 */
#include "test/unit/wallet/test_wallet.h"
#include "util/clock.h"
#include "wallet/block_walk.h"
#include "wallet/due_search.h"
#include "wallet/records/key_ages.h"

#include <chrono>
#include <future>
#include <thread>

namespace wallet {
namespace {

class Rescan : public WalletTest
{
protected:
    // Scans from start_height up to and including stop_height, or to the tip when that is empty.
    // The reserver lives until the scan has returned and then gives its place up, so a test can
    // call this several times in a row.
    ScanOutcome Scan(int start_height, std::optional<int> stop_height = {})
    {
        RescanReserver reserver{*wallet};
        EXPECT_TRUE(reserver.tryReserve());
        return ScanForWalletTransactions(*wallet, chain.getBlockHash(start_height), start_height, stop_height,
                                         reserver, /*update=*/true, /*save_progress=*/false);
    }
    // For old coins of keys that have just come.
    int64_t SearchFrom(int64_t time)
    {
        RescanReserver reserver{*wallet};
        EXPECT_TRUE(reserver.tryReserve());
        return wallet->RescanFromTime(time, reserver, /*update=*/true);
    }
    int64_t SearchFromStart() { return SearchFrom(0); }
    // Leaves a search that is still due: the stop flag is up while the search runs, and down again
    // before anything else asks the chain for blocks.
    void SearchUntilStopped()
    {
        chain.is_stopping = true;
        SearchFromStart();
        chain.is_stopping = false;
    }
    // Gives the number of warnings.
    size_t Reopen()
    {
        // The same wallet object is attached again, with what it holds in memory. Reload() is for
        // tests that need the records to be read back.
        wallet->DetachFromChain();
        std::vector<bilingual_str> warnings;
        EXPECT_TRUE(wallet->AttachToChain(chain, /*rescan_required=*/false, error, warnings));
        return warnings.size();
    }
    TransactionRef Payment() { return Pay({}, {{1, own}}); }

    const CScript own = NewScript();
};

TEST_F(Rescan, AReopenedWalletCatchesUpFromItsLastBlock)
{
    // This payment's block is gone by the time the wallet returns, so of three confirmed payments
    // two count: those in the new blocks 1 and 2. The flushed position names the old block 1,
    // which forces the wallet back to block 0 before it reads on.
    chain.Connect({Payment()});
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    wallet->DetachFromChain();
    chain.DisconnectTip(); // the wallet has seen it
    chain.Connect({Payment()});
    chain.Connect({Payment()});
    const TransactionRef waiting = Payment();
    chain.pool = {{waiting->GetHash(), waiting}};

    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 2);
    EXPECT_EQ(Pending(), 1);
    CBlockLocator locator;
    WalletBatch{wallet->Database()}.ReadBestBlockRecord(locator);
    EXPECT_EQ(locator.vHave.at(0), chain.getBlockHash(2));
}

TEST_F(Rescan, WhatCannotBeStoredHasToBeLookedForAgain)
{
    const TransactionRef payment = Payment();
    chain.Connect({payment});
    Mine(1);
    // The stored position is now past the payment in block 1, so catching up from there would not
    // meet it again once it is removed.
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()}));

    // A scan that finds the payment but cannot commit it has to report failure. It also must not
    // leave the payment behind as already known, or the second scan would pass over it and the
    // store would never get it.
    store->refuse_commit = true;
    EXPECT_EQ(Scan(0).status, ScanOutcome::FAILURE);
    store->refuse_commit = false;
    EXPECT_EQ(Scan(0).status, ScanOutcome::SUCCESS);
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 1);
}

// While the wallet is busy, the whole chain would gather in memory.
TEST_F(Rescan, LittleIsReadAhead)
{
    constexpr int BLOCKS = 100;
    constexpr size_t BLOCK_BYTES = 10'000'000;
    // All blocks share this one transaction, so its use count tells how many copies of blocks are
    // held, without a gigabyte being needed for the test.
    CMutableTransaction large;
    large.vout.emplace_back(0, CScript(BLOCK_BYTES, OP_NOP));
    const TransactionRef tx = MakeTransactionRef(large);
    for (int i = 0; i < BLOCKS; ++i) chain.Connect({tx});

    // The walk reads ahead by itself before Next() is asked for. The chain's 100 blocks and tx
    // here make about 101 uses, so the limit of 110 leaves room for some eight blocks in advance.
    const auto walk = WalkAllBlocks(chain, chain.getBlockHash(0), 0, {});
    // A walk that gathers everything would come near 200 uses and end the wait early. One that
    // holds back costs the whole 300 milliseconds, after which it must still deliver each block,
    // with block 0 as the extra one.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds{300};
    while (tx.use_count() < 2 * BLOCKS && std::chrono::steady_clock::now() < end) std::this_thread::yield();
    EXPECT_LT(tx.use_count(), BLOCKS + 10);
    int walked = 0;
    while (walk->Next()) ++walked;
    EXPECT_EQ(walked, BLOCKS + 1);
}

// As of somebody who restores them while a new node fetches the chain, or whose clock was wrong.
TEST_F(Rescan, OldBlocksThatComeLateMayPayToKeysAndVaults)
{
    // Gives a new wallet a birth time, lets add_program add a key or vault, and then hands over a
    // block that is older by 100,000,000 seconds. The order matters: the birth time is noted
    // first, so the block is read only if the addition itself makes the wallet care for older
    // blocks.
    const auto is_paid = [&](const std::function<uint256(CWallet&)>& add_program) {
        CWallet fresh{&chain, "fresh", std::make_unique<MemoryDatabase>()};
        fresh.InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        fresh.NoteBirthTime(1'700'000'000);
        const CScript script = GetScriptForP2QR(add_program(fresh));
        CBlock old;
        old.vtx = {Pay({}, {{1, script}})};
        fresh.blockAttached(
            ChainstateRole::NORMAL,
            {.hash = chain.getBlockHash(0), .height = 0, .data = &old, .max_time = 1'600'000'000});
        return fresh.Transactions().size() == 1;
    };
    EXPECT_TRUE(is_paid([](CWallet& fresh) {
        WalletBatch batch{fresh.Database()};
        uint256 program;
        EXPECT_TRUE(fresh.ImportP2QRSeed(batch, std::vector<unsigned char>(32, 7), "", program));
        return program;
    }));
    EXPECT_TRUE(is_paid([](CWallet& fresh) {
        WalletBatch batch{fresh.Database()};
        return fresh.GetOrCreateP2QRKeyManager().NewDestination(batch)->program;
    }));
    EXPECT_TRUE(is_paid([](CWallet& fresh) {
        // A vault needs the key manager to be there already; createp2qrmultisig refuses one
        // without it.
        fresh.GetOrCreateP2QRKeyManager();
        return *fresh.AddP2QRMultisig(1, {uint256{}}, "");
    }));
}

TEST_F(Rescan, ABlockThatComesBackAfterACutOffStartIsReadAgain)
{
    chain.Connect({Coinbase(own)});
    wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
    // Detaching comes before the reorganisation, so the wallet gets no event for the lost block
    // and has to discover at its next start that block 1 was replaced.
    wallet->DetachFromChain();
    chain.DisconnectTip();
    Mine(2);
    chain.is_stopping = true;
    EXPECT_FALSE(Reload());
    CBlockLocator locator;
    WalletBatch{wallet->Database()}.ReadBestBlockRecord(locator);
    // Block 0 is where the old and the new chain part. If the record still named the old block 1,
    // that block would count as read should it come back, although its coin was given up
    // meanwhile.
    EXPECT_EQ(locator.vHave.at(0), chain.getBlockHash(0));
}

TEST_F(Rescan, ABlockThatComesBackAfterALongStartWasCutOffIsReadAgain)
{
    wallet->DetachFromChain();
    chain.Connect({Payment()});
    Mine(2);
    chain.has_filters = true; // for a scan on this thread alone
    const boost::signals2::scoped_connection reorganisation =
        wallet->NotifyRescanProgress.connect([&](const std::string&, int percent) {
            // Only the signal at the start of the scan counts. The position is stored while block
            // 3 still exists, then blocks 3, 2 and 1 go and the node stops, so the scan ends with
            // a record that names a lost block.
            if (percent != 0) return;
            wallet->StoreBestBlock(chain.getBlockHash(3));
            for (int height = 3; height > 0; --height) chain.DisconnectTip();
            chain.is_stopping = true;
        });
    EXPECT_FALSE(Attach());
    CBlockLocator locator;
    WalletBatch{wallet->Database()}.ReadBestBlockRecord(locator);
    // The record has to fall back to the fork at block 0. Otherwise the payment in block 1 would
    // be skipped if these blocks returned, since the scan never finished reading them.
    EXPECT_EQ(locator.vHave.at(0), chain.getBlockHash(0));
}

TEST_F(Rescan, AReorganisationDoesNotHideWhatAWalletFromElsewhereHasYetToRead)
{
    wallet->DetachFromChain();
    CBlockLocator elsewhere; // a node that knew more blocks
    // The first hash belongs to no block of this chain, so block 0 is the newest one known to
    // both, and blocks 1 to 4 have yet to be read.
    elsewhere.vHave = {ForeignCoin().hash, chain.getBlockHash(0)};
    WalletBatch{wallet->Database()}.WriteBestBlockRecord(elsewhere);
    chain.Connect({Payment()});
    Mine(2);
    chain.Connect({Payment()});
    chain.has_filters = true; // for a scan on this thread alone
    const boost::signals2::scoped_connection reorganisation =
        wallet->NotifyRescanProgress.connect([&](const std::string&, int percent) {
            if (percent != 0) return;
            chain.DisconnectTip();
            chain.is_stopping = true;
        });
    EXPECT_FALSE(Attach());
    CBlockLocator locator;
    WalletBatch{wallet->Database()}.ReadBestBlockRecord(locator);
    // The loss of block 4 must not move the record to block 3: the payment in block 1 was not read
    // yet, and the next start would then begin behind it.
    EXPECT_EQ(locator.vHave, elsewhere.vHave);
}

TEST_F(Rescan, AWalletOfAnotherChainIsRefusedUnlessTheUserWantsIt)
{
    wallet->DetachFromChain();
    CBlockLocator foreign_chain;
    // No hash here is known to the chain, unlike in the test above, where block 0 follows the
    // foreign one and gives the scan a place to begin.
    foreign_chain.vHave = {ForeignCoin().hash};
    WalletBatch{wallet->Database()}.WriteBestBlockRecord(foreign_chain);
    EXPECT_FALSE(Attach());
    EXPECT_EQ(error.untranslated, "Wallet files should not be reused across chains. Restart quorvaned with "
                                  "-walletcrosschain to override.");
    chain.settings["walletcrosschain"] = UniValue{"1"};
    EXPECT_TRUE(Attach());
}

TEST_F(Rescan, ASearchForNewKeysThatIsCutOffGoesOnAtTheNextStart)
{
    const TransactionRef payment = Payment();
    chain.Connect({payment});
    Mine(2);
    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()})); // as if its key came now
    // The flag stays up through the search and the first Reload, so the search is cut off twice,
    // with a new block in between. What is still to be read must survive both, as the position
    // alone would lead past block 1.
    chain.is_stopping = true;
    SearchFromStart();
    wallet->BackupToFile("");
    Mine(1);
    EXPECT_FALSE(Reload()); // cut off again
    chain.is_stopping = false;
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 1);
}

TEST_F(Rescan, ASearchThatEndsWithItsWalletGoesOnWhenThatIsOpenedAgain)
{
    const TransactionRef payment = Payment();
    chain.Connect({payment});
    Mine(2);
    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()})); // as if its key came now
    const boost::signals2::scoped_connection closing =
        wallet->NotifyRescanProgress.connect([&](const std::string&, int percent) {
            // The wallet is detached before the abort is requested, so the search ends because its
            // wallet closes and not because a user gave it up. It therefore stays due, and Reload
            // finishes it.
            if (percent != 0) return;
            wallet->DetachFromChain();
            wallet->Scan().abort_requested = true;
        });
    SearchFromStart();
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 1);
}

TEST_F(Rescan, ASearchThatWasCutOffGoesOnWithTheBlocksThatAreLeft)
{
    // The map is ordered by the addresses of the names, so either case may come first. Block 4
    // stays unreadable afterwards, which makes no difference to the pruned case, where blocks
    // below 5 are missing anyway.
    const std::map<const char*, std::function<void()>> losses{
        {"pruned", [&] { chain.first_stored_height = 5; }},
        {"damaged", [&] { chain.unreadable = chain.getBlockHash(4); }},
    };
    // The payment lies in block 6, above what either case loses, so the rest of the search can
    // still find it.
    Mine(5);
    const TransactionRef payment = Payment();
    chain.Connect({payment});
    Mine(5);
    for (const auto& [name, lose_block] : losses) {
        SCOPED_TRACE(name);
        // With the position at the tip, catching up has nothing to read in block 6. Only the
        // search that is due can bring the payment back.
        wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
        EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()})); // as if its key came now
        SearchUntilStopped();
        Mine(1);
        lose_block();
        // The lost blocks are worth one warning, and the search then counts as done. If it stayed
        // due, each later opening would warn again, which the second Reopen rules out.
        EXPECT_EQ(Reopen(), 1U);
        EXPECT_EQ(Trusted(), 1);
        EXPECT_EQ(Reopen(), 0U);
        chain.first_stored_height = 0;
    }
}

// Another one, for keys of today, is no reason to forget it.
TEST_F(Rescan, AnOlderSearchThatIsDueOutlivesOthers)
{
    const TransactionRef payment = Payment();
    chain.Connect({payment});
    Mine(20);
    wallet->stateFlushed(ChainstateRole::NORMAL, {});
    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()}));
    store->refuse_commit = true;
    // A search returns the time from which on all is known. Anything above the 0 that was asked
    // for means that some blocks have to be read again.
    EXPECT_GT(SearchFromStart(), 0);
    store->refuse_commit = false;
    // The failed search may have left the payment in memory, where it would spoil the check for a
    // balance of 0 below.
    EXPECT_TRUE(wallet->RemoveTxs({payment->GetHash()}));
    // Blocks are 600 seconds apart and a search begins 7,200 seconds early, so this one starts
    // near block 7 and cannot meet the payment in block 1. Its success must not clear the older
    // search, which Reopen then carries out.
    SearchFrom(chain.Describe(chain.getBlockHash(19)).max_time);
    EXPECT_EQ(Trusted(), 0);
    Reopen();
    EXPECT_EQ(Trusted(), 1);
}

TEST_F(Rescan, AWalletThatSearchesNotesTheBlocksThatCome)
{
    wallet->stateFlushed(ChainstateRole::NORMAL, {});
    Mine(5);
    chain.has_filters = true; // for a search on this thread alone
    const boost::signals2::scoped_connection search =
        wallet->NotifyRescanProgress.connect([&](const std::string&, int percent) {
            if (percent != 0) return;
            // Block 6 arrives while the search is still at its start. The wallet has to note it as
            // seen at the next flush, even though the older blocks are not searched yet.
            Mine(1);
            wallet->stateFlushed(ChainstateRole::NORMAL, {});
            EXPECT_EQ(ReadSeenBlocks(wallet->Database()).vHave.at(0), chain.getBlockHash(6));
        });
    EXPECT_EQ(SearchFromStart(), 0);
}

TEST_F(Rescan, BlocksThatASnapshotSkippedAreReadWhenTheWalletIsOpenedAgain)
{
    // While events are held back, the wallet does not learn of the payment in block 1. It hears
    // only of block 3, from the chainstate that was built on a snapshot.
    chain.holds_events = true;
    chain.Connect({Payment()});
    Mine(2);
    wallet->blockAttached(ChainstateRole::ASSUMEDVALID, chain.Describe(chain.getBlockHash(3)));
    // This flush names the tip, yet blocks 1 and 2 were never handed to the wallet. If it moved
    // the stored position there, Reload would have nothing to read and the payment would stay
    // unknown.
    wallet->stateFlushed(ChainstateRole::ASSUMEDVALID, chain.getLocatorOfTip());
    wallet->BackupToFile("");
    EXPECT_EQ(Trusted(), 0);
    chain.holds_events = false;
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 1);
}

// Otherwise a block that comes just then is one behind which others seem to be missing.
TEST_F(Rescan, NoEventComesWhileAWalletAsksForTheNewestBlock)
{
    int asked = 0;
    chain.on_tip_asked = [&] {
        // The lock is tried from a second thread, as an event would, because a try by the thread
        // that holds it would say nothing. It does not wait for the lock, so get() returns even
        // though the asking thread keeps it.
        const auto event_has_to_wait = [this] {
            return !UniqueLock{wallet->m_wallet_mutex, /*try_only=*/true}.owns_lock();
        };
        EXPECT_TRUE(std::async(std::launch::async, event_has_to_wait).get());
        ++asked;
    };
    ASSERT_TRUE(Reload());
    EXPECT_EQ(asked, 1);
}

TEST_F(Rescan, DamagedPaymentsAreLookedForOnceWhateverElseIsDamaged)
{
    for (const bool is_position_damaged : {false, true}) {
        const TransactionRef confirmed = Payment();
        // This payment expires from the mempool and is in no block, so no search can bring it back
        // once its record is damaged. Its broken record still must not cause a search at each
        // start.
        const TransactionRef lost = Payment();
        chain.AddToMempool(lost);
        chain.RemoveFromMempool(lost, MemPoolRemovalReason::EXPIRY);
        chain.Connect({confirmed});
        wallet->stateFlushed(ChainstateRole::NORMAL, {});
        const CAmount balance = Trusted();
        for (auto& [key, value] : store->records) {
            const std::string name{key.begin(), key.end()};
            // A key begins with the length of its name, 2 for "tx" and 12 for "orderposnext".
            // Transaction keys go on with more bytes, hence the comparison of their beginning
            // only. A value without its last byte can no longer be read.
            if (name.starts_with("\x02tx")) value.pop_back();
            if (is_position_damaged && name == "\x0corderposnext") value.pop_back();
        }
        const auto open = [&] {
            wallet->DetachFromChain();
            wallet = std::make_shared<CWallet>(&chain, "test", std::make_unique<MemoryDatabase>(store));
            WalletBatch batch{wallet->Database()};
            const WalletLoadStatus status = LoadWalletRecords(*wallet, batch);
            // With a birth time of 0 no block is too old for the search that Attach makes.
            wallet->NoteBirthTime(0);
            EXPECT_TRUE(Attach());
            return status;
        };
        using enum WalletLoadStatus;
        // The damaged position changes the status that loading reports, but the search for the
        // payments has to take place all the same. The second opening gives OK, so the broken
        // records are gone by then.
        EXPECT_EQ(open(), is_position_damaged ? PARTIAL_READ : RESCAN_NEEDED);
        EXPECT_EQ(Trusted(), balance);
        EXPECT_EQ(open(), OK);
        EXPECT_EQ(Trusted(), balance);
    }
}

TEST_F(Rescan, AClosedWalletNeedsNoBlockThatItHasSeen)
{
    chain.Connect({Payment()});
    Mine(10);
    wallet->stateFlushed(ChainstateRole::NORMAL, {}); // as it is closed
    // Block 1 can no longer be read, so the balance has to come from the records. The stored
    // position is block 11, and nothing below it may be asked for.
    chain.first_stored_height = 10;
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Trusted(), 1);
}

TEST_F(Rescan, BlocksFromBeforeItsKeysMayBeMissing)
{
    // Tells whether a wallet with the given keys can be attached when its position is block 0 and
    // blocks below 50 are missing. The first wallet is closed before the second is loaded from the
    // same store, so the ages of the keys must come from the records.
    const auto opens = [&](const std::function<void(CWallet&)>& add_keys) {
        auto store = std::make_shared<MemoryStore>();
        const auto open = [&] {
            const auto fresh =
                std::make_shared<CWallet>(&chain, "fresh", std::make_unique<MemoryDatabase>(store));
            WalletBatch batch{fresh->Database()};
            EXPECT_EQ(LoadWalletRecords(*fresh, batch), WalletLoadStatus::OK);
            return fresh;
        };
        {
            const auto fresh = open();
            fresh->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
            WalletBatch batch{fresh->Database()};
            batch.WriteDueRecord(P2QR_TIMES);
            batch.WriteBestBlockRecord(chain.getLocatorOfBlock(chain.getBlockHash(0)));
            add_keys(*fresh);
        }
        const auto fresh = open();
        std::vector<bilingual_str> warnings;
        const bool attached = fresh->AttachToChain(chain, /*rescan_required=*/false, error, warnings);
        fresh->DetachFromChain();
        return attached;
    };
    Mine(100);
    chain.first_stored_height = 50;
    // A key made now is as old as block 80. Even with 7,200 seconds of slack, which is 12 blocks,
    // the wallet needs nothing below block 68. An imported seed may have been paid at any time, so
    // for it the missing blocks matter.
    SetMockTime(chain.Describe(chain.getBlockHash(80)).max_time);
    EXPECT_TRUE(opens([](CWallet& fresh) {
        WalletBatch batch{fresh.Database()};
        EXPECT_TRUE(fresh.GetOrCreateP2QRKeyManager().NewDestination(batch));
    }));
    EXPECT_FALSE(opens([](CWallet& fresh) {
        WalletBatch batch{fresh.Database()};
        uint256 program;
        EXPECT_TRUE(fresh.ImportP2QRSeed(batch, std::vector<unsigned char>(32, 7), "", program));
    }));
    // The clock is shared by the whole program, so later tests would otherwise run at this time.
    SetMockTime(0);
}

TEST_F(Rescan, MissingBlocksAreAnErrorAtTheStart)
{
    WalletBatch batch{wallet->Database()};
    uint256 program;
    // The seed comes without an age, so the wallet cannot pass over blocks 1 to 4 as older than
    // its keys.
    EXPECT_TRUE(wallet->ImportP2QRSeed(batch, std::vector<unsigned char>(32, 7), "", program));
    wallet->DetachFromChain();
    Mine(10);
    chain.first_stored_height = 5;
    EXPECT_FALSE(Attach());
    EXPECT_TRUE(
        error.untranslated.starts_with("Prune: last wallet synchronisation goes beyond pruned data."));
}

TEST_F(Rescan, EndsWhereItShallOrWhereTheUserStopsIt)
{
    Mine(10);
    EXPECT_EQ(Scan(3, 6).last_scanned_height, 6);
    EXPECT_EQ(Scan(3).last_scanned_height, 10);

    RescanReserver reserver{*wallet};
    // Reserving clears a leftover request, so an old abort does not end a new search. A request
    // made after reserving counts, which is why the flag is set once more before the scan.
    wallet->Scan().abort_requested = true; // left by an earlier search
    ASSERT_TRUE(reserver.tryReserve());
    EXPECT_FALSE(RescanReserver{*wallet}.tryReserve());
    EXPECT_FALSE(wallet->Scan().abort_requested);
    wallet->Scan().abort_requested = true;
    EXPECT_EQ(ScanForWalletTransactions(*wallet, chain.getBlockHash(0), 0, {}, reserver, true, false).status,
              ScanOutcome::USER_ABORT);
}

TEST_F(Rescan, WithFiltersItReadsLittleAndLooksFartherAheadWithEachPayment)
{
    // Another copy of the wallet has handed out addresses that this one does not watch yet.
    CWallet copy{nullptr, "copy", std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>(*store))};
    {
        WalletBatch batch{copy.Database()};
        ASSERT_EQ(LoadWalletRecords(copy, batch), WalletLoadStatus::OK);
    }
    wallet->DetachFromChain();
    // Payments lie in the odd blocks 1 to 17, with an empty block after each. Later scripts become
    // watched only as earlier payments are found, so the filters have to be matched against a set
    // that grows during the scan.
    for (int payment = 0; payment < 9; ++payment) {
        const CScript script = ScriptForDestination(*copy.GetNewDestination(OutputType::BECH32, ""));
        chain.Connect({Pay({}, {{1, script}})});
        chain.Connect({});
    }
    chain.has_filters = true;
    // If the scan fetched blocks whose filter does not match, it would fail to read this one.
    chain.unreadable = chain.getBlockHash(2); // which holds nothing
    ASSERT_TRUE(Attach());
    EXPECT_EQ(Trusted(), 9);
}

TEST_F(Rescan, TellsFromWhichTimeOnAllIsKnown)
{
    Mine(30);
    const int64_t start = chain.Describe(chain.getBlockHash(0)).max_time;
    RescanReserver reserver{*wallet};
    ASSERT_TRUE(reserver.tryReserve());
    EXPECT_EQ(wallet->RescanFromTime(start, reserver, true), start);
    chain.unreadable = chain.getBlockHash(20);
    // Block 20 has a time of start + 12,000. A search from a given time begins 7,200 seconds
    // before it, so the first time that no longer needs this block is one second past start +
    // 19,200.
    EXPECT_EQ(wallet->RescanFromTime(start, reserver, true), start + 20 * 600 + 7'200 + 1);
    // Less the 7,200 seconds, this is the time of a block 31, while the tip is block 30. No block
    // has to be read, so the unreadable one does no harm and the time comes back unchanged.
    const int64_t beyond_the_tip = start + 31 * 600 + 7'200;
    EXPECT_EQ(wallet->RescanFromTime(beyond_the_tip, reserver, true), beyond_the_tip);
}

} // namespace
} // namespace wallet
