/*
 * Reads, writes and iterates over the records of an open database. A batch takes a reference on
 * its database and borrows the Db handle until it is closed; with TxnBegin its operations go
 * through one transaction until commit or abort. A write error marks that transaction as failed,
 * after which it can only be aborted. Keys and values pass through descriptors or cursor memory
 * that is wiped after use. Cursors have to be gone before the transaction or the handle they were
 * made with.
 */
#include "logging/logger.h"
#include "util/checks.h"
#include "util/cleanse.h"
#include "util/source_path.h"
#include "wallet/db/bdb.h"

#include <db_cxx.h>

#include <cstdlib>
#include <cstring>
#include <stdexcept>

namespace wallet {
namespace {

// A key or value on its way through the library, wiped at the end.
class WipingDbt
{
public:
    // Filled by the library.
    WipingDbt() { m_dbt.set_flags(DB_DBT_MALLOC); }
    explicit WipingDbt(DataStream& stream) : m_dbt{stream.data(), static_cast<uint32_t>(stream.size())} {}
    ~WipingDbt()
    {
        // Data is null when a lookup gave nothing back. Memory of the library's is freed here; for
        // a stream, the bytes wiped are the caller's own, so a key or value handed to a batch is
        // used up by the call.
        void* data = m_dbt.get_data();
        if (!data) return;
        CleanseMemory(data, m_dbt.get_size());
        if (m_dbt.get_flags() & DB_DBT_MALLOC) std::free(data);
    }
    WipingDbt(const WipingDbt&) = delete;
    WipingDbt& operator=(const WipingDbt&) = delete;

