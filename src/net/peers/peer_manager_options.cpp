/*
 * Fills the peer manager's options from command-line arguments, through overloads of one helper
 * that are picked by the type of the field.
 */
#include "net/peers/peer_manager_options.h"

#include "common/args.h"

#include <algorithm>
#include <limits>

namespace {

void Apply(std::optional<bool> value, bool& field)
{
    if (value) field = *value;
}

void Apply(std::optional<int64_t> value, uint32_t& field)
{
    // Clamped before it is narrowed: -1 becomes 0 and 5,000,000,000 becomes 4,294,967,295, where a
    // plain conversion would wrap around.
    if (value) field = std::clamp<int64_t>(*value, 0, std::numeric_limits<uint32_t>::max());
}

} // namespace

void ApplyPeerManagerArgs(const ArgsManager& args, PeerManager::Options& options)
{
    Apply(args.OptionBool("-txreconciliation"), options.reconcile_txs);
    Apply(args.OptionInt("-maxorphantx"), options.max_orphan_txs);
    Apply(args.OptionInt("-blockreconstructionextratxn"), options.max_extra_txs);
    Apply(args.OptionBool("-blocksonly"), options.ignore_incoming_txs);
}
