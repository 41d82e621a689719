// Addresses, private keys and extended keys as the texts that users see.
//
// Without a chain given, the selected network's prefixes apply.
#pragma once

#include "address/destination.h"
#include "keys/private_key.h"
#include "keys/public_key.h"

#include <string>
#include <string_view>
#include <vector>

struct ChainParams;

// Empty for a destination that has no address.
std::string DestinationToAddress(const TxDestination& destination);
std::string WitnessProgramToAddress(const WitnessUnknown& witness);

// A text that is no address gives CNoDestination and an error that is never empty; for texts of the bech32
// family the positions tell where the faulty characters stand, if they can be found.
TxDestination ParseAddressForChain(std::string_view text, const ChainParams& params, std::string& error,
                                   std::vector<int>* error_positions = nullptr);
TxDestination ParseAddressWithError(std::string_view text, std::string& error,
                                    std::vector<int>* error_positions = nullptr);
TxDestination ParseAddress(std::string_view text);
bool IsValidAddressStringForChain(std::string_view text, const ChainParams& params);
bool IsValidAddressString(std::string_view text);

// The readers of key texts return an invalid key for a text that they do not accept.
std::string PrivKeyToWif(const CKey& key);
CKey PrivKeyFromWif(std::string_view text);
std::string ExtPubKeyToString(const ExtPubKey& key);
ExtPubKey ExtPubKeyFromString(std::string_view text);
std::string ExtKeyToString(const ExtKey& key);
ExtKey ExtKeyFromString(std::string_view text);
