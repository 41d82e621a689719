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

// What the library tells of a damaged file, line by line.
struct SalvagedLines {
    std::vector<Bytes> lines;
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

// Keys and values after a head, which is missing when the file's first pages are damaged.
SalvagedLines ParseSalvageOutput(std::string_view text)
{
    constexpr std::string_view HEAD_END = "HEADER=END\n";
    constexpr std::string_view DATA_END = "DATA=END";
    if (const size_t head_end = text.find(HEAD_END); head_end != text.npos)
        text.remove_prefix(head_end + HEAD_END.size());

    SalvagedLines found;
    while (const auto line = TakeLine(text)) {
        if (*line == DATA_END) {
            found.complete = true;
            break;
        }
        found.lines.push_back(ParseLine(*line));
    }
    return found;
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
        m_skipped.try_emplace(key,
                              formatString("WARNING: WalletBatch::Recover skipping %s: %s", type, error));
        return false;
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
        {record_type::HD_CHAIN, LoadHDChainRecord},
        {record_type::P2QR_KEY, LoadP2QRKeyRecord},
        {record_type::CRYPTED_P2QR_KEY, LoadCryptedP2QRKeyRecord},
        {record_type::P2QR_MULTISIG, LoadP2QRMultisigRecord},
    };

    // Then an older record must not bring its plain key back.
    bool IsKeptEncrypted(std::string_view type, const DataStream& rest) const
    {
        if (type != record_type::KEY && type != record_type::P2QR_KEY) return false;
        DataStream key;
        key << (type == record_type::KEY ? record_type::CRYPTED_KEY : record_type::CRYPTED_P2QR_KEY);
        key.write({rest.data(), rest.size()});
        return m_kept.contains(Bytes{key.begin(), key.end()});
    }

    CWallet m_wallet{/*chain=*/nullptr, "", std::make_unique<DummyDatabase>()};
    std::set<Bytes> m_kept;
    std::map<Bytes, std::string> m_skipped;
};

Dbt Wrap(const Bytes& bytes)
{
    return {const_cast<unsigned char*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
}

// False when a record, or all of them, may not have reached the file.
bool StoreRecords(BerkeleyEnvironment& environment, Db& db, const SalvagedLines& sound,
                  const SalvagedLines& scattered, std::vector<bilingual_str>& warnings)
{
    DbTxn* txn = environment.BeginTxn(DB_TXN_WRITE_NOSYNC);
    if (!txn) return false;
    bool stored = true;
    RecordFilter filter;
    const auto store = [&](const std::vector<Bytes>& lines, size_t step) {
        for (size_t i = 0; i + 1 < lines.size(); i += step) {
            if (!filter.Accepts(lines[i], lines[i + 1])) continue;
            Dbt key = Wrap(lines[i]);
            Dbt value = Wrap(lines[i + 1]);
            if (db.put(txn, &key, &value, DB_NOOVERWRITE) != 0) stored = false;
        }
    };
    store(sound.lines, 2);
    // Strays among them move keys and values out of step.
    store(scattered.lines, 1);
    filter.AddWarnings(warnings);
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

    int result = 0;
    const auto read_backup = [&](uint32_t flags) {
        SalvageOutput output;
        result = Db{&environment.Handle(), 0}.verify(backup.c_str(), nullptr, &output, flags);
        return ParseSalvageOutput(output.view());
    };
    // First what the pages list, as the wallet has it now; then whatever else lies in them, also of old.
    const SalvagedLines sound = read_backup(DB_SALVAGE);
    const SalvagedLines scattered = read_backup(DB_SALVAGE | DB_AGGRESSIVE);
    if (result == DB_VERIFY_BAD) {
        Warn(warnings, "Salvage: Database salvage found errors, all data may not be recoverable.");
    } else if (result != 0) {
        error = UntranslatedString(formatString("Salvage: Database salvage failed with result %d.", result));
        return false;
    }
    if (sound.lines.size() % 2 != 0)
        Warn(warnings, "Salvage: WARNING: Number of keys in data does not match number of values.");
    if (!scattered.complete)
        Warn(warnings, "Salvage: WARNING: Unexpected end of file while reading salvage output.");
    if (scattered.lines.size() < 2) {
        error = UntranslatedString(formatString("Salvage(aggressive) found no records in %s.", backup));
        return false;
    }

    Db db{&environment.Handle(), 0};
    if (db.open(nullptr, file.c_str(), "main", DB_BTREE, DB_CREATE | DB_AUTO_COMMIT, 0) != 0) {
        db.close(0);
        error = UntranslatedString(formatString("Cannot create database file %s", file));
        return false;
    }
    const bool stored = StoreRecords(environment, db, sound, scattered, warnings);
    return db.close(0) == 0 && stored && scattered.complete && result == 0;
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
