// The compact filters by which light clients find their blocks (BIP157, BIP158).
#pragma once

#include "chain/undo.h"
#include "filters/golomb_coded_set.h"
#include "primitives/block.h"
#include "util/uint256.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

enum class BlockFilterType : uint8_t {
    BASIC = 0,
};

// Empty for an unknown type.
const std::string& FilterTypeName(BlockFilterType type);
std::optional<BlockFilterType> FilterTypeFromName(std::string_view name);
const std::set<BlockFilterType>& AllFilterTypes();
// All names, for help texts.
const std::string& ListFilterTypeNames();

// The coded set of the scripts that a block pays to and spends from.
class BlockFilter
{
public:
    // Only to be assigned to.
    BlockFilter() = default;
    // Both throw std::invalid_argument for an unknown type.
    BlockFilter(BlockFilterType type, const CBlock& block, const CBlockUndo& undo);
    BlockFilter(BlockFilterType type, const uint256& block_hash, std::vector<unsigned char> encoded_set,
                bool skip_decode_check);

    BlockFilterType GetFilterType() const { return m_filter_type; }
    const uint256& BlockHash() const { return m_block_hash; }
    const GolombCodedSetFilter& CodedSet() const { return m_coded_set; }
    const std::vector<unsigned char>& EncodedBytes() const { return m_coded_set.EncodedBytes(); }

    uint256 FilterHash() const;
    // The header of this filter, which commits to all filters before it. The first one follows zeros.
    uint256 NextHeader(const uint256& previous_header) const;

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        sink << static_cast<uint8_t>(m_filter_type) << m_block_hash << EncodedBytes();
    }

private:
    GolombCodedSetParams ParamsForType() const;

    BlockFilterType m_filter_type{BlockFilterType::BASIC};
    uint256 m_block_hash;
    GolombCodedSetFilter m_coded_set;
};
