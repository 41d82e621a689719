/*
 * Stands in for the node behind the wallet, with blocks, mempool, coins and settings in plain
 * containers that a test fills and changes directly. Connect, DisconnectTip and the two mempool
 * methods change the state first and then tell the attached listeners, or queue the event while
 * holds_events is set, until Deliver sends it. Blocks stay known after they are disconnected, so
 * searches can also follow branches that are no longer active. The searches all end in Fill, which
 * writes just the fields that the caller asked for. Nothing is locked, and listeners and hooks run
 * inside the call that causes them.
 */
#pragma once

#include "common/handler.h"
#include "consensus/merkle.h"
#include "interfaces/chain_interface.h"
#include "kernel/block_info.h"
#include "policy/fee_estimate.h"
#include "primitives/block.h"
#include "rpc/protocol/request.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

// A node without rules for tests of the wallet: blocks, mempool and settings in memory, every event delivered
// on the thread that causes it, at once unless a test holds it back. What a test does not need answers as an
// idle node would.
class FakeChain final : public interfaces::Chain
{
public:
    // A block with what the node would keep in its index about it.
    struct Block {
        CBlock data;
        int height;
        // The latest time of this block and those before it, so it never falls along a chain.
        int64_t max_time;
        // False once the block is disconnected. Connect sets it only for the block it adds.
        bool active;
    };

