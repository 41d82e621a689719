/*
 * Keeps the standing warnings in a map under a mutex and raises the alert signal only when an
 * entry was really added or removed; readers get copies.
 */
#include "interfaces/node_warnings.h"

#include "interfaces/ui_signals.h"

bool NodeWarnings::Set(WarningId id, const bilingual_str& message)
{
    {
        const UniqueLock lock{m_mutex};
        if (!m_warnings.emplace(id, message).second) return false;
    }
    // The lock is released by now: handlers run on this thread and may call Messages, which takes
    // it again.
    g_ui_signals.NotifyAlertChanged();
    return true;
}

bool NodeWarnings::Unset(WarningId id)
{
    {
        const UniqueLock lock{m_mutex};
        if (m_warnings.erase(id) == 0) return false;
    }
    g_ui_signals.NotifyAlertChanged();
    return true;
}

std::vector<bilingual_str> NodeWarnings::Messages() const
{
    const UniqueLock lock{m_mutex};
    std::vector<bilingual_str> messages;
    for (const auto& [id, message] : m_warnings) messages.push_back(message);
    return messages;
}

UniValue WarningsForRPC(const NodeWarnings& warnings, bool use_deprecated_form)
{
    const std::vector<bilingual_str> messages = warnings.Messages();
    // A variant sorts by its alternative first, so a node warning, if there is one, wins over
    // those of the kernel.
    if (use_deprecated_form) return messages.empty() ? "" : messages.back().untranslated;
    UniValue list = UniValue::Array();
    for (const bilingual_str& message : messages) list.Append(message.untranslated);
    return list;
}
