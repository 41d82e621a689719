/*
 * Widens the height and time ranges of a block file with each block added and prints its totals.
 */
#include "chain/block_file_info.h"

#include "util/clock.h"
#include "util/format.h"

#include <algorithm>

void CBlockFileInfo::AddBlock(uint32_t height, uint64_t time)
{
    // The minimums start at 0, which no later block could go below, so the first block sets them
    // outright. The count must therefore rise after both tests.
    if (nBlockCount == 0 || height < nMinHeight) nMinHeight = height;
    if (nBlockCount == 0 || time < nMinTime) nMinTime = time;
    ++nBlockCount;
    nMaxHeight = std::max(nMaxHeight, height);
    nMaxTime = std::max(nMaxTime, time);
}

std::string CBlockFileInfo::ToString() const
{
    return tinyformat::formatString("CBlockFileInfo(blocks=%u, size=%u, heights=%u...%u, time=%s...%s)",
                                    nBlockCount, nBlockBytes, nMinHeight, nMaxHeight,
                                    FormatUtcDate(static_cast<int64_t>(nMinTime)),
                                    FormatUtcDate(static_cast<int64_t>(nMaxTime)));
}
