// A wallet hears of payments and blocks late, while it sends, scans and starts anew. However these things
// meet, it must end with the balance that chain and mempool give.
#include "test/unit/wallet/test_wallet.h"
#include "wallet/spend/fee_bumping.h"

#include <algorithm>
#include <iterator>
#include <random>
#include <utility>

namespace wallet {
namespace {

using Transactions = std::vector<TransactionRef>;

// What happens to one wallet, drawn from a seed.
class WalletLife final : public WalletTest
{
public:
    // The submit hook sends what the wallet broadcasts through Submit below, and holds_events
    // keeps notices back until Deliver hands them over. The test's own choices are drawn from
    // m_engine, so a failing seed can be run again.
    explicit WalletLife(unsigned int seed) : m_engine{seed}
    {
        for (int i = 0; i < 3; ++i) own_scripts.push_back(NewChangeScript());
        chain.submit = [this](const TransactionRef& tx) { return Submit(tx); };
        chain.holds_events = true;
    }

    void Live(int steps)
    {
        for (; steps > 0; --steps) Step();
        chain.Deliver(1000);
        ExpectRightBalance("when all is heard");
        // The flush hands the wallet the locator of the tip before the reload. The mempool is
        // asked for only after it, so the second balance rests on what was stored and on what the
        // node says now.
        wallet->stateFlushed(ChainstateRole::NORMAL, chain.getLocatorOfTip());
        ASSERT_TRUE(Reload());
        wallet->SyncWithMempool();
        ExpectRightBalance("after a restart");
    }

private:
    // Google Test leaves TestBody pure virtual. The empty body lets a test create this fixture as
    // a plain object and drive it through Live.
    void TestBody() override {}

    // Draws from 0 to bound - 1, so bound must be at least 1. Once(5) is true in one of five
    // draws.
    int Below(int bound) { return std::uniform_int_distribution{0, bound - 1}(m_engine); }
    bool Once(int in) { return Below(in) == 0; }

    // ---- A node that follows the rules of coins ----

