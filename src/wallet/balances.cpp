/*
 * Works out what transactions and the whole wallet are worth, and which addresses belong together.
 * Amounts start at single inputs and outputs, go through a range-checked sum and are partly cached
 * on the transaction, where the wallet's balance finds them. Debits and credits go by the wallet's
 * plain answer on ownership; available and immature money also asks whether the signers here
 * suffice. Unconfirmed money counts by trust, followed back through its parents. Functions that
 * take the mutex call others that take it too, so it has to be recursive.
 */
#include "wallet/balances.h"

#include "script/descriptor/descriptor.h"
#include "script/p2qr_scripts.h"
#include "script/templates.h"
#include "wallet/time_locks.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>

namespace wallet {
namespace {

constexpr const char* OUT_OF_RANGE = ": value out of range";

// Sums up money, of which there is a limit.
class MoneySum
{
public:
    explicit MoneySum(std::string name) : m_name{std::move(name)} {}

    void Add(CAmount amount)
    {
        // The amount is tested by itself first, so the addition joins two values within the money
        // range and cannot overflow. On a throw m_sum is left as it was.
        if (!MoneyRange(amount) || !MoneyRange(m_sum + amount))
            throw std::runtime_error{m_name + OUT_OF_RANGE};
        m_sum += amount;
    }
    CAmount Get() const { return m_sum; }

private:
    std::string m_name;
    CAmount m_sum{0};
};

// The output that an input spends, when its transaction is the wallet's.
const CTxOut* SpentOutput(const CWallet& wallet, const CTxIn& input)
{
    const CWalletTx* spent = wallet.GetWalletTx(input.prevout.hash);
    // The index comes from the spending input, so it is checked against the outputs that exist.
    // The pointer reaches into the wallet's own transaction and must not outlive it.
    return spent && input.prevout.n < spent->tx->vout.size() ? &spent->tx->vout[input.prevout.n] : nullptr;
}

// The script that decides who can spend the output: itself or the one behind its hash, if the wallet has it.
CScript DecidingScript(const CWallet& wallet, const CScript& output_script)
{
    Blob160 hash;
    CScript script;
    // Other outputs decide for themselves. Behind a script hash the result stays empty if the
    // wallet has no provider for it, and an empty script is no multisig, so the caller then knows
    // of no signers.
    if (!ExtractP2SHHash(output_script, hash)) return output_script;
    const auto provider = wallet.GetSolvingProvider(output_script);
    if (provider) provider->LookupScript(ScriptId{hash}, script);
    return script;
}

// Of classic scripts with several keys. Descriptors own them whoever has the keys; the older managers own
// only what they have all keys for.
std::optional<VaultSigners> MultisigSignersOf(const CWallet& wallet, const CScript& output_script)
{
    std::vector<std::vector<unsigned char>> solutions;
    const CScript script = DecidingScript(wallet, output_script);
    if (MatchScriptTemplate(script, solutions) != ScriptTemplateType::MULTISIG) return {};

    std::set<CKeyID> with_private_key;
    std::vector<std::vector<CKeyID>> keys_of_descriptors;
    for (const ScriptPubKeyMan* manager : wallet.KeyManagersForScript(output_script)) {
        const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager);
        if (!descriptor_manager) continue;
        std::vector<CPubKey> pubkeys;
        std::vector<ExtPubKey> xpubs;
        descriptor_manager->CopyWalletDescriptor().descriptor->CollectRootKeys(pubkeys, xpubs);
        // An extended key counts as one signer, by its root public key and not by the keys derived
        // from it.
        for (const ExtPubKey& xpub : xpubs) pubkeys.push_back(xpub.pubkey);
        std::vector<CKeyID>& ids = keys_of_descriptors.emplace_back();
        for (const CPubKey& pubkey : pubkeys) {
            ids.push_back(pubkey.ComputeKeyId());
            // One set serves all descriptors of the script: it must be complete before the unknown
            // keys are counted, since a key missing in one manager may be held by another.
            if (descriptor_manager->HasPrivateKeyFor(ids.back())) with_private_key.insert(ids.back());
        }
    }
    // The first and the last item are the numbers of signatures and of keys.
    const auto keys = static_cast<int>(solutions.size()) - 2;
    // Descriptors of the same script may name its keys differently; the one counts that knows most of them.
    int others = keys_of_descriptors.empty() ? 0 : keys;
    // Starts from all keys being foreign and takes the lowest count of unknown ones. Without
    // descriptor managers it starts from 0 and stays there.
    for (const std::vector<CKeyID>& ids : keys_of_descriptors) {
        const auto unknown =
            std::ranges::count_if(ids, [&](const CKeyID& id) { return !with_private_key.contains(id); });
        others = std::min(others, static_cast<int>(unknown));
    }
    // For 2 of 3 keys there are five solutions, so keys is 3. If one descriptor names three keys
    // and one of them has its private key here, two are unknown: required 2, own 1, others 2.
    return VaultSigners{.required = solutions.front().front(), .own = keys - others, .others = others};
}

std::optional<VaultSigners> SignersOf(const CWallet& wallet, const CTxOut& output)
{
    const QuorvaneP2QRScriptPubKeyMan* manager = wallet.P2QRKeyManager();
    // The P2QR manager has the last word on its outputs: even if it names no signers, they are not
    // tried as classic multisig.
    if (manager && manager->IsMine(output.scriptPubKey) != ISMINE_NO) {
        return manager->VaultSignersOf(output.scriptPubKey);
    }
    // Without private keys a wallet stands for signers elsewhere.
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return {};
    return MultisigSignersOf(wallet, output.scriptPubKey);
}

// Of unspent outputs, either those whose time lock is closed or all others.
CAmount UnspentCredit(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter, bool time_locked)
{
    MoneySum sum{"CachedTxGetAvailableCredit "};
    TimeLocks time_locks{wallet};
    for (uint32_t index = 0; index < wtx.tx->vout.size(); ++index) {
        const CTxOut& output = wtx.tx->vout[index];
        if (wallet.IsOutputSpent({wtx.GetHash(), index})) continue;
        // Coins on used addresses are left out unless the filter asks for them.
        if (!(filter & OWNED_USED_TOO) && wallet.IsUsedDestinationScript(output.scriptPubKey)) continue;
        if ((OwnershipOfMoney(wallet, output) & filter) == 0) continue;
        const TimeLock lock = time_locks.StateOf(output.scriptPubKey);
        // Set for open locks as well as closed ones, and before the amount is chosen by lock
        // state. Callers read it after the sum, to learn whether the result may be cached and
        // whether a second pass for locked money is due.
        if (lock != TimeLock::None) wtx.has_time_locks = true;
        // The two passes split the same coins without overlap: an open lock or none goes to one, a
        // closed lock to the other.
        if ((lock == TimeLock::Closed) == time_locked) sum.Add(output.nValue);
    }
    return sum.Get();
}

} // namespace

