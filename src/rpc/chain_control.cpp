/*
 * Lets an operator bar a block, let it back in, prefer it over rivals, check the chain database
 * and prune block files. The three methods that act on one block are built by BlockMethod, which
 * parses the hash and hands it to an action. Such an action finds the block index entry under
 * cs_main, gives the lock up, and then has the chainstate work without it. Validation reports
 * through a BlockValidationState, which ThrowUnlessValid turns into an RPC error. The two chain
 * methods that take numbers, verifychain and pruneblockchain, do their own argument handling and
 * locking.
 */
#include "rpc/chain_control.h"

#include "chain/active_chain.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/format.h"
#include "validation/chain_verifier.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <string>
#include <vector>

using Result = RPCResult::Type;

namespace {

// Larger arguments of pruneblockchain are times.
constexpr int MAX_PRUNE_HEIGHT = 1'000'000'000;
// In seconds, so 7200. FindHeightAtTime takes it off the time asked for before it searches.
constexpr int64_t BLOCK_TIME_SLACK = 2 * 60 * 60;

// The calls that fill a state have their return values ignored here, so this check is what stops
// the steps after a failed one.
void ThrowUnlessValid(const BlockValidationState& state)
{
    if (!state.IsValid()) throw JSONRPCErrorObject(RPC_DATABASE_ERROR, state.ToString());
}

// Takes cs_main.
CBlockIndex* FindBlock(ChainstateManager& chainman, const uint256& hash)
{
    // The lock ends with the function. Callers go on with the bare pointer into chainstate calls
    // that are made without cs_main.
    const UniqueLock lock{cs_main};
    return &RequireBlockIndex(chainman, hash);
}

// Must be called without cs_main. The callers that change failure marks close their locked scope
// first and come here last, so that the chain is chosen from the new marks.
void ActivateBestChain(ChainstateManager& chainman)
{
    BlockValidationState state;
    chainman.GetActiveChainstate().ActivateBestChain(state);
    ThrowUnlessValid(state);
}

void ReconsiderForGood(ChainstateManager& chainman, const uint256& hash)
{
    // Takes cs_main itself, hence the lock further down comes after it. If activation throws, the
    // write below is not reached.
    ReconsiderBlockByHash(chainman, hash);
    // The disk may still say that the block failed: after a sudden end it would be barred again.
    const UniqueLock lock{cs_main};
    if (chainman.m_blockman.WriteDirtyBlockIndex()) return;
    throw JSONRPCErrorObject(RPC_DATABASE_ERROR, "Failed to write to block index database.");
}

void PreferBlockByHash(ChainstateManager& chainman, const uint256& hash)
{
    CBlockIndex* const block = FindBlock(chainman, hash);
    BlockValidationState state;
    // No ActivateBestChain follows here, in contrast to InvalidateBlockByHash and
    // ReconsiderBlockByHash.
    chainman.GetActiveChainstate().MarkPreciousBlock(state, block);
    ThrowUnlessValid(state);
}

// A method that does something with one block and returns nothing.
RPCHelpMan BlockMethod(const char* name, const char* description, const char* argument_description,
                       void (*action)(ChainstateManager&, const uint256&))
{
    // The handler captures just the function pointer, by value, so it depends on none of the text
    // arguments after this function has returned. The empty value it returns is the null that the
    // result description promises.
    return {
        name,
        description,
        {{"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, argument_description}},
        RPCResult{Result::NULL_VALUE, "", ""},
        BothExamples(name, "\"blockhash\""),
        [action](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            action(chainman, ParseHashValue(call["blockhash"], "blockhash"));
            return {};
        },
    };
}

// Builds the help text of checklevel from CHECK_LEVEL_DESCRIPTIONS, one line for each entry, so a
// level described there shows up without a change here.
std::string DescribeCheckLevels()
{
    std::string text = "How thorough the block verification is:";
    for (const char* level : CHECK_LEVEL_DESCRIPTIONS) text += std::string{"\n- "} + level;
    return text;
}

// For a time of 1'700'000'000 the search starts at 1'699'992'800, and the height of the block
// found becomes the prune height. A time too late for the search to find a block is an error, not
// a request to prune up to the tip.
int FindHeightAtTime(const CBlockIndexChain& chain, int64_t time)
{
    const CBlockIndex* const block = chain.FirstBlockAtOrAfter(time - BLOCK_TIME_SLACK, /*height=*/0);
    if (block) return block->nHeight;
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                             "Could not find block with at least the specified timestamp.");
}

// Up to which height to prune. With cs_main held.
int ReadPruneHeight(int argument, const CBlockIndexChain& chain, uint64_t prune_after_height)
{
    if (argument < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Negative block height.");
    // 1'000'000'000 itself still counts as a height; 1'000'000'001 is the first value read as a
    // time.
    const int height = argument > MAX_PRUNE_HEIGHT ? FindHeightAtTime(chain, argument) : argument;
    // The sign is tested first, because a height of -1 cast to uint64_t would become a huge number
    // and pass the second test.
    if (chain.Height() < 0 || uint64_t(chain.Height()) < prune_after_height) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Blockchain is too short for pruning.");
    }
    if (height > chain.Height()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Blockchain is shorter than the attempted prune height.");
    }
    // If MIN_BLOCKS_TO_KEEP were 288, a tip at 1000 would give 712: an argument of 500 stays 500,
    // 900 is lowered to 712, and 1001 has already thrown. With a tip at 100 the result is -188,
    // which pruneblockchain takes as nothing to prune.
    const int highest = chain.Height() - MIN_BLOCKS_TO_KEEP;
    if (height > highest) {
        LOG_DEBUG(LogCategory::RPC, "Attempt to prune blocks close to the tip.  Retaining the minimum number "
                                    "of blocks.\n");
    }
    return std::min(height, highest);
}

} // namespace

// Marks first and activates second. Where marking fails, the error leaves before another chain is
// activated.
void InvalidateBlockByHash(ChainstateManager& chainman, const uint256& hash)
{
    CBlockIndex* const block = FindBlock(chainman, hash);
    BlockValidationState state;
    chainman.GetActiveChainstate().InvalidateBlock(state, block);
    ThrowUnlessValid(state);
    ActivateBestChain(chainman);
}

void ReconsiderBlockByHash(ChainstateManager& chainman, const uint256& hash)
{
    {
        // The scope ends the lock before ActivateBestChain, which has to run without cs_main.
        const UniqueLock lock{cs_main};
        chainman.m_tree.ClearFailure(RequireBlockIndex(chainman, hash));
    }
    ActivateBestChain(chainman);
}

// ClearFailure frees ancestors and descendants along with the block, which is more than one
// invalidation barred. So the other failed blocks are noted first, everything is cleared, and the
// noted ones are marked again. One lock spans these steps, so no other holder of cs_main sees the
// state in between. The tip must be the block itself or a descendant of it.
void TakeBackInvalidation(ChainstateManager& chainman, const uint256& hash, const CBlockIndex& tip)
{
    {
        const UniqueLock lock{cs_main};
        CBlockIndex& block = RequireBlockIndex(chainman, hash);
        // Where the way back was cut short, one above the block was barred in its place.
        const CBlockIndex* taken_back = nullptr;
        // Walks down from the tip and overwrites the find each time, so the lowest failed entry
        // wins. With the block at 100, the tip at 105 and marks at 103 and 104, it is 103 that is
        // taken back, while 104 counts as barred otherwise.
        for (const CBlockIndex* entry = &tip; entry->nHeight >= block.nHeight; entry = entry->pprev) {
            if (entry->nStatus & BLOCK_FAILED_VALID) taken_back = entry;
        }
        // Has to be collected before ClearFailure, which wipes the very flags that tell these
        // entries apart.
        std::vector<CBlockIndex*> barred;
        for (auto& [other_hash, entry] : chainman.m_tree.Entries()) {
            if ((entry.nStatus & BLOCK_FAILED_VALID) && &entry != taken_back) barred.push_back(&entry);
        }
        chainman.m_tree.ClearFailure(block);
        for (CBlockIndex* entry : barred) {
            // Entries that ClearFailure did not reach still carry their flag and are passed over.
            if (!(entry->nStatus & BLOCK_FAILED_VALID)) chainman.m_tree.MarkFailed(*entry);
        }
    }
    ActivateBestChain(chainman);
}

RPCHelpMan invalidateblock()
{
    return BlockMethod("invalidateblock",
                       "\nPermanently marks a block as invalid, as if it violated a consensus rule.\n",
                       "the hash of the block to mark as invalid", &InvalidateBlockByHash);
}

// Goes through ReconsiderForGood and not straight to ReconsiderBlockByHash, so that the cleared
// marks are also written to disk.
RPCHelpMan reconsiderblock()
{
    return BlockMethod(
        "reconsiderblock",
        "\nRemoves invalidity status of a block, its ancestors and its descendants, reconsider them for "
        "activation.\nThis can be used to undo the effects of invalidateblock.\n",
        "the hash of the block to reconsider", &ReconsiderForGood);
}

RPCHelpMan preciousblock()
{
    return BlockMethod("preciousblock",
                       "\nTreats a block as if it were received before others with the same work.\n\n"
                       "A later preciousblock call can override the effect of an earlier one.\n\n"
                       "The effects of preciousblock are not retained across restarts.\n",
                       "the hash of the block to mark as precious", &PreferBlockByHash);
}

RPCHelpMan verifychain()
{
    return {
        "verifychain",
        "\nVerifies blockchain database.\n",
        {
            {"checklevel", RPCArg::Type::NUM,
             RPCArg::DefaultText{tinyformat::formatString("%d, range=0-4", DEFAULT_VERIFY_LEVEL)},
             DescribeCheckLevels()},
            {"nblocks", RPCArg::Type::NUM,
             RPCArg::DefaultText{tinyformat::formatString("%d, 0=all", DEFAULT_VERIFY_DEPTH)},
             "The number of blocks to check."},
        },
        RPCResult{Result::BOOL, "",
                  "Verification finished successfully. If false, check debug.log for reason. Also false when "
                  "the cache was too small or blocks are pruned; debug.log says which."},
        BothExamples("verifychain"),
        [](const RPCCall& call) -> UniValue {
            const UniValue& level = call["checklevel"];
            const UniValue& depth = call["nblocks"];
            const int check_level = level.IsNull() ? DEFAULT_VERIFY_LEVEL : level.get_int<int>();
            const int check_depth = depth.IsNull() ? DEFAULT_VERIFY_DEPTH : depth.get_int<int>();
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            // Held until the check is over, so the active chain cannot move under it.
            const UniqueLock lock{cs_main};
            Chainstate& chainstate = chainman.GetActiveChainstate();
            FlushCoins(chainstate); // the check shares the room of the cache
            // Any outcome other than Ok becomes false, so a check that was cut short looks the
            // same to the caller as one that found damage.
            return ChainDBVerifier{chainman.GetNotifications()}.VerifyDB(chainstate, chainman.GetConsensus(),
                                                                         chainstate.CoinsTip(), check_level,
                                                                         check_depth) == VerifyOutcome::Ok;
        },
    };
}

RPCHelpMan pruneblockchain()
{
    return {
        "pruneblockchain",
        "\nDeletes the data of old blocks. The node must run in prune mode, and keeps the newest blocks.\n",
        {
            {"height", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             std::string{"The block height to prune up to. May be set to a discrete height, or to a "} +
                 UNIX_EPOCH_TIME +
                 "\n                  to prune blocks whose block time is at least 2 hours older than the "
                 "provided timestamp."},
        },
        RPCResult{Result::NUM, "", "Height of the last block pruned, or -1 if none was"},
        BothExamples("pruneblockchain", "1000"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            if (!chainman.m_blockman.IsPruneMode()) {
                throw JSONRPCErrorObject(RPC_MISC_ERROR,
                                         "Cannot prune blocks because node is not in prune mode.");
            }
            // Not const, because the guard below has to release and retake it.
            UniqueLock lock{cs_main};
            Chainstate& chainstate = chainman.GetActiveChainstate();
            const int height = ReadPruneHeight(call.ArgOrDefault<int>("height"), chainstate.m_chain,
                                               chainman.GetParams().pruneAfterHeight);
            if (height > 0) {
                // Gives cs_main up for the pruning alone and takes it back at the end of the
                // scope, so the prune height below is read under the lock again. The chain may
                // have grown meanwhile; the height to prune to stays as computed before.
                const ReverseLockGuard unlocked{lock};
                PruneBlockFilesManual(chainstate, height);
            }
            return node::GetPruneHeight(chainman.m_blockman, chainstate.m_chain).value_or(-1);
        },
    };
}
