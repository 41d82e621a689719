// The files that hold this node's permanent onion and I2P identities.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Empty when there is no such file. No value when there is one that cannot be read, which must then be left
// alone: writing over it would lose the address for good.
std::optional<std::string> ReadIdentityKey(const std::filesystem::path& path);

// Puts a key into its place in one step, readable by nobody else. On failure an earlier file stays as it was.
bool SaveIdentityKey(const std::filesystem::path& path, std::string_view key);
