/*
 * Runs block validation on a private regtest chain. The constructor sets the clock, starts the
 * scheduler thread, opens the databases and connects the genesis block, in that order. Mine then
 * builds a block on the tip, submits it through Process and checks that it became the tip.
 * Coinbases pay a script that needs no signature, so Spend can chain transactions without keys.
 */
#include "test/support/regtest_chain.h"

#include "consensus/block_subsidy.h"
#include "consensus/merkle.h"
#include "consensus/proof_of_work.h"
#include "crypto/sha256.h"
#include "kernel/cs_main.h"
#include "util/checks.h"
#include "util/clock.h"

namespace {

constexpr size_t CACHE_BYTES = 1 << 23;

std::vector<unsigned char> BytesOf(const auto& range) { return {range.begin(), range.end()}; }

} // namespace

const CScript& AnyoneCanSpendScript()
{
    // The hash commits to the one-opcode script that AnyoneCanSpendInput reveals, so the two have
    // to change together.
    static const CScript script = ScriptFromParts(OP_HASH160, BytesOf(ScriptId{CScript{} << OP_1}), OP_EQUAL);
    return script;
}

const CScript& AnyoneCanSpendInput()
{
    // Pay-to-script-hash runs the last item pushed, so the script goes in as data and not as an
    // opcode.
    static const CScript script = CScript{}.AppendPushData(CScript{} << OP_1);
    return script;
}

RegtestChain::RegtestChain(RegtestChainOptions options)
    : params{MakeRegTestParams(options.network)}, signals{std::make_unique<SerialTaskRunner>(scheduler)}
{
    static const std::string sha256_routines = SelectSha256Implementation(); // as every node does
    // Process only moves the clock forward, so it has to start at the time of the oldest block.
    SetMockTime(params->genesis.GetBlockTime());
    scheduler.serviceThread = std::thread{[this] { scheduler.runTaskLoop(); }};

    const std::filesystem::path blocks_dir = directory.Path() / "blocks";
    chainman = std::make_unique<ChainstateManager>(
        interrupt,
        ChainstateManagerOptions{.chain_params = *params,
                                 .datadir = directory.Path(),
                                 .check_block_index = options.check_block_index,
                                 .notifications = notifications,
                                 .signals = &signals,
                                 .script_check_threads = options.script_check_threads},
        node::BlockManagerOptions{
            .chain_params = *params,
            .prune_target = options.prune_target,
            .fast_prune = options.network.fastPrune,
            .blocks_dir = blocks_dir,
            .notifications = notifications,
            .database = {.directory = blocks_dir / "index", .cache_size = CACHE_BYTES}});
    {
        const UniqueLock lock{cs_main};
        chainman->m_total_coinstip_cache = chainman->m_total_coinsdb_cache = CACHE_BYTES;
        Chainstate& chainstate = chainman->InitializeChainstate(options.mempool);
        chainstate.OpenCoinsDB(CACHE_BYTES, options.coins_in_memory, /*wipe=*/false);
        chainstate.SetUpCoinsCache(CACHE_BYTES);
        FATAL_CHECK(chainstate.LoadGenesisBlock());
    }
    // Activation connects the genesis block loaded above. Mine dereferences the tip, so there has
    // to be one before the constructor returns.
    BlockValidationState state;
    FATAL_CHECK(ActiveChainstate().ActivateBestChain(state));
}

RegtestChain::~RegtestChain()
{
    // Callbacks still queued are flushed while the chainstate manager exists, since they may refer
    // to its block index. The mocked clock belongs to the whole process, so it is reset for the
    // next test.
    scheduler.halt();
    signals.FlushBackgroundCallbacks();
    chainman.reset();
    SetMockTime(0);
}

std::shared_ptr<CBlock> RegtestChain::MakeBlock(const CBlockIndex& parent,
                                                const std::vector<TransactionRef>& transactions)
{
    const int height = parent.nHeight + 1;
    CMutableTransaction coinbase;
    // The counter differs on each call, so two blocks on one parent get different coinbases and
    // hashes. That lets a test build forks.
    coinbase.vin.emplace_back(COutPoint{}, ScriptFromParts(height, ++m_blocks_made));
    coinbase.vout.emplace_back(GetHalvingSubsidy(height, params->consensus), AnyoneCanSpendScript());

    auto block = std::make_shared<CBlock>();
    block->nVersion = VERSIONBITS_TOP_BITS;
    block->hashPrevBlock = parent.GetBlockHash();
    block->nTime = parent.nTime + params->consensus.targetSpacing;
    block->nBits = ComputeNextWork(&parent, nullptr, params->consensus);
    block->vtx.push_back(MakeTransactionRef(std::move(coinbase)));
    block->vtx.insert(block->vtx.end(), transactions.begin(), transactions.end());
    Solve(*block);
    return block;
}

void RegtestChain::Solve(CBlock& block) const
{
    // A changed transaction changes the root and with it the header hash, so an earlier nonce no
    // longer counts. The search goes on from the nonce the block already has.
    block.hashMerkleRoot = ComputeBlockMerkleRoot(block);
    while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, params->consensus)) ++block.nNonce;
}

bool RegtestChain::Process(const std::shared_ptr<const CBlock>& block)
{
    // Blocks mined in a row would otherwise run ahead of the clock and in time be refused as too
    // far in the future. A block on an older parent leaves the clock where it is.
    if (block->GetBlockTime() > GetMockableTimeSeconds()) SetMockTime(block->GetBlockTime());
    return chainman->ProcessNewBlock(block, /*force_processing=*/true, /*min_pow_checked=*/true, nullptr);
}

std::shared_ptr<const CBlock> RegtestChain::Mine(const std::vector<TransactionRef>& transactions)
{
    std::shared_ptr<const CBlock> block = MakeBlock(*Tip(), transactions);
    FATAL_CHECK(Process(block));
    // Process can also return true for a block that did not become the tip, so the tip is compared
    // as well.
    FATAL_CHECK(Tip()->GetBlockHash() == block->GetHash());
    return block;
}

void RegtestChain::MineBlocks(int count)
{
    for (int i = 0; i < count; ++i) Mine();
}

CMutableTransaction RegtestChain::Spend(const CTransaction& funding, CAmount fee, uint32_t output)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(COutPoint{funding.GetHash(), output}, AnyoneCanSpendInput());
    // An output of 5000 with a fee of 200 pays on 4800. The caller keeps the output number within
    // the funding transaction and the fee within the output's value.
    tx.vout.emplace_back(funding.vout[output].nValue - fee, AnyoneCanSpendScript());
    return tx;
}

CBlockIndex* RegtestChain::Tip() const
{
    // The lock covers the lookup alone. The entry belongs to the chainstate manager and must not
    // be used after it is gone.
    const UniqueLock lock{cs_main};
    return chainman->ActiveTip();
}

CBlockIndex* RegtestChain::Find(const CBlock& block) const
{
    const UniqueLock lock{cs_main};
    return chainman->m_tree.Find(block.GetHash());
}
