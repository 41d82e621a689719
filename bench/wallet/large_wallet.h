/*
 * Builds a descriptor wallet with 100 addresses of its own, attaches it to a chain in memory and,
 * if asked, connects payments to it. Payments only makes transactions; the caller has to connect
 * them. They form one chain of spends that goes on across calls, because the last hash and the
 * serial number are kept in the object.
 */
#pragma once

#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "test/support/fake_chain.h"
#include "test/support/memory_wallet_database.h"
#include "wallet/wallet.h"

#include <memory>
#include <utility>
#include <vector>

namespace wallet {

// A wallet with full pools of addresses on a chain in memory, which may have paid it many times.
class LargeWallet
{
public:
    explicit LargeWallet(int payments = 0)
    {
        wallet->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        wallet->SetupDescriptorScriptPubKeyMans();
        wallet->NoteBirthTime(0);
        for (int address = 0; address < 100; ++address) {
            own.push_back(ScriptForDestination(*wallet->GetNewDestination(OutputType::BECH32, "")));
        }
        bilingual_str error;
        std::vector<bilingual_str> warnings;
        FATAL_CHECK(wallet->AttachToChain(chain, /*rescan_required=*/false, error, warnings));
        if (payments > 0) chain.Connect(Payments(payments, own));
    }
    // Runs before the members are destroyed, so the chain still exists while the wallet detaches
    // from it.
    ~LargeWallet() { wallet->DetachFromChain(); }

    // Each with an input, an output to one of the scripts, and a foreign one.
    std::vector<TransactionRef> Payments(int count, const std::vector<CScript>& scripts)
    {
        std::vector<TransactionRef> payments;
        for (int index = 0; index < count; ++index) {
            CMutableTransaction tx;
            tx.nLockTime = ++m_serial;
            tx.vin.emplace_back(m_last_txid, 1);
            tx.vout.emplace_back(COIN / 1000, scripts[index % scripts.size()]);
            tx.vout.emplace_back(COIN, foreign);
            payments.push_back(MakeTransactionRef(std::move(tx)));
            m_last_txid = payments.back()->GetHash();
        }
        return payments;
    }

private:
    // Declared first because members are initialised in the order of declaration: the chain
    // parameters must be selected before the scripts and the wallet below are made.
    struct Network {
        Network() { SelectChainParams(ChainType::REGTEST); }
    } m_network;
    SigningContext m_signing;
    uint256 m_last_txid;
    uint32_t m_serial{0};

public:
    std::vector<CScript> own;
    const CScript foreign = ScriptForDestination(WitnessV0KeyHash{Blob160{}});
    FakeChain chain;
    // Stays below the chain, whose address it is given.
    std::shared_ptr<CWallet> wallet =
        std::make_shared<CWallet>(&chain, "bench", std::make_unique<MemoryDatabase>());
};

} // namespace wallet
