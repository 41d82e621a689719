#pragma once

#include <filesystem>

// Removes the coins database of a chainstate that is closed. True when the directory is gone. Requires
// cs_main.
bool DeleteCoinsDBFromDisk(const std::filesystem::path& directory, bool is_snapshot);
