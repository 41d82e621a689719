/*
 * Keeps running totals and a set hash of the unspent coins, and stores a snapshot of the totals
 * for each block it appends. Appending runs a block through ApplyBlock() with direction 1.
 * Rewinding first copies the height records under their block hashes, then takes blocks out from
 * the tip downwards with direction -1. Both change m_muhash and m_totals in place, so blocks must
 * come in chain order. The snapshots hold only the finalized hash; the state that can be continued
 * is written at a commit, and CustomInit() checks that the two agree.
 */
#include "index/coin_statistics_index.h"

#include "chain/block_index.h"
#include "chain/undo.h"
#include "consensus/block_subsidy.h"
#include "index/height_records.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <utility>

std::unique_ptr<CoinStatsIndex> g_coin_statistics_index;

namespace {

constexpr unsigned char MUHASH_KEY = 'M';
constexpr unsigned char VERSION_KEY = 'V';
// Stands for the rules by which the figures are computed.
constexpr int32_t INDEX_VERSION = 2;

// The lock covers only the lookup, and the reference outlives it. The hash must be one that the
// block tree knows, or the process stops.
const CBlockIndex& FindBlock(ChainstateManager& chainman, const uint256& hash)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* const entry = chainman.m_tree.Find(hash);
    FATAL_CHECK(entry);
    return *entry;
}

} // namespace

CoinStatsIndex::CoinStatsIndex(IndexServices services, const IndexDatabaseOptions& options)
    : BaseIndex{std::move(services), "coinstatsindex"}
{
    const std::filesystem::path directory = IndexDirectory(m_services, "coinstats") / "db";
    m_db = OpenDatabase(directory, options);
    // Without a stored hash there is no committed state to judge, so the version is simply written
    // below. With one, a version that cannot be read counts as 0, which differs from 2 and leads
    // to a rebuild.
    if (m_db->Exists(MUHASH_KEY)) {
        int32_t version = 0;
        if (!m_db->Read(VERSION_KEY, version)) version = 0;
        if (version != INDEX_VERSION) {
            LOG_INFO("%s: on-disk index version %d does not match expected %d; wiping and rebuilding the "
                     "index with current semantics\n",
                     IndexName(), version, INDEX_VERSION);
            // The assignment below would open the new database before it let go of the old one, so
            // without this both would have the same directory open at once.
            m_db.reset();
            IndexDatabaseOptions anew = options;
            anew.wipe = true;
            m_db = OpenDatabase(directory, anew);
        }
    }
    m_db->Write(VERSION_KEY, INDEX_VERSION);
}

// Stops the work while m_db and the totals still exist; when the base destructor runs, they are
// already gone.
CoinStatsIndex::~CoinStatsIndex() { InterruptAndStop(); }

bool CoinStatsIndex::CustomInit(const std::optional<IndexBlockRef>& best)
{
    m_muhash = {};
    m_totals = {};
    const auto report_corruption = [&] {
        LOG_ERROR("CustomInit: Cannot read current %s state; index may be corrupted\n", IndexName());
        return false;
    };
    MultisetHash3072 stored_muhash;
    // Only a hash that is there but unreadable fails at this point. A missing one stays at its
    // default and, if there is a best block, has to pass the comparison below.
    if (m_db->Exists(MUHASH_KEY) && !m_db->Read(MUHASH_KEY, stored_muhash)) return report_corruption();
    if (!best) return true;

    const auto entry = ReadBlockEntry<CoinStatsIndexEntry>(*m_db, *best);
    m_muhash = stored_muhash;
    // The entry was written when its block was appended and the hash at a commit, so they could
    // belong to different blocks. The totals are taken over only once the finalized hash equals
    // the one in the entry.
    if (!entry || FinalizedMuHash() != entry->muhash) return report_corruption();
    m_totals = *entry;
    return true;
}

bool CoinStatsIndex::CustomAppend(const IndexBlockInfo& block)
{
    const CBlockIndex& entry = FindBlock(m_services.chainman, block.hash);
    CBlockUndo undo;
    // The genesis block has neither a parent nor undo data, so its undo stays empty.
    if (block.height > 0) {
        if (!m_services.chainman.m_blockman.ReadBlockUndo(undo, entry)) return false;
        FATAL_CHECK(block.prev_hash);
        // Just the presence of the parent's entry matters, as m_totals already holds its figures.
        // Block 101 is refused if no entry for its parent at height 100 can be found.
        if (!ReadParentEntry({*block.prev_hash, block.height - 1}, __func__)) return false;
    }
    FATAL_CHECK(block.data);
    ApplyBlock(*block.data, undo, entry, /*direction=*/1);
    // This replaces whatever block was recorded at the height before, which is why CustomRewind()
    // copies the records first.
    return m_db->Write(HeightKey{static_cast<uint32_t>(block.height)},
                       HeightRecord<CoinStatsIndexEntry>{block.hash, m_totals});
}

