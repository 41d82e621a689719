#pragma once

#include "kernel/notifications.h"
#include "util/locks.h"
#include "util/translation.h"
#include "json/univalue.h"

#include <map>
#include <variant>
#include <vector>

enum class NodeWarningId {
    CLOCK_OUT_OF_SYNC = 0,
    FATAL_INTERNAL_ERROR = 2,
};

using WarningId = std::variant<KernelWarningId, NodeWarningId>;

// The warnings that stand at the moment, one message for each id. Any thread may use it.
//
// Changes are announced through ClientUISignals::NotifyAlertChanged.
class NodeWarnings
{
public:
    // A message that stands already stays; false then.
    bool Set(WarningId id, const bilingual_str& message);
    // False when there was none.
    bool Unset(WarningId id);
    // Those of the kernel first.
    std::vector<bilingual_str> Messages() const;

private:
    mutable Mutex m_mutex;
    std::map<WarningId, bilingual_str> m_warnings GUARDED_BY(m_mutex);
};

// All messages in a list; the deprecated form is the last one alone, or an empty text.
UniValue WarningsForRPC(const NodeWarnings& warnings, bool use_deprecated_form);
