/*
 * Builds small transactions and gives tests a mempool with a view of coins under it. Make spends a
 * coin that NewCoin puts into the view, Add stages and commits the transaction, and the mempool's
 * signals come back to the fixture, which notes what left. The clock stands still at NOW until a
 * test moves it. Tests that play a block must change the coins themselves.
 */
#pragma once

#include "chain/coins.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "mempool/mempool.h"
#include "test/support/direct_task_runner.h"
#include "util/clock.h"
#include "util/locks.h"
#include "util/translation.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct TxShape {
    std::vector<COutPoint> inputs{};
    int outputs{1};
    uint32_t sequence{CTxIn::SEQUENCE_FINAL};
    uint32_t version{2};
    int padding{0}; // bytes
};

inline CMutableTransaction DraftTx(const TxShape& shape)
{
    CMutableTransaction tx;
    tx.version = shape.version;
    for (const COutPoint& input : shape.inputs) tx.vin.emplace_back(input, CScript{}, shape.sequence);
    for (int i = 0; i < shape.outputs; ++i) tx.vout.emplace_back(0, CScript{} << OP_1);
    // The script gets exactly this length, so padding needs at least one output.
    if (shape.padding > 0) tx.vout[0].scriptPubKey.resize(shape.padding);
    return tx;
}

inline TransactionRef MakeTx(const TxShape& shape) { return MakeTransactionRef(DraftTx(shape)); }

inline COutPoint OutputOf(const TransactionRef& tx, uint32_t index = 0) { return {tx->GetHash(), index}; }

// A mempool over coins that tests make as they need them. It is checked against them at the end of each test,
// and locked all the time.
class MempoolTest : public testing::Test, private CValidationInterface
{
protected:
    explicit MempoolTest(MemPoolOptions options = {})
    {
        SetMockTime(NOW);
        options.check_ratio = 1;
        options.signals = &m_signals;
        mempool = std::make_unique<CTxMemPool>(options, error);
        // cs_main is already held, as members are initialised before this body runs, so the locks
        // are taken in the order main, mempool.
        m_mempool_lock = UniqueLock{mempool->cs_mempool};
        m_signals.RegisterValidationInterface(this);
    }
    ~MempoolTest() override
    {
        m_signals.UnregisterValidationInterface(this);
        // Zero gives the real clock back to tests that follow in this process.
        SetMockTime(0);
    }
    void TearDown() override { mempool->check(coins, 1'000, 0, 0); }

    COutPoint NewCoin()
    {
        // An index of its own for each coin keeps transactions of the same shape apart: with equal
        // inputs they would have equal txids.
        const COutPoint outpoint{uint256{}, ++m_coin_count};
        coins.InsertCoin(outpoint, UnspentCoin{{0, CScript{} << OP_1}, 1, false}, false);
        return outpoint;
    }

    // A transaction that is not in the mempool; without inputs it spends a new coin.
    TransactionRef Make(TxShape shape = {})
    {
        if (shape.inputs.empty()) shape.inputs.push_back(NewCoin());
        return MakeTx(shape);
    }
    // The returned reference is to the entry in the mempool, so it is good until that transaction
    // is removed.
    const CTxMemPoolEntry& Add(const TransactionRef& tx, CAmount fee = 0, int64_t time = NOW)
    {
        CTxMemPool::PendingChanges changes{*mempool};
        const CTxMemPoolEntry& entry = changes.StageAddition(
            {.tx = tx, .fee = fee, .time = time, .height = 7, .sequence = mempool->GetSequence()});
        changes.Commit();
        return entry;
    }
    // A chain of so many transactions, each with the fee, from a new coin on.
    std::vector<TransactionRef> AddChain(int length, CAmount fee = 0)
    {
        std::vector<TransactionRef> chain{Make()};
        Add(chain[0], fee);
        // The first transaction is there already, so a length below 1 still gives a chain of one.
        while (std::ssize(chain) < length) {
            chain.push_back(Make({.inputs = {OutputOf(chain.back())}}));
            Add(chain.back(), fee);
        }
        return chain;
    }

    static constexpr int64_t NOW{1'800'000'000};

    bilingual_str error;
    std::unique_ptr<CTxMemPool> mempool;
    // What left the mempool: "reason txid", and the transactions of blocks.
    std::vector<std::string> removals;
    std::vector<RemovedMempoolTransactionInfo> mined;

private:
    const UniqueLock<RecursiveMutex> m_main_lock{cs_main};
    // Declared after the mempool, so it is released before the mempool and its mutex are
    // destroyed.
    std::unique_lock<RecursiveMutex> m_mempool_lock;

    void TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                       uint64_t) override
    {
        removals.push_back(std::string{RemovalReasonName(reason)} + " " + tx->GetHash().ToString());
    }
    void MempoolTransactionsRemovedForBlock(const std::vector<RemovedMempoolTransactionInfo>& removed,
                                            uint32_t) override
    {
        mined = removed;
    }

    ValidationSignals m_signals{std::make_unique<DirectTaskRunner>()};
    uint32_t m_coin_count{0};
    // Must come before the cache, which is given a pointer to it: members are built in this order
    // and destroyed in reverse.
    CCoinsView m_nothing;

protected:
    CCoinsViewCache coins{&m_nothing};
};
