#include "node/block_template.h"

#include "chain/block_index.h"
#include "common/args.h"
#include "consensus/block_subsidy.h"
#include "consensus/limits.h"
#include "consensus/merkle.h"
#include "consensus/proof_of_work.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "node/package_selection.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <utility>

namespace {

// Virtual bytes kept free at least for header and coinbase under the limit on the raw size.
constexpr uint64_t MIN_RESERVED_RAW_SIZE = 1'000;

// The most by which a block that begins a period may lie before its parent, in seconds.
constexpr int64_t MAX_TIMEWARP = 600;

std::optional<LastTemplateStatistics> g_last_template;

TransactionRef MakeCoinbase(const CBlockIndex& previous, const CCoinsViewCache& coins,
                            const CScript& output_script, CAmount fees,
                            const Consensus::ConsensusParams& params)
{
    // As much of the new block as its subsidy depends on.
    CBlockIndex block;
    block.pprev = const_cast<CBlockIndex*>(&previous);
    block.nHeight = previous.nHeight + 1;

    CMutableTransaction coinbase;
    coinbase.vin.emplace_back(COutPoint{}, CScript{}.AppendNumber(block.nHeight) << OP_0);
    coinbase.vout.emplace_back(fees + CalculateBlockSubsidy(block, params), output_script);
    // The first blocks of a chain may hold any coinbase, also this one, which must not be repeated.
    while (coins.HaveCoin({coinbase.GetHash(), 0})) ++coinbase.nLockTime;
    return MakeTransactionRef(std::move(coinbase));
}

// What header, coinbase and proof may take. Other than the weight, it has no discount.
uint64_t ReservedRawSize(const BlockTemplateRequest& request)
{
    return std::max(MIN_RESERVED_RAW_SIZE, request.block_reserved_weight / WITNESS_SCALE_FACTOR) +
           request.reserved_proof_size;
}

// All but the merkle root and the nonce.
void FillHeader(CBlock& block, const CBlockIndex& previous, ChainstateManager& chainman)
{
    const Consensus::ConsensusParams& params = chainman.GetConsensus();
    block.nVersion = chainman.m_versionbits_cache.NextBlockVersion(&previous, params);
    if (params.noRetargeting) {
        // A template has no merged-mining proof.
        block.nVersion = static_cast<int32_t>(g_process_args.OptionInt("-blockversion", block.nVersion)) &
                         ~CPureHeader::VERSION_AUXPOW;
    }
    block.hashPrevBlock = previous.GetBlockHash();
    UpdateBlockTime(block, params, previous);
    block.nBits = ComputeNextWork(&previous, &block, params);
}

double Milliseconds(std::chrono::steady_clock::duration time)
{
    return std::chrono::duration<double, std::milli>{time}.count();
}

} // namespace

CScript BlockTemplateRequest::DefaultOutputScript()
{
    const ScriptId hash{CScript{} << OP_1};
    return ScriptFromParts(OP_HASH160, std::vector<unsigned char>(hash.begin(), hash.end()), OP_EQUAL);
}

BlockTemplateBuilder::Options ClampOptions(BlockTemplateBuilder::Options options)
{
    NONFATAL_CHECK(options.block_reserved_weight <= MAX_BLOCK_WEIGHT);
    NONFATAL_CHECK(options.block_reserved_weight >= MINIMUM_BLOCK_RESERVED_WEIGHT);
    NONFATAL_CHECK(options.coinbase_output_max_additional_sigops <= MAX_BLOCK_SIGOPS_COST);
    options.max_block_weight =
        std::clamp<uint64_t>(options.max_block_weight, options.block_reserved_weight, MAX_BLOCK_WEIGHT);
    return options;
}

void ApplyArgsManOptions(const ArgsManager& args, BlockTemplateBuilder::Options& options)
{
    options.max_block_weight = args.OptionInt("-blockmaxweight", options.max_block_weight);
    if (const auto text = args.OptionString("-blockmintxfee")) {
        if (const auto amount = ParseCoinAmount(*text)) options.min_feerate = CFeeRatePerKvB{*amount};
    }
    options.print_modified_fee = args.OptionBool("-printpriority", options.print_modified_fee);
    options.block_reserved_weight = args.OptionInt("-blockreservedweight", options.block_reserved_weight);
}

std::optional<LastTemplateStatistics> GetLastTemplateStatistics()
{
    FATAL_CHECK(cs_main.IsHeld());
    return g_last_template;
}

