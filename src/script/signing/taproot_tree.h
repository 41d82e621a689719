// Taproot script trees: building them, what spending their outputs takes, and finding them again from that.
#pragma once

#include "keys/public_key.h"
#include "util/uint256.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

// Shorter control blocks first: they are the cheaper ones to spend with.
struct ShorterFirst {
    bool operator()(const std::vector<unsigned char>& left, const std::vector<unsigned char>& right) const
    {
        if (left.size() != right.size()) return left.size() < right.size();
        return left < right;
    }
};

struct TaprootSpendInfo {
    // All zero while unknown.
    XOnlyKey internal_key;
    // Zero for an output without scripts.
    uint256 merkle_root;
    // The control blocks of every known leaf, by script and leaf version.
    std::map<std::pair<std::vector<unsigned char>, int>, std::set<std::vector<unsigned char>, ShorterFirst>>
        leaf_scripts;

    // Takes from the other what is missing here.
    void MergeFrom(TaprootSpendInfo other);
};

// Builds a script tree from its leaves, given depth first and left to right.
//
// Leaves that cannot belong to one tree spoil the builder for good; IsComplete then stays false.
class TaprootBuilder
{
public:
    // Whether leaves at these depths, in this order, make one tree.
    static bool ValidDepths(const std::vector<int>& depths);

    // Only tracked leaves can be spent with what SpendInfo tells.
    TaprootBuilder& AddLeaf(int depth, std::span<const unsigned char> script, int leaf_version,
                            bool track = true);
    // A subtree of which only the hash is known.
    TaprootBuilder& AddHiddenNode(int depth, const uint256& hash);

    bool IsComplete() const;

    // The tree must be complete. OutputKey and SpendInfo need this first.
    TaprootBuilder& FinalizeWithInternalKey(const XOnlyKey& internal_key);
    const XOnlyKey& OutputKey() const { return m_output_key; }
    TaprootSpendInfo SpendInfo() const;

    // Depth, leaf version and script of the tracked leaves of a complete tree, left to right.
    std::vector<std::tuple<uint8_t, uint8_t, std::vector<unsigned char>>> TreeTuples() const;

private:
    struct TaprootLeaf {
        std::vector<unsigned char> script;
        int leaf_version;
        // From the leaf's own sibling up to the root's child.
        std::vector<uint256> merkle_branch;
    };
    struct TaprootNode {
        uint256 hash;
        std::vector<TaprootLeaf> leaves;
    };

    static TaprootNode Combine(TaprootNode incoming, TaprootNode waiting);
    void Insert(TaprootNode node, int depth);

    bool m_well_formed{true};
    // At each depth the finished subtree that waits for its sibling.
    std::vector<std::optional<TaprootNode>> m_branch;
    XOnlyKey m_inner_key;
    XOnlyKey m_output_key;
    bool m_output_parity{false};
};

// The tree's leaves as depth, script and leaf version; none when the spend data leaves a part of it unknown
// or belongs to another output key.
std::optional<std::vector<std::tuple<int, std::vector<unsigned char>, int>>>
RebuildTaprootTree(const TaprootSpendInfo& spend, const XOnlyKey& output_key);
