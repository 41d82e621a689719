#pragma once

#include "util/secret_allocators.h"
#include "wallet/records/key_records.h"

#include <optional>

namespace wallet {

// A new master key and its record, which keeps it under the passphrase. None when the passphrase gives no key.
std::optional<CMasterKey> MakeMasterKey(const SecureText& passphrase, SecureBytes& master_key);

} // namespace wallet