    operator Dbt*() { return &m_dbt; }
    std::span<const unsigned char> Bytes() const
    {
        return {static_cast<const unsigned char*>(m_dbt.get_data()), m_dbt.get_size()};
    }

private:
    Dbt m_dbt;
};

// What a cursor gave back, in memory of the cursor's own.
std::span<unsigned char> Returned(const Dbt& dbt)
{
    return {static_cast<unsigned char*>(dbt.get_data()), dbt.get_size()};
}

void Take(std::span<unsigned char> bytes, DataStream& stream)
{
    stream.clear();
    stream.write(bytes);
    CleanseMemory(bytes.data(), bytes.size());
}

[[noreturn]] void ThrowCursorFailure(const std::string& message)
{
    throw std::runtime_error{FormatInternalBugText(message, SourcePath(), __LINE__, "BerkeleyCursor")};
}

} // namespace

bool BeginsWith(std::span<const unsigned char> key, std::span<const unsigned char> prefix)
{
    // The size test keeps std::equal from reading past a key shorter than the prefix. An empty
    // prefix fits every key.
    return key.size() >= prefix.size() && std::equal(prefix.begin(), prefix.end(), key.begin());
}

void CursorCloser::operator()(Dbc* cursor) const { cursor->close(); }

CursorStatus BerkeleyCursor::Next(DataStream& key, DataStream& value)
{
    // The library only reads the prefix, and points the descriptor elsewhere.
    Dbt key_bytes{const_cast<unsigned char*>(m_prefix.data()), static_cast<uint32_t>(m_prefix.size())};
    Dbt value_bytes;
    // DB_SET_RANGE goes to the first key not below the prefix. With prefix 04 and keys 03, 04 01
    // and 05, the first call finds 04 01; the second steps to 05, which does not begin with 04, so
    // the cursor is finished. Without a prefix, DB_NEXT on a new cursor starts at the first
    // record.
    const uint32_t step = m_at_start && !m_prefix.empty() ? DB_SET_RANGE : DB_NEXT;
    m_at_start = false;
    const int result = m_dbc->get(&key_bytes, &value_bytes, step);
    if (result == DB_NOTFOUND) return CursorStatus::Finished;
    if (result != 0) return CursorStatus::Failed;
    if (!BeginsWith(Returned(key_bytes), m_prefix)) return CursorStatus::Finished;
    Take(Returned(key_bytes), key);
    Take(Returned(value_bytes), value);
    return CursorStatus::Found;
}

BerkeleyBatch::BerkeleyBatch(BerkeleyDatabase& database, bool read_only, bool flush_on_close)
    : m_database{database}, m_read_only{read_only}, m_flush_on_close{flush_on_close}
{
    // Taken before Open, so that a flush on another thread cannot close the handle between opening
    // and use. It is kept even when opening fails, since the destructor gives it back in either
    // case.
    m_database.AcquireRef();
    try {
        m_database.Open();
        m_db_handle = m_database.Handle();
    } catch (const std::runtime_error& error) {
        LOG_ERROR("%s\n", error.what());
    }
}

BerkeleyBatch::~BerkeleyBatch()
{
    // Comes before the reference is given back, because at 0 another thread may close the handle.
    Close();
    m_database.ReleaseRef();
}

bool BerkeleyBatch::ReadKey(DataStream&& key, DataStream& value)
{
    if (!m_db_handle) return false;
    WipingDbt key_bytes{key};
    WipingDbt value_bytes;
    // Any error counts as not found and leaves value as it was. Within a transaction its own
    // uncommitted writes are seen.
    if (m_db_handle->get(m_txn, key_bytes, value_bytes, 0) != 0) return false;
    value.clear();
    value.write(value_bytes.Bytes());
    return true;
}

bool BerkeleyBatch::WriteKey(DataStream&& key, DataStream&& value, bool overwrite)
{
    if (!m_db_handle || m_txn_failed) return false;
    FATAL_CHECK(!m_read_only);
    WipingDbt key_bytes{key};
    WipingDbt value_bytes{value};
    const int result = m_db_handle->put(m_txn, key_bytes, value_bytes, overwrite ? 0 : DB_NOOVERWRITE);
    // An existing key that must not be overwritten gives false but does not spoil the transaction.
    return IsSuccess(result) && result != DB_KEYEXIST;
}

bool BerkeleyBatch::DeleteKey(DataStream&& key)
{
    if (!m_db_handle || m_txn_failed) return false;
    FATAL_CHECK(!m_read_only);
    WipingDbt key_bytes{key};
    // Deleting a key that is not there counts as success.
    return IsSuccess(m_db_handle->del(m_txn, key_bytes, 0));
}

bool BerkeleyBatch::KeyExists(DataStream&& key)
{
    if (!m_db_handle) return false;
    WipingDbt key_bytes{key};
    return m_db_handle->exists(m_txn, key_bytes, 0) == 0;
}

bool BerkeleyBatch::DeletePrefix(std::span<const unsigned char> prefix)
{
    // Needs a transaction, so that the records go together or not at all. One also implies an open
    // handle, which OpenCursor requires.
    if (!m_txn || m_txn_failed) return false;
    const BerkeleyCursorHandle cursor = OpenCursor();
    Dbt key{const_cast<unsigned char*>(prefix.data()), static_cast<uint32_t>(prefix.size())};
    Dbt value;
    int result = cursor->get(&key, &value, prefix.empty() ? DB_FIRST : DB_SET_RANGE);
    while (result == 0 && BeginsWith(Returned(key), prefix)) {
        CleanseMemory(value.get_data(), value.get_size());
        result = cursor->del(0);
        if (result == 0) result = cursor->get(&key, &value, DB_NEXT);
    }
    // The loop ends with 0 at the first key beyond the prefix, or with DB_NOTFOUND after the last
    // record; both are success.
    return IsSuccess(result);
}

bool BerkeleyBatch::IsSuccess(int result)
{
    if (result == 0 || result == DB_NOTFOUND || result == DB_KEYEXIST) return true;
    // Its commit would leave a log from which the wallet could not be opened any more.
    if (m_txn) m_txn_failed = true;
    return false;
}

BerkeleyCursorHandle BerkeleyBatch::OpenCursor()
{
    Dbc* cursor = nullptr;
    const int result = m_db_handle->cursor(m_txn, &cursor, 0);
    if (result != 0) {
        ThrowCursorFailure(tinyformat::formatString("BDB Cursor could not be created. Returned %d", result));
    }
    return BerkeleyCursorHandle{cursor};
}

std::unique_ptr<DatabaseCursor> BerkeleyBatch::GetNewCursorForPrefix(std::span<const unsigned char> prefix)
{
    if (!m_db_handle) return nullptr;
    return std::make_unique<BerkeleyCursor>(OpenCursor(), prefix);
}

bool BerkeleyBatch::TxnBegin()
{
    if (!m_db_handle || m_txn) return false;
    // Whoever sees a commit relies on it, and a disk may fail at the sync alone.
    m_txn = m_database.Environment().BeginTxn(DB_TXN_SYNC);
    return m_txn != nullptr;
}

bool BerkeleyBatch::TxnCommit()
{
    if (m_txn_failed) {
        TxnAbort();
        return false;
    }
    // The library's handle is invalid after commit, whatever the result, so m_txn is cleared
    // first.
    return m_txn && std::exchange(m_txn, nullptr)->commit(0) == 0;
}

bool BerkeleyBatch::TxnAbort()
{
    m_txn_failed = false;
    return m_txn && std::exchange(m_txn, nullptr)->abort() == 0;
}

void BerkeleyBatch::Flush()
{
    if (m_txn) return;
    // A batch that only read has nothing of its own to bring to the disk.
    const auto kilobytes = m_read_only ? static_cast<uint32_t>(m_database.MaxLogMegabytes() * 1024) : 0;
    // Zeros ask for a checkpoint at once. A batch that only read asks for one if enough log has
    // gathered or a minute has passed: a limit of 100 megabytes becomes 100 * 1024 = 102400
    // kilobytes.
    const int result = m_database.Environment().Handle().txn_checkpoint(kilobytes, m_read_only ? 1 : 0, 0);
    if (result != 0) LOG_WARNING("BerkeleyBatch: Checkpoint failed with error %d\n", result);
}

void BerkeleyBatch::Close()
{
    if (!m_db_handle) return;
    // What was not committed is dropped. This has to precede Flush, which does nothing while a
    // transaction is open.
    TxnAbort();
    m_db_handle = nullptr;
    if (m_flush_on_close) Flush();
}

} // namespace wallet
