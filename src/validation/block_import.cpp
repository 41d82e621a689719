#include "validation/block_import.h"

#include "consensus/block_checks.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "util/paths.h"
#include "util/stopwatch.h"
#include "util/translation.h"
#include "validation/block_source.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <exception>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <system_error>
#include <utility>

namespace {

constexpr uint32_t MAX_BLOCK_BYTES = MAX_BLOCK_WEIGHT / WITNESS_SCALE_FACTOR;
constexpr uint32_t MIN_BLOCK_BYTES = 80; // the header alone

// Blocks that are read while those before them are being stored and connected.
constexpr size_t MAX_BLOCKS_AHEAD = 16;
constexpr size_t MAX_BYTES_AHEAD = 8 * MAX_BLOCK_BYTES;
// A smaller block is read before a thread has started.
constexpr size_t MIN_BYTES_FOR_THREAD = 64 << 10;

bool IsBlockStored(const ChainstateManager& chainman, const uint256& hash)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* const entry = chainman.m_tree.Find(hash);
    return entry && (entry->nStatus & BLOCK_HAVE_DATA);
}

void LogUnexpectedData(uint64_t resume, const std::exception& error)
{
    LOG_DEBUG(LogCategory::REINDEX,
              "LoadExternalBlockFile: unexpected data at file offset 0x%x - %s. continuing\n", resume - 1,
              error.what());
}

using BlockReading = std::shared_future<std::shared_ptr<const CBlock>>;

// Small blocks are read when they are asked for.
BlockReading StartReading(uint32_t size, auto read)
{
    constexpr auto AT_ONCE_IF_POSSIBLE = std::launch::async | std::launch::deferred;
    return std::async(size < MIN_BYTES_FOR_THREAD ? std::launch::deferred : AT_ONCE_IF_POSSIBLE,
                      std::move(read));
}

// A block in a file; only its header is known at first.
struct FoundBlock {
    uint256 hash;
    uint256 parent_hash;
    FlatFilePos position; // null unless it stands in the node's own files
    uint32_t size;
    uint64_t end;
    bool is_stored;
    BlockReading contents;
};

// Stores the blocks that are found, parents first, and lets the chain follow them. The next ones are read
// meanwhile.
class BlockIntake
{
public:
    // Only the node's own blocks wait for their parents.
    BlockIntake(ChainstateManager& chainman, bool is_reindex) : m_chainman{chainman}, m_is_reindex{is_reindex}
    {
    }

    // Both return false when the import cannot go on.
    bool Add(FoundBlock block)
    {
        Enqueue(std::move(block));
        return ProcessBlocks(MAX_BLOCKS_AHEAD, MAX_BYTES_AHEAD);
    }
    bool Finish()
    {
        if (!ProcessBlocks(0, 0)) return false;
        LOG_INFO("Loaded %i blocks from external file in %dms\n", m_loaded, m_stopwatch.Milliseconds());
        return true;
    }

private:
    // A block's parent comes before it, if it is known by now, and those that waited for the block after it.
    void Enqueue(FoundBlock block)
    {
        if (!IsParentKnown(block)) {
            LOG_DEBUG(LogCategory::REINDEX,
                      "LoadExternalBlockFile: Out of order block %s, parent %s not known\n",
                      block.hash.GetHex(), block.parent_hash.GetHex());
            if (!m_is_reindex) return;
            block.contents = {};
            m_waiting.emplace(block.parent_hash, std::move(block));
            return;
        }
        m_bytes_queued += block.size;
        m_queue.push_back(std::move(block));
        for (size_t i = m_queue.size() - 1; i < m_queue.size(); ++i) {
            auto [child, end] = m_waiting.equal_range(m_queue[i].hash);
            while (child != end) {
                LOG_DEBUG(LogCategory::REINDEX,
                          "LoadExternalBlockFile: Processing out of order child %s of %s\n",
                          child->second.hash.GetHex(), child->first.GetHex());
                m_bytes_queued += child->second.size;
                m_queue.push_back(std::move(child->second));
                child = m_waiting.erase(child);
            }
        }
    }

    bool IsParentKnown(const FoundBlock& block) const
    {
        return IsParentInTree(block) || std::ranges::any_of(m_queue, [&](const FoundBlock& other) {
                   return other.hash == block.parent_hash;
               });
    }

