/*
 * Reads blocks from a node and builds merged-mined ones for it, in the serialization with
 * witnesses that HexOf writes.
 */
#include "test/functional/node_blocks.h"

#include "consensus/proof_of_work.h"
#include "kernel/chain_params.h"
#include "primitives/auxpow.h"
#include "test/support/merged_mining.h"
#include "test/support/regtest_blocks.h"

#include <memory>
#include <span>
#include <vector>

CBlock BlockAt(const NodeProcess& node, int height)
{
    // Verbosity 0 asks for the raw block in hex.
    const std::string hex = node.Call("getblock", node.Call("getblockhash", height), 0).get_str();
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    CBlock block;
    SpanReader{std::span{bytes}} >> WithParams(WITH_WITNESS, block);
    return block;
}

CBlock MakeMergedMinedBlock(const CBlockHeader& parent, int32_t height)
{
    const std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    CBlock block = MakeRegtestBlock(parent, height);
    // The shift binds first: the chain id fills the upper 16 bits.
    block.nVersion = 4 | params->consensus.auxpowChainId << 16;
    // The nonce belongs to the other chain's header, so the search leaves the block's own hash
    // alone.
    CPureHeader& work = AttachProof(block);
    while (!CheckProofOfWorkHash(work.GetHash(), block.nBits, params->consensus)) ++work.nNonce;
    return block;
}
