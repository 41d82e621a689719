/*
 * Runs blocks through a regtest node and checks which chain becomes the active one, what listeners
 * are told and how failures end. Extend processes whole blocks while Announce makes just a header
 * known, so tests can build forks and hand over data in any order. Events reach listeners through
 * a queue: tests that record them empty it before they register a listener, to keep earlier events
 * out, and again before they unregister it, to get the last ones in.
 */
#include "consensus/limits.h"
#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"
#include "validation/block_script_checks.h"

#include <gmock/gmock.h>

#include <filesystem>

using testing::ElementsAre;

namespace {

// Writes down what happens to the chain, as listeners hear it.
class EventLog : public CValidationInterface
{
public:
    // A mark and a height, such as "+3" for a connected block at height 3. Rival blocks of one
    // height look alike here.
    std::vector<std::string> events;

    // One change of the tip gives two entries, the new tip and then the block where the branches
    // part.
    void UpdatedBlockTip(const CBlockIndex* tip, const CBlockIndex* fork, bool) override
    {
        Add("tip", *tip);
        Add("fork", *fork);
    }
    void BlockConnected(ChainstateRole, const std::shared_ptr<const CBlock>&,
                        const CBlockIndex* entry) override
    {
        Add("+", *entry);
    }
    void BlockDisconnected(const std::shared_ptr<const CBlock>&, const CBlockIndex* entry) override
    {
        Add("-", *entry);
    }

private:
    void Add(const char* what, const CBlockIndex& entry)
    {
        events.push_back(what + std::to_string(entry.nHeight));
    }
};

class BestChainTest : public testing::Test
{
protected:
    // Processes so many blocks, one after the other, and gives the last.
    CBlockIndex* Extend(CBlockIndex* parent, int count)
    {
        // A block on a losing branch counts as processed too, so this builds forks as well as the
        // active chain. A count of zero gives back the parent.
        for (int i = 0; i < count; ++i) {
            const auto block = chain.MakeBlock(*parent);
            EXPECT_TRUE(chain.Process(block));
            parent = chain.Find(*block);
        }
        return parent;
    }

    // Makes a block's header known, without its data.
    CBlockIndex* Announce(const CBlock& block)
    {
        BlockValidationState state;
        // Copies the header alone out of the block; the one-element span below points at this
        // copy.
        const CBlockHeader header = block;
        EXPECT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state)) << state.ToString();
        return chain.Find(block);
    }

    RegtestChain chain;
};