    // Makes the first block at height 0, so that there is a tip from the start.
    FakeChain() { Connect({}, 1'700'000'000); }

    // The next block, with a time ten minutes after the last one unless given.
    const Block& Connect(std::vector<TransactionRef> transactions, std::optional<int64_t> time = {})
    {
        CBlock data;
        // Only the first block has no parent. The pointer survives the insertion below, as a
        // std::map does not move its entries.
        const Block* parent = m_active.empty() ? nullptr : &m_blocks.at(m_active.back());
        if (parent) data.hashPrevBlock = m_active.back();
        // Counts from the latest time and not from the parent's own, so a block with an early time
        // does not pull the next ones back: after 1'700'000'000 comes 1'700'000'600.
        data.nTime = static_cast<uint32_t>(time.value_or(parent ? parent->max_time + 600 : 0));
        // A new number for every block keeps hashes apart even when two blocks have the same
        // parent, time and payments. It must be raised before ForeignCoinbase uses it.
        data.nNonce = ++m_next_nonce;
        if (transactions.empty()) transactions.push_back(ForeignCoinbase());
        data.vtx = std::move(transactions);
        // The hash below covers this root, so the transactions have to be in place first.
        data.hashMerkleRoot = ComputeBlockMerkleRoot(data);
        const uint256 hash = data.GetHash();
        // Taken before the data is moved into the map.
        const int64_t max_time = std::max<int64_t>(data.nTime, parent ? parent->max_time : 0);
        // The height is the number of active blocks before this one is added: with heights 0 to 2
        // present it is 3.
        const Block& block =
            m_blocks.emplace(hash, Block{std::move(data), static_cast<int>(m_active.size()), max_time, true})
                .first->second;
        m_active.push_back(hash);
        // Mined payments leave the pool without an event of their own. Others that spend the same
        // coins stay until a test removes them.
        for (const TransactionRef& tx : block.data.vtx) pool.erase(tx->GetHash());
        // The hash is captured by value, because the event may be told long after this call has
        // returned. The block is described only then.
        ForEachListener([this, hash](Notifications& listener) {
            listener.blockAttached(ChainstateRole::NORMAL, Describe(hash));
            listener.tipUpdated();
        });
        return block;
    }
    void DisconnectTip()
    {
        const uint256 hash = m_active.back();
        m_active.pop_back();
        // The block stays in the map, so a listener can still be given its data. Its payments do
        // not return to the pool by themselves.
        m_blocks.at(hash).active = false;
        ForEachListener(
            [this, hash](Notifications& listener) { listener.blockDisconnected(Describe(hash)); });
    }
    void AddToMempool(const TransactionRef& tx)
    {
        pool[tx->GetHash()] = tx;
        ForEachListener([tx](Notifications& listener) { listener.transactionAddedToMempool(tx); });
    }
    void RemoveFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason)
    {
        pool.erase(tx->GetHash());
        ForEachListener(
            [tx, reason](Notifications& listener) { listener.transactionRemovedFromMempool(tx, reason); });
    }
    // The oldest of the events that were held back.
    void Deliver(size_t count)
    {
        // Stops early when fewer events are waiting. Delivery works while holds_events is still
        // set, so a test can let events through one by one.
        for (; count > 0 && !m_held_events.empty(); --count) {
            // The event leaves the queue before it is told, so a listener that causes new events
            // finds the queue in order.
            const auto event = std::move(m_held_events.front());
            m_held_events.pop_front();
            TellListeners(event);
        }
    }
    // The hash must belong to a known block. The result points into the map, where blocks are
    // never erased, so it stays good as long as the chain does.
    interfaces::BlockInfo Describe(const uint256& hash) const
    {
        const auto entry = m_blocks.find(hash);
        const Block& block = entry->second;
        interfaces::BlockInfo info{.hash = entry->first};
        // The first block has none before it.
        if (block.height > 0) info.prev_hash = &block.data.hashPrevBlock;
        info.height = block.height;
        info.data = &block.data;
        info.max_time = static_cast<uint32_t>(block.max_time);
        return info;
    }

    // ---- What a test steers ----

    std::map<uint256, TransactionRef> pool;
    // Filled by the test alone; blocks and payments do not change it.
    std::map<COutPoint, UnspentCoin> coins;
    // By name without the leading dash.
    std::map<std::string, UniValue> settings;
    // Init messages, warnings and errors, all in the order in which they came.
    std::vector<std::string> messages;
    std::vector<TransactionRef> relayed; // told to peers
    std::string refusal;                 // why the mempool takes nothing; empty when it does
    // Takes a payment into the mempool, or says why not. Without it every payment enters.
    std::function<std::string(const TransactionRef& tx)> submit;
    // While set, events wait for Deliver. Clearing it does not send those that already wait.
    bool holds_events{false};
    std::function<void()> after_replay; // once, of the mempool
    // Runs before the locator is made, so a test can change the chain at just that moment.
    std::function<void()> on_tip_asked;
    // Blocks below this height count as pruned. 0 means that all are stored.
    int first_stored_height{0};
    // Several keepers may ask for the same height, so each has an entry of its own.
    std::multiset<int> kept_from; // what pruning must leave alone
    bool is_stopping{false};
    bool is_downloading{false};
    std::function<void()> on_progress;
    uint256 unreadable; // a block that the disk has lost
    bool has_filters{false};
    CFeeRatePerKvB min_fee_rate{1000};
    CFeeRatePerKvB pool_fee_rate{0}; // of a full mempool
    bool pool_is_crowded{true};
    CFeeRatePerKvB dust_rate{3000};
    CFeeRatePerKvB estimate{};
    size_t max_family_size{1'000'000}; // of unconfirmed payments, in bytes
    // When set, it answers for the single coins in place of ancestor_bump_fee.
    std::function<std::map<COutPoint, CAmount>(const std::vector<COutPoint>&)> bump_fees;
    // What the one unconfirmed ancestor of all coins lacks at a fee rate.
    std::function<CAmount(CFeeRatePerKvB)> ancestor_bump_fee;

    // ---- Blocks ----

    std::optional<int> getTipHeight() override { return static_cast<int>(m_active.size()) - 1; }
    uint256 getBlockHash(int height) override { return m_active.at(height); }
    bool hasBlockDataAtHeight(int height) override { return height >= first_stored_height; }
    CBlockLocator getLocatorOfTip() override
    {
        if (on_tip_asked) on_tip_asked();
        return getLocatorOfBlock(m_active.back());
    }
    CBlockLocator getLocatorOfBlock(const uint256& block_hash) override
    {
        // Lists every block back to the first one, without gaps, newest first. The walk ends
        // because the first block's parent is a hash that is not in the map. An unknown block
        // gives an empty locator.
        CBlockLocator locator;
        for (auto block = m_blocks.find(block_hash); block != m_blocks.end();
             block = m_blocks.find(block->second.data.hashPrevBlock)) {
            locator.vHave.push_back(block->first);
        }
        return locator;
    }
    std::optional<int> findLocatorForkHeight(const CBlockLocator& locator) override
    {
        // The hashes run from new to old, so the first active one is the fork. If a block at 5 was
        // replaced and its parent at 4 was not, the answer is 4.
        for (const uint256& hash : locator.vHave) {
            const auto block = m_blocks.find(hash);
            if (block != m_blocks.end() && block->second.active) return block->second.height;
        }
        return {};
    }
    bool hasFilterIndex(BlockFilterType) override { return has_filters; }
    // By the outputs alone.
    std::optional<bool> filterMatchesAnyElement(BlockFilterType, const uint256& block_hash,
                                                const FilterElementSet& elements) override
    {
        for (const TransactionRef& tx : m_blocks.at(block_hash).data.vtx) {
            for (const CTxOut& output : tx->vout) {
                if (elements.contains({output.scriptPubKey.begin(), output.scriptPubKey.end()})) return true;
            }
        }
        return false;
    }

    bool findBlock(const uint256& hash, const FoundBlock& block = {}) override
    {
        return Fill(m_blocks.contains(hash) ? std::optional{hash} : std::nullopt, block);
    }
    bool findFirstBlockAtOrAfter(int64_t min_time, int min_height, const FoundBlock& block = {}) override
    {
        // Searches upwards from the first block, so the lowest match is found.
        const auto found = std::find_if(m_active.begin(), m_active.end(), [&](const uint256& hash) {
            return m_blocks.at(hash).height >= min_height && m_blocks.at(hash).max_time >= min_time;
        });
        return Fill(found == m_active.end() ? std::nullopt : std::optional{*found}, block);
    }
    bool findAncestorByHeight(const uint256& block_hash, int ancestor_height,
                              const FoundBlock& ancestor = {}) override
    {
        return Fill(AncestorAt(block_hash, ancestor_height), ancestor);
    }
    bool findAncestorWithHash(const uint256& block_hash, const uint256& ancestor_hash,
                              const FoundBlock& ancestor = {}) override
    {
        const auto found = m_blocks.find(ancestor_hash);
        if (found == m_blocks.end()) return Fill({}, ancestor);
        return Fill(ancestor_hash, ancestor) &&
               AncestorAt(block_hash, found->second.height).value_or(ancestor_hash) == ancestor_hash;
    }
    bool findForkPoint(const uint256& hash1, const uint256& hash2, const FoundBlock& ancestor = {},
                       const FoundBlock& block1 = {}, const FoundBlock& block2 = {}) override
    {
        // A single & on purpose: both searches must run, so that the second block is filled in
        // even when the first is unknown.
        const bool both_known = findBlock(hash1, block1) & findBlock(hash2, block2);
        if (!both_known) return Fill({}, ancestor);
        // No common block can be higher than the lower of the two. For tips at 7 and 5 that part
        // after 3, the heights 5, 4 and 3 are tried, and 3 is the answer.
        int height = std::min(m_blocks.at(hash1).height, m_blocks.at(hash2).height);
        while (height >= 0 && AncestorAt(hash1, height) != AncestorAt(hash2, height)) --height;
        return Fill(AncestorAt(hash1, height), ancestor);
    }
    bool hasBlockDataDownTo(const uint256&, int min_height, std::optional<int> = {}) override
    {
        return min_height >= first_stored_height;
    }
    double guessProgress(const uint256& block_hash) override
    {
        const auto block = m_blocks.find(block_hash);
        // With four active blocks the one at height 1 gives 0.5 and the tip gives 1. An unknown
        // block gives 0.
        return block == m_blocks.end() ? 0 : (block->second.height + 1.0) / m_active.size();
    }
    std::unique_ptr<interfaces::Handler> keepBlocksFrom(int height) override
    {
        // The iterator stays valid while others come and go, and erasing by it removes one entry,
        // where erasing by height would remove those of all keepers. The handler uses this chain,
        // so it must not outlive it.
        return common::NewCleanupHandler(
            [this, entry = kept_from.insert(height)] { kept_from.erase(entry); });
    }
    bool hasPrunedBlocks() override { return first_stored_height > 0; }
    std::optional<int> pruneHeight() override
    {
        // The highest block that is gone: with blocks stored from 5 on it is 4.
        return first_stored_height > 0 ? std::optional{first_stored_height - 1} : std::nullopt;
    }
    bool readyToBroadcast() override { return true; }
    bool inInitialBlockDownload() override { return is_downloading; }
    bool snapshotChainstateActive() override { return false; }

    // ---- Coins, mempool and fees ----

    void lookUpCoins(std::map<COutPoint, UnspentCoin>& wanted) override
    {
        for (auto& [outpoint, coin] : wanted) {
            const auto found = coins.find(outpoint);
            // A coin that is not known is reset to an empty one, whatever the caller had in it.
            coin = found == coins.end() ? UnspentCoin{} : found->second;
        }
    }
    ReplaceabilityState getReplaceability(const CTransaction&) override
    {
        return ReplaceabilityState::REPLACEABLE;
    }
    bool isTxInMempool(const uint256& txid) override { return pool.contains(txid); }
    bool hasDescendantsInPool(const uint256& txid) override
    {
        // Looks for direct children only, which is enough, since a further descendant needs a
        // child in between.
        return std::any_of(pool.begin(), pool.end(), [&](const auto& entry) {
            const std::vector<CTxIn>& inputs = entry.second->vin;
            return std::any_of(inputs.begin(), inputs.end(),
                               [&](const CTxIn& input) { return input.prevout.hash == txid; });
        });
    }
    util::Outcome<void> testTransaction(const TransactionRef&) override
    {
        if (refusal.empty()) return {};
        return UntranslatedString(refusal);
    }
    bool submitTransaction(const TransactionRef& tx, CAmount, bool relay, std::string& error) override
    {
        // With submit set, refusal is not looked at here, though testTransaction still goes by it.
        error = submit ? submit(tx) : refusal;
        if (!error.empty()) return false;
        if (relay) relayed.push_back(tx);
        // A submit function decides for itself whether the payment enters the pool and an event is
        // sent.
        if (!submit) AddToMempool(tx);
        return true;
    }
    void getTxAncestry(const uint256& txid, uint64_t& ancestors, uint64_t& descendants, uint64_t* size,
                       CAmount* fees) override
    {
        // Gives 1 for a payment in the pool, which counts itself, and 0 otherwise. Parents and
        // children are not counted.
        ancestors = descendants = pool.contains(txid);
        if (size) *size = 0;
        if (fees) *fees = 0;
    }
    std::map<COutPoint, CAmount> bumpFeesPerOutpoint(const std::vector<COutPoint>& outpoints,
                                                     const CFeeRatePerKvB& target) override
    {
        if (bump_fees) return bump_fees(outpoints);
        std::map<COutPoint, CAmount> fees;
        // Every coin is charged the full amount, as if it were spent alone. If the ancestor lacks
        // 500, two coins give 500 each, while combinedBumpFee gives 500 for both together.
        for (const COutPoint& outpoint : outpoints) fees[outpoint] = *combinedBumpFee({}, target);
        return fees;
    }
    std::optional<CAmount> combinedBumpFee(const std::vector<COutPoint>&,
                                           const CFeeRatePerKvB& target) override
    {
        // The coins do not matter, as all share the one ancestor. There is always a value, which
        // the loop above relies on.
        return ancestor_bump_fee ? ancestor_bump_fee(target) : 0;
    }
    void getPoolChainLimits(unsigned int& ancestor_limit, unsigned int& descendant_limit) override
    {
        ancestor_limit = descendant_limit = 25;
    }
    util::Outcome<void> checkPoolChainLimits(const TransactionRef& tx) override
    {
        const bool has_parents = std::ranges::any_of(
            tx->vin, [&](const CTxIn& input) { return isTxInMempool(input.prevout.hash); });
        // Only a payment with an unconfirmed parent can be too large, and one of exactly the limit
        // still passes.
        if (!has_parents || tx->TotalSerializedSize() <= max_family_size) return {};
        return UntranslatedString("too large");
    }
    CFeeRatePerKvB estimateFeeRate(int, bool, FeeEstimateReport*) override { return estimate; }
    unsigned int maxFeeEstimateTarget() override { return 1008; }
    // A full mempool can raise the minimum but not lower it.
    CFeeRatePerKvB poolMinFeeRate() override { return std::max(min_fee_rate, pool_fee_rate); }
    bool isPoolCrowded() override { return pool_is_crowded; }
    CFeeRatePerKvB relayMinFeeRate() override { return min_fee_rate; }
    CFeeRatePerKvB relayIncrementalFeeRate() override { return min_fee_rate; }
    CFeeRatePerKvB relayDustFeeRate() override { return dust_rate; }

    // ---- The user ----

    bool isShutdownRequested() override { return is_stopping; }
    void showInitMessage(const std::string& message) override { messages.push_back(message); }
    void showInitWarning(const bilingual_str& message) override { messages.push_back(message.untranslated); }
    void showInitError(const bilingual_str& message) override { messages.push_back(message.untranslated); }
    void reportProgress(const std::string&, int, bool) override
    {
        if (on_progress) on_progress();
    }

    // ---- Events ----

    std::unique_ptr<interfaces::Handler> attachNotifications(std::shared_ptr<Notifications> listener) override
    {
        m_listeners.push_back(listener);
        // The handler holds the listener as well, so it lives at least as long as the handler. The
        // chain must still exist when the cleanup runs.
        return common::NewCleanupHandler([this, listener] { std::erase(m_listeners, listener); });
    }
    // Does not send the events held back; these wait for Deliver.
    void syncNotificationsIfTipChanged(const uint256&) override {}
    void replayMempoolTransactions(Notifications& notifications) override
    {
        // Goes straight to the one listener that asked, even while events are held back. The pool
        // must not change during the loop.
        for (const auto& [txid, tx] : pool) notifications.transactionAddedToMempool(tx);
        // Cleared before it runs, so a replay that it causes itself does not run it again.
        if (after_replay) std::exchange(after_replay, nullptr)();
    }

    // ---- Mining ----

    // Every call asks for a new block, and gets its number for a hash.
    struct MergedMiner final : interfaces::MergedMiner {
        UniValue createAuxBlock(const CScript& payout_script) override
        {
            // Stored first, so the numbers start at 1.
            payouts.push_back(payout_script);
            const std::string number = std::to_string(payouts.size());
            UniValue block = UniValue::Object();
            // Filled up with zeros to 64 digits: the tenth call has 62 zeros and then 10.
            block.Add("hash", std::string(64 - number.size(), '0') + number);
            block.Add("chainid", 86);
            block.Add("previousblockhash", std::string(64, '0'));
            block.Add("coinbasevalue", 50 * COIN);
            block.Add("bits", "207fffff");
            block.Add("height", 1);
            block.Add("_target", std::string(62, '0') + "7f");
            return block;
        }
        bool submitAuxBlock(const std::string& hash, const std::string&) override
        {
            // Noted whether or not it is accepted. The proof that comes with it is ignored.
            submitted.push_back(hash);
            return accepts;
        }

        std::vector<CScript> payouts;
        std::vector<std::string> submitted;
        bool accepts{true};
    } miner;
    interfaces::MergedMiner& mergedMiner() override { return miner; }

    // ---- RPC ----

    std::unique_ptr<interfaces::Handler> registerRpcCommand(const CRPCCommand&) override
    {
        return common::NewCleanupHandler([] {});
    }
    bool isDeprecatedRpcEnabled(const std::string&) override { return true; }
    void runRpcLater(const std::string& name, std::function<void()> function, int64_t) override
    {
        if (!has_timers) throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "No timer handler registered for RPC");
        // The delay is ignored and nothing runs by itself; a test takes the function from here and
        // calls it. A second one of the same name replaces the first, as with a timer that is set
        // anew.
        waiting[name] = std::move(function);
    }
    std::map<std::string, std::function<void()>> waiting;
    bool has_timers{true};

