/*
 * Gathers the wallet's spendable outputs into lists by output type, and checks inputs against the
 * chain before they are paid with. CoinCollector walks the transactions once: it judges a
 * transaction as a whole, then each output, and remembers what it finds out per script. When a fee
 * rate is given, a completed walk ends by charging unconfirmed coins for their ancestors. The
 * results hold shared coins, which DivideByOwner sorts by vault and Flatten copies.
 * ListCoinsByDestination uses the same walk with looser conditions and puts change under the
 * address that was first paid.
 */
#include "wallet/spend/available_coins.h"

#include "script/templates.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "wallet/balances.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/signed_size.h"
#include "wallet/time_locks.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>

namespace wallet {

// Sums face values. Bump fees may still change a coin's effective value after it is added, so that
// sum is left to UsableValue.
void CoinsByType::Add(OutputType type, const CoinRef& coin)
{
    total_value += coin->txout.nValue;
    by_type[type].push_back(coin);
}

// Changes the order within each type; no coin moves to another type.
void CoinsByType::Shuffle(FastRandomGenerator& random)
{
    for (auto& [type, coins] : by_type) ::Shuffle(coins.begin(), coins.end(), random);
}

std::vector<COutput> CoinsByType::Flatten() const
{
    std::vector<COutput> all;
    all.reserve(Count());
    for (const auto& [type, coins] : by_type) {
        for (const CoinRef& coin : coins) all.push_back(*coin);
    }
    return all;
}

size_t CoinsByType::Count() const
{
    size_t count = 0;
    for (const auto& [type, coins] : by_type) count += coins.size();
    return count;
}

// A coin that costs more than it brings counts as zero, since a selection can leave it out:
// effective values of 900 and -50 give 900, not 850.
CAmount CoinsByType::UsableValue() const
{
    CAmount usable = 0;
    for (const auto& [type, coins] : by_type) {
        for (const CoinRef& coin : coins) usable += std::max<CAmount>(coin->EffectiveValue(), 0);
    }
    return usable;
}

// The parts refer to the same coins as the input, so a change to a coin shows in both. Coins
// without a vault share the key nullopt.
CoinsByOwner DivideByOwner(const CoinsByType& coins)
{
    CoinsByOwner divided;
    for (const auto& [type, coins_of_type] : coins.by_type) {
        for (const CoinRef& coin : coins_of_type) divided[coin->vault].Add(type, coin);
    }
    return divided;
}

namespace {

// The P2SH wrapping makes a difference to version 0 witness programs alone. Templates that are not
// listed give UNKNOWN, even as the redeem script of a P2SH output.
OutputType TypeOfTemplate(ScriptTemplateType type, bool from_p2sh)
{
    switch (type) {
    case ScriptTemplateType::WITNESS_V1_TAPROOT: return OutputType::BECH32M;
    case ScriptTemplateType::WITNESS_V0_KEYHASH:
    case ScriptTemplateType::WITNESS_V0_SCRIPTHASH:
        return from_p2sh ? OutputType::P2SH_SEGWIT : OutputType::BECH32;
    case ScriptTemplateType::PUBKEYHASH:
    case ScriptTemplateType::SCRIPTHASH: return OutputType::LEGACY;
    default: return OutputType::UNKNOWN;
    }
}

// One walk over the wallet's transactions.
class CoinCollector
{
public:
    // Keeps a reference to the query and the pointer to the coin control, so both must outlive the
    // collector. Without coin control, default settings decide about used addresses.
    CoinCollector(const CWallet& wallet, const CoinControlSettings* coin_control,
                  const std::optional<CFeeRatePerKvB>& fee_rate, const CoinQuery& query)
        : m_wallet{wallet}, m_coin_control{coin_control}, m_fee_rate{fee_rate}, m_query{query},
          m_skip_used{SkipsUsedAddresses(wallet, coin_control ? *coin_control : CoinControlSettings{})},
          m_has_selected{coin_control && coin_control->HasSelected()}
    {
    }

