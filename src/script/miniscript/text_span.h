// Cuts the texts of descriptors and miniscript into their expressions.
#pragma once

#include <string_view>

// Takes the prefix off the text if it is there.
bool ConsumePrefix(std::string_view prefix, std::string_view& text);

// Narrows "name(...)" to what stands between the brackets, which need not balance.
bool ConsumeCall(std::string_view name, std::string_view& text);

// Takes the first expression off the text, up to a comma or a closing bracket outside of any brackets.
std::string_view TakeArgument(std::string_view& text);

// Where the character first stands, or -1 if there is none before the first ')'.
int FindArgumentEnd(std::string_view text, char end);
