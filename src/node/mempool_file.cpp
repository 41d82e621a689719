/*
 * Saves the mempool to a file and offers it back to a mempool later. DumpMempool copies what it
 * needs under the mempool's lock, then writes the copy to a second file that replaces the old one
 * when it is complete. LoadMempool hands the file to a MempoolLoader, which reads the parts in the
 * order in which WriteSnapshot wrote them and tries each transaction as it comes. Read and write
 * errors travel as exceptions to these two functions, which log them and return false.
 */
#include "node/mempool_file.h"

#include "common/args.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "serialize/file_streams.h"
#include "serialize/streams.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "util/clock.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <chrono>
#include <cstdint>
#include <exception>
#include <map>
#include <set>
#include <stdexcept>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr uint64_t PLAIN_VERSION = 1;
constexpr uint64_t OBFUSCATED_VERSION = 2;
constexpr size_t KEY_BYTES = 8;

// What the file keeps of a mempool.
struct MempoolSnapshot {
    // Copies all three parts under one lock, so that they agree with each other, and leaves the
    // slow writing for after its release.
    explicit MempoolSnapshot(const CTxMemPool& mempool)
    {
        const UniqueLock lock{mempool.cs_mempool};
        transactions = mempool.AllEntryInfo();
        for (const PrioritisedTxInfo& info : mempool.ListFeeDeltas()) {
            // The delta of a transaction in the mempool is written with the transaction itself;
            // listing it here too would store it twice.
            if (!info.in_mempool) other_fee_deltas.emplace(info.txid, info.delta);
        }
        unbroadcast = mempool.GetUnbroadcastTxs();
    }

    std::vector<MempoolTxInfo> transactions;
    // Of transactions that are not in the mempool.
    std::map<uint256, CAmount> other_fee_deltas;
    std::set<uint256> unbroadcast;
};

// The order is version, key if there is one, count, transactions, other fee deltas, unbroadcast
// set. ReadKey and Load depend on it, so a change here needs the same change there.
void WriteSnapshot(AutoFile& file, const MempoolSnapshot& snapshot, bool plain)
{
    std::vector<unsigned char> key(KEY_BYTES);
    file << (plain ? PLAIN_VERSION : OBFUSCATED_VERSION);
    if (!plain) {
        FastRandomGenerator{}.FillBytes(key);
        file << key;
    }
    // Set only after the version and the key are written: the loader must read both before it has
    // a key to set.
    file.SetKey(std::move(key));

    LOG_INFO("Writing %u mempool transactions to file...\n", snapshot.transactions.size());
    file << uint64_t{snapshot.transactions.size()};
    DataStream record;
    for (const MempoolTxInfo& info : snapshot.transactions) {
        record.clear();
        // The file holds a time of day, which still has a meaning in a later run; LoadTransaction
        // turns it back into an age.
        const int64_t time = TimeOfDayAt(std::chrono::seconds{info.time}).count();
        record << WithParams(WITH_WITNESS, *info.tx) << time << info.fee_delta;
        file.write({record.data(), record.size()});
    }
    file << snapshot.other_fee_deltas;
    LOG_INFO("Writing %d unbroadcast transactions to file.\n", snapshot.unbroadcast.size());
    file << snapshot.unbroadcast;
}

// Gives the size of the file.
uint64_t WriteFile(const fs::path& path, std::FILE* handle, const fs::path& new_path,
                   const MempoolSnapshot& snapshot, bool plain, bool skip_commit)
{
    AutoFile file{handle};
    WriteSnapshot(file, snapshot, plain);
    // The data goes to disk before the rename, so that after a crash the final name does not stand
    // for contents that were never written. With skip_commit that assurance is given up for speed.
    if (!skip_commit && !file.SyncToDisk()) throw std::runtime_error{"Commit failed"};
    if (file.close() != 0) throw std::runtime_error{"Close failed"};
    if (!RenameReplacing(new_path, path)) throw std::runtime_error{"Rename failed"};
    return fs::file_size(path);
}

double Seconds(std::chrono::steady_clock::duration time)
{
    return std::chrono::duration<double>{time}.count();
}

// Offers what a file keeps to the mempool. The operations throw for a file that is not whole.
class MempoolLoader
{
public:
    MempoolLoader(CTxMemPool& mempool, Chainstate& chainstate, const MempoolLoadOptions& options)
        : m_mempool{mempool}, m_chainstate{chainstate}, m_options{options}
    {
    }