// ---- Single transactions ----

IsMineResult OwnershipOfMoney(const CWallet& wallet, const CTxOut& output)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const IsMineResult mine = wallet.IsMineOutput(output);
    if (mine != ISMINE_SPENDABLE) return mine;
    const auto signers = SignersOf(wallet, output);
    // Lowers spendable to watched when the known signers here cannot spend alone. If no signers
    // are known, the wallet's answer stands.
    return signers && !signers->CanSpendAlone() ? ISMINE_WATCHED : mine;
}

bool IsOursAlone(const CWallet& wallet, const CTxOut& output)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    if (wallet.IsMineOutput(output) != ISMINE_SPENDABLE) return false;
    const auto signers = SignersOf(wallet, output);
    // Stricter than being able to spend: nobody else may be able to either. Trust in unconfirmed
    // payments rests on this, since another signer could spend the same coin in a different way.
    return !signers || (signers->CanSpendAlone() && !signers->OthersCanSpend());
}

IsMineResult InputOwnership(const CWallet& wallet, const CTxIn& input)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const CTxOut* spent = SpentOutput(wallet, input);
    // An input whose transaction the wallet does not have counts as foreign, even if its coin was
    // once the wallet's.
    return spent ? wallet.IsMineOutput(*spent) : ISMINE_NO;
}

bool AllInputsOwned(const CWallet& wallet, const TxOutline& tx, OwnershipFilter filter)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    // True for a transaction without inputs, as there is none to fail the test.
    return std::ranges::all_of(
        tx.vin, [&](const CTxIn& input) { return (InputOwnership(wallet, input) & filter) != 0; });
}

CAmount InputDebit(const CWallet& wallet, const CTxIn& input, OwnershipFilter filter)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const CTxOut* spent = SpentOutput(wallet, input);
    // Foreign, unknown and filtered inputs all give 0, so callers can add up every input without
    // asking first.
    return spent && (wallet.IsMineOutput(*spent) & filter) != 0 ? spent->nValue : 0;
}

