// What becomes of a legacy wallet's keys and scripts in wallets with descriptors.
#pragma once

#include "keys/private_key.h"
#include "util/outcome.h"
#include "wallet/records/wallet_descriptor.h"

#include <functional>
#include <optional>
#include <vector>

namespace wallet {

class LegacyDataSPKM;

struct MigratedDescriptor {
    WalletDescriptor descriptor;
    std::vector<CKey> private_keys;
};

struct MigrationData {
    // Of the chain that new keys came from.
    std::optional<ExtKey> master_key;
    // These cover every script that the legacy wallet owned, each once.
    std::vector<MigratedDescriptor> spendable;
    std::vector<MigratedDescriptor> watched;
    // Shared multisig scripts that it knew how to spend, but never counted as its own.
    std::vector<MigratedDescriptor> solvable;
};

// Leaves out what the wallet owns by other keys. Fails at a private key that does not decrypt. The caller
// holds the mutex of the manager's wallet.
util::Outcome<MigrationData>
GetDescriptorsForLegacy(const LegacyDataSPKM& legacy,
                        const std::function<bool(const CScript& script)>& is_owned_otherwise);

} // namespace wallet
