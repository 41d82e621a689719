#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"

#include <cstdint>
#include <vector>

class Descriptor;
class DescriptorXpubCache;
class FlatSigningProvider;

namespace wallet {

// What a descriptor stands for at one position. There is always a script.
struct DescriptorPosition {
    DescriptorPosition() = default;
    DescriptorPosition(std::vector<CScript> scripts, const FlatSigningProvider& found);

    std::vector<CScript> scripts;
    std::vector<CPubKey> pubkeys;
};

// The positions from `begin` to before `end`, made on several threads when they are many. Stops at the first
// one to which the cache does not lead.
std::vector<DescriptorPosition> ExpandFromCache(const Descriptor& descriptor,
                                                const DescriptorXpubCache& cache, int32_t begin, int32_t end);

} // namespace wallet