BlockTemplateBuilder::BlockTemplateBuilder(Chainstate& chainstate, const CTxMemPool* mempool,
                                           const Options& options)
    : m_chainstate{chainstate}, m_mempool{options.use_mempool ? mempool : nullptr}, m_options{
                                                                                        ClampOptions(options)}
{
}

std::unique_ptr<AssembledBlockTemplate> BlockTemplateBuilder::CreateNewBlock()
{
    const auto start = std::chrono::steady_clock::now();
    const UniqueLock lock{cs_main};
    CBlockIndex* const previous = m_chainstate.m_chain.Tip();
    FATAL_CHECK(previous != nullptr);
    ChainstateManager& chainman = m_chainstate.m_chainman;

    auto block_template = std::make_unique<AssembledBlockTemplate>();
    CBlock& block = block_template->block;
    block.vtx.emplace_back(); // the coinbase, which needs the fees
    block_template->transaction_fees.push_back(0);
    block_template->transaction_sigop_costs.push_back(0);

    BlockTotals totals{.weight = m_options.block_reserved_weight,
                       .raw_size = ReservedRawSize(m_options),
                       .sigop_cost = m_options.coinbase_output_max_additional_sigops};
    if (m_mempool) {
        PackageSelector{*m_mempool, m_chainstate.CoinsTip(), m_options, previous->nHeight + 1,
                        previous->MedianTimePast()}
            .addPackageTxs(totals, *block_template);
    }
    const auto selected = std::chrono::steady_clock::now();
    g_last_template = {totals.transaction_count, totals.weight};

    block.vtx[0] = MakeCoinbase(*previous, m_chainstate.CoinsTip(), m_options.coinbase_output_script,
                                totals.fees, chainman.GetConsensus());
    block_template->transaction_fees[0] = -totals.fees;
    block_template->transaction_sigop_costs[0] = WITNESS_SCALE_FACTOR * CountLegacySigOps(*block.vtx[0]);

    FillHeader(block, *previous, chainman);

    const uint64_t size = ComputeSerializedSize(block, WITH_WITNESS);
    const uint64_t stripped_size = ComputeSerializedSize(block, WITHOUT_WITNESS);
    LOG_INFO(
        "CreateNewBlock(): block weight: %u adjusted_weight: %u raw_size: %u txs: %u fees: %ld sigops %d\n",
        stripped_size * (WITNESS_SCALE_FACTOR - 1) + size, totals.weight, size, totals.transaction_count,
        totals.fees, totals.sigop_cost);

    BlockValidationState state;
    if (m_options.test_block_validity &&
        !TestBlockValidity(state, m_chainstate, block, previous, /*check_pow=*/false,
                           /*check_merkle_root=*/false)) {
        throw std::runtime_error{
            tinyformat::formatString("%s: TestBlockValidity failed: %s", __func__, state.ToString())};
    }
    const auto tested = std::chrono::steady_clock::now();
    LOG_DEBUG(
        LogCategory::BENCH,
        "CreateNewBlock() packages: %.2fms (%d packages, %d updated descendants), validity: %.2fms (total "
        "%.2fms)\n",
        Milliseconds(selected - start), block_template->package_feerates.size(), totals.descendants_updated,
        Milliseconds(tested - selected), Milliseconds(tested - start));
    return block_template;
}

int64_t UpdateBlockTime(CBlockHeader& header, const Consensus::ConsensusParams& params,
                        const CBlockIndex& previous)
{
    const int64_t old_time = header.nTime;
    const int64_t new_time =
        std::max(GetMinimumBlockTime(previous, params.RetargetInterval()), GetMockableTimeSeconds());
    if (old_time < new_time) header.nTime = static_cast<uint32_t>(new_time);
    if (params.allowMinDifficultyBlocks) header.nBits = ComputeNextWork(&previous, &header, params);
    return new_time - old_time;
}

int64_t GetMinimumBlockTime(const CBlockIndex& previous, int64_t difficulty_adjustment_interval)
{
    const int64_t minimum = previous.MedianTimePast() + 1;
    if ((previous.nHeight + 1) % difficulty_adjustment_interval != 0) return minimum;
    return std::max(minimum, previous.GetBlockTime() - MAX_TIMEWARP);
}

void RecomputeBlockMerkleRoot(CBlock& block) { block.hashMerkleRoot = ComputeBlockMerkleRoot(block); }
