/*
 * Gives user interfaces access to one wallet through interfaces::Wallet, turning wallet objects
 * into plain values and internal results into flags, texts or exceptions. NewWalletHandle makes
 * the handle, and most methods pass the call on to the wallet, to the vault operations or to the
 * spending code. Methods that read several things or follow pointers into the wallet hold its
 * mutex until the result is copied. Those whose names begin with tryGet give up at once when the
 * mutex is taken, so that a caller who polls does not hang. Some locking methods call others,
 * which requires a mutex that one thread can take repeatedly.
 */
#include "wallet/interface/wallet_handle.h"

#include "common/signal_handler.h"
#include "psbt/psbt.h"
#include "serialize/streams.h"
#include "system/fast_random.h"
#include "util/hex.h"
#include "wallet/balances.h"
#include "wallet/encryption.h"
#include "wallet/interface/vault_operations.h"
#include "wallet/spend/available_coins.h"
#include "wallet/spend/coin_selection.h"
#include "wallet/spend/fee_bumping.h"
#include "wallet/spend/fee_demand.h"
#include "wallet/spend/fee_levels.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <ios>
#include <stdexcept>
#include <utility>

namespace wallet {

namespace {

// A stored purpose wins. Without one it is derived from ownership: an address that is not the
// wallet's was one to send to, any other is one to receive at.
AddressPurpose PurposeOr(const std::optional<AddressPurpose>& purpose, IsMineResult is_mine)
{
    return purpose.value_or(is_mine == ISMINE_NO ? AddressPurpose::SEND : AddressPurpose::RECEIVE);
}

// Keeps a WalletRef of its own next to a reference to the context. The wallet is dereferenced
// without a test throughout, which holds because NewWalletHandle makes no handle for a null
// reference.
class WalletImpl final : public interfaces::Wallet
{
public:
    WalletImpl(WalletContext& context, const WalletRef& wallet) : m_context{context}, m_wallet{wallet} {}

    // ---- Passphrase and file ----

    bool encryptWallet(const SecureText& passphrase) override
    {
        // Conditions that the user should read about are thrown with a text, while a plain failure
        // to encrypt returns false.
        if (m_wallet->HasMasterKeys()) {
            throw std::runtime_error{
                "The wallet is encrypted already. It keeps the passphrase that it was given before."};
        }
        RequireNoSearchWithKeys();
        if (m_wallet->EncryptWithPassphrase(passphrase)) return true;
        // Master keys that exist after a failed call mean that the encryption itself took hold and
        // a later step failed. Returning false would wrongly suggest that the wallet is still
        // unencrypted.
        if (m_wallet->HasMasterKeys()) throw std::runtime_error{NEW_KEYS_MISSING};
        return false;
    }
    bool hasPassphrase() override { return m_wallet->HasMasterKeys(); }
    bool lock() override
    {
        // There is nothing to lock without a passphrase.
        if (!m_wallet->HasMasterKeys()) return false;
        // A search that needs the keys locks them at its end, which may be hours away. Until then, whoever
        // comes needs the passphrase.
        m_wallet->m_relock_time = 1;
        // With such a search running, true means that the wallet counts as locked from now on,
        // although the keys are still in use. The time 1 lies far in the past, so isLocked reports
        // it at once.
        if (m_wallet->Scan().with_passphrase) return true;
        // Without a search the mark is not needed: it is taken back and the keys are locked right
        // here.
        m_wallet->m_relock_time = 0;
        return m_wallet->LockKeys();
    }
    bool unlock(const SecureText& passphrase) override
    {
        // Holds the mutex over both steps, so the keys are not open with an old end time in
        // between.
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        if (!m_wallet->UnlockWithPassphrase(passphrase)) return false;
        // The end of an earlier unlock is not the end of this one.
        m_wallet->m_relock_time = 0;
        return true;
    }
    // The second test covers keys that are still open after their time has run out, as lock()
    // leaves them while a search needs them.
    bool isLocked() override { return m_wallet->IsKeysLocked() || m_wallet->IsUnlockTimeOver(); }
    bool updatePassphrase(const SecureText& old_passphrase, const SecureText& new_passphrase) override
    {
        // Changing the passphrase is subject to the same condition as encrypting: it is refused
        // while a search works with the keys.
        RequireNoSearchWithKeys();
        return m_wallet->ChangePassphrase(old_passphrase, new_passphrase);
    }
    // Merely sets a flag for the search to notice. The call does not wait for its end, so the
    // search may go on for a moment after it returns.
    void abortRescan() override { m_wallet->Scan().abort_requested = true; }
    bool backupWallet(const std::string& filename) override { return m_wallet->BackupToFile(filename); }
    std::string getWalletName() override { return m_wallet->GetName(); }

