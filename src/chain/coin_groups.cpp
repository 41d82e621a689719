/*
 * Collects the cursor's coins into one group per transaction and hands each over when the next
 * transaction begins or the cursor ends. Coins of a transaction must therefore come in succession.
 * The group is reused, so a visitor must copy what it wants to keep.
 */
#include "chain/coin_groups.h"

#include <algorithm>

bool WalkTxCoins(CCoinsViewCursor& cursor, const std::function<void(const TxCoins&)>& visit,
                 const std::function<void()>& interruption)
{
    TxCoins group;
    auto& outputs = group.outputs;
    const auto finish_group = [&] {
        if (outputs.empty()) return;
        // Databases have high indexes in the order of their key bytes.
        const auto order = [](const auto& a, const auto& b) { return a.first < b.first; };
        if (!std::is_sorted(outputs.begin(), outputs.end(), order)) {
            std::sort(outputs.begin(), outputs.end(), order);
        }
        visit(group);
        outputs.clear();
    };

    for (; cursor.IsValid(); cursor.Next()) {
        if (interruption) interruption();
        COutPoint outpoint;
        if (!cursor.CurrentKey(outpoint)) return false;
        // Harmless at the first coin, since no outputs are collected yet.
        if (outpoint.hash != group.txid) finish_group();
        group.txid = outpoint.hash;
        // On failure the group begun is not visited.
        if (!cursor.CurrentValue(outputs.emplace_back(outpoint.n, UnspentCoin{}).second)) return false;
    }
    finish_group();
    return true;
}