// Its checks run on while its parent is being connected, and count when its own turn comes.
TEST_F(BestChainTest, TheNextBlocksScriptsAreCheckedAhead)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    // The reward from height 1 needs 100 blocks on top of it. The tip is now at 101, and the block
    // that splits the reward comes at 102.
    chain.MineBlocks(100);
    CMutableTransaction split = RegtestChain::Spend(*coinbase, 0);
    // Splits one coin into 60, so that a single block can hold 60 spends that do not depend on
    // each other.
    split.vout.assign(60, {1'000, AnyoneCanSpendScript()});
    const TransactionRef funding = chain.Mine({MakeTransactionRef(split)})->vtx[1];
    std::vector<TransactionRef> spends;
    for (uint32_t output = 0; output < 60; ++output) {
        spends.push_back(MakeTransactionRef(RegtestChain::Spend(*funding, 0, output)));
    }
    std::vector<TransactionRef> spends_with_a_bad_one = spends;
    // Without its scriptSig, the transaction in the middle fails its script check while the other
    // 59 would pass.
    CMutableTransaction unsigned_spend{*spends[30]};
    unsigned_spend.vin[0].scriptSig = {};
    spends_with_a_bad_one[30] = MakeTransactionRef(unsigned_spend);

    // The bad round comes first: its second block is refused, so the outputs of the funding
    // transaction are still unspent when the valid round needs them.
    for (const auto& [transactions, is_valid] : {std::pair{spends_with_a_bad_one, false}, {spends, true}}) {
        const auto block = chain.MakeBlock(*chain.Tip());
        // The parent's header must be known before a block can be made on top of it, though its
        // data is stored only further down.
        const auto next = chain.MakeBlock(*Announce(*block), transactions);
        Announce(*next);
        BlockValidationState state;
        {
            // Stores the block without connecting it, which leaves that to ActivateBestChain,
            // where the next block can be passed along.
            const UniqueLock lock{cs_main};
            ASSERT_TRUE(chain.chainman->AcceptBlock(block, state, nullptr, true, nullptr, nullptr, true));
        }
        // The next block is handed over for its scripts alone. Its data is not stored yet, so the
        // tip stops one block below it.
        EXPECT_TRUE(chain.ActiveChainstate().ActivateBestChain(state, block, next));
        EXPECT_EQ(chain.Tip(), chain.Find(*block));
        // Now the next block's own turn comes, and a failure found ahead must count: the tip moves
        // on in the valid round and stays in the other.
        chain.Process(next);
        EXPECT_EQ(chain.Tip(), chain.Find(is_valid ? *next : *block));
    }
}

// Else a worthless block keeps all threads busy for hours.
TEST_F(BestChainTest, NothingIsCheckedAheadThatABlockMayNotAskFor)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    chain.MineBlocks(100);
    // Makes a block with a spend that is sure to fail once its script runs, and tells whether that
    // was noticed. The given output does no harm by itself but adds signature operations or weight
    // to the block.
    const auto finds_the_bad_script = [&](CScript output) {
        CMutableTransaction unsigned_spend = RegtestChain::Spend(*coinbase, 0);
        unsigned_spend.vin[0].scriptSig = {};
        unsigned_spend.vout.emplace_back(0, std::move(output));
        const auto block = chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(unsigned_spend)});
        const CBlockIndex* entry = Announce(*block);
        const UniqueLock lock{cs_main};
        BlockScriptChecks checks{*block, *entry, *chain.chainman, /*just_test=*/false};
        checks.BeginAhead(chain.ActiveChainstate().CoinsTip());
        // No error means here that the scripts were not run at all, because the bad one could not
        // have passed.
        return checks.Finish().has_value();
    };
    // A signature operation outside the witness costs WITNESS_SCALE_FACTOR, so this many use up
    // the whole allowance of a block. One more, and nothing is checked ahead.
    const size_t most_signatures = MAX_BLOCK_SIGOPS_COST / WITNESS_SCALE_FACTOR;
    EXPECT_TRUE(finds_the_bad_script(CScript(most_signatures, OP_CHECKSIG)));
    EXPECT_FALSE(finds_the_bad_script(CScript(most_signatures + 1, OP_CHECKSIG)));
    // The bytes of this output alone reach the weight limit, and the rest of the transaction takes
    // it beyond.
    EXPECT_FALSE(finds_the_bad_script(CScript(MAX_ORDINARY_TX_WEIGHT / WITNESS_SCALE_FACTOR, OP_NOP)));
}

TEST_F(BestChainTest, BlocksExtendTheChainAndTheCoins)
{
    const auto block = chain.Mine();
    chain.MineBlocks(2);
    EXPECT_EQ(chain.Tip()->nHeight, 3);
    const UniqueLock lock{cs_main};
    CCoinsViewCache& coins = chain.ActiveChainstate().CoinsTip();
    EXPECT_EQ(coins.GetBestBlock(), chain.Tip()->GetBlockHash());
    // The reward of the first block, mined at height 1.
    const UnspentCoin& coin = coins.PeekCoin({block->vtx[0]->GetHash(), 0});
    EXPECT_EQ(coin.out.nValue, 50 * COIN);
    EXPECT_EQ(coin.nHeight, 1);
    EXPECT_TRUE(coin.IsFromCoinbase());
}

TEST_F(BestChainTest, MoreWorkWinsAndTheFirstOfEquals)
{
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    // Both branches hold heights 2 and 3 above the fork at height 1. With equal work, the one
    // whose blocks came first stays active.
    CBlockIndex* first = Extend(fork, 2);
    CBlockIndex* second = Extend(fork, 2);
    EXPECT_EQ(chain.Tip(), first);

    EventLog log;
    chain.signals.SyncWithValidationInterfaceQueue();
    chain.signals.RegisterValidationInterface(&log);
    // Height 4 now beats height 3: blocks 3 and 2 of the first branch leave from the top down,
    // then 2, 3 and 4 of the other join. The tip is reported once, at the end.
    second = Extend(second, 1);
    chain.signals.SyncWithValidationInterfaceQueue();
    chain.signals.UnregisterValidationInterface(&log);
    EXPECT_EQ(chain.Tip(), second);
    EXPECT_THAT(log.events, ElementsAre("-3", "-2", "+2", "+3", "+4", "tip4", "fork1"));
    EXPECT_EQ(chain.notifications.tip_heights.back(), 4);
}