    bool InChain(const uint256& txid) const { return Find(ChainTransactions(), txid) != nullptr; }
    bool InPool(const uint256& txid) const { return chain.pool.contains(txid); }
    Transactions ChainTransactions() const
    {
        Transactions all;
        for (const Transactions& block : blocks) all.insert(all.end(), block.begin(), block.end());
        return all;
    }
    static TransactionRef Find(const Transactions& transactions, const uint256& txid)
    {
        const auto found =
            std::ranges::find(transactions, txid, [](const TransactionRef& tx) { return tx->GetHash(); });
        return found == transactions.end() ? nullptr : *found;
    }
    static bool Spends(const CTransaction& tx, const COutPoint& coin)
    {
        return std::ranges::any_of(tx.vin, [&](const CTxIn& input) { return input.prevout == coin; });
    }
    static TransactionRef SpenderIn(const Transactions& transactions, const COutPoint& coin)
    {
        const auto found =
            std::ranges::find_if(transactions, [&](const TransactionRef& tx) { return Spends(*tx, coin); });
        return found == transactions.end() ? nullptr : *found;
    }
    // Filtering made keeps parents before their children here too.
    Transactions PoolTransactions() const
    {
        Transactions all;
        std::ranges::copy_if(made, std::back_inserter(all),
                             [&](const TransactionRef& tx) { return InPool(tx->GetHash()); });
        return all;
    }
    // Coins of transactions that the test did not make are foreign, and always there.
    bool HasInputs(const CTransaction& tx) const
    {
        // Only a spender in the chain rules a coin out. A rival in the mempool does not, because
        // callers push it out with RemoveRivals. A mined transaction fails here, being the spender
        // of its own inputs.
        return std::ranges::all_of(tx.vin, [&](const CTxIn& input) {
            const uint256& parent = input.prevout.hash;
            const bool exists = !Find(made, parent) || InChain(parent) || InPool(parent);
            return exists && !SpenderIn(ChainTransactions(), input.prevout);
        });
    }
    // Descendants leave first, so that nothing in the mempool spends a coin that is gone. The pool
    // is read anew for each output: a child that spends outputs 0 and 1 is removed at 0 and must
    // not be found again at 1.
    void Remove(const TransactionRef& tx, MemPoolRemovalReason reason)
    {
        for (uint32_t i = 0; i < tx->vout.size(); ++i) {
            if (const TransactionRef child = SpenderIn(PoolTransactions(), {tx->GetHash(), i})) {
                Remove(child, reason);
            }
        }
        chain.RemoveFromMempool(tx, reason);
    }
    void RemoveRivals(const CTransaction& tx, MemPoolRemovalReason reason)
    {
        for (const CTxIn& input : tx.vin) {
            const TransactionRef rival = SpenderIn(PoolTransactions(), input.prevout);
            if (rival && rival->GetHash() != tx.GetHash()) Remove(rival, reason);
        }
    }
    // An empty string means acceptance, other text is the reason for refusal. A payment already in
    // the mempool is accepted before the random refusal is drawn.
    std::string Submit(const TransactionRef& tx)
    {
        if (InPool(tx->GetHash())) return "";
        if (Once(5)) return "fee too low";
        if (InChain(tx->GetHash()) || !HasInputs(*tx)) return "no inputs";
        RemoveRivals(*tx, MemPoolRemovalReason::REPLACED);
        // A second look is needed, since tx may spend an output of a rival, or of a rival's child,
        // that was removed just now.
        if (!HasInputs(*tx)) return "spends what it replaces";
        chain.AddToMempool(tx);
        return "";
    }
    // Mines a payment that the mempool need not know.
    void MineAlone(const TransactionRef& tx)
    {
        // A parent that still waits in the mempool is in no block, so its child cannot be mined
        // alone.
        const bool has_parents =
            std::ranges::none_of(tx->vin, [&](const CTxIn& input) { return InPool(input.prevout.hash); });
        if (has_parents && HasInputs(*tx)) MineBlock({tx});
    }
    void MineBlock(Transactions transactions)
    {
        // A mined payment is erased directly and not through Remove, which would take its children
        // along. They may stay, as their parent is now in the chain. Rivals leave with all their
        // descendants.
        for (const TransactionRef& tx : transactions) {
            chain.pool.erase(tx->GetHash());
            RemoveRivals(*tx, MemPoolRemovalReason::CONFLICT);
        }
        blocks.push_back(transactions);
        chain.Connect(std::move(transactions));
    }
    void DisconnectBlocks(int count)
    {
        Transactions returned;
        for (; count > 0 && !blocks.empty(); --count) {
            // Blocks come off from the tip, so each goes in front of those taken before: first B,
            // then A gives A, B, and parents stay ahead of children.
            returned.insert(returned.begin(), blocks.back().begin(), blocks.back().end());
            blocks.pop_back();
            chain.DisconnectTip();
        }
        // A rival mined at this point keeps the returned payment out, because HasInputs then finds
        // its coin spent.
        if (Once(2)) MineAlone(OtherPaymentLike(returned));
        for (const TransactionRef& tx : returned) {
            // One in five does not come back. Its returned children come later in the list and
            // fail HasInputs in turn.
            if (InChain(tx->GetHash()) || !HasInputs(*tx) || Once(5)) continue;
            RemoveRivals(*tx, MemPoolRemovalReason::REPLACED);
            chain.AddToMempool(tx);
        }
        // Payments built on a returned one may have been in the mempool all along and lose their
        // parent here. Each removal can take descendants with it, so the pool is read again until
        // no payment lacks its inputs.
        for (bool all_stay = false; !all_stay;) {
            const Transactions pool = PoolTransactions();
            const auto orphan =
                std::ranges::find_if(pool, [&](const TransactionRef& tx) { return !HasInputs(*tx); });
            all_stay = orphan == pool.end();
            if (!all_stay) Remove(*orphan, MemPoolRemovalReason::REORG);
        }
    }

    // ---- What happens ----