    // Moves the coins out at the end, so a collector is good for one call.
    CoinsByType Collect()
    {
        const CWallet::TxMap& transactions = m_wallet.Transactions();
        for (auto next = transactions.begin(); next != transactions.end();) {
            const CWalletTx& wtx = next->second;
            // The iterator moves on before the current transaction is judged, so that the next one
            // can be announced early. The reference to the current one stays valid because the
            // walk does not change the map.
            if (++next != transactions.end()) next->second.FetchAhead();
            if (const auto origin = Judge(wtx)) {
                // Whoever asked for just so many coins does without their ancestors' fees.
                if (!CollectOutputs(wtx, *origin)) return std::move(m_coins);
            }
        }
        if (m_fee_rate) ApplyBumpFees();
        return std::move(m_coins);
    }

private:
    // What all outputs of a transaction share.
    struct Origin {
        // Zero for a transaction in the mempool; Judge lets no negative depth through.
        int depth;
        // False only if the coin control allows unsafe coins, as Judge drops the transaction
        // otherwise.
        bool safe;
        bool from_me;
    };
    // What all outputs to a script of the wallet share.
    struct ScriptFacts {
        // Set by FactsOf after FindFacts has filled in the rest.
        IsMineResult mine{ISMINE_NO};
        // Negative charged bytes mean that the input cannot be solved.
        InputSize size;
        OutputType type{OutputType::UNKNOWN};
        bool is_p2qr{false};
        // The witness program of a P2QR multisig script; empty for other scripts.
        std::optional<uint256> vault;
    };

    // Nothing means that no output of the transaction is to be looked at, which spares the lookups
    // per output.
    std::optional<Origin> Judge(const CWalletTx& wtx)
    {
        if (!m_query.include_immature_coinbase && m_wallet.IsImmatureCoinbaseTx(wtx)) return std::nullopt;
        const int depth = m_wallet.TxDepthInMainChain(wtx);
        // A negative depth stands for a conflict with a transaction in the chain. One without
        // confirmations must be in the mempool, or its outputs could not be spent now.
        if (depth < 0 || (depth == 0 && !wtx.InMempool())) return std::nullopt;
        if (depth < MinDepth() || depth > MaxDepth()) return std::nullopt;

        // Of two payments that replace each other, either may be mined.
        const bool may_vanish = depth == 0 && (wtx.mapValue.contains("replaces_txid") ||
                                               wtx.mapValue.contains("replaced_by_txid"));
        // The set lives as long as the walk, so that what is learned about parents of one
        // transaction can serve the next.
        const bool safe = TxIsTrustedWithParents(m_wallet, wtx, m_trusted_parents) && !may_vanish;
        if (!safe && !(m_coin_control && m_coin_control->m_allow_unsafe)) return std::nullopt;
        return Origin{depth, safe, CachedTxIsFromMe(m_wallet, wtx, OWNED_ANYHOW)};
    }

    // Both bounds are inclusive. Without coin control, unconfirmed coins pass with a minimum of 0.
    int MinDepth() const { return m_coin_control ? m_coin_control->m_min_confirmations : 0; }
    int MaxDepth() const { return m_coin_control ? m_coin_control->m_max_confirmations : 9'999'999; }

    // False when there are enough coins.
    bool CollectOutputs(const CWalletTx& wtx, const Origin& origin)
    {
        const std::vector<CTxOut>& outputs = wtx.tx->vout;
        for (uint32_t i = 0; i < outputs.size(); ++i) {
            const COutPoint outpoint{wtx.GetHash(), i};
            const CTxOut& output = outputs[i];
            // Comes before the script is examined, so that outputs ruled out by value, choice,
            // lock or spending cost no ownership lookup.
            if (!IsWanted(outpoint, output)) continue;
            const ScriptFacts* known_facts = FactsOf(output);
            if (!known_facts || m_time_locks.StateOf(output.scriptPubKey) == TimeLock::Closed) continue;
            if (m_skip_used && m_wallet.IsUsedDestinationScript(output.scriptPubKey)) continue;

            const ScriptFacts& facts = *known_facts;
            const IsMineResult mine = facts.mine;
            // The same sign that FindFacts sets with PlainInputSize(-1).
            const bool solvable = facts.size.charged_bytes >= 0;
            // A watched script counts as spendable when the caller allows it and its input size is
            // known. For P2QR, watching is not enough.
            const bool spendable = (mine & ISMINE_SPENDABLE) || (!facts.is_p2qr && (mine & ISMINE_WATCHED) &&
                                                                 WatchOnlyAllowed() && solvable);
            if (!spendable && m_query.spendable_only) continue;
            if (m_query.payable_only && !(facts.is_p2qr && spendable)) continue;
            // While the wallet is searching old blocks, its own record of spent outputs may lag
            // behind the chain. Unconfirmed outputs need no such check: no block can spend what is
            // not in a block yet.
            if (m_is_searching && origin.depth > 0 && IsSpentInChain(outpoint)) continue;

            const auto coin =
                std::make_shared<COutput>(outpoint, output, origin.depth, facts.size, spendable, solvable,
                                          origin.safe, wtx.EffectiveTime(), origin.from_me, m_fee_rate);
            coin->vault = facts.vault;
            m_coins.Add(facts.type, coin);
            ++m_count;
            // Tested after adding, so the coin that reaches the limit is kept. With a minimum sum
            // of 100,000, coins of 60,000 and 50,000 end the walk at 110,000.
            if (HasEnough()) return false;
        }
        return true;
    }

