#include "wallet/keys/script_expansion.h"

#include "script/descriptor/descriptor.h"

#include <algorithm>
#include <thread>
#include <utility>

namespace wallet {

namespace {

// False, with an empty position, when the cache lacks a key.
bool Expand(const Descriptor& descriptor, const DescriptorXpubCache& cache, int32_t index,
            DescriptorPosition& position)
{
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    if (!descriptor.ExpandAtFromCache(index, cache, scripts, found)) return false;
    position = {std::move(scripts), found};
    return true;
}

} // namespace

DescriptorPosition::DescriptorPosition(std::vector<CScript> scripts_in, const FlatSigningProvider& found)
    : scripts{std::move(scripts_in)}
{
    pubkeys.reserve(found.pubkey_map.size());
    for (const auto& [id, pubkey] : found.pubkey_map) pubkeys.push_back(pubkey);
}

std::vector<DescriptorPosition> ExpandFromCache(const Descriptor& descriptor,
                                                const DescriptorXpubCache& cache, int32_t begin, int32_t end)
{
    // Fewer take less time than a thread's start is worth.
    static constexpr int32_t POSITIONS_PER_THREAD = 100;

    DescriptorPosition first;
    if (begin < 0 || begin >= end || !Expand(descriptor, cache, begin, first)) return {};
    std::vector<DescriptorPosition> positions(end - begin);
    positions.front() = std::move(first);

    const int32_t remaining = end - begin - 1;
    const int32_t processors = std::max<int32_t>(std::thread::hardware_concurrency(), 1);
    const int32_t parts = std::clamp(remaining / POSITIONS_PER_THREAD, 1, processors);
    const auto expand_part = [&](int32_t part) {
        const auto boundary = [&](int32_t number) {
            return 1 + static_cast<int32_t>(int64_t{remaining} * number / parts);
        };
        for (int32_t i = boundary(part); i < boundary(part + 1); ++i)
            if (!Expand(descriptor, cache, begin + i, positions[i])) return;
    };
    {
        std::vector<std::jthread> threads;
        for (int32_t part = 1; part < parts; ++part) threads.emplace_back(expand_part, part);
        expand_part(0);
    }
    const auto missing =
        std::find_if(positions.begin(), positions.end(),
                     [](const DescriptorPosition& position) { return position.scripts.empty(); });
    positions.erase(missing, positions.end());
    return positions;
}

} // namespace wallet
