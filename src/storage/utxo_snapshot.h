#pragma once

#include "kernel/chain_params.h"
#include "serialize/file_streams.h"
#include "util/uint256.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>

// What a snapshot chainstate's directory is called after the plain one's name.
inline constexpr const char* SNAPSHOT_CHAINSTATE_SUFFIX = "_snapshot";
inline constexpr const char* SNAPSHOT_BLOCKHASH_FILENAME = "base_blockhash";
// What it is called until it is whole.
inline constexpr const char* UNFINISHED_BLOCKHASH_FILENAME = "base_blockhash.new";

namespace node {

// The head of a file that holds the coins set as of one block.
struct SnapshotMetadata {
    static constexpr uint16_t VERSION = 2;

    explicit SnapshotMetadata(const MessageStartChars& network) : network_magic{network} {}
    SnapshotMetadata(const MessageStartChars& network, const uint256& base, uint64_t coins)
        : network_magic{network}, base_block_hash{base}, coin_count{coins}
    {
    }

    std::set<uint16_t> supported_versions{VERSION};
    MessageStartChars network_magic; // of this node
    uint256 base_block_hash{};
    uint64_t coin_count{0};

    void Serialize(AutoFile& file) const;
    // Throws std::ios_base::failure, with a text for the user, when the file is no snapshot for this node.
    void Unserialize(AutoFile& file);
};

// The directory of a snapshot chainstate that an earlier run left.
std::optional<std::filesystem::path> FindSnapshotChainstateDir(const std::filesystem::path& data_dir);

// The block that a snapshot chainstate starts from, as its directory records it; failures are logged.
std::optional<uint256> ReadSnapshotBaseBlockhash(const std::filesystem::path& chainstate_dir);
bool WriteSnapshotBaseBlockhash(const std::filesystem::path& chainstate_dir, const uint256& base_block_hash);

} // namespace node
