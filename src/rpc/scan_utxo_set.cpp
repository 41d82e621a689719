/*
 * Finds the unspent coins whose output script matches given descriptors, by walking the coin
 * database. A "start" call takes the one slot, expands its descriptors into a set of scripts,
 * opens a cursor together with the current tip, compares the coins one by one and turns the
 * matches into JSON. The walk runs without cs_main, so the chain may move on meanwhile, but the
 * results stay those of the tip saved with the cursor. Other calls meet the scan only through the
 * slot: its state carries an abort, its percent the progress.
 */
#include "chain/active_chain.h"
#include "codec/json_encoding.h"
#include "kernel/cs_main.h"
#include "node/node_context.h"
#include "primitives/salted_hashers.h"
#include "rpc/block_descriptions.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "rpc/scan_slot.h"
#include "script/descriptor/descriptor.h"
#include "script/signing/provider.h"
#include "util/checks.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

using Result = RPCResult::Type;

namespace {

ScanSlot g_utxo_scan;

// Counted in coins read, not in matches. During the walk an abort is noticed only at multiples of
// this number, so a larger value makes aborts slower.
constexpr uint64_t COINS_BETWEEN_CHECKS = 8192;
constexpr uint64_t COINS_BETWEEN_REPORTS = 256;

// The scripts that a scan looks for, and what is known of them.
class Needles
{
public:
    // The vector has its full size from the start and never grows, because the map holds pointers
    // to its elements. A copy of this object would still point into the providers of the original,
    // so hand it on by reference.
    Needles(const std::vector<UniValue>& scan_objects, const RPCServer& server)
        : m_providers(scan_objects.size())
    {
        for (size_t i = 0; i < scan_objects.size(); ++i) {
            // The callback carries an abort into the expansion, which happens before the first
            // coin is read.
            for (CScript& script : EvalDescriptorStringOrObjectValue(
                     scan_objects[i], m_providers[i], server, /*expand_private=*/false,
                     [] { return g_utxo_scan.IsAborted(); })) {
                // If two scan objects give the same script, the first keeps the entry and its
                // provider, and the second is dropped.
                m_scripts.try_emplace(std::move(script), &m_providers[i]);
            }
        }
    }

