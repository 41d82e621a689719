/*
 * Takes a block from its arrival to disk and then asks the chainstates to connect it. Under
 * cs_main, ProcessNewBlock checks the block by itself, and AcceptBlock enters its header, decides
 * whether the data is wanted, checks it against its parent and hands it to StoreBlock, which
 * records the file position in the block tree. The lock is released before any chain is activated.
 * LoadGenesisBlock takes a shorter way to the same record, without the checks. TestBlockValidity
 * runs the checks and a trial connection on a temporary view and stores nothing.
 */
#include "consensus/block_checks.h"
#include "consensus/header_checks.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <stdexcept>

namespace {

// A block farther ahead of the chain was not asked for in good faith.
constexpr int MAX_UNREQUESTED_LEAD = MIN_BLOCKS_TO_KEEP;
constexpr size_t WITNESS_VALUE_BYTES = 32;

// A block's hash says nothing of its merged-mining proof, nor of what the merkle root leaves out: a copy in
// which these are spoilt says nothing about the block.
bool SpeaksAgainstBlock(const BlockValidationState& state)
{
    // A system error, such as a full disk, is not "invalid" either, so it cannot get a block
    // marked as failed.
    return state.IsInvalid() && state.GetResult() != BlockValidationResult::BLOCK_MUTATED &&
           state.GetResult() != BlockValidationResult::BLOCK_INVALID_HEADER;
}

// A block that carries the merged-mining header may be the parent of one of ours, unless its version has our
// chain id: otherwise one proof of work would make both.
bool MayProveOurBlocks(const CBlock& block, const Consensus::ConsensusParams& consensus)
{
    // Reads the first input of the first transaction, so CheckBlock must have passed before.
    return block.GetAuxpowChainId() != consensus.auxpowChainId &&
           HasMergedMiningHeader(block.vtx[0]->vin[0].scriptSig);
}

// The script has to begin with the very bytes of the height's push; what follows is free. In the
// BIP34 encoding, height 500,000 (0x07A120) is 03 20 A1 07.
bool StartsWithHeight(const CScript& script, int height)
{
    const CScript push = CScript{}.AppendNumber(height);
    // The size comes first: std::equal would read past the end of a shorter script.
    return script.size() >= push.size() && std::equal(push.begin(), push.end(), script.begin());
}

} // namespace

// Judges what depends on the block's place in the chain, but not its coins or scripts, which are
// left to ConnectBlock. Callers run CheckBlock first, since the coinbase and its input are read
// here without a test. A null parent means height 0.
bool ContextualCheckBlock(const CBlock& block, BlockValidationState& state, const ChainstateManager& chainman,
                          const CBlockIndex* parent)
{
    const Consensus::ConsensusParams& consensus = chainman.GetConsensus();
    const int height = parent ? parent->nHeight + 1 : 0;

    // From csvHeight on, time locks are measured against the parent's median time (BIP113). That
    // is settled before this block is made, so a miner gains nothing by setting a later block
    // time.
    const int64_t lock_time_cutoff =
        parent && height >= consensus.csvHeight ? parent->MedianTimePast() : block.GetBlockTime();
    if (!std::ranges::all_of(block.vtx, [&](const TransactionRef& tx) {
            return IsFinalTransaction(*tx, height, lock_time_cutoff);
        })) {
        return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, "bad-txns-nonfinal",
                             "non-final transaction");
    }
    // Coinbases of different heights thereby differ, and so do their hashes.
    // CheckNoCoinIsOverwritten builds on this.
    if (height >= consensus.bip34Height && !StartsWithHeight(block.vtx[0]->vin[0].scriptSig, height)) {
        return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, "bad-cb-height",
                             "block height mismatch in coinbase");
    }
    if (height >= consensus.auxpowStartHeight && MayProveOurBlocks(block, consensus)) {
        return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, "bad-cb-merged-mining",
                             "merged-mining header in the coinbase without our chain id in the version");
    }
    // Signatures travel in the input scripts: no block has witness data.
    if (!CheckWitnessMalleation(block, /*expect_witness_commitment=*/false, state)) return false;
    // Must follow the witness check. Witness data does not alter the block hash, so a copy padded
    // with it has to fail there as mutated, and not here with a result that would mark the block
    // itself as failed.
    if (BlockWeight(block) > MAX_BLOCK_WEIGHT) {
        return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, "bad-blk-weight",
                             "ContextualCheckBlock : raw weight safety limit failed");
    }
    return true;
}

