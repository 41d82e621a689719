#pragma once

#include "serialize/file_streams.h"
#include "serialize/serialize.h"
#include "serialize/streams.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace leveldb {
class Iterator;
class Status;
class WriteBatch;
} // namespace leveldb

struct DatabaseTuning {
    bool compact_on_open{false};
};

struct DatabaseParams {
    std::filesystem::path directory{};
    size_t cache_size{0}; // bytes
    bool in_memory{false};
    bool wipe_existing{false};
    bool use_obfuscation{false}; // for a new database; an existing one keeps its way
    DatabaseTuning tuning{};
};

// A database failure that no retry mends.
class dbwrapper_error : public std::runtime_error
{
    using std::runtime_error::runtime_error;
};

// The system refuses a file, for want of permission, say. To build the database anew would not help.
class database_access_error : public dbwrapper_error
{
    using dbwrapper_error::dbwrapper_error;
};

class CDBCursor;
class CDBWriteBatch;

// One LevelDB database with typed keys and values; the values are stored XORed with the database's own key.
//
// Every operation throws dbwrapper_error when LevelDB fails. After a failed write all further ones fail: what
// follows a torn record in the log would not be found again. Any thread may use it.
class CDBWrapper
{
public:
    explicit CDBWrapper(const DatabaseParams& params);
    ~CDBWrapper();
    CDBWrapper(const CDBWrapper&) = delete;
    CDBWrapper& operator=(const CDBWrapper&) = delete;

    // False when the key is absent or its value does not parse.
    template <typename Key, typename Value>
    bool Read(const Key& key, Value& value) const;
    template <typename Key>
    bool Exists(const Key& key) const;

    // Writes return true; a synced one is on the disk when it returns.
    template <typename Key, typename Value>
    bool Write(const Key& key, const Value& value, bool sync = false);
    template <typename Key>
    bool Erase(const Key& key, bool sync = false);
    bool WriteBatch(CDBWriteBatch& batch, bool sync = false);

    // Sees the database as it is now; must be destroyed before it.
    std::unique_ptr<CDBCursor> NewCursor() const;
    bool HasNoEntries() const;
    // Approximate bytes on disk of the keys from begin up to, not including, end.
    template <typename Key>
    uint64_t EstimateRangeSize(const Key& begin, const Key& end) const;
    size_t DynamicMemoryUsage() const;

    const std::vector<unsigned char>& ObfuscationKey() const { return m_obfuscation_key; }
    // Null for a database in memory.
    std::optional<std::filesystem::path> StoragePath() const;

private:
    struct Context;

    std::optional<std::string> ReadImpl(std::span<const unsigned char> key) const;
    uint64_t EstimateRangeSizeImpl(std::span<const unsigned char> begin,
                                   std::span<const unsigned char> end) const;
    void Open(const DatabaseParams& params);
    void LoadObfuscationKey(bool create_if_new);

    std::unique_ptr<Context> m_db_context;
    std::string m_name;
    std::vector<unsigned char> m_obfuscation_key;
    std::filesystem::path m_path;
    bool m_in_memory;
    std::atomic<bool> m_write_failed{false};
};

// Writes that reach the database together. Used by one thread.
class CDBWriteBatch
{
public:
    explicit CDBWriteBatch(const CDBWrapper& parent);
    ~CDBWriteBatch();

    template <typename Key, typename Value>
    void Write(const Key& key, const Value& value);
    template <typename Key>
    void Erase(const Key& key);
    void Clear();
    size_t ApproximateSize() const { return m_size_estimate; }

private:
    friend class CDBWrapper;

    void PutImpl(std::span<const unsigned char> key, std::span<unsigned char> value);
    void DeleteImpl(std::span<const unsigned char> key);

    const CDBWrapper& m_parent;
    std::unique_ptr<leveldb::WriteBatch> m_batch;
    DataStream m_key;
    DataStream m_value;
    size_t m_size_estimate{0};
};

// Walks a database in the order of its key bytes. Used by one thread.
//
// Every move throws dbwrapper_error where the database is damaged.
class CDBCursor
{
public:
    CDBCursor(const CDBWrapper& parent, std::unique_ptr<leveldb::Iterator> iterator);
    ~CDBCursor();

    void SeekFirst();
    // Moves to the first key at or after the given one.
    template <typename Key>
    void Seek(const Key& key);
    bool IsValid() const;
    void Next();

