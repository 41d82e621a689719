#pragma once

#include "primitives/amount.h"

#include <compare>
#include <cstdint>
#include <span>

// A chunk of transactions: its fee and its size. Orders by exact fee rate; of equal rates the larger chunk is
// less.
struct FeeAndSize {
    CAmount fee{0};
    int32_t size{0};

    FeeAndSize& operator+=(const FeeAndSize& other)
    {
        fee += other.fee;
        size += other.size;
        return *this;
    }
    FeeAndSize& operator-=(const FeeAndSize& other)
    {
        fee -= other.fee;
        size -= other.size;
        return *this;
    }
    friend FeeAndSize operator+(FeeAndSize a, const FeeAndSize& b) { return a += b; }
    friend FeeAndSize operator-(FeeAndSize a, const FeeAndSize& b) { return a -= b; }

    bool operator==(const FeeAndSize&) const = default;
    friend std::weak_ordering operator<=>(const FeeAndSize& a, const FeeAndSize& b);
};

// Looks at the rates alone.
bool HasHigherFeerate(const FeeAndSize& a, const FeeAndSize& b);

// Compares the lines through the running totals of two chunk lists: greater when the first is nowhere below
// the second and somewhere above it, unordered when each is above the other somewhere. A line goes on flat at
// its end.
std::partial_ordering CompareFeerateDiagrams(std::span<const FeeAndSize> first,
                                             std::span<const FeeAndSize> second);
