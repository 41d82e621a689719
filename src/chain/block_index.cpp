/*
 * Answers questions about one entry of the header tree by walking from it towards the first block.
 * Walks over long distances use skip pointers, whose targets follow from the height alone, so that
 * GetAncestor can work out where a jump leads before it takes it. SetSkipPointer relies on
 * GetAncestor of the parent, and thus needs the ancestors set up first. The work functions at the
 * end turn header bits into comparable sums and times.
 */
#include "chain/block_index.h"

#include "util/format.h"

#include <algorithm>
#include <array>
#include <limits>

namespace {

// Clears the lowest set bit: 12 (1100) gives 8 (1000), and 8 gives 0.
constexpr int32_t ClearLowestBit(int32_t x) { return x & (x - 1); }

// The height to which an entry's skip pointer leads.
constexpr int32_t SkipHeight(int32_t height)
{
    // Even heights lose one bit and odd ones two of the height below, plus 1: 12 leads to 8, but
    // 13 to 1 and 15 to 9. The mix of near and far jumps keeps walks short.
    if (height < 2) return 0;
    return (height & 1) ? ClearLowestBit(ClearLowestBit(height - 1)) + 1 : ClearLowestBit(height);
}

} // namespace

int64_t CBlockIndex::MedianTimePast() const
{
    std::array<int64_t, 11> times;
    auto end = times.begin();
    for (const CBlockIndex* block = this; block && end != times.end(); block = block->pprev) {
        *end++ = block->GetBlockTime();
    }
    // Near the start of the chain there are fewer than eleven times. With an even number the upper
    // middle is taken: of four, the third smallest.
    const auto middle = times.begin() + (end - times.begin()) / 2;
    std::nth_element(times.begin(), middle, end);
    return *middle;
}

CPureHeader CBlockIndex::GetPureHeader() const
{
    CPureHeader header;
    header.nVersion = nVersion;
    // The first block has no parent, so the field keeps its default.
    if (pprev) header.hashPrevBlock = pprev->GetBlockHash();
    header.hashMerkleRoot = hashMerkleRoot;
    header.nTime = nTime;
    header.nBits = nBits;
    header.nNonce = nNonce;
    return header;
}

const CBlockIndex* CBlockIndex::GetAncestor(int32_t height) const
{
    if (height > nHeight || height < 0) return nullptr;
    const CBlockIndex* pindexWalk = this;
    int32_t walk_height = nHeight;
    while (walk_height > height) {
        const int32_t skip = SkipHeight(walk_height);
        const int32_t previous_skip = SkipHeight(walk_height - 1);
        // Skipping pays unless the parent's own skip pointer leads closer to the target.
        const bool parent_skips_better = previous_skip < skip - 2 && previous_skip >= height;
        // From 12 to 1, the jump to 8 is passed over: the parent at 11 jumps straight to 1. A jump
        // below the target is not taken, as there is no way back up.
        if (pindexWalk->pskip && (skip == height || (skip > height && !parent_skips_better))) {
            pindexWalk = pindexWalk->pskip;
            walk_height = skip;
        } else {
            FATAL_CHECK(pindexWalk->pprev);
            pindexWalk = pindexWalk->pprev;
            --walk_height;
        }
    }
    return pindexWalk;
}

CBlockIndex* CBlockIndex::GetAncestor(int32_t height)
{
    return const_cast<CBlockIndex*>(std::as_const(*this).GetAncestor(height));
}

void CBlockIndex::SetSkipPointer()
{
    if (pprev) pskip = pprev->GetAncestor(SkipHeight(nHeight));
}

bool CBlockIndex::RaiseValidityLevel(BlockStatus level)
{
    // The level only rises here; an equal one counts as no change.
    if ((nStatus & BLOCK_FAILED_MASK) != 0 || (nStatus & BLOCK_VALID_MASK) >= level) return false;
    nStatus = (nStatus & ~BLOCK_VALID_MASK) | level;
    return true;
}

FlatFilePos CBlockIndex::DataFilePos() const
{
    // The status flag decides, as position 0 in file 0 can be a real place.
    return (nStatus & BLOCK_HAVE_DATA) ? FlatFilePos{nFile, nBlockFilePos} : FlatFilePos{};
}

FlatFilePos CBlockIndex::UndoFilePos() const
{
    return (nStatus & BLOCK_HAVE_UNDO) ? FlatFilePos{nFile, nUndoFilePos} : FlatFilePos{};
}

std::string CBlockIndex::ToString() const
{
    return tinyformat::formatString("CBlockIndex(pprev=%p, nHeight=%d, merkle=%s, hashBlock=%s)",
                                    static_cast<const void*>(pprev), nHeight, hashMerkleRoot.GetHex(),
                                    GetBlockHash().GetHex());
}

// The last step avoids 2^256, which has no room in 256 bits. With 4 bits and target 3, 16 / 4
// becomes 12 / 4 + 1, also 4.
arith_uint256 GetBlockWork(uint32_t bits)
{
    bool negative;
    bool overflow;
    const arith_uint256 target = arith_uint256{}.DecodeCompact(bits, &negative, &overflow);
    if (negative || overflow || target == 0) return 0;
    // 2^256 / (target + 1), without the bit that does not fit.
    return ~target / (target + 1) + 1;
}

int64_t BlockWorkToTimeEquivalent(const CBlockIndex& to, const CBlockIndex& from, const CBlockIndex& tip,
                                  int64_t target_spacing)
{
    const bool forward = to.nChainWork > from.nChainWork;
    arith_uint256 seconds = forward ? to.nChainWork - from.nChainWork : from.nChainWork - to.nChainWork;
    seconds *= static_cast<uint64_t>(target_spacing);
    // The bits of the tip must give a target, since its work is the divisor.
    seconds /= GetBlockWork(tip);
    // Too long a time is cut to the largest value, which can still be negated.
    const int64_t magnitude = seconds.BitLength() > 63 ? std::numeric_limits<int64_t>::max()
                                                       : static_cast<int64_t>(seconds.Low64());
    return forward ? magnitude : -magnitude;
}

const CBlockIndex* FindCommonAncestor(const CBlockIndex* pa, const CBlockIndex* pb)
{
    // Both are brought to the lower of the two heights, so that the steps below stay level and
    // meet at the fork.
    pa = pa->GetAncestor(std::min(pa->nHeight, pb->nHeight));
    pb = pb->GetAncestor(pa->nHeight);
    while (pa != pb && pa && pb) {
        pa = pa->pprev;
        pb = pb->pprev;
    }
    FATAL_CHECK(pa == pb);
    return pa;
}
