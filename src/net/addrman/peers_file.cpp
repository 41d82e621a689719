/*
 * Writes and reads both peer files through one shared pair of functions. The payload is serialized
 * to memory, then SerializeFileDB writes it to a temporary file, syncs that and renames it over
 * the old one. DeserializeFileDB reports trouble by exceptions and fills its destination before
 * the checksum is compared, so its callers must throw away what they got when it throws.
 * LoadAddrman turns the exceptions into a fresh table or an error for the user, ReadAnchors into
 * an empty list.
 */
#include "net/addrman/peers_file.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "logging/timer.h"
#include "serialize/file_streams.h"
#include "serialize/hash.h"
#include "serialize/streams.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "util/build_info.h"
#include "util/format.h"
#include "util/paths.h"
#include "util/stopwatch.h"
#include "util/uint256.h"

#include <algorithm>
#include <chrono>
#include <span>
#include <stdexcept>
#include <string>

namespace fs = std::filesystem;
using tinyformat::formatString;

namespace {

// Both files consist of the message start of the network, the payload, and a double SHA-256 of the two.

bool SerializeDB(AutoFile& file, std::span<const unsigned char> payload)
{
    try {
        // Hashes the bytes on their way to the file. The checksum goes to the file directly, since
        // it cannot be part of what it covers.
        HashingTeeWriter sink{file};
        sink << GetChainParams().messageStart;
        sink.write(payload);
        file << sink.DoubleSha256();
        return true;
    } catch (const std::exception& e) {
        LOG_ERROR("%s: Serialize or I/O error - %s\n", __func__, e.what());
        return false;
    }
}

// The file is complete before it takes the place of the old one.
bool SerializeFileDB(const std::string& prefix, const fs::path& path, std::span<const unsigned char> payload)
{
    const auto random = static_cast<uint16_t>(FastRandomGenerator{}.RandBits(16));
    // With the prefix "peers" and the number 1018 this is peers.03fa. It lies in the directory of
    // the target, so that the rename need not cross file systems.
    const fs::path unfinished{path.parent_path() / formatString("%s.%04x", prefix, random)};
    const auto give_up = [&] {
        // When opening failed there may be nothing to remove, so an error here says nothing new.
        std::error_code ignored;
        fs::remove(unfinished, ignored);
        return false;
    };

    AutoFile file{OpenFileAtPath(unfinished, "wb")};
    if (file.IsNull()) {
        LOG_ERROR("%s: Failed to open file %s\n", __func__, PathToUtf8String(unfinished));
        return give_up();
    }
    if (!SerializeDB(file, payload)) return give_up();
    // The contents must be on disk before the rename, or a power cut could leave the final name on
    // an incomplete file.
    const bool committed = file.SyncToDisk();
    // close() stands first so that it runs even after a failed sync. It can report a write error
    // of its own.
    if (file.close() != 0 || !committed) {
        LOG_ERROR("%s: Failed to flush file %s\n", __func__, PathToUtf8String(unfinished));
        return give_up();
    }
    if (!RenameReplacing(unfinished, path)) {
        LOG_ERROR("%s: Rename-into-place failed\n", __func__);
        return give_up();
    }
    return true;
}

template <typename Destination>
void DeserializeFileDB(const fs::path& path, Destination&& destination)
{
    AutoFile file{OpenFileAtPath(path, "rb")};
    // A type of its own lets LoadAddrman tell a first start from a damaged file.
    if (file.IsNull()) throw DbNotFoundError{};
    HashingReader source{file};
    MessageStartChars message_start;
    source >> message_start;
    // Compared before the payload is parsed, so a file of another network leaves the destination
    // untouched.
    if (message_start != GetChainParams().messageStart) {
        throw std::runtime_error{"Invalid network magic number"};
    }
    source >> destination;
    uint256 checksum;
    // Read from the file and not through the hashing reader, or the stored checksum would enter
    // the hash it is compared with.
    file >> checksum;
    if (checksum != source.DoubleSha256()) {
        throw std::runtime_error{"Checksum mismatch, data corrupted"};
    }
}

} // namespace

