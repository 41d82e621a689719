/*
 * Supplies the steps around an import: reserving the rescan, reading creation times, searching the
 * chain and wording the outcome. Times are limited by the wallet's last block, so the same
 * SyncedTimes must serve a whole call. A search that falls short ends the call in
 * RescanAfterImport, whereas RescanForRequests marks only the requests that it affects. In both,
 * an abort by the user ends the whole call.
 */
#include "wallet/rpc/import_helpers.h"

#include "rpc/framework/address_description.h"
#include "util/checks.h"
#include "util/format.h"
#include "wallet/waiting_transactions.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

void RefuseAfterAbort(const CWallet& wallet)
{
    if (wallet.Scan().abort_requested) {
        Refuse(RPC_MISC_ERROR, "Rescan aborted by user.");
    }
}

} // namespace

// Because it cannot return, ParseImportTimestamp may end with a call to it and needs no return
// value there.
[[noreturn]] void Refuse(RPCErrorCode code, const std::string& message)
{
    throw JSONRPCErrorObject(code, message);
}

void RefuseWhenStopping(const CWallet& wallet)
{
    if (wallet.chain().isShutdownRequested()) {
        Refuse(RPC_MISC_ERROR, "The node is stopping. Not all keys have been added.");
    }
}

std::string RescanNotes(const std::string& imported)
{
    return "\nNote: This call can take over an hour to complete if rescan is true. During that time, other "
           "RPC calls\nmay show the imported " +
           imported +
           " without its transactions, and so wrong balances and unspent outputs.\nSet rescan to false if "
           "the " +
           imported +
           " was never used. If it was, rescanblockchain must be called afterwards\nwith the range of blocks "
           "that may hold its transactions.\n";
}

void ReserveRescan(RescanReserver& reserver, bool with_passphrase)
{
    // The reservation belongs to the caller's object, so that object has to outlive the search.
    if (reserver.tryReserve(with_passphrase)) return;
    Refuse(RPC_WALLET_ERROR, "Wallet is currently rescanning. Abort existing rescan or wait.");
}

void RescanAfterImport(CWallet& wallet, const RescanReserver& reserver, int64_t start_time, bool update)
{
    // The result is the time from which the search is complete. Equal to start_time means that all
    // was read; with a start of 1000 and a result of 5000, blocks in between are missing and the
    // call is refused.
    const int64_t scanned_from = wallet.RescanFromTime(start_time, reserver, update);
    RefuseAfterAbort(wallet);
    if (scanned_from > start_time) {
        Refuse(RPC_WALLET_ERROR,
               "Rescan was unable to fully rescan the blockchain. Some transactions may be missing.");
    }
}

SyncedTimes TimesOfLastBlock(const CWallet& wallet)
{
    SyncedTimes times{};
    // HasLastBlock is tested first, as there is no hash to look up without a block. findBlock
    // writes both times through the references given to FoundBlock, so this check also does the
    // work.
    NONFATAL_CHECK(wallet.HasLastBlock() &&
                   wallet.chain().findBlock(wallet.GetLastBlockHash(),
                                            FoundBlock().time(times.block).mtpTime(times.median)));
    return times;
}

int64_t ParseImportTimestamp(const UniValue& request, const SyncedTimes& times)
{
    const UniValue* const time = request.IsObject() ? request.Find("timestamp") : nullptr;
    if (!time) Refuse(RPC_TYPE_ERROR, "Missing required timestamp field for key");
    // With a last block at 5000, a request for 9000 gives 5000 and one for 3000 stays 3000.
    if (time->IsNumber()) return std::min(time->get_int<int64_t>(), times.block);
    if (time->IsString() && time->get_str() == "now") return times.median;
    Refuse(RPC_TYPE_ERROR,
           tinyformat::formatString("Expected number or \"now\" timestamp value for key. got type %s",
                                    UniValue::TypeName(time->GetType())));
}

UniValue ImportResult(const UniValue& error, const UniValue& warnings)
{
    UniValue result = UniValue::Object();
    result.Add("success", error.IsNull());
    if (!error.IsNull()) result.Add("error", error);
    PushWarningsField(warnings, result);
    return result;
}

RPCResult DescribeImportResults()
{
    using Type = RPCResult::Type;
    return {Type::ARR,
            "",
            "Response is an array with the same size as the input that has the execution result",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::BOOL, "success", ""},
                  {Type::ARR, "warnings", true, "", {{Type::STR, "", ""}}},
                  {Type::OBJ, "error", true, "", {{Type::ELLIPSIS, "", "JSONRPC error"}}},
              }}}};
}

void RescanForRequests(const WalletContext& context, CWallet& wallet, const RescanReserver& reserver,
                       const UniValue& requests, const SyncedTimes& times, int64_t earliest,
                       const ImportWords& words, UniValue& results)
{
    const int64_t scanned_from = wallet.RescanFromTime(earliest, reserver, /*update=*/true);
    // Done before the abort is reported, so it also happens after a search that was cut short.
    OfferWaitingTransactions(context);
    RefuseAfterAbort(wallet);
    // No request asks for an earlier time than this, so a search complete from here covers them
    // all.
    if (scanned_from <= earliest) return;

    for (size_t i = 0; i < requests.size(); ++i) {
        // Parsing again with the same times gives the same limited value as before.
        const int64_t time = ParseImportTimestamp(requests[i], times);
        UniValue& result = results.get_array()[i];
        // Results stand in the order of the requests. With scanned_from 5000, a request for 3000
        // becomes an error and one for 6000 keeps its result; an earlier error is kept as well,
        // since it says why the import itself failed.
        if (scanned_from <= time || result.Find("error")) continue;
        const std::string message = tinyformat::formatString(
            "Rescan failed for %s %d. There was an error reading a block from time %d, which is after or "
            "within %d seconds of key creation, and could contain transactions pertaining to the %s. As a "
            "result, transactions and coins using this %s may not appear in the wallet. %s",
            words.with_time, time, scanned_from - TIME_WINDOW - 1, TIME_WINDOW, words.thing, words.thing,
            words.advice);
        result = ImportResult(JSONRPCErrorObject(RPC_MISC_ERROR, message), {});
    }
}

} // namespace wallet
