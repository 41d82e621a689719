/*
 * Reads the address book, the transactions with their locked outputs and order counter, the choice
 * of active key managers, and the master keys into a CWallet. The public functions run
 * LoadRecordsOfType over one or more record types and merge the results with std::max. Labels and
 * other texts are read without regard to their stored length. A transaction that cannot be read
 * does not end the load: its id is collected for the caller and a rescan is asked for.
 * LoadActiveSPKMs looks managers up by id, so they must be in the wallet before it runs.
 */
#include "wallet/record_loading.h"

#include "address/address_text.h"
#include "address/output_type.h"
#include "util/format.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <exception>
#include <set>
#include <utility>

namespace wallet {

namespace {

// The text is all that the value holds: a damaged length must not keep the coins out of reach.
std::string ReadWholeText(const DataStream& value)
{
    // The width of the length follows from the total size: up to 252 characters take one byte, up
    // to 65535 take three, longer texts five. A text of 300 is stored in 303 bytes, so it starts
    // at 3. An empty value gives an empty text.
    const size_t start = value.size() <= 253 ? 1 : value.size() <= 0xffff + 3 ? 3 : 5;
    return value.size() < start ? std::string{} : std::string{value.begin() + start, value.end()};
}

// ---- Address book ----

WalletLoadStatus LoadNameRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    std::string address;
    key >> address;
    wallet.LoadAddressBookEntry(ParseAddress(address)).label = ReadWholeText(value);
    return WalletLoadStatus::OK;
}

WalletLoadStatus LoadPurposeRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    std::string address;
    key >> address;
    const std::string text = ReadWholeText(value);
    const std::optional<AddressPurpose> purpose = ParseAddressPurpose(text);
    if (!purpose) {
        wallet.WalletLogPrintf("Warning: nonstandard purpose string '%s' for address '%s'\n", text, address);
    }
    // A purpose that is not known is logged and stored as none; it does not make the record an
    // error.
    wallet.LoadAddressBookEntry(ParseAddress(address)).purpose = purpose;
    return WalletLoadStatus::OK;
}

WalletLoadStatus LoadAddressDataRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    constexpr std::string_view RECEIVE_REQUEST{"rr"};
    std::string address;
    std::string name;
    key >> address >> name;
    // The mark lies in the presence of the record, so its value is not looked at. Names other than
    // this and the receive requests are passed over without an error.
    if (name == "used") {
        wallet.LoadAddressUsedMark(ParseAddress(address));
    } else if (name.starts_with(RECEIVE_REQUEST)) {
        // What follows the prefix is the request's id: "rr12" gives "12".
        wallet.LoadReceiveRequest(ParseAddress(address), name.substr(RECEIVE_REQUEST.size()),
                                  ReadWholeText(value));
    }
    return WalletLoadStatus::OK;
}

// ---- Transactions ----

// Old programs kept an account beside the transaction, and marked such records in a number that has another
// meaning today. True when the record was one of them.
bool UpgradeOldRecord(const CWallet& wallet, CWalletTx& wtx, DataStream& rest)
{
    constexpr uint32_t FIRST_MARK = 31'404;
    constexpr uint32_t LAST_MARK = 31'703;
    const uint32_t mark = wtx.time_received_is_tx_time;
    if (mark < FIRST_MARK || mark > LAST_MARK) return false;

    // Nothing follows the transaction, so the true number is lost and 0 takes its place.
    if (rest.empty()) {
        wallet.WalletLogPrintf("LoadWallet() repairing tx ver=%d %s\n", mark, wtx.GetHash().ToString());
        wtx.time_received_is_tx_time = 0;
        return true;
    }
    uint8_t number;
    uint8_t unused;
    std::string account;
    // The first byte is the number that belongs in the field; the second byte and the account are
    // read and dropped. If they are cut short the read throws, and ReadTxRecord reports the record
    // as damaged.
    rest >> number >> unused >> account;
    wallet.WalletLogPrintf("LoadWallet() upgrading tx ver=%d %d %s\n", mark, number,
                           wtx.GetHash().ToString());
    wtx.time_received_is_tx_time = number;
    return true;
}

