/*
 * Reads old blocks for a wallet to find transactions that it has missed, either when it is
 * attached to a chain or when it searches from a given time. AttachToChain settles the height to
 * begin at, lets GoOnWithSearch resume a search that was cut off, and leaves the rest to CatchUp.
 * These two and RescanFromTime go through ScanForWalletTransactions, which demands a
 * RescanReserver that holds the scan slot, and ChainScan hands the blocks to the wallet. A note in
 * the wallet's database marks a search as due. Progress and requests to abort are shared through
 * Scan().
 */
#include "wallet/rescan.h"

#include "common/args.h"
#include "common/handler.h"
#include "filters/block_filter.h"
#include "interfaces/chain_interface.h"
#include "util/checks.h"
#include "util/stopwatch.h"
#include "wallet/block_walk.h"
#include "wallet/due_search.h"
#include "wallet/records/key_ages.h"
#include "wallet/records/record_batch.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace wallet {
namespace {

using namespace std::chrono_literals;

constexpr auto REPORT_INTERVAL = 60s;
// For so long others wait for the wallet, at most.
constexpr auto MAX_HOLD = 50ms;

// What users see of a scan, from its first block to its end.
class ScanProgress
{
public:
    // The range is measured in guessed progress, from the first block to the tip or to its
    // ancestor at the stop height. Listeners get 0 here and 100 from the destructor, so they see
    // an end however the scan is left.
    ScanProgress(CWallet& wallet, const uint256& start_block, std::optional<int> stop_height)
        : m_wallet{wallet}, m_title{wallet.DisplayName() + " " + Tr("Rescanning…").Translated()},
          m_begin{wallet.chain().guessProgress(start_block)}
    {
        uint256 last = wallet.chain().getLocatorOfTip().vHave.at(0);
        if (stop_height) wallet.chain().findAncestorByHeight(last, *stop_height, FoundBlock().hash(last));
        m_end = wallet.chain().guessProgress(last);
        m_wallet.NotifyRescanProgress(m_title, 0);
    }
    ~ScanProgress() { m_wallet.NotifyRescanProgress(m_title, 100); }
    ScanProgress(const ScanProgress&) = delete;
    ScanProgress& operator=(const ScanProgress&) = delete;

    void Reach(const WalkedBlock& block)
    {
        m_height = block.height;
        m_now = m_wallet.chain().guessProgress(block.hash);
        // A range without length would divide by zero. With a begin of 0.5, an end of 0.9 and a
        // current value of 0.6 the progress is 0.25. Blocks that arrive after m_end was taken can
        // go beyond it and are clamped to 1.
        if (m_end > m_begin) {
            m_wallet.Scan().progress = std::clamp((m_now - m_begin) / (m_end - m_begin), 0.0, 1.0);
        }
    }
    // Every hundred blocks. Listeners may call the wallet.
    void Show()
    {
        // The exchange remembers the hundred that was shown last: heights 1200 to 1299 all give 12
        // and notify once. The initial -1 lets the first block through, whatever its height.
        if (m_end <= m_begin || m_height / 100 == std::exchange(m_shown_hundreds, m_height / 100)) return;
        // The values 0 and 100 mean begin and end to listeners, so the steps between stay within 1
        // and 99.
        m_wallet.NotifyRescanProgress(m_title,
                                      std::clamp(static_cast<int>(m_wallet.Scan().progress * 100), 1, 99));
    }
    int Height() const { return m_height; }
    double Now() const { return m_now; }

private:
    CWallet& m_wallet;
    const std::string m_title;
    const double m_begin;
    double m_end;
    double m_now{0};
    int m_height{0};
    int m_shown_hundreds{-1};
};

// With block filters, a wallet needs to read few blocks. P2QR outputs with a time lock cannot be looked for
// in them: nobody knows the lock beforehand.
std::unique_ptr<BlockWalk> ChooseWalk(CWallet& wallet, const uint256& start_block, int start_height,
                                      std::optional<int> stop_height)
{
    bool fast = false;
    {
        const UniqueLock lock{wallet.m_wallet_mutex};
        fast = !wallet.IsLegacy() && !wallet.P2QRKeyManager() &&
               wallet.chain().hasFilterIndex(BlockFilterType::BASIC);
    }
    wallet.WalletLogPrintf("Rescan started from block %s... (%s)\n", start_block.ToString(),
                           fast ? "fast variant using block filters" : "slow variant inspecting all blocks");
    return fast ? WalkMatchingBlocks(wallet, start_block, start_height, stop_height)
                : WalkAllBlocks(wallet.chain(), start_block, start_height, stop_height);
}

// Nobody has paid to the wallet before.
int64_t FirstKeyTime(const CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const ScriptPubKeyMan* const p2qr = wallet.P2QRKeyManager();
    // Without such a manager the minimum starts at the largest number. With one, the database
    // answers for it, and the loop below leaves it out.
    int64_t first = p2qr ? OldestP2QRKeyTime(wallet.Database()) : std::numeric_limits<int64_t>::max();
    for (const ScriptPubKeyMan* manager : wallet.AllKeyManagers()) {
        if (manager != p2qr) first = std::min(first, manager->FirstKeyTime());
    }
    // A clock may have been wrong.
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        first = std::min<int64_t>(first, wtx.EffectiveTime());
    }
    return first;
}

