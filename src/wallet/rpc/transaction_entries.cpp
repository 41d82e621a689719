/*
 * Turns wallet transactions into JSON entries, one for each sent or received output that passes a
 * query. A Part holds the filtered amounts of one transaction and makes its entries by index, sent
 * ones first. TxEntryArray strings Parts together under a running index and makes each entry only
 * when the array is written, taking the wallet mutex each time; WalletTxEntriesToJSON makes a
 * range of one transaction's entries at once. In both, ReadTransaction has to run before
 * MakeEntry, or the entries lack the common transaction fields. The result descriptions at the end
 * must match the fields added here.
 */
#include "wallet/rpc/transaction_entries.h"

#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "interfaces/chain_interface.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "wallet/address_forms.h"
#include "wallet/balances.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/time_locks.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <utility>

namespace wallet {
namespace {

using Type = RPCResult::Type;

UniValue HashesToJSON(const std::set<uint256>& hashes)
{
    UniValue texts = UniValue::Array();
    for (const uint256& hash : hashes) texts.Append(hash.ToString());
    return texts;
}

// A confirmed transaction is settled, so "no" is given without reading it. At depth zero or below
// the chain is asked about the whole transaction, and the answer is "unknown" if that cannot be
// read or the chain cannot tell.
const char* ReplaceabilityText(const CWallet& wallet, const CWalletTx& wtx, int depth)
{
    if (depth > 0) return "no";
    const TransactionRef whole = wallet.ReadWholeTransaction(wtx);
    const ReplaceabilityState state =
        whole ? wallet.chain().getReplaceability(*whole) : ReplaceabilityState::UNKNOWN;
    if (state == ReplaceabilityState::UNKNOWN) return "unknown";
    return state == ReplaceabilityState::REPLACEABLE ? "yes" : "no";
}

} // namespace

// What is listed of one transaction. The wallet may change between its entries, and lose the transaction.
class TxEntryArray::Part
{
public:
    // Takes what the entries need out of the wallet transaction, as no member keeps a reference to
    // it. The filters run here, so Count is final once the constructor is done.
    Part(const CWallet& wallet, const CWalletTx& wtx, const TxEntryQuery& query)
        : m_wallet{wallet}, m_tx{wtx.tx}, m_amounts{CachedTxGetAmounts(wallet, wtx, query.filter,
                                                                       query.include_change)},
          m_depth{wallet.TxDepthInMainChain(wtx)}, m_is_immature{wallet.IsImmatureCoinbaseTx(wtx)},
          m_is_abandoned{wtx.IsAbandoned()}
    {
        // A query for a label lists received outputs only.
        if (query.label) m_amounts.sent.clear();
        // The depth limit concerns received outputs; sent ones are listed at any depth.
        if (m_depth < query.min_depth) m_amounts.received.clear();
        if (query.label) {
            std::erase_if(m_amounts.received, [&](const OutputAmount& output) {
                const AddressBookEntry* book_entry = FindEntryOfPayment(wallet, output.destination);
                // An output without an address book entry counts as having the empty label, so a
                // query for "" finds it as well.
                return (book_entry ? *book_entry->label : "") != *query.label;
            });
        }
    }
    // Before the first entry is made.
    void ReadTransaction(const CWalletTx& wtx, const TxEntryQuery& query)
    {
        m_watched = CachedTxIsFromMe(m_wallet, wtx, ISMINE_WATCHED);
        if (query.with_tx_fields) WalletTxToJSON(m_wallet, wtx, m_tx_fields);
    }

