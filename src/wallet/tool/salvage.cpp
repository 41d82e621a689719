#include "wallet/tool/salvage.h"

#include "system/files.h"
#include "util/clock.h"
#include "util/paths.h"
#include "wallet/db/bdb.h"
#include "wallet/db/bdb_environment.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/database.h"
#include "wallet/db/dummy_database.h"
#include "wallet/db/file_backup.h"
#include "wallet/record_loading.h"
#include "wallet/records/key_records.h"
#include "wallet/wallet.h"

#include <db_cxx.h>

#include <algorithm>
#include <ios>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

namespace fs = std::filesystem;

namespace wallet {

namespace {

using tinyformat::formatString;

using Bytes = DataStream::Storage;

void Warn(std::vector<bilingual_str>& warnings, const std::string& text)
{
    warnings.push_back(UntranslatedString(text));
}

WalletLoadStatus KeepRecord(CWallet&, DataStream&, DataStream&, std::string&) { return WalletLoadStatus::OK; }

// The flags of an old wallet may say that it has no keys.
WalletLoadStatus KeepDescriptorFlags(CWallet&, DataStream&, DataStream& value, std::string&)
{
    return ReadInteger<uint64_t>(value) & WALLET_FLAG_DESCRIPTORS ? WalletLoadStatus::OK
                                                                  : WalletLoadStatus::FAILED;
}

// Says whether a record is one to keep, by loading it into a wallet that nobody stores.
class RecordFilter
{
public:
    // True once for each key.
    bool Accepts(const Bytes& key, const Bytes& value)
    {
        DataStream key_stream{key};
        DataStream value_stream{value};
        std::string type;
        try {
            key_stream >> type;
        } catch (const std::ios_base::failure&) {
            // The file says something of itself, too.
            return false;
        }
        const auto loader = LOADERS.find(type);
        if (loader == LOADERS.end()) NoteLeftOut(type, value);
        if (loader == LOADERS.end() || m_kept.contains(key) || IsKeptEncrypted(type, key_stream))
            return false;
        std::string error;
        try {
            if (loader->second(m_wallet, key_stream, value_stream, error) == WalletLoadStatus::OK) {
                m_kept.insert(key);
                return true;
            }
        } catch (const std::ios_base::failure& failure) {
            error = failure.what();
        }
        if (type != record_type::FLAGS && !m_expects_remains)
            m_skipped.try_emplace(key,
                                  formatString("WARNING: WalletBatch::Recover skipping %s: %s", type, error));
        return false;
    }

    // From now on parts of records are of no matter.
    void ExpectRemains() { m_expects_remains = true; }

    // Whether the record leads to another one that is lost.
    bool IsOrphan(const Bytes& key, const Bytes& value) const
    {
        DataStream key_stream{key};
        DataStream value_stream{value};
        std::string type;
        key_stream >> type;
        if (type == record_type::HD_CHAIN) {
            HDChain chain;
            value_stream >> chain;
            return !m_wallet.LegacyDataKeyManager()->HasKey(chain.seed_id);
        }
        return (type == record_type::ACTIVE_EXTERNAL_SPK || type == record_type::ACTIVE_INTERNAL_SPK) &&
               !IsKept(record_type::DESCRIPTOR, value_stream);
    }

    // What a user may miss, as a list; empty when there was nothing.
    std::string LeftOut() const
    {
        std::string list;
        for (const std::string_view name : m_left_out) list.append(list.empty() ? "" : ", ").append(name);
        return list;
    }

