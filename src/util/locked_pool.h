#pragma once

#include "util/locks.h"

#include <cstddef>
#include <list>
#include <map>
#include <memory>
#include <unordered_map>

// Where a pool gets its pages from.
class LockedPageAllocator
{
public:
    virtual ~LockedPageAllocator() = default;
    // Page-aligned memory of at least that length, or null. `locked` tells whether it stays out of the swap.
    virtual void* LockPages(std::size_t length, bool* locked) = 0;
    // Wipes the pages and lets them be swapped again.
    virtual void UnlockPages(void* address, std::size_t length) = 0;
    // How many bytes the process may lock; the largest value when there is no limit.
    virtual std::size_t LockableLimit() = 0;
};

class PosixLockedPageAllocator : public LockedPageAllocator
{
public:
    PosixLockedPageAllocator();
    void* LockPages(std::size_t length, bool* locked) override;
    void UnlockPages(void* address, std::size_t length) override;
    std::size_t LockableLimit() override;

private:
    std::size_t m_page_size;
};

// Hands out pieces of one range of memory: the smallest free chunk that fits, taken from its high end.
class Arena
{
public:
    struct Stats {
        std::size_t used;
        std::size_t free;
        std::size_t total;
        std::size_t chunks_used;
        std::size_t chunks_free;
    };

    // `alignment` is a power of two and divides the size.
    Arena(void* base, std::size_t size, std::size_t alignment);
    virtual ~Arena() = default;
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    // Null when nothing fits.
    void* allocate(std::size_t size);
    // Throws std::runtime_error for anything but a block in use.
    void release(void* address);
    Stats Statistics() const;
    bool addressInArena(void* address) const;

private:
    using ChunksBySize = std::multimap<std::size_t, char*>;
    using ChunkIndex = std::unordered_map<char*, ChunksBySize::iterator>;

    void AddFreeChunk(char* start, std::size_t size);
    void RemoveFreeChunk(ChunksBySize::iterator chunk);

    ChunksBySize m_free_by_size;
    ChunkIndex m_free_by_start;
    ChunkIndex m_free_by_end;
    std::unordered_map<char*, std::size_t> m_used;
    char* m_base;
    char* m_end;
    std::size_t m_alignment;
};

// Memory for secrets: locked against swapping, left out of core dumps, wiped at the end.
class LockedPool
{
public:
    static constexpr std::size_t ARENA_SIZE{262'144};
    static constexpr std::size_t ARENA_ALIGNMENT{16};

    // Asked when pages cannot be locked; false gives them back.
    using LockFailureCallback = bool (*)();

    struct Stats {
        std::size_t used;
        std::size_t free;
        std::size_t total;
        std::size_t locked;
        std::size_t chunks_used;
        std::size_t chunks_free;
    };

    explicit LockedPool(std::unique_ptr<LockedPageAllocator> allocator,
                        LockFailureCallback lock_failure_callback = nullptr);
    LockedPool(const LockedPool&) = delete;
    LockedPool& operator=(const LockedPool&) = delete;

    // The pool of the whole process.
    static LockedPool& GetShared();

    // Null for nothing, for more than ARENA_SIZE and when no memory can be had.
    void* allocate(std::size_t size);
    // Throws std::runtime_error for anything but a block in use.
    void release(void* address);
    Stats Statistics() const;

private:
    class LockedPageArena : public Arena
    {
    public:
        LockedPageArena(LockedPageAllocator& allocator, void* base, std::size_t size, std::size_t alignment);
        ~LockedPageArena() override;

    private:
        void* m_locked_base;
        std::size_t m_locked_size;
        LockedPageAllocator& m_allocator;
    };

    static bool ContinueUnlocked() { return true; }
    bool AddArena(std::size_t size, std::size_t alignment) REQUIRES(m_mutex);

    std::unique_ptr<LockedPageAllocator> m_allocator GUARDED_BY(m_mutex);
    std::list<LockedPageArena> m_arenas GUARDED_BY(m_mutex);
    LockFailureCallback m_lock_failure_callback;
    std::size_t m_cumulative_locked_bytes GUARDED_BY(m_mutex){0};
    mutable Mutex m_mutex;
};
