/*
 * Wraps a LevelDB database: opens or wipes it, reads, writes in batches and walks it with cursors.
 * The templates in the header serialize keys and values and pass them on as bytes. Values are
 * XORed in PutImpl on their way in, and again in Read and PlainValueBytes on their way out; keys
 * are stored as they are. The constructor opens the database first and then loads the XOR key,
 * which must be settled before other values are read or written. Failures in opening, reading,
 * writing and moving a cursor go through HandleError, which throws.
 */
#include "storage/key_value_database.h"

#include "logging/logger.h"
#include "system/files.h"
#include "system/random.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/paths.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <system_error>
#include <utility>

#include <leveldb/cache.h>
#include <leveldb/db.h>
#include <leveldb/env.h>
#include <leveldb/filter_policy.h>
#include <leveldb/helpers/memenv.h>
#include <leveldb/iterator.h>
#include <leveldb/options.h>
#include <leveldb/write_batch.h>

namespace {

constexpr size_t OBFUSCATION_KEY_BYTES = 8;
// Begins with a zero byte, so that no key of a user of the database can be the same.
const std::string OBFUSCATION_KEY_RECORD{"\0obfuscate_key", 14};
constexpr size_t MAX_TABLE_BYTES = 32 << 20;
constexpr int BLOOM_BITS_PER_KEY = 10;

// Borrows the bytes, which must outlive the slice.
leveldb::Slice ToSlice(std::span<const unsigned char> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

std::span<const unsigned char> ToBytes(const leveldb::Slice& slice)
{
    return {reinterpret_cast<const unsigned char*>(slice.data()), slice.size()};
}

// Brings LevelDB's own messages into the debug log, one line each.
class CQuorvaneLevelDBLogger : public leveldb::Logger
{
public:
    void Logv(const char* format, std::va_list arguments) override
    {
        if (!ShouldLogCategory(LogCategory::LEVELDB, LogLevel::Debug)) return;
        std::array<char, 500> short_buffer;
        std::va_list copy;
        // Formatting uses up an argument list, and the long buffer may need it a second time.
        va_copy(copy, arguments);
        const int length = std::vsnprintf(short_buffer.data(), short_buffer.size(), format, copy);
        va_end(copy);
        // The length is the one that the whole text needs, without its closing zero: 499
        // characters fit, 500 do not.
        if (length >= 0 && size_t(length) < short_buffer.size()) {
            LogLine({short_buffer.data(), size_t(length)});
            return;
        }
        // The second attempt cuts the text off at 29,999 characters.
        std::vector<char> long_buffer(30'000);
        std::vsnprintf(long_buffer.data(), long_buffer.size(), format, arguments);
        LogLine(long_buffer.data());
    }

private:
    static void LogLine(std::string_view text)
    {
        if (text.ends_with('\n')) text.remove_suffix(1);
        LOG_DEBUG(LogCategory::LEVELDB, "%s\n", text);
    }
};

// A removal that is cut off leaves an empty database: without the logs and this one file the others count for
// nothing.
void ForgetContents(const std::filesystem::path& path, leveldb::Env& environment)
{
    leveldb::FileLock* lock = nullptr;
    // The lock is refused while another process has the database open, and when the folder is
    // missing. Nothing is removed here then, and the result is left to DestroyDB.
    if (!environment.LockFile(PathToUtf8String(path / "LOCK"), &lock).ok()) return;
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator{path, ignored}) {
        if (file.path().extension() == ".log") std::filesystem::remove(file, ignored);
    }
    // CURRENT names the manifest, which lists the tables; without it LevelDB starts a new
    // database. The logs go before it, because a new database would replay any that were left.
    std::filesystem::remove(path / "CURRENT", ignored);
    // DestroyDB takes the same lock, and would fail if it were still held.
    environment.UnlockFile(lock);
}

leveldb::Status DestroyDatabase(const std::filesystem::path& path, const leveldb::Options& options)
{
    ForgetContents(path, *options.env);
    return leveldb::DestroyDB(PathToUtf8String(path), options);
}

// LevelDB speaks of an input or output error, too, when a file is too short or lies on a bad part of the
// disk.
bool IsAccessRefused(const leveldb::Status& status)
{
    // A status carries no error number, so the cause is recognised by the system's message at the
    // end of its text. One that ends in "Permission denied" counts as refused, one that ends in
    // "Input/output error" does not. Any other ending counts as refused, so a full disk does too.
    const auto is_due_to = [text = status.ToString()](int code) {
        return text.ends_with(std::strerror(code));
    };
    return status.IsIOError() && !is_due_to(EINVAL) && !is_due_to(EIO);
}

} // namespace

void HandleError(const leveldb::Status& status)
{
    if (status.ok()) return;
    const std::string message = "Fatal LevelDB error: " + status.ToString();
    LOG_INFO("%s\n", message);
    LOG_INFO("You can use -debug=leveldb to get more complete diagnostic messages\n");
    // Callers that treat the two differently must catch this type before its base,
    // dbwrapper_error.
    if (IsAccessRefused(status)) throw database_access_error(message);
    throw dbwrapper_error(message);
}

// Reports a failure by its result, where the wipe in Open throws.
bool DestroyLevelDB(const std::filesystem::path& path) { return DestroyDatabase(path, {}).ok(); }

// The database handle goes first when it is destroyed, and what it uses after it.
struct CDBWrapper::Context {
    explicit Context(size_t cache_size)
        : block_cache{leveldb::NewLRUCache(cache_size / 2)}, filter_policy{leveldb::NewBloomFilterPolicy(
                                                                 BLOOM_BITS_PER_KEY)}
    {
        options.block_cache = block_cache.get();
        // LevelDB may hold a second, full buffer while it writes that one out, so the buffers can
        // take half of the cache size together: 8 MiB are split into 4 for blocks and two times 2
        // for writes.
        options.write_buffer_size = cache_size / 4;
        options.filter_policy = filter_policy.get();
        options.compression = leveldb::kNoCompression;
        options.info_log = &logger;
        // Damage found in the log then makes opening fail, instead of dropping the records
        // concerned.
        options.paranoid_checks = true;
        // Larger tables mean fewer files to keep open for the same data.
        options.max_file_size = std::max(options.max_file_size, MAX_TABLE_BYTES);
        options.create_if_missing = true;
        read_options.verify_checksums = true;
        cursor_options.verify_checksums = true;
        // A walk over the whole database would otherwise push the blocks that single reads need
        // out of the cache.
        cursor_options.fill_cache = false;
        synced_write_options.sync = true;
    }

