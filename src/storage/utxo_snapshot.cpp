/*
 * Reads and writes the head of a UTXO snapshot file, and keeps the hash of the snapshot's base
 * block in a small file inside its chainstate directory. The head is checked in the order it was
 * written, so a foreign file is refused before its block hash and coin count are taken. The hash
 * file is written under a temporary name and renamed once it is on the disk, so that the final
 * name does not stand for a half-written file.
 */
#include "storage/utxo_snapshot.h"

#include "common/chain_type.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "system/files.h"
#include "util/format.h"
#include "util/paths.h"

#include <array>
#include <ios>

namespace node {

namespace {

constexpr std::array<unsigned char, 5> SNAPSHOT_MAGIC_BYTES{'u', 't', 'x', 'o', 0xFF};

std::string NetworkName(const MessageStartChars& message_start)
{
    // A custom signet has a message start of its own.
    return std::string{ChainTypeName(FindNetworkByMessageStart(message_start).value_or(ChainType::SIGNET))};
}

void CheckNetwork(const MessageStartChars& of_file, const MessageStartChars& of_node)
{
    // Equality comes first: a node on a custom signet accepts its own snapshots even if their
    // message start is not a known one. Below, the file's network is known, so only the node's
    // name can fall back to signet.
    if (of_file == of_node) return;
    if (!FindNetworkByMessageStart(of_file)) {
        throw std::ios_base::failure(
            "This snapshot has been created for an unrecognized network. This could be a "
            "custom signet, a new testnet or possibly caused by data corruption.");
    }
    throw std::ios_base::failure(tinyformat::formatString(
        "The network of the snapshot (%s) does not match the network of this node (%s).",
        NetworkName(of_file), NetworkName(of_node)));
}

} // namespace

void SnapshotMetadata::Serialize(AutoFile& file) const
{
    // Unserialize reads these fields in the same order, so the two must change together.
    file << SNAPSHOT_MAGIC_BYTES << VERSION << network_magic << base_block_hash << coin_count;
}

void SnapshotMetadata::Unserialize(AutoFile& file)
{
    std::array<unsigned char, 5> magic;
    file >> magic;
    if (magic != SNAPSHOT_MAGIC_BYTES) {
        throw std::ios_base::failure(
            "Invalid UTXO set snapshot magic bytes. Please check if this is indeed a "
            "snapshot file or if you are using an outdated snapshot format.");
    }
    uint16_t version;
    file >> version;
    if (!supported_versions.contains(version)) {
        throw std::ios_base::failure(tinyformat::formatString(
            "Version of snapshot %s does not match any of the supported versions.", version));
    }
    // Read into a local, so that network_magic goes on naming this node's network.
    MessageStartChars network;
    file >> network;
    CheckNetwork(network, network_magic);
    file >> base_block_hash >> coin_count;
}

std::optional<std::filesystem::path> FindSnapshotChainstateDir(const std::filesystem::path& data_dir)
{
    const std::filesystem::path path = data_dir / (std::string{"chainstate"} + SNAPSHOT_CHAINSTATE_SUFFIX);
    if (!std::filesystem::exists(path)) return std::nullopt;
    return path;
}

std::optional<uint256> ReadSnapshotBaseBlockhash(const std::filesystem::path& chainstate_dir)
{
    const std::string dir_text = PathToUtf8String(chainstate_dir);
    if (!std::filesystem::exists(chainstate_dir)) {
        LOG_INFO("[snapshot] cannot read base blockhash: no chainstate dir exists at path %s\n", dir_text);
        return std::nullopt;
    }
    const std::filesystem::path path = chainstate_dir / SNAPSHOT_BLOCKHASH_FILENAME;
    const std::string path_text = PathToUtf8String(path);
    if (!std::filesystem::exists(path)) {
        LOG_INFO(
            "[snapshot] snapshot chainstate dir is malformed! no base blockhash file exists at path %s. Try "
            "deleting %s and calling loadtxoutset again?\n",
            path_text, dir_text);
        return std::nullopt;
    }
    AutoFile file{OpenFileAtPath(path, "rb")};
    if (file.IsNull()) {
        LOG_INFO("[snapshot] failed to open base blockhash file for reading: %s\n", path_text);
        return std::nullopt;
    }
    uint256 base_block_hash;
    file >> base_block_hash;
    unsigned char trailing;
    // One more byte is enough to tell that the file goes on. That is only logged, and the hash is
    // still returned.
    if (file.ReadUpTo({&trailing, 1}) != 0) {
        LOG_INFO("[snapshot] warning: unexpected trailing data in %s\n", path_text);
    }
    return base_block_hash;
}

bool WriteSnapshotBaseBlockhash(const std::filesystem::path& chainstate_dir, const uint256& base_block_hash)
{
    const std::filesystem::path path = chainstate_dir / SNAPSHOT_BLOCKHASH_FILENAME;
    const std::filesystem::path unfinished = chainstate_dir / UNFINISHED_BLOCKHASH_FILENAME;
    AutoFile file{OpenFileAtPath(unfinished, "wb")};
    if (file.IsNull()) {
        LOG_INFO("[snapshot] failed to open base blockhash file for writing: %s\n", PathToUtf8String(path));
        return false;
    }
    file << base_block_hash;
    const bool committed = file.SyncToDisk();
    // The close stands first so that it happens even after a failed sync; the rename is tried only
    // when both succeeded.
    if (file.close() != 0 || !committed || !RenameReplacing(unfinished, path)) {
        LOG_INFO("[snapshot] failed to close base blockhash file %s after writing\n", PathToUtf8String(path));
        // Removing the leftover may fail as well; with an error code it does so without throwing,
        // and the caller still gets false.
        std::error_code ignored;
        std::filesystem::remove(unfinished, ignored);
        return false;
    }
    // RenameReplacing has synced the chainstate directory for the new file name. This syncs its
    // parent, which holds the entry of the chainstate directory itself.
    SyncDirectoryEntry(chainstate_dir.parent_path());
    return true;
}

} // namespace node