    bool IsParentInTree(const FoundBlock& block) const
    {
        const UniqueLock lock{cs_main};
        return block.hash == m_chainman.GetConsensus().hashGenesisBlock ||
               m_chainman.m_tree.Find(block.parent_hash);
    }

    bool ProcessBlocks(size_t blocks_left, size_t bytes_left)
    {
        ReadAhead();
        while (m_queue.size() > blocks_left || m_bytes_queued > bytes_left) {
            if (m_chainman.m_interrupt) return false;
            FoundBlock block = std::move(m_queue.front());
            m_queue.pop_front();
            m_bytes_queued -= block.size;
            try {
                if (!IsParentInTree(block)) {
                    Enqueue(std::move(block)); // the parent was spoilt
                } else if (!ProcessBlock(block)) {
                    return false;
                }
            } catch (const std::exception& error) {
                LogUnexpectedData(block.end, error);
            }
            ReadAhead();
        }
        return true;
    }

    void ReadAhead()
    {
        size_t bytes = 0;
        for (size_t i = 0; i < std::min(m_queue.size(), MAX_BLOCKS_AHEAD); ++i) {
            FoundBlock& block = m_queue[i];
            bytes += block.size;
            if (bytes > MAX_BYTES_AHEAD) return;
            if (block.is_stored || block.contents.valid()) continue;
            block.contents = StartReading(block.size, [&chainman = m_chainman, position = block.position] {
                return ReadCheckedBlock(chainman, position);
            });
        }
    }

    bool ProcessBlock(FoundBlock& found)
    {
        std::shared_ptr<const CBlock> block;
        if (!found.is_stored) {
            block = found.contents.get();
            if (!block) return true; // the reader has told why
        }
        {
            const UniqueLock lock{cs_main};
            if (!block || IsBlockStored(m_chainman, found.hash)) {
                LogStoredBlock(found.hash);
                block.reset();
            } else {
                BlockValidationState state;
                bool is_stored = false;
                m_loaded += m_chainman.AcceptBlock(block, state, /*out_entry=*/nullptr, /*requested=*/true,
                                                   m_is_reindex ? &found.position : nullptr, &is_stored,
                                                   /*min_pow_checked=*/true);
                if (state.IsError()) return false;
                // A spoilt copy must not be connected when a peer brings the true block meanwhile.
                if (!is_stored) block.reset();
            }
        }
        m_chainman.AnnounceHeaderTip();
        return !IsChainToFollow(block != nullptr) || AdvanceChain(block, FindNextBlock(found.hash));
    }

    void LogStoredBlock(const uint256& hash) const
    {
        const int height = m_chainman.m_tree.Find(hash)->nHeight;
        if (height == 0 || height % 1'000 != 0) return;
        LOG_DEBUG(LogCategory::REINDEX, "Block Import: already had block %s at height %d\n", hash.GetHex(),
                  height);
    }

    // A new block is best connected while it is in memory, and lets a pruned node make room. But as long as a
    // reindex has not come to the block up to which scripts are assumed valid, they would all be checked.
    bool IsChainToFollow(bool has_new_block) const
    {
        const UniqueLock lock{cs_main};
        if (m_chainman.ActiveChain().Height() < 0) return true; // the genesis block
        if (!has_new_block) return false;
        if (m_chainman.m_blockman.IsPruneMode() && !m_is_reindex) return true;
        const uint256& assumed_valid = m_chainman.AssumedValidBlock();
        const CBlockIndex* const entry = m_chainman.m_tree.Find(assumed_valid);
        return assumed_valid.IsNull() || (entry && ScriptsAreAssumedValid(*entry, m_chainman));
    }

    // The next block in the queue, if it has been read by now and follows the one with this hash.
    std::shared_ptr<const CBlock> FindNextBlock(const uint256& hash)
    {
        if (m_queue.empty() || m_queue.front().parent_hash != hash) return nullptr;
        const BlockReading& contents = m_queue.front().contents;
        if (!contents.valid() || contents.wait_for(std::chrono::seconds{0}) != std::future_status::ready) {
            return nullptr;
        }
        try {
            const std::shared_ptr<const CBlock> next = contents.get();
            const UniqueLock lock{cs_main};
            BlockValidationState state;
            const bool is_wanted = next && m_chainman.AcceptBlockHeader(*next, state, /*out_entry=*/nullptr,
                                                                        /*min_pow_checked=*/true);
            return is_wanted ? next : nullptr;
        } catch (const std::exception&) {
            return nullptr; // its own turn tells why
        }
    }

    bool AdvanceChain(const std::shared_ptr<const CBlock>& block, const std::shared_ptr<const CBlock>& next)
    {
        for (Chainstate* chainstate : m_chainman.GetAll()) {
            BlockValidationState state;
            if (chainstate->ActivateBestChain(state, block, next)) continue;
            LOG_DEBUG(LogCategory::REINDEX, "failed to activate chain (%s)\n", state.ToString());
            return false;
        }
        return true;
    }

    ChainstateManager& m_chainman;
    const bool m_is_reindex;
    const Stopwatch m_stopwatch;
    std::deque<FoundBlock> m_queue;
    size_t m_bytes_queued{0};
    std::multimap<uint256, FoundBlock> m_waiting; // by the parent that is not known yet
    int m_loaded{0};
};

// Finds the blocks of one file. Between them the file may hold anything.
class BlockFileScan
{
public:
    // The ring keeps the largest block whole, so that each byte is read from the disk once. The number says
    // which of the node's own files it is.
    BlockFileScan(const ChainstateManager& chainman, AutoFile& file, std::optional<int> own_number,
                  BlockIntake& intake)
        : m_chainman{chainman}, m_reader{file, 2 * MAX_BLOCK_BYTES,
                                         MAX_BLOCK_BYTES + node::RECORD_HEADER_BYTES},
          m_own_number{own_number}, m_intake{intake}
    {
    }