// The outpoint is in the key of the record; the value is not used.
WalletLoadStatus LoadLockedOutputRecord(CWallet& wallet, DataStream& key, DataStream&, std::string&)
{
    COutPoint outpoint;
    key >> outpoint.hash >> outpoint.n;
    wallet.LockOutput(outpoint);
    return WalletLoadStatus::OK;
}

WalletLoadStatus LoadOrderPosNextRecord(CWallet& wallet, DataStream&, DataStream& value, std::string& error)
{
    try {
        wallet.LoadOrderPosNext(ReadInteger<int64_t>(value));
    } catch (const std::exception& failure) {
        error = failure.what();
        return WalletLoadStatus::PARTIAL_READ;
    }
    return WalletLoadStatus::OK;
}

// False, with the reason in `error`, for a record that is damaged.
bool ReadTxRecord(const CWallet& wallet, const uint256& txid, DataStream& value, CWalletTx& wtx,
                  std::vector<uint256>& upgraded_txs, std::string& error)
try {
    value >> wtx;
    // The id is the hash of the transaction, so this finds damage in either of them. It comes
    // before the upgrade, so that a record which fails here is not listed as upgraded.
    if (wtx.GetHash() != txid) {
        error = "Error reading wallet database: transaction under another one's id";
        return false;
    }
    if (UpgradeOldRecord(wallet, wtx, value)) upgraded_txs.push_back(txid);
    return true;
} catch (const std::ios_base::failure& failure) {
    error = failure.what();
    return false;
}

// Blocks that went out of the chain while the wallet was closed took their coinbases with them.
void AbandonStaleCoinbases(CWallet& wallet)
{
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        // A coinbase is valid only within its block and cannot wait to be mined again like other
        // transactions. Those abandoned earlier are left alone.
        if (wtx.IsCoinBase() && std::holds_alternative<TxInactive>(wtx.m_state) && !wtx.IsAbandoned())
            wallet.AbandonTransaction(txid);
    }
}

} // namespace

WalletLoadStatus LoadAddressBookRecords(CWallet& wallet, DatabaseBatch& batch)
{
    return std::max({
        LoadRecordsOfType(wallet, batch, record_type::NAME, LoadNameRecord).status,
        LoadRecordsOfType(wallet, batch, record_type::PURPOSE, LoadPurposeRecord).status,
        LoadRecordsOfType(wallet, batch, record_type::ADDRESS_DATA, LoadAddressDataRecord).status,
    });
}

WalletLoadStatus LoadTxRecords(CWallet& wallet, DatabaseBatch& batch, std::vector<uint256>& upgraded_txs,
                               std::vector<uint256>& damaged_txs, bool& any_unordered)
{
    const auto load_tx = [&](CWallet&, DataStream& key, DataStream& value, std::string& error) {
        uint256 txid;
        key >> txid;
        WalletLoadStatus status = WalletLoadStatus::OK;
        const auto fill = [&](CWalletTx& wtx, bool inserted) {
            // The id is in the wallet already. Unlike an unreadable record, this is corruption
            // that a rescan alone does not settle.
            if (!inserted) {
                error = "Error: Corrupt transaction found. This can be fixed by removing transactions from "
                        "wallet and rescanning.";
                status = WalletLoadStatus::CORRUPTED;
                return false;
            }
            // The chain has it still: a rescan brings it back.
            if (!ReadTxRecord(wallet, txid, value, wtx, upgraded_txs, error)) return false;
            // -1 stands for a transaction without a place in the order. The flag is only ever
            // raised here, so the caller must set it to false first.
            if (wtx.order_position == -1) any_unordered = true;
            return true;
        };
        if (wallet.LoadWalletTransaction(txid, fill)) return status;
        damaged_txs.push_back(txid);
        // For an unreadable record `status` is still OK, and the rescan is what remains; a graver
        // status set by `fill` is kept.
        return std::max(status, WalletLoadStatus::RESCAN_NEEDED);
    };
    const WalletLoadStatus status = std::max({
        LoadRecordsOfType(wallet, batch, record_type::TRANSACTION, load_tx).status,
        LoadRecordsOfType(wallet, batch, record_type::LOCKED_OUTPUT, LoadLockedOutputRecord).status,
        LoadRecordsOfType(wallet, batch, record_type::ORDER_POS_NEXT, LoadOrderPosNextRecord).status,
    });
    // After the transaction records, as it goes through those in the wallet.
    AbandonStaleCoinbases(wallet);
    return status;
}

