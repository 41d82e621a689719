#pragma once

#include "serialize/serialize.h"

#include <cstdint>
#include <string>

// What one block file and its undo file hold.
struct CBlockFileInfo {
    uint32_t nBlockCount = 0;
    uint32_t nBlockBytes = 0;
    uint32_t nUndoBytes = 0;
    uint32_t nMinHeight = 0;
    uint32_t nMaxHeight = 0;
    uint64_t nMinTime = 0;
    uint64_t nMaxTime = 0;

    // Counts one more block. Its bytes are counted elsewhere.
    void AddBlock(uint32_t height, uint64_t time);
    std::string ToString() const;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(FieldAs<VarIntFormatter>(self.nBlockCount), FieldAs<VarIntFormatter>(self.nBlockBytes),
               FieldAs<VarIntFormatter>(self.nUndoBytes), FieldAs<VarIntFormatter>(self.nMinHeight),
               FieldAs<VarIntFormatter>(self.nMaxHeight), FieldAs<VarIntFormatter>(self.nMinTime),
               FieldAs<VarIntFormatter>(self.nMaxTime));
    }
};
