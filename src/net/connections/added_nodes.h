// The peers to which the operator wants a connection at all times (-addnode).
#pragma once

#include "net/network_address.h"
#include "util/locks.h"

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct AddedNodeEntry {
    std::string m_text; // as given: an address or a name, with or without a port
    bool m_use_v2;
};

// Any thread may use it.
class AddedNodes
{
public:
    // Gives an invalid address for a name: nothing is looked up.
    using AddressReader = std::function<CService(const std::string&)>;

    explicit AddedNodes(AddressReader read_address) : m_read_address{std::move(read_address)} {}

    // Takes all, even what is there already.
    void AddAll(const std::vector<std::string>& texts, bool use_v2);
    // False when the same text or address is there already.
    bool Add(const AddedNodeEntry& entry);
    bool Remove(std::string_view text);

    bool IsEmpty() const;
    // Whether an entry is written like the address, with or without its port.
    bool Contains(const CService& address) const;
    std::vector<AddedNodeEntry> All() const;

private:
    const AddressReader m_read_address;
    mutable Mutex m_mutex;
    std::vector<AddedNodeEntry> m_entries GUARDED_BY(m_mutex);
};
