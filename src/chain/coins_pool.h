#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

// Memory for the entries of one coins cache, cut from large chunks that go back only when the pool goes.
//
// Blocks that were given back are used again for requests of their size. Large requests go to the heap.
class CoinsPoolResource
{
public:
    static constexpr size_t CHUNK_BYTES = 262'144;

    CoinsPoolResource() { AddChunk(); }
    CoinsPoolResource(const CoinsPoolResource&) = delete;
    CoinsPoolResource& operator=(const CoinsPoolResource&) = delete;

    void* Allocate(size_t bytes);
    // `bytes` is what was asked for.
    void Release(void* block, size_t bytes);

    size_t ChunkCount() const { return m_chunks.size(); }

private:
    static constexpr size_t UNIT = 8;
    static constexpr size_t LARGEST_BLOCK = 144;

    struct FreeBlock {
        FreeBlock* next;
    };

    static size_t UnitsFor(size_t bytes) { return bytes == 0 ? 1 : (bytes + UNIT - 1) / UNIT; }
    void AddChunk();
    void PushFree(void* block, size_t units);

    std::vector<std::unique_ptr<std::byte[]>> m_chunks;
    // By size in units.
    std::array<FreeBlock*, LARGEST_BLOCK / UNIT + 1> m_free{};
    // What is left of the newest chunk.
    std::byte* m_position = nullptr;
    std::byte* m_end = nullptr;
};
