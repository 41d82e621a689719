/*
 * Turns positions into numbered files and opens, grows, trims and syncs them. Allocate and Flush
 * get their handle from Open and hold it in an OpenFile, which closes it on each way out, while
 * Open hands its own over to the caller. The object remembers only folder, prefix and chunk size,
 * so the caller tracks how far each file is filled.
 */
#include "storage/flat_files.h"

#include "logging/logger.h"
#include "system/files.h"
#include "util/format.h"
#include "util/paths.h"

#include <memory>
#include <stdexcept>
#include <utility>

namespace {

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using OpenFile = std::unique_ptr<std::FILE, FileCloser>;

} // namespace

FlatFileSequence::FlatFileSequence(std::filesystem::path directory, const char* prefix, size_t chunk_size)
    : m_directory{std::move(directory)}, m_prefix{prefix}, m_chunk_size{chunk_size}
{
    // Allocate divides by it.
    if (chunk_size == 0) throw std::invalid_argument("chunk_size must be positive");
}

std::filesystem::path FlatFileSequence::PathOf(const FlatFilePos& position) const
{
    return m_directory / PathFromUtf8String(tinyformat::formatString("%s%05u.dat", m_prefix, position.nFile));
}

std::FILE* FlatFileSequence::Open(const FlatFilePos& position, bool read_only) const
{
    if (position.IsNull()) return nullptr;
    const std::filesystem::path path = PathOf(position);
    std::error_code ignored;
    // A failure here shows up when the file is opened below.
    if (!read_only) std::filesystem::create_directories(path.parent_path(), ignored);
    OpenFile file{OpenFileAtPath(path, read_only ? "rb" : "rb+")};
    // Exclusively: a file that cannot be opened for a moment must never be emptied.
    if (!file && !read_only) file.reset(OpenFileAtPath(path, "wb+x"));
    if (!file) {
        LOG_INFO("Unable to open file %s\n", PathToUtf8String(path));
        return nullptr;
    }
    if (position.nPos != 0 && fseeko(file.get(), position.nPos, SEEK_SET) != 0) {
        LOG_INFO("Unable to seek to position %u of %s\n", position.nPos, PathToUtf8String(path));
        return nullptr;
    }
    return file.release();
}

size_t FlatFileSequence::Allocate(const FlatFilePos& position, size_t add_size, bool& out_of_space) const
{
    out_of_space = false;
    // Both counts round up to whole chunks. With chunks of 100 bytes and position 150, adding 30
    // bytes gives 2 and 2, so nothing is done; adding 60 gives 2 and 3, so the file is extended to
    // 300 and growth is 150.
    const size_t old_chunks = (position.nPos + m_chunk_size - 1) / m_chunk_size;
    const size_t new_chunks = (position.nPos + add_size + m_chunk_size - 1) / m_chunk_size;
    if (new_chunks <= old_chunks) return 0;

    const size_t new_size = new_chunks * m_chunk_size;
    const size_t growth = new_size - position.nPos;
    if (!HasEnoughDiskSpace(m_directory, growth)) {
        out_of_space = true;
        return 0;
    }
    const OpenFile file{Open(position)};
    // This 0 looks like the one for room enough; out_of_space is set for a full disk alone.
    if (!file) return 0;
    LOG_DEBUG(LogCategory::VALIDATION, "Pre-allocating up to position 0x%x in %s%05u.dat\n", new_size,
              m_prefix, position.nFile);
    ExtendFileTo(file.get(), position.nPos, growth);
    return growth;
}

bool FlatFileSequence::Flush(const FlatFilePos& position, bool finalize) const
{
    const OpenFile file{Open({position.nFile, 0})};
    if (!file) {
        LOG_ERROR("%s: failed to open file %d\n", __func__, position.nFile);
        return false;
    }
    // Cut before the commit, so that the new length reaches the disk with the contents.
    if (finalize && !TruncateOpenFile(file.get(), position.nPos)) {
        LOG_ERROR("%s: failed to truncate file %d\n", __func__, position.nFile);
        return false;
    }
    if (!FileCommit(file.get())) {
        LOG_ERROR("%s: failed to commit file %d\n", __func__, position.nFile);
        return false;
    }
    // The file may be new, and its name is kept by the folder, not by the file.
    SyncDirectoryEntry(m_directory);
    return true;
}