bool DumpPeerAddresses(const fs::path& data_directory, const AddrMan& addrman)
{
    // To memory first, so that nobody waits for the disk.
    constexpr size_t ENTRY_SIZE = 80;
    constexpr size_t SIZE_WITHOUT_ENTRIES = 4200;
    DataStream payload;
    // An estimate that spares reallocations: 1000 addresses reserve 4200 + 1000 * 80 = 84'200
    // bytes.
    payload.reserve(SIZE_WITHOUT_ENTRIES + addrman.Size() * ENTRY_SIZE);
    payload << addrman;
    return SerializeFileDB("peers", data_directory / "peers.dat", payload);
}

util::Outcome<std::unique_ptr<AddrMan>> LoadAddrman(const NetGroupManager& netgroupman,
                                                    const ArgsManager& args)
{
    // Clamped while still 64 bits wide: 4'294'967'297 becomes 1'000'000, where narrowing first
    // would make it 1. Negative values become 0.
    const auto check_ratio =
        static_cast<int32_t>(std::clamp<int64_t>(args.OptionInt("-checkaddrman", 0), 0, 1'000'000));
    // Used again before starting anew, because a failed read may leave the first object half
    // filled.
    const auto make_addrman = [&] {
        return std::make_unique<AddrMan>(netgroupman, HasTestSwitch(args, "addrman"), check_ratio);
    };
    auto addrman = make_addrman();
    const Stopwatch stopwatch;
    const fs::path data_directory{args.DataDirectory(/*per_network=*/true)};
    const fs::path path{data_directory / "peers.dat"};
    // The two cases with a remedy are caught ahead of std::exception. That is the base of
    // DbNotFoundError, and its handler would turn a first start into an error.
    try {
        DeserializeFileDB(path, *addrman);
        LOG_INFO("Loaded %i addresses from peers.dat  %dms\n", addrman->Size(), stopwatch.Milliseconds());
    } catch (const DbNotFoundError&) {
        addrman = make_addrman();
        LOG_INFO("Creating peers.dat because the file was not found (%s)\n", QuotedPathText(path));
        // The result is not looked at: if writing fails, the node still starts with the empty
        // table.
        DumpPeerAddresses(data_directory, *addrman);
    } catch (const InvalidAddrManVersionError&) {
        fs::path backup{path};
        backup += ".bak";
        // The old file must be out of the way before the dump below puts a new one under its name.
        // If it cannot be moved, loading ends with an error and the file stays.
        if (!RenameReplacing(path, backup)) {
            return TranslatedLiteralToBilingual(
                Tr("Failed to rename invalid peers.dat file. Please move or delete it and try again."));
        }
        addrman = make_addrman();
        LOG_INFO(
            "Creating new peers.dat because the file version was not compatible (%s). Original backed up to "
            "peers.dat.bak\n",
            QuotedPathText(path));
        DumpPeerAddresses(data_directory, *addrman);
    } catch (const std::exception& e) {
        return tinyformat::formatBilingual(Tr("Invalid or corrupt peers.dat (%s). If you believe this is a "
                                              "bug, please report it to %s. As a "
                                              "workaround, you can move the file (%s) out of the way "
                                              "(rename, move, or delete) to have a new one "
                                              "created on the next start."),
                                           e.what(), QUORVANE_ISSUE_ADDRESS, QuotedPathText(path));
    }
    return addrman;
}

void DumpAnchors(const fs::path& path, const std::vector<CAddress>& anchors)
{
    const LogTimer<std::chrono::seconds> timer{
        __func__,
        formatString("Flush %d outbound block-relay-only peer addresses to anchors.dat", anchors.size())};
    DataStream payload;
    // ReadAnchors reads with the same parameters; the two must change together.
    payload << WithParams(ADDRESS_V2_DISK, anchors);
    SerializeFileDB("anchors", path, payload);
}

std::vector<CAddress> ReadAnchors(const fs::path& path)
{
    std::vector<CAddress> anchors;
    try {
        DeserializeFileDB(path, WithParams(ADDRESS_V2_DISK, anchors));
        LOG_INFO("Loaded %i addresses from %s\n", anchors.size(), QuotedPathText(path.filename()));
    } catch (const std::exception&) {
        // A missing file ends up here like a damaged one. Addresses read before the checksum
        // failed are not used either.
        anchors.clear();
    }
    // Whoever made the node crash must not meet it again.
    std::error_code ignored;
    fs::remove(path, ignored);
    return anchors;
}
