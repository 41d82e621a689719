/*
 * Builds or reloads the filter of a block: the scripts of its outputs and of the coins it spends
 * go into a Golomb-coded set keyed by the block hash. A single table supplies the names and coding
 * parameters of the types, and the lookups scan it. The filter's hash is combined with the
 * previous header to make the next one.
 */
#include "filters/block_filter.h"

#include "serialize/hash.h"
#include "util/byte_order.h"
#include "util/text.h"

#include <array>
#include <ranges>
#include <span>
#include <stdexcept>
#include <utility>

namespace {

struct FilterTypeRow {
    BlockFilterType type;
    std::string name;
    uint8_t P;
    uint32_t M;
};

// In the order of the codes.
const std::array<FilterTypeRow, 1>& FilterTypes()
{
    // Built at the first call, so it is ready even for static initializers elsewhere, and pointers
    // to its rows stay valid.
    static const std::array<FilterTypeRow, 1> types{{{BlockFilterType::BASIC, "basic", 19, 784'931}}};
    return types;
}

// Null for an unknown type.
const FilterTypeRow* FindFilterType(BlockFilterType type)
{
    for (const FilterTypeRow& row : FilterTypes()) {
        if (row.type == type) return &row;
    }
    return nullptr;
}

// All scripts that a wallet may look for. They may repeat, and belong to block and undo data.
std::vector<std::span<const unsigned char>> CollectScripts(const CBlock& block, const CBlockUndo& undo)
{
    std::vector<std::span<const unsigned char>> scripts;
    const auto add = [&](const CScript& script) { scripts.emplace_back(script.data(), script.size()); };
    for (const TransactionRef& tx : block.vtx) {
        for (const CTxOut& output : tx->vout) {
            const CScript& script = output.scriptPubKey;
            // The empty test comes first, since script[0] needs a byte. Outputs that start with
            // OP_RETURN cannot be spent, so the coins below need no such test.
            if (!script.empty() && script[0] != OP_RETURN) add(script);
        }
    }
    for (const CTxUndo& tx : undo.transactions) {
        for (const UnspentCoin& coin : tx.spent_coins) {
            if (!coin.out.scriptPubKey.empty()) add(coin.out.scriptPubKey);
        }
    }
    return scripts;
}

} // namespace

const std::string& FilterTypeName(BlockFilterType type)
{
    static const std::string UNKNOWN;
    const FilterTypeRow* const row = FindFilterType(type);
    // The fallback is static too, because a reference is returned.
    return row ? row->name : UNKNOWN;
}

std::optional<BlockFilterType> FilterTypeFromName(std::string_view name)
{
    for (const FilterTypeRow& row : FilterTypes()) {
        if (row.name == name) return row.type;
    }
    return std::nullopt;
}

const std::set<BlockFilterType>& AllFilterTypes()
{
    static const std::set<BlockFilterType> types = [] {
        std::set<BlockFilterType> result;
        for (const FilterTypeRow& row : FilterTypes()) result.insert(row.type);
        return result;
    }();
    return types;
}

const std::string& ListFilterTypeNames()
{
    static const std::string names = JoinTexts(FilterTypes() | std::views::transform(&FilterTypeRow::name));
    return names;
}

// ParamsForType() reads m_filter_type and m_block_hash, so both must be declared before
// m_coded_set. Braces evaluate in order: an unknown type throws before any script is collected.
BlockFilter::BlockFilter(BlockFilterType type, const CBlock& block, const CBlockUndo& undo)
    : m_filter_type{type}, m_block_hash{block.GetHash()}, m_coded_set{ParamsForType(),
                                                                      CollectScripts(block, undo)}
{
}

// Takes a set that is already encoded. `block_hash` must be that of the block it was built from,
// or the derived keys will not fit it.
BlockFilter::BlockFilter(BlockFilterType type, const uint256& block_hash,
                         std::vector<unsigned char> encoded_set, bool skip_decode_check)
    : m_filter_type{type}, m_block_hash{block_hash}, m_coded_set{ParamsForType(), std::move(encoded_set),
                                                                 skip_decode_check}
{
}

GolombCodedSetParams BlockFilter::ParamsForType() const
{
    const FilterTypeRow* const row = FindFilterType(m_filter_type);
    if (!row) throw std::invalid_argument("unknown filter_type");
    // The first 16 bytes of the block hash are the SipHash key, which ties a filter to its block.
    return {.m_sip_k0 = ReadLittleEndian64(m_block_hash.data()),
            .m_sip_k1 = ReadLittleEndian64(m_block_hash.data() + 8),
            .m_P = row->P,
            .m_M = row->M};
}

uint256 BlockFilter::FilterHash() const { return DoubleSha256(EncodedBytes()); }

uint256 BlockFilter::NextHeader(const uint256& previous_header) const
{
    // Through `previous_header` the result also depends on the filters before this one. The filter
    // hash goes in first; the other order would give a different header.
    HashingWriter writer;
    writer << FilterHash() << previous_header;
    return writer.DoubleSha256();
}
