/*
 * Moves bytes between a C stream and memory, optionally XOR-ed with a repeating key. AutoFile
 * keeps its own count of the file offset, because the key byte for each stored byte depends on it,
 * so each successful transfer or seek must keep that count in step. BufferedWriter gathers small
 * writes and hands them to AutoFile in full blocks. BufferedFile reads ahead through a ring in
 * which position p always lives in slot p % ring size. There nSrcPos is how far the source was
 * consumed and m_read_pos, never beyond it, how far the caller got.
 */
#include "serialize/file_streams.h"

#include "system/files.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <ios>
#include <utility>

#include <sys/types.h>

namespace {

constexpr size_t CHUNK_BYTES = 64 << 10;
// Read at once into a ring. Whoever skips ahead soon after has read so much in vain.
constexpr uint64_t MAX_FILL_BYTES = 256 << 10;

} // namespace

// The 8-byte case works a word at a time. For position 10 the index is 2, so the rotated key is
// bytes 2 to 7, then 0 and 1. Whole words leave the index unchanged, so the byte loop carries on
// with the right key byte for the rest.
void XorWithKey(std::span<unsigned char> bytes, std::span<const unsigned char> key, uint64_t position)
{
    if (key.empty()) return;
    size_t index = position % key.size();
    if (key.size() == 8) {
        std::array<unsigned char, 8> rotated;
        std::rotate_copy(key.begin(), key.begin() + index, key.end(), rotated.begin());
        const uint64_t word = ReadLittleEndian64(rotated.data());
        while (bytes.size() >= 8) {
            WriteLittleEndian64(bytes.data(), ReadLittleEndian64(bytes.data()) ^ word);
            bytes = bytes.subspan(8);
        }
    }
    for (unsigned char& byte : bytes) {
        byte ^= key[index];
        if (++index == key.size()) index = 0;
    }
}

// The file may be handed over in the middle, so the offset is asked for and not taken as zero. If
// it can't be told, plain reads and writes still work, but keyed ones throw.
AutoFile::AutoFile(std::FILE* file, std::vector<unsigned char> key) : m_file{file}, m_key{std::move(key)}
{
    if (!m_file) return;
    if (const off_t position = ftello(m_file); position >= 0) m_position = position;
}

bool AutoFile::feof() const { return std::feof(m_file) != 0; }

// Clears the handle first, so that the destructor's second call finds nothing to close and returns
// 0.
int AutoFile::close()
{
    std::FILE* file = std::exchange(m_file, nullptr);
    return file ? std::fclose(file) : 0;
}

// A short count is no error here: callers use feof() to tell the end of the file from a failure.
size_t AutoFile::ReadUpTo(std::span<unsigned char> bytes)
{
    if (!m_file) throw std::ios_base::failure("AutoFile::read: file handle is nullptr");
    // The unlocked calls skip the stream's lock, so two threads must not use one file at the same
    // time.
    const size_t count = fread_unlocked(bytes.data(), 1, bytes.size(), m_file);
    if (!m_key.empty()) {
        if (!m_position) throw std::ios_base::failure("AutoFile::read: position unknown");
        XorWithKey(bytes.first(count), m_key, *m_position);
    }
    Advance(count);
    return count;
}

void AutoFile::read(std::span<unsigned char> bytes)
{
    if (ReadUpTo(bytes) == bytes.size()) return;
    throw std::ios_base::failure(feof() ? "AutoFile::read: end of file" : "AutoFile::read: fread failed");
}

// Reads the bytes instead of seeking, since a seek past the end would succeed and hide a file that
// is too short. They are thrown away, so no key is applied.
void AutoFile::ignore(size_t count)
{
    if (!m_file) throw std::ios_base::failure("AutoFile::ignore: file handle is nullptr");
    std::array<unsigned char, CHUNK_BYTES> skipped;
    while (count > 0) {
        const size_t chunk = std::min(count, skipped.size());
        if (fread_unlocked(skipped.data(), 1, chunk, m_file) != chunk) {
            throw std::ios_base::failure(feof() ? "AutoFile::ignore: end of file"
                                                : "AutoFile::ignore: fread failed");
        }
        Advance(chunk);
        count -= chunk;
    }
}

