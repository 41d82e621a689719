#include "primitives/auxpow.h"

#include "logging/logger.h"
#include "primitives/block.h"
#include "serialize/hash.h"
#include "util/allocation_size.h"
#include "util/byte_order.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace {

constexpr size_t LONGEST_CHAIN_BRANCH = 30;

// The order in which a hash is shown, and in which coinbases commit to it.
std::array<unsigned char, uint256::WIDTH> Reversed(const uint256& hash)
{
    std::array<unsigned char, uint256::WIDTH> bytes;
    std::reverse_copy(hash.begin(), hash.end(), bytes.begin());
    return bytes;
}

// What the parent coinbase's script commits to, or why it does not.
struct Commitment {
    const char* error = nullptr;
    uint32_t tree_size = 0;
    uint32_t nonce = 0;
};

Commitment FindCommitment(std::span<const unsigned char> script, const uint256& chain_root)
{
    const auto root = Reversed(chain_root);
    const auto root_at = std::search(script.begin(), script.end(), root.begin(), root.end());
    if (root_at == script.end()) return {"Aux POW missing chain merkle root in parent coinbase"};

    const auto find_header = [&](auto from) {
        return std::search(from, script.end(), MERGED_MINING_HEADER.begin(), MERGED_MINING_HEADER.end());
    };
    const auto header_at = find_header(script.begin());
    if (header_at != script.end()) {
        if (find_header(header_at + 1) != script.end()) return {"Multiple merged mining headers in coinbase"};
        if (root_at - header_at != std::ssize(MERGED_MINING_HEADER)) {
            return {"Merged mining header is not just before chain merkle root"};
        }
    } else if (root_at - script.begin() > 20) {
        return {"Aux POW chain merkle root must start in the first 20 bytes of the parent coinbase"};
    }

    const auto rest = script.subspan(root_at - script.begin() + root.size());
    if (rest.size() < 8) return {"Aux POW missing chain merkle tree size and nonce in parent coinbase"};
    return {nullptr, ReadLittleEndian32(rest.data()), ReadLittleEndian32(rest.data() + 4)};
}

} // namespace

bool CAuxPow::check(const uint256& block_hash, int32_t chain_id, bool strict_chain_id) const
{
    const auto fail = [](const char* reason) {
        // Named by hand: __func__ would name the lambda.
        LogFormatted(LogSite{"check", SourcePath(), __LINE__, LogCategory::ALL, LogLevel::Error}, "%s\n",
                     reason);
        return false;
    };
    if (strict_chain_id && parentBlock.GetAuxpowChainId() == chain_id) {
        return fail("Aux POW parent has our chain ID");
    }
    if (chainMerkleBranch.size() > LONGEST_CHAIN_BRANCH) return fail("Aux POW chain merkle branch too long");
    const uint256 chain_root = ComputeMerkleBranchRoot(block_hash, chainMerkleBranch, chainIndex);
    if (ComputeMerkleBranchRoot(parentCoinbase->GetHash(), merkleBranch, 0) != parentBlock.hashMerkleRoot) {
        return fail("Aux POW merkle root incorrect");
    }
    if (parentCoinbase->vin.empty()) return fail("Aux POW coinbase has no inputs");

    const Commitment commitment = FindCommitment(parentCoinbase->vin[0].scriptSig, chain_root);
    if (commitment.error) return fail(commitment.error);
    const unsigned height = static_cast<unsigned>(chainMerkleBranch.size());
    if (commitment.tree_size != 1U << height) {
        return fail("Aux POW merkle branch size does not match parent coinbase");
    }
    if (chainIndex != GetExpectedIndex(commitment.nonce, chain_id, height))
        return fail("Aux POW wrong index");
    return true;
}

uint256 CAuxPow::ComputeMerkleBranchRoot(uint256 hash, const std::vector<uint256>& branch, int32_t index)
{
    if (index == -1) return {};
    for (const uint256& sibling : branch) {
        hash = (index & 1) ? HashMerkleNode(sibling, hash) : HashMerkleNode(hash, sibling);
        index >>= 1;
    }
    return hash;
}

int32_t CAuxPow::GetExpectedIndex(uint32_t nonce, int32_t chain_id, unsigned height)
{
    uint32_t random = nonce * 1'103'515'245 + 12'345;
    random += static_cast<uint32_t>(chain_id);
    random = random * 1'103'515'245 + 12'345;
    return static_cast<int32_t>(random % (1U << height));
}

size_t AuxPowMemoryUsage(const CAuxPow& proof)
{
    return AllocationUsage(sizeof(proof)) + TransactionMemoryUsage(*proof.parentCoinbase) +
           AllocationUsage(proof.merkleBranch) + AllocationUsage(proof.chainMerkleBranch);
}
