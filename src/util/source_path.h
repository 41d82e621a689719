#pragma once

#include <string_view>

// The caller's source file below src/, such as "rpc/node.cpp", the same in every checkout.
consteval const char* SourcePath(const char* file = __builtin_FILE())
{
    const std::string_view path{file};
    const std::size_t folder = path.rfind("/src/");
    if (folder != path.npos) return file + folder + 5;
    return path.starts_with("src/") ? file + 4 : file;
}