    // False when the import cannot go on.
    bool Run()
    {
        m_resume = m_reader.ReadPosition();
        while (!m_reader.AtEnd()) {
            if (m_chainman.m_interrupt) return false;
            m_reader.MoveTo(m_resume);
            m_reader.LimitTo();
            uint32_t size;
            try {
                if (!FindRecord(size)) continue;
            } catch (const std::exception&) {
                break; // the end of the file
            }
            std::optional<FoundBlock> found;
            try {
                found = ReadRecord(size);
            } catch (const std::exception& error) {
                LogUnexpectedData(m_resume, error);
            }
            if (found && !m_intake.Add(std::move(*found))) return false;
        }
        return true;
    }

private:
    // Moves behind the next message start and size; false when they are not those of a block.
    bool FindRecord(uint32_t& size)
    {
        const MessageStartChars& message_start = m_chainman.GetParams().messageStart;
        m_reader.ScanToByte(message_start[0]);
        m_resume = m_reader.ReadPosition() + 1;
        MessageStartChars found;
        m_reader >> found;
        if (found != message_start) return false;
        m_reader >> size;
        return size >= MIN_BLOCK_BYTES && size <= MAX_BLOCK_BYTES;
    }

    FoundBlock ReadRecord(uint32_t size)
    {
        const uint64_t start = m_reader.ReadPosition();
        m_reader.LimitTo(start + size);
        CBlockHeader header;
        m_reader >> header;
        const uint256 hash = header.GetHash();
        FoundBlock found{.hash = hash,
                         .parent_hash = header.hashPrevBlock,
                         .position = m_own_number ? FlatFilePos{*m_own_number, static_cast<uint32_t>(start)}
                                                  : FlatFilePos{},
                         .size = size,
                         .end = start + size,
                         .is_stored = IsBlockStored(m_chainman, hash),
                         .contents = {}};
        m_resume = found.end;
        if (found.is_stored || (m_own_number && size >= MIN_BYTES_FOR_THREAD)) {
            m_reader.SkipTo(found.end);
        } else {
            m_reader.MoveTo(start);
            found.contents = ReadContents(size);
        }
        return found;
    }

    BlockReading ReadContents(uint32_t size)
    {
        auto bytes = std::make_unique_for_overwrite<unsigned char[]>(size);
        m_reader.read({bytes.get(), size});
        return StartReading(size, [&chainman = m_chainman, size, bytes = std::move(bytes)]() mutable {
            const auto contents = std::move(bytes);
            return ReadCheckedBlock(chainman, {contents.get(), size});
        });
    }