    // ---- Settings ----

    UniValue getEffectiveSetting(const std::string& name) override { return getRwSetting(name.substr(1)); }
    std::vector<UniValue> getEffectiveSettingsList(const std::string& name) override
    {
        const UniValue value = getEffectiveSetting(name);
        // A single value that is not an array gives an empty list, not a list of one.
        return value.IsArray() ? value.get_array() : std::vector<UniValue>{};
    }
    UniValue getRwSetting(const std::string& name) override
    {
        const auto found = settings.find(name);
        return found == settings.end() ? UniValue{} : found->second;
    }
    bool updateRwSetting(const std::string& name, const SettingsUpdate& update) override
    {
        // The update works on a copy, so when it declines, the stored value is unchanged.
        UniValue value = getRwSetting(name);
        if (!update(value)) return false;
        return overwriteRwSetting(name, std::move(value), interfaces::SettingsAction::WRITE);
    }
    bool overwriteRwSetting(const std::string& name, UniValue value, interfaces::SettingsAction) override
    {
        // Null is also the answer for a missing setting, so storing null is the same as removing
        // it.
        if (value.IsNull()) {
            settings.erase(name);
        } else {
            settings[name] = std::move(value);
        }
        return true;
    }
    bool deleteRwSetting(const std::string& name, interfaces::SettingsAction) override
    {
        settings.erase(name);
        return true;
    }

private:
    void ForEachListener(const std::function<void(Notifications&)>& tell)
    {
        // Once holds_events is cleared, a new event goes out at once and overtakes any that still
        // wait.
        if (holds_events) {
            m_held_events.push_back(tell);
        } else {
            TellListeners(tell);
        }
    }
    void TellListeners(const std::function<void(Notifications&)>& tell)
    {
        // A copy, because a listener may detach itself or attach another while it is told. The
        // copy also keeps each one alive to the end of the round, and a new one first hears of the
        // next event.
        const auto listeners = m_listeners;
        for (const std::shared_ptr<Notifications>& listener : listeners) tell(*listener);
    }
    std::optional<uint256> AncestorAt(uint256 hash, int height) const
    {
        // Follows the parents down, also on a branch that is not active. A block counts as its own
        // ancestor at its own height.
        auto block = m_blocks.find(hash);
        while (block != m_blocks.end() && block->second.height > height) {
            block = m_blocks.find(block->second.data.hashPrevBlock);
        }
        // Nothing for an unknown block or one that is lower than the height asked for.
        if (block == m_blocks.end() || block->second.height != height) return {};
        return block->first;
    }
    // No block is without transactions.
    TransactionRef ForeignCoinbase() const
    {
        CMutableTransaction tx;
        // The number in the script gives each of these transactions its own id, where otherwise
        // all would be the same. An empty outpoint is what marks a coinbase.
        tx.vin.emplace_back(COutPoint{}, ScriptFromParts(m_next_nonce));
        tx.vout.resize(1);
        return MakeTransactionRef(std::move(tx));
    }
    bool Fill(const std::optional<uint256>& hash, const FoundBlock& wanted)
    {
        // Without a block, nothing that the caller passed in is touched.
        if (!hash) return false;
        const Block& block = m_blocks.at(*hash);
        if (wanted.m_hash) *wanted.m_hash = *hash;
        if (wanted.m_height) *wanted.m_height = block.height;
        if (wanted.m_time) *wanted.m_time = block.data.nTime;
        if (wanted.m_max_time) *wanted.m_max_time = block.max_time;
        // The median time is not worked out; the latest time takes its place.
        if (wanted.m_mtp_time) *wanted.m_mtp_time = block.max_time;
        if (wanted.m_on_active_chain) *wanted.m_on_active_chain = block.active;
        if (wanted.m_locator) *wanted.m_locator = getLocatorOfBlock(*hash);
        // A successor exists only on the active chain and below the tip. It is filled in the same
        // way and may ask for its own successor in turn.
        if (wanted.m_successor && block.active && block.height + 1 < static_cast<int>(m_active.size())) {
            wanted.m_successor->found = Fill(m_active[block.height + 1], *wanted.m_successor);
        }
        // A block that the disk has lost is still found, but its data comes back empty.
        if (wanted.m_block_data) *wanted.m_block_data = *hash == unreadable ? CBlock{} : block.data;
        wanted.found = true;
        return true;
    }

    // Holds every block ever connected. Entries are never erased, and pointers into them are
    // handed out.
    std::map<uint256, Block> m_blocks;
    // The place in the list is the height.
    std::vector<uint256> m_active;
    std::vector<std::shared_ptr<Notifications>> m_listeners;
    // Oldest first. Each entry is a copy of the function, so it must not refer to anything local
    // to the call that made it.
    std::deque<std::function<void(Notifications&)>> m_held_events;
    uint32_t m_next_nonce{0};
};
