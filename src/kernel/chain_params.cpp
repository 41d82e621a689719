#include "kernel/chain_params.h"

#include "consensus/merkle.h"
#include "logging/logger.h"
#include "primitives/opcodes.h"
#include "primitives/script.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "util/checks.h"
#include "util/hex.h"

#include <algorithm>
#include <limits>
#include <string_view>

namespace {

using Consensus::Bip9Deployment;
using Consensus::ConsensusParams;

// All networks share the coinbase of their genesis block, and so its merkle root.
constexpr std::string_view GENESIS_TEXT{"Quorvane 29/Jun/2026 Keys meant to outlast change"};
constexpr CAmount GENESIS_REWARD = 50 * COIN;
constexpr uint256 GENESIS_MERKLE_ROOT{"be464bd6b6f3d7a8b009c6c4ce17ebf78447d5ed8fc8c73b4e355806d1404675"};

struct GenesisHeader {
    uint32_t time;
    uint32_t nonce;
    uint32_t bits;
    uint256 hash;
};
constexpr GenesisHeader MAIN_GENESIS{
    1'782'730'000, 3'744'654'683, 0x1d00ffff,
    uint256{"00000000552999e7f46de64636c391791174598a49a520021448c09d9839c23f"}};
constexpr GenesisHeader SIGNET_GENESIS{
    1'781'049'494, 611'003, 0x1e0377ae,
    uint256{"000002bee6f71f00c8b4912cc4f57fa2aa1555cd2f11d6ccffdd819b8c956b1c"}};
constexpr GenesisHeader REGTEST_GENESIS{
    1'781'049'388, 0, 0x207fffff,
    uint256{"5566a0d20b385df762263e3412da32efe1a7afde72caafc6d48244ba30f10b3b"}};

constexpr uint256 MAIN_POW_LIMIT{"00000000ffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};

constexpr std::string_view DEFAULT_SIGNET_CHALLENGE{"512103ad5e0edad18cb1f0fc0d28a3d4f1f3e445640337489abb1040"
                                                    "4f2d1e086be430210359ef5021964fe22d6f8e05b2463c9540ce968"
                                                    "83fe3b278760f048f5189f2e6c452ae"};

void SetGenesis(ChainParams& params, const GenesisHeader& header)
{
    params.genesis = CreateGenesisBlock(header.time, header.nonce, header.bits, GENESIS_REWARD);
    params.consensus.hashGenesisBlock = params.genesis.GetHash();
    FATAL_CHECK(params.genesis.hashMerkleRoot == GENESIS_MERKLE_ROOT);
    FATAL_CHECK(params.consensus.hashGenesisBlock == header.hash);
}

// The addresses have four bytes; the port is the main network's.
std::vector<unsigned char> FixedSeeds(std::initializer_list<std::array<unsigned char, 4>> addresses)
{
    std::vector<unsigned char> seeds;
    for (const auto& address : addresses) {
        constexpr unsigned char ipv4_network = 1;
        seeds.insert(seeds.end(), {ipv4_network, 4});
        seeds.insert(seeds.end(), address.begin(), address.end());
        seeds.insert(seeds.end(), {7777 >> 8, 7777 & 0xFF});
    }
    return seeds;
}

// The three test networks write keys and legacy addresses alike.
void SetTestNetworkPrefixes(ChainParams& params)
{
    params.base58PrefixTable[BASE58_KEY_HASH] = {0x6f};
    params.base58PrefixTable[BASE58_SCRIPT_HASH] = {0xc4};
    params.base58PrefixTable[BASE58_PRIVATE_KEY] = {0xef};
    params.base58PrefixTable[BASE58_EXT_PUBLIC_KEY] = {0x04, 0x35, 0x87, 0xcf};
    params.base58PrefixTable[BASE58_EXT_PRIVATE_KEY] = {0x04, 0x35, 0x83, 0x94};
}

void SetAuxPow(ConsensusParams& consensus, int32_t start_height)
{
    consensus.auxpowChainId = 86;
    consensus.auxpowStartHeight = start_height;
    consensus.strictChainId = true;
    consensus.legacyBlocksBefore = -1;
}

MessageStartChars MessageStartOfChallenge(const std::vector<unsigned char>& challenge)
{
    HashingWriter writer;
    writer << challenge;
    const uint256 hash{writer.DoubleSha256()};
    MessageStartChars message_start;
    std::copy_n(hash.begin(), message_start.size(), message_start.begin());
    return message_start;
}

// What is known of the default signet alone.
void SetDefaultSignet(ChainParams& params)
{
    params.consensus.signet_challenge = ParseHexBytes(DEFAULT_SIGNET_CHALLENGE);
    params.consensus.nMinimumChainWork =
        uint256{"000000000000000000000000000000000000000000000000000002b517f3d1a1"};
    params.consensus.defaultAssumeValid =
        uint256{"000000895a110f46e59eb82bbc5bfb67fa314656009c295509c21b4999f5180a"};
    params.assumedBlockchainSize = 9;
    params.assumedChainStateSize = 1;
    params.chainTxData = {1'741'019'645, 16'540'736, 1.064918879911595};
    params.dnsSeeds = {"seed.signet.quorvane.invalid"};
    params.fixedSeeds = FixedSeeds({{192, 0, 2, 3}});
}

void SetBuriedHeight(ConsensusParams& consensus, Consensus::BuriedDeployment deployment, int32_t height)
{
    switch (deployment) {
    case Consensus::BuriedDeployment::BIP34: consensus.bip34Height = height; break;
    case Consensus::BuriedDeployment::BIP65: consensus.bip65Height = height; break;
    case Consensus::BuriedDeployment::BIP66: consensus.bip66Height = height; break;
    case Consensus::BuriedDeployment::CSV: consensus.csvHeight = height; break;
    case Consensus::BuriedDeployment::SEGWIT: consensus.segwitHeight = height; break;
    case Consensus::BuriedDeployment::BIP16: break; // cannot be moved
    }
}

void ApplyOptions(ChainParams& params, const RegtestOptions& options)
{
    ConsensusParams& consensus = params.consensus;
    consensus.enforceBip94 = options.enforceBip94;
    if (options.fastPrune) params.pruneAfterHeight = 100;
    consensus.nZEIP3SupplyCap = options.nZEIP3SupplyCap;
    if (options.nZEIP3ActivationHeight >= 0)
        consensus.nZEIP3ActivationHeight = options.nZEIP3ActivationHeight;
    for (const auto& [deployment, height] : options.buriedHeights)
        SetBuriedHeight(consensus, deployment, height);
    for (const auto& [position, changed] : options.deploymentOverrides) {
        Bip9Deployment& deployment = consensus.deployments[position];
        deployment.nStartTime = changed.nStartTime;
        deployment.nTimeout = changed.nTimeout;
        deployment.min_activation_height = changed.min_activation_height;
    }
}

} // namespace

CBlock CreateGenesisBlock(uint32_t time, uint32_t nonce, uint32_t bits, CAmount reward)
{
    static_assert(GENESIS_TEXT.size() == 49);
    constexpr std::array<unsigned char, 4> leading_number{0xff, 0xff, 0x00, 0x1d}; // 486,604,799
    constexpr std::array<unsigned char, 1> four{0x04};
    const std::vector<unsigned char> text(GENESIS_TEXT.begin(), GENESIS_TEXT.end());
    const std::vector<unsigned char> program{
        ParseHexBytes("78630624d93a988e3f6e87924045f6bce335b8e9fe61fab0494f0d57c5e54191")};

    CMutableTransaction coinbase;
    coinbase.version = 1;
    coinbase.vin.emplace_back(COutPoint{}, ScriptFromParts(leading_number, four, text));
    coinbase.vout.emplace_back(reward, GetScriptForP2QR(uint256{program}));

    CBlock genesis;
    genesis.nVersion = 1;
    genesis.nTime = time;
    genesis.nBits = bits;
    genesis.nNonce = nonce;
    genesis.vtx.push_back(MakeTransactionRef(std::move(coinbase)));
    genesis.hashMerkleRoot = ComputeBlockMerkleRoot(genesis);
    return genesis;
}

std::unique_ptr<const ChainParams> MakeMainNetParams()
{
    auto params = std::make_unique<ChainParams>();
    params->chainType = ChainType::MAIN;
    params->messageStart = {0xd3, 0xad, 0xc0, 0xde};
    params->defaultPort = 7777;
    params->pruneAfterHeight = 200'000;
    params->assumedBlockchainSize = 10;
    params->assumedChainStateSize = 10;
    params->dnsSeeds = {"seed-1.quorvane.invalid", "seed-2.quorvane.invalid"};
    params->fixedSeeds = FixedSeeds({{192, 0, 2, 1}, {192, 0, 2, 2}});
    params->base58PrefixTable[BASE58_KEY_HASH] = {0x46};
    params->base58PrefixTable[BASE58_SCRIPT_HASH] = {0x05};
    params->base58PrefixTable[BASE58_PRIVATE_KEY] = {0xbe};
    params->base58PrefixTable[BASE58_EXT_PUBLIC_KEY] = {0x04, 0x88, 0xb2, 0x1e};
    params->base58PrefixTable[BASE58_EXT_PRIVATE_KEY] = {0x04, 0x88, 0xad, 0xe4};
    params->bech32Hrp = "zemt";
    params->p2qrHrp = "zeqr";
    params->p2qrTimeLockHrp = "zeqt";
    params->checkpointData.mapCheckpoints = {
        {10'000, uint256{"0000000000000089b22b204ba6881125b8e6f75528b021b36386c0ceb9c2ca80"}},
        {15'000, uint256{"0000000000000069f686b3c5d1408489c3e4473181210240c2c1c2841c1606f4"}},
        {20'000, uint256{"000000000000004b5060bbdf8d373179046a19fd2b5db912ac0827989e9df1de"}},
    };
    params->chainTxData = {MAIN_GENESIS.time, 1, 0};

    ConsensusParams& consensus = params->consensus;
    consensus.subsidyHalvingInterval = 2'100'000;
    consensus.bip34Height = 100;
    consensus.bip65Height = 150;
    consensus.bip66Height = 200;
    consensus.csvHeight = 250;
    consensus.segwitHeight = ConsensusParams::NEVER;
    consensus.minBip9WarningHeight = 2'500;
    consensus.p2qrActivationHeight = 1;
    consensus.nZEIP3ActivationHeight = 32'000;
    consensus.ruleChangeActivationThreshold = 1'916;
    consensus.minerConfirmationWindow = 2'016;
    consensus.deployments = {{
        {28, Bip9Deployment::NEVER_ACTIVE, Bip9Deployment::NO_TIMEOUT, 0},
        {2, Bip9Deployment::NEVER_ACTIVE, Bip9Deployment::NO_TIMEOUT, ConsensusParams::NEVER},
    }};
    consensus.powTargetLimit = MAIN_POW_LIMIT;
    consensus.targetSpacing = 60;
    consensus.targetTimespan = 86'400;
    consensus.defaultAssumeValid = params->checkpointData.mapCheckpoints.rbegin()->second;
    SetAuxPow(consensus, 56'500);

    SetGenesis(*params, MAIN_GENESIS);
    return params;
}

std::unique_ptr<const ChainParams> MakeTestNet5Params()
{
    auto params = std::make_unique<ChainParams>();
    params->chainType = ChainType::TESTNET5;
    params->messageStart = {0x51, 0x52, 0x54, 0x35};
    params->defaultPort = 58338;
    params->pruneAfterHeight = 1'000;
    params->assumedBlockchainSize = 1;
    params->assumedChainStateSize = 1;
    params->dnsSeeds = {"seed.testnet5.quorvane.invalid"};
    SetTestNetworkPrefixes(*params);
    params->bech32Hrp = "tn";
    params->p2qrHrp = "tnqr";
    params->p2qrTimeLockHrp = "tnqt";
    params->checkpointData.mapCheckpoints = {{0, uint256{}}};
    params->chainTxData = {1'778'735'194, 1, 0};

    ConsensusParams& consensus = params->consensus;
    consensus.subsidyHalvingInterval = 210'000;
    consensus.defaultAssumeValid =
        uint256{"0000000075a6fb48774590b99c93bcd2d358559949c3e338fcaaf4b4c1a01d94"};
    consensus.scriptFlagExceptions = {{consensus.defaultAssumeValid, 0}};
    consensus.bip34Height = 200;
    consensus.bip65Height = 225;
    consensus.bip66Height = 230;
    consensus.csvHeight = 235;
    consensus.segwitHeight = 240;
    consensus.p2qrActivationHeight = 5;
    consensus.ruleChangeActivationThreshold = 1'512;
    consensus.minerConfirmationWindow = 2'016;
    consensus.deployments = {{
        {28, Bip9Deployment::NEVER_ACTIVE, Bip9Deployment::NO_TIMEOUT, 0},
        {2, 1'778'735'194, 18'942'120'000, 25},
    }};
    consensus.powTargetLimit = MAIN_POW_LIMIT;
    consensus.allowMinDifficultyBlocks = true;
    consensus.enforceBip94 = true;
    consensus.targetSpacing = 600;
    consensus.targetTimespan = 1'209'600;
    consensus.nMinimumChainWork = uint256{"0000000000000000000000000000000000000000000000000000000000000001"};
    SetAuxPow(consensus, 0);

    SetGenesis(*params, MAIN_GENESIS);
    return params;
}

std::unique_ptr<const ChainParams> MakeSigNetParams(const SignetOptions& options)
{
    auto params = std::make_unique<ChainParams>();
    params->chainType = ChainType::SIGNET;
    params->defaultPort = 38338;
    params->pruneAfterHeight = 1'000;
    SetTestNetworkPrefixes(*params);
    params->bech32Hrp = "tz";
    params->p2qrHrp = "tzqr";
    params->p2qrTimeLockHrp = "tzqt";
    params->assumeutxoEntries = {
        {160'000, uint256{"fe0a44309b74d6b5883d246cb419c6221bcccf0b308c9b59b7d70783dbdf928a"}, 2'289'496,
         uint256{"0000003ca3c99aff040f2563c2ad8f8ec88bd0fd6b8f0895cfaf1ef90353a62c"}},
    };

    ConsensusParams& consensus = params->consensus;
    if (options.challenge) {
        consensus.signet_challenge = *options.challenge;
        LOG_INFO("Signet with challenge %s", BytesToHex(consensus.signet_challenge));
    } else {
        SetDefaultSignet(*params);
    }
    if (options.seeds) params->dnsSeeds = *options.seeds;
    params->messageStart = MessageStartOfChallenge(consensus.signet_challenge);

    consensus.signetBlocks = true;
    consensus.subsidyHalvingInterval = 210'000;
    consensus.bip16Height = 1;
    consensus.bip34Height = 1;
    consensus.bip65Height = 1;
    consensus.bip66Height = 1;
    consensus.csvHeight = 1;
    consensus.segwitHeight = 1;
    consensus.ruleChangeActivationThreshold = 1'815;
    consensus.minerConfirmationWindow = 2'016;
    consensus.deployments = {{
        {28, Bip9Deployment::NEVER_ACTIVE, Bip9Deployment::NO_TIMEOUT, 0},
        {2, Bip9Deployment::ALWAYS_ACTIVE, Bip9Deployment::NO_TIMEOUT, 0},
    }};
    consensus.powTargetLimit = uint256{"00000377ae000000000000000000000000000000000000000000000000000000"};
    consensus.targetSpacing = 600;
    consensus.targetTimespan = 1'209'600;
    SetAuxPow(consensus, 0);

    SetGenesis(*params, SIGNET_GENESIS);
    return params;
}

std::unique_ptr<const ChainParams> MakeRegTestParams(const RegtestOptions& options)
{
    auto params = std::make_unique<ChainParams>();
    params->chainType = ChainType::REGTEST;
    params->messageStart = {0xfb, 0xbb, 0xb6, 0xdb};
    params->defaultPort = 18448;
    params->pruneAfterHeight = 1'000;
    params->dnsSeeds = {"seed.regtest.quorvane.invalid"};
    SetTestNetworkPrefixes(*params);
    params->bech32Hrp = "zdrt";
    params->p2qrHrp = "zdrtqr";
    params->p2qrTimeLockHrp = "zdrtqt";
    params->defaultConsistencyChecks = true;
    params->mockableChain = true;
    params->checkpointData.mapCheckpoints = {{0, REGTEST_GENESIS.hash}};
    params->assumeutxoEntries = {
        {110, uint256{"60329da2374314df800e859a4707019134898e091c5c5edbc731d3ad2a2c4ed5"}, 111,
         uint256{"19b0024998a002279a93c289e78547ded980c9d5bfe849fdc3c4955363cc31b3"}},
        {200, uint256{"3814351e7256061f503065217bb3b1a8dc3494c6fed50747a597ed122d9192cf"}, 201,
         uint256{"272010d49beb1371766a55392b956cdf857b37364233537b73c15fce0f8813ae"}},
        {299, uint256{"11dfdcb15af5afad09da498a2d1091bd653b760c7a9a874ecc70e8dcd6f27d0e"}, 300,
         uint256{"45113e7c95c855315143abcad7b8165a8be98c619a6d59c56d8da5f421cc97d1"}},
    };

    ConsensusParams& consensus = params->consensus;
    consensus.subsidyHalvingInterval = 150;
    consensus.bip34Height = 1;
    consensus.bip65Height = 1;
    consensus.bip66Height = 1;
    consensus.csvHeight = 1;
    consensus.p2qrActivationHeight = 0;
    consensus.nZEIP3ActivationHeight = 0;
    consensus.ruleChangeActivationThreshold = 108;
    consensus.minerConfirmationWindow = 144;
    consensus.deployments = {{
        {28, 0, Bip9Deployment::NO_TIMEOUT, 0},
        {2, Bip9Deployment::ALWAYS_ACTIVE, Bip9Deployment::NO_TIMEOUT, 0},
    }};
    consensus.powTargetLimit = uint256{"7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};
    consensus.allowMinDifficultyBlocks = true;
    consensus.noRetargeting = true;
    consensus.targetSpacing = 600;
    consensus.targetTimespan = 86'400;
    SetAuxPow(consensus, 150);
    ApplyOptions(*params, options);

    SetGenesis(*params, REGTEST_GENESIS);
    return params;
}

std::vector<int32_t> ChainParams::GetAvailableSnapshotHeights() const
{
    std::vector<int32_t> heights;
    for (const AssumeutxoEntry& entry : assumeutxoEntries) heights.push_back(entry.height);
    return heights;
}

const AssumeutxoEntry* ChainParams::SnapshotAtHeight(int32_t height) const
{
    const auto entry = std::find_if(assumeutxoEntries.begin(), assumeutxoEntries.end(),
                                    [&](const AssumeutxoEntry& known) { return known.height == height; });
    return entry == assumeutxoEntries.end() ? nullptr : &*entry;
}

const AssumeutxoEntry* ChainParams::SnapshotOfBlock(const uint256& block_hash) const
{
    const auto entry =
        std::find_if(assumeutxoEntries.begin(), assumeutxoEntries.end(),
                     [&](const AssumeutxoEntry& known) { return known.blockhash == block_hash; });
    return entry == assumeutxoEntries.end() ? nullptr : &*entry;
}
