/*
 * Keeps a sliding window of clock offsets and turns its median into a node warning. Add() feeds
 * the window, Median() reduces a copy of it to one number, and WarnIfOutOfSync() compares that
 * number with the threshold on both sides. The lock guards the window alone, so the warning is set
 * or unset without it.
 */
#include "net/relay/clock_offsets.h"

#include "interfaces/node_warnings.h"
#include "logging/logger.h"
#include "util/translation.h"

#include <algorithm>
#include <vector>

void TimeOffsets::Add(std::chrono::seconds offset)
{
    const UniqueLock lock{m_lock};
    if (m_samples.size() >= MAX_SAMPLES) m_samples.pop_front();
    m_samples.push_back(offset);
    LOG_DEBUG(LogCategory::NET, "Added time offset %+ds, total samples %d\n", offset.count(),
              m_samples.size());
}

std::chrono::seconds TimeOffsets::Median() const
{
    const UniqueLock lock{m_lock};
    if (m_samples.size() < MIN_SAMPLES_FOR_MEDIAN) return std::chrono::seconds{0};
    std::vector<std::chrono::seconds> samples{m_samples.begin(), m_samples.end()};
    // With an even count this takes the upper of the two middle values: six samples give index 3,
    // the fourth smallest. nth_element puts just that one in place, without a full sort.
    const auto middle = samples.begin() + samples.size() / 2;
    std::nth_element(samples.begin(), middle, samples.end());
    return *middle;
}

bool TimeOffsets::WarnIfOutOfSync()
{
    const std::chrono::seconds median = Median();
    // Exactly ten minutes either way still counts as in sync.
    if (median <= WARN_THRESHOLD && median >= -WARN_THRESHOLD) {
        m_warnings.Unset(NodeWarningId::CLOCK_OUT_OF_SYNC);
        return false;
    }
    const bilingual_str message = tinyformat::formatBilingual(
        Tr("Your computer's date and time appear to be more than %d minutes out of sync with the network, "
           "this may lead to consensus failure. After you've confirmed your computer's clock, this message "
           "should no longer appear when you restart your node. Without a restart, it should stop showing "
           "automatically after you've connected to a sufficient number of new outbound peers, which may "
           "take some time. You can inspect the `timeoffset` field of the `getpeerinfo` and "
           "`getnetworkinfo` RPC methods to get more info."),
        WARN_THRESHOLD.count());
    LOG_WARNING("%s\n", message.untranslated);
    m_warnings.Set(NodeWarningId::CLOCK_OUT_OF_SYNC, message);
    return true;
}