void AutoFile::write(std::span<const unsigned char> bytes)
{
    if (!m_file) throw std::ios_base::failure("AutoFile::write: file handle is nullptr");
    if (m_key.empty()) {
        if (fwrite_unlocked(bytes.data(), 1, bytes.size(), m_file) != bytes.size()) {
            throw std::ios_base::failure("AutoFile::write: write failed");
        }
        Advance(bytes.size());
        return;
    }
    if (!m_position) throw std::ios_base::failure("AutoFile::write: position unknown");
    // The caller's bytes are const, so they are XOR-ed in a copy. 100,000 bytes go out as 65,536
    // and 34,464, the second piece keyed from the advanced offset.
    std::array<unsigned char, CHUNK_BYTES> buffer;
    while (!bytes.empty()) {
        const auto chunk = std::span{buffer}.first(std::min(bytes.size(), buffer.size()));
        std::memcpy(chunk.data(), bytes.data(), chunk.size());
        XorWithKey(chunk, m_key, *m_position);
        if (fwrite_unlocked(chunk.data(), 1, chunk.size(), m_file) != chunk.size()) {
            throw std::ios_base::failure("XorFile::write: failed");
        }
        Advance(chunk.size());
        bytes = bytes.subspan(chunk.size());
    }
}

void AutoFile::seek(int64_t offset, int origin)
{
    if (!m_file) throw std::ios_base::failure("AutoFile::seek: file handle is nullptr");
    if (fseeko(m_file, offset, origin) != 0) {
        throw std::ios_base::failure(feof() ? "AutoFile::seek: end of file" : "AutoFile::seek: fseek failed");
    }
    if (origin == SEEK_SET) {
        m_position = offset;
    } else if (origin == SEEK_CUR && m_position) {
        *m_position += offset;
    } else {
        // Reached for SEEK_END, or when the offset was unknown: only the C library can tell where
        // the file stands now.
        const off_t position = ftello(m_file);
        if (position < 0) throw std::ios_base::failure("AutoFile::seek: ftell failed");
        m_position = position;
    }
}

int64_t AutoFile::tell() const
{
    if (!m_position) throw std::ios_base::failure("AutoFile::tell: position unknown");
    return *m_position;
}

bool AutoFile::SyncToDisk() { return FileCommit(m_file); }

void AutoFile::StartWritingOut() { ::StartWritingOut(m_file); }

bool AutoFile::TruncateTo(uint32_t size) { return TruncateOpenFile(m_file, size); }

void BufferedWriter::write(std::span<const unsigned char> bytes)
{
    while (!bytes.empty()) {
        const size_t count = std::min(bytes.size(), m_buffer.size() - m_size);
        std::memcpy(m_buffer.data() + m_size, bytes.data(), count);
        m_size += count;
        bytes = bytes.subspan(count);
        // Flushing as soon as the buffer is full leaves room at every entry, so each pass copies
        // at least one byte.
        if (m_size == m_buffer.size()) Flush();
    }
}

void BufferedWriter::Flush() { m_target.write(std::span{m_buffer}.first(std::exchange(m_size, 0))); }

BufferedFile::BufferedFile(AutoFile& source, uint64_t ring_size, uint64_t rewind_limit)
    : m_source{source}, m_rewind_limit{rewind_limit},
      m_memory{std::make_unique_for_overwrite<unsigned char[]>(ring_size)}, m_ring{m_memory.get(), ring_size}
{
    // With everything read, the rewind limit is all that must be kept; being smaller than the
    // ring, it leaves Fill() at least one free byte.
    if (rewind_limit >= ring_size) {
        throw std::ios_base::failure("BufferedFile: the rewind limit must be below the ring size");
    }
}

void BufferedFile::read(std::span<unsigned char> bytes)
{
    while (!bytes.empty()) {
        const std::span<const unsigned char> found = TakeBuffered(bytes.size());
        std::memcpy(bytes.data(), found.data(), found.size());
        bytes = bytes.subspan(found.size());
    }
}