bool CoinStatsIndex::CustomCommit(CDBWriteBatch& batch)
{
    // Only here, so that it always belongs to the best block that is stored with it.
    batch.Write(MUHASH_KEY, m_muhash);
    return true;
}

bool CoinStatsIndex::CustomRewind(const IndexBlockRef& current, const IndexBlockRef& new_tip)
{
    CDBWriteBatch batch{*m_db};
    // Has to be stored before new blocks take over these heights. Going from 105 back to 103
    // copies the records of 103, 104 and 105, while the loop below takes out only 105 and 104.
    if (!CopyHeightIndexToHashIndex<CoinStatsIndexEntry>(*m_db->NewCursor(), batch, IndexName(),
                                                         new_tip.height, current.height) ||
        !m_db->WriteBatch(batch)) {
        return false;
    }
    const CBlockIndex* entry = &FindBlock(m_services.chainman, current.hash);
    for (; entry->nHeight > new_tip.height; entry = entry->pprev) {
        CBlock block;
        if (!m_services.chainman.m_blockman.ReadBlock(block, *entry)) {
            LOG_ERROR("%s: Failed to read block %s from disk\n", __func__, entry->GetBlockHash().GetHex());
            return false;
        }
        if (!ReverseBlock(block, *entry)) return false;
    }
    return true;
}

bool CoinStatsIndex::CustomReset()
{
    m_muhash = {};
    m_totals = {};
    return true;
}

bool CoinStatsIndex::ReverseBlock(const CBlock& block, const CBlockIndex& entry)
{
    // The genesis block cannot be taken out, as there is no earlier entry to compare with.
    FATAL_CHECK(entry.pprev);
    CBlockUndo undo;
    if (!m_services.chainman.m_blockman.ReadBlockUndo(undo, entry)) return false;
    const auto expected = ReadParentEntry({entry.pprev->GetBlockHash(), entry.nHeight - 1}, __func__);
    if (!expected) return false;
    ApplyBlock(block, undo, entry, /*direction=*/-1);
    // The process stops where the figures went wrong, rather than to keep wrong ones.
    FATAL_CHECK(m_totals == *expected);
    return true;
}

void CoinStatsIndex::ApplyBlock(const CBlock& block, const CBlockUndo& undo, const CBlockIndex& entry,
                                int direction)
{
    // The sign is put in here, so the same additions below take a block out when the direction is
    // -1.
    const CAmount subsidy = direction * CalculateBlockSubsidy(entry, m_services.chainman.GetConsensus());
    m_totals.total_subsidy += subsidy;
    if (entry.nHeight == 0) {
        // Its coins never came to be.
        m_totals.total_unspendable_amount += subsidy;
        m_totals.total_unspendables_genesis_block += subsidy;
    } else {
        // The coinbase spends no coins and has no undo record: 3 transactions come with 2 records,
        // and transaction i uses record i - 1.
        FATAL_CHECK(undo.transactions.size() + 1 == block.vtx.size());
        for (size_t i = 0; i < block.vtx.size(); ++i) {
            const CTransaction& tx = *block.vtx[i];
            // The outputs of such a coinbase never enter the set, so the subsidy is booked as
            // unspendable in their place.
            if (i == 0 && IsDuplicateCoinbaseUnspendableBlock(entry)) {
                m_totals.total_unspendable_amount += subsidy;
                m_totals.total_unspendables_bip30 += subsidy;
                continue;
            }
            for (uint32_t n = 0; n < tx.vout.size(); ++n) {
                ApplyOutput({tx.GetHash(), n}, {tx.vout[n], static_cast<uint32_t>(entry.nHeight), i == 0},
                            direction);
            }
            if (i == 0) continue;
            const std::vector<UnspentCoin>& spent_coins = undo.transactions[i - 1].spent_coins;
            FATAL_CHECK(spent_coins.size() == tx.vin.size());
            for (size_t n = 0; n < tx.vin.size(); ++n) {
                ApplySpentCoin(tx.vin[n].prevout, spent_coins[n], direction);
            }
        }
    }
    // What came in, less what is accounted for, is the reward the miner left unclaimed. With a
    // subsidy of 50, spent coins of 10, new outputs of 9 and a coinbase of 50, that is 60 - 59 =
    // 1. Adding it to the unspendable amount brings the running balance back to zero, so the next
    // block shows only its own remainder. Taking this block out leaves just that 1 on the right,
    // and the result is -1, which cancels it.
    const CAmount unclaimed = (m_totals.total_subsidy + m_totals.total_prevout_spent_amount) -
                              (m_totals.total_new_outputs_ex_coinbase_amount +
                               m_totals.total_coinbase_amount + m_totals.total_unspendable_amount);
    m_totals.total_unspendable_amount += unclaimed;
    m_totals.total_unspendables_unclaimed_rewards += unclaimed;
    m_totals.muhash = FinalizedMuHash();
}

