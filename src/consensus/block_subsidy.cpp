/*
 * Works out how many new coins a block may create, and recognises four fixed blocks involved in
 * repeated coinbases. CalculateBlockSubsidy starts from the halving schedule, replaces that amount
 * if the height allows a bounty and the parent's hash wins it, and applies the supply cap last, so
 * that the cap limits bounties too. The lot depends on the parent alone, so the amount is known
 * before the block itself has a hash.
 */
#include "consensus/block_subsidy.h"

#include "chain/block_index.h"

#include <algorithm>
#include <array>

namespace {

constexpr CAmount INITIAL_SUBSIDY = 50 * COIN;
constexpr CAmount FLOOR_SUBSIDY = COIN / 10;
constexpr CAmount BOUNTY_SUBSIDY = 200 * COIN;
// Of 2^24: about one block in five hundred.
constexpr uint32_t BOUNTY_THRESHOLD = 0x8311;
constexpr int32_t FIRST_BOUNTY_HEIGHT = 6'000;
constexpr int32_t FIRST_TEST_BOUNTY_HEIGHT = 10;

struct KnownBlock {
    int32_t height;
    uint256 hash;
};

constexpr std::array DUPLICATE_COINBASE_EXCEPTIONS{
    KnownBlock{91'842, uint256{"00000000000a4d0a398161ffc163c503763b1f4360639393e0e4c8e300e0caec"}},
    KnownBlock{91'880, uint256{"00000000000743f190a18c5577a3c2d2a1f610ae9601ac046a38084ccb7cd721"}},
};
constexpr std::array DUPLICATE_COINBASE_VICTIMS{
    KnownBlock{91'722, uint256{"00000000000271a2dc26e7667f8419f2e15416dc6955e5a6c6cdf3f2574dd08e"}},
    KnownBlock{91'812, uint256{"00000000000af0aed4792b1acee3d966af36cf5def14935db8de83d6f9306f2f"}},
};

bool IsAmong(const auto& blocks, const CBlockIndex& entry)
{
    return std::ranges::any_of(blocks, [&](const KnownBlock& block) {
        return block.height == entry.nHeight && block.hash == entry.GetBlockHash();
    });
}

bool MayPayBounty(int32_t height, CAmount scheduled, const Consensus::ConsensusParams& params)
{
    // Where minimum difficulty is allowed, the height alone decides. Elsewhere bounties also end
    // once the schedule pays its floor.
    if (params.allowMinDifficultyBlocks) return height >= FIRST_TEST_BOUNTY_HEIGHT;
    return height >= FIRST_BOUNTY_HEIGHT &&
           (scheduled != FLOOR_SUBSIDY || height <= params.subsidyHalvingInterval);
}

// The parent's hash draws the lot.
bool WinsBounty(const CBlockIndex& parent)
{
    const uint256 hash = parent.GetBlockHash();
    const unsigned char* bytes = hash.data();
    // Reads the first three stored bytes as one number, the first byte highest. Bytes 00 83 11
    // just win, and 00 83 12 lose.
    return (uint32_t{bytes[0]} << 16 | uint32_t{bytes[1]} << 8 | bytes[2]) <= BOUNTY_THRESHOLD;
}

} // namespace

CAmount GetHalvingSubsidy(int32_t height, const Consensus::ConsensusParams& params)
{
    // Intervals start at height 1: with an interval of 100, heights 1 to 100 have no halving and
    // 101 has the first.
    const int32_t halvings = (height - 1) / params.subsidyHalvingInterval;
    // Shifting a 64-bit amount by 64 or more is undefined, hence the test. The floor replaces only
    // an amount that has reached zero, not a small one.
    const CAmount subsidy = halvings > 63 ? 0 : INITIAL_SUBSIDY >> halvings;
    return subsidy == 0 ? FLOOR_SUBSIDY : subsidy;
}

CAmount CalculateBlockSubsidy(const CBlockIndex& entry, const Consensus::ConsensusParams& params)
{
    const CBlockIndex* parent = entry.pprev;
    CAmount subsidy = GetHalvingSubsidy(entry.nHeight, params);
    if (parent && MayPayBounty(entry.nHeight, subsidy, params) && WinsBounty(*parent))
        subsidy = BOUNTY_SUBSIDY;

    if (entry.nHeight >= params.nZEIP3ActivationHeight) {
        // Counts what was issued up to the parent. With 30 left, a subsidy of 50 becomes 30; a
        // negative remainder becomes 0.
        const CAmount remaining = params.nZEIP3SupplyCap - (parent ? parent->m_chain_issued : 0);
        subsidy = std::clamp<CAmount>(remaining, 0, subsidy);
    }
    return subsidy;
}

bool IsDuplicateCoinbaseExceptionBlock(const CBlockIndex& entry)
{
    return IsAmong(DUPLICATE_COINBASE_EXCEPTIONS, entry);
}

bool IsDuplicateCoinbaseUnspendableBlock(const CBlockIndex& entry)
{
    return IsAmong(DUPLICATE_COINBASE_VICTIMS, entry);
}
