#pragma once

#include "util/cleanse.h"
#include "util/locked_pool.h"

#include <cstddef>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <vector>

// Wipes memory from the heap before giving it back, for containers that may have held a secret.
template <typename T>
struct cleansing_allocator : std::allocator<T> {
    cleansing_allocator() noexcept = default;
    template <typename U>
    cleansing_allocator(const cleansing_allocator<U>&) noexcept
    {
    }

    // Elements that are made without a value stay as they are: whoever grows a buffer fills it.
    template <typename U>
    void construct(U* place)
    {
        ::new (static_cast<void*>(place)) U;
    }
    template <typename U, typename... Args>
    void construct(U* place, Args&&... args)
    {
        std::construct_at(place, std::forward<Args>(args)...);
    }

    void deallocate(T* memory, std::size_t count)
    {
        CleanseMemory(memory, count * sizeof(T));
        std::allocator<T>::deallocate(memory, count);
    }

    template <typename U>
    struct rebind {
        using other = cleansing_allocator<U>;
    };
};

// Keeps a container's elements in locked memory and wipes them when they go. A container holds at most
// LockedPool::ARENA_SIZE bytes.
template <typename T>
struct secure_allocator {
    using value_type = T;

    secure_allocator() noexcept = default;
    template <typename U>
    secure_allocator(const secure_allocator<U>&) noexcept
    {
    }

    T* allocate(std::size_t count)
    {
        if (count > LockedPool::ARENA_SIZE / sizeof(T)) throw std::bad_alloc{};
        void* memory = LockedPool::GetShared().allocate(count * sizeof(T));
        if (!memory) throw std::bad_alloc{};
        return static_cast<T*>(memory);
    }

    void deallocate(T* memory, std::size_t count)
    {
        CleanseMemory(memory, count * sizeof(T));
        LockedPool::GetShared().release(memory);
    }

    template <typename U>
    bool operator==(const secure_allocator<U>&) const noexcept
    {
        return true;
    }
};

using SecureText = std::basic_string<char, std::char_traits<char>, secure_allocator<char>>;
using SecureBytes = std::vector<unsigned char, secure_allocator<unsigned char>>;

// Destroys and wipes one secret object; see MakeSecureUnique.
template <typename T>
struct SecureDeleter {
    void operator()(T* object) const
    {
        std::destroy_at(object);
        secure_allocator<T>{}.deallocate(object, 1);
    }
};

template <typename T>
using SecureUniquePtr = std::unique_ptr<T, SecureDeleter<T>>;

// Short texts would stand in the object itself, outside locked memory, hence the reserve. Move the result on.
inline SecureText MakeSecureText(std::string_view text)
{
    SecureText secret;
    secret.reserve(100);
    secret.assign(text);
    return secret;
}

// One object in locked memory.
template <typename T, typename... Args>
SecureUniquePtr<T> MakeSecureUnique(Args&&... args)
{
    secure_allocator<T> allocator;
    T* memory = allocator.allocate(1);
    try {
        return SecureUniquePtr<T>{std::construct_at(memory, std::forward<Args>(args)...)};
    } catch (...) {
        allocator.deallocate(memory, 1);
        throw;
    }
}
