/*
 * Maps transaction ids to places in the block files and reads the transactions from there.
 * CustomAppend() writes one record for each transaction of a block, and FindTx() looks a record up
 * and has ReadTx() fetch the transaction with its block's hash. The database holds positions only,
 * so a lookup also needs the block file. FitsStoredBlocks() uses the same path to test the index
 * against a sample of blocks.
 */
#include "index/transaction_index.h"

#include "chain/active_chain.h"
#include "chain/block_index.h"
#include "chain/file_position.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "serialize/serialize.h"
#include "storage/block_manager.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <cstdio>
#include <exception>
#include <utility>

std::unique_ptr<TxIndex> g_transaction_index;

namespace {

constexpr unsigned char TRANSACTION_KEY = 't';

using TransactionKey = std::pair<unsigned char, uint256>;

struct TxDiskPosition {
    FlatFilePos block;
    uint32_t tx_offset{0}; // counts from the end of the block's header

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.block, FieldAs<VarIntFormatter>(self.tx_offset));
    }
};

std::optional<IndexedTransaction> ReadTx(const node::BlockManager& blockman, const TxDiskPosition& position)
{
    AutoFile file{blockman.OpenBlockFile(position.block)};
    if (file.IsNull()) {
        LOG_ERROR("FindTx: OpenBlockFile failed\n");
        return std::nullopt;
    }
    CBlockHeader header;
    TransactionRef tx;
    try {
        file >> header;
        // Reading the header has moved the file to its end, which is where the offset counts from.
        file.seek(position.tx_offset, SEEK_CUR);
        file >> WithParams(WITH_WITNESS, tx);
    } catch (const std::exception& error) {
        LOG_ERROR("FindTx: Deserialize or I/O error - %s\n", error.what());
        return std::nullopt;
    }
    return IndexedTransaction{header.GetHash(), std::move(tx)};
}

} // namespace

// The services have been moved into the base by the time m_db is opened, so the directory comes
// from m_services.
TxIndex::TxIndex(IndexServices services, const IndexDatabaseOptions& options)
    : BaseIndex{std::move(services), "txindex"}, m_db{OpenDatabase(IndexDirectory(m_services, "txindex"),
                                                                   options)}
{
}

TxIndex::~TxIndex() { InterruptAndStop(); }

bool TxIndex::CustomAppend(const IndexBlockInfo& block)
{
    // Nobody can spend from the genesis block.
    if (block.height == 0) return true;
    FATAL_CHECK(block.data);
    // The number of transactions stands between the header and the first of them. For 300
    // transactions it takes 3 bytes, so the first offset is 3; if that one has 250 bytes, the
    // second is at 253.
    TxDiskPosition position{.block = {block.block_file, block.block_offset},
                            .tx_offset = static_cast<uint32_t>(CompactSizeLength(block.data->vtx.size()))};
    CDBWriteBatch batch{*m_db};
    for (const TransactionRef& tx : block.data->vtx) {
        batch.Write(TransactionKey{TRANSACTION_KEY, tx->GetHash()}, position);
        // The size must include the witness, as the block files do, or all later offsets would be
        // off.
        position.tx_offset += GetSerializedSize(*tx, WITH_WITNESS);
    }
    return m_db->WriteBatch(batch);
}

std::optional<IndexedTransaction> TxIndex::FindTx(const uint256& txid) const
{
    TxDiskPosition position;
    if (!m_db->Read(TransactionKey{TRANSACTION_KEY, txid}, position)) return std::nullopt;
    std::optional<IndexedTransaction> found = ReadTx(m_services.chainman.m_blockman, position);
    // The position alone does not prove that the right transaction was read.
    if (found && found->tx->GetHash() != txid) {
        LOG_ERROR("%s: txid mismatch\n", __func__);
        return std::nullopt;
    }
    return found;
}

bool TxIndex::FitsStoredBlocks(const CBlockIndex& best) const
{
    const UniqueLock lock{cs_main};
    const node::BlockManager& blockman = m_services.chainman.m_blockman;
    // A locator lists the newest blocks and then ever wider steps back to genesis, so few blocks
    // are read even on a long chain.
    return std::ranges::all_of(MakeBlockLocator(&best).vHave, [&](const uint256& hash) {
        const CBlockIndex& block = *blockman.m_tree.Find(hash);
        // The genesis block is not indexed, and a block without stored data has nothing to
        // compare.
        if (block.nHeight == 0 || !(block.nStatus & BLOCK_HAVE_DATA)) return true;
        const auto coinbase = ReadTx(
            blockman, {.block = block.DataFilePos(), .tx_offset = uint32_t(CompactSizeLength(block.nTx))});
        // An unreadable block says nothing about the index and passes; a coinbase that was read
        // but cannot be found fails the check.
        return !coinbase || FindTx(coinbase->tx->GetHash());
    });
}