TEST_F(BestChainTest, ListenersGetAllBlocksOfADeepReorganisationWhole)
{
    class Reader : public CValidationInterface
    {
    public:
        // Connected blocks are noted with their height and disconnected ones with its negative.
        std::vector<int> heights;

        void BlockConnected(ChainstateRole, const std::shared_ptr<const CBlock>& block,
                            const CBlockIndex* entry) override
        {
            Read(*block, *entry, entry->nHeight);
        }
        void BlockDisconnected(const std::shared_ptr<const CBlock>& block, const CBlockIndex* entry) override
        {
            Read(*block, *entry, -entry->nHeight);
        }

    private:
        void Read(const CBlock& block, const CBlockIndex& entry, int height)
        {
            const UniqueLock lock{cs_main}; // as wallets do: all blocks wait until the end
            // The hash covers just the header, so the number of transactions has to show that the
            // data came along.
            EXPECT_EQ(block.GetHash(), entry.GetBlockHash());
            EXPECT_EQ(block.vtx.size(), 1);
            heights.push_back(height);
        }
    };
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    Extend(fork, 6);
    CBlockIndex* rival = Extend(fork, 6);
    chain.signals.SyncWithValidationInterfaceQueue();
    Reader reader;
    chain.signals.RegisterValidationInterface(&reader);
    // The rival branch reaches height 8 against 7, so six blocks leave and seven join in one go.
    Extend(rival, 1);
    chain.signals.SyncWithValidationInterfaceQueue();
    chain.signals.UnregisterValidationInterface(&reader);
    EXPECT_THAT(reader.heights, ElementsAre(-7, -6, -5, -4, -3, -2, 2, 3, 4, 5, 6, 7, 8));
}

// Or a wallet would store a place behind payments that it has not seen.
TEST_F(BestChainTest, ListenersHearOfNothingBehindALostBlock)
{
    struct Remover : EventLog {
        explicit Remover(std::filesystem::path block_file) : file{std::move(block_file)} {}
        void BlockDisconnected(const std::shared_ptr<const CBlock>& block, const CBlockIndex* entry) override
        {
            const UniqueLock lock{cs_main}; // at the end of the reorganisation
            // The file goes away at the first block that is heard of. Later calls find nothing to
            // remove, which is no error for this function.
            std::filesystem::remove(file);
            EventLog::BlockDisconnected(block, entry);
        }
        const std::filesystem::path file;
    } remover{chain.directory.Path() / "blocks/blk00000.dat"};
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    Extend(fork, 6);
    CBlockIndex* rival = Extend(fork, 6);
    const auto block = chain.MakeBlock(*rival);
    chain.signals.SyncWithValidationInterfaceQueue();
    chain.signals.RegisterValidationInterface(&remover);
    chain.Process(block);
    chain.signals.SyncWithValidationInterfaceQueue();
    chain.signals.UnregisterValidationInterface(&remover);
    // Block 7 leaves first and is still heard of. Once a block cannot be read back, the listener
    // gets none of those after it, so neither the last to leave nor the first to join is reported.
    EXPECT_THAT(remover.events, testing::Contains("-7"));
    EXPECT_THAT(remover.events, testing::Not(testing::Contains("-2")));
    EXPECT_THAT(remover.events, testing::Not(testing::Contains("+2")));
    EXPECT_THAT(chain.notifications.fatal_errors, testing::Contains("Failed to read block."));
}

TEST_F(BestChainTest, AnExceptionInAReorganisationStopsTheNodeInOrder)
{
    class Failure : public CValidationInterface
    {
        void BlockChecked(const CBlock&, const BlockValidationState&) override
        {
            throw std::runtime_error{"no memory"};
        }
    };
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    Extend(fork, 1);
    CBlockIndex* other = Extend(fork, 1);
    // Made before the listener is registered, as from then on every block that gets checked
    // throws.
    const auto block = chain.MakeBlock(*other);
    Failure failure;
    chain.signals.RegisterValidationInterface(&failure);
    EXPECT_FALSE(chain.Process(block));
    chain.signals.SyncWithValidationInterfaceQueue(); // it may be hearing of a block
    chain.signals.UnregisterValidationInterface(&failure);
    EXPECT_THAT(chain.notifications.fatal_errors, ElementsAre("System error in a reorganisation: no memory"));
    // The old block at height 2 was already disconnected when its rival threw, so the chain rests
    // on the block that both share.
    EXPECT_EQ(chain.Tip(), fork);
}

