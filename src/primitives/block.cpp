#include "primitives/block.h"

#include "util/format.h"

void CBlockHeader::AttachAuxPow(std::unique_ptr<CAuxPow> proof)
{
    auxpow = std::move(proof);
    if (auxpow) {
        nVersion |= VERSION_AUXPOW;
    } else {
        nVersion &= ~VERSION_AUXPOW;
    }
}

std::string CBlock::ToString() const
{
    std::string text =
        tinyformat::formatString("CBlock(hash=%s, ver=0x%08x, hashPrevBlock=%s, hashMerkleRoot=%s, nTime=%u, "
                                 "nBits=%08x, nNonce=%u, vtx=%u)\n",
                                 GetHash().GetHex(), nVersion, hashPrevBlock.GetHex(),
                                 hashMerkleRoot.GetHex(), nTime, nBits, nNonce, vtx.size());
    for (const TransactionRef& transaction : vtx) text += "  " + transaction->ToString() + "\n";
    return text;
}

uint64_t ComputeSerializedSize(const CBlock& block, const TxWitnessParams& params)
{
    return GetSerializedSize(block, params);
}

int64_t BlockWeight(const CBlock& block)
{
    return (WITNESS_SCALE_FACTOR - 1) * ComputeSerializedSize(block, WITHOUT_WITNESS) +
           ComputeSerializedSize(block, WITH_WITNESS);
}

size_t BlockMemoryUsage(const CBlock& block)
{
    size_t memory = sizeof(block);
    for (const TransactionRef& tx : block.vtx) memory += TransactionMemoryUsage(*tx);
    if (block.auxpow) memory += AuxPowMemoryUsage(*block.auxpow);
    return memory;
}
