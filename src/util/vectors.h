#pragma once

#include <type_traits>
#include <utility>
#include <vector>

template <typename T>
std::vector<T> ConcatVectors(std::vector<T> first, const std::vector<T>& second)
{
    first.reserve(first.size() + second.size());
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// A vector of the given values; unlike an initializer list, it moves what can be moved.
template <typename... Values>
auto MakeVector(Values&&... values)
{
    std::vector<std::common_type_t<Values...>> result;
    result.reserve(sizeof...(values));
    (result.push_back(std::forward<Values>(values)), ...);
    return result;
}

// Empties the vector and gives its memory back, which clear() does not.
template <typename T>
void ReleaseVectorMemory(std::vector<T>& vector)
{
    std::vector<T>{}.swap(vector);
}