    bool WatchOnlyAllowed() const { return m_coin_control && m_coin_control->m_allow_watch_only; }

    // Both value limits are inclusive.
    bool IsWanted(const COutPoint& outpoint, const CTxOut& output) const
    {
        if (output.nValue < m_query.min_value || output.nValue > m_query.max_value) return false;
        // Chosen inputs come in through LoadPresetInputs; offering them here again would count
        // them twice. The flag also guards against a null coin control.
        if (m_has_selected && m_coin_control->FindInput(outpoint)) return false;
        if (m_query.skip_locked && m_wallet.IsOutputLocked(outpoint)) return false;
        return !m_wallet.IsOutputSpent(outpoint);
    }

    // Maybe in a block that the wallet's search has yet to read. Nobody would take the payment.
    bool IsSpentInChain(const COutPoint& outpoint) const
    {
        std::map<COutPoint, UnspentCoin> coins;
        // Creating the entry is the question: lookUpCoins answers for the keys that are in the
        // map.
        coins[outpoint];
        m_wallet.chain().lookUpCoins(coins);
        return coins[outpoint].IsSpent();
    }

    // Compares face values. MAX_MONEY_AMOUNT as the sum and 0 as the count each mean no limit.
    bool HasEnough() const
    {
        if (m_query.min_sum_value != MAX_MONEY_AMOUNT && m_coins.total_value >= m_query.min_sum_value) {
            return true;
        }
        return m_query.max_count > 0 && m_count >= m_query.max_count;
    }

    // Null for a script that is not the wallet's.
    const ScriptFacts* FactsOf(const CTxOut& output)
    {
        // The key points into the wallet's transaction instead of copying the script, so the
        // transactions must stay in place during the walk.
        const std::string_view script{reinterpret_cast<const char*>(output.scriptPubKey.data()),
                                      output.scriptPubKey.size()};
        const auto found = m_facts.find(script);
        if (found != m_facts.end()) return &found->second;
        const IsMineResult mine = OwnershipOfMoney(m_wallet, output);
        // Strangers' scripts are not stored. That keeps the keys to the wallet's own scripts, at
        // the price of asking again when such a script returns.
        if (mine == ISMINE_NO) return nullptr;
        // Pointers to elements of an unordered_map survive later insertions, so callers may hold
        // the result while the cache grows.
        ScriptFacts& facts = m_facts[script] = FindFacts(output);
        facts.mine = mine;
        return &facts;
    }

