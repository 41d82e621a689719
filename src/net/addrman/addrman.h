// The addresses of peers that this node has heard of, kept so that nobody can fill it with his own.
#pragma once

#include "net/network_address.h"
#include "net/peer_address.h"
#include "util/clock.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <ios>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

class AddrManImpl;
class NetGroupManager;

// The tables were written by a version whose format this one does not understand.
class InvalidAddrManVersionError : public std::ios_base::failure
{
public:
    explicit InvalidAddrManVersionError(const std::string& message) : std::ios_base::failure{message} {}
};

// An address and its history. Times are since 1970, 0 for never.
class AddrInfo : public CAddress
{
public:
    AddrInfo() = default;
    AddrInfo(const CAddress& address, const CNetAddr& source) : CAddress{address}, addrSource{source} {}

    // Whether it may be forgotten when another address needs its place.
    bool IsBadEntry(std::chrono::seconds now) const;
    // From 0 to 1, for the choice of a peer to connect to.
    double SelectionChance(std::chrono::seconds now) const;

    std::chrono::seconds nLastTry{0};
    std::chrono::seconds nLastCountedAttempt{0};
    CNetAddr addrSource; // who told of it first, or itself once it has
    std::chrono::seconds nLastSuccess{0};
    int32_t nFailedAttempts{0}; // since the last success
    int32_t nRefCount{0};       // places in the table of new addresses
    bool fInTried{false};
    int32_t nRandomIndex{-1};
};

// Where an address stands. An address that was only heard of may stand in several places.
struct TablePosition {
    bool fTried;
    int32_t nMultiplicity;
    int32_t nBucket;
    int32_t nPosition;

    friend bool operator==(const TablePosition&, const TablePosition&) = default;
};

// New addresses live in one table, those that a connection succeeded to in another. Where in a table an
// address may stand follows from a secret key, the address and its source.
//
// Any thread may call everything. Addresses that are not in the tables are no error.
class AddrMan
{
public:
    // A deterministic manager has the same key and makes the same choices in every run. The tables are
    // checked with every check_ratio-th operation, never for 0.
    AddrMan(const NetGroupManager& netgroupman, bool deterministic, int32_t check_ratio);
    ~AddrMan();

    // Of one network and one table, or of all.
    size_t Size(std::optional<Network> network = std::nullopt,
                std::optional<bool> in_new = std::nullopt) const;

    // Adds what a peer told; the penalty makes the addresses look older. True when one found a new place.
    bool Add(const std::vector<CAddress>& addresses, const CNetAddr& source,
             std::chrono::seconds time_penalty = std::chrono::seconds{0});
    // A connection succeeded. True when the address moved to the table of tried ones.
    bool Good(const CService& service, std::chrono::seconds time = Now());
    // A connection was tried; without `count_failure` the fault may be our own.
    void Attempt(const CService& service, bool count_failure, std::chrono::seconds time = Now());
    // A connection ended that had worked.
    void MarkConnected(const CService& service, std::chrono::seconds time = Now());
    void SetServices(const CService& service, ServiceFlags services);

    // Decides for tried addresses whose place a newer one wants, once it is known whether they still live.
    void ResolveCollisions();
    // One such tried address, to be tested by a connection.
    std::pair<CAddress, std::chrono::seconds> SelectCollisionCandidate();

    // A random address to connect to and when it was last tried; an invalid address when there is none. No
    // networks means all.
    std::pair<CAddress, std::chrono::seconds> Select(bool new_only = false,
                                                     const std::set<Network>& networks = {}) const;
    // Random addresses to tell others; 0 means no limit. Filtered, without those that are likely dead.
    std::vector<CAddress> GetAddr(size_t max_addresses, size_t max_percent, std::optional<Network> network,
                                  bool filtered = true) const;
    // One table, in the order of its places.
    std::vector<std::pair<AddrInfo, TablePosition>> GetEntries(bool from_tried) const;
    std::optional<TablePosition> FindEntry(const CService& service) const;

    // The form of peers.dat. Reading needs an empty manager and throws std::ios_base::failure, after which
    // the manager is of no more use. Sinks and sources: those that net/addrman/tables_storage.cpp names.
    template <typename Sink>
    void Serialize(Sink& sink) const;
    template <typename Source>
    void Unserialize(Source& source);

private:
    static std::chrono::seconds Now() { return std::chrono::seconds{GetMockableTimeSeconds()}; }

    const std::unique_ptr<AddrManImpl> m_impl;
};