    bool Load(AutoFile& file)
    {
        // The key has to be set before anything else is read. An unknown version and an interrupt
        // both end the load here without an exception.
        if (!ReadKey(file) || !LoadTransactions(file)) return false;

        std::map<uint256, CAmount> fee_deltas;
        file >> fee_deltas;
        for (const auto& [txid, delta] : fee_deltas) Prioritise(txid, delta);

        std::set<uint256> unbroadcast;
        file >> unbroadcast;
        // The set is read even when it is not wanted, so that a file cut short here still counts
        // as a failure.
        if (m_options.apply_unbroadcast_set) {
            m_unbroadcast = unbroadcast.size();
            for (const uint256& txid : unbroadcast) m_mempool.AddUnbroadcastTx(txid);
        }
        LOG_INFO("Imported mempool transactions from file: %i succeeded, %i failed, %i expired, %i already "
                 "there, %i waiting for initial broadcast\n",
                 m_succeeded, m_failed, m_expired, m_already_there, m_unbroadcast);
        return true;
    }

private:
    static bool ReadKey(AutoFile& file)
    {
        uint64_t version;
        file >> version;
        if (version == OBFUSCATED_VERSION) {
            std::vector<unsigned char> key;
            file >> key;
            file.SetKey(std::move(key));
        }
        return version == PLAIN_VERSION || version == OBFUSCATED_VERSION;
    }

    // False when the node stops.
    bool LoadTransactions(AutoFile& file)
    {
        uint64_t count;
        file >> count;
        LOG_INFO("Loading %u mempool transactions from file...\n", count);
        int tenths_reported = 0;
        for (uint64_t tried = 0; tried < count; ++tried) {
            const int percent = 100.0 * tried / count;
            // Reports once for each tenth reached: of 200 transactions, number 20 gives 10 percent
            // and a line, number 21 gives 10 again and none. With 3 transactions the reports are
            // at 33 and 66 percent.
            if (tenths_reported < percent / 10) {
                LOG_INFO("Progress loading mempool transactions from file: %d%% (tried %u, %u remaining)\n",
                         percent, tried, count - tried);
                tenths_reported = percent / 10;
            }
            LoadTransaction(file);
            // Looked at after every transaction, so that a long file does not hold up shutdown.
            if (m_chainstate.m_chainman.m_interrupt) return false;
        }
        return true;
    }

    void LoadTransaction(AutoFile& file)
    {
        CMutableTransaction contents;
        int64_t time;
        CAmount fee_delta;
        file >> WithParams(WITH_WITNESS, contents) >> time >> fee_delta;
        const TransactionRef tx = MakeTransactionRef(std::move(contents));

        // The delta comes before the attempt, so that it can count towards acceptance. An expired
        // transaction leaves its delta behind as well.
        if (fee_delta != 0) Prioritise(tx->GetHash(), fee_delta);
        // A time that is still to come was written while the clock was ahead.
        const int64_t age = m_options.use_current_time ? 0 : m_now - std::clamp<int64_t>(time, 0, m_now);
        // If now is 1000, a time of 700 gives an age of 300, and 1200 is clamped to 1000 and gives
        // 0. An age equal to the expiry is already too old.
        if (age >= m_mempool.m_opts.expiry.count()) {
            ++m_expired;
            return;
        }
        // From here on the time is on the steady clock: with that clock at 5000 and an age of 300,
        // the transaction enters as of 4700.
        time = SteadySecondsNow().count() - age;
        // Taken anew for each transaction, so that other threads get their turn during a long
        // load. AcceptWithParents runs under it too.
        const UniqueLock lock{cs_main};
        const MempoolAcceptResult result = TakeBackIntoMemoryPool(m_chainstate, tx, time);
        if (result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED) {
            ++m_succeeded;
        } else if (m_mempool.exists(GenTxid::Txid(tx->GetHash()))) {
            ++m_already_there;
        } else if (!AcceptWithParents(tx, time)) {
            ++m_failed;
            // Only a refusal that may be reconsidered is remembered; a child later in the file may
            // still bring this transaction in.
            if (result.m_tx_state.GetResult() == TxValidationResult::TX_RECONSIDERABLE) {
                m_underpaid.emplace(tx->GetHash(), tx);
            }
        }
    }

