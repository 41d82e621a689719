// One request of importmulti: read by one of the decoders, then stored.
#pragma once

#include "keys/key_path.h"
#include "keys/private_key.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace wallet {

class CWallet;

struct ImportRequestData {
    // What the wallet will watch.
    std::set<CScript> output_scripts;
    bool has_solving_data{false};
    std::set<CScript> scripts_to_import;
    std::map<CKeyID, CPubKey> public_keys;
    std::map<CKeyID, CKey> private_keys;
    std::map<CKeyID, std::pair<CPubKey, KeyOrigin>> derivation_origins;
    // With the flag for change, as they were met; one may come twice.
    std::vector<std::pair<CKeyID, bool>> public_key_order;
};

// The decoders give warnings, and throw an error object for what they refuse.
UniValue DecodeScriptImportRequest(const UniValue& request, ImportRequestData& import);
UniValue ProcessImportDescriptor(const CWallet& wallet, const UniValue& request, ImportRequestData& import);

// The request's result. Without the wallet's mutex, or nobody else gets it for a long time.
UniValue ImportMultiRequest(CWallet& wallet, const UniValue& request, int64_t creation_time);

} // namespace wallet
