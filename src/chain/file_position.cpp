/*
 * Formats the file number and position as readable text.
 */
#include "chain/file_position.h"

#include "util/format.h"

std::string FlatFilePos::ToString() const
{
    return tinyformat::formatString("FlatFilePos(nFile=%i, nPos=%i)", nFile, nPos);
}
