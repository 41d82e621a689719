#pragma once

#include "common/chain_type.h"
#include "consensus/params.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "util/uint256.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using MessageStartChars = std::array<unsigned char, 4>;

struct CheckpointData {
    std::map<int32_t, uint256> mapCheckpoints;
};

// A snapshot of the coins set that the node trusts.
struct AssumeutxoEntry {
    int32_t height{0};
    uint256 utxoSetHash;
    uint64_t chainTxCount{0}; // up to and including the block
    uint256 blockhash;
};

// For estimates of progress.
struct ChainTxStats {
    int64_t nTime{0};
    uint64_t txCount{0}; // up to that time
    double txRate{0};    // a second, after it
};

// Places in ChainParams::base58PrefixTable.
enum Base58Prefix {
    BASE58_KEY_HASH,
    BASE58_SCRIPT_HASH,
    BASE58_PRIVATE_KEY,
    BASE58_EXT_PUBLIC_KEY,
    BASE58_EXT_PRIVATE_KEY,
    BASE58_PREFIX_COUNT,
};

// Everything that tells one network from another. Never changed once built.
struct ChainParams {
    Consensus::ConsensusParams consensus;
    MessageStartChars messageStart{};
    uint16_t defaultPort{0};
    uint64_t pruneAfterHeight{0};
    uint64_t assumedBlockchainSize{0}; // GB
    uint64_t assumedChainStateSize{0}; // GB
    std::vector<std::string> dnsSeeds;
    std::array<std::vector<unsigned char>, BASE58_PREFIX_COUNT> base58PrefixTable;
    std::string bech32Hrp;
    std::string p2qrHrp;
    std::string p2qrTimeLockHrp;
    ChainType chainType{ChainType::MAIN};
    CBlock genesis;
    std::vector<unsigned char> fixedSeeds; // network id, length, address, port (big-endian) of each
    bool defaultConsistencyChecks{false};
    bool mockableChain{false};
    CheckpointData checkpointData;
    std::vector<AssumeutxoEntry> assumeutxoEntries; // by ascending height
    ChainTxStats chainTxData;

    std::vector<int32_t> GetAvailableSnapshotHeights() const;
    // Null when there is none.
    const AssumeutxoEntry* SnapshotAtHeight(int32_t height) const;
    const AssumeutxoEntry* SnapshotOfBlock(const uint256& block_hash) const;
};

struct SignetOptions {
    std::optional<std::vector<unsigned char>> challenge;
    std::optional<std::vector<std::string>> seeds;
};

struct DeploymentOverride {
    int64_t nStartTime{0};
    int64_t nTimeout{0};
    int32_t min_activation_height{0};
};

struct RegtestOptions {
    std::map<Consensus::DeploymentPosition, DeploymentOverride> deploymentOverrides;
    std::map<Consensus::BuriedDeployment, int32_t> buriedHeights;
    bool fastPrune{false};
    bool enforceBip94{false};
    int64_t nZEIP3SupplyCap{23'100'000'000'000'000};
    int32_t nZEIP3ActivationHeight{-1}; // -1: not given
};

std::unique_ptr<const ChainParams> MakeMainNetParams();
std::unique_ptr<const ChainParams> MakeTestNet5Params();
std::unique_ptr<const ChainParams> MakeSigNetParams(const SignetOptions& options);
std::unique_ptr<const ChainParams> MakeRegTestParams(const RegtestOptions& options);

CBlock CreateGenesisBlock(uint32_t time, uint32_t nonce, uint32_t bits, CAmount reward);
