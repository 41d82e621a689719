/*
 * Serves small blocks from page ranges that are locked against swapping where the system allows
 * it. The pool asks its arenas in turn and adds another when none has room; an arena splits and
 * joins chunks inside its range, and its destructor gives the range back to be wiped. Arenas do no
 * locking of their own and rely on the pool's mutex. Within an arena the three maps of free chunks
 * describe the same chunks and must change together.
 */
#include "util/locked_pool.h"

#include "util/cleanse.h"

#include <limits>
#include <stdexcept>
#include <utility>

#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

constexpr std::size_t AlignUp(std::size_t size, std::size_t alignment)
{
    // Holds only for powers of two: 20 aligned to 16 gives 35 with the low four bits cleared,
    // which is 32, while 32 stays 32.
    return (size + alignment - 1) & ~(alignment - 1);
}

} // namespace

PosixLockedPageAllocator::PosixLockedPageAllocator() : m_page_size(sysconf(_SC_PAGESIZE)) {}

void* PosixLockedPageAllocator::LockPages(std::size_t length, bool* locked)
{
    length = AlignUp(length, m_page_size);
    void* address = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // mmap() reports failure with MAP_FAILED, which is not null.
    if (address == MAP_FAILED) return nullptr;
    *locked = mlock(address, length) == 0;
    madvise(address, length, MADV_DONTDUMP);
    return address;
}

// The pages stay mapped: objects that end late may still touch them.
void PosixLockedPageAllocator::UnlockPages(void* address, std::size_t length)
{
    length = AlignUp(length, m_page_size);
    // Wiped while still locked, because after munlock() the contents could reach the swap.
    CleanseMemory(address, length);
    munlock(address, length);
}

