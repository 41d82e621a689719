/*
 * Gives tests a descriptor wallet that follows no chain and can be closed and loaded again. The
 * records live in a store that outlasts the wallet object, so a test changes the wallet, reloads
 * it and looks at what came back.
 */
#pragma once

#include "kernel/chain_selection.h"
#include "test/support/memory_wallet_database.h"
#include "wallet/record_loading.h"
#include "wallet/wallet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace wallet {

// A wallet without a chain that can be closed and loaded again.
class StoredWallet : public testing::Test
{
protected:
    StoredWallet()
    {
        SelectChainParams(ChainType::REGTEST);
        Open();
        wallet->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        wallet->LoadMinVersion(LATEST_WALLET_VERSION);
    }

    void Open()
    {
        // The new database works on the same store, so the records written so far are there, but
        // the wallet object knows none of them until they are loaded.
        wallet = std::make_shared<CWallet>(nullptr, "test", std::make_unique<MemoryDatabase>(store));
        wallet->m_settings.keypool_size = 3;
    }
    void Reload()
    {
        Open();
        const UniqueLock lock{wallet->m_wallet_mutex};
        WalletBatch batch{wallet->Database()};
        ASSERT_EQ(LoadWalletRecords(*wallet, batch), WalletLoadStatus::OK);
    }

    TxDestination NewAddress(OutputType type = OutputType::BECH32)
    {
        return *wallet->GetNewDestination(type, "");
    }
    bool IsMine(const TxDestination& address)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->IsMineDestination(address) == ISMINE_SPENDABLE;
    }
    // Whether the bytes stand anywhere in the file.
    bool FileHolds(std::span<const unsigned char> bytes)
    {
        // Goes through the values of the records and not through their keys.
        return std::any_of(store->records.begin(), store->records.end(), [&](const auto& record) {
            return std::search(record.second.begin(), record.second.end(), bytes.begin(), bytes.end()) !=
                   record.second.end();
        });
    }

    const SigningContext signing_context;
    std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>();
    std::shared_ptr<CWallet> wallet;
};

} // namespace wallet