int ForkHeight(interfaces::Chain& chain, const CBlockLocator& locator)
{
    // A locator that shares no block with the chain gives 0, so that too much is read rather than
    // too little.
    return chain.findLocatorForkHeight(locator).value_or(0);
}

// The first block that a search which is due has yet to read.
std::optional<int> DueSearchHeight(CWallet& wallet)
{
    // A due search keeps its place in the best block record, which therefore means something else
    // while the search is due. The result is empty when none is.
    WalletBatch batch{wallet.Database()};
    CBlockLocator first_block;
    if (!IsSearchDue(batch)) return std::nullopt;
    batch.ReadBestBlockRecord(first_block);
    return ForkHeight(wallet.chain(), first_block);
}

// One pass over a range of blocks. The walk delivers them, ScanFrom handles them in batches under
// the wallet's lock, and Run shows and reports progress between the batches, when this lock is
// free again.
class ChainScan
{
public:
    ChainScan(CWallet& wallet, const uint256& start_block, int start_height, std::optional<int> stop_height,
              bool update, bool save_progress)
        : m_wallet{wallet}, m_start_height{start_height}, m_update{update}, m_save_progress{save_progress},
          m_walk{ChooseWalk(wallet, start_block, start_height, stop_height)}, m_progress{wallet, start_block,
                                                                                         stop_height}
    {
    }

    ScanOutcome Run()
    {
        auto next_report = std::chrono::steady_clock::now() + REPORT_INTERVAL;
        // Next may have to wait for a block, so it is called here before ScanFrom takes the lock.
        while (const std::optional<WalkedBlock> block = m_walk->Next()) {
            if (!ScanFrom(*block)) break;
            m_progress.Show();
            if (std::chrono::steady_clock::now() < next_report) continue;
            next_report = std::chrono::steady_clock::now() + REPORT_INTERVAL;
            Report();
        }
        return m_outcome;
    }

private:
    // Looks at all blocks that wait already: to store what one has brought may take as long as to look at a
    // hundred.
    bool ScanFrom(const WalkedBlock& first)
    {
        const UniqueLock lock{m_wallet.m_wallet_mutex};
        // Taken beforehand, so that the comparison below finds only the writes that this batch has
        // missed.
        const uint32_t missed_writes = m_wallet.MissedWrites();
        bool go_on = false;
        m_wallet.RecordTogether([&] {
            const auto end = std::chrono::steady_clock::now() + MAX_HOLD;
            go_on = ScanBlock(first);
            // IsNextReady is asked first, so that Next need not wait while the lock is held. The
            // clock is looked at between blocks only: the first block is scanned in any case, and
            // a slow one can go past the limit.
            while (go_on && m_walk->IsNextReady() && std::chrono::steady_clock::now() < end) {
                const std::optional<WalkedBlock> block = m_walk->Next();
                go_on = block && ScanBlock(*block);
            }
        });
        // Whoever saves the progress comes back to these blocks.
        if (!m_save_progress && m_wallet.MissedWrites() != missed_writes &&
            !m_outcome.last_scanned_block.IsNull()) {
            NoteFailure(m_outcome.last_scanned_block);
        }
        return go_on;
    }