    TransactionRef Make(const std::vector<COutPoint>& inputs, CAmount to_others, CAmount to_wallet)
    {
        CMutableTransaction tx{*Pay(inputs, {})};
        // This sequence number signals replaceability under BIP 125.
        for (CTxIn& input : tx.vin) input.nSequence = 0xfffffffd;
        if (to_others > 0) tx.vout.emplace_back(to_others * COIN, foreign);
        if (to_wallet > 0) tx.vout.emplace_back(to_wallet * COIN, own_scripts[Below(3)]);
        // The running number tells apart payments with the same inputs and outputs, which would
        // otherwise share a txid and be confused by Find.
        tx.nLockTime = static_cast<uint32_t>(made.size());
        made.push_back(MakeTransactionRef(std::move(tx)));
        return made.back();
    }
    CAmount ValueOf(const COutPoint& coin) const
    {
        const TransactionRef tx = Find(made, coin.hash);
        // Values are in whole coins. A coin from outside made counts as 5.
        return tx ? tx->vout.at(coin.n).nValue / COIN : 5;
    }
    TransactionRef MakePayment(const std::vector<COutPoint>& inputs)
    {
        // The whole sum goes out again, without a fee. Of 5 coins, 0 to 4 are change, so others
        // get at least 1 and there is always an output. Inputs must not be empty, or Below would
        // get a bound of 0.
        CAmount value = 0;
        for (const COutPoint& input : inputs) value += ValueOf(input);
        const CAmount change = Below(static_cast<int>(value));
        return Make(inputs, value - change, change);
    }
    // Somebody else, or another copy of this wallet, spends the same coin.
    TransactionRef OtherPaymentLike(const Transactions& payments)
    {
        if (payments.empty()) return Make({}, 0, 5);
        const CTransaction& payment = *payments[Below(static_cast<int>(payments.size()))];
        // One shared input is enough to make the two payments rivals.
        return MakePayment({payment.vin[Below(static_cast<int>(payment.vin.size()))].prevout});
    }
    std::vector<COutPoint> AvailableCoins()
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        std::vector<COutPoint> coins;
        for (const TransactionRef& tx : made) {
            const CWalletTx* wtx = wallet->GetWalletTx(tx->GetHash());
            if (!wtx || !IsTxTrusted(*wallet, *wtx)) continue;
            for (uint32_t i = 0; i < tx->vout.size(); ++i) {
                const COutPoint coin{tx->GetHash(), i};
                if (wallet->IsMineOutput(tx->vout[i]) != ISMINE_NO && !wallet->IsOutputSpent(coin)) {
                    coins.push_back(coin);
                }
            }
        }
        // The coins stand in the order of made until now; shuffling lets callers take the first
        // ones as a random choice.
        std::ranges::shuffle(coins, m_engine);
        return coins;
    }
    void SendPayment()
    {
        std::vector<COutPoint> coins = AvailableCoins();
        if (coins.empty()) return;
        coins.resize(std::min<size_t>(coins.size(), 1 + Below(3)));
        // Submit may refuse the payment. If the wallet keeps it waiting, IsSpent still counts its
        // inputs as spent.
        wallet->CommitTransaction(MakePayment(coins), {}, {});
    }
    void BumpPayment()
    {
        const Transactions pool = PoolTransactions();
        if (pool.empty()) return;
        const TransactionRef old = pool[Below(static_cast<int>(pool.size()))];
        std::vector<COutPoint> inputs;
        for (const CTxIn& input : old->vin) inputs.push_back(input.prevout);
        if (const auto more = AvailableCoins(); !more.empty() && Once(2)) {
            // A replacement must not spend the change of the payment it replaces. Change further
            // down the line is caught by Submit.
            if (more[0].hash != old->GetHash()) inputs.push_back(more[0]);
        }
        std::vector<bilingual_str> errors;
        uint256 txid;
        const auto result = feebumper::CommitBumpTransaction(
            *wallet, old->GetHash(), CMutableTransaction{*MakePayment(inputs)}, errors, txid);
        // Failure is allowed, since the old payment may be a stranger's or Submit may refuse.
        // Success, however, must mean that the replacement is in the mempool.
        EXPECT_TRUE(result != feebumper::BumpResult::Ok || InPool(txid));
    }
    void AbandonPayment()
    {
        if (made.empty()) return;
        // The choice may fall on a payment that is mined or unknown to the wallet, so the answer
        // is not checked.
        wallet->AbandonTransaction(made[Below(static_cast<int>(made.size()))]->GetHash());
    }
    void MineSomePayments()
    {
        Transactions mined;
        for (const TransactionRef& tx : made) { // parents first
            // With A and its child B both in the mempool, B can join the block only if A was drawn
            // before it.
            const bool has_parents = std::ranges::all_of(tx->vin, [&](const CTxIn& input) {
                return !InPool(input.prevout.hash) || Find(mined, input.prevout.hash);
            });
            if (InPool(tx->GetHash()) && has_parents && Once(2)) mined.push_back(tx);
        }
        MineBlock(std::move(mined));
    }
    void ScanAgain()
    {
        RescanReserver reserver{*wallet};
        if (reserver.tryReserve()) wallet->RescanFromTime(0, reserver, /*update=*/true);
    }
    void Step()
    {
        const Transactions pool = PoolTransactions();
        switch (Below(13)) {
        case 0:
        case 1: Submit(Make({}, Below(2), 5)); break;
        case 2:
        case 3: SendPayment(); break;
        case 4: BumpPayment(); break;
        case 5: Submit(OtherPaymentLike(pool)); break;
        case 6: MineSomePayments(); break;
        case 7: MineAlone(OtherPaymentLike(pool)); break;
        case 8: DisconnectBlocks(1 + Below(3)); break;
        case 9:
            if (!pool.empty()) Remove(pool[0], MemPoolRemovalReason::EXPIRY);
            break;
        case 10: AbandonPayment(); break;
        case 12:
            OfferWaiting();
            ExpectSentCoinsAreSpent();
            break;
        case 11:
            if (!Once(3)) break;
            // The hook lets up to three further steps happen during the scan or sync. It is
            // cleared afterwards, so that the last sync in Live changes nothing in chain or
            // mempool.
            chain.after_replay = [this] {
                for (int steps = Below(4); steps > 0; --steps) Step();
            };
            Once(2) ? ScanAgain() : wallet->SyncWithMempool();
            chain.after_replay = nullptr;
            break;
        }
        // At most 4 is passed after each step, so the wallet can fall behind the node.
        chain.Deliver(Below(5));
    }