    // False when the bytes do not parse.
    template <typename Key>
    bool ReadKey(Key& key) const;
    template <typename Value>
    bool ReadValue(Value& value) const;

private:
    void SeekBytes(std::span<const unsigned char> key);
    void CheckMove() const;
    std::span<const unsigned char> KeyBytes() const;
    std::vector<unsigned char> PlainValueBytes() const;

    const CDBWrapper& m_parent;
    std::unique_ptr<leveldb::Iterator> m_iterator;
};

// Throws dbwrapper_error unless the status is ok.
void HandleError(const leveldb::Status& status);

// True when the database at the path is gone.
bool DestroyLevelDB(const std::filesystem::path& path);

namespace database_detail {

inline constexpr size_t KEY_RESERVE = 64;
inline constexpr size_t VALUE_RESERVE = 1024;

template <typename T>
void SerializeInto(DataStream& stream, const T& value, size_t reserve)
{
    stream.reserve(reserve);
    stream << value;
}

template <typename T>
bool Parse(std::span<const unsigned char> bytes, T& value)
{
    try {
        SpanReader reader{bytes};
        reader >> value;
    } catch (const std::exception&) {
        return false;
    }
    return true;
}

inline std::span<const unsigned char> BytesOf(const DataStream& stream)
{
    return {stream.data(), stream.size()};
}

} // namespace database_detail

template <typename Key, typename Value>
bool CDBWrapper::Read(const Key& key, Value& value) const
{
    DataStream key_stream;
    database_detail::SerializeInto(key_stream, key, database_detail::KEY_RESERVE);
    std::optional<std::string> stored = ReadImpl(database_detail::BytesOf(key_stream));
    if (!stored) return false;
    std::span bytes{reinterpret_cast<unsigned char*>(stored->data()), stored->size()};
    XorWithKey(bytes, m_obfuscation_key);
    return database_detail::Parse(bytes, value);
}

template <typename Key>
bool CDBWrapper::Exists(const Key& key) const
{
    DataStream key_stream;
    database_detail::SerializeInto(key_stream, key, database_detail::KEY_RESERVE);
    return ReadImpl(database_detail::BytesOf(key_stream)).has_value();
}

template <typename Key, typename Value>
bool CDBWrapper::Write(const Key& key, const Value& value, bool sync)
{
    CDBWriteBatch batch{*this};
    batch.Write(key, value);
    return WriteBatch(batch, sync);
}

template <typename Key>
bool CDBWrapper::Erase(const Key& key, bool sync)
{
    CDBWriteBatch batch{*this};
    batch.Erase(key);
    return WriteBatch(batch, sync);
}

template <typename Key>
uint64_t CDBWrapper::EstimateRangeSize(const Key& begin, const Key& end) const
{
    DataStream begin_stream, end_stream;
    database_detail::SerializeInto(begin_stream, begin, database_detail::KEY_RESERVE);
    database_detail::SerializeInto(end_stream, end, database_detail::KEY_RESERVE);
    return EstimateRangeSizeImpl(database_detail::BytesOf(begin_stream),
                                 database_detail::BytesOf(end_stream));
}

template <typename Key, typename Value>
void CDBWriteBatch::Write(const Key& key, const Value& value)
{
    database_detail::SerializeInto(m_key, key, database_detail::KEY_RESERVE);
    database_detail::SerializeInto(m_value, value, database_detail::VALUE_RESERVE);
    PutImpl(database_detail::BytesOf(m_key), {m_value.data(), m_value.size()});
    m_key.clear();
    m_value.clear();
}

template <typename Key>
void CDBWriteBatch::Erase(const Key& key)
{
    database_detail::SerializeInto(m_key, key, database_detail::KEY_RESERVE);
    DeleteImpl(database_detail::BytesOf(m_key));
    m_key.clear();
}

template <typename Key>
void CDBCursor::Seek(const Key& key)
{
    DataStream stream;
    database_detail::SerializeInto(stream, key, database_detail::KEY_RESERVE);
    SeekBytes(database_detail::BytesOf(stream));
}

template <typename Key>
bool CDBCursor::ReadKey(Key& key) const
{
    return database_detail::Parse(KeyBytes(), key);
}

template <typename Value>
bool CDBCursor::ReadValue(Value& value) const
{
    return database_detail::Parse(PlainValueBytes(), value);
}
