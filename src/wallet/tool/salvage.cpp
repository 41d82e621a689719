#include "wallet/tool/salvage.h"

#include "util/clock.h"
#include "util/hex.h"
#include "util/paths.h"
#include "wallet/db/bdb_environment.h"
#include "wallet/db/database.h"
#include "wallet/db/dummy_database.h"
#include "wallet/record_loading.h"
#include "wallet/records/key_records.h"
#include "wallet/wallet.h"

#include <db_cxx.h>

#include <ios>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>

namespace fs = std::filesystem;

namespace wallet {

namespace {

using tinyformat::formatString;

// Private keys pass through it.
using SalvageOutput = std::basic_ostringstream<char, std::char_traits<char>, cleansing_allocator<char>>;
using Bytes = std::vector<unsigned char, cleansing_allocator<unsigned char>>;

struct SalvagedRecord {
    Bytes key;
    Bytes value;
};

struct SalvagedRecords {
    std::vector<SalvagedRecord> records;
    bool complete{false};
};

void Warn(std::vector<bilingual_str>& warnings, const std::string& text)
{
    warnings.push_back(UntranslatedString(text));
}

// The next line of the text, which it leaves; none at the end.
std::optional<std::string_view> TakeLine(std::string_view& text)
{
    if (text.empty()) return std::nullopt;
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    return line;
}

Bytes ParseLine(std::string_view line)
{
    std::vector<unsigned char> parsed = ParseHexBytes(line);
    Bytes bytes{parsed.begin(), parsed.end()};
    CleanseMemory(parsed.data(), parsed.size());
    return bytes;
}

// Lines with keys and values by turns, after a head that is missing when the file's first pages are damaged.
SalvagedRecords ParseSalvageOutput(std::string_view text, std::vector<bilingual_str>& warnings)
{
    constexpr std::string_view HEAD_END = "HEADER=END\n";
    constexpr std::string_view DATA_END = "DATA=END";
    if (const size_t head_end = text.find(HEAD_END); head_end != text.npos)
        text.remove_prefix(head_end + HEAD_END.size());

    SalvagedRecords found;
    while (const auto key = TakeLine(text)) {
        if (*key == DATA_END) {
            found.complete = true;
            return found;
        }
        const auto value = TakeLine(text);
        if (!value) break;
        if (*value == DATA_END) {
            Warn(warnings, "Salvage: WARNING: Number of keys in data does not match number of values.");
            break;
        }
        found.records.push_back({ParseLine(*key), ParseLine(*value)});
    }
    Warn(warnings, "Salvage: WARNING: Unexpected end of file while reading salvage output.");
    return found;
}

// Says whether a record is one to keep, by loading it into a wallet that nobody stores.
class RecordFilter
{
public:
    bool Accepts(const SalvagedRecord& record, std::vector<bilingual_str>& warnings)
    {
        DataStream key{record.key};
        DataStream value{record.value};
        std::string type;
        try {
            key >> type;
        } catch (const std::ios_base::failure&) {
            // The file says something of itself, too.
            return false;
        }
        if (type == record_type::P2QR_KEY || type == record_type::CRYPTED_P2QR_KEY)
            m_p2qr_programs.emplace(key.begin(), key.end());
        const auto loader = LOADERS.find(type);
        if (loader == LOADERS.end()) return false;
        std::string error;
        if (loader->second(m_wallet, key, value, error) == WalletLoadStatus::OK) return true;
        Warn(warnings, formatString("WARNING: WalletBatch::Recover skipping %s: %s", type, error));
        return false;
    }

    size_t P2QRKeys() const { return m_p2qr_programs.size(); }

private:
    using Loader = WalletLoadStatus (*)(CWallet&, DataStream&, DataStream&, std::string&);
    static inline const std::map<std::string_view, Loader> LOADERS{
        {record_type::KEY, LoadKeyRecord},
        {record_type::CRYPTED_KEY, LoadCryptedKeyRecord},
        {record_type::MASTER_KEY, LoadMasterKeyRecord},
        {record_type::HD_CHAIN, LoadHDChainRecord},
    };

    CWallet m_wallet{/*chain=*/nullptr, "", std::make_unique<DummyDatabase>()};
    // Of the keys that came by and were not kept. Pages that the file no longer uses show some again.
    std::set<std::vector<unsigned char>> m_p2qr_programs;
};

Dbt Wrap(const Bytes& bytes)
{
    return {const_cast<unsigned char*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
}

// False when a record, or all of them, may not have reached the file.
bool StoreRecords(BerkeleyEnvironment& environment, Db& db, const std::vector<SalvagedRecord>& records,
                  std::vector<bilingual_str>& warnings)
{
    DbTxn* txn = environment.BeginTxn(DB_TXN_WRITE_NOSYNC);
    if (!txn) return false;
    bool stored = true;
    RecordFilter filter;
    for (const SalvagedRecord& record : records) {
        if (!filter.Accepts(record, warnings)) continue;
        Dbt key = Wrap(record.key);
        Dbt value = Wrap(record.value);
        const int result = db.put(txn, &key, &value, DB_NOOVERWRITE);
        if (result != 0 && result != DB_KEYEXIST) stored = false;
    }
    if (filter.P2QRKeys() > 0) {
        Warn(warnings, formatString("Salvage: WARNING: %d ZEMT P2QR keys were not recovered. They are in the "
                                    "backup of the old file alone.",
                                    filter.P2QRKeys()));
    }
    return txn->commit(0) == 0 && stored;
}

bool SalvageFile(BerkeleyEnvironment& environment, const std::string& file, bilingual_str& error,
                 std::vector<bilingual_str>& warnings)
{
    const std::string backup = formatString("%s.%d.bak", file, GetMockableTimeSeconds());
    if (environment.Handle().dbrename(nullptr, file.c_str(), nullptr, backup.c_str(), DB_AUTO_COMMIT) != 0) {
        error = UntranslatedString(formatString("Failed to rename %s to %s", file, backup));
        return false;
    }

    SalvageOutput output;
    const int result =
        Db{&environment.Handle(), 0}.verify(backup.c_str(), nullptr, &output, DB_SALVAGE | DB_AGGRESSIVE);
    if (result == DB_VERIFY_BAD) {
        Warn(warnings, "Salvage: Database salvage found errors, all data may not be recoverable.");
    } else if (result != 0) {
        error = UntranslatedString(formatString("Salvage: Database salvage failed with result %d.", result));
        return false;
    }
    const SalvagedRecords salvaged = ParseSalvageOutput(output.view(), warnings);
    if (salvaged.records.empty()) {
        error = UntranslatedString(formatString("Salvage(aggressive) found no records in %s.", backup));
        return false;
    }

    Db db{&environment.Handle(), 0};
    if (db.open(nullptr, file.c_str(), "main", DB_BTREE, DB_CREATE | DB_AUTO_COMMIT, 0) != 0) {
        db.close(0);
        error = UntranslatedString(formatString("Cannot create database file %s", file));
        return false;
    }
    const bool stored = StoreRecords(environment, db, salvaged.records, warnings);
    return db.close(0) == 0 && stored && salvaged.complete && result == 0;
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
    const bool complete = SalvageFile(*environment, PathToUtf8String(data_file), error, warnings);
    const bool detached = environment->CheckpointAndResetLsn(data_file.filename());
    environment->Flush(/*shutdown=*/true);
    return complete && detached;
}

} // namespace wallet