    // Of the records that did not turn up anywhere else either.
    void AddWarnings(std::vector<bilingual_str>& warnings) const
    {
        for (const auto& [key, warning] : m_skipped) {
            if (!m_kept.contains(key)) Warn(warnings, warning);
        }
    }

private:
    using Loader = WalletLoadStatus (*)(CWallet&, DataStream&, DataStream&, std::string&);
    static inline const std::map<std::string_view, Loader> LOADERS{
        {record_type::KEY, LoadKeyRecord},
        {record_type::CRYPTED_KEY, LoadCryptedKeyRecord},
        {record_type::MASTER_KEY, LoadMasterKeyRecord},
        {record_type::REDEEM_SCRIPT, LoadRedeemScriptRecord},
        {record_type::HD_CHAIN, LoadHDChainRecord},
        {record_type::P2QR_KEY, LoadP2QRKeyRecord},
        {record_type::CRYPTED_P2QR_KEY, LoadCryptedP2QRKeyRecord},
        {record_type::P2QR_MULTISIG, LoadP2QRMultisigRecord},
        {record_type::FLAGS, KeepDescriptorFlags},
        {record_type::DESCRIPTOR, CheckDescriptorRecord},
        {record_type::DESCRIPTOR_KEY, CheckDescriptorKeyRecord},
        {record_type::DESCRIPTOR_CRYPTED_KEY, KeepRecord},
        {record_type::DESCRIPTOR_CACHE, CheckDescriptorCacheRecord},
        {record_type::DESCRIPTOR_LAST_HARDENED_CACHE, CheckDescriptorCacheRecord},
        {record_type::ACTIVE_EXTERNAL_SPK, KeepRecord},
        {record_type::ACTIVE_INTERNAL_SPK, KeepRecord},
    };

    void NoteLeftOut(std::string_view type, const Bytes& value)
    {
        if (type == record_type::TRANSACTION) m_left_out.insert("transactions");
        if (type == record_type::WATCHED_SCRIPT) m_left_out.insert("watched addresses");
        // An empty label is its length alone.
        if (type == record_type::NAME && value.size() > 1) m_left_out.insert("labels");
    }

    bool IsKept(std::string_view type, std::span<const unsigned char> rest) const
    {
        DataStream key;
        key << type;
        key.write(rest);
        return m_kept.contains(Bytes{key.begin(), key.end()});
    }
    // Then an older record must not bring its plain key back.
    bool IsKeptEncrypted(std::string_view type, const DataStream& rest) const
    {
        return (type == record_type::KEY && IsKept(record_type::CRYPTED_KEY, rest)) ||
               (type == record_type::P2QR_KEY && IsKept(record_type::CRYPTED_P2QR_KEY, rest)) ||
               (type == record_type::DESCRIPTOR_KEY && IsKept(record_type::DESCRIPTOR_CRYPTED_KEY, rest));
    }