    // False when the scan ends here.
    bool ScanBlock(const WalkedBlock& block)
    {
        if (IsStopped(block.height)) return false;
        m_progress.Reach(block);
        // A real block has at least one transaction, so an empty list stands for data that could
        // not be read. The scan notes this and goes on. A null pointer is another case: such a
        // block is not handed to the wallet but still counts as scanned.
        if (block.block && block.block->vtx.empty()) {
            NoteFailure(block.hash);
            return true;
        }
        // The wallet hears by events of blocks that came in the place of others.
        if (!IsActive(block.hash)) return false;
        if (block.block) {
            m_wallet.SyncBlock(*block.block, block.hash, block.height, m_update,
                               /*rescanning_old_block=*/true);
        }
        m_outcome.last_scanned_block = block.hash;
        m_outcome.last_scanned_height = block.height;
        return true;
    }

    void NoteFailure(const uint256& block)
    {
        // The latest failure replaces earlier ones, because callers take the blocks after it for
        // read. An abort stays an abort.
        m_outcome.last_failed_block = block;
        if (m_outcome.status == ScanOutcome::SUCCESS) m_outcome.status = ScanOutcome::FAILURE;
    }

    bool IsStopped(int height)
    {
        const bool shutdown = m_wallet.chain().isShutdownRequested();
        if (!shutdown && !m_wallet.Scan().abort_requested) return false;
        m_wallet.WalletLogPrintf("Rescan %s at block %d. Progress=%f\n",
                                 shutdown ? "interrupted by shutdown request" : "aborted", height,
                                 m_progress.Now());
        m_outcome.status = ScanOutcome::USER_ABORT;
        // Whoever waits for the scan must not take it for complete.
        m_wallet.Scan().abort_requested = true;
        return true;
    }

    // Saves how far the scan has come, so that a later start need not read these blocks again.
    // Nothing is saved after a block has failed or while writes are missed, since a place beyond
    // the gap would hide it.
    void Report()
    {
        const int height = m_progress.Height();
        m_wallet.WalletLogPrintf("Still rescanning. At block %d. Progress=%f\n", height, m_progress.Now());
        if (!m_save_progress || m_outcome.status != ScanOutcome::SUCCESS) return;
        if (m_wallet.MissedWrites() > 0) return;
        m_wallet.WalletLogPrintf("Saving scan progress %d.\n", height);
        // Not null here: a scan that is still successful and goes on has taken at least one block.
        const uint256& block = m_outcome.last_scanned_block;
        m_wallet.RecordTogether([&] {
            // An event may have taken the block back since it was scanned.
            if (!IsActive(block)) return;
            const std::optional<int> due_height = DueSearchHeight(m_wallet);
            if (!due_height) return m_wallet.StoreBestBlock(block);
            // The wallet may have seen this block long ago.
            if (*due_height < m_start_height) return;
            WalletBatch batch{m_wallet.Database()};
            NoteSearch(batch, m_wallet.chain().getLocatorOfBlock(block));
        });
    }

    bool IsActive(const uint256& block)
    {
        bool active = false;
        m_wallet.chain().findBlock(block, FoundBlock().onActiveChain(active));
        return active;
    }

    CWallet& m_wallet;
    const int m_start_height;
    const bool m_update;
    const bool m_save_progress;
    const std::unique_ptr<BlockWalk> m_walk;
    ScanProgress m_progress;
    ScanOutcome m_outcome;
};

// Of what a search lacks that has gone on at the start: blocks below the height, and keys.
void WarnOfSearch(const CWallet& wallet, std::optional<int> known_from, std::vector<bilingual_str>& warnings)
{
    // Empty when the search has read everything from its own first block on, and then there is
    // nothing to warn of here.
    if (known_from) {
        warnings.push_back(tinyformat::formatBilingual(
            Tr("A search for old coins was cut off in the wallet \"%s\", and blocks that it had yet to read "
               "are pruned or damaged. Coins that its imported keys received before block %d may be missing; "
               "only a restart with -reindex, which downloads missing blocks again, finds them."),
            wallet.GetName(), *known_from));
    }
    if (wallet.IsKeysLocked()) {
        warnings.push_back(tinyformat::formatBilingual(
            Tr("The search for old coins in the wallet \"%s\" went on while it was locked, and could make no "
               "new keys. If the wallet came from an old backup, unlock it and run rescanblockchain."),
            wallet.GetName()));
    }
}

