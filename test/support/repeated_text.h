/*
 * Joins copies of a text; zero or fewer give an empty string.
 */
#pragma once

#include <string>
#include <string_view>

inline std::string Repeat(std::string_view text, int times)
{
    std::string repeated;
    for (int i = 0; i < times; ++i) repeated += text;
    return repeated;
}