WalletLoadStatus LoadActiveSPKMs(CWallet& wallet, DatabaseBatch& batch)
{
    // Shared by both sides, with the side as part of the entry: a type may have one external and
    // one internal manager, but not two of either.
    std::set<std::pair<uint8_t, bool>> seen;
    const auto load_side = [&](bool internal) {
        const auto load = [&, internal](CWallet&, DataStream& key, DataStream& value, std::string& error) {
            uint8_t type;
            uint256 id;
            key >> type;
            value >> id;
            // Checked before the number is cast to OutputType below. A legacy wallet must not have
            // such records at all.
            if (wallet.IsLegacy() || type > static_cast<uint8_t>(OutputType::UNKNOWN)) {
                error = "Error reading wallet database: active ScriptPubKeyMan corrupt";
                return WalletLoadStatus::CORRUPTED;
            }
            if (!seen.emplace(type, internal).second) {
                error = "Multiple ScriptpubKeyMans specified for a single type";
                return WalletLoadStatus::CORRUPTED;
            }
            // A missing manager costs only this choice, so the load goes on with a PARTIAL_READ.
            if (!wallet.KeyManagerById(id)) {
                error = "Error reading wallet database: unknown active ScriptPubKeyMan " + id.ToString();
                return WalletLoadStatus::PARTIAL_READ;
            }
            wallet.LoadActiveScriptPubKeyMan(id, static_cast<OutputType>(type), internal);
            return WalletLoadStatus::OK;
        };
        const std::string_view record =
            internal ? record_type::ACTIVE_INTERNAL_SPK : record_type::ACTIVE_EXTERNAL_SPK;
        return LoadRecordsOfType(wallet, batch, record, load).status;
    };
    // Kept in a variable so that the external side is read first; the order in which function
    // arguments are evaluated is not fixed.
    const WalletLoadStatus external = load_side(/*internal=*/false);
    return std::max(external, load_side(/*internal=*/true));
}

WalletLoadStatus LoadMasterKeyRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string& error)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    try {
        uint32_t id;
        CMasterKey master_key;
        key >> id;
        value >> master_key;
        // Refused before the wallet takes the key, as a damaged count could make deriving the key
        // from a passphrase run for a very long time.
        if (master_key.derive_iterations > CMasterKey::MAX_ITERATIONS) {
            error =
                tinyformat::formatString("Error reading wallet database: corrupt CMasterKey with id %u", id);
            return WalletLoadStatus::CORRUPTED;
        }
        // A refusal is reported as a duplicate id, and it ends in the same CORRUPTED as an
        // exception.
        if (wallet.LoadMasterKey(id, master_key)) return WalletLoadStatus::OK;
        error = tinyformat::formatString("Error reading wallet database: duplicate CMasterKey id %u", id);
    } catch (const std::exception& failure) {
        error = failure.what();
    }
    return WalletLoadStatus::CORRUPTED;
}

WalletLoadStatus LoadDecryptionKeys(CWallet& wallet, DatabaseBatch& batch)
{
    return LoadRecordsOfType(wallet, batch, record_type::MASTER_KEY, LoadMasterKeyRecord).status;
}

} // namespace wallet