// Goes on with a search that was cut off, and reads what the wallet has missed with it. Gives the height from
// which on the wallet is still to be brought up to date.
int GoOnWithSearch(CWallet& wallet, const uint256& tip, int tip_height, int start_height,
                   std::vector<bilingual_str>& warnings)
{
    interfaces::Chain& chain = wallet.chain();
    // The lower of both heights lets one scan serve the search and the catching up. It also keeps
    // the bounds of the clamp below in order, which std::clamp requires.
    const int search_height = std::min(DueSearchHeight(wallet).value_or(start_height), start_height);
    const std::unique_ptr<interfaces::Handler> kept_blocks = chain.keepBlocksFrom(search_height);
    // It can do without old blocks, but the wallet cannot do without those that it has missed.
    const int first_height = std::clamp(chain.pruneHeight().value_or(-1) + 1, search_height, start_height);
    // This return leaves the search noted as due, and the caller goes on to CatchUp.
    if (!chain.hasBlockDataDownTo(tip, first_height)) return start_height;

    chain.showInitMessage(Tr("Rescanning…").Translated());
    uint256 start_block;
    FATAL_CHECK(chain.findAncestorByHeight(tip, first_height, FoundBlock().hash(start_block)));
    RescanReserver reserver{wallet};
    FATAL_CHECK(reserver.tryReserve()); // nobody else knows the wallet yet
    const ScanOutcome outcome = ScanForWalletTransactions(wallet, start_block, first_height, {}, reserver,
                                                          /*update=*/true, /*save_progress=*/true);
    // The height from which on no block has failed. Without a failure the lookup finds nothing and
    // first_height stands, while a failed block at 350 makes it 351.
    int known_from = first_height;
    if (chain.findBlock(outcome.last_failed_block, FoundBlock().height(known_from))) ++known_from;
    // A failed block at or above start_height is one that the wallet itself needs, not just the
    // old search. The result is then not accepted, and the caller has to catch up from
    // start_height.
    if (outcome.status == ScanOutcome::USER_ABORT || known_from > start_height) return start_height;

    // If writes were missed the note stays, and the next start searches again.
    if (wallet.MissedWrites() == 0) {
        WalletBatch batch{wallet.Database()};
        ForgetSearch(batch);
    }
    WarnOfSearch(wallet, known_from > search_height ? std::optional{known_from} : std::nullopt, warnings);
    // The tip's height tells AttachToChain that nothing is left to catch up.
    return tip_height;
}

// Whether a search has failed because the wallet's file did not take what it found.
bool IsUnstored(interfaces::Chain& chain, const ScanOutcome& outcome)
{
    // When the block that failed can be read now, the failure is put down to writes that were
    // missed and not to the block.
    CBlock block;
    return outcome.status == ScanOutcome::FAILURE &&
           chain.findBlock(outcome.last_failed_block, FoundBlock().blockData(block)) && !block.vtx.empty();
}

} // namespace

RescanReserver::~RescanReserver()
{
    if (!m_reserved) return;
    // Somebody may have wanted the keys locked meanwhile.
    if (m_wallet.Scan().with_passphrase.exchange(false) && m_wallet.IsUnlockTimeOver()) m_wallet.LockKeys();
    // The slot is given up last. Were it free earlier, a new scan could set with_passphrase for
    // itself and the exchange above would clear it.
    m_wallet.Scan().scanning = false;
}

bool RescanReserver::tryReserve(bool with_passphrase)
{
    FATAL_CHECK(!m_reserved);
    ScanState& scan = m_wallet.Scan();
    // The exchange lets a single caller win. The other fields are reset only afterwards, so that a
    // caller who comes too late does not wipe out the abort request or the progress of the running
    // scan.
    if (scan.scanning.exchange(true)) return false;
    scan.abort_requested = false;
    scan.with_passphrase = with_passphrase;
    scan.start = std::chrono::steady_clock::now();
    scan.progress = 0;
    m_reserved = true;
    return true;
}

