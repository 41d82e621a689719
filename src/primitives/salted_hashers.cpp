#include "primitives/salted_hashers.h"

#include "system/fast_random.h"

HashKeys::HashKeys()
{
    // Every block has containers of its own, and a new generator asks the random pool first.
    thread_local FastRandomGenerator random;
    k0 = random.Rand64();
    k1 = random.Rand64();
}

OutpointSipHasher::OutpointSipHasher(bool deterministic)
    : m_keys{deterministic ? HashKeys{0x8E819F2607A18DE6, 0xF4020D2E3983B0EB} : HashKeys{}}
{
}
