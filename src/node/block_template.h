#pragma once

#include "policy/fee_rate.h"
#include "policy/feerate_diagram.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "primitives/script.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class ArgsManager;
class CBlockIndex;
class CTxMemPool;
class Chainstate;
namespace Consensus {
struct ConsensusParams;
} // namespace Consensus

// The least weight that must be kept free for the header and the coinbase.
inline constexpr uint64_t MINIMUM_BLOCK_RESERVED_WEIGHT = 2'000;

// What the caller of the mining interface may choose.
struct BlockTemplateRequest {
    bool use_mempool{true};
    // Kept free for the header, the number of transactions and the coinbase.
    uint64_t block_reserved_weight{8'000};
    uint64_t coinbase_output_max_additional_sigops{400};
    // Kept free for a merged-mining proof, in bytes.
    uint64_t reserved_proof_size{0};
    // Anybody can spend the default.
    CScript coinbase_output_script{DefaultOutputScript()};

    static CScript DefaultOutputScript();
};

struct AssembledBlockTemplate {
    // Without merkle root and nonce; the coinbase comes first.
    CBlock block;
    // One of each for every transaction. The coinbase's fee is what it collects, negated.
    std::vector<CAmount> transaction_fees;
    std::vector<int64_t> transaction_sigop_costs;
    std::vector<unsigned char> coinbase_commitment; // none
    // Of the packages in the order of their selection.
    std::vector<FeeAndSize> package_feerates;
};

// Assembles a block for the chainstate's tip from the mempool's best paying transactions. Used once.
class BlockTemplateBuilder
{
public:
    struct Options : BlockTemplateRequest {
        uint64_t max_block_weight{MAX_BLOCK_WEIGHT};
        CFeeRatePerKvB min_feerate{1'000};
        bool test_block_validity{true};
        bool print_modified_fee{false};
    };

    // The mempool may be null.
    BlockTemplateBuilder(Chainstate& chainstate, const CTxMemPool* mempool, const Options& options);

    // Throws std::runtime_error when the block would not be valid. Takes cs_main.
    std::unique_ptr<AssembledBlockTemplate> CreateNewBlock();

private:
    Chainstate& m_chainstate;
    const CTxMemPool* const m_mempool;
    const Options m_options;
};

// Brings the greatest weight between the reserved one and the limit of the network. The other limits are the
// caller's promise.
BlockTemplateBuilder::Options ClampOptions(BlockTemplateBuilder::Options options);
// Leaves what no option names as it is.
void ApplyArgsManOptions(const ArgsManager& args, BlockTemplateBuilder::Options& options);

// The last template that was built in this process; nothing before the first. Needs cs_main.
struct LastTemplateStatistics {
    uint64_t transaction_count; // without the coinbase
    uint64_t block_weight;      // adjusted, with the reserved weight
};
std::optional<LastTemplateStatistics> GetLastTemplateStatistics();

// Moves the header's time forward to now, never back, and gives the change in seconds. Where blocks of least
// difficulty are allowed, the header's target follows.
int64_t UpdateBlockTime(CBlockHeader& header, const Consensus::ConsensusParams& params,
                        const CBlockIndex& previous);
// The earliest time, in seconds, that a block after this one may carry.
int64_t GetMinimumBlockTime(const CBlockIndex& previous, int64_t difficulty_adjustment_interval);
void RecomputeBlockMerkleRoot(CBlock& block);