// Returns one contiguous piece, perhaps shorter than wanted, so callers loop. The view holds only
// until the ring is filled again.
std::span<const unsigned char> BufferedFile::TakeBuffered(size_t wanted)
{
    FATAL_CHECK(m_read_pos <= nSrcPos);
    // Scanning and moving may have passed the limit.
    if (m_read_pos > m_read_limit || wanted > m_read_limit - m_read_pos)
        throw std::ios_base::failure("Attempt to position past buffer limit");
    if (m_read_pos == nSrcPos) Fill();
    const size_t offset = m_read_pos % m_ring.size();
    const size_t count = std::min({wanted, m_ring.size() - offset, nSrcPos - m_read_pos});
    m_read_pos += count;
    return {m_ring.data() + offset, count};
}

// Unread bytes and the rewind distance must survive. With a ring of 100, a limit of 10, nSrcPos
// 250 and m_read_pos 230, the slot is 50 and 30 bytes are kept, so at most min(50, 70) = 50 are
// read, up to the ring's end.
bool BufferedFile::Fill()
{
    const uint64_t slot = nSrcPos % m_ring.size();
    const uint64_t kept = nSrcPos - m_read_pos + m_rewind_limit;
    if (kept >= m_ring.size()) return false;
    const uint64_t wanted = std::min({m_ring.size() - slot, m_ring.size() - kept, MAX_FILL_BYTES});
    const size_t found = m_source.ReadUpTo(m_ring.subspan(slot, wanted));
    if (found == 0) {
        throw std::ios_base::failure(m_source.feof() ? "BufferedFile::Fill: end of file"
                                                     : "BufferedFile::Fill: fread failed");
    }
    nSrcPos += found;
    return true;
}

// Stops on the match, not behind it, so the next read delivers that byte. Without a match, Fill()
// throws at the end of the file.
void BufferedFile::ScanToByte(unsigned char byte)
{
    size_t offset = m_read_pos % m_ring.size();
    while (true) {
        if (m_read_pos == nSrcPos) Fill();
        const size_t length = std::min(m_ring.size() - offset, nSrcPos - m_read_pos);
        const unsigned char* start = m_ring.data() + offset;
        if (const void* match = std::memchr(start, byte, length)) {
            m_read_pos += static_cast<const unsigned char*>(match) - start;
            return;
        }
        m_read_pos += length;
        offset += length;
        if (offset == m_ring.size()) offset = 0;
    }
}

bool BufferedFile::MoveTo(uint64_t position)
{
    // With a ring of 100 and nSrcPos 250, nothing before 150 is left: asking for 120 lands on 150
    // and returns false.
    const uint64_t oldest = std::max(m_oldest, nSrcPos > m_ring.size() ? nSrcPos - m_ring.size() : 0);
    m_read_pos = std::clamp(position, oldest, nSrcPos);
    return m_read_pos == position;
}

bool BufferedFile::LimitTo(uint64_t position)
{
    if (position < m_read_pos) return false;
    m_read_limit = position;
    return true;
}

void BufferedFile::AdvanceTo(uint64_t file_pos)
{
    FATAL_CHECK(file_pos >= m_read_pos);
    while (m_read_pos < file_pos) TakeBuffered(file_pos - m_read_pos);
}

// A target already in the ring is reached by consuming bytes; only one beyond it moves the file
// itself.
void BufferedFile::SkipTo(uint64_t file_pos)
{
    if (file_pos <= nSrcPos) return AdvanceTo(file_pos);
    // Relative, because positions here count from where the file stood at the start, not from its
    // first byte.
    m_source.seek(static_cast<int64_t>(file_pos - nSrcPos), SEEK_CUR);
    // The ring still holds bytes of earlier positions; raising m_oldest keeps MoveTo() from
    // presenting them as bytes near the new one.
    m_oldest = m_read_pos = nSrcPos = file_pos;
}
