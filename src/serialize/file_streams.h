#pragma once

#include "serialize/serialize.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// XORs bytes that stand at this position of what the whole key sequence covers; an empty key changes nothing.
void XorWithKey(std::span<unsigned char> bytes, std::span<const unsigned char> key, uint64_t position = 0);

// Owns an open file and reads and writes it, XOR-ed with a key when it has one.
//
// The byte at file offset p is stored as itself XOR key[p % key size]. A writer must call close() and look at
// the result: the last bytes may reach the file only then. Destroying the object closes the file silently.
class AutoFile
{
public:
    explicit AutoFile(std::FILE* file, std::vector<unsigned char> key = {});
    AutoFile(const AutoFile&) = delete;
    AutoFile& operator=(const AutoFile&) = delete;
    ~AutoFile() { close(); }

    bool IsNull() const { return m_file == nullptr; }
    // What the C library says: true once a read came to the end.
    bool feof() const;
    // 0 when everything has reached the file, or when there is no file.
    int close();
    void SetKey(std::vector<unsigned char> key) { m_key = std::move(key); }

    void read(std::span<unsigned char> bytes);
    // Gives the number of bytes that it found.
    size_t ReadUpTo(std::span<unsigned char> bytes);
    void ignore(size_t count);
    void write(std::span<const unsigned char> bytes);
    // The origin is SEEK_SET, SEEK_CUR or SEEK_END.
    void seek(int64_t offset, int origin);
    int64_t tell() const;

    bool SyncToDisk();
    // Lets the disk begin with what a later sync would wait for.
    void StartWritingOut();
    bool TruncateTo(uint32_t size);

private:
    void Advance(size_t count)
    {
        if (m_position) *m_position += count;
    }

    std::FILE* m_file;
    std::vector<unsigned char> m_key;
    // Unknown when the C library did not tell it.
    std::optional<int64_t> m_position;
};

// Collects small pieces on their way to a file, which it must not outlive.
class BufferedWriter
{
public:
    explicit BufferedWriter(AutoFile& target) : m_target{target} {}

    void write(std::span<const unsigned char> bytes);
    // To be called at the end: what is still here gets lost otherwise.
    void Flush();

private:
    AutoFile& m_target;
    size_t m_size{0};
    std::array<unsigned char, 64 << 10> m_buffer;
};

// Reads ahead in a file through a ring of fixed size, and goes back a bounded distance.
//
// Positions count from where the file stood at the beginning. The file must outlive the object.
class BufferedFile
{
public:
    // At least `rewind_limit` bytes before the read position stay in the ring.
    BufferedFile(AutoFile& source, uint64_t ring_size, uint64_t rewind_limit);

    void read(std::span<unsigned char> bytes);
    // Reads more of the file into the ring; false when there is no room.
    bool Fill();
    // Moves onto the next byte of this value. The read limit does not stop it.
    void ScanToByte(unsigned char byte);
    // Moves within the ring, as near as it can; true when it got there.
    bool MoveTo(uint64_t position);
    // Delivers no byte from this position on. False, with the old limit, when it has been passed already.
    bool LimitTo(uint64_t position = NO_LIMIT);
    // Skips bytes, without copying them.
    void AdvanceTo(uint64_t file_pos);
    // Skips bytes without reading them, so that there is no way back.
    void SkipTo(uint64_t file_pos);
    uint64_t ReadPosition() const { return m_read_pos; }
    bool AtEnd() const { return m_read_pos == nSrcPos && m_source.feof(); }

private:
    static constexpr uint64_t NO_LIMIT = std::numeric_limits<uint64_t>::max();

    // Consumes up to `wanted` bytes that lie together in the ring, filling it when it is empty.
    std::span<const unsigned char> TakeBuffered(size_t wanted);

    AutoFile& m_source;
    uint64_t nSrcPos = 0;
    uint64_t m_read_pos = 0;
    uint64_t m_oldest = 0; // the ring holds nothing before it
    uint64_t m_read_limit = NO_LIMIT;
    uint64_t m_rewind_limit;
    // Memory that the file does not fill is never touched.
    const std::unique_ptr<unsigned char[]> m_memory;
    const std::span<unsigned char> m_ring;
};
