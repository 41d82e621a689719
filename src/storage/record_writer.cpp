#include "storage/record_writer.h"

#include "logging/logger.h"

#include <cstdio>

namespace node {

namespace {

// The disk starts on its own only when much more is waiting, and then a sync takes as long as all of it.
constexpr int64_t WRITE_OUT_BYTES = 8 << 20;

} // namespace

bool RecordWriter::MoveTo(const FlatFilePos& position)
{
    if (!m_file || m_file_number != position.nFile) {
        m_file.reset();
        std::FILE* const file = m_files.Open({position.nFile, 0});
        if (!file) return false;
        std::setvbuf(file, nullptr, _IONBF, 0); // records come in large pieces, and readers must see them
        m_file.emplace(file, m_xor_key);
        m_file_number = position.nFile;
        m_written_out = position.nPos;
    }
    if (m_file->tell() != position.nPos) m_file->seek(position.nPos, SEEK_SET);
    return true;
}

void RecordWriter::StartWritingOut()
{
    const int64_t end = m_file->tell();
    if (end < m_written_out + WRITE_OUT_BYTES) return;
    m_file->StartWritingOut();
    m_written_out = end;
}

void RecordWriter::CloseFile()
{
    const UniqueLock lock{m_mutex};
    m_file.reset();
}

} // namespace node
