/*
 * Splits the contents of a legacy wallet between a main wallet that already has them and wallets
 * that watch. Each new wallet is wrapped in a Heir, which holds its lock and an open database
 * transaction until the division ends. Run copies the sync progress, then sorts transactions,
 * locked coins and address book entries by asking the wallets what they own, and commits at the
 * end. A failed read or write throws a MigrationFailure, so the commits after it are not reached.
 */
#include "wallet/migration_division.h"

#include "address/address_text.h"
#include "wallet/migrated_wallets.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <memory>
#include <string>

using tinyformat::formatString;

namespace wallet {

namespace {

bool OwnsDestination(const CWallet& wallet, const TxDestination& destination)
{
    return wallet.IsMineDestination(destination) != ISMINE_NO;
}

void Require(bool success, const char* text)
{
    if (!success) throw MigrationFailure{text};
}

// One of the new wallets, with all that it gets in one transaction of its database.
class Heir
{
public:
    explicit Heir(CWallet& wallet) : wallet{wallet}, m_lock{wallet.m_wallet_mutex}, batch{wallet.Database()}
    {
        if (batch.TxnBegin()) return;
        throw MigrationFailure{
            formatString("Error: database transaction cannot be executed for wallet %s", wallet.GetName())};
    }

    void Commit() { RequireWritten(batch.TxnCommit()); }
    void RequireWritten(bool written) const
    {
        if (written) return;
        throw MigrationFailure{
            formatString("Error: Unable to write data to disk for wallet %s", wallet.GetName())};
    }

    CWallet& wallet;

private:
    // Its place before batch matters: members are destroyed in reverse, so the batch goes while
    // the wallet is still locked.
    const UniqueLock<RecursiveMutex> m_lock;

public:
    WalletBatch batch;
};

class Division
{
public:
    Division(const CWallet& legacy, CWallet& main, const std::vector<CWallet*>& watching)
        : m_legacy{legacy}, m_lock{legacy.m_wallet_mutex}, m_main{main}
    {
        // A Heir has a const lock and so cannot be moved; the pointer lets the vector grow around
        // it.
        for (CWallet* wallet : watching) m_watching.push_back(std::make_unique<Heir>(*wallet));
    }

    void Run()
    {
        CopyProgress();
        DivideTransactions();
        DivideLockedCoins();
        for (const auto& [destination, entry] : m_legacy.GetAddressBook()) DivideAddress(destination, entry);
        // The main wallet comes last because its transaction holds the removals. If a watching
        // wallet fails to commit, the main one still has everything in its database, though
        // watching wallets before it have been committed.
        for (const auto& heir : m_watching) heir->Commit();
        m_main.Commit();
    }

private:
    void CopyProgress()
    {
        CBlockLocator locator;
        Require(WalletBatch{m_legacy.Database()}.ReadBestBlockRecord(locator),
                "Error: Unable to read wallet's best block locator record");
        const TxOrderIndex& order = m_legacy.OrderedTransactions();
        // One past the highest position in use: positions 0, 1 and 7 give 8, an empty index gives
        // 0. The watching wallets go on from there, clear of the positions of the legacy
        // transactions.
        const int64_t next_position = order.empty() ? 0 : order.rbegin()->first + 1;
        for (const auto& heir : m_watching) {
            Require(heir->batch.WriteBestBlockRecord(locator),
                    "Error: Unable to write watchonly wallet best block locator record");
            heir->RequireWritten(heir->batch.WriteOrderPosNextRecord(next_position));
        }
    }

    bool OwnsCoin(const CWallet& wallet, const COutPoint& coin) const
    {
        // The origin comes from the legacy wallet, whichever wallet is asked about. An unknown
        // transaction or an index past its outputs, such as 2 where there are two, counts as not
        // owned.
        const CWalletTx* origin = m_legacy.GetWalletTx(coin.hash);
        return origin && coin.n < origin->tx->vout.size() &&
               wallet.IsMineOutput(origin->tx->vout[coin.n]) != ISMINE_NO;
    }
    // Whether it pays to the wallet or spends coins of it.
    bool Concerns(const CWallet& wallet, const CTransaction& tx) const
    {
        return wallet.TransactionHasOwnOutput(tx) || std::ranges::any_of(tx.vin, [&](const CTxIn& input) {
                   return OwnsCoin(wallet, input.prevout);
               });
    }

