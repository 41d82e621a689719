#pragma once

#include "serialize/serialize.h"
#include "util/allocation_size.h"
#include "util/secret_allocators.h"

#include <cstddef>
#include <cstring>
#include <ios>
#include <span>
#include <utility>
#include <vector>

// Bytes in memory with a read position: written at the end, read from the front.
//
// Size, elements and data all count from the read position. Memory is wiped before it goes back to the heap,
// also when the stream outgrows it: reserve a size that is known.
class DataStream
{
public:
    using value_type = unsigned char;
    using iterator = unsigned char*;
    using const_iterator = const unsigned char*;

    using Storage = std::vector<unsigned char, cleansing_allocator<unsigned char>>;

    DataStream() = default;
    explicit DataStream(std::span<const unsigned char> bytes) : m_storage(bytes.begin(), bytes.end()) {}
    // Takes over the bytes, of which the first ones count as read.
    DataStream(Storage&& storage, size_t read_position)
        : m_storage{std::move(storage)}, m_read_position{read_position}
    {
    }

    void write(std::span<const unsigned char> bytes)
    {
        const size_t old_size = m_storage.size();
        m_storage.resize(old_size + bytes.size());
        if (!bytes.empty()) std::memcpy(m_storage.data() + old_size, bytes.data(), bytes.size());
    }
    void read(std::span<unsigned char> bytes)
    {
        if (bytes.empty()) return;
        const unsigned char* source = data();
        if (bytes.size() > size()) throw std::ios_base::failure("DataStream::read(): end of data");
        std::memcpy(bytes.data(), source, bytes.size());
        Consume(bytes.size());
    }
    void ignore(size_t count)
    {
        if (count > size()) throw std::ios_base::failure("DataStream::ignore(): end of data");
        Consume(count);
    }
    void clear()
    {
        m_storage.clear();
        m_read_position = 0;
    }
    // Makes room for this many unread bytes.
    void reserve(size_t count) { m_storage.reserve(m_read_position + count); }

    size_t size() const { return m_storage.size() - m_read_position; }
    bool empty() const { return size() == 0; }
    unsigned char* data() { return m_storage.data() + m_read_position; }
    const unsigned char* data() const { return m_storage.data() + m_read_position; }
    iterator begin() { return data(); }
    const_iterator begin() const { return data(); }
    iterator end() { return data() + size(); }
    const_iterator end() const { return data() + size(); }
    unsigned char& operator[](size_t position) { return data()[position]; }
    const unsigned char& operator[](size_t position) const { return data()[position]; }

    // Bytes of memory that the stream takes, its own object included.
    size_t MemoryUsage() const { return sizeof(*this) + AllocationUsage(m_storage.capacity()); }

private:
    void Consume(size_t count)
    {
        m_read_position += count;
        if (m_read_position == m_storage.size()) clear();
    }

    Storage m_storage;
    size_t m_read_position = 0;
};

// Reads bytes that the caller owns and keeps.
class SpanReader
{
public:
    explicit SpanReader(std::span<const unsigned char> bytes) : m_rest{bytes} {}
    explicit SpanReader(std::span<const std::byte> bytes) : m_rest{AsBytes(bytes.data(), bytes.size())} {}

    void read(std::span<unsigned char> bytes)
    {
        if (bytes.empty()) return;
        if (bytes.size() > m_rest.size()) throw std::ios_base::failure("SpanReader::read(): end of data");
        std::memcpy(bytes.data(), m_rest.data(), bytes.size());
        m_rest = m_rest.subspan(bytes.size());
    }
    void ignore(size_t count)
    {
        if (count > m_rest.size()) throw std::ios_base::failure("SpanReader::ignore(): end of data");
        m_rest = m_rest.subspan(count);
    }

    size_t size() const { return m_rest.size(); }
    bool empty() const { return m_rest.empty(); }

private:
    std::span<const unsigned char> m_rest;
};

// Writes into the caller's vector from a position on: over what stands there first, then at the end.
class ByteVectorWriter
{
public:
    // A vector that ends before the position is filled up with zeros.
    ByteVectorWriter(std::vector<unsigned char>& vector, size_t position) : vchData{vector}, nPos{position}
    {
        if (nPos > vchData.size()) vchData.resize(nPos);
    }

    void write(std::span<const unsigned char> bytes)
    {
        FATAL_CHECK(nPos <= vchData.size());
        const size_t overwritten = std::min(bytes.size(), vchData.size() - nPos);
        std::copy_n(bytes.begin(), overwritten, vchData.begin() + nPos);
        vchData.insert(vchData.end(), bytes.begin() + overwritten, bytes.end());
        nPos += bytes.size();
    }

private:
    std::vector<unsigned char>& vchData;
    size_t nPos;
};