CAmount GetDebit(const CWallet& wallet, const std::vector<CTxIn>& inputs, OwnershipFilter filter)
{
    MoneySum sum{__func__};
    for (const CTxIn& input : inputs) sum.Add(InputDebit(wallet, input, filter));
    return sum.Get();
}

CAmount OutputGetCredit(const CWallet& wallet, const CTxOut& output, OwnershipFilter filter)
{
    // Checked before ownership: an impossible value throws even if the output is not the wallet's.
    if (!MoneyRange(output.nValue)) throw std::runtime_error{std::string{__func__} + OUT_OF_RANGE};
    const UniqueLock lock{wallet.m_wallet_mutex};
    return (wallet.IsMineOutput(output) & filter) != 0 ? output.nValue : 0;
}

CAmount TxGetCredit(const CWallet& wallet, const TxOutline& tx, OwnershipFilter filter)
{
    MoneySum sum{__func__};
    for (const CTxOut& output : tx.vout) sum.Add(OutputGetCredit(wallet, output, filter));
    return sum.Get();
}

CAmount TxGetValueOut(const TxOutline& tx)
{
    MoneySum sum{__func__};
    // Adds the outputs whoever owns them, which is what a fee has to be reckoned against.
    for (const CTxOut& output : tx.vout) sum.Add(output.nValue);
    return sum.Get();
}

CAmount TxGetChange(const CWallet& wallet, const TxOutline& tx)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    MoneySum sum{__func__};
    for (const CTxOut& output : tx.vout) {
        if (IsChangeOfPayment(wallet, tx.vin, output)) sum.Add(output.nValue);
    }
    return sum.Get();
}

CAmount ImmatureCredit(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    // Zero unless the transaction is a coinbase in a block and still too young. Once it matures,
    // its money moves to the available credit.
    if (!std::holds_alternative<TxConfirmed>(wtx.m_state) || !wallet.IsImmatureCoinbaseTx(wtx)) return 0;
    MoneySum sum{__func__};
    for (uint32_t index = 0; index < wtx.tx->vout.size(); ++index) {
        const CTxOut& output = wtx.tx->vout[index];
        // A reorganisation makes coins immature that a payment has spent.
        if (wallet.IsOutputSpent({wtx.GetHash(), index})) continue;
        if ((OwnershipOfMoney(wallet, output) & filter) != 0) sum.Add(output.nValue);
    }
    return sum.Get();
}

// ---- Kept with the transaction ----

CAmount CachedTxAmountOfType(const CWallet& wallet, const CWalletTx& wtx, TxAmountType type,
                             OwnershipFilter filter)
{
    CachedAmount& cache = wtx.cached_amounts.at(static_cast<size_t>(type));
    // Each type has its own cache, and within it each filter its own amount. A known zero is
    // returned like any other amount and not worked out again.
    if (const std::optional<CAmount> known = cache.Find(filter)) return *known;
    // For debits and credits only: any type other than DEBIT is summed as credit. Available credit
    // has its own function, as it depends on what has been spent.
    const CAmount amount = type == TxAmountType::DEBIT ? GetDebit(wallet, wtx.tx->vin, filter)
                                                       : TxGetCredit(wallet, *wtx.tx, filter);
    cache.Store(filter, amount);
    wtx.cache_is_empty = false;
    return amount;
}

CAmount CachedTxAmount(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter)
{
    // Drops the bit for used addresses, which plays no part in debits, so that filters with and
    // without it share one cached amount.
    const OwnershipFilter owned = filter & OWNED_ANYHOW;
    if (wtx.tx->vin.empty() || owned == 0) return 0;
    return CachedTxAmountOfType(wallet, wtx, TxAmountType::DEBIT, owned);
}

bool CachedTxIsFromMe(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter)
{
    return CachedTxAmount(wallet, wtx, filter) > 0;
}

CAmount CachedTxCredit(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter)
{
    const OwnershipFilter owned = filter & OWNED_ANYHOW;
    // Asked before the cache and never stored there, because a coinbase matures with the chain
    // while its cached credit stays the same.
    if (owned == 0 || wallet.IsImmatureCoinbaseTx(wtx)) return 0;
    return CachedTxAmountOfType(wallet, wtx, TxAmountType::CREDIT, owned);
}