    const ChainstateManager& m_chainman;
    BufferedFile m_reader;
    const std::optional<int> m_own_number;
    BlockIntake& m_intake;
    uint64_t m_resume{0}; // where the search for the next block begins
};

// False when the import cannot go on.
bool LoadExternalBlockFile(const ChainstateManager& chainman, AutoFile& file, std::optional<int> own_number,
                           BlockIntake& intake)
{
    try {
        return BlockFileScan{chainman, file, own_number, intake}.Run();
    } catch (const std::runtime_error& error) {
        chainman.GetNotifications().fatalErrorRaised(tinyformat::formatBilingual(
            Tr("System error while loading external block file: %s"), error.what()));
        return false;
    }
}

// Tells everybody that blocks are being imported, while it lives.
class ImportMark
{
public:
    explicit ImportMark(std::atomic<bool>& importing) : m_importing{importing}
    {
        FATAL_CHECK(!m_importing.exchange(true));
    }
    ~ImportMark() { FATAL_CHECK(m_importing.exchange(false)); }
    ImportMark(const ImportMark&) = delete;
    ImportMark& operator=(const ImportMark&) = delete;

private:
    std::atomic<bool>& m_importing;
};

bool IsInterrupted(const ChainstateManager& chainman)
{
    if (!chainman.m_interrupt) return false;
    LOG_INFO("Interrupt requested. Exit ImportBlocks\n");
    return true;
}

// The index must be on the disk before the record goes that asks for its rebuild.
bool FinishReindex(ChainstateManager& chainman)
{
    const UniqueLock lock{cs_main};
    bool written = false;
    try {
        written = chainman.m_blockman.WriteDirtyBlockIndex() &&
                  chainman.m_blockman.BlockTreeDb().WriteReindexing(false);
    } catch (const dbwrapper_error& error) {
        LOG_ERROR("%s\n", error.what());
    }
    if (!written) {
        chainman.GetNotifications().fatalErrorRaised(
            TranslatedLiteralToBilingual(Tr("Failed to write to block index database.")));
        return false;
    }
    chainman.m_blockman.m_blockfiles_indexed = true;
    LOG_INFO("Reindexing finished\n");
    // The block files may have held none.
    chainman.GetActiveChainstate().LoadGenesisBlock();
    return true;
}

// False when the reindex has to go on with the next start.
bool ReindexBlockFiles(ChainstateManager& chainman)
{
    BlockIntake intake{chainman, /*is_reindex=*/true};
    for (int number = 0; std::filesystem::exists(chainman.m_blockman.BlockFilePath(number)); ++number) {
        AutoFile file = chainman.m_blockman.OpenBlockFile({number, 0});
        if (file.IsNull()) {
            // To go on without it would give its blocks up.
            chainman.GetNotifications().fatalErrorRaised(
                tinyformat::formatBilingual(Tr("Cannot open block file %s."),
                                            PathToUtf8String(chainman.m_blockman.BlockFilePath(number))));
            return false;
        }
        LOG_INFO("Reindexing block file blk%05u.dat...\n", number);
        if (!LoadExternalBlockFile(chainman, file, number, intake)) return false;
    }
    return intake.Finish() && FinishReindex(chainman);
}

bool ConnectBestBlocks(ChainstateManager& chainman)
{
    for (Chainstate* chainstate : chainman.GetAll()) {
        BlockValidationState state;
        if (chainstate->ActivateBestChain(state)) continue;
        chainman.GetNotifications().fatalErrorRaised(
            tinyformat::formatBilingual(Tr("Failed to connect best block (%s)."), state.ToString()));
        return false;
    }
    return true;
}

} // namespace

void ImportBlocks(ChainstateManager& chainman, std::span<const std::filesystem::path> import_paths)
{
    const ImportMark mark{chainman.m_blockman.m_importing};
    if (!chainman.m_blockman.m_blockfiles_indexed && !ReindexBlockFiles(chainman)) {
        IsInterrupted(chainman);
        return;
    }
    // A new node has only stored the genesis block, which no file need contain.
    if (!import_paths.empty() && !ConnectBestBlocks(chainman)) return;

    for (const std::filesystem::path& path : import_paths) {
        AutoFile file{OpenFileAtPath(path, "rb")};
        if (file.IsNull()) {
            LOG_INFO("Warning: Could not open blocks file %s\n", PathToUtf8String(path));
            continue;
        }
        LOG_INFO("Importing blocks file %s...\n", PathToUtf8String(path));
        BlockIntake intake{chainman, /*is_reindex=*/false};
        if (LoadExternalBlockFile(chainman, file, /*own_number=*/std::nullopt, intake)) intake.Finish();
        if (IsInterrupted(chainman)) return;
    }

    ConnectBestBlocks(chainman);
}