// True does not mean that the block is valid or was stored: one that is known already or not
// wanted also gives true. The caller learns from new_block whether it was taken as new.
bool ChainstateManager::ProcessNewBlock(const std::shared_ptr<const CBlock>& block, bool force_processing,
                                        bool min_pow_checked, bool* new_block)
{
    bool is_new = false;
    {
        BlockValidationState state;
        CBlockIndex* entry = nullptr;
        const UniqueLock lock{cs_main};
        // A block that fails by itself does not reach AcceptBlock, so its header is not entered in
        // the tree from here.
        const bool is_accepted =
            CheckBlock(*block, state, GetConsensus()) &&
            AcceptBlock(block, state, &entry, force_processing, nullptr, &is_new, min_pow_checked);
        if (new_block) *new_block = is_new;
        if (!is_accepted) {
            if (m_options.signals) m_options.signals->BlockChecked(*block, state);
            LOG_ERROR("%s: AcceptBlock FAILED (%s)\n", __func__, state.ToString());
            return false;
        }
        // The entry is set here: AcceptBlock fills it in before it reports a block as new. A block
        // whose parent is not the tip cannot be connected next.
        if (is_new && entry->pprev != ActiveTip()) m_early_blocks.Add(*entry, block);
    }
    // cs_main is free again from here on, so the tip may have moved since the test above.
    AnnounceHeaderTip();

    // A block that was stored before is read from there: this copy may have other witnesses.
    const std::shared_ptr<const CBlock> stored_block = is_new ? block : nullptr;
    BlockValidationState state;
    if (!GetActiveChainstate().ActivateBestChain(state, stored_block)) {
        LOG_ERROR("%s: ActivateBestChain failed (%s)\n", __func__, state.ToString());
        return false;
    }
    // Both chainstates draw on the same stored blocks, so the new one may be the next for either.
    // Each gets a state of its own, and a failure of the first ends the call before the second is
    // tried.
    Chainstate* background = GetBackgroundChainstate();
    BlockValidationState background_state;
    if (background && !background->ActivateBestChain(background_state, stored_block)) {
        LOG_ERROR("%s: [background] ActivateBestChain failed (%s)\n", __func__, background_state.ToString());
        return false;
    }
    return true;
}

// Blocks that nobody asked for are stored only when they may soon be of use.
bool ChainstateManager::IsUnsolicitedBlockWanted(const CBlockIndex& entry) const
{
    // AcceptBlock has already returned for blocks whose data is here. A transaction count without
    // data therefore means that the data was here once and was deleted.
    if (entry.nTx != 0) return false; // pruned
    const CBlockIndex* tip = ActiveTip();
    // Equal work is let through, so a rival of the tip at the same height can be stored.
    if (tip && tip->nChainWork > entry.nChainWork) return false;
    // The lead is inclusive: with the chain at height 1000 and a lead of L, height 1000 + L still
    // passes. The floor on work keeps cheaply made chains from filling the disk.
    return entry.nHeight <= ActiveChain().Height() + MAX_UNREQUESTED_LEAD &&
           entry.nChainWork >= MinimumChainWork();
}

// Enters the header, then stores the data if it is wanted. A position means that the block lies in
// a block file already and needs no writing. The results true and new_block == false together tell
// that nothing was stored and nothing was wrong.
bool ChainstateManager::AcceptBlock(const std::shared_ptr<const CBlock>& block, BlockValidationState& state,
                                    CBlockIndex** out_entry, bool requested, const FlatFilePos* position,
                                    bool* new_block, bool min_pow_checked)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (new_block) *new_block = false;
    CBlockIndex* entry = nullptr;
    const bool header_accepted = AcceptBlockHeader(*block, state, &entry, min_pow_checked);
    // Set before the result is looked at, so the caller gets whatever AcceptBlockHeader left, even
    // on failure.
    if (out_entry) *out_entry = entry;
    CheckBlockIndex();
    if (!header_accepted) return false;
    if (entry->nStatus & BLOCK_HAVE_DATA) return true;
    if (!requested && !IsUnsolicitedBlockWanted(*entry)) return true;

    // The order matters: ContextualCheckBlock relies on what CheckBlock has established about the
    // coinbase.
    if (!CheckBlock(*block, state, GetConsensus()) || !CheckAuxPowIsMarked(*block, state) ||
        !ContextualCheckBlock(*block, state, *this, entry->pprev)) {
        // The mark sticks to the entry, and thus to the hash. Set for a spoilt copy, it would bar
        // the good block with the same hash as well.
        if (SpeaksAgainstBlock(state)) m_tree.MarkFailed(*entry);
        LOG_ERROR("%s: %s\n", __func__, state.ToString());
        return false;
    }
    // Peers may have it before it is connected.
    if (!IsInitialBlockDownload() && ActiveTip() == entry->pprev && m_options.signals) {
        m_options.signals->NewPoWValidBlock(entry, block);
    }
    if (new_block) *new_block = true;
    if (!StoreBlock(block, state, entry, position)) return false;

    GetActiveChainstate().FlushStateToDisk(state, FlushMode::None);
    CheckBlockIndex();
    return true;
}

