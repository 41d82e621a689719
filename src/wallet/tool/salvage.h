#pragma once

#include "util/translation.h"

#include <filesystem>
#include <vector>

class ArgsManager;

namespace wallet {

// Saves the keys of a damaged Berkeley DB wallet into a new file under its name, and nothing else of it. The
// old file stays beside it, with the time and ".bak" after its name.
//
// False with an error when there is no new file: then the old one is where it was. False without one when the
// new file may lack some keys. The warnings say what was left out.
bool SalvageWalletDatabase(const ArgsManager& args, const std::filesystem::path& wallet_path,
                           bilingual_str& error, std::vector<bilingual_str>& warnings);

} // namespace wallet