    // Tries a child together with the parents that were refused for their fees: it may pay for them.
    bool AcceptWithParents(const TransactionRef& child, int64_t time)
    {
        Package package;
        std::set<uint256> parents;
        int64_t refused = 0;
        for (const CTxIn& input : child->vin) {
            const uint256& txid = input.prevout.hash;
            // A child may spend several outputs of one parent, but the package must hold that
            // parent once.
            if (!parents.insert(txid).second) continue;
            if (const auto underpaid = m_underpaid.find(txid); underpaid != m_underpaid.end()) {
                package.push_back(underpaid->second);
                ++refused;
            } else if (TransactionRef parent = m_mempool.get(txid)) {
                package.push_back(std::move(parent));
            }
        }
        // Without a refused parent the package offers nothing new, and the child's own refusal
        // stands.
        if (refused == 0) return false;
        package.push_back(child);
        if (TakeBackPackage(m_chainstate, m_mempool, package, time).m_state.IsInvalid()) return false;
        // The parents were counted as failed when they were refused, the child not yet. With two
        // refused parents, three more succeed and two fewer have failed.
        m_succeeded += refused + 1;
        m_failed -= refused;
        // They are in now, so the next child must not count them again. Parents that came from the
        // mempool are not in the map, and erasing them does nothing.
        for (const uint256& txid : parents) m_underpaid.erase(txid);
        return true;
    }

    void Prioritise(const uint256& txid, CAmount delta)
    {
        if (m_options.apply_fee_delta_priority) m_mempool.PrioritiseTransaction(txid, delta);
    }

    CTxMemPool& m_mempool;
    Chainstate& m_chainstate;
    const MempoolLoadOptions& m_options;
    // Read once, so that all ages in a load are measured from the same moment.
    const int64_t m_now{GetMockableTimeSeconds()};
    std::map<uint256, TransactionRef> m_underpaid;
    int64_t m_succeeded{0};
    int64_t m_failed{0};
    int64_t m_expired{0};
    int64_t m_already_there{0};
    int64_t m_unbroadcast{0};
};

} // namespace

bool DumpMempool(const CTxMemPool& mempool, const fs::path& path, const FileOpener& opener, bool skip_commit)
{
    // Shared by all calls: two dumps to the same path would otherwise write the same ".new" file
    // at once.
    static Mutex one_dump_at_a_time;
    const auto start = std::chrono::steady_clock::now();
    const UniqueLock lock{one_dump_at_a_time};
    const MempoolSnapshot snapshot{mempool};
    const auto copied = std::chrono::steady_clock::now();

    fs::path new_path = path;
    new_path += ".new";
    std::FILE* const handle = opener(new_path, "wb");
    if (!handle) return false;
    try {
        const uint64_t size =
            WriteFile(path, handle, new_path, snapshot, mempool.m_opts.persist_v1_dat, skip_commit);
        LOG_INFO("Dumped mempool: %.3fs to copy, %.3fs to dump, %d bytes dumped to file\n",
                 Seconds(copied - start), Seconds(std::chrono::steady_clock::now() - copied), size);
    } catch (const std::exception& exception) {
        LOG_INFO("Failed to dump mempool: %s. Continuing anyway.\n", exception.what());
        // With an error code, remove does not throw, so a failed cleanup cannot escape from this
        // handler.
        std::error_code ignored;
        fs::remove(new_path, ignored); // it may have taken the last of the disk
        return false;
    }
    return true;
}

bool LoadMempool(CTxMemPool& mempool, const fs::path& path, Chainstate& active_chainstate,
                 const MempoolLoadOptions& options)
{
    if (path.empty()) return false;
    AutoFile file{options.opener(path, "rb")};
    if (file.IsNull()) {
        LOG_INFO("Failed to open mempool file. Continuing anyway.\n");
        return false;
    }
    try {
        return MempoolLoader{mempool, active_chainstate, options}.Load(file);
    } catch (const std::exception& exception) {
        LOG_INFO("Failed to deserialize mempool data on file: %s. Continuing anyway.\n", exception.what());
        return false;
    }
}

bool node::MempoolPersistEnabled(const ArgsManager& args) { return args.OptionBool("-persistmempool", true); }

fs::path node::MempoolDatPath(const ArgsManager& args)
{
    return args.DataDirectory(/*per_network=*/true) / "mempool.dat";
}
