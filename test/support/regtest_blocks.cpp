/*
 * Builds regtest blocks from fixed inputs alone: no clock or random source is read, so the same
 * parent, height and transactions lead to the same block. MakeRegtestChain starts at the genesis
 * block and hands each new block back to MakeRegtestBlock as the next parent.
 */
#include "test/support/regtest_blocks.h"

#include "consensus/block_subsidy.h"
#include "consensus/merkle.h"
#include "consensus/proof_of_work.h"
#include "crypto/mldsa87.h"
#include "kernel/chain_params.h"
#include "script/p2qr_scripts.h"

#include <memory>
#include <numeric>
#include <utility>

namespace {

const ChainParams& Regtest()
{
    static const std::unique_ptr<const ChainParams> params{MakeRegTestParams({})};
    return *params;
}

} // namespace

std::vector<unsigned char> RegtestPayoutSeed()
{
    std::vector<unsigned char> seed(MLDSA87_SEED_SIZE);
    std::iota(seed.begin(), seed.end(), 0);
    return seed;
}

const CScript& RegtestPayoutScript()
{
    static const CScript script{[] {
        std::vector<unsigned char> public_key, secret_key;
        MLDSA87KeyGenFromSeed(RegtestPayoutSeed(), public_key, secret_key);
        return GetScriptForP2QR(ComputeP2QRProgram(public_key));
    }()};
    return script;
}

CBlock MakeRegtestBlock(const CBlockHeader& parent, int32_t height,
                        const std::vector<TransactionRef>& transactions)
{
    const Consensus::ConsensusParams& consensus = Regtest().consensus;
    CMutableTransaction coinbase;
    // The height keeps the coinbases of different blocks apart, though payee and amount repeat.
    coinbase.vin.emplace_back(COutPoint{}, ScriptFromParts(height, OP_0));
    coinbase.vout.emplace_back(GetHalvingSubsidy(height, consensus), RegtestPayoutScript());

    CBlock block;
    block.nVersion = 0x20000000;
    block.hashPrevBlock = parent.GetHash();
    block.nTime = parent.nTime + static_cast<uint32_t>(consensus.targetSpacing);
    block.nBits = parent.nBits;
    block.vtx.push_back(MakeTransactionRef(std::move(coinbase)));
    block.vtx.insert(block.vtx.end(), transactions.begin(), transactions.end());
    // The header hash covers this root, so it has to be set after the last transaction and before
    // the nonce search.
    block.hashMerkleRoot = ComputeBlockMerkleRoot(block);
    while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, consensus)) ++block.nNonce;
    return block;
}

std::vector<CBlock> MakeRegtestChain(int32_t height)
{
    std::vector<CBlock> chain{Regtest().genesis};
    // The size is also the next height: for height 2 the loop adds blocks 1 and 2 and ends with
    // three. Zero or less leaves the genesis block alone.
    while (std::ssize(chain) <= height) {
        chain.push_back(MakeRegtestBlock(chain.back(), static_cast<int32_t>(chain.size())));
    }
    return chain;
}
