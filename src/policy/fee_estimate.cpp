/*
 * Gives each fee horizon a fixed lowercase name.
 */
#include "policy/fee_estimate.h"

#include "util/checks.h"

std::string_view FeeHorizonName(FeeHorizon horizon)
{
    switch (horizon) {
    case FeeHorizon::SHORT: return "short";
    case FeeHorizon::MEDIUM: return "medium";
    case FeeHorizon::LONG: return "long";
    }
    // Only a value outside the enumerators gets here.
    FATAL_CHECK(false);
    return {};
}
