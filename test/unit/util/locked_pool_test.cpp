/*
 * Checks how memory for secrets is handed out at three levels. An Arena divides a block it is
 * given into chunks, a LockedPool gets its arenas from a LockedPageAllocator as they are needed,
 * and SecureBytes is a container on top. FakePages takes the place of the system's page locking,
 * so that each pool test can choose the limit and whether locking succeeds.
 */
#include "util/locked_pool.h"

#include "util/secret_allocators.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <stdexcept>

namespace {

constexpr std::size_t ARENA_SIZE = LockedPool::ARENA_SIZE;

// Ordinary memory under a limit of our choice.
class FakePages : public LockedPageAllocator
{
public:
    FakePages(std::size_t limit, bool locks) : m_limit{limit}, m_locks{locks} {}
    void* LockPages(std::size_t length, bool* locked) override
    {
        *locked = m_locks;
        // aligned_alloc wants a size that is a multiple of the alignment, so 1 byte becomes 4096
        // and 8192 stays.
        return std::aligned_alloc(4096, (length + 4095) / 4096 * 4096);
    }
    void UnlockPages(void* address, std::size_t) override { std::free(address); }
    std::size_t LockableLimit() override { return m_limit; }

private:
    std::size_t m_limit;
    bool m_locks;
};

TEST(Arena, TheBestChunkIsTakenFromItsHighEnd)
{
    alignas(16) static char memory[1024];
    Arena arena{memory, sizeof(memory), 16};
    void* last = arena.allocate(1);
    EXPECT_EQ(last, memory + 1008);
    void* medium = arena.allocate(64);
    void* wall = arena.allocate(16);
    void* small = arena.allocate(32);
    // last, wall and front stay in use and keep the released blocks from merging, so the free
    // chunks below have 64, 32 and 880 bytes.
    void* front = arena.allocate(16);
    arena.release(medium);
    arena.release(small);
    EXPECT_EQ(arena.Statistics().chunks_free, 3u);
    // The 32-byte chunk fits exactly and is preferred to the larger ones, which leaves two.
    EXPECT_EQ(arena.allocate(32), small);
    EXPECT_EQ(arena.Statistics().chunks_free, 2u);

    EXPECT_THROW(arena.release(medium), std::runtime_error);
    EXPECT_THROW(arena.release(memory + 1016), std::runtime_error);
    for (void* block : {wall, last, front, small}) arena.release(block);
    const Arena::Stats stats{arena.Statistics()};
    EXPECT_EQ(stats.chunks_free, 1u);
    EXPECT_EQ(stats.free, sizeof(memory));
    EXPECT_EQ(arena.allocate(0), nullptr);
    EXPECT_EQ(arena.allocate(1025), nullptr);
}

TEST(LockedPool, OnlyTheFirstArenaKeepsWithinTheLimit)
{
    LockedPool pool{std::make_unique<FakePages>(8192, true)};
    EXPECT_EQ(pool.allocate(0), nullptr);
    EXPECT_EQ(pool.allocate(ARENA_SIZE + 1), nullptr);
    EXPECT_EQ(pool.Statistics().total, 0u);
    // The first arena has just the 8192 bytes of the limit, too few for this request, but it
    // stays; the next request adds one of full size.
    EXPECT_EQ(pool.allocate(ARENA_SIZE), nullptr);
    EXPECT_EQ(pool.Statistics().locked, 8192u);
    void* block = pool.allocate(ARENA_SIZE);
    EXPECT_NE(block, nullptr);
    EXPECT_EQ(pool.Statistics().total, 8192 + ARENA_SIZE);
    pool.release(block);
    EXPECT_EQ(pool.Statistics().used, 0u);
    int foreign;
    EXPECT_THROW(pool.release(&foreign), std::runtime_error);
}

TEST(LockedPool, PagesThatCannotBeLockedAreUsedUnlessRefused)
{
    LockedPool careless{std::make_unique<FakePages>(0, false)};
    EXPECT_NE(careless.allocate(16), nullptr);
    EXPECT_EQ(careless.Statistics().locked, 0u);
    // Without a callback unlocked pages are used; one that answers false refuses them.
    LockedPool strict{std::make_unique<FakePages>(0, false), [] { return false; }};
    EXPECT_EQ(strict.allocate(16), nullptr);
}

TEST(SecureAllocator, SecretsAreWipedWhenTheyGo)
{
    SecureBytes secret(64, 0xaa);
    const unsigned char* memory = secret.data();
    SecureBytes{}.swap(secret);
    EXPECT_EQ(std::count(memory, memory + 64, 0), 64);
    EXPECT_THROW(SecureBytes(ARENA_SIZE + 1), std::bad_alloc);
}

} // namespace
