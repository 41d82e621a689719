/*
 * Answers questions about the mempool as JSON: one entry, the relatives of one, or the whole pool.
 * entryToJSON writes a single entry and EntriesToJSON an object of them by txid; the verbose forms
 * and getmempoolentry end there. They work on pointers or references into the pool, so cs_mempool
 * stays locked from the lookup until the last field is written. The plain list of getrawmempool
 * copies the ids instead and lets go of the lock early. Replaceability is passed on from parent to
 * child for the whole pool, and asked for per entry otherwise.
 */
#include "rpc/mempool_methods.h"

#include "codec/json_encoding.h"
#include "mempool/mempool.h"
#include "mempool/replacement_rules.h"
#include "primitives/amount.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/steady_time.h"

#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// Describes what entryToJSON writes, key by key and in the same order. getmempoolentry uses it
// directly, the verbose lists through EntriesResult. A key that is added, dropped or renamed there
// has to change here too.
std::vector<RPCResult> EntryDescription()
{
    const std::string unit = COIN_NAME;
    return {
        {Type::NUM, "vsize",
         "virtual transaction size as defined in BIP 141. This is different from actual serialized size for "
         "witness transactions as witness data is discounted."},
        {Type::NUM, "weight", "transaction weight as defined in BIP 141."},
        {Type::TIMESTAMP, "time", "local time transaction entered pool in seconds since 1 Jan 1970 GMT"},
        {Type::NUM, "height", "block height when transaction entered pool"},
        {Type::NUM, "descendantcount", "number of in-mempool descendant transactions (including this one)"},
        {Type::NUM, "descendantsize",
         "virtual transaction size of in-mempool descendants (including this one)"},
        {Type::NUM, "ancestorcount", "number of in-mempool ancestor transactions (including this one)"},
        {Type::NUM, "ancestorsize", "virtual transaction size of in-mempool ancestors (including this one)"},
        {Type::STR_HEX, "wtxid", "hash of serialized transaction, including witness data"},
        {Type::OBJ,
         "fees",
         "",
         {
             {Type::AMOUNT, "base", "transaction fee, denominated in " + unit},
             {Type::AMOUNT, "modified",
              "transaction fee with fee deltas used for mining priority, denominated in " + unit},
             {Type::AMOUNT, "ancestor",
              "transaction fees of in-mempool ancestors (including this one) with fee deltas used for mining "
              "priority, denominated in " +
                  unit},
             {Type::AMOUNT, "descendant",
              "transaction fees of in-mempool descendants (including this one) with fee deltas used for "
              "mining priority, denominated in " +
                  unit},
         }},
        {Type::ARR,
         "depends",
         "unconfirmed transactions used as inputs for this transaction",
         {{Type::STR_HEX, "transactionid", "parent transaction id"}}},
        {Type::ARR,
         "spentby",
         "unconfirmed transactions spending outputs from this transaction",
         {{Type::STR_HEX, "transactionid", "child transaction id"}}},
        {Type::BOOL, "bip125-replaceable",
         "Whether this transaction signals BIP125 replaceability or has an unconfirmed ancestor signaling "
         "BIP125 replaceability. (DEPRECATED)\n"},
        {Type::BOOL, "unbroadcast",
         "Whether this transaction is currently unbroadcast (initial broadcast not yet acknowledged by any "
         "peers)"},
    };
}

RPCResult EntriesResult()
{
    return {
        "for verbose = true", Type::OBJ_MAP, "", "", {{Type::OBJ, "transactionid", "", EntryDescription()}}};
}

// Needs the mempool's lock, as it follows the links to parents and children. The two flags come
// from the caller because the entry alone does not answer them: one depends on ancestors, the
// other is asked of the pool.
UniValue entryToJSON(const CTxMemPoolEntry& entry, bool replaceable, bool unbroadcast)
{
    UniValue fees = UniValue::Object();
    fees.get_object().reserve(4);
    fees.Add("base", AmountToUniv(entry.GetFee()));
    // In the smallest unit, a fee of 1000 with a delta of 500 gives base 1000 and modified 1500.
    // With a single ancestor whose modified fee is 2000, the ancestor total is 3500; without
    // children the descendant total is 1500.
    fees.Add("modified", AmountToUniv(entry.GetModifiedFee()));
    fees.Add("ancestor", AmountToUniv(entry.GetModFeesWithAncestors()));
    fees.Add("descendant", AmountToUniv(entry.GetModFeesWithDescendants()));

    std::vector<std::string> parents;
    for (const CTxMemPoolEntry* parent : entry.GetMemPoolParentsConst()) {
        parents.push_back(parent->GetTxid().ToString());
    }
    // Sorted as text, so the order of "depends" does not hang on how the pool orders its set.
    // "spentby" keeps the set's order.
    std::sort(parents.begin(), parents.end());
    UniValue spent_by = UniValue::Array();
    for (const CTxMemPoolEntry* child : entry.GetMemPoolChildrenConst()) {
        spent_by.Append(child->GetTxid().ToString());
    }

    UniValue result = UniValue::Object();
    result.get_object().reserve(14);
    result.Add("vsize", entry.GetTxSize());
    result.Add("weight", entry.GetTxWeight());
    result.Add("time", TimeOfDayAt(std::chrono::seconds{entry.GetTime()}).count());
    result.Add("height", entry.GetHeight());
    result.Add("descendantcount", entry.GetCountWithDescendants());
    result.Add("descendantsize", entry.GetSizeWithDescendants());
    result.Add("ancestorcount", entry.GetCountWithAncestors());
    result.Add("ancestorsize", entry.GetSizeWithAncestors());
    result.Add("wtxid", entry.GetWtxid().ToString());
    result.Add("fees", std::move(fees));
    result.Add("depends", std::vector<UniValue>(parents.begin(), parents.end()));
    result.Add("spentby", std::move(spent_by));
    result.Add("bip125-replaceable", replaceable);
    result.Add("unbroadcast", unbroadcast);
    return result;
}

