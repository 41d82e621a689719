/*
 * Reads the records of a wallet file into a CWallet and puts right what it can. LoadWalletRecords
 * takes the version and flags first, then the groups of records in a fixed order, and writes
 * upgrades back only when these loaded without fault. Statuses are combined with std::max, so the
 * order of WalletLoadStatus's values decides which fault is reported. LoadRecordsOfType walks a
 * cursor over one type and hands each record to a callback.
 */
#include "wallet/record_loading.h"

#include "util/checks.h"
#include "util/version.h"
#include "wallet/due_search.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <exception>
#include <optional>
#include <utility>

namespace wallet {

namespace {

template <typename Value>
std::optional<Value> ReadNumber(DatabaseBatch& batch, std::string_view type)
{
    DataStream key;
    key << type;
    DataStream stored;
    if (!batch.ReadKey(std::move(key), stored)) return std::nullopt;
    try {
        return ReadInteger<Value>(stored);
    } catch (const std::ios_base::failure&) {
        // A missing record and one too short for the number look the same to the caller.
        return std::nullopt;
    }
}

void WriteClientVersion(DatabaseBatch& batch)
{
    DataStream key;
    key << record_type::VERSION;
    DataStream value;
    value << int32_t{CLIENT_VERSION};
    batch.WriteKey(std::move(key), std::move(value), /*overwrite=*/true);
}

// Whether this program may read the rest of the file.
WalletLoadStatus LoadVersionAndFlags(CWallet& wallet, DatabaseBatch& batch)
{
    if (const auto min_version = ReadNumber<int32_t>(batch, record_type::MIN_VERSION)) {
        // A file that asks for exactly the latest version is still read; without the record the
        // wallet keeps the version it has.
        if (*min_version > LATEST_WALLET_VERSION) return WalletLoadStatus::NEWER_VERSION;
        wallet.LoadMinVersion(*min_version);
    }
    const auto flags = ReadNumber<uint64_t>(batch, record_type::FLAGS);
    if (flags && !wallet.AcceptStoredFlags(*flags)) {
        wallet.WalletLogPrintf("Error reading wallet database: Unknown non-tolerable wallet flags found\n");
        return WalletLoadStatus::NEWER_VERSION;
    }
    if (wallet.IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        wallet.WalletLogPrintf(
            "Error: External signer wallet being loaded without external signer support compiled\n");
        return WalletLoadStatus::SIGNER_SUPPORT_MISSING;
    }
    return WalletLoadStatus::OK;
}

// Else nobody would miss them. In files of the newer kind SQLite itself finds a record's damaged name.
void MendRecordTypes(CWallet& wallet, DatabaseBatch& batch)
{
    // Collected first and changed afterwards, so the cursor is closed before a record is written
    // or deleted under it.
    std::vector<std::pair<DataStream, DataStream>> damaged;
    if (const auto cursor = batch.GetNewCursor()) {
        for (DataStream key, value; cursor->Next(key, value) == CursorStatus::Found; key = {}, value = {}) {
            if (!MeantRecordType(key).empty()) damaged.emplace_back(key, value);
        }
    }
    for (const auto& [key, value] : damaged) {
        const std::string_view type = MeantRecordType(key);
        DataStream mended;
        mended << type;
        // MeantRecordType offers types of the same length, so the size of the new type is also
        // where the rest of the old key starts: for "ckey" that is 1 + 4 = 5 bytes.
        mended.write(std::span{key}.subspan(mended.size()));
        // If a record already has the proper name, it wins and the damaged one stays. Deleting
        // comes after the write, so a failed write loses nothing.
        if (!batch.WriteKey(std::move(mended), DataStream{value}, /*overwrite=*/false)) continue;
        batch.DeleteKey(DataStream{key});
        wallet.WalletLogPrintf("Mended a record whose type was damaged: '%s'\n", type);
    }
}

// What was found beside the records' own contents.
struct NeededRepairs {
    std::vector<uint256> upgraded_txs;
    std::vector<uint256> damaged_txs;
    bool any_unordered{false};
};

WalletLoadStatus LoadGroups(CWallet& wallet, DatabaseBatch& batch, int last_client, NeededRepairs& repairs)
{
    WalletLoadStatus status = LoadVersionAndFlags(wallet, batch);
    if (status != WalletLoadStatus::OK) return status;

    // Comes before the loaders, which find records by type and would pass over a damaged one.
    if (wallet.IsLegacy()) MendRecordTypes(wallet, batch);
    status = LoadLegacyWalletRecords(wallet, batch, last_client);
    status = std::max(status, LoadDescriptorWalletRecords(wallet, batch, last_client));
    // Address book and transactions are not read after this, in contrast to the loaders' other
    // faults, which let the loading go on.
    if (status == WalletLoadStatus::UNRECOGNIZED_DESCRIPTOR) return status;

    status = std::max(status, LoadAddressBookRecords(wallet, batch));
    status = std::max(status, LoadTxRecords(wallet, batch, repairs.upgraded_txs, repairs.damaged_txs,
                                            repairs.any_unordered));
    status = std::max(status, LoadActiveSPKMs(wallet, batch));
    return std::max(status, LoadDecryptionKeys(wallet, batch));
}

WalletLoadStatus UpgradeKeyRecords(CWallet& wallet)
{
    WalletLoadStatus status = WalletLoadStatus::OK;
    // Both run even if the first throws; a throw from either is remembered as CORRUPTED.
    for (const auto upgrade : {&CWallet::UpgradeLegacyKeyMetadata, &CWallet::UpgradeDescriptorCaches}) {
        try {
            (wallet.*upgrade)();
        } catch (...) {
            status = WalletLoadStatus::CORRUPTED;
        }
    }
    return status;
}

// The wallet reads all blocks again, which may hold them, and does so once: what no block holds would have it
// read them at every start.
void ForgetDamagedTxs(const CWallet& wallet, const std::vector<uint256>& txids)
{
    if (txids.empty()) return;
    RunWithinTxn(wallet.Database(), "damaged transactions", [&](WalletBatch& batch) {
        // Stops at the first erase that fails and gives false, in which case the seen blocks are
        // not reset either.
        return std::ranges::all_of(txids, [&](const uint256& txid) { return batch.EraseTxRecord(txid); }) &&
               WriteSeenBlocks(batch, {});
    });
}

// False when a key could not be erased.
bool RemoveExtraneousMasterKeys(CWallet& wallet, WalletBatch& batch)
{
    // A master key is dropped only where no encrypted key could need it: private keys are disabled
    // and the wallet has no encrypted ones.
    if (!wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS) || !wallet.HasMasterKeys() ||
        wallet.HasCryptedKeys()) {
        return true;
    }
    wallet.WalletLogPrintf("Detected extraneous encryption keys in this wallet without private keys. "
                           "Removing extraneous encryption keys.\n");
    for (const auto& [id, key] : wallet.MasterKeys()) {
        if (batch.EraseMasterKeyRecord(id)) continue;
        wallet.WalletLogPrintf("Error: Unable to remove extraneous encryption key '%u'. Wallet corrupt.\n",
                               id);
        return false;
    }
    // Waits until the loop is over, which walks these very keys.
    wallet.ForgetMasterKeys();
    return true;
}

} // namespace

