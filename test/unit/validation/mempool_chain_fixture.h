#pragma once

#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "test/support/regtest_chain.h"
#include "test/unit/consensus/p2qr_example.h"
#include "util/translation.h"
#include "validation/transaction_acceptance.h"

#include <gtest/gtest.h>

#include <memory>

// A mempool on regtest, with coins that are mature and spendable without keys.
class MempoolChainTest : public testing::Test
{
protected:
    static constexpr int MATURE_COINS = 20;

    explicit MempoolChainTest(MemPoolOptions options = {.check_ratio = 1, .min_relay_feerate = RELAY_FEERATE})
        : mempool{options, mempool_error}
    {
        for (int i = 0; i < MATURE_COINS; ++i) coins.push_back(chain.Mine()->vtx[0]);
        chain.MineBlocks(99);
    }

    MempoolAcceptResult Submit(const CMutableTransaction& tx, bool test_accept = false)
    {
        const UniqueLock lock{cs_main};
        return chain.chainman->SubmitTransaction(MakeTransactionRef(tx), test_accept);
    }
    // Gives the reason of a refusal and its details, or "accepted".
    std::string Verdict(const CMutableTransaction& tx)
    {
        const MempoolAcceptResult result = Submit(tx);
        return result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED
                   ? "accepted"
                   : result.m_tx_state.ToString();
    }
    PackageMempoolAcceptResult SubmitPackage(const Package& package, bool test_accept = false)
    {
        const UniqueLock lock{cs_main};
        return ProcessPackage(chain.ActiveChainstate(), mempool, package, test_accept, {});
    }
    bool IsPending(const CMutableTransaction& tx) { return mempool.exists(GenTxid::Txid(tx.GetHash())); }

    // Lets others replace the transaction.
    static CMutableTransaction Replaceable(CMutableTransaction tx)
    {
        for (CTxIn& input : tx.vin) input.nSequence = CTxIn::SEQUENCE_FINAL - 2;
        return tx;
    }

    // A confirmed output of 1 coin that pays to this script.
    TransactionRef FundScript(const CTransaction& coin, const CScript& script)
    {
        CMutableTransaction tx = RegtestChain::Spend(coin, 1'000);
        tx.vout = {{COIN, script}};
        return chain.Mine({MakeTransactionRef(tx)})->vtx[1];
    }
    // Spends such an output with an ML-DSA-87 key.
    static CMutableTransaction SpendWithKey(const CTransaction& funding, const P2QRTestKey& key,
                                            CTxOut output)
    {
        P2QRSpendExample spend{funding.vout[0].scriptPubKey};
        spend.spent = {funding.vout[0]};
        spend.tx.vin[0].prevout = {funding.GetHash(), 0};
        spend.tx.vout = {std::move(output)};
        spend.SignWith(key);
        return spend.tx;
    }

    static constexpr CFeeRatePerKvB RELAY_FEERATE{1'000};

    bilingual_str mempool_error;
    CTxMemPool mempool;
    RegtestChain chain{{.mempool = &mempool}};
    std::vector<TransactionRef> coins;
};
