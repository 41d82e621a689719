#pragma once

#include <cstddef>
#include <vector>

// What the heap takes for one allocation, as every memory figure of the program counts it.
constexpr size_t AllocationUsage(size_t bytes) { return bytes == 0 ? 0 : (bytes + 31) / 16 * 16; }

template <typename T, typename Allocator>
constexpr size_t AllocationUsage(const std::vector<T, Allocator>& list)
{
    return AllocationUsage(list.capacity() * sizeof(T));
}
