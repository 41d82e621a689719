/*
 * Checks that what a mempool writes to a file comes back from it: transactions, fee deltas, entry
 * times and the unbroadcast set. A typical test builds a Node, submits transactions, dumps them,
 * takes them out with Forget, loads the file and looks at the mempool. Some tests move the mock
 * clock between dump and load, since the saved times are judged against the current one.
 */
#include "node/mempool_file.h"

#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "system/files.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"
#include "util/paths.h"
#include "validation/transaction_acceptance.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

using namespace std::string_literals;

namespace {

// A mempool on a chain with coins to spend.
struct Node {
    explicit Node(bool persist_v1_dat = false)
        : mempool{{.persist_v1_dat = persist_v1_dat}, error}, chain{{.mempool = &mempool}},
          file{chain.directory.Path() / "mempool.dat"}
    {
    }

    bool Dump(const std::filesystem::path& path) const
    {
        return DumpMempool(mempool, path, OpenFileAtPath, /*skip_commit=*/true);
    }
    bool Load(bool use_current_time = false)
    {
        return LoadMempool(mempool, file, chain.ActiveChainstate(),
                           {.opener = OpenFileAtPath, .use_current_time = use_current_time});
    }
    // Takes the descendants out too, so forgetting a root empties its whole chain. The fee delta
    // outlives the removal and has to go separately, or a load would seem to restore what was
    // there all along.
    void Forget(const TransactionRef& tx)
    {
        const UniqueLock main_lock{cs_main};
        const UniqueLock lock{mempool.cs_mempool};
        mempool.RemoveWithDescendants(*tx, MemPoolRemovalReason::EXPIRY);
        mempool.ClearFeeDelta(tx->GetHash());
    }
    TransactionRef MatureCoin()
    {
        // A coinbase needs 100 blocks on top before it can be spent, so each call makes the chain
        // 101 blocks longer.
        const auto block = chain.Mine();
        chain.MineBlocks(100);
        return block->vtx[0];
    }
    // Does not tell whether the transaction was accepted; the tests read that from the mempool.
    TransactionRef Submit(const CMutableTransaction& draft)
    {
        const TransactionRef tx = MakeTransactionRef(draft);
        const UniqueLock lock{cs_main};
        chain.chainman->SubmitTransaction(tx);
        return tx;
    }
    TransactionRef Send() { return Submit(RegtestChain::Spend(*MatureCoin(), 100'000)); }

    // The order of these members matters: error goes into the constructor of mempool, chain gets a
    // pointer to mempool, and file lies in the directory of chain. Destruction runs backwards, so
    // chain goes before the mempool it points to.
    bilingual_str error;
    CTxMemPool mempool;
    RegtestChain chain;
    const std::filesystem::path file;
};

TEST(MempoolFile, EmptyMempoolHasFixedForm)
{
    const Node node;
    ASSERT_TRUE(node.Dump(node.file));
    const std::string obfuscated = ReadWholeFile(node.file).second;
    EXPECT_EQ(obfuscated.size(), 27);
    // The last byte is octal 10, the length 8 of the key that follows. With its 8 bytes that makes
    // 9 more than the 18 of the plain file below. The s suffix keeps the zero bytes, at which a
    // plain literal would end.
    EXPECT_EQ(obfuscated.substr(0, 9), "\2\0\0\0\0\0\0\0\10"s);

    const Node plain{/*persist_v1_dat=*/true};
    ASSERT_TRUE(plain.Dump(plain.file));
    EXPECT_EQ(ReadWholeFile(plain.file).second, "\1"s + std::string(17, '\0'));
}

TEST(MempoolFile, LoadBringsBackWhatWasDumped)
{
    Node node;
    const TransactionRef tx = node.Send();
    ASSERT_TRUE(node.mempool.get(tx->GetHash()));
    // A block hash serves as the id of a transaction that the mempool does not have.
    const uint256 unknown = node.chain.Tip()->GetBlockHash();
    node.mempool.PrioritiseTransaction(tx->GetHash(), 7);
    node.mempool.PrioritiseTransaction(unknown, 9);
    node.mempool.AddUnbroadcastTx(tx->GetHash());
    ASSERT_TRUE(node.Dump(node.file));

    node.Forget(tx);
    {
        const UniqueLock lock{node.mempool.cs_mempool};
        node.mempool.ClearFeeDelta(unknown);
    }
    ASSERT_EQ(node.mempool.size(), 0);

    ASSERT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.EntryInfo(GenTxid::Txid(tx->GetHash())).fee_delta, 7);
    EXPECT_EQ(node.mempool.GetUnbroadcastTxs(), std::set<uint256>{tx->GetHash()});
    const auto deltas = node.mempool.ListFeeDeltas();
    ASSERT_EQ(deltas.size(), 2);
    // 7 + 9, in whichever order the two are listed.
    EXPECT_EQ(deltas[0].delta + deltas[1].delta, 16);
}

TEST(MempoolFile, AChildStillPaysForItsParent)
{
    Node node;
    // The parent pays no fee, so it enters in one package with the child that pays 100,000.
    CMutableTransaction draft = RegtestChain::Spend(*node.MatureCoin(), 0);
    draft.version = 3;
    const TransactionRef parent = MakeTransactionRef(draft);
    draft = RegtestChain::Spend(*parent, 100'000);
    draft.version = 3;
    const TransactionRef child = MakeTransactionRef(draft);
    {
        const UniqueLock lock{cs_main};
        ProcessPackage(node.chain.ActiveChainstate(), node.mempool, {parent, child}, /*test_accept=*/false,
                       /*client_max_feerate=*/std::nullopt);
    }
    ASSERT_EQ(node.mempool.size(), 2);
    const int64_t time = node.mempool.EntryInfo(GenTxid::Txid(parent->GetHash())).time;
    ASSERT_TRUE(node.Dump(node.file));
    node.Forget(parent);
    // The clock moves on, so that a saved time differs from the time of the load.
    SetMockTime(time + 1'000);
    EXPECT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.size(), 2);
    EXPECT_EQ(node.mempool.EntryInfo(GenTxid::Txid(parent->GetHash())).time, time);
}

// The limits on relatives let one more small child in, but only as the last.
TEST(MempoolFile, TheLastOfAFullChainComesBackAsTheLast)
{
    Node node;
    CMutableTransaction draft = RegtestChain::Spend(*node.MatureCoin(), 100'000);
    draft.vout.assign(2, {draft.vout[0].nValue / 2, draft.vout[0].scriptPubKey});
    const TransactionRef root = node.Submit(draft);
    TransactionRef last = root;
    // 24 links and root make a chain of 25, and the child on root's second output is the 26th. A
    // load that tried this child before the end of the chain would lose one of them.
    for (int i = 1; i < 25; ++i) last = node.Submit(RegtestChain::Spend(*last, 100'000));
    node.Submit(RegtestChain::Spend(*root, 100'000, /*output=*/1));
    ASSERT_EQ(node.mempool.size(), 26);
    ASSERT_TRUE(node.Dump(node.file));
    node.Forget(root);
    EXPECT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.size(), 26);
}

// It may join more relatives than newcomers may have, of several versions, and parents that paid the miner
// alone.
TEST(MempoolFile, WhatAReorganisationBroughtBackStaysWithItsDescendants)
{
    Node node;
    // Spends a fresh coin without a fee and splits it evenly. The result is not submitted, so it
    // can go straight into a block.
    const auto divide = [&](int outputs, uint32_t version) {
        CMutableTransaction draft = RegtestChain::Spend(*node.MatureCoin(), 0);
        draft.version = version;
        draft.vout.assign(outputs, {draft.vout[0].nValue / outputs, draft.vout[0].scriptPubKey});
        return MakeTransactionRef(draft);
    };
    const TransactionRef crowd = divide(30, 2), third = divide(3, 3);
    node.chain.Mine({crowd, third});
    // As long as crowd is confirmed, its 30 children have no relatives in the mempool, and each
    // enters on its own.
    for (int i = 0; i < 30; ++i) node.Submit(RegtestChain::Spend(*crowd, 100'000, i));
    TransactionRef last = third;
    for (int i = 0; i < 2; ++i) {
        CMutableTransaction draft = RegtestChain::Spend(*last, 100'000);
        draft.version = 3;
        last = node.Submit(draft);
    }
    node.Submit(RegtestChain::Spend(*third, 100'000, /*output=*/1));
    BlockValidationState state;
    // Disconnecting the block returns crowd and third to the mempool, under their descendants: 2 +
    // 30 + 2 + 1 = 35.
    ASSERT_TRUE(node.chain.ActiveChainstate().InvalidateBlock(state, node.chain.Tip()));
    ASSERT_EQ(node.mempool.size(), 35);

    ASSERT_TRUE(node.Dump(node.file));
    for (const TransactionRef& tx : {crowd, third}) node.Forget(tx);
    ASSERT_EQ(node.mempool.size(), 0);
    EXPECT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.size(), 35);
}

TEST(MempoolFile, DamagedAndForeignFilesAreLeft)
{
    Node node;
    // An empty file, a version of 3, and a version 1 file that announces one transaction and ends
    // there.
    for (const std::string& contents : {""s, "\3\0\0\0\0\0\0\0"s, "\1\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0"s}) {
        ASSERT_TRUE(WriteWholeFile(node.file, contents));
        EXPECT_FALSE(node.Load());
    }
}

TEST(MempoolFile, OldTransactionsAreLeftOutUnlessTheyCountAsNew)
{
    Node node;
    const TransactionRef tx = node.Send();
    ASSERT_TRUE(node.Dump(node.file));
    node.Forget(tx);
    // By now the transaction is at least as old as the expiry allows. Leaving it out is no
    // failure, so Load still returns true.
    SetMockTime(GetMockableTimeSeconds() + node.mempool.m_opts.expiry.count());
    EXPECT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.size(), 0);
    EXPECT_TRUE(node.Load(/*use_current_time=*/true));
    EXPECT_EQ(node.mempool.size(), 1);
}

TEST(MempoolFile, WhatWasWrittenWithTheClockAheadCountsAsNew)
{
    Node node;
    const TransactionRef tx = node.Send();
    ASSERT_TRUE(node.Dump(node.file));
    node.Forget(tx);
    // The saved time now lies up to an hour in the future, and the entry gets the current time
    // instead.
    SetMockTime(GetMockableTimeSeconds() - 3'600);
    EXPECT_TRUE(node.Load());
    EXPECT_EQ(node.mempool.EntryInfo(GenTxid::Txid(tx->GetHash())).time, GetMockableTimeSeconds());
}

TEST(MempoolFile, CutOffFileGivesWhatStandsBeforeTheCut)
{
    Node node;
    const TransactionRef tx = node.Send();
    ASSERT_TRUE(node.Dump(node.file));
    node.Forget(tx);
    // The missing byte comes after the transactions. Load reports failure but keeps what it has
    // added, so false does not mean an unchanged mempool.
    std::filesystem::resize_file(node.file, std::filesystem::file_size(node.file) - 1);
    EXPECT_FALSE(node.Load());
    EXPECT_EQ(node.mempool.size(), 1);
}

TEST(MempoolFile, FailedDumpLeavesNothingButTheOldFile)
{
    const Node node;
    ASSERT_TRUE(WriteWholeFile(node.file, "old"));
    const std::filesystem::path unfinished = node.file.string() + ".new";
    // A dump writes to this name first. Writes to /dev/full fail for lack of space, so the dump
    // breaks off before it can replace the old file.
    std::filesystem::create_symlink("/dev/full", unfinished);
    EXPECT_FALSE(node.Dump(node.file));
    EXPECT_EQ(ReadWholeFile(node.file).second, "old");
    EXPECT_FALSE(std::filesystem::is_symlink(unfinished));
}

} // namespace
