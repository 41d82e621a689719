// Addresses, output scripts and descriptors in the arguments and results of RPC methods. Failures throw an
// error object.
#pragma once

#include "address/destination.h"
#include "address/output_type.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "rpc/framework/method_description.h"
#include "script/signing/provider.h"
#include "util/translation.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <array>
#include <functional>
#include <string>
#include <vector>

class RPCServer;
class CBlockIndex;

// For help texts; no network takes them.
inline constexpr std::array<const char*, 2> ExampleAddresses{"zd1q09vm5lfy0j5reeulh4x5752q25uqqvz34hufdl",
                                                             "zd1q02ad21edsxd23d32dfgqqsz4vv4nmtfzuklhy3"};

UniValue DescribeAddressJSON(const TxDestination& destination);
// Describes what ScriptPubKeyToJson writes.
std::vector<RPCResult> ScriptPubKeyToJSON();

// The full public key behind the address, as far as the provider knows it.
CPubKey AddressToPublicKey(const SigningProvider& provider, const std::string& address);

// Adds the multisig script, which is also set, and what its type needs to the provider. For the first three
// output types alone; keys that are not compressed always give a legacy address.
TxDestination AddAndGetMultisigAddress(int required, const std::vector<CPubKey>& keys, OutputType type,
                                       FlatSigningProvider& provider, CScript& script);

// The output scripts that a descriptor, or an object of "desc" and "range", stands for. The provider learns
// the keys and scripts behind them, and with `expand_private` the private keys. A large range ends early when
// `is_aborted` says so, and with an error when the server is interrupted.
std::vector<CScript> EvalDescriptorStringOrObjectValue(const UniValue& scan_object,
                                                       FlatSigningProvider& provider, const RPCServer& server,
                                                       bool expand_private = false,
                                                       const std::function<bool()>& is_aborted = {});

// The target that the block's own bits stand for.
uint256 GetTarget(const CBlockIndex& block, const uint256& pow_limit);

// Adds "warnings" when there are any.
void PushWarningsField(const UniValue& warnings, UniValue& result);
void PushWarningsField(const std::vector<bilingual_str>& warnings, UniValue& result);
// Untranslated. There must be one.
UniValue BilingualStringsToUniValue(const std::vector<bilingual_str>& messages);
