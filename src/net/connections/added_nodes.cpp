/*
 * Keeps the operator's list of wanted peers behind one mutex and compares entries by text, and in
 * Add by address as well.
 */
#include "net/connections/added_nodes.h"

#include <algorithm>

void AddedNodes::AddAll(const std::vector<std::string>& texts, bool use_v2)
{
    const UniqueLock lock{m_mutex};
    for (const std::string& text : texts) m_entries.push_back({text, use_v2});
}

bool AddedNodes::Add(const AddedNodeEntry& entry)
{
    // A name gives an invalid address and is then compared by its text only. So a name and the
    // numeric address behind it can both be in the list.
    const CService address{m_read_address(entry.m_text)};
    const UniqueLock lock{m_mutex};
    for (const AddedNodeEntry& present : m_entries) {
        if (present.m_text == entry.m_text) return false;
        if (address.IsValid() && m_read_address(present.m_text) == address) return false;
    }
    m_entries.push_back(entry);
    return true;
}

bool AddedNodes::Remove(std::string_view text)
{
    const UniqueLock lock{m_mutex};
    // Needs the text as it was added; another spelling of the same address is not found.
    const auto entry = std::ranges::find(m_entries, text, &AddedNodeEntry::m_text);
    if (entry == m_entries.end()) return false;
    m_entries.erase(entry);
    return true;
}

bool AddedNodes::IsEmpty() const
{
    const UniqueLock lock{m_mutex};
    return m_entries.empty();
}

bool AddedNodes::Contains(const CService& address) const
{
    const std::string host{address.ToAddrString()};
    const std::string host_and_port{address.ToAddrPortString()};
    const UniqueLock lock{m_mutex};
    return std::ranges::any_of(m_entries, [&](const AddedNodeEntry& entry) {
        return entry.m_text == host || entry.m_text == host_and_port;
    });
}

std::vector<AddedNodeEntry> AddedNodes::All() const
{
    const UniqueLock lock{m_mutex};
    // Returns a copy, so the caller can go through it without the lock while others change the
    // list.
    return m_entries;
}
