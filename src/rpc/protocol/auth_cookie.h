// The password that a node makes up at start for programs of the same user, and the file that tells it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

inline constexpr const char* AUTH_COOKIE_USER = "__cookie__";

// Empty when -norpccookiefile switches the file off. The temporary one is there while the file is written.
std::filesystem::path AuthCookieFilePath(bool temporary = false);

// Writes the file and gives "user:password". Nothing is written or given when the file is switched off. On
// failure an older file stays as it was.
bool GenerateAuthCookie(std::string* cookie, std::optional<std::filesystem::perms> permissions = {});
// False when there is no file to read.
bool ReadAuthCookie(std::string* cookie);
// Leaves files alone that this process did not write.
void DeleteAuthCookie();
