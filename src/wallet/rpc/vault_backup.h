// Vaults as JSON packages, with the seeds of those signers that the wallet holds: as secret as the keys.
//
// Whatever is refused throws an error object.
#pragma once

#include "util/uint256.h"
#include "json/univalue.h"

#include <filesystem>
#include <functional>
#include <string>

namespace wallet {

class CWallet;

// With the wallet's mutex held, and the wallet unlocked:
UniValue BuildVaultBackupPackage(const CWallet& wallet, const uint256& program);
// All that the package holds, or nothing. Gives a report without seeds.
UniValue ImportVaultBackupPackage(CWallet& wallet, const UniValue& package, const std::string& label);

// These take the mutex themselves. The first one writes a new file; it never replaces one.
UniValue WriteVaultBackupFile(const CWallet& wallet, const std::string& address,
                              const std::filesystem::path& path);
// The other one asks for the label once it has read the file.
UniValue ReadVaultBackupFile(CWallet& wallet, const std::filesystem::path& path,
                             const std::function<std::string()>& label);

// The program of a native P2QR address.
uint256 ParseP2QRAddress(const std::string& address);

} // namespace wallet
