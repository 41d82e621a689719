// Where the programs under test and their helpers lie. In a file of its own, since each checkout has others: the
// compiled tests are the same everywhere.
#pragma once

#include <string>

extern const std::string PROGRAM_FOLDER;
extern const std::string SOURCE_FOLDER;
extern const std::string SYNCED_FILES_LIBRARY;
extern const std::string WINDOW_HANDS_LIBRARY;
