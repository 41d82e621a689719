/*
 * Checks how a transaction handed to the node enters the mempool and is announced, and where
 * FindTransaction looks for one: in the mempool, a given block or the transaction index. Broadcast
 * runs the first path and leaves its message in the shared error string, while LonelyPeerManager
 * records the announcements.
 */
#include "node/transaction_broadcast.h"

#include "index/transaction_index.h"
#include "test/unit/node/lonely_peer_manager.h"
#include "test/unit/node/node_chain_fixture.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;

class TransactionBroadcastTest : public NodeChainTest
{
protected:
    // The node owns the peer manager from here on and deletes it; peers is a plain pointer for
    // looking at what was announced.
    TransactionBroadcastTest() { node.peerman.reset(peers); }

    // A max_fee of 0 sets no limit: payments of 10,000 pass with it.
    TxSubmitError Broadcast(const CMutableTransaction& tx, CAmount max_fee = 0, bool relay = true)
    {
        return node::BroadcastTransaction(node, MakeTransactionRef(tx), error, max_fee, relay,
                                          /*wait_for_listeners=*/true);
    }

    LonelyPeerManager* const peers{new LonelyPeerManager};
    std::string error;
    const CMutableTransaction payment{RegtestChain::Spend(*coins[0], 10'000)};
};

TEST_F(TransactionBroadcastTest, OnlyTransactionsOfUseAreAnnounced)
{
    // The fee of 10,000 is one more than allowed, and the refusal leaves no trace in the mempool.
    // The same fee passes a limit of exactly 10,000 below.
    EXPECT_EQ(Broadcast(payment, 9'999), TxSubmitError::MAX_FEE_EXCEEDED);
    EXPECT_EQ(mempool.size(), 0u);
    EXPECT_THAT(peers->announced, IsEmpty());

    EXPECT_EQ(Broadcast(payment, 10'000, /*relay=*/false), TxSubmitError::OK);
    EXPECT_THAT(mempool.GetUnbroadcastTxs(), IsEmpty());
    // It is known now, so it is announced and no more.
    EXPECT_EQ(Broadcast(payment), TxSubmitError::OK);
    // One entry after two accepted calls, as the first was made without relay.
    EXPECT_THAT(peers->announced, ElementsAre(payment.GetHash()));
    EXPECT_THAT(mempool.GetUnbroadcastTxs(), IsEmpty());

    const CMutableTransaction other{RegtestChain::Spend(*coins[1], 10'000)};
    EXPECT_EQ(Broadcast(other), TxSubmitError::OK);
    EXPECT_THAT(mempool.GetUnbroadcastTxs(), ElementsAre(other.GetHash()));
}

TEST_F(TransactionBroadcastTest, RefusalsSayWhy)
{
    chain.Mine({MakeTransactionRef(payment)});
    EXPECT_EQ(Broadcast(payment), TxSubmitError::ALREADY_IN_UTXO_SET);
    EXPECT_EQ(error, "");

    CMutableTransaction unfunded{payment};
    // The coin's transaction has no such output.
    unfunded.vin[0].prevout.n = 5;
    EXPECT_EQ(Broadcast(unfunded), TxSubmitError::MISSING_INPUTS);
    EXPECT_EQ(error, "bad-txns-inputs-missingorspent");

    // The required fee depends on the size of the transaction, so the check stops in front of it.
    EXPECT_EQ(Broadcast(RegtestChain::Spend(*coins[1], 1)), TxSubmitError::MEMPOOL_REJECTED);
    EXPECT_THAT(error, testing::StartsWith("min relay fee not met, 1 < "));
}

TEST_F(TransactionBroadcastTest, TransactionsAreFoundInMempoolAndBlock)
{
    uint256 block_hash;
    // All calls share block_hash, which is still null after a hit in the mempool.
    const auto find = [&](const CBlockIndex* block, const CTxMemPool* pool) {
        return node::FindTransaction(block, pool, payment.GetHash(), block_hash, chain.chainman->m_blockman);
    };
    ASSERT_EQ(Broadcast(payment), TxSubmitError::OK);
    EXPECT_TRUE(find(nullptr, &mempool));
    EXPECT_TRUE(block_hash.IsNull());
    EXPECT_FALSE(find(nullptr, nullptr));
    // With a block given, a hit in the mempool does not count.
    EXPECT_FALSE(find(chain.Tip(), &mempool));

    const auto block = chain.Mine({MakeTransactionRef(payment)});
    EXPECT_TRUE(find(chain.Tip(), nullptr));
    EXPECT_EQ(block_hash, block->GetHash());
}

// The index hears of a block after the mempool.
TEST_F(TransactionBroadcastTest, ATransactionIsFoundWhileABlockTakesItOutOfTheMempool)
{
    // The index is global, so the test has to reset it at the end, before the chain it refers to
    // goes away.
    g_transaction_index = std::make_unique<TxIndex>(IndexServices{*chain.chainman, chain.signals, {}},
                                                    IndexDatabaseOptions{.in_memory = true});
    chain.signals.SyncWithValidationInterfaceQueue();
    ASSERT_TRUE(g_transaction_index->Initialize());
    g_transaction_index->StartBackgroundSync();
    while (!g_transaction_index->Summarize().synced) std::this_thread::yield();

    // Holds the callback queue for 200 milliseconds, so the index hears late of the block mined
    // next. Until then the payment is in neither the mempool nor the index, and the lookup has to
    // wait for it.
    chain.signals.EnqueueCallback([] { std::this_thread::sleep_for(std::chrono::milliseconds{200}); });
    const auto block = chain.Mine({MakeTransactionRef(payment)});
    uint256 block_hash;
    EXPECT_TRUE(node::FindTransaction(/*block=*/nullptr, &mempool, payment.GetHash(), block_hash,
                                      chain.chainman->m_blockman));
    EXPECT_EQ(block_hash, block->GetHash());
    g_transaction_index.reset();
}