// By txid. The function tells whether an entry may be replaced.
template <typename Entries, typename Replaceable>
UniValue EntriesToJSON(const CTxMemPool& mempool, const Entries& entries, const Replaceable& is_replaceable)
{
    // Calls is_replaceable once for each entry and in the order of `entries`, which
    // AllEntriesToJSON relies on. The caller holds the mempool's lock. No entries give an empty
    // object.
    UniValue result = UniValue::Object();
    result.get_object().reserve(entries.size());
    for (const CTxMemPoolEntry* entry : entries) {
        const uint256& txid = entry->GetTxid();
        result.Add(txid.ToString(), entryToJSON(*entry, is_replaceable(*entry), mempool.IsUnbroadcast(txid)));
    }
    return result;
}

bool IsReplaceable(const CTxMemPool& mempool, const CTxMemPoolEntry& entry)
{
    // Each state other than REPLACEABLE comes out as false. The answer does not depend on entries
    // seen before, so this suits lists in any order.
    return IsRBFOptIn(entry.GetTx(), mempool) == ReplaceabilityState::REPLACEABLE;
}

UniValue AllEntriesToJSON(const CTxMemPool& mempool)
{
    // Parents come before their children, which follow them.
    std::unordered_set<const CTxMemPoolEntry*> replaceable;
    // An entry is replaceable when it signals or a direct parent is already in the set. Direct
    // parents are enough, since each has taken over the answer of its own parents. If A signals, B
    // spends A and C spends B, then A goes in by itself, B through A and C through B.
    const auto is_replaceable = [&](const CTxMemPoolEntry& entry) {
        const EntrySet& parents = entry.GetMemPoolParentsConst();
        const bool signals = TxSignalsOptInReplace(entry.GetTx()) ||
                             std::any_of(parents.begin(), parents.end(), [&](const CTxMemPoolEntry* parent) {
                                 return replaceable.contains(parent);
                             });
        // Has to happen before the children are visited: without it only transactions that signal
        // themselves would be reported.
        if (signals) replaceable.insert(&entry);
        return signals;
    };
    const UniqueLock lock{mempool.cs_mempool};
    return EntriesToJSON(mempool, mempool.GetSortedEntries(), is_replaceable);
}

// Needs the mempool's lock.
const CTxMemPoolEntry& RequireEntry(const CTxMemPool& mempool, const uint256& txid)
{
    // The reference points into the pool, so use it only while the lock is held.
    if (const CTxMemPoolEntry* entry = mempool.GetEntry(txid)) return *entry;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Transaction not in mempool");
}

// What both methods that list relatives do with the entries that `collect` finds.
template <typename Collect>
UniValue ListRelatives(const RPCCall& call, const Collect& collect)
{
    const bool verbose = call.ArgOrDefault<bool>("verbose");
    const uint256 txid = ParseHashValue(call["txid"], "parameter 1");
    const CTxMemPool& mempool = RequireAnyMemPool(call.request.context);

    const UniqueLock lock{mempool.cs_mempool};
    // One lock spans lookup, walk and output. Were it released in between, a transaction could
    // leave the pool and its pointer in `relatives` would dangle.
    const EntrySet relatives = collect(mempool, RequireEntry(mempool, txid));
    if (verbose) {
        // Passing the answer from parent to child does not work here, because the set may lack
        // some parents. A descendant of the given transaction may also spend an output of an
        // unrelated one that signals. That makes the descendant replaceable, yet the other parent
        // is not among the relatives, so the pool is asked for each entry.
        return EntriesToJSON(mempool, relatives,
                             [&](const CTxMemPoolEntry& entry) { return IsReplaceable(mempool, entry); });
    }
    UniValue txids = UniValue::Array();
    for (const CTxMemPoolEntry* entry : relatives) txids.Append(entry->GetTxid().ToString());
    return txids;
}

// ListRelatives looks both up by these names, so a renaming has to be made in both places.
std::vector<RPCArg> RelativesArguments()
{
    return {
        {"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
         "The transaction id (must be in mempool)"},
        {"verbose", RPCArg::Type::BOOL, RPCArg::Default{false},
         "True for a json object, false for array of transaction ids"},
    };
}

RPCResult TxidsResult(const char* description)
{
    return {"for verbose = false", Type::ARR, "", "", {{Type::STR_HEX, "", description}}};
}

} // namespace

