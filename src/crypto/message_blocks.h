#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

// What the hashers that work in blocks have in common.

// One bit and then zeros: what stands between a message and its length.
constexpr std::array<unsigned char, 128> MESSAGE_PADDING = {0x80};

// Hands whole blocks straight from `data` to compress(blocks, count); only a tail waits in the buffer.
template <size_t BLOCK_SIZE, typename Compress>
void WriteInBlocks(unsigned char (&buffer)[BLOCK_SIZE], uint64_t& count, const unsigned char* data,
                   size_t length, Compress&& compress)
{
    size_t buffered = count % BLOCK_SIZE;
    count += length;
    if (buffered != 0 && buffered + length >= BLOCK_SIZE) {
        const size_t missing = BLOCK_SIZE - buffered;
        std::memcpy(buffer + buffered, data, missing);
        compress(buffer, size_t{1});
        data += missing;
        length -= missing;
        buffered = 0;
    }
    if (const size_t blocks = length / BLOCK_SIZE) {
        compress(data, blocks);
        data += blocks * BLOCK_SIZE;
        length -= blocks * BLOCK_SIZE;
    }
    if (length != 0) std::memcpy(buffer + buffered, data, length);
}
