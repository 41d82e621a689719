/*
 * Keeps the unspent coins in a key-value database and makes a write that spans several batches
 * recoverable. The first batch replaces the best block by two head blocks, the target and the
 * origin; the last one restores the best block or moves the origin forward. WriteChanges sorts the
 * changed coins by key and passes them to BatchSequence, which fills one batch while another
 * thread writes the one before. Readers go through single lookups or through cursors that divide
 * the coins by the first byte of the transaction's hash.
 */
#include "storage/coins_database.h"

#include "chain/coin_format.h"
#include "logging/logger.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <future>
#include <utility>

namespace {

constexpr unsigned char COIN_KEY = 'C';
// Absent while a write is unfinished, and in a database that has never been written.
constexpr unsigned char BEST_BLOCK_KEY = 'B';
// Holds the target hash first, then the block from which the remaining changes start.
constexpr unsigned char HEAD_BLOCKS_KEY = 'H';
constexpr unsigned char LEGACY_COIN_KEY = 'c';

constexpr double BYTES_PER_MIB = 1 << 20;
// Values of the first byte of a transaction's hash.
constexpr size_t HASH_STARTS = 256;

// A changed coin, in the order of the keys. The start of its transaction's hash settles nearly all
// comparisons without a look at the coin.
struct ChangedCoin {
    // Read as big-endian, the number sorts as the bytes do: 00 ff comes before 01 00. Only a
    // pointer to the coin is kept, so the cached coin must outlive this object.
    explicit ChangedCoin(const CachedCoin& coin)
        : hash_start{ReadBigEndian64(coin.outpoint.hash.data())}, entry{&coin}
    {
    }
    bool operator<(const ChangedCoin& other) const
    {
        if (hash_start != other.hash_start) return hash_start < other.hash_start;
        // Needed for outputs of the same transaction, whose hash starts are equal.
        return entry->outpoint < other.entry->outpoint;
    }

    uint64_t hash_start;
    const CachedCoin* entry;
};

// The key of a coin. Outputs of one transaction stand beside each other.
struct CoinKey {
    unsigned char type{COIN_KEY};
    COutPoint outpoint{};

    static void VisitFields(auto& self, auto& fields)
    {
        // The type byte leads, so all coins form one unbroken range of keys; the hash follows,
        // which lets a cursor start at a given first byte.
        fields(self.type, self.outpoint.hash, FieldAs<VarIntFormatter>(self.outpoint.n));
    }
};

// Walks the coins whose transaction's hash starts with a byte from `begin` up to, not including, `end`.
class CCoinsViewDBCursor final : public CCoinsViewCursor
{
public:
    CCoinsViewDBCursor(std::shared_ptr<const CDBWrapper> database, const uint256& best_block, size_t begin,
                       size_t end)
        : CCoinsViewCursor{best_block},
          m_database{std::move(database)}, m_cursor{m_database->NewCursor()}, m_end{end}
    {
        // A two-byte prefix is enough to land on the first coin at or after `begin`. If `begin`
        // equals `end`, the cursor is invalid from the start.
        m_cursor->Seek(std::pair{COIN_KEY, static_cast<unsigned char>(begin)});
        ReadKey();
    }

    bool CurrentKey(COutPoint& outpoint) const override
    {
        if (!IsValid()) return false;
        outpoint = m_key.outpoint;
        return true;
    }
    bool CurrentValue(UnspentCoin& coin) const override
    {
        FormattedField<CoinFormatter, UnspentCoin> value{coin};
        return m_cursor->ReadValue(value);
    }
    // m_end can be 256, which no byte reaches, so the last part runs to the end of the coins.
    bool IsValid() const override { return m_key.type == COIN_KEY && *m_key.outpoint.hash.data() < m_end; }
    void Next() override
    {
        m_cursor->Next();
        ReadKey();
    }

private:
    void ReadKey()
    {
        // Type 0 is no coin type, so it ends the walk, both at the end of the database and at a
        // key that does not parse as a coin key.
        if (!m_cursor->IsValid() || !m_cursor->ReadKey(m_key)) m_key.type = 0;
    }