    void DivideTransactions()
    {
        // Collected here and removed after the loop in one call. A payment from a watched address
        // to the main wallet is copied but not listed, as it concerns both; one purely between
        // watched addresses is copied and listed.
        std::vector<uint256> moved;
        for (const auto& [txid, wtx] : m_legacy.Transactions()) {
            const TransactionRef tx = m_legacy.ReadWholeTransaction(wtx);
            Require(tx != nullptr, "Error: Unable to read a transaction of the wallet");
            bool copied = false;
            for (const auto& heir : m_watching) {
                if (!Concerns(heir->wallet, *tx)) continue;
                copied = true;
                if (heir->batch.WriteTxRecord(wtx, *tx)) continue;
                throw MigrationFailure{formatString(
                    "Error: Could not add watchonly tx %s to watchonly wallet", txid.ToString())};
            }
            if (Concerns(m_main.wallet, *tx)) continue;
            if (copied) {
                moved.push_back(txid);
            } else if (Concerns(m_legacy, *tx)) {
                // Reached when no new wallet wants what the legacy wallet counted as its own. If
                // the legacy wallet has no part in it either, the transaction just stays in the
                // main wallet.
                throw MigrationFailure{formatString(
                    "Error: Transaction %s in wallet cannot be identified to belong to migrated wallets",
                    txid.ToString())};
            }
        }
        const util::Outcome<void> removed = m_main.wallet.RemoveTxs(m_main.batch, moved);
        if (removed) return;
        throw MigrationFailure{UntranslatedString("Error: Could not delete watchonly transactions. ") +
                               OutcomeErrorText(removed)};
    }

    void DivideLockedCoins()
    {
        for (const COutPoint& coin : m_legacy.ListLockedOutputs()) {
            for (const auto& heir : m_watching) {
                // A coin can belong to several wallets and then stays locked in each. One that no
                // watching wallet owns keeps its record in the main wallet.
                if (!OwnsCoin(heir->wallet, coin)) continue;
                heir->RequireWritten(heir->batch.WriteLockedOutputRecord(coin));
                if (OwnsCoin(m_main.wallet, coin)) continue;
                m_main.RequireWritten(m_main.batch.EraseLockedOutputRecord(coin));
            }
        }
    }

    // What the user says of other people's addresses holds in every wallet.
    void DivideAddress(const TxDestination& destination, const AddressBookEntry& entry)
    {
        if (OwnsDestination(m_main.wallet, destination)) return;
        const bool was_own = OwnsDestination(m_legacy, destination);
        // Without a stored purpose, an address the legacy wallet owned counts as RECEIVE, another
        // as SEND. The guess only steers the choice here: CopyEntry writes no purpose where the
        // entry has none.
        const AddressPurpose purpose =
            entry.purpose.value_or(was_own ? AddressPurpose::RECEIVE : AddressPurpose::SEND);
        if (purpose != AddressPurpose::RECEIVE) {
            for (const auto& heir : m_watching) CopyEntry(*heir, destination, entry);
            return;
        }
        const auto owner = std::ranges::find_if(
            m_watching, [&](const auto& heir) { return OwnsDestination(heir->wallet, destination); });
        // A receiving address that the legacy wallet did not own either stays with the main wallet
        // alone.
        if (owner == m_watching.end()) {
            Require(!was_own, "Error: Address book data in wallet cannot be identified to belong to migrated "
                              "wallets");
            return;
        }
        CopyEntry(**owner, destination, entry);
        const std::string address = DestinationToAddress(destination);
        Require(m_main.batch.EraseAddressDataRecords(destination) &&
                    m_main.batch.ErasePurposeRecord(address) && m_main.batch.EraseNameRecord(address),
                "Error: Unable to remove watchonly address book data");
    }

    static void CopyEntry(Heir& heir, const TxDestination& destination, const AddressBookEntry& entry)
    {
        const std::string address = DestinationToAddress(destination);
        WalletBatch& batch = heir.batch;
        // An absent label writes no record, while an empty one does, so the two stay distinct in
        // the new wallet.
        if (entry.label) heir.RequireWritten(batch.WriteNameRecord(address, *entry.label));
        if (entry.purpose) {
            heir.RequireWritten(batch.WritePurposeRecord(address, AddressPurposeText(*entry.purpose)));
        }
        if (entry.used) heir.RequireWritten(batch.WriteAddressUsedRecord(destination, true));
        for (const auto& [id, request] : entry.receive_requests) {
            heir.RequireWritten(batch.WriteReceiveRequestRecord(destination, id, request));
        }
    }

    const CWallet& m_legacy;
    const UniqueLock<RecursiveMutex> m_lock;
    Heir m_main;
    std::vector<std::unique_ptr<Heir>> m_watching;
};

} // namespace

void DivideBetweenWallets(const CWallet& legacy, CWallet& main, const std::vector<CWallet*>& watching)
{
    // The temporary lives to the end of this statement, so all locks are held until the last
    // commit or until a failure has unwound it.
    Division{legacy, main, watching}.Run();
}

} // namespace wallet