TEST_F(BestChainTest, WhoHasPrunedTheBlocksToLeaveIsToldWhatToDo)
{
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    CBlockIndex* tip = Extend(fork, 3);
    {
        const UniqueLock lock{cs_main};
        chain.chainman->m_blockman.m_have_pruned = true;
        // Takes away the data of the lowest block that would have to leave, at height 2, while 3
        // and 4 keep theirs. The flag above makes this look like the result of pruning.
        chain.chainman->m_tree.RemoveData(*tip->GetAncestor(fork->nHeight + 1));
    }
    EXPECT_FALSE(chain.Process(chain.MakeBlock(*Extend(fork, 3))));
    // The tip is still at height 4: the change is given up before even the blocks that could be
    // read are disconnected.
    EXPECT_EQ(chain.Tip(), tip);
    EXPECT_THAT(chain.notifications.fatal_errors, ElementsAre(testing::HasSubstr("with -reindex")));
}

TEST_F(BestChainTest, BlocksWaitForTheDataOfTheirAncestors)
{
    std::vector<std::shared_ptr<CBlock>> blocks;
    CBlockIndex* parent = chain.Tip();
    for (int i = 0; i < 3; ++i) {
        blocks.push_back(chain.MakeBlock(*parent));
        parent = Announce(*blocks.back());
    }
    // The data arrives from the last block to the first. Each is stored, but nothing can be
    // connected until the lowest one comes, which then brings in all three.
    EXPECT_TRUE(chain.Process(blocks[2]));
    EXPECT_TRUE(chain.Process(blocks[1]));
    EXPECT_EQ(chain.Tip()->nHeight, 0);
    EXPECT_TRUE(chain.Process(blocks[0]));
    EXPECT_EQ(chain.Tip(), parent);
    // The parent's data came later, yet its number is lower: the numbers follow the chain and not
    // the arrival.
    EXPECT_LT(parent->pprev->nSequenceId, parent->nSequenceId);
}

TEST_F(BestChainTest, AnInvalidBlockLosesWithAllThatFollowIt)
{
    CBlockIndex* fork = Extend(chain.Tip(), 1);
    CBlockIndex* good = Extend(fork, 1);

    const auto side = chain.MakeBlock(*fork);
    const auto greedy = chain.MakeBlock(*Announce(*side));
    CMutableTransaction coinbase{*greedy->vtx[0]};
    // Claims one unit more than the reward allows. That shows only when the block is connected,
    // and the header has to be solved again for the changed transaction.
    ++coinbase.vout[0].nValue;
    greedy->vtx[0] = MakeTransactionRef(coinbase);
    chain.Solve(*greedy);
    const auto last = chain.MakeBlock(*Announce(*greedy));
    Announce(*last);
    // Last to first, so that nothing is connected until the side block arrives. Then its branch
    // leads with height 4 against 2, and the node switches over and meets the bad block.
    for (const auto& block : {last, greedy, side}) EXPECT_TRUE(chain.Process(block));

    // After the failure at height 3 the side block and the good one have equal work, and the good
    // one was there first.
    EXPECT_EQ(chain.Tip(), good);
    EXPECT_TRUE(chain.Find(*side)->IsValid(BLOCK_VALID_SCRIPTS));
    EXPECT_TRUE(chain.Find(*greedy)->nStatus & BLOCK_FAILED_VALID);
    EXPECT_EQ(chain.Find(*last)->nStatus & BLOCK_FAILED_MASK, BLOCK_FAILED_ANCESTOR);
    // A new block on top of a failed one is refused at once.
    EXPECT_FALSE(chain.Process(chain.MakeBlock(*chain.Find(*last))));
    // An invalid block is the fault of its maker and does not stop the node.
    EXPECT_THAT(chain.notifications.fatal_errors, ElementsAre());
}

} // namespace