    // Keeps the database open while the cursor lives, and makes ResizeDBCache leave it alone.
    // Declared before m_cursor so that the cursor is destroyed first.
    const std::shared_ptr<const CDBWrapper> m_database;
    const std::unique_ptr<CDBCursor> m_cursor;
    const size_t m_end;
    CoinKey m_key;
};

// For tests of the recovery: dies between two batches of one write.
void MaybeCrash(int crash_ratio)
{
    // Zero turns this off; a ratio of 10 ends the process after one partial batch in ten on
    // average.
    if (crash_ratio == 0) return;
    static FastRandomGenerator random;
    if (random.UniformBelow(crash_ratio) != 0) return;
    LOG_INFO("Simulating a crash. Goodbye.\n");
    // Skips destructors and exit handlers, as a real crash would.
    std::_Exit(EXIT_SUCCESS);
}

// The batches of one write. While one is filled, another thread hands the one before to the database.
class BatchSequence
{
public:
    BatchSequence(CDBWrapper& database, const CoinsDatabaseOptions& options)
        : m_database{database}, m_options{options}, m_batches{CDBWriteBatch{database},
                                                              CDBWriteBatch{database}}
    {
    }

    // StartCommit switches batches, so fetch this anew after AddInOrder rather than keep the
    // reference.
    CDBWriteBatch& Current() { return m_batches[m_current]; }

    void AddInOrder(std::vector<ChangedCoin> changes)
    {
        std::sort(changes.begin(), changes.end());
        // In this order the coins lie all over the memory: each is fetched some steps before its turn.
        constexpr size_t COIN_STEPS = 16, SCRIPT_STEPS = 8;
        // For an empty list this wraps around, but the loop then never runs. Otherwise it keeps
        // the look-ahead within the list.
        const size_t last = changes.size() - 1;
        for (size_t i = 0; i < changes.size(); ++i) {
            const CachedCoin* next = changes[std::min(i + COIN_STEPS, last)].entry;
            __builtin_prefetch(&next->outpoint);
            __builtin_prefetch(&next->coin);
            // The script's address is read from the coin, so the coin has to arrive first: coin 24
            // is requested at step 8 and its script at step 16.
            next = changes[std::min(i + SCRIPT_STEPS, last)].entry;
            __builtin_prefetch(next->coin.out.scriptPubKey.data());
            Add(*changes[i].entry);
            // What stays below the limit remains in the batch and is joined by the next group.
            if (Current().ApproximateSize() > m_options.partial_batch_bytes) StartCommit();
        }
    }

    // Throws when the last partial batch could not be written.
    void WaitForDatabase()
    {
        // The future is not valid before the first commit or after an earlier get().
        if (m_commit.valid()) m_commit.get();
    }

private:
    void Add(const CachedCoin& entry)
    {
        const CoinKey key{.outpoint = entry.outpoint};
        if (entry.coin.IsSpent()) {
            Current().Erase(key);
        } else {
            Current().Write(key, FieldAs<CoinFormatter>(entry.coin));
        }
    }

    void StartCommit()
    {
        // The other batch may still be on its way to the database. After the wait it is written
        // and cleared, ready to be filled.
        WaitForDatabase();
        // The capture binds the full batch here, before m_current changes; calling Current()
        // inside the task could pick the other one.
        m_commit = std::async([this, &batch = Current()] { Commit(batch); });
        m_current = 1 - m_current;
    }

    void Commit(CDBWriteBatch& batch)
    {
        LOG_DEBUG(LogCategory::COINDB, "Writing partial batch of %.2f MiB\n",
                  batch.ApproximateSize() / BYTES_PER_MIB);
        m_database.WriteBatch(batch, /*sync=*/true); // or a power cut might take this one and leave the last
        batch.Clear();
        MaybeCrash(m_options.crash_ratio);
    }

