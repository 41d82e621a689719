#include "primitives/salted_hashers.h"

#include "system/fast_random.h"

HashKeys::HashKeys() : k0{FastRandomGenerator{}.Rand64()}, k1{FastRandomGenerator{}.Rand64()} {}

OutpointSipHasher::OutpointSipHasher(bool deterministic)
    : m_keys{deterministic ? HashKeys{0x8E819F2607A18DE6, 0xF4020D2E3983B0EB} : HashKeys{}}
{
}