std::string_view MeantRecordType(const DataStream& key)
{
    // The text's length comes first.
    if (key.empty() || key.size() <= key[0]) return {};
    const std::string text{key.begin() + 1, key.begin() + 1 + key[0]};
    using namespace record_type;
    static constexpr std::array NEEDED{KEY,           CRYPTED_KEY, MASTER_KEY,
                                       REDEEM_SCRIPT, P2QR_KEY,    CRYPTED_P2QR_KEY,
                                       P2QR_MULTISIG, HD_CHAIN,    OLD_KEY};
    // Four bytes more, and "ckey" cannot be meant.
    const bool has_number = key.size() == 1 + text.size() + sizeof(uint32_t);
    std::string_view meant;
    for (const std::string_view type : NEEDED) {
        if (type.size() != text.size()) continue;
        const int different = CountDifferentBytes(type, text);
        // An intact type needs no mending. A type that reads "ckey" but is followed by a four-byte
        // number is not taken as intact, so the loop goes on and may find MASTER_KEY one byte
        // away.
        if (different == 0 && (type == MASTER_KEY || !has_number)) return {};
        // The first near type is kept, but the loop runs on, as a later exact match still gives
        // nothing.
        if (different == 1 && has_number == (type == MASTER_KEY) && meant.empty()) meant = type;
    }
    return meant;
}

