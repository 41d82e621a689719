#pragma once

#include <ostream>

// What a chainstate is to the node while a UTXO snapshot may be in use.
enum class ChainstateRole {
    NORMAL,       // the only usable one
    BACKGROUND,   // validates the blocks below the snapshot
    ASSUMEDVALID, // built on the snapshot and following the network's tip
};

// Writes "normal", "background" or "assumedvalid".
std::ostream& operator<<(std::ostream& out, ChainstateRole role);
