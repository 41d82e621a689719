/*
 * Writes the records of a wallet database to a text file and builds a new wallet from such a file.
 * Both directions share one layout: a line with magic and version, a line with the format, one
 * line of hex key and value for each record, and a checksum. LineHasher takes in the lines before
 * the checksum as they are written or read, so both sides must feed it the same lines in the same
 * order. Reading gathers the records in one database transaction, committed only when the checksum
 * agrees.
 */
#include "wallet/tool/dump_file.h"

#include "common/args.h"
#include "serialize/hash.h"
#include "system/files.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/paths.h"
#include "util/text.h"
#include "wallet/record_loading.h"
#include "wallet/tool/tool_wallet.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"
#include "wallet/wallet_opening.h"

#include <cstdio>
#include <fstream>
#include <memory>
#include <optional>
#include <string_view>
#include <system_error>
#include <utility>

namespace fs = std::filesystem;
using tinyformat::formatBilingual;

namespace wallet {

namespace {

constexpr std::string_view DUMP_MAGIC = "QUORVANE_CORE_WALLET_DUMP";
// ReadHead's message spells out version 1 in its text, so the two must change together.
constexpr uint32_t DUMP_VERSION = 1;

bilingual_str Text(TranslatableText text) { return TranslatedLiteralToBilingual(text); }

// The lines' checksum, as far as they have passed.
class LineHasher
{
public:
    // Hashes the line as rebuilt, not the raw bytes of the file: "ab" and "cd" count as the six
    // bytes of "ab,cd" and a line feed. A carriage return that ReadLine drops therefore does not
    // alter the checksum.
    void Add(std::string_view first, std::string_view second)
    {
        for (const std::string_view text : {first, std::string_view{","}, second, std::string_view{"\n"}}) {
            m_hasher.write(AsBytes(text.data(), text.size()));
        }
    }
    uint256 Checksum() { return m_hasher.DoubleSha256(); }

private:
    HashingWriter m_hasher;
};

// ---- Writing ----

// A file that was not there before, and goes again unless it is finished.
class DumpWriter
{
public:
    // Mode "wx" fails when the file exists, so one that has appeared since the caller looked is
    // neither overwritten nor, with `m_file` null, removed by the destructor.
    explicit DumpWriter(fs::path path) : m_path{std::move(path)}, m_file{OpenFileAtPath(m_path, "wx")} {}
    // An open file here means that Finish was not reached or gave up early. Each early return of
    // WriteWalletDumpFile thus clears away the partial dump.
    ~DumpWriter()
    {
        if (!m_file) return;
        std::fclose(m_file);
        std::error_code ignored;
        fs::remove(m_path, ignored);
    }
    // A copy would close and remove the same file a second time.
    DumpWriter(const DumpWriter&) = delete;
    DumpWriter& operator=(const DumpWriter&) = delete;

    // Must be asked before the first line is written, since Print hands `m_file` on without a
    // test.
    bool IsOpen() const { return m_file != nullptr; }

    void WriteLine(std::string_view first, std::string_view second)
    {
        m_hasher.Add(first, second);
        Print(first, second);
    }
    // False when anything could not be written.
    bool Finish()
    {
        // Goes through Print and not WriteLine, because the checksum covers only the lines before
        // it.
        Print("checksum", BytesToHex(m_hasher.Checksum()));
        // Print ignores the results of its writes. The stream remembers a failure, so this one
        // test speaks for all lines.
        if (std::ferror(m_file) != 0 || !FileCommit(m_file)) return false;
        SyncDirectoryEntry(m_path.parent_path());
        // Clearing `m_file` tells the destructor that the file is finished and must stay. Closing
        // can still fail, so its result counts too.
        return std::fclose(std::exchange(m_file, nullptr)) == 0;
    }

private:
    void Print(std::string_view first, std::string_view second)
    {
        std::fwrite(first.data(), 1, first.size(), m_file);
        std::fputc(',', m_file);
        std::fwrite(second.data(), 1, second.size(), m_file);
        std::fputc('\n', m_file);
    }

