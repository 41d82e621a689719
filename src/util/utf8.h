#pragma once

#include <cstddef>
#include <string_view>

// How many bytes the character takes that the text begins with; 0 when it begins with none.
std::size_t Utf8CharacterSize(std::string_view text);
bool IsValidUtf8(std::string_view text);
