/*
 * Gives tests a wallet that follows a fake chain, with short helpers to make transactions, mine
 * them and read balances in whole coins. Events from the chain change the wallet, and its records
 * go to a store that outlasts the wallet object, which is how a restart is played. The base
 * constructor sets up keys first and attaches the wallet to the chain last.
 */
#pragma once

#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "test/support/fake_chain.h"
#include "test/support/memory_wallet_database.h"
#include "wallet/balances.h"
#include "wallet/record_loading.h"
#include "wallet/waiting_transactions.h"
#include "wallet/wallet.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace wallet {

// A wallet with keys that follows a fake chain.
class WalletTest : public testing::Test
{
protected:
    explicit WalletTest(uint64_t flags = WALLET_FLAG_DESCRIPTORS)
    {
        wallet->m_settings.keypool_size = 3;
        wallet->InitWalletFlags(flags);
        if (wallet->IsLegacy()) {
            wallet->RaiseMinVersion(LATEST_WALLET_VERSION);
            wallet->GetOrCreateLegacyKeyManager()->SetupKeyGeneration();
        } else {
            wallet->SetupDescriptorScriptPubKeyMans();
        }
        wallet->NoteBirthTime(0);
        Attach();
    }
    // Detaching happens while both wallet and chain still exist, since members are destroyed only
    // after this body.
    ~WalletTest() override { wallet->DetachFromChain(); }

    // As after a restart.
    bool Reload()
    {
        // The old wallet stops hearing the chain before its successor is attached, so no event
        // reaches both.
        wallet->DetachFromChain();
        wallet = std::make_shared<CWallet>(&chain, "test", std::make_unique<MemoryDatabase>(store));
        WalletBatch batch{wallet->Database()};
        EXPECT_EQ(LoadWalletRecords(*wallet, batch), WalletLoadStatus::OK);
        wallet->NoteBirthTime(0);
        return Attach();
    }
    bool Attach()
    {
        std::vector<bilingual_str> warnings;
        return wallet->AttachToChain(chain, /*rescan_required=*/false, error, warnings);
    }

    CScript NewScript(const std::string& label = "")
    {
        return ScriptForDestination(*wallet->GetNewDestination(OutputType::BECH32, label));
    }
    CScript NewChangeScript()
    {
        return ScriptForDestination(*wallet->NewChangeDestination(OutputType::BECH32));
    }

    // A payment of whole coins. Without inputs it spends a foreign coin.
    TransactionRef Pay(std::vector<COutPoint> inputs, std::vector<std::pair<CAmount, CScript>> outputs)
    {
        CMutableTransaction tx;
        // Each foreign coin is new, so two payments with equal outputs still get different ids.
        if (inputs.empty()) inputs = {ForeignCoin()};
        for (const COutPoint& input : inputs) tx.vin.emplace_back(input);
        for (auto& [coins, script] : outputs) tx.vout.emplace_back(coins * COIN, std::move(script));
        return MakeTransactionRef(std::move(tx));
    }
    TransactionRef Coinbase(const CScript& script)
    {
        CMutableTransaction tx;
        // The serial number goes into the input script. Without it, two coinbases that pay the
        // same script would be one and the same transaction.
        tx.vin.emplace_back(COutPoint{}, ScriptFromParts(++m_serial));
        tx.vout.emplace_back(50 * COIN, script);
        return MakeTransactionRef(std::move(tx));
    }
    // The coinbase behind this coin is never put into a block, so the wallet knows nothing of it.
    COutPoint ForeignCoin() { return {Coinbase(foreign)->GetHash(), 0}; }

    // Hands the node all that waits, as after a start.
    void OfferWaiting()
    {
        WalletContext context;
        context.chain = &chain;
        context.wallets = {wallet};
        OfferWaitingTransactions(context);
    }

    // Puts coins into the wallet, in a block of their own.
    COutPoint Fund(CAmount coins)
    {
        const TransactionRef tx = Pay({}, {{coins, NewScript()}});
        chain.Connect({tx});
        return {tx->GetHash(), 0};
    }
    void Mine(int blocks)
    {
        for (; blocks > 0; --blocks) chain.Connect({});
    }

    const CWalletTx& Find(const TransactionRef& tx)
    {
        // The transaction must be one that the wallet holds, since the result is dereferenced at
        // once.
        const UniqueLock lock{wallet->m_wallet_mutex};
        return *wallet->GetWalletTx(tx->GetHash());
    }
    std::string StateOf(const TransactionRef& tx)
    {
        const std::string text = TxStateText(Find(tx).m_state);
        // Cuts off the details of the block, so "Confirmed (block..." becomes "Confirmed", while
        // "Inactive (abandoned=0)" stays whole.
        return text.substr(0, text.find(" (block"));
    }
    // The division drops fractions: one and a half coins read as 1.
    CAmount Trusted() { return ComputeBalance(*wallet).mine_trusted / COIN; }
    CAmount Pending() { return ComputeBalance(*wallet).mine_untrusted_pending / COIN; }
    CAmount Immature() { return ComputeBalance(*wallet).mine_immature / COIN; }

private:
    // Comes first among the members because they are built in this order, and the chain parameters
    // must be chosen before the chain and the wallet exist.
    struct Network {
        Network() { SelectChainParams(ChainType::REGTEST); }
    } m_network;
    SigningContext m_signing;

protected:
    const CScript foreign = ScriptForDestination(PKHash{Blob160{}});
    FakeChain chain;
    std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>();
    std::shared_ptr<CWallet> wallet =
        std::make_shared<CWallet>(&chain, "test", std::make_unique<MemoryDatabase>(store));
    bilingual_str error;

private:
    int m_serial{0};
};

} // namespace wallet
