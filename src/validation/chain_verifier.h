#pragma once

#include "consensus/params.h"

#include <array>

class CCoinsView;
class Chainstate;
namespace kernel {
class Notifications;
} // namespace kernel

inline constexpr int DEFAULT_VERIFY_DEPTH = 6;
inline constexpr int DEFAULT_VERIFY_LEVEL = 3;

inline constexpr std::array<const char*, 6> CHECK_LEVEL_DESCRIPTIONS{
    "level 0 reads the blocks from disk",
    "level 1 verifies block validity",
    "level 2 verifies undo data",
    "level 3 checks disconnection of tip blocks",
    "level 4 tries to reconnect the blocks",
    "each level includes the checks of the previous levels",
};

enum class VerifyOutcome {
    Ok,
    Corrupted,
    Interrupted,
    SkippedDisconnectChecks, // for lack of cache
    SkippedMissingData,      // pruned, or below a snapshot
};

// Checks the newest blocks of a chainstate against block files, undo files and coins; changes nothing.
//
// The progress is reported from the verifier's creation to its end.
class ChainDBVerifier
{
public:
    explicit ChainDBVerifier(kernel::Notifications& notifications);
    ~ChainDBVerifier();
    ChainDBVerifier(const ChainDBVerifier&) = delete;
    ChainDBVerifier& operator=(const ChainDBVerifier&) = delete;

    // The view holds the coins as of the chainstate's tip. A depth of 0 means all blocks. Requires cs_main.
    VerifyOutcome VerifyDB(Chainstate& chainstate, const Consensus::ConsensusParams& consensus,
                           CCoinsView& coins_view, int check_level, int check_depth);

private:
    kernel::Notifications& m_notifications;
};