RPCHelpMan getmempoolancestors()
{
    return {
        "getmempoolancestors",
        "\nIf txid is in the mempool, returns all in-mempool ancestors.\n",
        RelativesArguments(),
        {TxidsResult("The transaction id of an in-mempool ancestor transaction"), EntriesResult()},
        BothExamples("getmempoolancestors", "\"mytxid\""),
        [](const RPCCall& call) {
            return ListRelatives(call, [](const CTxMemPool& mempool, const CTxMemPoolEntry& entry) {
                return mempool.CollectAncestors(entry);
            });
        },
    };
}

RPCHelpMan getmempooldescendants()
{
    return {
        "getmempooldescendants",
        "\nIf txid is in the mempool, returns all in-mempool descendants.\n",
        RelativesArguments(),
        {TxidsResult("The transaction id of an in-mempool descendant transaction"), EntriesResult()},
        BothExamples("getmempooldescendants", "\"mytxid\""),
        [](const RPCCall& call) {
            return ListRelatives(call, [](const CTxMemPool& mempool, const CTxMemPoolEntry& entry) {
                EntrySet descendants;
                mempool.CollectDescendants(entry, descendants);
                // The list leaves out the transaction itself, unlike "descendantcount": with two
                // descendants the list has 2 entries and the count is 3. Erasing by key does
                // nothing when the entry is not in the set.
                descendants.erase(&entry);
                return descendants;
            });
        },
    };
}

RPCHelpMan getmempoolentry()
{
    return {
        "getmempoolentry",
        "\nReturns mempool data for given transaction\n",
        {{"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
          "The transaction id (must be in mempool)"}},
        ObjectResult(EntryDescription()),
        BothExamples("getmempoolentry", "\"mytxid\""),
        [](const RPCCall& call) {
            const uint256 txid = ParseHashValue(call["txid"], "parameter 1");
            const CTxMemPool& mempool = RequireAnyMemPool(call.request.context);
            const UniqueLock lock{mempool.cs_mempool};
            const CTxMemPoolEntry& entry = RequireEntry(mempool, txid);
            // Both flags are read under the same lock as the entry, so all fields describe one
            // state of the pool.
            return entryToJSON(entry, IsReplaceable(mempool, entry), mempool.IsUnbroadcast(txid));
        },
    };
}

RPCHelpMan getrawmempool()
{
    const auto txids = [] { return std::vector<RPCResult>{{Type::STR_HEX, "", "The transaction id"}}; };
    return {
        "getrawmempool",
        "\nReturns all transaction ids in memory pool as a json array of string transaction ids.\n"
        "\nHint: use getmempoolentry to fetch a specific transaction from the mempool.\n",
        {
            {"verbose", RPCArg::Type::BOOL, RPCArg::Default{false},
             "True for a json object, false for array of transaction ids"},
            {"mempool_sequence", RPCArg::Type::BOOL, RPCArg::Default{false},
             "If verbose=false, returns a json object with transaction list and mempool sequence number "
             "attached."},
        },
        {
            RPCResult{"for verbose = false", Type::ARR, "", "", txids()},
            EntriesResult(),
            RPCResult{"for verbose = false and mempool_sequence = true",
                      Type::OBJ,
                      "",
                      "",
                      {
                          {Type::ARR, "txids", "", txids()},
                          {Type::NUM, "mempool_sequence", "The mempool sequence value."},
                      }},
        },
        BothExamples("getrawmempool", "true"),
        [](const RPCCall& call) {
            return MempoolToJSON(RequireAnyMemPool(call.request.context), call.ArgOrDefault<bool>("verbose"),
                                 call.ArgOrDefault<bool>("mempool_sequence"));
        },
    };
}

// Gives an object by txid when verbose, else an array of txids, or an object that holds this array
// and the sequence number. Asking for both flags is an error.
UniValue MempoolToJSON(const CTxMemPool& mempool, bool verbose, bool include_sequence)
{
    if (verbose) {
        if (include_sequence) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "Verbose results cannot contain mempool sequence values.");
        }
        return AllEntriesToJSON(mempool);
    }

    std::vector<uint256> txids;
    uint64_t sequence;
    {
        // Ids and sequence number are read under one lock, so the number belongs to exactly this
        // list. With two locks a transaction could arrive in between, and a caller who follows
        // later changes by number could miss it or count it twice.
        const UniqueLock lock{mempool.cs_mempool};
        txids.reserve(mempool.size());
        for (const CTxMemPoolEntry* entry : mempool.GetSortedEntries()) txids.push_back(entry->GetTxid());
        sequence = mempool.GetSequence();
    }
    // The hashes are copies, so turning them into text needs no lock, and a large pool does not
    // keep others waiting for it.
    std::vector<UniValue> texts;
    texts.reserve(txids.size());
    for (const uint256& txid : txids) texts.emplace_back(txid.ToString());
    if (!include_sequence) return texts;
    UniValue result = UniValue::Object();
    result.Add("txids", std::move(texts));
    result.Add("mempool_sequence", sequence);
    return result;
}