ScanOutcome ScanForWalletTransactions(CWallet& wallet, const uint256& start_block, int start_height,
                                      std::optional<int> stop_height, const RescanReserver& reserver,
                                      bool update, bool save_progress)
{
    FATAL_CHECK(reserver.isReserved());
    const Stopwatch stopwatch;
    const ScanOutcome outcome =
        ChainScan{wallet, start_block, start_height, stop_height, update, save_progress}.Run();
    // An aborted scan leaves the mempool out, whereas one with failed blocks still looks there. A
    // scan with a stop height covers only its range of blocks.
    if (outcome.status == ScanOutcome::USER_ABORT) return outcome;
    if (!stop_height) {
        wallet.WalletLogPrintf("Scanning current mempool transactions.\n");
        wallet.SyncWithMempool();
    }
    wallet.WalletLogPrintf("Rescan completed in %15dms\n", stopwatch.Milliseconds());
    return outcome;
}

// Gives back start_time when nothing has failed, when there is no block to read, and also when the
// scan was aborted. After a failure it gives a later time, from which on the blocks have been
// read.
int64_t CWallet::RescanFromTime(int64_t start_time, const RescanReserver& reserver, bool update)
{
    uint256 start_block;
    int start_height = 0;
    const bool found = chain().findFirstBlockAtOrAfter(start_time - TIME_WINDOW, 0,
                                                       FoundBlock().hash(start_block).height(start_height));
    {
        const UniqueLock lock{m_wallet_mutex};
        WalletLogPrintf("%s: Rescanning last %i blocks\n", __func__,
                        found ? GetLastBlockHeight() - start_height + 1 : 0);
    }
    if (!found) return start_time;
    const std::unique_ptr<interfaces::Handler> kept_blocks = chain().keepBlocksFrom(start_height);
    // When the search is cut off, the next start goes on with it, or with one that is to read more.
    const bool is_widest = DueSearchHeight(*this).value_or(start_height) >= start_height;
    if (is_widest) {
        const UniqueLock lock{m_wallet_mutex};
        WalletBatch batch{Database()};
        CBlockLocator first_block = ReadSeenBlocks(batch);
        // If the blocks that the wallet has seen end below the start, that lower place is noted
        // instead. A resumed search then also reads what is missing in between.
        if (ForkHeight(chain(), first_block) > start_height) {
            first_block = chain().getLocatorOfBlock(start_block);
        }
        NoteSearch(batch, first_block);
    }
    // Progress is not saved, so after an interruption the note still names the place chosen above
    // and the whole range is read again.
    const ScanOutcome outcome =
        ScanForWalletTransactions(*this, start_block, start_height, {}, reserver, update,
                                  /*save_progress=*/false);
    // A user who ends a search wants no other one. Who closes node or wallet may not even know of it.
    const bool is_cut_off = outcome.status == ScanOutcome::USER_ABORT &&
                            (chain().isShutdownRequested() || !m_chain_notifications);
    // A block that could not be read does not keep the search due, but a result that could not be
    // stored does, because its blocks can be read again.
    if (is_widest && !is_cut_off && !IsUnstored(chain(), outcome)) {
        const UniqueLock lock{m_wallet_mutex};
        WalletBatch batch{Database()};
        ForgetSearch(batch);
    }
    if (outcome.status != ScanOutcome::FAILURE) return start_time;
    int64_t failed_until = 0;
    FATAL_CHECK(chain().findBlock(outcome.last_failed_block, FoundBlock().maxTime(failed_until)));
    // The next search takes the window off again and so begins just after the failed block: with
    // failed_until 1000 and a window of 50 the result is 1051, and the search starts at time 1001.
    return failed_until + TIME_WINDOW + 1;
}

// ---- Attaching ----