CAmount CachedTxGetAvailableCredit(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter)
{
    if (wallet.IsImmatureCoinbaseTx(wtx)) return 0;
    // Most wallets do not care about used addresses: then all filters with and without them are one.
    if (!wallet.IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE)) filter |= OWNED_USED_TOO;
    const OwnershipFilter owned = filter & OWNED_ANYHOW;
    // Only a filter for a single kind of ownership is cached, with its bit for used addresses as
    // part of the key. A filter for both kinds is summed anew at each call.
    const bool cacheable = owned == ISMINE_WATCHED || owned == ISMINE_SPENDABLE;
    CachedAmount& cache = wtx.cached_amounts.at(static_cast<size_t>(TxAmountType::AVAILABLE_CREDIT));
    if (cacheable) {
        if (const std::optional<CAmount> known = cache.Find(filter)) return *known;
    }

    const CAmount amount = UnspentCredit(wallet, wtx, filter, /*time_locked=*/false);
    // Must come after the sum, which sets the flag. A time lock can open without any change to the
    // transaction, so a stored amount could go stale.
    if (cacheable && !wtx.has_time_locks) {
        cache.Store(filter, amount);
        wtx.cache_is_empty = false;
    }
    return amount;
}

CAmount CachedTxChange(const CWallet& wallet, const CWalletTx& wtx)
{
    // An optional and not a plain number, so that change of 0 counts as known.
    if (!wtx.cached_change) wtx.cached_change = TxGetChange(wallet, *wtx.tx);
    return *wtx.cached_change;
}

TxAmounts CachedTxGetAmounts(const CWallet& wallet, const CWalletTx& wtx, OwnershipFilter filter,
                             bool include_change)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    TxAmounts amounts;
    const CAmount debit = CachedTxAmount(wallet, wtx, filter);
    const bool sent = debit > 0;
    // If the wallet put in 10 and the outputs are 7 to a shop and 2 as change, the fee is 10 - 9 =
    // 1. Change has to be part of that total even when it is hidden below.
    if (sent) amounts.fee = debit - TxGetValueOut(*wtx.tx);
    const bool hides_change = sent && !include_change && !StaysInVault(wallet, *wtx.tx);
    for (size_t index = 0; index < wtx.tx->vout.size(); ++index) {
        const CTxOut& output = wtx.tx->vout[index];
        const bool received = (wallet.IsMineOutput(output) & filter) != 0;
        if (!sent && !received) continue;
        // Hidden change appears neither as sent nor as received.
        if (hides_change && IsChangeOfPayment(wallet, wtx.tx->vin, output)) continue;

        TxDestination destination;
        // Outputs without an address are still listed, with no destination. Those that nobody can
        // ever spend are expected to have none and are not logged.
        if (!DestinationFromScript(output.scriptPubKey, destination) &&
            !output.scriptPubKey.IsProvablyUnspendable()) {
            wallet.WalletLogPrintf("CWalletTx::GetAmounts: Unknown transaction type found, txid %s\n",
                                   wtx.GetHash().ToString());
            destination = CNoDestination{};
        }
        const OutputAmount entry{std::move(destination), output.nValue, static_cast<int>(index)};
        // A payment to oneself lands in both lists, with the same index.
        if (sent) amounts.sent.push_back(entry);
        if (received) amounts.received.push_back(entry);
    }
    return amounts;
}

bool CountsAsReceived(const CWallet& wallet, const CWalletTx& wtx, int min_depth, bool include_immature)
{
    const bool is_mined = std::holds_alternative<TxConfirmed>(wtx.m_state);
    // A coinbase exists only through its block, so outside one it never counts. Other transactions
    // count unconfirmed while they are in the mempool, if min_depth allows for it.
    if (!is_mined && (wtx.IsCoinBase() || !wtx.InMempool())) return false;
    return wallet.TxDepthInMainChain(wtx) >= min_depth &&
           (include_immature || !wallet.IsImmatureCoinbaseTx(wtx));
}

// ---- Trust ----

