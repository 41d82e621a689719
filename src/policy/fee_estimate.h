#pragma once

#include "common/message_codes.h"

#include <cstdint>
#include <string_view>

// What a fee estimate tells beside the rate.

// How far back an estimate looks.
enum class FeeHorizon : int32_t {
    SHORT = 0,
    MEDIUM = 1,
    LONG = 2,
};

std::string_view FeeHorizonName(FeeHorizon horizon);

// A run of fee rates, and what became of the transactions that paid them; the counts fade with time.
struct FeeBucketRange {
    double startRange{-1}; // quarks per 1,000 virtual bytes; -1 when there is no such run
    double endRange{-1};
    double withinTarget{0}; // confirmed in time
    double totalConfirmed{0};
    double inMempool{0};   // still waiting, for longer than the target
    double leftMempool{0}; // gone unconfirmed after the target
};

struct FeeEstimateDetail {
    FeeBucketRange pass; // the cheapest rates that confirm in time
    FeeBucketRange fail; // the dearest ones below them that do not
    double decay{0};     // of the counts, with every block
    uint32_t scale{0};   // blocks in one step of the target
};

struct FeeEstimateReport {
    FeeEstimateDetail detail;
    FeeEstimateReason reason{FeeEstimateReason::NONE};
    int32_t desiredTarget{0};  // in blocks
    int32_t returnedTarget{0}; // for which the estimate was made
};