    size_t Count() const { return m_amounts.sent.size() + m_amounts.received.size(); }
    // Sent outputs take the lower indexes. With 2 sent and 3 received, index 1 is the second sent
    // output and index 3 is the second received one. An index past the end throws from at().
    UniValue MakeEntry(size_t index) const
    {
        const size_t sent = m_amounts.sent.size();
        return index < sent ? SentToJSON(m_amounts.sent[index])
                            : ReceivedToJSON(m_amounts.received.at(index - sent));
    }

private:
    UniValue SentToJSON(const OutputAmount& output) const
    {
        UniValue entry = Begin(output);
        entry.Add("category", "send");
        entry.Add("amount", AmountToUniv(-output.amount));
        AddLabel(entry, output);
        entry.Add("vout", output.output_index);
        // The fee belongs to the whole transaction and is repeated in each of its sent entries, so
        // adding it up over entries counts it more than once.
        entry.Add("fee", AmountToUniv(-m_amounts.fee));
        AddTxFields(entry);
        // Set after the transaction fields, so an annotation called "abandoned" cannot hide the
        // wallet's own state.
        entry.Set("abandoned", m_is_abandoned);
        return entry;
    }
    UniValue ReceivedToJSON(const OutputAmount& output) const
    {
        UniValue entry = Begin(output);
        // The amounts hold only the output's index, so the script is fetched from the transaction.
        // It decides the category and the parent descriptors.
        const CScript& script = m_tx->vout.at(output.output_index).scriptPubKey;
        AddParentDescriptors(m_wallet, script, entry);
        entry.Add("category", ReceivedCategory(script));
        entry.Add("amount", AmountToUniv(output.amount));
        AddLabel(entry, output);
        entry.Add("vout", output.output_index);
        entry.Add("abandoned", m_is_abandoned);
        AddTxFields(entry);
        return entry;
    }

    // The order of the tests matters. An unconfirmed coinbase is "orphan" even if its script has a
    // closed time lock, and a closed lock makes any other output "immature", coinbase or not. The
    // depth dates from construction, while the lock is looked up when the entry is made.
    const char* ReceivedCategory(const CScript& script) const
    {
        if (m_tx->IsCoinBase() && m_depth < 1) return "orphan";
        if (TimeLocks{m_wallet}.StateOf(script) == TimeLock::Closed) return "immature";
        if (!m_tx->IsCoinBase()) return "receive";
        return m_is_immature ? "immature" : "generate";
    }
    UniValue Begin(const OutputAmount& output) const
    {
        UniValue entry = UniValue::Object();
        // The mark is set if the transaction as a whole is from a watched source or if this one
        // destination is watched, so entries of the same transaction may differ.
        if (m_watched || (m_wallet.IsMineDestination(output.destination) & ISMINE_WATCHED) != 0) {
            entry.Add("involvesWatchonly", true);
        }
        AddAddressField(entry, output.destination);
        return entry;
    }
    void AddLabel(UniValue& entry, const OutputAmount& output) const
    {
        const AddressBookEntry* book_entry = FindEntryOfPayment(m_wallet, output.destination);
        // Without an address book entry the field is left out, although the label filter treats
        // such an output as having an empty label.
        if (book_entry) entry.Add("label", *book_entry->label);
    }
    // An annotation may have the name of any field, and takes its place.
    void AddTxFields(UniValue& entry) const
    {
        for (const auto& [name, value] : m_tx_fields.get_object()) entry.Set(name, value);
    }