    bool Contains(const CScript& script) const { return m_scripts.contains(script); }
    // With the keys of the first scan object that gave the script, which must be a needle.
    std::string DescriptorOf(const CScript& script) const
    {
        // For a script that is not in the map, at() throws std::out_of_range.
        return DescriptorFromScript(script, *m_scripts.at(script))->PublicText();
    }

private:
    std::vector<FlatSigningProvider> m_providers;
    std::unordered_map<CScript, const FlatSigningProvider*, SipKeyedHasher> m_scripts;
};

// What a walk leaves behind, finished or not. `success` turns true only when the cursor has
// reached its end; after an abort or a failed read, the count and the matches up to that point
// remain.
struct ScanOutcome {
    bool success{false};
    uint64_t visited{0};
    std::map<COutPoint, UnspentCoin> found{}; // in the order of the bytes of their ids
};

// Coins come in the order of their ids, so the first two bytes tell how far the scan is.
int PercentAt(const uint256& txid)
{
    const unsigned char* const bytes = txid.data();
    // Reads the two bytes as a number below 65536 and rounds to the nearest percent. Bytes 0x40
    // 0x00 give 16384 * 100 / 65536 + 0.5 = 25.5, cut to 25; 0xff 0xff gives 100.
    return static_cast<int>((256 * bytes[0] + bytes[1]) * 100.0 / 65536 + 0.5);
}

ScanOutcome ScanCoinsForScripts(CCoinsViewCursor& cursor, const Needles& needles,
                                const std::function<void()>& interruption)
{
    ScanOutcome outcome;
    // An abort during the expansion of the descriptors may have left the needles incomplete, so no
    // coin is read.
    if (g_utxo_scan.IsAborted()) return outcome;
    COutPoint outpoint;
    UnspentCoin coin;
    for (; cursor.IsValid(); cursor.Next()) {
        // A coin that cannot be read ends the walk with `success` still false, instead of being
        // passed over.
        if (!cursor.CurrentKey(outpoint) || !cursor.CurrentValue(coin)) return outcome;
        ++outcome.visited;
        if (outcome.visited % COINS_BETWEEN_CHECKS == 0) {
            // If this throws, the matches so far are lost and the caller gets the error; an abort,
            // checked next, returns them.
            interruption();
            if (g_utxo_scan.IsAborted()) return outcome;
        }
        if (outcome.visited % COINS_BETWEEN_REPORTS == 0) g_utxo_scan.m_percent = PercentAt(outpoint.hash);
        if (needles.Contains(coin.out.scriptPubKey)) outcome.found.emplace(outpoint, coin);
    }
    // Stays at 100 while the matches are turned into JSON, until the slot resets it on release.
    g_utxo_scan.m_percent = 100;
    outcome.success = true;
    return outcome;
}

UniValue FoundCoinToJSON(const COutPoint& outpoint, const UnspentCoin& coin, const Needles& needles,
                         const CBlockIndex& tip)
{
    const CScript& script = coin.out.scriptPubKey;
    const int height = static_cast<int>(coin.nHeight);
    UniValue object = UniValue::Object();
    object.Add("txid", outpoint.hash.GetHex());
    object.Add("vout", outpoint.n);
    object.Add("scriptPubKey", BytesToHex({script.data(), script.size()}));
    object.Add("desc", needles.DescriptorOf(script));
    object.Add("amount", AmountToUniv(coin.out.nValue));
    object.Add("coinbase", coin.IsFromCoinbase());
    object.Add("height", height);
    // Looked up from the saved tip and not from the active chain, which may have changed since the
    // cursor was opened. The coin must not be higher than that tip.
    object.Add("blockhash", NONFATAL_CHECK(tip.GetAncestor(height))->GetBlockHash().GetHex());
    // The block of the coin counts too: with the tip at 100, a coin of height 98 has 3
    // confirmations and one of height 100 has 1.
    object.Add("confirmations", tip.nHeight - height + 1);
    return object;
}

UniValue ScanCoins(const RPCCall& call)
{
    // The argument cannot be required for the method as a whole, as "status" and "abort" come
    // without it. The slot is already taken here, and the throw frees it.
    if (call.request.params.size() < 2) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "scanobjects argument is required for the start action");
    }
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    // Done before cs_main is taken, so that a long expansion does not hold up the rest of the
    // node.
    const Needles needles{call["scanobjects"].get_array(), *node.rpc_server};
    ChainstateManager& chainman = RequireChainman(node);
    std::unique_ptr<CCoinsViewCursor> cursor;
    const CBlockIndex* tip;
    {
        const UniqueLock lock{cs_main};
        Chainstate& chainstate = chainman.GetActiveChainstate();
        // The cursor reads the database, so coins that are still only in memory have to be written
        // first. Flush, cursor and tip share one lock; a block connected between them would make
        // the heights and confirmations disagree with the coins.
        FlushCoins(chainstate);
        cursor = chainstate.CoinsDB().Cursor();
        tip = NONFATAL_CHECK(chainstate.m_chain.Tip());
    }
    const ScanOutcome outcome = ScanCoinsForScripts(*cursor, needles, node.rpc_interruption_point);

    CAmount total = 0;
    UniValue unspents = UniValue::Array();
    for (const auto& [outpoint, coin] : outcome.found) {
        unspents.Append(FoundCoinToJSON(outpoint, coin, needles, *tip));
        total += coin.out.nValue;
    }
    UniValue result = UniValue::Object();
    // An aborted scan also returns normally: `success` is false, and the list and the total cover
    // only what was found before.
    result.Add("success", outcome.success);
    result.Add("txouts", outcome.visited);
    result.Add("height", tip->nHeight);
    result.Add("bestblock", tip->GetBlockHash().GetHex());
    result.Add("unspents", std::move(unspents));
    result.Add("total_amount", AmountToUniv(total));
    return result;
}

// Called by Handle when the slot is not free, which includes a scan that was aborted but has not
// returned yet. If the scan ends just before the load, this gives 0.
UniValue ReportUtxoScan()
{
    UniValue report = UniValue::Object();
    report.Add("progress", g_utxo_scan.m_percent.load());
    return report;
}