    // P2QR scripts are handled first and keep the type UNKNOWN. For others the template gives the
    // type, and P2SH needs a look at the redeem script.
    ScriptFacts FindFacts(const CTxOut& output) const
    {
        ScriptFacts facts;
        if (const auto info = m_wallet.GetP2QRSpendInfo(output.scriptPubKey)) {
            facts.size = SignedInputSize(*info);
            facts.is_p2qr = true;
            if (info->multisig) facts.vault = info->program;
            return facts;
        }
        const auto provider = m_wallet.GetSolvingProvider(output.scriptPubKey);
        facts.size = PlainInputSize(
            MaxSignedInputVsize(output, provider.get(), m_wallet.SignersGrindLowR(), m_coin_control));
        std::vector<std::vector<unsigned char>> solutions;
        const ScriptTemplateType type = MatchScriptTemplate(output.scriptPubKey, solutions);
        if (type != ScriptTemplateType::SCRIPTHASH) {
            facts.type = TypeOfTemplate(type, /*from_p2sh=*/false);
            return facts;
        }
        CScript redeem_script;
        // For P2SH the first solution is the script's hash. Without the redeem script nobody can
        // tell what is wrapped, so the coin is marked unsolvable and filed under LEGACY.
        if (!provider || !provider->LookupScript(ScriptId{Blob160{solutions[0]}}, redeem_script)) {
            facts.size = PlainInputSize(-1);
            facts.type = OutputType::LEGACY;
            return facts;
        }
        // A wrapped WITNESS_V0_KEYHASH, for example, becomes P2SH_SEGWIT, while a wrapped
        // PUBKEYHASH stays LEGACY.
        facts.type = TypeOfTemplate(MatchScriptTemplate(redeem_script), /*from_p2sh=*/true);
        return facts;
    }

    void ApplyBumpFees()
    {
        // Confirmed coins have no ancestors to pay for.
        std::vector<COutPoint> unconfirmed;
        // Collects the outpoints first, so that one request to the node covers all of them.
        for (const auto& [type, coins] : m_coins.by_type) {
            for (const CoinRef& coin : coins) {
                if (coin->depth == 0) unconfirmed.push_back(coin->outpoint);
            }
        }
        if (unconfirmed.empty()) return;
        const auto bump_fees = m_wallet.chain().bumpFeesPerOutpoint(unconfirmed, *m_fee_rate);
        for (auto& [type, coins] : m_coins.by_type) {
            for (const CoinRef& coin : coins) {
                // Too many relatives: whoever chooses the coin hears of it.
                const auto found = bump_fees.find(coin->outpoint);
                if (found != bump_fees.end()) coin->ApplyAncestorBumpFee(found->second);
            }
        }
    }

    const CWallet& m_wallet;
    const CoinControlSettings* const m_coin_control;
    const std::optional<CFeeRatePerKvB> m_fee_rate;
    const CoinQuery& m_query;
    const bool m_skip_used;
    const bool m_has_selected;
    // Read once, so the whole walk follows one answer. Members are initialized in the order of
    // declaration: m_wallet must stay above this and m_time_locks.
    const bool m_is_searching{m_wallet.Scan().scanning};

    CoinsByType m_coins;
    // Spares HasEnough a sum over the types after each coin.
    uint64_t m_count{0};
    std::set<uint256> m_trusted_parents;
    TimeLocks m_time_locks{m_wallet};
    // By scripts of the wallet's transactions. Nobody else can make up scripts that the wallet owns.
    std::unordered_map<std::string_view, ScriptFacts> m_facts;
};

} // namespace

// Without the wallet's flag the setting has no effect; with it, a setting left open means yes.
bool SkipsUsedAddresses(const CWallet& wallet, const CoinControlSettings& coin_control)
{
    return wallet.IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE) &&
           coin_control.m_skip_used_addresses.value_or(true);
}

CoinsByType CollectAvailableCoins(const CWallet& wallet, const CoinControlSettings* coin_control,
                                  const std::optional<CFeeRatePerKvB>& fee_rate, const CoinQuery& query)
{
    return CoinCollector{wallet, coin_control, fee_rate, query}.Collect();
}

// Coins that cannot be spent are included and marked as such. Without a fee rate, no bump fees are
// applied.
CoinsByType CollectListableCoins(const CWallet& wallet, const CoinControlSettings* coin_control,
                                 CoinQuery query)
{
    query.spendable_only = false;
    return CollectAvailableCoins(wallet, coin_control, std::nullopt, query);
}