    const fs::path m_path;
    std::FILE* m_file;
    LineHasher m_hasher;
};

// False when the database failed.
bool WriteRecords(DatabaseCursor& cursor, DumpWriter& writer)
{
    DataStream key;
    DataStream value;
    while (true) {
        // Both streams are reused, so what the last record left must go first.
        key.clear();
        value.clear();
        const CursorStatus status = cursor.Next(key, value);
        // The end of the records is a success; any other status than a found record is a failure.
        if (status != CursorStatus::Found) return status == CursorStatus::Finished;
        writer.WriteLine(BytesToHex(key), BytesToHex(value));
    }
}

// ---- Reading ----

struct DumpLine {
    std::string first;
    std::string second;
};

// The first text ends at the next comma, wherever that stands.
bool ReadLine(std::istream& file, DumpLine& line)
{
    // False only once an earlier read has hit the end or failed. After a final line feed one more
    // call still succeeds and gives two empty texts.
    if (!file.good()) return false;
    line = {};
    // For "ab,cd" this gives "ab" and "cd". A line without a comma runs on into the next: "ab", a
    // line feed and "cd,ef" give a first text that holds the line feed, which then fails as hex.
    std::getline(file, line.first, ',');
    std::getline(file, line.second);
    // The file is opened as binary, so the carriage return of a dump saved with Windows line ends
    // is still there.
    if (line.second.ends_with('\r')) line.second.pop_back();
    return true;
}

std::optional<std::vector<unsigned char>> ParseRecordHex(const std::string& text)
{
    // The parser skips blanks, which the length gives away: "6a 6b" yields two bytes, but twice
    // two is 4 and the text has 5 characters, so it is refused.
    auto bytes = TryParseHexBytes<unsigned char>(text);
    // No blanks between the digits.
    if (bytes && bytes->size() * 2 != text.size()) bytes.reset();
    return bytes;
}

std::optional<WalletFileFormat> ParseFormat(std::string_view text)
{
    if (text == "bdb") return WalletFileFormat::Berkeley;
    if (text == "sqlite") return WalletFileFormat::Sqlite;
    if (text == "bdb_swap") return WalletFileFormat::BerkeleySwapped;
    return std::nullopt;
}

// Reads the two lines before the records. Gives the format that the file names.
std::optional<std::string> ReadHead(std::istream& file, LineHasher& hasher, bilingual_str& error)
{
    DumpLine line;
    // The result can be ignored. From an empty file or one that did not open, the line stays empty
    // and fails the comparison below.
    ReadLine(file, line);
    if (line.first != DUMP_MAGIC) {
        error = formatBilingual(
            Tr("Error: Dumpfile identifier record is incorrect. Got \"%s\", expected \"%s\"."), line.first,
            DUMP_MAGIC);
        return std::nullopt;
    }
    uint32_t version;
    if (!ParseDecimalU32(line.second, &version)) {
        error = formatBilingual(Tr("Error: Unable to parse version %u as a uint32_t"), line.second);
        return std::nullopt;
    }
    if (version != DUMP_VERSION) {
        error =
            formatBilingual(Tr("Error: Dumpfile version is not supported. This version of quorvane-wallet "
                               "only supports version 1 dumpfiles. Got dumpfile with version %s"),
                            line.second);
        return std::nullopt;
    }
    hasher.Add(line.first, line.second);

    // ReadLine leaves the line alone when nothing is left to read. Emptied here, a file that ends
    // after its first line is reported with an empty name and not with the magic.
    line = {};
    ReadLine(file, line);
    if (line.first != "format") {
        error = formatBilingual(
            Tr("Error: Dumpfile format record is incorrect. Got \"%s\", expected \"format\"."), line.first);
        return std::nullopt;
    }
    hasher.Add(line.first, line.second);
    return line.second;
}

// The option wins over the format in the dump, which is only its default. A dump that names
// "sqlite", read with -format=bdb, gives bdb and a warning. An empty choice or an unknown name is
// an error.
std::optional<WalletFileFormat> ChooseFormat(const ArgsManager& args, const std::string& dumped_format,
                                             bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    const std::string wanted = args.OptionString("-format", dumped_format);
    if (wanted.empty()) {
        error = Text(Tr("No wallet file format provided. To use createfromdump, -format=<format> must be "
                        "provided."));
        return std::nullopt;
    }
    const std::optional<WalletFileFormat> format = ParseFormat(wanted);
    if (!format) {
        error = formatBilingual(
            Tr("Unknown wallet file format \"%s\" provided. Please provide one of \"bdb\" or \"sqlite\"."),
            wanted);
    } else if (wanted != dumped_format) {
        warnings.push_back(formatBilingual(
            Tr("Warning: Dumpfile wallet format \"%s\" does not match command line specified format \"%s\"."),
            dumped_format, wanted));
    }
    return format;
}

// Copies the records into the batch's transaction. False when the file does not hold what it promises.
bool CopyRecords(std::istream& file, LineHasher& hasher, DatabaseBatch& batch, bilingual_str& error)
{
    DumpLine line;
    while (ReadLine(file, line)) {
        // Leaves before the hashing, as the writer does not hash this line either. Whatever
        // follows it is not read.
        if (line.first == "checksum") break;
        // Hashed before the test for empty texts, so a line that is passed over still counts in
        // the checksum, as it did when written.
        hasher.Add(line.first, line.second);
        if (line.first.empty() || line.second.empty()) continue;
        const auto key = ParseRecordHex(line.first);
        if (!key) {
            error = formatBilingual(Tr("Error: Got key that was not hex: %s"), line.first);
            return false;
        }
        const auto value = ParseRecordHex(line.second);
        if (!value) {
            error = formatBilingual(Tr("Error: Got value that was not hex: %s"), line.second);
            return false;
        }
        // A key that the new wallet already holds, or that the file repeats, takes the later value
        // instead of failing.
        if (!batch.WriteKey(DataStream{*key}, DataStream{*value}, /*overwrite=*/true)) {
            error = Text(Tr("Error: Unable to write record to new wallet"));
            return false;
        }
    }

    // Stays null when the file ends without a checksum line, and so leads to the missing checksum
    // error below.
    uint256 expected;
    if (line.first == "checksum") {
        const std::vector<unsigned char> bytes = ParseHexBytes(line.second);
        if (bytes.size() != uint256::size()) {
            error = UntranslatedString("Error: Checksum is not the correct size");
            return false;
        }
        expected = uint256{bytes};
    }
    if (expected.IsNull()) {
        error = Text(Tr("Error: Missing checksum"));
        return false;
    }
    const uint256 computed = hasher.Checksum();
    if (computed == expected) return true;
    error = formatBilingual(Tr("Error: Dumpfile checksum does not match. Computed %s, expected %s"),
                            BytesToHex(computed), BytesToHex(expected));
    return false;
}

// The checksum is known only at the end of the file, when all the records have already been
// written to the batch. The transaction makes that harmless: on a mismatch, or a bad line halfway,
// the abort drops them all. The wallet's mutex is held throughout.
bool FillWallet(CWallet& wallet, std::istream& file, LineHasher& hasher, bilingual_str& error)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const auto batch = wallet.Database().NewBatch();
    if (!batch->TxnBegin()) {
        error = Text(Tr("Error: Unable to write record to new wallet"));
        return false;
    }
    if (!CopyRecords(file, hasher, *batch, error)) {
        batch->TxnAbort();
        return false;
    }
    if (batch->TxnCommit()) return true;
    error = Text(Tr("Error: Unable to write record to new wallet"));
    return false;
}

} // namespace