// Describes the object that ScanCoins and FoundCoinToJSON build; a key changed there has to change
// here as well.
RPCResult DescribeScanResult()
{
    return {"when action=='start'; only returns after scan completes",
            Result::OBJ,
            "",
            "",
            {
                {Result::BOOL, "success", "Whether the scan was completed"},
                {Result::NUM, "txouts", "The number of unspent transaction outputs scanned"},
                {Result::NUM, "height", "The block height at which the scan was done"},
                {Result::STR_HEX, "bestblock", "The hash of the block at the tip of the chain"},
                {Result::ARR,
                 "unspents",
                 "",
                 {{Result::OBJ,
                   "",
                   "",
                   {
                       {Result::STR_HEX, "txid", "The transaction id"},
                       {Result::NUM, "vout", "The vout value"},
                       {Result::STR_HEX, "scriptPubKey", "The output script"},
                       {Result::STR, "desc", "A specialized descriptor for the matched output script"},
                       {Result::AMOUNT, "amount",
                        std::string{"The total amount in "} + COIN_NAME + " of the unspent output"},
                       {Result::BOOL, "coinbase", "Whether this is a coinbase output"},
                       {Result::NUM, "height", "Height of the unspent transaction output"},
                       {Result::STR_HEX, "blockhash", "Blockhash of the unspent transaction output"},
                       {Result::NUM, "confirmations",
                        "Number of confirmations of the unspent transaction output when the scan was done"},
                   }}}},
                {Result::AMOUNT, "total_amount",
                 std::string{"The total amount of all found unspent outputs in "} + COIN_NAME},
            }};
}

} // namespace

RPCHelpMan scantxoutset()
{
    const std::string descriptor = "raw(76a91411b366edfc0a8b66feebae5c2e25a7b6a5d1cf3188ac)#fm24fxxy";
    const char* const method = "scantxoutset";
    return {
        method,
        "\nScans the unspent transaction output set for entries that match certain output descriptors.\n"
        "Examples of output descriptors are:\n"
        "    addr(<address>)                      Outputs whose output script corresponds to the specified "
        "address (does not include P2PK)\n"
        "    raw(<hex script>)                    Outputs whose output script equals the specified "
        "hex-encoded bytes\n"
        "    combo(<pubkey>)                      P2PK, P2PKH, P2WPKH, and P2SH-P2WPKH outputs for the "
        "given pubkey\n"
        "    pkh(<pubkey>)                        P2PKH outputs for the given pubkey\n"
        "    sh(multi(<n>,<pubkey>,<pubkey>,...)) P2SH-multisig outputs for the given threshold and "
        "pubkeys\n"
        "    tr(<pubkey>)                         P2TR\n"
        "    tr(<pubkey>,{pk(<pubkey>)})          P2TR with single fallback pubkey in tapscript\n"
        "    rawtr(<pubkey>)                      P2TR with the specified key as output key rather than "
        "inner\n"
        "    wsh(and_v(v:pk(<pubkey>),after(2)))  P2WSH miniscript with mandatory pubkey and a timelock\n"
        "\nIn the above, <pubkey> either refers to a fixed public key in hexadecimal notation, or to an "
        "xpub/xprv optionally followed by one\n"
        "or more path elements separated by \"/\", and optionally ending in \"/*\" (unhardened), or \"/*'\" "
        "or \"/*h\" (hardened) to specify all\n"
        "unhardened or hardened child keys.\n"
        "In the latter case, a range needs to be specified by below if different from 1000.\n"
        "\nA scan for a post-quantum address leaves out what the same key mined. Coins at its mining address "
        "need an addr() of their own;\n"
        "validateaddress names it as mining_address.\n"
        "For more information on output descriptors, see the documentation in the doc/descriptors.md "
        "file.\n",
        {ScanActionArgument(), ScanObjectsArgument()},
        {DescribeScanResult(), ScanAbortResult(), ScanProgressResult(), ScanIdleResult()},
        RPCExampleText{FormatCliExample(method, "start '[\"" + descriptor + "\"]'") +
                       FormatCliExample(method, "status") + FormatCliExample(method, "abort") +
                       FormatRpcCurlExample(method, "\"start\", [\"" + descriptor + "\"]") +
                       FormatRpcCurlExample(method, "\"status\"") +
                       FormatRpcCurlExample(method, "\"abort\"")},
        [](const RPCCall& call) -> UniValue {
            // Handle runs the scan on the thread of this call, so capturing `call` by reference is
            // enough. A "start" call therefore blocks until the scan ends, and "status" and
            // "abort" have to arrive on other threads.
            return g_utxo_scan.Handle(
                call.ArgOrDefault<std::string>("action"), [&] { return ScanCoins(call); }, ReportUtxoScan);
        },
    };
}