    std::unique_ptr<leveldb::Env> memory_environment;
    CQuorvaneLevelDBLogger logger;
    const std::unique_ptr<leveldb::Cache> block_cache;
    const std::unique_ptr<const leveldb::FilterPolicy> filter_policy;
    leveldb::Options options;
    leveldb::ReadOptions read_options;
    leveldb::ReadOptions cursor_options;
    leveldb::WriteOptions write_options;
    leveldb::WriteOptions synced_write_options;
    // Must stay the last member: members are destroyed in reverse order, and LevelDB uses the raw
    // pointers in options until it is closed.
    std::unique_ptr<leveldb::DB> database;
};

CDBWrapper::CDBWrapper(const DatabaseParams& params)
    : m_db_context{std::make_unique<Context>(params.cache_size)},
      m_name{PathToUtf8String(params.directory.stem())}, m_path{params.directory}, m_in_memory{
                                                                                       params.in_memory}
{
    const int open_files = m_db_context->options.max_open_files;
    LOG_DEBUG(LogCategory::LEVELDB, "LevelDB using max_open_files=%d (default=%d)\n", open_files,
              leveldb::Options{}.max_open_files);
    Open(params);
    if (params.tuning.compact_on_open) {
        LOG_INFO("Starting database compaction of %s\n", PathToUtf8String(m_path));
        // Null bounds stand for the whole range of keys. Compaction moves values as they are
        // stored, so the XOR key is not needed yet.
        m_db_context->database->CompactRange(nullptr, nullptr);
        LOG_INFO("Finished database compaction of %s\n", PathToUtf8String(m_path));
    }
    LoadObfuscationKey(params.use_obfuscation);
}

CDBWrapper::~CDBWrapper() = default;

void CDBWrapper::Open(const DatabaseParams& params)
{
    leveldb::Options& options = m_db_context->options;
    const std::string path = PathToUtf8String(m_path);
    if (m_in_memory) {
        // A new environment of this kind starts empty, so there is nothing to wipe.
        m_db_context->memory_environment.reset(leveldb::NewMemEnv(leveldb::Env::Default()));
        options.env = m_db_context->memory_environment.get();
    } else {
        if (params.wipe_existing) {
            LOG_INFO("Wiping LevelDB in %s\n", path);
            HandleError(DestroyDatabase(m_path, options));
        }
        // Comes after the wipe, since DestroyDB removes the folder too if nothing else is in it.
        CreateDirectoriesIfMissing(m_path);
        LOG_INFO("Opening LevelDB in %s\n", path);
    }
    leveldb::DB* database = nullptr;
    HandleError(leveldb::DB::Open(options, path, &database));
    m_db_context->database.reset(database);
    LOG_INFO("Opened LevelDB successfully\n");
}

void CDBWrapper::LoadObfuscationKey(bool create_if_new)
{
    // While the key is zero, its own record is read and written in the clear.
    m_obfuscation_key.assign(OBFUSCATION_KEY_BYTES, 0);
    const bool stored = Read(OBFUSCATION_KEY_RECORD, m_obfuscation_key);
    // Values stored before the key existed would be garbled on reading, so a database that has
    // entries does not get one.
    if (!stored && create_if_new && HasNoEntries()) {
        std::vector<unsigned char> new_key(OBFUSCATION_KEY_BYTES);
        FillRandomBytes(new_key);
        Write(OBFUSCATION_KEY_RECORD, new_key);
        // Set only after the write. PutImpl uses the current key, so setting it earlier would XOR
        // the key into its own record, and the next start could not read it back.
        m_obfuscation_key = std::move(new_key);
        LOG_INFO("Wrote new obfuscate key for %s: %s\n", PathToUtf8String(m_path),
                 BytesToHex(m_obfuscation_key));
    }
    LOG_INFO("Using obfuscation key for %s: %s\n", PathToUtf8String(m_path), BytesToHex(m_obfuscation_key));
}

// Gives the bytes as stored, still XORed: Read undoes that, and Exists only asks whether there are
// some.
std::optional<std::string> CDBWrapper::ReadImpl(std::span<const unsigned char> key) const
{
    std::string value;
    const leveldb::Status status =
        m_db_context->database->Get(m_db_context->read_options, ToSlice(key), &value);
    if (status.ok()) return value;
    if (status.IsNotFound()) return std::nullopt;
    LOG_INFO("LevelDB read failure: %s\n", status.ToString());
    HandleError(status);
    return std::nullopt;
}

bool CDBWrapper::WriteBatch(CDBWriteBatch& batch, bool sync)
{
    const bool log_memory = ShouldLogCategory(LogCategory::LEVELDB, LogLevel::Debug);
    const auto used_mib = [this] { return DynamicMemoryUsage() / 1024.0 / 1024; };
    const double before = log_memory ? used_mib() : 0;
    const leveldb::WriteOptions& options =
        sync ? m_db_context->synced_write_options : m_db_context->write_options;
    if (m_write_failed) throw dbwrapper_error("An earlier write to the database " + m_name + " failed");
    // The batch keeps its contents, so a caller that reuses it has to clear it first.
    const leveldb::Status status = m_db_context->database->Write(options, batch.m_batch.get());
    // Comes before HandleError, which throws and would leave the failure unrecorded.
    if (!status.ok()) m_write_failed = true;
    HandleError(status);
    if (log_memory) {
        LOG_DEBUG(LogCategory::LEVELDB, "WriteBatch memory usage: db=%s, before=%.1fMiB, after=%.1fMiB\n",
                  m_name, before, used_mib());
    }
    return true;
}

std::unique_ptr<CDBCursor> CDBWrapper::NewCursor() const
{
    // A new iterator has no position: IsValid is false until SeekFirst or Seek has been called.
    std::unique_ptr<leveldb::Iterator> iterator{
        m_db_context->database->NewIterator(m_db_context->cursor_options)};
    return std::make_unique<CDBCursor>(*this, std::move(iterator));
}

// The record of the XOR key counts as an entry as well.
bool CDBWrapper::HasNoEntries() const
{
    const std::unique_ptr<CDBCursor> cursor = NewCursor();
    cursor->SeekFirst();
    return !cursor->IsValid();
}

uint64_t CDBWrapper::EstimateRangeSizeImpl(std::span<const unsigned char> begin,
                                           std::span<const unsigned char> end) const
{
    const leveldb::Range range{ToSlice(begin), ToSlice(end)};
    uint64_t size = 0;
    // Counts table files; recent writes that LevelDB still holds in memory may be left out.
    m_db_context->database->GetApproximateSizes(&range, 1, &size);
    return size;
}

size_t CDBWrapper::DynamicMemoryUsage() const
{
    std::string text;
    if (m_db_context->database->GetProperty("leveldb.approximate-memory-usage", &text)) {
        if (const std::optional<size_t> usage = ParseIntegral<size_t>(text)) return *usage;
    }
    LOG_DEBUG(LogCategory::LEVELDB, "Failed to get approximate-memory-usage property\n");
    // So 0 can also mean that the usage is unknown.
    return 0;
}

std::optional<std::filesystem::path> CDBWrapper::StoragePath() const
{
    if (m_in_memory) return std::nullopt;
    return m_path;
}

CDBWriteBatch::CDBWriteBatch(const CDBWrapper& parent)
    : m_parent{parent}, m_batch{std::make_unique<leveldb::WriteBatch>()}
{
}

CDBWriteBatch::~CDBWriteBatch() = default;

void CDBWriteBatch::Clear()
{
    m_batch->Clear();
    m_size_estimate = 0;
}

// The estimates follow LevelDB's encoding: a tag, and each length in one byte or, from 128 on, two.
void CDBWriteBatch::PutImpl(std::span<const unsigned char> key, std::span<unsigned char> value)
{
    // Changes the caller's buffer in place. Write passes its own m_value and clears it afterwards,
    // and Put copies the bytes, so both streams can be used again at once.
    XorWithKey(value, m_parent.ObfuscationKey());
    m_batch->Put(ToSlice(key), ToSlice(value));
    // The 3 is the tag and one byte for each length. A key of 33 bytes with a value of 200 adds 3
    // + 0 + 33 + 1 + 200 = 237.
    m_size_estimate += 3 + (key.size() > 127) + key.size() + (value.size() > 127) + value.size();
}

void CDBWriteBatch::DeleteImpl(std::span<const unsigned char> key)
{
    m_batch->Delete(ToSlice(key));
    // There is no value here, so a key of 33 bytes adds 2 + 0 + 33 = 35.
    m_size_estimate += 2 + (key.size() > 127) + key.size();
}

CDBCursor::CDBCursor(const CDBWrapper& parent, std::unique_ptr<leveldb::Iterator> iterator)
    : m_parent{parent}, m_iterator{std::move(iterator)}
{
}

CDBCursor::~CDBCursor() = default;

void CDBCursor::SeekFirst()
{
    m_iterator->SeekToFirst();
    CheckMove();
}

// When no key is at or after the given one, the cursor becomes invalid, which is not an error.
void CDBCursor::SeekBytes(std::span<const unsigned char> key)
{
    m_iterator->Seek(ToSlice(key));
    CheckMove();
}

bool CDBCursor::IsValid() const { return m_iterator->Valid(); }

// Call it only while IsValid is true; LevelDB requires that, as it does for reading the key or the
// value.
void CDBCursor::Next()
{
    m_iterator->Next();
    CheckMove();
}

// LevelDB passes over pages that it cannot read, and only tells when it is asked.
void CDBCursor::CheckMove() const { HandleError(m_iterator->status()); }

// Points into the iterator's memory, so it holds only until the next move.
std::span<const unsigned char> CDBCursor::KeyBytes() const { return ToBytes(m_iterator->key()); }

std::vector<unsigned char> CDBCursor::PlainValueBytes() const
{
    const std::span<const unsigned char> stored = ToBytes(m_iterator->value());
    // A copy, because the XOR works in place and the stored bytes belong to LevelDB.
    std::vector<unsigned char> value{stored.begin(), stored.end()};
    XorWithKey(value, m_parent.ObfuscationKey());
    return value;
}