    // ---- What the wallet must say ----

    // Even before it hears of what they replaced.
    void ExpectSentCoinsAreSpent()
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        for (const TransactionRef& tx : PoolTransactions()) {
            const CWalletTx* wtx = wallet->GetWalletTx(tx->GetHash());
            // The wallet may not have heard yet that the payment entered the mempool; nothing is
            // expected of it until then.
            if (!wtx || !wtx->InMempool()) continue;
            for (const CTxIn& input : tx->vin) EXPECT_TRUE(wallet->IsOutputSpent(input.prevout));
        }
    }

    // Tells whether a payment can still confirm. One that waits is dead once chain or mempool
    // spends one of its inputs, or once a parent is dead: if a rival of A is mined, A's child B
    // dies with it. The recursion ends because parents are made before children.
    bool IsAlive(const uint256& txid)
    {
        const TransactionRef tx = Find(made, txid);
        if (!tx || InChain(txid) || InPool(txid)) return true;
        return std::ranges::all_of(tx->vin, [&](const CTxIn& input) {
            return !SpenderIn(ChainTransactions(), input.prevout) &&
                   !SpenderIn(PoolTransactions(), input.prevout) && IsAlive(input.prevout.hash);
        });
    }
    // Spenders in chain or mempool count whether the wallet knows them or not. A waiting one
    // counts only if the wallet holds it, has not abandoned it and it is alive. The caller holds
    // the wallet mutex.
    bool IsSpent(const COutPoint& coin)
    {
        return std::ranges::any_of(made, [&](const TransactionRef& tx) {
            const uint256& txid = tx->GetHash();
            if (!Spends(*tx, coin)) return false;
            if (InChain(txid) || InPool(txid)) return true;
            const CWalletTx* wtx = wallet->GetWalletTx(txid);
            return wtx && !wtx->IsAbandoned() && IsAlive(txid);
        });
    }
    // A mempool payment is trusted only if each input spends an output of the wallet from a
    // trusted parent. Money from a foreign coin therefore stays pending until mined, while change
    // from a mined coin is trusted at once.
    bool IsTrusted(const uint256& txid)
    {
        if (InChain(txid)) return true;
        const TransactionRef tx = Find(PoolTransactions(), txid);
        return tx && std::ranges::all_of(tx->vin, [&](const CTxIn& input) {
                   const TransactionRef parent = Find(made, input.prevout.hash);
                   return parent && wallet->IsMineOutput(parent->vout[input.prevout.n]) != ISMINE_NO &&
                          IsTrusted(input.prevout.hash);
               });
    }
    void ExpectRightBalance(const std::string& when)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        CAmount trusted = 0;
        CAmount pending = 0;
        for (const TransactionRef& tx : made) {
            const uint256& txid = tx->GetHash();
            // Outputs of a waiting payment count nowhere, although its inputs count as spent.
            if (!InChain(txid) && !InPool(txid)) continue;
            for (uint32_t i = 0; i < tx->vout.size(); ++i) {
                if (wallet->IsMineOutput(tx->vout[i]) == ISMINE_NO || IsSpent({txid, i})) continue;
                (IsTrusted(txid) ? trusted : pending) += tx->vout[i].nValue / COIN;
            }
        }
        EXPECT_EQ(Trusted(), trusted) << when;
        EXPECT_EQ(Pending(), pending) << when;
    }

    std::vector<CScript> own_scripts;
    // Mirrors the chain with the tip last, so it must change together with Connect and
    // DisconnectTip.
    std::vector<Transactions> blocks;
    Transactions made; // parents first
    std::mt19937 m_engine;
};

TEST(EventOrder, TheBalanceIsRightWhateverComesFirst)
{
    for (unsigned int seed = 0; seed < 100; ++seed) {
        SCOPED_TRACE(seed);
        // A failed assertion in Live leaves only that call; the next seed still runs with a new
        // wallet.
        WalletLife{seed}.Live(/*steps=*/30);
    }
}

} // namespace
} // namespace wallet
