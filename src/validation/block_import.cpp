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
#include <deque>
#include <exception>
#include <future>
#include <map>
#include <memory>
#include <stdexcept>
#include <system_error>
#include <utility>

namespace {

using BlocksByUnknownParent = std::multimap<uint256, FlatFilePos>;

constexpr uint32_t MAX_BLOCK_BYTES = MAX_BLOCK_WEIGHT / WITNESS_SCALE_FACTOR;
constexpr uint32_t MIN_BLOCK_BYTES = 80; // the header alone

auto WithMainLock(const auto& function)
{
    const UniqueLock lock{cs_main};
    return function();
}

// Blocks that are read while those before them are being stored.
constexpr size_t MAX_BLOCKS_WAITING = 16;
constexpr size_t MAX_BYTES_AHEAD = 8 * MAX_BLOCK_BYTES;
// A smaller block is read before a thread has started.
constexpr size_t MIN_BYTES_FOR_THREAD = 64 << 10;

// A block in the file; only its header is known at first.
struct FoundBlock {
    uint256 hash;
    uint256 parent_hash;
    FlatFilePos position; // null unless it stands in the node's own files
    uint32_t size;
    uint64_t end;
    std::future<std::shared_ptr<const CBlock>> contents; // none when it is stored already
};

// Reads the blocks of one file. Between them the file may hold anything.
class BlockFileScan
{
public:
    // The ring keeps the largest block whole, so that each byte is read from the disk once.
    BlockFileScan(ChainstateManager& chainman, AutoFile& file, FlatFilePos* position,
                  BlocksByUnknownParent* waiting)
        : m_chainman{chainman}, m_reader{file, 2 * MAX_BLOCK_BYTES,
                                         MAX_BLOCK_BYTES + node::RECORD_HEADER_BYTES},
          m_position{position}, m_waiting{waiting}
    {
    }

    // False when the node is to stop.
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
            try {
                ReadRecord(size);
            } catch (const std::exception& error) {
                LogUnexpectedData(m_resume, error);
            }
            while (m_found.size() > MAX_BLOCKS_WAITING || m_bytes_ahead > MAX_BYTES_AHEAD) {
                if (!TakeNextBlock()) return true;
            }
        }
        while (!m_found.empty()) {
            if (m_chainman.m_interrupt) return false;
            if (!TakeNextBlock()) break;
        }
        return true;
    }

    int LoadedBlocks() const { return m_loaded; }

