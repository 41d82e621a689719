/*
 * Plays a wallet held in memory behind interfaces::Wallet. The passphrase with its lock, the
 * address book, the receive requests and the locked coins are really kept and changed; the first
 * two also tell their listener. Other calls copy out public members, give fixed values or go to a
 * function that the test has put in, with a default answer, often a fixed refusal, when there is
 * none. Subscribing stores one function per event in a public member, except for unloading, which
 * uses a signal. The cleanup of such a stored function refers back into the wallet, so the wallet
 * has to outlive those handlers.
 */
#pragma once

#include "address/address_text.h"
#include "common/handler.h"
#include "common/signal_handler.h"
#include "wallet/interface/wallet_interface.h"

#include <boost/signals2/signal.hpp>

#include <atomic>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

// A wallet for tests of the windows: it keeps an address book and a passphrase, answers everything else from
// its public members, and raises an event when the test calls the function that was subscribed to it. Models
// call it from a thread of their own: set the members up before there is one.
class FakeWallet : public interfaces::Wallet
{
public:
    // ---- What a test steers ----

    std::string name{"test"};
    // wallet() hands this pointer out, so a second FakeWallet that is given the identity of the
    // first counts as the same wallet. Left alone, each object is a wallet of its own.
    const void* identity{this}; // handles of one wallet share it
    std::string passphrase;     // empty: not encrypted
    std::atomic<bool> locked{false};
    bool private_keys_disabled{false};
    // While this is false, setAddressLabel(), deleteAddressEntry() and setReceiveRequest() leave
    // their stores as they are and return false.
    bool can_store{true};
    interfaces::BalanceSummary balances;
    CAmount waiting{0}; // of the trusted balance
    // Lookups go by the key, but getAddresses() and the events take the destination from the item.
    // A test that fills the map itself has to put the same destination in both.
    std::map<TxDestination, interfaces::AddressBookItem> address_book;
    // Each record needs its `tx`, because getWalletTx() reads the hash through it while searching.
    std::vector<interfaces::WalletTxRecord> transactions;
    // One status for all transactions: the txid that is asked about plays no part in it.
    interfaces::WalletTxStatus transaction_status;
    bool transactions_are_in_mempool{true};
    interfaces::CoinsByDestination coins;
    std::vector<interfaces::VaultCoin> vault_coins;
    std::vector<interfaces::VaultSummary> vaults;
    wallet::IsMineResult ownership{wallet::ISMINE_NO}; // of every output that `own_output` does not judge
    std::function<bool(const CTxOut& output)> own_output;
    CAmount fee_per_kvb{1'000};
    std::function<util::Outcome<TxDestination>(OutputType type)> new_destination;
    std::function<bool(const TxDestination& dest)> is_spendable; // empty: all are
    std::function<util::Outcome<TransactionRef>(const std::vector<wallet::SpendRecipient>& recipients,
                                                const wallet::CoinControlSettings& settings, CAmount& fee)>
        create_transaction;
    int change_position{-1}; // in what that gives
    // When set, createBumpTransaction() and signBumpTransaction() succeed, with `dear` as the
    // replacement; when null, both fail. getTx() gives it for any txid.
    TransactionRef cheap;    // whose fee can be raised, by the next one
    CMutableTransaction dear;
    std::function<util::Outcome<std::string>(const std::string& payment)> approve_vault_payment;
    std::function<util::Outcome<std::string>(const std::string& payment)> finalize_vault_payment;
    std::function<util::Outcome<interfaces::P2QRVaultInfo>(uint32_t required,
                                                           const std::vector<std::string>& signers)>
        create_vault;
    std::function<MessageSigningResult(const std::string& message, const PKHash& key_hash,
                                       std::string& signature)>
        sign_message;

    // ---- What was asked of it ----

    std::vector<TransactionRef> committed;
    std::map<std::string, std::string> receive_requests; // by id
    std::set<COutPoint> locked_coins;

    // ---- Events; empty while nobody listens ----

    boost::signals2::signal<void()> on_unload;
    std::function<void(const std::string& title, int progress)> on_rescan_progress;
    std::function<void()> on_status;
    std::function<void(const TxDestination& dest, const std::string& label, bool is_mine,
                       wallet::AddressPurpose purpose, wallet::ChangeType change)>
        on_address_book;
    // Raised by the test alone, as are the events for rescans, watch-only keys and new addresses
    // being available. The status and address book events also come from the wallet's own methods.
    std::function<void(const uint256& txid, wallet::ChangeType change)> on_transaction;
    std::function<void(bool has_watch_only)> on_watch_only;
    std::function<void()> on_can_get_addresses;

    // ---- The interface ----

    bool encryptWallet(const SecureText& text) override
    {
        passphrase = std::string{text};
        locked = true;
        // The state is changed before the event, here as in lock() and unlock(), so a listener
        // that calls isLocked() gets the new answer.
        if (on_status) on_status();
        return true;
    }
    bool hasPassphrase() override { return !passphrase.empty(); }
    bool lock() override
    {
        // Without a passphrase there is nothing to lock with: `locked` ends up false, and so does
        // the result. The event is raised all the same.
        locked = !passphrase.empty();
        if (on_status) on_status();
        return locked;
    }
    bool unlock(const SecureText& text) override
    {
        // A wrong text leaves the lock as it was and raises nothing. A wallet that is not
        // encrypted has an empty passphrase, so there an empty text is accepted.
        if (std::string_view{text} != passphrase) return false;
        locked = false;
        if (on_status) on_status();
        return true;
    }
    bool isLocked() override { return locked; }
    bool updatePassphrase(const SecureText& old_text, const SecureText& new_text) override
    {
        // This asks for the old passphrase but not for an unlocked wallet, and it leaves the lock
        // as it is.
        if (std::string_view{old_text} != passphrase) return false;
        passphrase = std::string{new_text};
        return true;
    }
    void abortRescan() override {}
    bool backupWallet(const std::string& filename) override
    {
        // The file holds just the name, enough for a test to see which wallet was written there.
        std::ofstream{filename} << name;
        return can_store;
    }
    std::string getWalletName() override { return name; }

    util::Outcome<TxDestination> newDestination(OutputType type, const std::string& label) override
    {
        if (!new_destination) return Refusal();
        auto made = new_destination(type);
        // Goes through the address book like any other label, so a listener hears of the new
        // address before the caller receives it.
        if (made) setAddressLabel(*made, label, wallet::AddressPurpose::RECEIVE);
        return made;
    }
    util::Outcome<interfaces::P2QRSignerAddress> newP2QRSignerAddress(const std::string& label) override
    {
        // Made by newDestination(), so this address lands in the address book as well. Only the
        // address text is filled in below; the other two fields get empty values.
        const auto made = newDestination(OutputType::P2QR, label);
        if (!made) return OutcomeErrorText(made);
        return interfaces::P2QRSignerAddress{DestinationToAddress(*made), {}, {}};
    }
    util::Outcome<interfaces::P2QRVaultInfo> createP2QRMultisigVault(uint32_t required,
                                                                     const std::vector<std::string>& signers,
                                                                     const std::string&, bool) override
    {
        if (!create_vault) return Refusal();
        return create_vault(required, signers);
    }
    util::Outcome<std::string> createVaultPayment(const std::vector<wallet::SpendRecipient>&,
                                                  const wallet::CoinControlSettings&) override
    {
        return Refusal();
    }
    util::Outcome<std::string> approveVaultPayment(const std::string& payment) override
    {
        // Approving and finalizing have a function each, so a test can let one pass and the other
        // fail. createVaultPayment() refuses every time, so the payment text has to come from the
        // test.
        return approve_vault_payment ? approve_vault_payment(payment) : Refusal();
    }
    util::Outcome<std::string> finalizeVaultPayment(const std::string& payment) override
    {
        return finalize_vault_payment ? finalize_vault_payment(payment) : Refusal();
    }
    util::Outcome<std::string> exportVaultBackup(const std::string&, const std::string&) override
    {
        return Refusal();
    }
    util::Outcome<std::string> importVaultBackup(const std::string&, const std::string&) override
    {
        return Refusal();
    }
    std::vector<interfaces::VaultCoin> listVaultCoins() override { return vault_coins; }
    std::vector<interfaces::VaultSummary> listVaults() override { return vaults; }

    bool getPubKey(const CScript&, const CKeyID&, CPubKey&) override { return false; }
    MessageSigningResult signMessage(const std::string& message, const PKHash& key_hash,
                                     std::string& signature) override
    {
        // Without a function this reports a missing key and leaves `signature` untouched.
        return sign_message ? sign_message(message, key_hash, signature)
                            : MessageSigningResult::PrivateKeyNotAvailable;
    }
    bool isSpendable(const TxDestination& dest) override { return !is_spendable || is_spendable(dest); }
    bool hasWatchOnlyKeys() override { return balances.has_watch_only; }
    bool setAddressLabel(const TxDestination& dest, const std::string& label,
                         const std::optional<wallet::AddressPurpose>& purpose) override
    {
        if (!can_store) return false;
        // Has to be asked before the next line, because operator[] adds a missing entry;
        // afterwards every label would look like an update.
        const bool is_new = !address_book.contains(dest);
        interfaces::AddressBookItem& item = address_book[dest];
        item.dest = dest;
        item.name = label;
        // No purpose means that the entry keeps the one it has, so a mere change of label does not
        // lose it. `is_mine` is not touched here either.
        if (purpose) item.purpose = *purpose;
        Tell(item, is_new ? wallet::ChangeType::NEW : wallet::ChangeType::UPDATED);
        return true;
    }
    bool deleteAddressEntry(const TxDestination& dest) override
    {
        const auto found = address_book.find(dest);
        if (!can_store || found == address_book.end()) return false;
        // A copy, because erase() destroys the entry while the event still needs its label and
        // purpose. The event comes last, so a listener that reads the book no longer finds the
        // address.
        const interfaces::AddressBookItem item = found->second;
        address_book.erase(found);
        Tell(item, wallet::ChangeType::DELETED);
        return true;
    }
    bool getAddress(const TxDestination& dest, std::string* label, wallet::IsMineResult* is_mine,
                    wallet::AddressPurpose* purpose) override
    {
        const auto found = address_book.find(dest);
        if (found == address_book.end()) return false;
        // A caller passes null for what it does not want. For an unknown destination none of the
        // three is written.
        if (label) *label = found->second.name;
        if (is_mine) *is_mine = found->second.is_mine;
        if (purpose) *purpose = found->second.purpose;
        return true;
    }
    std::vector<interfaces::AddressBookItem> getAddresses() override
    {
        std::vector<interfaces::AddressBookItem> items;
        for (const auto& [dest, item] : address_book) items.push_back(item);
        return items;
    }
    std::vector<std::string> listReceiveRequests() override
    {
        std::vector<std::string> values;
        // The order is that of the ids compared as text, so "10" comes before "2".
        for (const auto& [id, value] : receive_requests) values.push_back(value);
        return values;
    }
    bool setReceiveRequest(const TxDestination&, const std::string& id, const std::string& value) override
    {
        if (!can_store) return false;
        // An empty value removes the request, and removing one that is not there counts as done
        // too. The destination is ignored: two addresses that use the same id share one entry.
        if (value.empty()) {
            receive_requests.erase(id);
        } else {
            receive_requests[id] = value;
        }
        return true;
    }
    util::Outcome<void> displayAddress(const TxDestination&) override { return Refusal(); }

    // This and unlockCoin() report whether anything changed: locking the same coin twice gives
    // true, then false, and so does unlocking it twice.
    bool lockCoin(const COutPoint& output, bool) override { return locked_coins.insert(output).second; }
    bool unlockCoin(const COutPoint& output) override { return locked_coins.erase(output) > 0; }
    bool isCoinLocked(const COutPoint& output) override { return locked_coins.contains(output); }
    void listLockedCoins(std::vector<COutPoint>& outputs) override
    {
        outputs.assign(locked_coins.begin(), locked_coins.end());
    }

    util::Outcome<TransactionRef> createTransaction(const std::vector<wallet::SpendRecipient>& recipients,
                                                    const wallet::CoinControlSettings& settings, bool,
                                                    int& change_pos, CAmount& fee) override
    {
        // Written before the function is looked for, so it is set even on a refusal. The fee is
        // left to `create_transaction`, which gets the caller's variable by reference.
        change_pos = change_position;
        if (!create_transaction) return Refusal();
        return create_transaction(recipients, settings, fee);
    }
    void commitTransaction(TransactionRef tx, std::map<std::string, std::string>,
                           std::vector<std::pair<std::string, std::string>>) override
    {
        // Only written down: the balances, `transactions` and the coins stay as they are, and no
        // event is raised. A test that wants to show the payment changes them itself.
        committed.push_back(std::move(tx));
    }
    util::Outcome<std::string> broadcastRawTransaction(const std::string&) override { return Refusal(); }
    bool canAbandonTransaction(const uint256&) override { return false; }
    bool abandonTransaction(const uint256&) override { return false; }
    bool canBumpTransaction(const uint256&) override { return false; }
    bool createBumpTransaction(const uint256&, const wallet::CoinControlSettings&,
                               std::vector<bilingual_str>& errors, CAmount&, CAmount&,
                               CMutableTransaction& transaction) override
    {
        // Handed over even when the bump is refused, so success has to be read from the return
        // value and not from the transaction. The two amounts stay as the caller had them.
        transaction = dear;
        if (!cheap) errors.push_back(Refusal());
        return cheap != nullptr;
    }
    bool signBumpTransaction(CMutableTransaction&) override { return cheap != nullptr; }
    bool commitBumpTransaction(const uint256&, CMutableTransaction&&, std::vector<bilingual_str>& errors,
                               uint256&) override
    {
        // Refuses even when `cheap` is set: a replacement can be created and signed here, but not
        // committed.
        errors.push_back(Refusal());
        return false;
    }

    TransactionRef getTx(const uint256&) override { return cheap; }
    interfaces::WalletTxRecord getWalletTx(const uint256& txid) override
    {
        // The first match wins. An unknown txid gives a default-constructed record, not an error.
        for (const interfaces::WalletTxRecord& record : transactions) {
            if (record.tx->GetHash() == txid) return record;
        }
        return {};
    }
    std::set<interfaces::WalletTxRecord, interfaces::WalletTxRecordOrder> getWalletTxs() override
    {
        // The set sorts the records by its own order, whatever order the test used, and keeps
        // those that compare as equal only once.
        return {transactions.begin(), transactions.end()};
    }
    bool tryGetTxStatus(const uint256&, interfaces::WalletTxStatus& status, int& height,
                        int64_t& block_time) override
    {
        status = transaction_status;
        height = transaction_status.block_height;
        block_time = 0;
        return true;
    }
    interfaces::WalletTxRecord getWalletTxDetails(const uint256& txid, interfaces::WalletTxStatus& status,
                                                  std::vector<std::pair<std::string, std::string>>&,
                                                  bool& in_mempool, int& height) override
    {
        // These three are filled in without a look at the txid, so they are set for an unknown
        // transaction too; only the returned record shows that nothing was found.
        status = transaction_status;
        in_mempool = transactions_are_in_mempool;
        height = transaction_status.block_height;
        return getWalletTx(txid);
    }
    std::optional<PsbtErrorCode> fillPSBT(int, bool, bool, size_t*, Psbt&, bool& complete) override
    {
        // Neither an error nor a finished transaction: the PSBT stays as it came in, as if the
        // wallet had nothing to add.
        complete = false;
        return std::nullopt;
    }

    interfaces::BalanceSummary getBalances() override { return balances; }
    bool tryGetBalances(interfaces::BalanceSummary& out, uint256&) override
    {
        out = balances;
        return true;
    }
    CAmount getBalance() override { return balances.trusted; }
    CAmount getAvailableBalance(const wallet::CoinControlSettings&) override
    {
        // With 500'000 trusted and 120'000 waiting this gives 380'000, while getBalance() still
        // says 500'000. It goes below zero when more is waiting than is trusted.
        return balances.trusted - waiting;
    }
    wallet::IsMineResult inputIsMine(const CTxIn&) override { return {}; }
    wallet::IsMineResult outputIsMine(const CTxOut& output) override
    {
        // Only true from `own_output` settles the matter. False falls through to `ownership`, just
        // as if there were no function, so leave that at ISMINE_NO when false should mean a
        // foreign output.
        return own_output && own_output(output) ? wallet::ISMINE_SPENDABLE : ownership;
    }
    CAmount getDebit(const CTxIn&, wallet::OwnershipFilter) override { return 0; }
    CAmount getCredit(const CTxOut&, wallet::OwnershipFilter) override { return 0; }
    interfaces::CoinsByDestination listCoins() override { return coins; }
    std::vector<interfaces::OwnedOutput> getCoins(const std::vector<COutPoint>& outputs) override
    {
        // One slot for each output asked about, so result i belongs to outputs[i]. A coin that is
        // not found leaves its slot default-constructed and does not shift the later ones.
        std::vector<interfaces::OwnedOutput> found(outputs.size());
        for (size_t i = 0; i < outputs.size(); ++i) {
            for (const auto& [dest, group] : coins) {
                for (const auto& [outpoint, coin] : group) {
                    if (outpoint == outputs[i]) found[i] = coin;
                }
            }
        }
        return found;
    }
    // Multiplied before it is divided, so that only the end result is rounded down: at 1'500 per
    // 1'000 bytes, 141 bytes cost 211'500 / 1'000 = 211. Dividing first would make the rate 1 and
    // the fee 141.
    CAmount getRequiredFee(unsigned int tx_bytes) override { return fee_per_kvb * tx_bytes / 1'000; }
    CAmount getMinimumFee(unsigned int tx_bytes, const wallet::CoinControlSettings&, int* returned_target,
                          FeeEstimateReason* reason) override
    {
        // Both pointers may be null. The target is the same 6 that confirmTarget() gives, and the
        // coin control settings have no effect on the fee.
        if (returned_target) *returned_target = 6;
        if (reason) *reason = {};
        return getRequiredFee(tx_bytes);
    }

    unsigned int confirmTarget() override { return 6; }
    bool isHdEnabled() override { return true; }
    // One switch for two answers: a wallet with its private keys disabled also says that it has no
    // addresses to give.
    bool canGetAddresses() override { return !private_keys_disabled; }
    bool privateKeysDisabled() override { return private_keys_disabled; }
    bool supportsTaproot() override { return true; }
    bool hasExternalSigner() override { return false; }
    OutputType defaultAddressType() override { return OutputType::P2QR; }
    CAmount maxTxFee() override { return COIN / 10; }
    // Only raises the event; the object itself lives on. A signal without listeners may be called,
    // so no check is needed as with the other events.
    void remove() override { on_unload(); }
    bool isLegacy() override { return false; }

    std::unique_ptr<interfaces::Handler> handleUnload(std::function<void()> function) override
    {
        // A signal takes several listeners, and each handler ends just its own connection. A
        // listener may also drop its handler while the event runs; with the single slot of
        // Subscribe() that would destroy the function in the middle of its call.
        return common::NewSignalHandler(on_unload.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler>
    handleRescanProgress(std::function<void(const std::string& title, int progress)> function) override
    {
        return Subscribe(on_rescan_progress, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleStatusChanged(std::function<void()> function) override
    {
        return Subscribe(on_status, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleAddressBookChanged(
        std::function<void(const TxDestination& dest, const std::string& label, bool is_mine,
                           wallet::AddressPurpose purpose, wallet::ChangeType change)>
            function) override
    {
        return Subscribe(on_address_book, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleTransactionChanged(
        std::function<void(const uint256& txid, wallet::ChangeType change)> function) override
    {
        return Subscribe(on_transaction, std::move(function));
    }
    std::unique_ptr<interfaces::Handler>
    handleWatchOnlyChanged(std::function<void(bool has_watch_only)> function) override
    {
        return Subscribe(on_watch_only, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleCanGetAddressesChanged(std::function<void()> function) override
    {
        return Subscribe(on_can_get_addresses, std::move(function));
    }

    // Never looked into: it tells wallets apart.
    wallet::CWallet* wallet() override { return static_cast<wallet::CWallet*>(const_cast<void*>(identity)); }

private:
    // One text for all refusals, so a test can recognise it in what a window shows. Returned as a
    // util::Outcome, it makes a failed one.
    static bilingual_str Refusal() { return UntranslatedString("The fake wallet cannot do this."); }

    void Tell(const interfaces::AddressBookItem& item, wallet::ChangeType change)
    {
        if (!on_address_book) return;
        // The listener gets a plain yes or no for ownership: anything other than the
        // value-initialized result counts as the wallet's own.
        on_address_book(item.dest, item.name, item.is_mine != wallet::IsMineResult{}, item.purpose, change);
    }

    template <typename Function>
    static std::unique_ptr<interfaces::Handler> Subscribe(Function& event, Function function)
    {
        // Subscribing again replaces the function, and the cleanup of the earlier handler would
        // then empty the slot of the later one. Let go of the first handler before taking a
        // second.
        event = std::move(function);
        return common::NewCleanupHandler([&event] { event = nullptr; });
    }
};
