#pragma once

#include <string>

// "No such file or directory (2)", for errno and socket codes, in English in every locale.
std::string ErrnoText(int code);