void CoinStatsIndex::ApplyOutput(const COutPoint& outpoint, const UnspentCoin& coin, int direction)
{
    const CAmount amount = direction * coin.out.nValue;
    // These outputs count as issued money that is lost, but never become part of the set or its
    // hash.
    if (coin.out.scriptPubKey.IsProvablyUnspendable()) {
        m_totals.total_unspendable_amount += amount;
        m_totals.total_unspendables_scripts += amount;
        return;
    }
    (coin.IsFromCoinbase() ? m_totals.total_coinbase_amount
                           : m_totals.total_new_outputs_ex_coinbase_amount) += amount;
    ApplyToSet(outpoint, coin, direction);
}

void CoinStatsIndex::ApplySpentCoin(const COutPoint& outpoint, const UnspentCoin& coin, int direction)
{
    m_totals.total_prevout_spent_amount += direction * coin.out.nValue;
    // Spending raises the spent amount but shrinks the set, hence the opposite sign. Taking the
    // block out puts the coin back.
    ApplyToSet(outpoint, coin, -direction);
}

// Here the direction is that of the set: 1 inserts the coin and -1 removes it.
void CoinStatsIndex::ApplyToSet(const COutPoint& outpoint, const UnspentCoin& coin, int direction)
{
    if (direction > 0) {
        MuHashInsertCoin(m_muhash, outpoint, coin);
    } else {
        MuHashRemoveCoin(m_muhash, outpoint, coin);
    }
    // The count is unsigned, so adding -1 wraps around and takes one off: 5 becomes 4. The size
    // below works the same way, and its cast keeps the product signed.
    m_totals.transaction_output_count += direction;
    m_totals.total_amount += direction * coin.out.nValue;
    m_totals.bogo_size += direction * static_cast<int64_t>(CoinBogoSize(coin.out.scriptPubKey));
}

uint256 CoinStatsIndex::FinalizedMuHash()
{
    uint256 result;
    m_muhash.Finalize(result.data());
    return result;
}

std::optional<CoinStatsIndexEntry> CoinStatsIndex::ReadParentEntry(const IndexBlockRef& parent,
                                                                   const char* caller) const
{
    const auto record = ReadHeightRecord<CoinStatsIndexEntry>(*m_db, parent.height);
    if (!record) return std::nullopt;
    // After a reorganization the height may belong to a block of another branch; the parent's
    // entry is then looked up by hash.
    if (record->first == parent.hash) return record->second;
    LOG_INFO("WARNING: previous block header belongs to unexpected block %s; expected %s\n",
             record->first.GetHex(), parent.hash.GetHex());
    auto entry = ReadHashRecord<CoinStatsIndexEntry>(*m_db, parent.hash);
    if (!entry) {
        LOG_ERROR("%s: previous block header not found; expected %s\n", caller, parent.hash.GetHex());
    }
    return entry;
}

std::optional<CoinStatsRecord> CoinStatsIndex::FindStats(const CBlockIndex& block) const
{
    const IndexBlockRef ref{block.GetBlockHash(), block.nHeight};
    const auto entry = ReadBlockEntry<CoinStatsIndexEntry>(*m_db, ref);
    if (!entry) return std::nullopt;
    CoinStatsRecord stats{ref.height, ref.hash};
    // Assigns only the base part that both types share; the entry's own fields follow one by one.
    static_cast<IssuedCoinTotals&>(stats) = *entry;
    stats.from_index = true;
    stats.set_hash = entry->muhash;
    stats.outputs = entry->transaction_output_count;
    stats.bogo_size = entry->bogo_size;
    stats.total_amount = entry->total_amount;
    return stats;
}
