#pragma once

#include "chain/file_position.h"
#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "storage/flat_files.h"
#include "util/locks.h"

#include <cstdint>
#include <ios>
#include <optional>
#include <vector>

namespace node {

// Writes records into a sequence of files, from any thread. The last file stays open for the next record.
class RecordWriter
{
public:
    // Both must outlive the writer.
    RecordWriter(const FlatFileSequence& files, const std::vector<unsigned char>& xor_key)
        : m_files{files}, m_xor_key{xor_key}
    {
    }

    // True when the record is in the file, though not yet on the disk; a failure has been logged.
    bool Write(const FlatFilePos& position, const auto&... values)
    {
        const UniqueLock lock{m_mutex};
        try {
            if (!MoveTo(position)) return false;
            BufferedWriter writer{*m_file};
            (writer << ... << values);
            writer.Flush();
            StartWritingOut();
            return true;
        } catch (const std::ios_base::failure& error) {
            LOG_ERROR("%s\n", error.what());
            m_file.reset();
            return false;
        }
    }

    // To be called before files are deleted: an open one would go on taking up space.
    void CloseFile();

private:
    bool MoveTo(const FlatFilePos& position) REQUIRES(m_mutex);
    void StartWritingOut() REQUIRES(m_mutex);

    const FlatFileSequence& m_files;
    const std::vector<unsigned char>& m_xor_key;

    Mutex m_mutex;
    std::optional<AutoFile> m_file GUARDED_BY(m_mutex);
    int m_file_number GUARDED_BY(m_mutex){0};
    int64_t m_written_out GUARDED_BY(m_mutex){0}; // up to here the disk has been told to start
};

} // namespace node
