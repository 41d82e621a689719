#pragma once

#include "chain/file_position.h"

#include <cstddef>
#include <cstdio>
#include <filesystem>

// A sequence of numbered append-only files in one folder, such as blk00000.dat, blk00001.dat and so on.
//
// It keeps no file open. Its owner serialises writes.
class FlatFileSequence
{
public:
    // The prefix must outlive the sequence. Files grow in whole chunks.
    FlatFileSequence(std::filesystem::path directory, const char* prefix, size_t chunk_size);

    std::filesystem::path PathOf(const FlatFilePos& position) const;

    // The file at the position, for the caller to close, or null. A missing file is created to be written.
    std::FILE* Open(const FlatFilePos& position, bool read_only = false) const;

    // Makes room for so many bytes from the position on; returns by how many bytes the file grew.
    size_t Allocate(const FlatFilePos& position, size_t add_size, bool& out_of_space) const;

    // Brings the position's file to the disk; finalizing cuts it off at the position first.
    bool Flush(const FlatFilePos& position, bool finalize = false) const;

private:
    const std::filesystem::path m_directory;
    const char* const m_prefix;
    const size_t m_chunk_size;
};
