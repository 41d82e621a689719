// All records of a wallet as a text file, to look at or to move to another format.
//
// A line holds two texts with a comma between them: first the file's identifier and version, then "format"
// and the database's, then each record's key and value in hexadecimal, and last "checksum" and the double
// SHA-256 of all lines before it.
#pragma once

#include "util/translation.h"
#include "wallet/db/database.h"

#include <filesystem>
#include <string>
#include <vector>

class ArgsManager;

namespace wallet {

// Both take the file from -dumpfile. On failure they give false with an error, and leave neither a dump file
// nor a wallet behind that was not there before.
bool WriteWalletDumpFile(const ArgsManager& args, WalletDatabase& database, bilingual_str& error);
bool CreateWalletFromDumpFile(const ArgsManager& args, const std::string& name,
                              const std::filesystem::path& wallet_path, bilingual_str& error,
                              std::vector<bilingual_str>& warnings);

} // namespace wallet