bool CWallet::AttachToChain(interfaces::Chain& chain, bool rescan_required, bilingual_str& error,
                            std::vector<bilingual_str>& warnings)
{
    FATAL_CHECK(!m_chain || m_chain == &chain);
    m_chain = &chain;
    const CBlockLocator stored = ReadSeenBlocks(Database());
    if (!BelongsToChain(stored)) {
        error = TranslatedLiteralToBilingual(
            Tr("Wallet files should not be reused across chains. Restart quorvaned with -walletcrosschain to "
               "override."));
        return false;
    }

    // Until the scan has ended, the best block of the events says too much.
    m_attaching_chain = true;
    // Done before the tip is read below, so that a block which arrives during the scan reaches the
    // wallet as an event and none is lost between the two.
    m_chain_notifications = chain.attachNotifications(shared_from_this());
    CompareStatesWithChain(stored);
    if (chain.getTipHeight()) {
        int tip_height = 0;
        uint256 tip;
        {
            // No event may tell of a later block in between.
            const UniqueLock lock{m_wallet_mutex};
            tip = chain.getLocatorOfTip().vHave.at(0);
            FATAL_CHECK(chain.findBlock(tip, FoundBlock().height(tip_height)));
            SetLastBlockProcessed(tip_height, tip);
        }
        // Without a forced rescan, reading begins at the last block that the wallet's locator
        // shares with the active chain.
        int start = rescan_required ? 0 : ForkHeight(chain, stored);
        if (HasBirthTime()) {
            // Stays at the tip when no block is young enough, and then there is nothing to catch
            // up. The lookup begins at start, so a birth time can raise the height but not lower
            // it.
            int first_with_coins = tip_height;
            chain.findFirstBlockAtOrAfter(BirthTime() - TIME_WINDOW, start,
                                          FoundBlock().height(first_with_coins));
            start = first_with_coins;
        }
        if (DueSearchHeight(*this)) start = GoOnWithSearch(*this, tip, tip_height, start, warnings);
        if (start < tip_height && !CatchUp(tip, tip_height, start, error)) return false;
    }
    // All blocks up to the tip have been dealt with, so from here on the best block of the events
    // holds.
    m_attaching_chain = false;
    stateFlushed(ChainstateRole::NORMAL, {});
    Database().CountUpdate();
    return true;
}

// A wallet may come from a branch that is no longer active, but all branches begin with one block.
bool CWallet::BelongsToChain(const CBlockLocator& locator) const
{
    // Without a locator or a tip there is nothing to compare. Otherwise the last entry of the
    // locator is its oldest block, which must be the first block of this chain.
    if (locator.IsNull() || !chain().getTipHeight()) return true;
    return locator.vHave.back() == chain().getBlockHash(0) ||
           SettingAsBool(chain().getEffectiveSetting("-walletcrosschain"), false);
}

bool CWallet::CatchUp(const uint256& tip, int tip_height, int start_height, bilingual_str& error)
{
    // Taken before the data is checked and held until the return, so that pruning cannot remove
    // blocks between the check and the scan.
    const std::unique_ptr<interfaces::Handler> kept_blocks = chain().keepBlocksFrom(start_height);
    if (!chain().hasBlockDataDownTo(tip, start_height)) {
        // What is missing may be older than the wallet.
        int first_height = tip_height;
        // Narrows the range to what the oldest key or transaction needs. If no block before the
        // tip is left, the wallet counts as up to date without a scan, otherwise the data is
        // checked once more from the new height.
        chain().findFirstBlockAtOrAfter(FirstKeyTime(*this) - TIME_WINDOW, start_height,
                                        FoundBlock().height(first_height));
        if (first_height == tip_height) return true;
        if (!chain().hasBlockDataDownTo(tip, first_height)) {
            error = MissingBlocksError(tip_height);
            return false;
        }
        start_height = first_height;
    }
    chain().showInitMessage(Tr("Rescanning…").Translated());
    WalletLogPrintf("Rescanning last %i blocks (from block %i)...\n", tip_height - start_height,
                    start_height);
    uint256 start_block;
    RescanReserver reserver{*this};
    // Stricter than GoOnWithSearch: a block that failed or an abort makes attaching fail, since
    // the wallet would lack blocks that it needs.
    if (chain().findAncestorByHeight(tip, start_height, FoundBlock().hash(start_block)) &&
        reserver.tryReserve() &&
        ScanForWalletTransactions(*this, start_block, start_height, {}, reserver, /*update=*/true,
                                  /*save_progress=*/true)
                .status == ScanOutcome::SUCCESS) {
        return true;
    }
    error = TranslatedLiteralToBilingual(Tr("Failed to rescan the wallet during initialization"));
    return false;
}