// Finds or makes the block's place on disk, then records it. On failure the state holds an error,
// not a verdict on the block, and the entry does not get a position.
bool ChainstateManager::StoreBlock(const std::shared_ptr<const CBlock>& block, BlockValidationState& state,
                                   CBlockIndex* entry, const FlatFilePos* position)
{
    try {
        FlatFilePos stored_at;
        if (position) {
            stored_at = *position;
            m_blockman.UpdateBlockFileInfo(*block, entry->nHeight, stored_at);
        } else if (!m_blockman.m_blockfiles_indexed) {
            // Until all files are read, nobody knows where their blocks end: this one would overwrite some.
            return state.Error("The block files are being indexed");
        } else {
            stored_at = m_blockman.StartWritingBlock(block, entry->nHeight);
            if (stored_at.IsNull()) {
                return state.Error("AcceptBlock: Failed to find position to write new block to disk");
            }
        }
        // Comes last, so that the index does not point to data before its place is known.
        ReceivedBlockTransactions(*block, entry, stored_at);
    } catch (const std::runtime_error& error) {
        return ReportFatalError(
            GetNotifications(), state,
            tinyformat::formatBilingual(Tr("System error while saving block to disk: %s"), error.what()));
    }
    return true;
}

// Used for new blocks and for genesis alike. The witness flag has to be set at segwitHeight itself
// too, hence the >=.
void ChainstateManager::ReceivedBlockTransactions(const CBlock& block, CBlockIndex* entry,
                                                  const FlatFilePos& position)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (entry->nHeight >= GetConsensus().segwitHeight) entry->nStatus |= BLOCK_WITNESS_RULES;
    m_tree.AddData(*entry, block.vtx.size(), position);
}

// Gives the coinbase the witness item that goes with a commitment. Without a commitment, before
// segwitHeight, or when the coinbase has a witness already, the block stays as it is.
void ChainstateManager::AddWitnessNonce(CBlock& block, const CBlockIndex* parent) const
{
    const int height = parent ? parent->nHeight + 1 : 0;
    if (!FindWitnessCommitment(block) || height < GetConsensus().segwitHeight || block.vtx[0]->HasWitness()) {
        return;
    }
    // Transactions behind a reference are immutable, so a changed copy takes the coinbase's place.
    // Its hash stays the same, as it leaves witnesses out, and so does the merkle root.
    CMutableTransaction coinbase{*block.vtx[0]};
    coinbase.vin[0].scriptWitness.stack = {std::vector<unsigned char>(WITNESS_VALUE_BYTES)};
    block.vtx[0] = MakeTransactionRef(std::move(coinbase));
}

// Can be called again at every start: a genesis block that is in the tree already gives true at
// once. It stores the block but does not connect it.
bool Chainstate::LoadGenesisBlock()
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlock& genesis = m_chainman.GetParams().genesis;
    if (m_tree.Find(genesis.GetHash())) return true;
    try {
        // The data is written before the header enters the tree, so a failed write leaves no entry
        // without a block.
        const FlatFilePos position = m_blockman.WriteBlock(genesis, /*height=*/0);
        if (position.IsNull()) {
            LOG_ERROR("%s: writing genesis block to disk failed\n", __func__);
            return false;
        }
        m_chainman.ReceivedBlockTransactions(genesis, &m_tree.AddHeader(genesis), position);
        // A block file without an index would be taken for the rest of a rebuild, which wipes the coins.
        return m_blockman.WriteDirtyBlockIndex();
    } catch (const std::runtime_error& error) {
        LOG_ERROR("%s: failed to write genesis block: %s\n", __func__, error.what());
        return false;
    }
}

// Tells whether a block would connect on top of the current tip. The two flags let a caller test a
// block that has no proof of work or final merkle root yet. When it fails, the reason is in the
// state.
bool TestBlockValidity(BlockValidationState& state, Chainstate& chainstate, const CBlock& block,
                       CBlockIndex* parent, bool check_pow, bool check_merkle_root)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(parent && parent == chainstate.m_chain.Tip());
    const ChainstateManager& chainman = chainstate.m_chainman;
    // The trial spends and adds coins in this cache alone. It is not flushed, so the chainstate's
    // coins stay as they are.
    CCoinsViewCache view{&chainstate.CoinsTip()};
    // As after a move to another block that failed on a full disk.
    if (view.GetBestBlock() != parent->GetBlockHash()) return state.Error("The node is stopping");
    const uint256 hash = block.GetHash();
    // This entry is not in the tree, so what the tree would fill in is set by hand. It points to
    // the local hash, which ConnectBlock compares with the block's own, so the hash must live as
    // long as the entry.
    CBlockIndex entry{block};
    entry.phashBlock = &hash;
    entry.pprev = parent;
    entry.nHeight = parent->nHeight + 1;

    // The first check to fail ends the row and gives its name to the log.
    const char* failed = nullptr;
    if (!ContextualCheckBlockHeader(block, state, chainman, parent)) {
        failed = "ContextualCheckBlockHeader";
    } else if (!CheckBlock(block, state, chainman.GetConsensus(), check_pow, check_merkle_root)) {
        failed = "CheckBlock";
    } else if (!ContextualCheckBlock(block, state, chainman, parent)) {
        failed = "ContextualCheckBlock";
    }
    if (failed) {
        LOG_ERROR("%s: Consensus::%s: %s\n", __func__, failed, state.ToString());
        return false;
    }
    // With just_check set, ConnectBlock returns before it writes undo data or touches the tree.
    if (!chainstate.ConnectBlock(block, state, &entry, view, /*just_check=*/true)) return false;
    FATAL_CHECK(state.IsValid());
    return true;
}
