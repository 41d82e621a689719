#pragma once

#include "primitives/block.h"
#include "serialize/file_streams.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct FlatFilePos;
namespace node {
class BlockManager;
} // namespace node

// A block that stays in its file, even if that is pruned, and is read transaction by transaction. One thread
// uses it at a time.
class StoredBlock
{
public:
    // Null, with a line in the log, when the file has no such block there.
    static std::shared_ptr<StoredBlock> Open(const node::BlockManager& blockman, const FlatFilePos& position,
                                             const uint256& hash);

    const CBlockHeader& Header() const { return m_header; }
    // In bytes; the stripped size leaves witnesses out.
    uint64_t Size() const { return m_size; }
    uint64_t StrippedSize() const { return m_stripped_size; }
    const std::vector<uint256>& Txids() const { return m_txids; }
    uint64_t TransactionSize(size_t index) const { return m_positions.at(index + 1) - m_positions.at(index); }
    // Throws std::ios_base::failure when the file can no longer be read.
    CTransaction ReadTransaction(size_t index);

private:
    StoredBlock(const node::BlockManager& blockman, const FlatFilePos& position);

    CTransaction ReadNext();

    AutoFile m_file;
    CBlockHeader m_header;
    std::vector<uint256> m_txids;
    std::vector<int64_t> m_positions; // and, at last, the end
    uint64_t m_size;
    uint64_t m_stripped_size;
};