bool WriteWalletDumpFile(const ArgsManager& args, WalletDatabase& database, bilingual_str& error)
{
    const std::string file_name = args.OptionString("-dumpfile", "");
    if (file_name.empty()) {
        error = Text(Tr("No dump file provided. To use dump, -dumpfile=<filename> must be provided."));
        return false;
    }
    const fs::path path = fs::absolute(PathFromUtf8String(file_name));
    if (fs::exists(path)) {
        error =
            formatBilingual(Tr("File %s already exists. If you are sure this is what you want, move it out "
                               "of the way first."),
                            PathToUtf8String(path));
        return false;
    }
    // From here on each return before a successful Finish makes the writer's destructor remove the
    // file.
    DumpWriter writer{path};
    if (!writer.IsOpen()) {
        error = formatBilingual(Tr("Unable to open %s for writing"), PathToUtf8String(path));
        return false;
    }

    const auto batch = database.NewBatch();
    const auto cursor = batch->GetNewCursor();
    if (!cursor) {
        error = Text(Tr("Error: Couldn't create cursor into database"));
        return false;
    }
    const std::string format = database.FormatName();
    writer.WriteLine(DUMP_MAGIC, std::to_string(DUMP_VERSION));
    // A Berkeley file opened by the read-only reader calls itself "bdb_ro", a name that
    // ParseFormat does not know. It is written as "bdb" so that the dump can be read back.
    writer.WriteLine("format", format == "bdb_ro" ? "bdb" : format);
    if (!WriteRecords(*cursor, writer)) {
        error = Text(Tr("Error reading next record from wallet database"));
        return false;
    }
    if (writer.Finish()) return true;
    error = formatBilingual(Tr("Error: Unable to write to %s"), PathToUtf8String(path));
    return false;
}

bool CreateWalletFromDumpFile(const ArgsManager& args, const std::string& name, const fs::path& wallet_path,
                              bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    const std::string file_name = args.OptionString("-dumpfile", "");
    if (file_name.empty()) {
        error =
            Text(Tr("No dump file provided. To use createfromdump, -dumpfile=<filename> must be provided."));
        return false;
    }
    const fs::path path = fs::absolute(PathFromUtf8String(file_name));
    if (!fs::exists(path)) {
        error = formatBilingual(Tr("Dump file %s does not exist."), PathToUtf8String(path));
        return false;
    }
    std::ifstream file{path, std::ios::binary};
    LineHasher hasher;
    // The head and the format are settled before anything is created, so a file that is no dump
    // leaves no wallet behind.
    const std::optional<std::string> dumped_format = ReadHead(file, hasher, error);
    if (!dumped_format) return false;
    const std::optional<WalletFileFormat> format = ChooseFormat(args, *dumped_format, error, warnings);
    if (!format) return false;

    const NewWalletFiles new_files{wallet_path};
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    // Set after the arguments are read, so that they cannot turn it off: a dump goes only into a
    // new wallet.
    options.must_create = true;
    options.required_format = format;
    WalletDatabaseStatus status;
    auto database = OpenWalletDatabase(wallet_path, options, status, error);
    if (!database) return false;

    WalletRef wallet = NewToolWallet(name, std::move(database));
    const bool loaded = ReadWalletFile(*wallet) == WalletLoadStatus::OK;
    if (!loaded) error = formatBilingual(Tr("Error creating %s"), name);
    // Filled only when the fresh wallet could be read. The stream stands just after the head by
    // now, and the hasher has already taken in those two lines.
    const bool filled = loaded && FillWallet(*wallet, file, hasher, error);
    // Let go before the files are removed, so that this reference does not keep the database open
    // while they are deleted.
    wallet.reset();
    if (!filled) new_files.Remove();
    return filled;
}

} // namespace wallet
