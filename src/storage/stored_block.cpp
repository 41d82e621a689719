/*
 * Indexes a block in one pass over its file and later fetches single transactions by seeking. Open
 * builds the object, compares the header's hash with the one asked for and turns exceptions into
 * null. The constructor and ReadTransaction share one file cursor, and ReadNext reads wherever
 * that stands.
 */
#include "storage/stored_block.h"

#include "logging/logger.h"
#include "storage/block_manager.h"

#include <cstdio>
#include <exception>
#include <utility>

std::shared_ptr<StoredBlock> StoredBlock::Open(const node::BlockManager& blockman,
                                               const FlatFilePos& position, const uint256& hash)
{
    try {
        std::shared_ptr<StoredBlock> block{new StoredBlock{blockman, position}};
        if (block->m_header.GetHash() == hash) return block;
        LOG_ERROR("Another block than %s stands at %s\n", hash.GetHex(), position.ToString());
    } catch (const std::exception& error) {
        LOG_ERROR("Block %s cannot be read at %s: %s\n", hash.GetHex(), position.ToString(), error.what());
    }
    return nullptr;
}

StoredBlock::StoredBlock(const node::BlockManager& blockman, const FlatFilePos& position)
    : m_file{blockman.OpenBlockFile(position)}
{
    m_file >> WithParams(WITH_WITNESS, m_header);
    const uint64_t count = ReadCompactSize(m_file);
    // Header and transaction count hold no witnesses, so the bytes read so far count in full: 81
    // for an 80-byte header and a one-byte count.
    m_stripped_size = m_file.tell() - position.nPos;
    for (uint64_t i = 0; i < count; ++i) {
        m_positions.push_back(m_file.tell());
        const CTransaction transaction = ReadNext();
        m_txids.push_back(transaction.GetHash());
        m_stripped_size += GetSerializedSize(transaction, WITHOUT_WITNESS);
    }
    // With the end appended, n transactions have n + 1 positions, so the last one's size is a
    // difference too.
    m_positions.push_back(m_file.tell());
    m_size = m_positions.back() - position.nPos;
}

CTransaction StoredBlock::ReadTransaction(size_t index)
{
    m_file.seek(m_positions.at(index), SEEK_SET);
    return ReadNext();
}

CTransaction StoredBlock::ReadNext()
{
    CMutableTransaction transaction;
    m_file >> WithParams(WITH_WITNESS, transaction);
    return CTransaction{std::move(transaction)};
}