// Follows change back to the payment it came from. If a payment to A was spent by B, and B's
// change by C, the change of C leads through B's change to the output that paid A. The outpoint
// must belong to a wallet transaction, and the result refers to data inside the wallet.
const CTxOut& FindNonChangeParentOutput(const CWallet& wallet, const COutPoint& outpoint)
{
    const CWalletTx* wtx = wallet.GetWalletTx(outpoint.hash);
    FATAL_CHECK(wtx);
    const CTxOut* output = &wtx->tx->vout.at(outpoint.n);
    // Goes by the first input alone. The test for empty inputs must come first, because vin[0] is
    // read below.
    while (!wtx->tx->vin.empty() && IsChangeOfPayment(wallet, wtx->tx->vin, *output)) {
        const COutPoint& parent = wtx->tx->vin[0].prevout;
        const CWalletTx* parent_wtx = wallet.GetWalletTx(parent.hash);
        // When the trail leaves the wallet, the last output found is the answer.
        if (!parent_wtx || parent.n >= parent_wtx->tx->vout.size()) break;
        const CTxOut& parent_output = parent_wtx->tx->vout[parent.n];
        if (wallet.IsMineOutput(parent_output) == ISMINE_NO) break;
        wtx = parent_wtx;
        output = &parent_output;
    }
    return *output;
}

std::map<TxDestination, std::vector<COutput>> ListCoinsByDestination(const CWallet& wallet)
{
    const bool without_keys = wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    CoinControlSettings coin_control;
    coin_control.m_allow_watch_only = without_keys && wallet.LegacyKeyManager();
    // A listing shows coins on used addresses, and locked ones as well through skip_locked below.
    coin_control.m_skip_used_addresses = false;

    std::map<TxDestination, std::vector<COutput>> coins;
    for (COutput& coin : CollectListableCoins(wallet, &coin_control, {.skip_locked = false}).Flatten()) {
        // Coins of a vault can be chosen although other signers must approve.
        const bool has_key = wallet.IsMineOutput(coin.txout) == ISMINE_SPENDABLE;
        // Coins without a key are listed only in a wallet that holds no private keys, and then
        // only if they can be solved.
        if (!has_key && !(without_keys && coin.solvable)) continue;
        TxDestination destination;
        if (!DestinationFromScript(FindNonChangeParentOutput(wallet, coin.outpoint).scriptPubKey,
                                   destination)) {
            // A bare public key has no address of its own, yet the failed call still leaves the
            // key in the destination. Such coins go under the hash of that key.
            const auto* pubkey = std::get_if<PubKeyDestination>(&destination);
            if (!pubkey) continue;
            destination = PKHash{pubkey->pubkey};
        }
        coins[destination].push_back(std::move(coin));
    }
    return coins;
}

namespace {

// Or an event of the chain is on its way.
bool KnowsLatestBlock(const CWallet& wallet)
{
    // Written by findBlock through the reference, so it must not be read before that call; the
    // order of the && below sees to it. A last block that has left the active chain counts as not
    // the latest.
    bool is_active = false;
    const FoundBlock next;
    return wallet.chain().findBlock(wallet.GetLastBlockHash(),
                                    FoundBlock().onActiveChain(is_active).successor(next)) &&
           is_active && !next.found;
}

} // namespace

// Catches coins that the wallet still takes for unspent although the chain has spent them.
// Repeated inputs collapse into one lookup, and the first bad outpoint in map order is reported.
util::Outcome<void> CheckCoinsAreLeft(const CWallet& wallet, const std::vector<CTxIn>& inputs)
{
    std::map<COutPoint, UnspentCoin> coins;
    for (const CTxIn& input : inputs) coins[input.prevout];
    wallet.chain().lookUpCoins(coins);
    for (const auto& [outpoint, coin] : coins) {
        const CWalletTx* origin = wallet.GetWalletTx(outpoint.hash);
        // Unconfirmed coins and those from outside the wallet are passed over, whatever the chain
        // says of them.
        if (!coin.IsSpent() || !origin || wallet.TxDepthInMainChain(*origin) <= 0) continue;
        // Tells a wallet that is merely behind, where trying again helps, from one that knows the
        // latest block but has missed an earlier one, where only a rescan does.
        if (!KnowsLatestBlock(wallet)) {
            return TranslatedLiteralToBilingual(
                Tr("A new block has just changed the wallet's coins. Please try again."));
        }
        return tinyformat::formatBilingual(
            Tr("The coin %s:%d was spent in a block that the wallet has not read, maybe because a search for "
               "old coins was ended early. Run rescanblockchain to its end, and pay again."),
            outpoint.hash.GetHex(), outpoint.n);
    }
    return {};
}

} // namespace wallet
