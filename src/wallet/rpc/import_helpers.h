// What the methods that import keys and scripts share. They store first, without the wallet's mutex they
// search the chain afterwards, and a search that fails takes nothing back.
//
// Whatever is refused throws an error object.
#pragma once

#include "rpc/framework/method_description.h"
#include "rpc/protocol/error_codes.h"
#include "wallet/rescan.h"
#include "json/univalue.h"

#include <cstdint>
#include <string>

namespace wallet {

class CWallet;
struct WalletContext;

[[noreturn]] void Refuse(RPCErrorCode code, const std::string& message);

inline constexpr const char* CANNOT_EXPAND =
    "Cannot expand descriptor. Probably because of hardened derivations without private keys provided";

// Between such steps a wallet can follow the chain and answer others, and the node can stop.
inline constexpr int64_t MAX_KEYS_AT_ONCE = 1'000;
void RefuseWhenStopping(const CWallet& wallet);

// For descriptions: what a long search means for the caller.
std::string RescanNotes(const std::string& imported);
inline constexpr const char* PROGRESS_NOTE = "Note: Use \"getwalletinfo\" to query the scanning progress.\n";

void ReserveRescan(RescanReserver& reserver, bool with_passphrase = false);
// Looks from two hours before the time on. `update` also looks at transactions that the wallet knows.
void RescanAfterImport(CWallet& wallet, const RescanReserver& reserver, int64_t start_time = 0,
                       bool update = true);

// ---- Methods that take many requests ----

// Times of the block that the wallet has seen last; with its mutex held.
struct SyncedTimes {
    int64_t block;
    int64_t median; // what "now" stands for
};
SyncedTimes TimesOfLastBlock(const CWallet& wallet);

// The creation time that the request gives, in seconds; at most the last block's, or the wallet would take
// the next ones for older than its keys.
int64_t ParseImportTimestamp(const UniValue& request, const SyncedTimes& times);

// {"success", "error", "warnings"} of one request; a null error is none.
UniValue ImportResult(const UniValue& error, const UniValue& warnings);
RPCResult DescribeImportResults();

// How a failed search speaks of what was imported.
struct ImportWords {
    std::string with_time; // "key with creation timestamp"
    std::string thing;     // "key"
    std::string advice;    // a sentence of its own
};
// Looks for the transactions of all requests, from their earliest time on. Results that cannot be trusted,
// because a block could not be read, become errors.
void RescanForRequests(const WalletContext& context, CWallet& wallet, const RescanReserver& reserver,
                       const UniValue& requests, const SyncedTimes& times, int64_t earliest,
                       const ImportWords& words, UniValue& results);

} // namespace wallet
