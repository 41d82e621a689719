// The wallets that a migration makes of a legacy one. Nobody else sees them before they are published.
#pragma once

#include "util/secret_allocators.h"
#include "util/translation.h"
#include "wallet/legacy_descriptors.h"
#include "wallet/loaded_wallets.h"
#include "wallet/wallet_files.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace wallet {

// Thrown to end a migration with a text for the user. What the database throws ends it as well.
struct MigrationFailure {
    explicit MigrationFailure(bilingual_str why) : text{std::move(why)} {}
    explicit MigrationFailure(std::string why) : text{UntranslatedString(std::move(why))} {}

    bilingual_str text;
};

struct MigratedWallet {
    MigratedWallet(std::string wallet_name, const std::filesystem::path& path)
        : name{std::move(wallet_name)}, file{path}
    {
    }

    const std::string name;
    // None for the main wallet: the migration itself holds that one.
    std::optional<WalletClaim> claim;
    // Outlives the wallet, which must be closed when its file is removed.
    UnfinishedWalletFile file;
    WalletRef wallet;
};

void UnlockForMigration(CWallet& wallet, const SecureText& passphrase);

// The context has no chain. The main wallet has all records but those of legacy keys, and new keys for new
// addresses.
std::unique_ptr<MigratedWallet> MakeMainWallet(WalletContext& offline, const CWallet& legacy,
                                               const MigrationData& data, const SecureText& passphrase);
std::unique_ptr<MigratedWallet> MakeWatchingWallet(WalletContext& offline, const CWallet& legacy,
                                                   const std::string& suffix,
                                                   const std::vector<MigratedDescriptor>& descriptors);

} // namespace wallet
