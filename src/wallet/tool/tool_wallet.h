// Wallets without a node.
#pragma once

#include "wallet/db/database.h"
#include "wallet/loaded_wallets.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

namespace wallet {

// An empty one, whose database is closed when the last owner lets go of it.
WalletRef NewToolWallet(const std::string& name, std::unique_ptr<WalletDatabase> database);

// Null when that failed; standard error knows why. Loading makes no keys and no addresses.
WalletRef LoadToolWallet(const ArgsManager& args, const std::string& name, const std::filesystem::path& path);
WalletRef CreateToolWallet(ArgsManager& args, const std::string& name, const std::filesystem::path& path,
                           uint64_t flags);

void PrintWalletInfo(const CWallet& wallet);

} // namespace wallet
