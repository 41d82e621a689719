/*
 * Stores a small sequence without a heap allocation, in a union that holds either the elements
 * themselves or a heap pointer with its capacity. The one counter _size gives both the length and
 * which of the two is in use, so is_direct(), size() and SetSize() must agree on its encoding.
 * Storage changes form only in reallocate() and MoveInside(); operations that need room call
 * reallocate() first and set the size afterwards. Pointers and iterators into the sequence go
 * stale when that happens.
 */
#pragma once

#include "util/checks.h"

#include <algorithm>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <span>
#include <type_traits>
#include <utility>

// A contiguous sequence that keeps up to N elements inside the object and moves to one heap block beyond
// that.
//
// Only insertion grows with room to spare; every other operation sizes exactly. Neither clearing nor
// shrinking gives the heap block back; shrink_to_fit() does.
template <unsigned N, typename T>
class prevector
{
    // Elements are moved with memcpy, memmove and realloc, and no destructor runs for those
    // dropped.
    static_assert(std::is_trivially_copyable_v<T>);

public:
    using size_type = uint32_t;
    using difference_type = int32_t;
    using value_type = T;
    using reference = T&;
    using const_reference = const T&;
    using pointer = T*;
    using const_pointer = const T*;
    using iterator = T*;
    using const_iterator = const T*;

    static constexpr size_type INLINE_CAPACITY = N;

    prevector() = default;
    explicit prevector(size_type count) { resize(count); }
    prevector(size_type count, const T& value) { assign(count, value); }
    // The constraint keeps a call with two integers on the count-and-value overload. Forward
    // iterators are needed since assign() walks the range twice, to measure and to copy.
    template <std::forward_iterator Iterator>
    prevector(Iterator first, Iterator last)
    {
        assign(first, last);
    }
    explicit prevector(std::span<const T> elements) { assign(elements.begin(), elements.end()); }
    prevector(std::initializer_list<T> elements) { assign(elements.begin(), elements.end()); }
    prevector(const prevector& other) { assign(other.begin(), other.end()); }
    // Swaps with a fresh, empty object, so `other` ends up empty and inside its own storage.
    prevector(prevector&& other) noexcept { swap(other); }
    prevector& operator=(const prevector& other)
    {
        // assign() clears first and must not read from the sequence it fills.
        if (this != &other) assign(other.begin(), other.end());
        return *this;
    }
    prevector& operator=(prevector&& other) noexcept
    {
        // The old contents go with `taken` at the end of the scope, and moving an object onto
        // itself keeps its elements.
        prevector taken(std::move(other));
        swap(taken);
        return *this;
    }
    ~prevector()
    {
        if (!is_direct()) std::free(_union.indirect_contents.indirect);
    }

    size_type size() const { return is_direct() ? _size : _size - (N + 1); }
    bool empty() const { return size() == 0; }
    size_type capacity() const { return is_direct() ? N : _union.indirect_contents.capacity; }
    // Bytes of the heap block; 0 while the elements sit inside the object.
    size_t allocated_memory() const { return is_direct() ? 0 : size_t{capacity()} * sizeof(T); }

    T* data() { return is_direct() ? _union.direct : HeapBlock(); }
    const T* data() const { return is_direct() ? _union.direct : HeapBlock(); }
    iterator begin() { return data(); }
    const_iterator begin() const { return data(); }
    iterator end() { return data() + size(); }
    const_iterator end() const { return data() + size(); }
    T& operator[](size_type position) { return data()[position]; }
    const T& operator[](size_type position) const { return data()[position]; }
    T& front() { return *data(); }
    const T& front() const { return *data(); }
    T& back() { return data()[size() - 1]; }
    const T& back() const { return data()[size() - 1]; }

    void clear() { SetSize(0); }
    void reserve(size_type count)
    {
        if (count > capacity()) reallocate(count);
    }
    // With at most N elements the heap block is freed; otherwise it is cut to the exact size.
    void shrink_to_fit() { reallocate(size()); }
    void resize(size_type count)
    {
        // Read before the resize, as it marks where the new elements begin.
        const size_type old_size = size();
        resize_uninitialized(count);
        if (count > old_size) std::fill(begin() + old_size, end(), T{});
    }
    // As resize(), for a caller that overwrites the new elements at once.
    void resize_uninitialized(size_type count)
    {
        // The room must be there first: reserve() may change the form, and SetSize() encodes the
        // count for the form it finds.
        reserve(count);
        SetSize(count);
    }

    void assign(size_type count, const T& value)
    {
        // `value` may be an element of this sequence, which the lines below overwrite or move.
        const T copy = value;
        clear();
        resize_uninitialized(count);
        std::fill(begin(), end(), copy);
    }
    // The range must not lie in this sequence.
    template <std::forward_iterator Iterator>
    void assign(Iterator first, Iterator last)
    {
        clear();
        resize_uninitialized(static_cast<size_type>(std::distance(first, last)));
        std::copy(first, last, begin());
    }

