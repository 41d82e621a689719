#pragma once

#include "util/secret_allocators.h"
#include "wallet/records/key_records.h"

#include <optional>

namespace wallet {

// For a wallet that EncryptWithPassphrase has encrypted, but not given its new keys.
inline constexpr const char* NEW_KEYS_MISSING = "The wallet is encrypted, but its new keys could not be "
                                                "stored. They are made when it is unlocked the next "
                                                "time: make a new backup then.";

// A new master key and its record, which keeps it under the passphrase. None when that gives no key.
std::optional<CMasterKey> MakeMasterKey(const SecureText& passphrase, SecureBytes& master_key);

} // namespace wallet