    // ---- P2QR addresses and vaults ----

    util::Outcome<TxDestination> newDestination(OutputType type, const std::string& label) override
    {
        return NewLabelledDestination(*m_wallet, type, label);
    }
    util::Outcome<interfaces::P2QRSignerAddress> newP2QRSignerAddress(const std::string& label) override
    {
        return NewP2QRSignerAddress(*m_wallet, label);
    }
    util::Outcome<interfaces::P2QRVaultInfo>
    createP2QRMultisigVault(uint32_t required, const std::vector<std::string>& signer_addresses,
                            const std::string& label, bool wrapped_details) override
    {
        return CreateP2QRMultisigVault(*m_wallet, required, signer_addresses, label, wrapped_details);
    }
    util::Outcome<std::string> createVaultPayment(const std::vector<SpendRecipient>& recipients,
                                                  const CoinControlSettings& coin_control) override
    {
        return CreateVaultPaymentText(*m_wallet, recipients, coin_control);
    }
    util::Outcome<std::string> approveVaultPayment(const std::string& payment) override
    {
        return ApproveVaultPaymentText(*m_wallet, payment);
    }
    util::Outcome<std::string> finalizeVaultPayment(const std::string& payment) override
    {
        return FinalizeVaultPaymentText(*m_wallet, payment);
    }
    util::Outcome<std::string> exportVaultBackup(const std::string& vault_address,
                                                 const std::string& filename) override
    {
        return ExportVaultBackup(*m_wallet, vault_address, filename);
    }
    util::Outcome<std::string> importVaultBackup(const std::string& filename,
                                                 const std::string& label) override
    {
        return ImportVaultBackup(*m_wallet, filename, label);
    }
    // Takes the wallet mutex inside ListVaultCoins, as listVaults does in its own function, so
    // none is taken here.
    std::vector<interfaces::VaultCoin> listVaultCoins() override { return ListVaultCoins(*m_wallet); }
    std::vector<interfaces::VaultSummary> listVaults() override { return ListVaults(*m_wallet); }

    // ---- Keys and address book ----

