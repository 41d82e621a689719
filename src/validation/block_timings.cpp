/*
 * Adds the time of a step to a running total that the caller passes in, and formats both for the
 * log.
 */
#include "validation/block_timings.h"

#include "logging/logger.h"
#include "util/format.h"

double ToMilliseconds(BlockTimings::Duration duration)
{
    return std::chrono::duration<double, std::milli>{duration}.count();
}

// A sum of 1,500 ms over 750 blocks gives 1.50s and 2.00ms/blk.
std::string BlockTimings::AverageText(Duration sum) const
{
    const double milliseconds = ToMilliseconds(sum);
    return tinyformat::formatString("[%.2fs (%.2fms/blk)]", milliseconds / 1'000,
                                    milliseconds / num_blocks_total);
}

void BlockTimings::Record(const char* step, Duration took, Duration& sum) const
{
    sum += took;
    LOG_DEBUG(LogCategory::BENCH, "%s: %.2fms %s\n", step, ToMilliseconds(took), AverageText(sum));
}