WalletLoadStatus LoadWalletRecords(CWallet& wallet, WalletBatch& batch)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    DatabaseBatch& database = batch.Database();
    const auto stored_client = ReadNumber<int32_t>(database, record_type::VERSION);
    // Without the record the loaders are told the current version, while stored_client stays
    // empty, so the version still gets written below.
    const int last_client = stored_client.value_or(CLIENT_VERSION);
    wallet.WalletLogPrintf("Wallet file version = %d, last client version = %d\n", wallet.GetVersion(),
                           last_client);

    NeededRepairs repairs;
    WalletLoadStatus status;
    try {
        status = LoadGroups(wallet, database, last_client, repairs);
    } catch (...) {
        // Whatever a loader throws ends here, before the repairs below.
        return WalletLoadStatus::CORRUPTED;
    }
    // With other faults even the damaged transactions stay in the file.
    if (status == WalletLoadStatus::RESCAN_NEEDED || status == WalletLoadStatus::PARTIAL_READ) {
        ForgetDamagedTxs(wallet, repairs.damaged_txs);
    }
    // Otherwise a file with any fault stays as it is.
    if (status != WalletLoadStatus::OK) return status;

    for (const uint256& txid : repairs.upgraded_txs) batch.WriteTxRecord(*wallet.GetWalletTx(txid));
    if (stored_client != CLIENT_VERSION) WriteClientVersion(database);
    // The status is OK at this point, so nothing is lost by assigning it.
    if (repairs.any_unordered) status = wallet.AssignMissingOrderPositions();
    status = std::max(status, UpgradeKeyRecords(wallet));
    return RemoveExtraneousMasterKeys(wallet, batch) ? status : WalletLoadStatus::CORRUPTED;
}

RecordGroupResult LoadRecordsOfType(CWallet& wallet, DatabaseBatch& batch, std::string_view type,
                                    std::span<const unsigned char> prefix, const RecordLoadFn& load)
{
    DataStream full_prefix;
    full_prefix << type << prefix;
    const auto cursor = batch.GetNewCursorForPrefix(full_prefix);
    if (!cursor) {
        wallet.WalletLogPrintf("Error getting database cursor for '%s' records\n", type);
        return {.status = WalletLoadStatus::CORRUPTED};
    }

    RecordGroupResult result;
    DataStream key;
    DataStream value;
    std::string stored_type;
    while (true) {
        // The two streams are reused, so what the last callback left unread must go first.
        key.clear();
        value.clear();
        const CursorStatus found = cursor->Next(key, value);
        if (found == CursorStatus::Finished) return result;
        if (found == CursorStatus::Failed) {
            wallet.WalletLogPrintf("Error reading next '%s' record for wallet database\n", type);
            result.status = WalletLoadStatus::CORRUPTED;
            return result;
        }
        // Moves the key past its type, so the callback starts with what follows, such as a
        // descriptor id.
        key >> stored_type;
        FATAL_CHECK(stored_type == type);
        std::string error;
        // A faulty record does not end the walk: the worst status is kept and the record still
        // counts. An exception from the callback does end it and goes to the caller.
        const WalletLoadStatus status = load(wallet, key, value, error);
        if (status != WalletLoadStatus::OK) wallet.WalletLogPrintf("%s\n", error);
        result.status = std::max(result.status, status);
        ++result.records;
    }
}

RecordGroupResult LoadRecordsOfType(CWallet& wallet, DatabaseBatch& batch, std::string_view type,
                                    const RecordLoadFn& load)
{
    return LoadRecordsOfType(wallet, batch, type, {}, load);
}

} // namespace wallet