bool TxIsTrustedWithParents(const CWallet& wallet, const CWalletTx& wtx, std::set<uint256>& trusted_parents)
{
    // Ends the walk back through the parents: whatever is in a block needs no further proof. The
    // caller holds the mutex, as nothing here takes it.
    if (std::holds_alternative<TxConfirmed>(wtx.m_state)) return true;
    if (!wtx.InMempool() || !wallet.m_settings.spend_unconfirmed_change) return false;
    if (!CachedTxIsFromMe(wallet, wtx, OWNED_ANYHOW)) return false;
    return std::ranges::all_of(wtx.tx->vin, [&](const CTxIn& input) {
        const CTxOut* spent = SpentOutput(wallet, input);
        // One input that is unknown, or that someone else could spend too, is enough to deny trust
        // to the whole transaction.
        if (!spent || !IsOursAlone(wallet, *spent)) return false;
        const uint256& parent = input.prevout.hash;
        if (trusted_parents.contains(parent)) return true;
        // The parent is surely in the wallet, since its output was found above.
        if (!TxIsTrustedWithParents(wallet, *wallet.GetWalletTx(parent), trusted_parents)) return false;
        // Remembers successes only, so that parents shared by many transactions are walked once.
        // If C spends B and B spends a confirmed A, then A goes in first and B after it.
        trusted_parents.insert(parent);
        return true;
    });
}

bool IsTxTrusted(const CWallet& wallet, const CWalletTx& wtx)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    std::set<uint256> trusted_parents;
    return TxIsTrustedWithParents(wallet, wtx, trusted_parents);
}

// ---- The whole wallet ----

Balance ComputeBalance(const CWallet& wallet, int min_depth, bool avoid_reuse)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    // Without the wallet's flag avoid_reuse has no effect, and both of its values then share one
    // known balance.
    const bool count_used = !avoid_reuse || !wallet.IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE);
    KnownBalances& known_balances = wallet.BalancesSinceLastChange();
    const auto known = known_balances.find({min_depth, count_used});
    if (known != known_balances.end()) return known->second.balance;

    const OwnershipFilter used = count_used ? OWNED_USED_TOO : 0;
    Balance balance;
    std::set<uint256> trusted_parents;
    const CWallet::TxMap& transactions = wallet.Transactions();
    for (auto next = transactions.begin(); next != transactions.end();) {
        const CWalletTx& wtx = next->second;
        // Steps on before the work is done, to announce the following transaction ahead of its
        // turn. From here on next is no longer the transaction in wtx.
        if (++next != transactions.end()) next->second.FetchAhead();
        const bool trusted = TxIsTrustedWithParents(wallet, wtx, trusted_parents);
        const int depth = wallet.TxDepthInMainChain(wtx);
        // Both sums have to come before has_time_locks is read further down, because it is set
        // while they are made.
        const CAmount mine = CachedTxGetAvailableCredit(wallet, wtx, ISMINE_SPENDABLE | used);
        const CAmount watched = CachedTxGetAvailableCredit(wallet, wtx, ISMINE_WATCHED | used);
        // A trusted transaction below min_depth enters neither this sum nor the pending one: with
        // min_depth 1, unconfirmed change of one's own is in neither.
        if (trusted && depth >= min_depth) {
            balance.mine_trusted += mine;
            balance.watchonly_trusted += watched;
        }
        if (!trusted && depth == 0 && wtx.InMempool()) {
            balance.mine_untrusted_pending += mine;
            balance.watchonly_untrusted_pending += watched;
        }
        balance.mine_immature += ImmatureCredit(wallet, wtx, ISMINE_SPENDABLE);
        balance.watchonly_immature += ImmatureCredit(wallet, wtx, ISMINE_WATCHED);
        // Closed locks were left out of the available credit and are shown as immature instead. An
        // immature coinbase is skipped, because ImmatureCredit has already counted its outputs
        // whatever their lock, and they would count twice.
        if (wtx.has_time_locks && !wallet.IsImmatureCoinbaseTx(wtx) && (trusted || wtx.InMempool())) {
            balance.mine_immature +=
                UnspentCredit(wallet, wtx, ISMINE_SPENDABLE | used, /*time_locked=*/true);
            balance.watchonly_immature +=
                UnspentCredit(wallet, wtx, ISMINE_WATCHED | used, /*time_locked=*/true);
        }
    }
    const bool some_mature_later = balance.mine_immature > 0 || balance.watchonly_immature > 0;
    // The flag marks a balance that can change through new blocks alone: some money is immature or
    // locked, or depth matters beyond the first block. With min_depth 2, a transaction at depth 1
    // starts to count one block later.
    known_balances[{min_depth, count_used}] = {balance, some_mature_later || min_depth > 1};
    return balance;
}

