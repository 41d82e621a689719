/*
 * Pairs a hash with a flag for the kind of id it is, so that the same hash as txid and as wtxid
 * makes two different values.
 */
#pragma once

#include "util/uint256.h"

#include <compare>

// Names a transaction by its id or by its witness id.
class GenTxid
{
public:
    static GenTxid Txid(const uint256& hash) { return {false, hash}; }
    static GenTxid Wtxid(const uint256& hash) { return {true, hash}; }

    bool IsWtxid() const { return m_is_wtxid; }
    const uint256& GetHash() const { return m_hash; }

    friend bool operator==(const GenTxid&, const GenTxid&) = default;
    friend std::strong_ordering operator<=>(const GenTxid&, const GenTxid&) = default;

private:
    GenTxid(bool is_wtxid, const uint256& hash) : m_is_wtxid{is_wtxid}, m_hash{hash} {}

    // Compared before the hash because it is declared first: all txids order before all wtxids.
    bool m_is_wtxid;
    uint256 m_hash;
};