    bool getPubKey(const CScript& script, const CKeyID& key_id, CPubKey& pubkey) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const std::unique_ptr<SigningProvider> provider = m_wallet->GetSolvingProvider(script);
        // False covers two cases: the wallet has no provider for the script, or the provider does
        // not know the key.
        return provider && provider->LookupPubKey(key_id, pubkey);
    }
    MessageSigningResult signMessage(const std::string& message, const PKHash& key_hash,
                                     std::string& signature) override
    {
        return m_wallet->SignMessageText(message, key_hash, signature);
    }
    bool isSpendable(const TxDestination& dest) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // Tests one bit of the ownership, so an address that is merely watched gives false.
        return m_wallet->IsMineDestination(dest) & ISMINE_SPENDABLE;
    }
    bool hasWatchOnlyKeys() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // Only the legacy key manager is asked here. A wallet without one has no such keys in this
        // sense; getBalances adds another test for coins.
        const LegacyScriptPubKeyMan* manager = m_wallet->LegacyKeyManager();
        return manager && manager->HasWatchOnly();
    }
    bool setAddressLabel(const TxDestination& dest, const std::string& label,
                         const std::optional<AddressPurpose>& purpose) override
    {
        return m_wallet->StoreAddressBookEntry(dest, label, purpose);
    }
    bool deleteAddressEntry(const TxDestination& dest) override { return m_wallet->DelAddressBook(dest); }
    bool getAddress(const TxDestination& dest, std::string* label, IsMineResult* is_mine,
                    AddressPurpose* purpose) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const AddressBookEntry* entry = m_wallet->LookupAddressBookEntry(dest);
        // Without an entry the output parameters keep what the caller put into them.
        if (!entry) return false;
        if (label) *label = entry->label.value_or("");
        // Each output is optional. Ownership has to be worked out only for the last two, so a
        // caller who wants just the label is done here.
        if (!is_mine && !purpose) return true;
        const IsMineResult ownership = m_wallet->IsMineDestination(dest);
        if (is_mine) *is_mine = ownership;
        if (purpose) *purpose = PurposeOr(entry->purpose, ownership);
        return true;
    }
    std::vector<interfaces::AddressBookItem> getAddresses() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        std::vector<interfaces::AddressBookItem> items;
        m_wallet->ForEachAddressBookEntry([&](const TxDestination& dest, const std::string& label,
                                              bool is_change, const std::optional<AddressPurpose>& purpose) {
            // Change addresses are the wallet's own business and stay out of the address book that
            // users see.
            if (is_change) return;
            const IsMineResult ownership = m_wallet->IsMineDestination(dest);
            items.push_back({dest, ownership, PurposeOr(purpose, ownership), label});
        });
        return items;
    }
    std::vector<std::string> listReceiveRequests() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->ListReceiveRequests();
    }
    bool setReceiveRequest(const TxDestination& dest, const std::string& id,
                           const std::string& value) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        WalletBatch batch{m_wallet->Database()};
        // An empty value means deletion, so a request with empty content cannot be stored through
        // this method.
        return value.empty() ? m_wallet->EraseReceiveRequest(batch, dest, id)
                             : m_wallet->StoreReceiveRequest(batch, dest, id, value);
    }
    util::Outcome<void> displayAddress(const TxDestination& dest) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->ShowAddressOnSigner(dest);
    }

    // ---- Locked coins ----

    bool lockCoin(const COutPoint& output, bool write_to_db) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // Without a batch nothing is written, and the lock lasts only as long as the wallet is
        // loaded.
        if (!write_to_db) return m_wallet->LockOutput(output);
        WalletBatch batch{m_wallet->Database()};
        return m_wallet->LockOutput(output, &batch);
    }
    bool unlockCoin(const COutPoint& output) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // The batch is passed in any case, because the caller does not say whether the lock was
        // stored. One that was stored would otherwise come back with the next loading.
        WalletBatch batch{m_wallet->Database()};
        return m_wallet->UnlockOutput(output, &batch);
    }
    bool isCoinLocked(const COutPoint& output) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->IsOutputLocked(output);
    }
    void listLockedCoins(std::vector<COutPoint>& outputs) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const LockedOutputs& locked = m_wallet->ListLockedOutputs();
        // Appends to the caller's list and does not clear it first.
        outputs.insert(outputs.end(), locked.begin(), locked.end());
    }

    // ---- Payments ----

    util::Outcome<TransactionRef> createTransaction(const std::vector<SpendRecipient>& recipients,
                                                    const CoinControlSettings& coin_control, bool sign,
                                                    int& change_pos, CAmount& fee) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // On the way in, -1 leaves the place of the change open, and any other number asks for
        // that place: 2 asks for the third output. On the way out, -1 says that there is no
        // change.
        const auto wanted_pos = change_pos == -1 ? std::nullopt : std::optional<uint32_t>(change_pos);
        auto built = BuildTransaction(*m_wallet, recipients, wanted_pos, coin_control, sign);
        // On failure, fee and change_pos keep the caller's values, since they are written only
        // below.
        if (!built) return OutcomeErrorText(built);
        fee = built->fee;
        change_pos = built->change_pos ? static_cast<int>(*built->change_pos) : -1;
        return built->tx;
    }
    void commitTransaction(TransactionRef tx, std::map<std::string, std::string> value_map,
                           std::vector<std::pair<std::string, std::string>> order_form) override
    {
        // The check and the commit share one lock. If it were released between them, two payments
        // with the same coin could both pass the check.
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // A call may have been quicker.
        const bool is_late = std::ranges::any_of(
            tx->vin, [this](const CTxIn& input) { return m_wallet->IsOutputSpent(input.prevout); });
        if (is_late) {
            throw std::runtime_error{"Some of its coins were spent in the meantime. Please try again."};
        }
        // The arguments are moved and must not be read after this.
        m_wallet->CommitTransaction(std::move(tx), std::move(value_map), std::move(order_form));
    }
    util::Outcome<std::string> broadcastRawTransaction(const std::string& hex) override
    {
        // Tested before decoding, so that a typing error in the hex gets a clearer message than a
        // failed decode.
        if (!IsHexString(hex)) return UntranslatedString("transaction hex is not valid hex");
        CMutableTransaction transaction;
        try {
            DataStream stream{ParseHexBytes(hex)};
            // Reads the format that includes witness data. Reading past the end of the data
            // throws, and the handler turns that into an error text.
            stream >> WithParams(WITH_WITNESS, transaction);
        } catch (const std::exception& error) {
            return UntranslatedString(std::string{"transaction decode failed: "} + error.what());
        }
        const TransactionRef tx = std::make_shared<const CTransaction>(std::move(transaction));
        std::string error;
        // Hands the transaction straight to the node and does not enter it into the wallet the way
        // commitTransaction does. The wallet's own maximum fee is the limit, and a refusal comes
        // back with the node's reason.
        if (!m_wallet->chain().submitTransaction(tx, maxTxFee(), /*relay=*/true, error)) {
            return UntranslatedString("transaction broadcast failed: " + error);
        }
        return tx->GetHash().ToString();
    }
    bool canAbandonTransaction(const uint256& txid) override { return m_wallet->CanAbandonTransaction(txid); }
    bool abandonTransaction(const uint256& txid) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->AbandonTransaction(txid);
    }
    bool canBumpTransaction(const uint256& txid) override
    {
        return feebumper::TransactionCanBeBumped(*m_wallet, txid);
    }
    bool createBumpTransaction(const uint256& txid, const CoinControlSettings& coin_control,
                               std::vector<bilingual_str>& errors, CAmount& old_fee, CAmount& new_fee,
                               CMutableTransaction& tx) override
    {
        // The detailed result is reduced to whether it is Ok; the caller finds the causes in
        // errors.
        return feebumper::CreateBumpTransaction(*m_wallet, txid, coin_control, errors, old_fee, new_fee, tx,
                                                /*require_mine=*/true,
                                                /*outputs=*/{}) == feebumper::BumpResult::Ok;
    }
    bool signBumpTransaction(CMutableTransaction& tx) override
    {
        return feebumper::SignBumpTransaction(*m_wallet, tx);
    }
    bool commitBumpTransaction(const uint256& txid, CMutableTransaction&& tx,
                               std::vector<bilingual_str>& errors, uint256& bumped_txid) override
    {
        // The same reduction to a bool as in createBumpTransaction. The transaction is handed over
        // and belongs to the commit from here on.
        return feebumper::CommitBumpTransaction(*m_wallet, txid, std::move(tx), errors, bumped_txid) ==
               feebumper::BumpResult::Ok;
    }

    // ---- Transactions ----

    TransactionRef getTx(const uint256& txid) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const CWalletTx* wtx = m_wallet->GetWalletTx(txid);
        // A null reference tells the caller that the wallet does not know the transaction.
        return wtx ? m_wallet->ReadWholeTransaction(*wtx) : nullptr;
    }
    interfaces::WalletTxRecord getWalletTx(const uint256& txid) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const CWalletTx* wtx = m_wallet->GetWalletTx(txid);
        // An unknown id gives a default record rather than an error, so the caller has to check
        // for that.
        return wtx ? MakeWalletTxRecord(*m_wallet, *wtx) : interfaces::WalletTxRecord{};
    }
    std::set<interfaces::WalletTxRecord, interfaces::WalletTxRecordOrder> getWalletTxs() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // WalletTxRecordOrder also decides what counts as equal: a std::set keeps just one of two
        // records that it does not tell apart.
        std::set<interfaces::WalletTxRecord, interfaces::WalletTxRecordOrder> records;
        for (const auto& [txid, wtx] : m_wallet->Transactions()) {
            records.insert(MakeWalletTxRecord(*m_wallet, wtx));
        }
        return records;
    }
    // Made for frequent polling. False means that the mutex was busy, the transaction is unknown
    // or the wallet has no last block yet; in these cases the output parameters are untouched, and
    // the caller cannot tell which case it was.
    bool tryGetTxStatus(const uint256& txid, interfaces::WalletTxStatus& status, int& height,
                        int64_t& block_time) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex, /*try_only=*/true};
        if (!lock.owns_lock()) return false;
        const CWalletTx* wtx = m_wallet->GetWalletTx(txid);
        if (!wtx || !m_wallet->HasLastBlock()) return false;
        height = m_wallet->GetLastBlockHeight();
        // Set beforehand so that the time has a defined value even if the chain does not fill it
        // in.
        block_time = -1;
        NONFATAL_CHECK(
            m_wallet->chain().findBlock(m_wallet->GetLastBlockHash(), FoundBlock().time(block_time)));
        // MakeWalletTxStatus takes no lock itself and depends on the one held here.
        status = MakeWalletTxStatus(*m_wallet, *wtx);
        return true;
    }
    interfaces::WalletTxRecord
    getWalletTxDetails(const uint256& txid, interfaces::WalletTxStatus& status,
                       std::vector<std::pair<std::string, std::string>>& order_form, bool& in_mempool,
                       int& height) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const CWalletTx* wtx = m_wallet->GetWalletTx(txid);
        // Unlike tryGetTxStatus this waits for the mutex. For an unknown id the record is a
        // default one and the output parameters keep their old values.
        if (!wtx) return {};
        // A missing last block is shown as height -1 and does not keep the other details back.
        height = m_wallet->HasLastBlock() ? m_wallet->GetLastBlockHeight() : -1;
        in_mempool = wtx->InMempool();
        order_form = wtx->vOrderForm;
        status = MakeWalletTxStatus(*m_wallet, *wtx);
        return MakeWalletTxRecord(*m_wallet, *wtx);
    }
    std::optional<PsbtErrorCode> fillPSBT(int sighash_type, bool sign, bool bip32_derivs,
                                          size_t* signed_count, Psbt& psbt, bool& complete) override
    {
        return m_wallet->FillPsbt(psbt, complete, sighash_type, sign, bip32_derivs, signed_count);
    }

    // ---- Balances, coins and fees ----

    interfaces::BalanceSummary getBalances() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const Balance balance = ComputeBalance(*m_wallet);
        interfaces::BalanceSummary summary;
        summary.trusted = balance.mine_trusted;
        summary.untrusted_pending = balance.mine_untrusted_pending;
        summary.immature = balance.mine_immature;
        // Either is enough: a legacy manager with watched keys, even without coins, or watched
        // coins in the balance. The inner call takes the mutex again in the same thread.
        summary.has_watch_only = hasWatchOnlyKeys() || balance.HasWatchedCoins();
        // Otherwise the three watch-only amounts keep their defaults.
        if (summary.has_watch_only) {
            summary.watch_only_trusted = balance.watchonly_trusted;
            summary.watch_only_untrusted_pending = balance.watchonly_untrusted_pending;
            summary.watch_only_immature = balance.watchonly_immature;
        }
        return summary;
    }
    bool tryGetBalances(interfaces::BalanceSummary& balances, uint256& block_hash) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex, /*try_only=*/true};
        // False means try again later, either because the mutex was busy or because the wallet has
        // no last block yet. Nothing has been written by then.
        if (!lock.owns_lock() || !m_wallet->HasLastBlock()) return false;
        block_hash = m_wallet->GetLastBlockHash();
        // The lock is still held, so the balances and the block hash describe the same state. A
        // caller can compare the hash with its last one to see whether the tip has moved.
        balances = getBalances();
        return true;
    }
    // Counts trusted coins only; pending and immature amounts are in getBalances.
    CAmount getBalance() override { return ComputeBalance(*m_wallet).mine_trusted; }
    // Answers how much one payment could send with these settings. Selected coins come first, and
    // coins that the wallet may add are counted on top for a single owner, since the amounts of
    // different owners are not summed up.
    CAmount getAvailableBalance(const CoinControlSettings& coin_control) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        CAmount available = 0;
        std::optional<uint256> vault;
        if (coin_control.HasSelected()) {
            FastRandomGenerator random;
            const SelectionParams no_fees{random};
            const auto preset = LoadPresetInputs(*m_wallet, coin_control, no_fees);
            // If the selected coins cannot be loaded, the payment cannot be made as asked, so
            // nothing is available, not even from other coins.
            if (!preset) return 0;
            // Selected coins count with their full value, even those that cost more in fees than
            // they bring.
            available += preset->total_value;
            // Remembers which vault the selected coins belong to, so that the loop below adds only
            // coins of the same owner.
            vault = FindCommonVault(*m_wallet, preset->scripts);
        }
        // The user wants to spend exactly the selected coins, or nothing if there are none.
        if (!coin_control.m_add_wallet_inputs) return available;
        // Needed to judge below which coins are worth their fee at the rate this payment would
        // use.
        const CFeeRatePerKvB fee_rate = FeeDemand{*m_wallet, coin_control}.SelectionRate();
        const CoinsByOwner owners =
            DivideByOwner(CollectAvailableCoins(*m_wallet, &coin_control, fee_rate, {.payable_only = true}));
        // Strangers can send a wallet many coins that cost more than they bring. Whoever sends all he has
        // would pay for them, and they must not stand before the coins of a vault.
        for (const auto& [owner, coins] : owners) {
            if (coin_control.HasSelected() && owner != vault) continue;
            CAmount worthwhile = 0;
            for (const COutput& coin : coins.Flatten()) {
                // The effective value is what is left after the fee for spending the coin. A coin
                // of 500 whose input costs 680 has -180 and is skipped; one of 10000 is counted as
                // 10000 and not as 9320, since the fee is not taken off here.
                if (coin.EffectiveValue() > 0) worthwhile += coin.txout.nValue;
            }
            // The first owner with a worthwhile coin settles the answer. If the owners bring 0,
            // 70000 and 90000 in this order and nothing is selected, the result is 70000.
            if (worthwhile > 0) return available + worthwhile;
        }
        return available;
    }
    IsMineResult inputIsMine(const CTxIn& input) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return InputOwnership(*m_wallet, input);
    }
    IsMineResult outputIsMine(const CTxOut& output) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        const IsMineResult mine = m_wallet->IsMineOutput(output);
        // A spendable output still counts as foreign if others have a say in it. Watch-only
        // results are passed on unchanged.
        return mine == ISMINE_SPENDABLE && !IsOursAlone(*m_wallet, output) ? ISMINE_NO : mine;
    }
    CAmount getDebit(const CTxIn& input, OwnershipFilter filter) override
    {
        return InputDebit(*m_wallet, input, filter);
    }
    CAmount getCredit(const CTxOut& output, OwnershipFilter filter) override
    {
        return OutputGetCredit(*m_wallet, output, filter);
    }
    interfaces::CoinsByDestination listCoins() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        interfaces::CoinsByDestination listed;
        for (const auto& [destination, coins] : ListCoinsByDestination(*m_wallet)) {
            // One reference serves all coins of the destination, and the entry is made even if its
            // list of coins is empty.
            auto& entries = listed[destination];
            for (const COutput& coin : coins) {
                entries.emplace_back(coin.outpoint,
                                     interfaces::OwnedOutput{coin.txout, coin.tx_time, coin.depth,
                                                             m_wallet->IsOutputSpent(coin.outpoint)});
            }
        }
        return listed;
    }
    std::vector<interfaces::OwnedOutput> getCoins(const std::vector<COutPoint>& outputs) override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        std::vector<interfaces::OwnedOutput> coins;
        coins.reserve(outputs.size());
        // Each requested output yields one entry in the same position, so the caller can match
        // them by index. Those that cannot be described are default entries.
        for (const COutPoint& output : outputs) coins.push_back(DescribeOutput(output));
        return coins;
    }
    CAmount getRequiredFee(unsigned int tx_bytes) override { return RequiredFeeFor(*m_wallet, tx_bytes); }
    CAmount getMinimumFee(unsigned int tx_bytes, const CoinControlSettings& coin_control,
                          int* returned_target, FeeEstimateReason* reason) override
    {
        // The report is always collected locally, because the caller may leave out either pointer.
        FeeEstimateReport report;
        const CAmount fee = MinimumFeeFor(*m_wallet, tx_bytes, coin_control, &report);
        if (returned_target) *returned_target = report.returnedTarget;
        if (reason) *reason = report.reason;
        return fee;
    }

    // ---- What kind of wallet it is ----

    unsigned int confirmTarget() override { return m_wallet->m_settings.confirm_target; }
    bool isHdEnabled() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->AllManagersHaveHDGeneration();
    }
    bool canGetAddresses() override
    {
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        // Asks about receiving addresses; the supply for change is not considered.
        return m_wallet->CanHandOutAddresses(/*internal=*/false);
    }
    bool privateKeysDisabled() override
    {
        return m_wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    }
    bool supportsTaproot() override
    {
        // Legacy wallets are ruled out first. For the others, what counts is an active manager
        // that can give out bech32m addresses for receiving.
        if (m_wallet->IsLegacy()) return false;
        const UniqueLock lock{m_wallet->m_wallet_mutex};
        return m_wallet->ActiveKeyManagerFor(OutputType::BECH32M, /*internal=*/false) != nullptr;
    }
    bool hasExternalSigner() override { return m_wallet->IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER); }
    OutputType defaultAddressType() override { return m_wallet->m_settings.address_type; }
    CAmount maxTxFee() override { return m_wallet->m_settings.max_tx_fee; }
    void remove() override
    {
        std::vector<bilingual_str> warnings;
        // Takes the wallet out of the context and out of the list to load at start. The warnings
        // are not passed on, and this handle keeps its own reference, so its members stay usable
        // afterwards.
        UnregisterWallet(m_context, m_wallet, /*load_on_start=*/false, warnings);
    }
    bool isLegacy() override { return m_wallet->IsLegacy(); }

    // ---- Events ----

    std::unique_ptr<interfaces::Handler> handleUnload(std::function<void()> function) override
    {
        // The connection is handed to the caller as a Handler, so the caller and not this class
        // manages the subscription. The other event methods work in the same way.
        return common::NewSignalHandler(m_wallet->NotifyUnload.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler>
    handleRescanProgress(std::function<void(const std::string& title, int progress)> function) override
    {
        return common::NewSignalHandler(m_wallet->NotifyRescanProgress.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler> handleStatusChanged(std::function<void()> function) override
    {
        // The signal passes the wallet along, but the interface promises a function without
        // arguments. The small wrapper owns the caller's function and drops the pointer.
        return common::NewSignalHandler(m_wallet->NotifyLockStateChanged.connect(
            [function = std::move(function)](CWallet* /*wallet*/) { function(); }));
    }
    std::unique_ptr<interfaces::Handler>
    handleAddressBookChanged(std::function<void(const TxDestination& dest, const std::string& label,
                                                bool is_mine, AddressPurpose purpose, ChangeType change)>
                                 function) override
    {
        return common::NewSignalHandler(m_wallet->NotifyAddressBookEdited.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler>
    handleTransactionChanged(std::function<void(const uint256& txid, ChangeType change)> function) override
    {
        return common::NewSignalHandler(m_wallet->NotifyTransactionUpdated.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler>
    handleWatchOnlyChanged(std::function<void(bool has_watch_only)> function) override
    {
        return common::NewSignalHandler(m_wallet->NotifyWatchOnlyState.connect(std::move(function)));
    }
    std::unique_ptr<interfaces::Handler> handleCanGetAddressesChanged(std::function<void()> function) override
    {
        return common::NewSignalHandler(m_wallet->NotifyAddressSupplyChanged.connect(std::move(function)));
    }

    // The pointer does not own the wallet. It must not be used beyond the life of the references
    // that keep the wallet alive.
    CWallet* wallet() override { return m_wallet.get(); }

private:
    // Nobody shall wait for its end.
    void RequireNoSearchWithKeys() const
    {
        // Throws instead of returning a flag, so that encryptWallet and updatePassphrase stop
        // before they touch the keys and the user gets the reason.
        if (!m_wallet->Scan().with_passphrase) return;
        throw std::runtime_error{
            "The wallet is searching for old coins and needs its keys. Stop the search, or "
            "try again after it."};
    }
    // Expects the caller to hold the mutex, as getCoins does, because it follows a pointer into
    // the wallet.
    interfaces::OwnedOutput DescribeOutput(const COutPoint& output) const
    {
        const CWalletTx* wtx = m_wallet->GetWalletTx(output.hash);
        // The index comes from outside and may lie beyond the outputs: with two outputs, 0 and 1
        // are valid and 2 gives the default entry.
        if (!wtx || output.n >= wtx->tx->vout.size()) return {};
        const int depth = m_wallet->TxDepthInMainChain(*wtx);
        // A negative depth means that a conflicting transaction is in the chain, so this output
        // does not exist there.
        if (depth < 0) return {};
        return {wtx->tx->vout[output.n], wtx->EffectiveTime(), depth, m_wallet->IsOutputSpent(output)};
    }

    // Used by remove() alone. It is held by reference, so the context must outlive the handle.
    WalletContext& m_context;
    const WalletRef m_wallet;
};

} // namespace

// A null reference gives a null handle, which lets callers pass on the result of a failed lookup
// without testing it first.
std::unique_ptr<interfaces::Wallet> NewWalletHandle(WalletContext& context, const WalletRef& wallet)
{
    if (!wallet) return nullptr;
    return std::make_unique<WalletImpl>(context, wallet);
}

} // namespace wallet
