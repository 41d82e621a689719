/*
 * Pairs a file number with a position in that file and serializes both as variable-length
 * integers.
 */
#pragma once

#include "serialize/serialize.h"

#include <cstdint>
#include <string>

// A place in a sequence of numbered files.
struct FlatFilePos {
    int32_t nFile{-1};
    uint32_t nPos{0};

    static void VisitFields(auto& self, auto& fields)
    {
        fields(FieldAs<VarIntFormatter>(self.nFile), FieldAs<VarIntFormatter>(self.nPos));
    }

    // The file number alone decides, whatever nPos holds.
    bool IsNull() const { return nFile == -1; }
    std::string ToString() const;

    friend bool operator==(const FlatFilePos&, const FlatFilePos&) = default;
};