    iterator insert(const_iterator position, const T& value)
    {
        // Opening the gap may shift or free the element that `value` refers to.
        const T copy = value;
        T* gap = OpenGap(position, 1);
        *gap = copy;
        return gap;
    }
    // The range must not lie in this sequence.
    template <std::forward_iterator Iterator>
    iterator insert(const_iterator position, Iterator first, Iterator last)
    {
        T* gap = OpenGap(position, static_cast<size_type>(std::distance(first, last)));
        std::copy(first, last, gap);
        return gap;
    }
    void push_back(const T& value) { insert(end(), value); }
    // The sequence must not be empty: the unsigned size would wrap around.
    void pop_back() { SetSize(size() - 1); }
    iterator erase(const_iterator position) { return erase(position, position + 1); }
    iterator erase(const_iterator first, const_iterator last)
    {
        T* target = begin() + (first - begin());
        // The tail may overlap its new place, hence memmove. Capacity and form stay, so the
        // returned pointer remains valid.
        std::memmove(target, last, (end() - last) * sizeof(T));
        SetSize(size() - static_cast<size_type>(last - first));
        return target;
    }

    void swap(prevector& other) noexcept
    {
        // Enough for both forms, since nothing in the object points into itself: heap blocks
        // change owner, inline elements are copied with the union.
        std::swap(_union, other._union);
        std::swap(_size, other._size);
    }

    // Changes the capacity, which must not be below the size; up to N elements come back into the object.
    void reallocate(size_type new_capacity)
    {
        if (new_capacity <= N) {
            if (!is_direct()) MoveInside();
        } else if (!is_direct()) {
            // realloc keeps the elements and may move the block. _size stays, as the form does not
            // change.
            _union.indirect_contents.indirect = static_cast<char*>(
                std::realloc(_union.indirect_contents.indirect, size_t{new_capacity} * sizeof(T)));
            FATAL_CHECK(_union.indirect_contents.indirect);
            _union.indirect_contents.capacity = new_capacity;
        } else {
            char* new_indirect = static_cast<char*>(std::malloc(size_t{new_capacity} * sizeof(T)));
            FATAL_CHECK(new_indirect);
            // The copy must come before the next line, which overwrites the inline elements with
            // the pointer. _size is still the plain count here.
            std::memcpy(new_indirect, _union.direct, _size * sizeof(T));
            _union.indirect_contents.indirect = new_indirect;
            _union.indirect_contents.capacity = new_capacity;
            // Switches to the heap encoding: with N = 28, 28 elements are now stored as 57.
            _size += N + 1;
        }
    }

    friend bool operator==(const prevector& a, const prevector& b)
    {
        return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin());
    }
    // Shorter sequences come first; those of one size compare element by element.
    friend std::strong_ordering operator<=>(const prevector& a, const prevector& b)
    {
        if (a.size() != b.size()) return a.size() <=> b.size();
        return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end());
    }

private:
    bool is_direct() const { return _size <= N; }
    T* HeapBlock() const { return reinterpret_cast<T*>(_union.indirect_contents.indirect); }
    // Keeps the present form, so an emptied heap sequence has _size N + 1 and still owns its
    // block.
    void SetSize(size_type count) { _size = is_direct() ? count : count + N + 1; }

    void MoveInside()
    {
        const size_type count = size();
        // The pointer shares its bytes with `direct` and would be lost in the copy.
        char* block = _union.indirect_contents.indirect;
        std::memcpy(_union.direct, block, count * sizeof(T));
        std::free(block);
        _size = count;
    }

    // Makes room for `count` elements at `position`, counts them in the size and leaves them for
    // the caller to fill.
    T* OpenGap(const_iterator position, size_type count)
    {
        // Kept as an offset because reallocate() may invalidate `position`.
        const size_type offset = static_cast<size_type>(position - begin());
        const size_type new_size = size() + count;
        // Half as much again keeps repeated push_back() cheap: with N = 28, the 29th element
        // brings a capacity of 29 + 14 = 43.
        if (capacity() < new_size) reallocate(new_size + new_size / 2);
        T* gap = data() + offset;
        // Runs before SetSize(), while size() still tells how many old elements lie behind the
        // gap.
        std::memmove(gap + count, gap, (size() - offset) * sizeof(T));
        SetSize(new_size);
        return gap;
    }

#pragma pack(push, 1)
    // Packing keeps the union from being padded to the pointer's alignment, so _size can follow
    // directly: 28 one-byte elements and the counter take 32 bytes.
    union Storage {
        T direct[N];
        struct {
            char* indirect;
            size_type capacity;
        } indirect_contents;
    };
#pragma pack(pop)

    // Restores the alignment for the pointer that packing took away.
    alignas(char*) Storage _union{};
    // Up to N: that many elements inside the object. Above: N + 1 more than the elements on the heap.
    size_type _size{0};
};
