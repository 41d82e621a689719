/*
 * Checks the built-in parameters of the networks and the options that alter two of them. Each test
 * builds fresh parameter objects with the Make functions and reads their fields. Fixed values are
 * pinned for the main network, while regtest and signet are built once plain and once with
 * options, to show what an option changes and what it leaves alone.
 */
#include "kernel/chain_params.h"

#include "consensus/proof_of_work.h"
#include "primitives/script.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

TEST(ChainParams, EveryGenesisBlockMeetsItsTarget)
{
    // The checks after the loop use these positions: 0 is the main network, 1 testnet5 and 3
    // regtest.
    const std::unique_ptr<const ChainParams> networks[]{MakeMainNetParams(), MakeTestNet5Params(),
                                                        MakeSigNetParams({}), MakeRegTestParams({})};
    for (const auto& params : networks) {
        SCOPED_TRACE(ChainTypeName(params->chainType));
        // The hash is checked against the target in the block's own nBits, under the rules of the
        // same network.
        EXPECT_TRUE(CheckProofOfWorkHash(params->consensus.hashGenesisBlock, params->genesis.nBits,
                                         params->consensus));
        EXPECT_EQ(params->genesis.vtx.at(0)->vin.at(0).scriptSig.size(), 57);
    }
    // The main network and testnet5 start from the same block, so the genesis hash alone cannot
    // tell them apart.
    EXPECT_EQ(networks[0]->consensus.hashGenesisBlock, networks[1]->consensus.hashGenesisBlock);
    EXPECT_EQ(networks[3]->checkpointData.mapCheckpoints.at(0), networks[3]->consensus.hashGenesisBlock);
}

TEST(ChainParams, MainNetworkKeepsItsRules)
{
    const auto params = MakeMainNetParams();
    EXPECT_EQ(params->consensus.RetargetInterval(), 1'440);
    // NEVER stands in place of a height: segwit is not active at any height here.
    EXPECT_EQ(BuriedDeploymentHeight(params->consensus, Consensus::BuriedDeployment::SEGWIT),
              Consensus::ConsensusParams::NEVER);
    // Else no node could leave the initial download before others have mined.
    EXPECT_TRUE(params->consensus.nMinimumChainWork.IsNull());
    EXPECT_EQ(params->consensus.defaultAssumeValid.GetHex(),
              "000000000000004b5060bbdf8d373179046a19fd2b5db912ac0827989e9df1de");
    EXPECT_EQ(BytesToHex(params->fixedSeeds), "0104c00002011e610104c00002021e61");
}

TEST(ChainParams, RegtestTakesItsOptions)
{
    const auto plain = MakeRegTestParams({});
    EXPECT_EQ(plain->consensus.nZEIP3ActivationHeight, 0);
    EXPECT_EQ(plain->consensus.segwitHeight, 0);
    EXPECT_EQ(plain->pruneAfterHeight, 1'000);
    EXPECT_EQ(plain->consensus.RetargetInterval(), 144);

    RegtestOptions options;
    options.fastPrune = true;
    options.nZEIP3ActivationHeight = 500;
    // Only the first of these takes effect: bip66Height becomes 7, while bip16Height stays 0.
    options.buriedHeights = {{Consensus::BuriedDeployment::BIP66, 7},
                             {Consensus::BuriedDeployment::BIP16, 7}};
    // The three numbers are start time, timeout and lowest activation height, in that order. The
    // bit is not among them and stays 2.
    options.deploymentOverrides = {{Consensus::DEPLOYMENT_TAPROOT, {10, 20, 30}}};
    const auto params = MakeRegTestParams(options);
    EXPECT_EQ(params->pruneAfterHeight, 100);
    EXPECT_EQ(params->consensus.nZEIP3ActivationHeight, 500);
    EXPECT_EQ(params->consensus.bip66Height, 7);
    EXPECT_EQ(params->consensus.bip16Height, 0);
    const auto& taproot = params->consensus.deployments[Consensus::DEPLOYMENT_TAPROOT];
    EXPECT_EQ(taproot.bit, 2);
    EXPECT_EQ(taproot.nStartTime, 10);
    EXPECT_EQ(taproot.nTimeout, 20);
    EXPECT_EQ(taproot.min_activation_height, 30);
}

TEST(ChainParams, ACustomSignetKnowsNothingOfTheDefaultOne)
{
    const auto standard = MakeSigNetParams({});
    // A challenge of its own makes another network, so the message start must differ and neither
    // seeds, minimum work nor assumed-valid block may be carried over.
    const auto custom = MakeSigNetParams({.challenge = std::vector<unsigned char>{0x51}, .seeds = {}});
    EXPECT_NE(custom->messageStart, standard->messageStart);
    EXPECT_TRUE(custom->dnsSeeds.empty() && custom->fixedSeeds.empty());
    EXPECT_TRUE(custom->consensus.nMinimumChainWork.IsNull() &&
                custom->consensus.defaultAssumeValid.IsNull());
    EXPECT_EQ(custom->GetAvailableSnapshotHeights(), std::vector<int32_t>{160'000});
    // The seeds passed in become the whole list.
    EXPECT_EQ(MakeSigNetParams({.challenge = {}, .seeds = std::vector<std::string>{"a:1"}})->dnsSeeds,
              std::vector<std::string>{"a:1"});
}