std::size_t PosixLockedPageAllocator::LockableLimit()
{
    rlimit limit;
    if (getrlimit(RLIMIT_MEMLOCK, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) {
        return std::numeric_limits<std::size_t>::max();
    }
    // Rounds down to whole pages: 10000 bytes with pages of 4096 give 8192, and less than one page
    // gives 0.
    return limit.rlim_cur / m_page_size * m_page_size;
}

Arena::Arena(void* base, std::size_t size, std::size_t alignment)
    : m_base{static_cast<char*>(base)}, m_end{m_base + size}, m_alignment{alignment}
{
    AddFreeChunk(m_base, size);
}

void Arena::AddFreeChunk(char* start, std::size_t size)
{
    // Iterators of a multimap stay valid while other entries come and go, so both indexes can hold
    // them.
    const auto chunk = m_free_by_size.emplace(size, start);
    m_free_by_start[start] = chunk;
    m_free_by_end[start + size] = chunk;
}

void Arena::RemoveFreeChunk(ChunksBySize::iterator chunk)
{
    const auto [size, start] = *chunk;
    m_free_by_start.erase(start);
    m_free_by_end.erase(start + size);
    m_free_by_size.erase(chunk);
}

void* Arena::allocate(std::size_t size)
{
    size = AlignUp(size, m_alignment);
    // Also catches sizes so close to the maximum that rounding up wrapped around to 0.
    if (size == 0) return nullptr;
    const auto chunk = m_free_by_size.lower_bound(size);
    if (chunk == m_free_by_size.end()) return nullptr;
    // Copies the pair, since RemoveFreeChunk() destroys the entry before the values are last used.
    const auto [chunk_size, start] = *chunk;
    // From a free chunk of 64 bytes at offset 0, a request for 20 is rounded to 32 and gets
    // offsets 32 to 63; 0 to 31 stay free.
    const std::size_t remaining = chunk_size - size;
    m_used.emplace(start + remaining, size);
    RemoveFreeChunk(chunk);
    if (remaining > 0) AddFreeChunk(start, remaining);
    return start + remaining;
}

void Arena::release(void* address)
{
    if (!address) return;
    const auto used = m_used.find(static_cast<char*>(address));
    if (used == m_used.end()) throw std::runtime_error{"Arena: invalid or double free"};
    char* start = used->first;
    std::size_t size = used->second;
    m_used.erase(used);
    // Joins the block with a free chunk that ends where it starts, then with one that starts where
    // it ends, so two free chunks never lie side by side.
    if (const auto before = m_free_by_end.find(start); before != m_free_by_end.end()) {
        const auto chunk = before->second;
        start = chunk->second;
        size += chunk->first;
        RemoveFreeChunk(chunk);
    }
    // start + size is still the block's old end: the first join lowered the start by as much as it
    // raised the size.
    if (const auto after = m_free_by_start.find(start + size); after != m_free_by_start.end()) {
        const auto chunk = after->second;
        size += chunk->first;
        RemoveFreeChunk(chunk);
    }
    AddFreeChunk(start, size);
}

Arena::Stats Arena::Statistics() const
{
    Stats stats{0, 0, 0, m_used.size(), m_free_by_size.size()};
    for (const auto& [start, size] : m_used) stats.used += size;
    for (const auto& [size, start] : m_free_by_size) stats.free += size;
    stats.total = stats.used + stats.free;
    return stats;
}

bool Arena::addressInArena(void* address) const { return address >= m_base && address < m_end; }

LockedPool::LockedPageArena::LockedPageArena(LockedPageAllocator& allocator, void* base, std::size_t size,
                                             std::size_t alignment)
    : Arena{base, size, alignment}, m_locked_base{base}, m_locked_size{size}, m_allocator{allocator}
{
}

// The pool declares its allocator before its arenas, so they are destroyed first and the reference
// is still valid here.
LockedPool::LockedPageArena::~LockedPageArena() { m_allocator.UnlockPages(m_locked_base, m_locked_size); }

LockedPool::LockedPool(std::unique_ptr<LockedPageAllocator> allocator,
                       LockFailureCallback lock_failure_callback)
    : m_allocator{std::move(allocator)}, m_lock_failure_callback{lock_failure_callback}
{
}

LockedPool& LockedPool::GetShared()
{
    static LockedPool pool{std::make_unique<PosixLockedPageAllocator>(), ContinueUnlocked};
    return pool;
}

void* LockedPool::allocate(std::size_t size)
{
    UniqueLock lock{m_mutex};
    // A larger request would not fit even into a new arena.
    if (size == 0 || size > ARENA_SIZE) return nullptr;
    for (LockedPageArena& arena : m_arenas) {
        if (void* address = arena.allocate(size)) return address;
    }
    // The first arena may be smaller than ARENA_SIZE because of the limit, so the second try can
    // still give null.
    return AddArena(ARENA_SIZE, ARENA_ALIGNMENT) ? m_arenas.back().allocate(size) : nullptr;
}

// Only the first arena keeps within the limit: better unlocked secrets than no secrets.
bool LockedPool::AddArena(std::size_t size, std::size_t alignment)
{
    if (m_arenas.empty()) {
        const std::size_t limit = m_allocator->LockableLimit();
        // A limit of 0 leaves the size as it is; locking may then fail and the callback decides.
        if (limit > 0 && limit < size) size = limit;
    }
    bool locked = false;
    void* address = m_allocator->LockPages(size, &locked);
    if (!address) return false;
    if (locked) {
        m_cumulative_locked_bytes += size;
    } else if (m_lock_failure_callback && !m_lock_failure_callback()) {
        m_allocator->UnlockPages(address, size);
        return false;
    }
    // Built in place, since an arena cannot be copied; list nodes also keep their address as more
    // are added.
    m_arenas.emplace_back(*m_allocator, address, size, alignment);
    return true;
}

void LockedPool::release(void* address)
{
    UniqueLock lock{m_mutex};
    for (LockedPageArena& arena : m_arenas) {
        if (arena.addressInArena(address)) return arena.release(address);
    }
    // Null ends here too, as it lies in no arena, whereas Arena::release() ignores it.
    throw std::runtime_error{"LockedPool: invalid address not pointing to any arena"};
}

LockedPool::Stats LockedPool::Statistics() const
{
    UniqueLock lock{m_mutex};
    Stats stats{0, 0, 0, m_cumulative_locked_bytes, 0, 0};
    for (const LockedPageArena& arena : m_arenas) {
        const Arena::Stats part{arena.Statistics()};
        stats.used += part.used;
        stats.free += part.free;
        stats.total += part.total;
        stats.chunks_used += part.chunks_used;
        stats.chunks_free += part.chunks_free;
    }
    return stats;
}