bilingual_str CWallet::MissingBlocksError(int tip_height) const
{
    if (chain().hasPrunedBlocks()) {
        return tinyformat::formatBilingual(
            Tr("Prune: last wallet synchronisation goes beyond pruned data. You need to -reindex (download "
               "the whole blockchain again in case of pruned node) while this wallet is loaded: restart with "
               "-reindex -wallet=%s. A backup that was refused must first be copied into the wallet "
               "directory, as wallet.dat in a folder of this name."),
            GetName());
    }
    // Goes down from the tip to the first height without data. With a tip at 900 and data from 601
    // upwards it stops at 600, the height that the sync has to reach.
    int missing = tip_height;
    while (missing > 0 && chain().hasBlockDataAtHeight(missing)) --missing;
    return tinyformat::formatBilingual(
        Tr("Error loading wallet. Wallet requires blocks to be downloaded, and software does not currently "
           "support loading wallets while blocks are being downloaded out of order when using assumeutxo "
           "snapshots. Wallet should be able to load successfully after node sync reaches height %s"),
        missing);
}

void CWallet::StoreBestBlock(const uint256& hash)
{
    RecordEvent([&](WalletBatch& batch) {
        // After a missed write the stored best block stays where it was. Moved on, it would make
        // the next start pass over blocks whose transactions are not in the file.
        if (m_missed_writes || WriteSeenBlocks(batch, chain().getLocatorOfBlock(hash))) return;
        NoteMissedWrite("the best block");
    });
}

// ---- Birth times ----

std::map<CKeyID, int64_t> CWallet::GetKeyBirthTimes() const
{
    // The caller must hold the wallet's lock, and the wallet must have a legacy key manager. Keys
    // with a recorded creation time keep it, while for the others the time is estimated from
    // blocks.
    FATAL_CHECK(m_wallet_mutex.IsHeld());
    // A reorganisation is hardly longer.
    constexpr int SAFE_DEPTH = 144;
    const LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    FATAL_CHECK(legacy);
    const UniqueLock lock{legacy->StoreMutex()};

    std::map<CKeyID, int64_t> times;
    for (const auto& [key, metadata] : legacy->KeyMetadataMap()) {
        if (metadata.create_time != 0) times[key] = metadata.create_time;
    }
    std::map<CKeyID, int> first_heights;
    for (const CKeyID& key : legacy->ListKeyIds()) {
        // An upper bound for a key that no confirmed transaction pays. With the last block at 1000
        // it is 856: an output at 300 lowers it to 300, one at 900 changes nothing. On a chain
        // shorter than the margin it is 0.
        if (!times.contains(key)) first_heights[key] = std::max(0, GetLastBlockHeight() - SAFE_DEPTH);
    }
    // Without undated keys the walk over all transactions can be left out.
    if (first_heights.empty()) return times;

    for (const auto& [txid, wtx] : mapWallet) {
        const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state);
        if (!confirmed) continue;
        for (const CTxOut& output : wtx.tx->vout) {
            for (const CKeyID& key : KeyIdsInScript(output.scriptPubKey, *legacy)) {
                const auto undated = first_heights.find(key);
                if (undated == first_heights.end()) continue;
                undated->second = std::min(undated->second, confirmed->confirmed_block_height);
            }
        }
    }
    for (const auto& [key, height] : first_heights) {
        int64_t block_time = 0;
        FATAL_CHECK(chain().findAncestorByHeight(GetLastBlockHash(), height, FoundBlock().time(block_time)));
        // Block times are not exact, so the window is taken off and the estimate errs towards too
        // early, which costs a longer scan but misses no coins.
        times[key] = block_time - TIME_WINDOW;
    }
    return times;
}

} // namespace wallet