    // A plain reference, so somebody else must keep the wallet alive. In a TxEntryArray the
    // WalletRef does that, and ToJSON hands a copy of it to the writer.
    const CWallet& m_wallet;
    const TxOutlineRef m_tx;
    // Not constant, unlike its neighbours, since the constructor removes what the query does not
    // want.
    TxAmounts m_amounts;
    const int m_depth;
    const bool m_is_immature;
    const bool m_is_abandoned;
    // This and the fields below remain at their defaults until ReadTransaction runs.
    bool m_watched{false};
    UniValue m_tx_fields{UniValue::Object()};
};

// The parts sit behind a shared pointer so that the function made by ToJSON can outlive this
// object.
TxEntryArray::TxEntryArray(WalletRef wallet, TxEntryQuery query)
    : m_wallet{std::move(wallet)}, m_query{std::move(query)}, m_parts{std::make_shared<Parts>()}
{
}

void TxEntryArray::Add(const CWalletTx& wtx)
{
    Part part{*m_wallet, wtx, m_query};
    // An empty part must not be stored: it would leave the size unchanged, and the next part would
    // then get the same key and not be inserted.
    if (part.Count() == 0) return;
    part.ReadTransaction(wtx, m_query);
    const size_t first = m_size;
    // Has to count before the part is moved into the map on the next line.
    m_size += part.Count();
    // Each key is the index of the part's first entry. Keys only grow, so the end is the right
    // hint and saves a search.
    m_parts->emplace_hint(m_parts->end(), first, std::move(part));
}

UniValue TxEntryArray::ToJSON() const
{
    constexpr size_t TEXT_PER_ENTRY = 600;
    // Owns shares of the wallet and the parts, so both last until the text is written.
    auto make = [wallet = m_wallet, parts = m_parts](size_t index) {
        const UniqueLock lock{wallet->m_wallet_mutex};
        // Finds the last part that starts at or before the index. If two parts with 2 and 3
        // entries have the keys 0 and 2, index 3 leads to the part at 2 and becomes its entry 1.
        const auto& [first, part] = *std::prev(parts->upper_bound(index));
        return part.MakeEntry(index - first);
    };
    // The text size is a flat figure per entry and not measured: 10 entries are announced as 6000.
    // Entries added after this call are not part of the size given here.
    return UniValue::ArrayMadeWhenWritten(
        {.size = m_size, .text_size = m_size * TEXT_PER_ENTRY, .make = std::move(make)});
}

void WalletTxToJSON(const CWallet& wallet, const CWalletTx& wtx, UniValue& entry)
{
    const int depth = wallet.TxDepthInMainChain(wtx);
    entry.Add("confirmations", depth);
    if (wtx.IsCoinBase()) entry.Add("generated", true);
    // Block fields and "trusted" exclude each other: a transaction in a block gets the former, any
    // other state the latter.
    if (const auto* confirmed = std::get_if<TxConfirmed>(&wtx.m_state)) {
        int64_t block_time = 0;
        // The wallet holds this block to be in the chain, so not finding it is an internal error.
        // The check throws in that case instead of reporting a time of 0.
        NONFATAL_CHECK(
            wallet.chain().findBlock(confirmed->confirmed_block_hash, FoundBlock().time(block_time)));
        entry.Add("blockhash", confirmed->confirmed_block_hash.ToString());
        entry.Add("blockheight", confirmed->confirmed_block_height);
        entry.Add("blockindex", confirmed->position_in_block);
        entry.Add("blocktime", block_time);
    } else {
        entry.Add("trusted", IsTxTrusted(wallet, wtx));
    }
    entry.Add("txid", wtx.GetHash().ToString());
    entry.Add("wtxid", wtx.tx->GetWitnessHash().ToString());
    entry.Add("walletconflicts", HashesToJSON(wallet.ListTxConflicts(wtx)));
    entry.Add("mempoolconflicts", HashesToJSON(wtx.mempool_conflicts));
    entry.Add("time", wtx.EffectiveTime());
    entry.Add("timereceived", wtx.time_received);
    entry.Add("bip125-replaceable", ReplaceabilityText(wallet, wtx, depth));
    // Comes last and uses Set, so a stored value replaces a field of the same name from above
    // instead of standing beside it.
    for (const auto& [name, value] : wtx.mapValue) entry.Set(name, value);
}

// Describes what WalletTxToJSON writes, along with fields it does not add by name. Of these,
// "comment", "to" and the two replacement ids can get into its result only through the loop over
// mapValue, hence they are optional.
std::vector<RPCResult> WalletTxResultFields()
{
    const auto time = [](const char* what) {
        return std::string{"The "} + what + " expressed in " + UNIX_EPOCH_TIME + ".";
    };
    return {
        {Type::NUM, "confirmations",
         "The number of confirmations for the transaction. Negative confirmations means the\n"
         "transaction conflicted that many blocks ago."},
        {Type::BOOL, "generated", true, "Only present if the transaction's only input is a coinbase one."},
        {Type::BOOL, "trusted", true,
         "Whether we consider the transaction to be trusted and safe to spend from.\n"
         "Only present when the transaction has 0 confirmations (or negative confirmations, if conflicted)."},
        {Type::STR_HEX, "blockhash", true, "The block hash containing the transaction."},
        {Type::NUM, "blockheight", true, "The block height containing the transaction."},
        {Type::NUM, "blockindex", true, "The index of the transaction in the block that includes it."},
        {Type::TIMESTAMP, "blocktime", true, time("block time")},
        {Type::STR_HEX, "txid", "The transaction id."},
        {Type::STR_HEX, "wtxid", "The hash of serialized transaction, including witness data."},
        {Type::ARR,
         "walletconflicts",
         "Confirmed transactions that have been detected by the wallet to conflict with this transaction.",
         {{Type::STR_HEX, "txid", "The transaction id."}}},
        {Type::STR_HEX, "replaced_by_txid", true,
         "Only if 'category' is 'send'. The txid if this tx was replaced."},
        {Type::STR_HEX, "replaces_txid", true,
         "Only if 'category' is 'send'. The txid if this tx replaces another."},
        {Type::ARR,
         "mempoolconflicts",
         "Transactions in the mempool that directly conflict with either this transaction or an ancestor "
         "transaction",
         {{Type::STR_HEX, "txid", "The transaction id."}}},
        {Type::STR, "to", true, "If a comment to is associated with the transaction."},
        {Type::TIMESTAMP, "time", time("transaction time")},
        {Type::TIMESTAMP, "timereceived", time("time received")},
        {Type::STR, "comment", true,
         "If a comment is associated with the transaction, only present if not empty."},
        {Type::STR, "bip125-replaceable",
         "(\"yes|no|unknown\") Whether this transaction signals BIP125 replaceability or has an unconfirmed "
         "ancestor signaling BIP125 replaceability.\n"
         "May be unknown for unconfirmed transactions not in the mempool because their unconfirmed ancestors "
         "are unknown."},
        {Type::ARR,
         "parent_descs",
         true,
         "Only if 'category' is 'received'. List of parent descriptors for the output script of this coin.",
         {{Type::STR, "desc", "The descriptor string."}}},
    };
}

// Makes up to `count` entries from index `first` on. Of 4 entries, first 1 and count 2 give those
// at 1 and 2; a start past the end gives an empty list, and the transaction fields are then not
// read. Unlike the function made by ToJSON, it takes no lock itself.
std::vector<UniValue> WalletTxEntriesToJSON(const CWallet& wallet, const CWalletTx& wtx,
                                            const TxEntryQuery& query, size_t first, size_t count)
{
    TxEntryArray::Part part{wallet, wtx, query};
    std::vector<UniValue> entries;
    if (part.Count() > first) part.ReadTransaction(wtx, query);
    for (size_t i = first; i < part.Count() && entries.size() < count; ++i) {
        entries.push_back(part.MakeEntry(i));
    }
    return entries;
}

// Applies the same filters as the listing, so the number agrees with the indexes
// WalletTxEntriesToJSON accepts for the same query, but leaves the transaction fields unread.
size_t CountWalletTxEntries(const CWallet& wallet, const CWalletTx& wtx, const TxEntryQuery& query)
{
    return TxEntryArray::Part{wallet, wtx, query}.Count();
}

// A destination that has no address gets no field at all, so readers of an entry cannot count on
// "address".
void AddAddressField(UniValue& entry, const TxDestination& destination)
{
    if (DestinationHasAddress(destination)) entry.Add("address", DestinationToAddress(destination));
}

// The five names are those that SentToJSON and ReceivedCategory give out; a new category has to be
// added in both places. The introduction goes in front unchanged, so it must bring its own line
// break.
RPCResult CategoryResult(const std::string& introduction)
{
    return {Type::STR, "category",
            introduction + "\"send\"                  Transactions sent.\n"
                           "\"receive\"               Non-coinbase transactions received.\n"
                           "\"generate\"              Coinbase transactions received with more than 100 "
                           "confirmations.\n"
                           "\"immature\"              Coinbase transactions received with 100 or fewer "
                           "confirmations,\n"
                           "                        and coins whose time lock is closed.\n"
                           "\"orphan\"                Orphaned coinbase transactions received."};
}

// Optional because only SentToJSON adds a fee, with its sign turned.
RPCResult SentFeeResult()
{
    return {Type::AMOUNT, "fee", true,
            std::string{"The amount of the fee in "} + COIN_NAME +
                ". This is negative and only available for the\n'send' category of transactions."};
}

// Not optional: sent and received entries both carry the flag, whether it is true or false.
RPCResult AbandonedResult()
{
    return {Type::BOOL, "abandoned",
            "'true' if the transaction has been abandoned (inputs are respendable)."};
}

} // namespace wallet
