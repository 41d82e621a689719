// Which addresses count as one source, so that no single provider can surround us with its peers.
#pragma once

#include "net/as_map.h"
#include "net/network_address.h"
#include "util/uint256.h"

#include <cstdint>
#include <vector>

// Groups addresses by autonomous system where the map knows it, else by address prefix. Never changes, so it
// may be used from any thread.
class NetGroupManager
{
public:
    explicit NetGroupManager(AsmapProgram asmap) : m_asmap{std::move(asmap)} {}

    bool HasAsmap() const { return !m_asmap.empty(); }
    // All zero without a map.
    uint256 GetAsmapChecksum() const { return AsmapChecksum(m_asmap); }

    // Addresses with equal keys are of one group.
    std::vector<unsigned char> GetGroup(const CNetAddr& address) const;
    // The number of the autonomous system, 0 when there is none known.
    uint32_t GetMappedAS(const CNetAddr& address) const;

    // Logs how many of the addresses the map knows.
    void ASMapHealthCheck(const std::vector<CNetAddr>& addresses) const;

private:
    AsmapProgram m_asmap;
};
