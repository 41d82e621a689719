#pragma once

// Whether another transaction may take an unconfirmed one's place.
enum class ReplaceabilityState {
    UNKNOWN = 0, // does not say so itself, and the mempool does not know its ancestors
    REPLACEABLE = 1,
    FINAL = 2,
};
