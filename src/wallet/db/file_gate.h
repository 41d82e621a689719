// Judges what lies beside a wallet's data file before a library opens it: the libraries obey what they find
// there, whoever has put it there.
#pragma once

#include <filesystem>
#include <string>

namespace wallet {

// These say why a wallet must stay closed, or nothing.

std::string BerkeleyFolderProblem(const std::filesystem::path& directory,
                                  const std::filesystem::path& log_directory);
std::string SqliteJournalProblem(const std::filesystem::path& data_file);

} // namespace wallet
