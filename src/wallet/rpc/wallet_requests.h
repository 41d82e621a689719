// What the wallet's methods share: the wallet that a request means, and common arguments, checks and results.
//
// Whatever is refused throws an error object.
#pragma once

#include "address/destination.h"
#include "rpc/framework/method_description.h"
#include "util/translation.h"
#include "util/uint256.h"
#include "wallet/db/database.h"
#include "wallet/loaded_wallets.h"
#include "json/univalue.h"

#include <any>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CScript;

namespace wallet {

class LegacyScriptPubKeyMan;

inline constexpr std::string_view WALLET_ENDPOINT_PREFIX{"/wallet/"};

// Ends the description of methods that need the keys.
inline constexpr const char* PASSPHRASE_HELP_NOTE =
    "\nRequires wallet passphrase to be set with walletpassphrase call if wallet is encrypted.\n";

// Describes what PushLastProcessedBlock adds.
RPCResult LastProcessedBlockResult();

// For methods that bring wallets in or let them go.
RPCArg LoadOnStartupArg();
// For sums of what was received.
RPCArg IncludeImmatureArg();
RPCResult WarningsResult(std::string description);
UniValue NameAndWarnings(const CWallet& wallet, const std::vector<bilingual_str>& warnings);

// The wallet of the request's path, or the only one that is loaded. Never null.
WalletRef GetWalletForJSONRPCRequest(const JSONRPCRequest& request);
// None when the path names no wallet; "/wallet/" alone names the one without a name.
std::optional<std::string> WalletNameFromRequestPath(const JSONRPCRequest& request);
WalletContext& RequireWalletContext(const std::any& context);

// For the outcome of loading or restoring: returns when there is a wallet.
void ThrowWalletLoadError(const WalletRef& wallet, WalletDatabaseStatus status, const bilingual_str& error);

LegacyScriptPubKeyMan& RequireLegacyKeyManager(CWallet& wallet, bool create = false);
// With the wallet's mutex held:
const LegacyScriptPubKeyMan& RequireConstLegacyKeyManager(const CWallet& wallet);

// Names the method in its refusal.
void RequireDescriptors(const CWallet& wallet, const char* method);
void RequireUnlockedWallet(const CWallet& wallet);
// Right before a payment is sent: who gave up waiting may have sent it again.
void RequireWaitingClient(const JSONRPCRequest& request);
void RequireKeypoolRefreshed(bool refreshed);

TxDestination ParseAddressParam(const std::string& address);
// A missing label is the empty one.
std::string ParseLabelParam(const UniValue& label);
bool ReuseProtectionFromParam(const CWallet& wallet, const UniValue& avoid_reuse);
bool IncludeWatchOnlyFromParam(const UniValue& include_watchonly, const CWallet& wallet);

// The signers of a vault, by their addresses and by their programs in hex.
UniValue ListSignerAddresses(const std::vector<uint256>& programs);
UniValue ListSignerPrograms(const std::vector<uint256>& programs);

// Under which signing providers keep a witness script.
ScriptId ScriptIdFromWitnessHash(const WitnessV0ScriptHash& hash);

// These two add a member, with the wallet's mutex held. The first adds nothing before the first block.
void PushLastProcessedBlock(UniValue& object, const CWallet& wallet);
void AddParentDescriptors(const CWallet& wallet, const CScript& script, UniValue& object);

} // namespace wallet