std::map<TxDestination, CAmount> AddressBalances(const CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    std::map<TxDestination, CAmount> balances;
    std::set<uint256> trusted_parents;
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        if (!TxIsTrustedWithParents(wallet, wtx, trusted_parents)) continue;
        if (wallet.IsImmatureCoinbaseTx(wtx)) continue;
        // The wallet's own payments count at once, those of others from their first confirmation.
        const int min_depth = CachedTxIsFromMe(wallet, wtx, OWNED_ANYHOW) ? 0 : 1;
        if (wallet.TxDepthInMainChain(wtx) < min_depth) continue;

        for (uint32_t index = 0; index < wtx.tx->vout.size(); ++index) {
            const CTxOut& output = wtx.tx->vout[index];
            TxDestination destination;
            if (wallet.IsMineOutput(output) == ISMINE_NO) continue;
            if (!DestinationFromScript(output.scriptPubKey, destination)) continue;
            // Adds 0 for a spent output and does not skip it, so that an address once paid stays
            // in the map: 5 received and spent again gives an entry of 0.
            balances[destination] += wallet.IsOutputSpent({txid, index}) ? 0 : output.nValue;
        }
    }
    return balances;
}

namespace {

// Sets of destinations that grow together.
class DestinationGroups
{
public:
    void Join(const std::vector<TxDestination>& destinations)
    {
        for (const TxDestination& destination : destinations) {
            // Hangs the group of each destination below that of the first. With A at 0 and B at 1
            // the parents are 0, 1; joining A and B makes them 0, 0. An empty list does nothing,
            // so front is not reached.
            const size_t group = RootOf(IndexOf(destination));
            m_parents[group] = RootOf(IndexOf(destinations.front()));
        }
    }
    std::set<std::set<TxDestination>> Collect()
    {
        std::unordered_map<size_t, std::set<TxDestination>> groups;
        // Destinations with the same root form one group, even if they were joined through others
        // and never directly.
        for (const auto& [destination, index] : m_indexes) groups[RootOf(index)].insert(destination);
        std::set<std::set<TxDestination>> collected;
        for (auto& [root, group] : groups) collected.insert(std::move(group));
        return collected;
    }

private:
    size_t IndexOf(const TxDestination& destination)
    {
        // The next free index is the current size of m_parents, so the two containers must grow
        // together. A new destination is its own parent and thereby a group of one.
        const auto [entry, is_new] = m_indexes.try_emplace(destination, m_parents.size());
        if (is_new) m_parents.push_back(entry->second);
        return entry->second;
    }
    // Follows parents up to the entry that is its own parent, and shortens the path on the way. In
    // the chain 3, 2, 1, 0 a look-up of 3 hangs it below 1 and goes on from there to 0.
    size_t RootOf(size_t index)
    {
        while (m_parents[index] != index) index = m_parents[index] = m_parents[m_parents[index]];
        return index;
    }

    std::map<TxDestination, size_t> m_indexes;
    std::vector<size_t> m_parents;
};

} // namespace

std::set<std::set<TxDestination>> AddressGroupings(const CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    DestinationGroups groups;
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        std::vector<TxDestination> spent_together;
        bool any_owned = false;
        TxDestination destination;
        for (const CTxIn& input : wtx.tx->vin) {
            const CTxOut* spent = SpentOutput(wallet, input);
            // Foreign inputs are passed over, so the groups hold addresses of the wallet only.
            if (!spent || wallet.IsMineOutput(*spent) == ISMINE_NO) continue;
            any_owned = true;
            if (DestinationFromScript(spent->scriptPubKey, destination))
                spent_together.push_back(destination);
        }
        for (const CTxOut& output : wtx.tx->vout) {
            if (wallet.IsMineOutput(output) == ISMINE_NO) continue;
            if (!DestinationFromScript(output.scriptPubKey, destination)) continue;
            // Registers the address by itself, so that one that was only ever paid still shows up
            // as a group of one.
            groups.Join({destination});
            // Change goes back to whoever paid, so it joins the addresses that were spent from.
            // Without an owned input the wallet did not pay, and the output stays apart.
            if (any_owned && IsChangeOfPayment(wallet, wtx.tx->vin, output)) {
                spent_together.push_back(destination);
            }
        }
        // Spending several addresses in one transaction shows that they have one owner, so here
        // they become one group, along with the change.
        groups.Join(spent_together);
    }
    return groups.Collect();
}

} // namespace wallet
