#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Incremental SHA-256. A copy taken in mid-message goes on independently, so a common prefix is hashed once.
class Sha256Hasher
{
public:
    static constexpr size_t OUTPUT_SIZE = 32;

    Sha256Hasher() { Reset(); }
    Sha256Hasher& Write(const unsigned char* data, size_t length);
    // Writes 32 bytes. The hasher is used again only after Reset().
    void Finalize(unsigned char* out);
    Sha256Hasher& Reset();

private:
    uint32_t m_state[8];
    unsigned char m_buffer[64];
    uint64_t m_count;
};

// Double SHA-256 of each of `blocks` inputs of 64 bytes; digest i goes to out + 32 * i. `out` may equal `in`.
void DoubleSha256Blocks64(unsigned char* out, const unsigned char* in, size_t blocks);

// The families of processor routines that a selection may use. The other two need Sse4 as well.
enum class Sha256ImplMask : uint8_t { None = 0, Sse4 = 1, Avx2 = 2, ShaNi = 4, All = 7 };

constexpr Sha256ImplMask operator|(Sha256ImplMask a, Sha256ImplMask b)
{
    return static_cast<Sha256ImplMask>(static_cast<uint8_t>(a) | static_cast<uint8_t>(b));
}

// Installs the fastest allowed routines, tests them and names them for the log. Call it before other threads
// hash; without it everything is hashed by the portable routines.
std::string SelectSha256Implementation(Sha256ImplMask allowed = Sha256ImplMask::All);