    CWallet m_wallet{/*chain=*/nullptr, "", std::make_unique<DummyDatabase>()};
    std::set<Bytes> m_kept;
    std::map<Bytes, std::string> m_skipped;
    bool m_expects_remains{false};
    std::set<std::string_view> m_left_out;
};

struct SalvagedRecords {
    std::vector<std::pair<Bytes, Bytes>> kept;
    std::string left_out;
    bool found_any{false};
    bool file_is_sound{false};
};

// Not with the library's own salvage, which a damaged file can keep in circles for ever.
SalvagedRecords ReadDamagedFile(const fs::path& file, std::vector<bilingual_str>& warnings)
{
    SalvagedRecords records;
    RecordFilter filter;
    const auto visit = [&](const Bytes& key, const Bytes& value) {
        records.found_any = true;
        if (filter.Accepts(key, value)) records.kept.emplace_back(key, value);
    };
    // What the wallet had last comes first.
    records.file_is_sound = VisitRecordsOfDamagedFile(file, /*unlisted=*/false, visit) && HasSoundTrees(file);
    // What a sound file does not list was moved or deleted, and partly written over.
    if (records.file_is_sound) filter.ExpectRemains();
    records.left_out = filter.LeftOut();
    VisitRecordsOfDamagedFile(file, /*unlisted=*/true, visit);
    std::erase_if(records.kept, [&](const auto& record) {
        if (!filter.IsOrphan(record.first, record.second)) return false;
        Warn(warnings,
             "WARNING: The source of new addresses is lost in part. Old addresses are not concerned.");
        return true;
    });
    filter.AddWarnings(warnings);
    return records;
}

Dbt Wrap(const Bytes& bytes)
{
    return {const_cast<unsigned char*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
}

bool StoreRecords(Db& db, const SalvagedRecords& records)
{
    return std::ranges::all_of(records.kept, [&db](const auto& record) {
        Dbt key = Wrap(record.first);
        Dbt value = Wrap(record.second);
        return db.put(nullptr, &key, &value, DB_NOOVERWRITE) == 0;
    });
}

// At every moment the file's name leads to the old contents or to the new ones.
bool ReplaceKeepingBackup(const fs::path& replacement, const fs::path& file, const fs::path& backup)
{
    std::error_code error;
    fs::create_hard_link(file, backup, error);
    if (error == std::errc::file_exists) return false;
    // Not every file system has hard links.
    if (error && !BackUpDataFile(file, backup, backup.filename())) return false;
    SyncDirectoryEntry(file.parent_path());
    if (RenameReplacing(replacement, file)) return true;
    fs::remove(backup, error);
    return false;
}

// An error means that the file is as it was.
bool SalvageFile(const fs::path& file, bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    const std::string name = PathToUtf8String(file);
    const SalvagedRecords records = ReadDamagedFile(file, warnings);
    if (!records.file_is_sound)
        Warn(warnings, "Salvage: Database salvage found errors, all data may not be recoverable.");
    if (!records.found_any) {
        error = UntranslatedString(formatString("Salvage(aggressive) found no records in %s.", name));
        return false;
    }

    const std::string salvaged = name + ".salvaged";
    const std::string backup = formatString("%s.%d.bak", name, GetMockableTimeSeconds());
    std::string failure;
    if (!WriteNewBerkeleyFile(PathFromUtf8String(salvaged), /*swap_byte_order=*/false,
                              [&records](Db& db) { return StoreRecords(db, records); })) {
        failure = formatString("Cannot create database file %s", salvaged);
    } else if (!ReplaceKeepingBackup(PathFromUtf8String(salvaged), file, PathFromUtf8String(backup))) {
        failure = formatString("Failed to rename %s to %s", name, backup);
    } else {
        if (!records.left_out.empty()) {
            Warn(warnings,
                 formatString("Only keys and scripts were saved. These are left out: %s. "
                              "\"rescanblockchain\" finds transactions again; the rest is still in %s",
                              records.left_out, backup));
        }
        return records.file_is_sound;
    }
    std::error_code ignored;
    fs::remove(PathFromUtf8String(salvaged), ignored);
    error = UntranslatedString(formatString("%s. The keys are still in %s", failure, name));
    return false;
}

} // namespace

bool SalvageWalletDatabase(const ArgsManager& args, const fs::path& wallet_path, bilingual_str& error,
                           std::vector<bilingual_str>& warnings)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    options.must_exist = true;
    options.required_format = WalletFileFormat::Berkeley;
    const fs::path data_file = BerkeleyDataFilePath(wallet_path);
    if (!IsBDBFile(data_file)) {
        // Says what is there instead.
        WalletDatabaseStatus status;
        OpenWalletDatabase(wallet_path, options, status, error);
        return false;
    }

    // The environment alone: as a wallet's database the file would be opened, and a damaged one refused.
    const UniqueLock lock{g_bdb_mutex};
    const auto environment = AcquireBerkeleyEnvironment(data_file.parent_path(), options.shared_memory);
    if (!environment->Open(error)) return false;
    const bool complete = SalvageFile(data_file, error, warnings);
    // The old file may need its log; the new one has none.
    if (error.untranslated.empty()) {
        environment->Flush(/*shutdown=*/true);
    } else {
        environment->Close();
    }
    return complete;
}

} // namespace wallet