    CDBWrapper& m_database;
    const CoinsDatabaseOptions& m_options;
    std::array<CDBWriteBatch, 2> m_batches;
    size_t m_current{0};
    std::future<void> m_commit; // ends before the batches do
};

} // namespace

CCoinsViewDB::CCoinsViewDB(DatabaseParams params, CoinsDatabaseOptions options)
    : m_params{std::move(params)}, m_options{options}, m_database{std::make_unique<CDBWrapper>(m_params)}
{
}

// The pointer is null after ResizeDBCache closed the database and failed to open it again.
CDBWrapper& CCoinsViewDB::Database() const
{
    if (!m_database) throw dbwrapper_error("The coins database could not be opened again");
    return *m_database;
}

std::optional<UnspentCoin> CCoinsViewDB::LookupCoin(const COutPoint& outpoint) const
{
    UnspentCoin coin;
    FormattedField<CoinFormatter, UnspentCoin> value{coin};
    if (!Database().Read(CoinKey{.outpoint = outpoint}, value)) return std::nullopt;
    return coin;
}

bool CCoinsViewDB::HaveCoin(const COutPoint& outpoint) const
{
    return Database().Exists(CoinKey{.outpoint = outpoint});
}

// A null hash means either a new database or an unfinished write; ListHeadBlocks tells the two
// apart.
uint256 CCoinsViewDB::GetBestBlock() const
{
    uint256 best_block;
    return Database().Read(BEST_BLOCK_KEY, best_block) ? best_block : uint256{};
}

std::vector<uint256> CCoinsViewDB::ListHeadBlocks() const
{
    std::vector<uint256> heads;
    return Database().Read(HEAD_BLOCKS_KEY, heads) ? heads : std::vector<uint256>{};
}

// Gives the best block if there is one, a null hash for a new database, or the old origin if an
// unfinished write had the same target. An unfinished write to another target gives none, and
// BatchWrite fails.
std::optional<uint256> CCoinsViewDB::FindStartOfWrite(const uint256& target) const
{
    const uint256 best_block = GetBestBlock();
    if (!best_block.IsNull()) return best_block;
    const std::vector<uint256> heads = ListHeadBlocks();
    if (heads.size() != 2) return best_block;
    // Repeating a write to the same target is harmless, since it erases or overwrites the same
    // keys.
    if (heads[0] == target) return heads[1];
    LOG_LINE(LogCategory::COINDB, LogLevel::Error,
             "The coins database detected an inconsistent state, likely due to a previous crash or "
             "shutdown. You will need to restart quorvaned with the -reindex-chainstate or -reindex "
             "configuration option.\n");
    return std::nullopt;
}

bool CCoinsViewDB::BatchWrite(CoinsFlushCursor& cursor, const uint256& target)
{
    FATAL_CHECK(!target.IsNull());
    const std::optional<uint256> old_tip = FindStartOfWrite(target);
    return old_tip && WriteChanges(cursor, target, *old_tip, /*reached=*/target);
}

// Needs an unfinished write and takes its target and origin from the head blocks. The write is
// complete once `reached` equals that target.
bool CCoinsViewDB::ContinueWrite(CoinsFlushCursor& cursor, const uint256& reached)
{
    const std::vector<uint256> heads = ListHeadBlocks();
    FATAL_CHECK(heads.size() == 2);
    return WriteChanges(cursor, heads[0], heads[1], reached);
}