private:
    static void LogUnexpectedData(uint64_t resume, const std::exception& error)
    {
        LOG_DEBUG(LogCategory::REINDEX, "%s: unexpected data at file offset 0x%x - %s. continuing\n",
                  "LoadExternalBlockFile", resume - 1, error.what());
    }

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

    void ReadRecord(uint32_t size)
    {
        const uint64_t start = m_reader.ReadPosition();
        if (m_position) m_position->nPos = static_cast<uint32_t>(start);
        m_reader.LimitTo(start + size);
        CBlockHeader header;
        m_reader >> header;
        FoundBlock found{.hash = header.GetHash(),
                         .parent_hash = header.hashPrevBlock,
                         .position = m_position ? *m_position : FlatFilePos{},
                         .size = size,
                         .end = start + size,
                         .contents = {}};
        m_resume = found.end;
        const bool is_stored = WithMainLock([&] { return IsStored(found.hash); });
        const bool is_left_to_thread = m_position && size >= MIN_BYTES_FOR_THREAD;
        if (is_stored || is_left_to_thread) {
            m_reader.SkipTo(found.end);
            if (!is_stored) found.contents = StartReadingBlock(m_chainman, found.position);
        } else {
            m_reader.MoveTo(start);
            found.contents = ReadContents(size);
        }
        m_bytes_ahead += size;
        m_found.push_back(std::move(found));
    }

    std::future<std::shared_ptr<const CBlock>> ReadContents(uint32_t size)
    {
        auto bytes = std::make_unique_for_overwrite<unsigned char[]>(size);
        m_reader.read({bytes.get(), size});
        auto parse = [this, size, bytes = std::move(bytes)]() mutable {
            const auto contents = std::move(bytes);
            return ReadCheckedBlock(m_chainman, {contents.get(), size});
        };
        if (size < MIN_BYTES_FOR_THREAD) return std::async(std::launch::deferred, std::move(parse));
        return std::async(std::move(parse));
    }

    // False when the scan cannot go on.
    bool TakeNextBlock()
    {
        FoundBlock found = std::move(m_found.front());
        m_found.pop_front();
        m_bytes_ahead -= found.size;
        try {
            return ProcessBlock(found);
        } catch (const std::exception& error) {
            LogUnexpectedData(found.end, error);
            return true;
        }
    }

    bool ProcessBlock(FoundBlock& found)
    {
        std::shared_ptr<const CBlock> block;
        if (found.contents.valid()) {
            block = found.contents.get();
            if (!block) return true; // the reader has told why
        }
        {
            const UniqueLock lock{cs_main};
            if (!IsConnectable(found)) return true;
            if (!block || IsStored(found.hash)) {
                LogStoredBlock(found.hash);
                block.reset();
            } else {
                BlockValidationState state;
                Accept(block, m_position ? &found.position : nullptr, state);
                if (state.IsError()) return false;
            }
        }
        if (found.hash == m_chainman.GetConsensus().hashGenesisBlock && !ActivateGenesisBlock()) return false;
        if (block && !AdvancePrunedChain(block)) return false;
        m_chainman.AnnounceHeaderTip();
        if (m_waiting) AcceptWaitingDescendants(found.hash);
        return true;
    }

    bool IsConnectable(const FoundBlock& found)
    {
        if (found.hash == m_chainman.GetConsensus().hashGenesisBlock ||
            m_chainman.m_tree.Find(found.parent_hash)) {
            return true;
        }
        LOG_DEBUG(LogCategory::REINDEX, "%s: Out of order block %s, parent %s not known\n",
                  "LoadExternalBlockFile", found.hash.GetHex(), found.parent_hash.GetHex());
        if (m_waiting) m_waiting->emplace(found.parent_hash, found.position);
        return false;
    }

    bool IsStored(const uint256& hash) const
    {
        const CBlockIndex* const entry = m_chainman.m_tree.Find(hash);
        return entry && (entry->nStatus & BLOCK_HAVE_DATA);
    }

    void LogStoredBlock(const uint256& hash) const
    {
        const int height = m_chainman.m_tree.Find(hash)->nHeight;
        if (height == 0 || height % 1'000 != 0) return;
        LOG_DEBUG(LogCategory::REINDEX, "Block Import: already had block %s at height %d\n", hash.GetHex(),
                  height);
    }

    bool Accept(const std::shared_ptr<const CBlock>& block, const FlatFilePos* position,
                BlockValidationState& state)
    {
        const bool accepted =
            m_chainman.AcceptBlock(block, state, /*out_entry=*/nullptr, /*requested=*/true, position,
                                   /*new_block=*/nullptr, /*min_pow_checked=*/true);
        m_loaded += accepted;
        return accepted;
    }

    // The other blocks of a reindex are connected at its end.
    bool ActivateGenesisBlock()
    {
        if (WithMainLock([this] { return m_chainman.ActiveChain().Height(); }) != -1) return true;
        BlockValidationState state;
        return m_chainman.GetActiveChainstate().ActivateBestChain(state);
    }

    // Lets the tip follow the import, so that pruning can make room.
    bool AdvancePrunedChain(const std::shared_ptr<const CBlock>& block)
    {
        const node::BlockManager& blockman = m_chainman.m_blockman;
        if (!blockman.IsPruneMode() || !blockman.m_blockfiles_indexed) return true;
        for (Chainstate* chainstate : m_chainman.GetAll()) {
            BlockValidationState state;
            if (chainstate->ActivateBestChain(state, block)) continue;
            LOG_DEBUG(LogCategory::REINDEX, "failed to activate chain (%s)\n", state.ToString());
            return false;
        }
        return true;
    }

    void AcceptWaitingDescendants(const uint256& hash)
    {
        std::deque<uint256> parents{hash};
        for (; !parents.empty(); parents.pop_front()) {
            auto [child, end] = m_waiting->equal_range(parents.front());
            while (child != end) {
                const FlatFilePos position = child->second;
                const auto block = std::make_shared<CBlock>();
                if (m_chainman.m_blockman.ReadBlock(*block, position)) {
                    LOG_DEBUG(LogCategory::REINDEX, "%s: Processing out of order child %s of %s\n",
                              "LoadExternalBlockFile", block->GetHash().GetHex(), parents.front().GetHex());
                    BlockValidationState ignored;
                    if (WithMainLock([&] { return Accept(block, &position, ignored); })) {
                        parents.push_back(block->GetHash());
                    }
                }
                child = m_waiting->erase(child);
                m_chainman.AnnounceHeaderTip();
            }
        }
    }

    ChainstateManager& m_chainman;
    BufferedFile m_reader;
    FlatFilePos* const m_position;
    BlocksByUnknownParent* const m_waiting;
    uint64_t m_resume{0}; // where the search for the next block begins
    std::deque<FoundBlock> m_found;
    size_t m_bytes_ahead{0};
    int m_loaded{0};
};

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
    LOG_INFO("Interrupt requested. Exit %s\n", "ImportBlocks");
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
    BlocksByUnknownParent waiting;
    for (int number = 0; std::filesystem::exists(chainman.m_blockman.BlockFilePath(number)); ++number) {
        FlatFilePos position{number, 0};
        AutoFile file = chainman.m_blockman.OpenBlockFile(position);
        if (file.IsNull()) {
            // To go on without it would give its blocks up.
            chainman.GetNotifications().fatalErrorRaised(
                tinyformat::formatBilingual(Tr("Cannot open block file %s."),
                                            PathToUtf8String(chainman.m_blockman.BlockFilePath(number))));
            return false;
        }
        LOG_INFO("Reindexing block file blk%05u.dat...\n", number);
        chainman.LoadExternalBlockFile(file, &position, &waiting);
        if (IsInterrupted(chainman)) return false;
    }
    return FinishReindex(chainman);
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
    if (!chainman.m_blockman.m_blockfiles_indexed && !ReindexBlockFiles(chainman)) return;
    // A new node has only stored the genesis block, which no file need contain.
    if (!import_paths.empty() && !ConnectBestBlocks(chainman)) return;

    for (const std::filesystem::path& path : import_paths) {
        AutoFile file{OpenFileAtPath(path, "rb")};
        if (file.IsNull()) {
            LOG_INFO("Warning: Could not open blocks file %s\n", PathToUtf8String(path));
            continue;
        }
        LOG_INFO("Importing blocks file %s...\n", PathToUtf8String(path));
        chainman.LoadExternalBlockFile(file);
        if (IsInterrupted(chainman)) return;
    }

    ConnectBestBlocks(chainman);
}

void ChainstateManager::LoadExternalBlockFile(AutoFile& file, FlatFilePos* position,
                                              std::multimap<uint256, FlatFilePos>* blocks_with_unknown_parent)
{
    FATAL_CHECK(!position == !blocks_with_unknown_parent);
    const Stopwatch stopwatch;
    BlockFileScan scan{*this, file, position, blocks_with_unknown_parent};
    try {
        if (!scan.Run()) return;
    } catch (const std::runtime_error& error) {
        GetNotifications().fatalErrorRaised(tinyformat::formatBilingual(
            Tr("System error while loading external block file: %s"), error.what()));
    }
    LOG_INFO("Loaded %i blocks from external file in %dms\n", scan.LoadedBlocks(), stopwatch.Milliseconds());
}