bool CCoinsViewDB::WriteChanges(CoinsFlushCursor& cursor, const uint256& target, const uint256& origin,
                                const uint256& reached)
{
    size_t changed = 0, visited = 0;
    // One list for each first byte of the hash. Taken in turn, the sorted lists give the order of
    // all keys, with smaller sorts than a single list would need.
    std::array<std::vector<ChangedCoin>, HASH_STARTS> changes;
    for (const CachedCoin* entry = cursor.Begin(); entry != cursor.End(); entry = entry->next) {
        ++visited;
        if (!entry->IsDirty()) continue;
        ++changed;
        changes[*entry->outpoint.hash.data()].emplace_back(*entry);
    }

    BatchSequence batches{Database(), m_options};
    // These two changes enter the first batch ahead of any coin. Otherwise a crash could leave new
    // coins beside the old best block, with no sign of the unfinished write.
    batches.Current().Erase(BEST_BLOCK_KEY);
    batches.Current().Write(HEAD_BLOCKS_KEY, std::vector<uint256>{target, origin});
    // What comes in the order of its keys need not be merged in the database.
    for (std::vector<ChangedCoin>& group : changes) batches.AddInOrder(std::exchange(group, {}));
    // The final batch must not overtake a partial one, or the database could claim a block whose
    // coins are not all written.
    batches.WaitForDatabase();
    CDBWriteBatch& batch = batches.Current();
    if (reached == target) {
        batch.Erase(HEAD_BLOCKS_KEY);
        batch.Write(BEST_BLOCK_KEY, target);
    } else {
        // The target stays, and the origin moves to the block reached, from which the next
        // ContinueWrite goes on.
        batch.Write(HEAD_BLOCKS_KEY, std::vector<uint256>{target, reached});
    }

    LOG_DEBUG(LogCategory::COINDB, "Writing final batch of %.2f MiB\n",
              batch.ApproximateSize() / BYTES_PER_MIB);
    // Blocks that lead up to the target may be pruned next: the coins are on the disk before that.
    const bool success = Database().WriteBatch(batch, /*sync=*/true);
    LOG_DEBUG(LogCategory::COINDB,
              "Committed %u changed transaction outputs (out of %u) to coin database...\n", changed, visited);
    return success;
}

std::unique_ptr<CCoinsViewCursor> CCoinsViewDB::Cursor() const { return std::move(PartCursors(1).front()); }

// Each end is computed as the next begin, so no coin is skipped or visited twice: three parts
// cover 0 to 85, 85 to 170 and 170 to 256. The best block is read apart from the cursors, so no
// write may run in between.
std::vector<std::unique_ptr<CCoinsViewCursor>> CCoinsViewDB::PartCursors(size_t count) const
{
    const uint256 best_block = GetBestBlock();
    std::vector<std::unique_ptr<CCoinsViewCursor>> cursors;
    for (size_t i = 0; i < count; ++i) {
        cursors.push_back(std::make_unique<CCoinsViewDBCursor>(
            m_database, best_block, i * HASH_STARTS / count, (i + 1) * HASH_STARTS / count));
    }
    return cursors;
}

size_t CCoinsViewDB::EstimateDiskSize() const
{
    // The range ends before the next type byte, so it covers coin keys alone.
    return Database().EstimateRangeSize(COIN_KEY, static_cast<unsigned char>(COIN_KEY + 1));
}

void CCoinsViewDB::ResizeDBCache(size_t cache_size)
{
    // Reopening would lose a database held in memory, and a living cursor shares ownership of the
    // old handle, so closing it here would have no effect.
    if (m_params.in_memory || m_database.use_count() > 1) return;
    if (!HasEnoughDiskSpace(m_params.directory)) return;
    // The old handle holds the directory's lock.
    m_database.reset();
    m_params.cache_size = cache_size;
    // Otherwise a database first opened with wiping would lose its coins on reopening.
    m_params.wipe_existing = false;
    m_database = std::make_unique<CDBWrapper>(m_params);
}

bool CCoinsViewDB::HasLegacyCoinRecords() const
{
    const std::unique_ptr<CDBCursor> cursor = Database().NewCursor();
    // The three other key types are capital letters and sort before this one, so a valid position
    // here means that an old record follows.
    cursor->Seek(std::pair{LEGACY_COIN_KEY, uint256{}});
    return cursor->IsValid();
}
