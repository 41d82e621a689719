#pragma once

#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace wallet {

// What a transaction says, without its signatures: these make up most of it, and nobody but nodes reads them.
class TxOutline
{
public:
    explicit TxOutline(const CTransaction& transaction);

    // Without scripts and witnesses.
    const std::vector<CTxIn> vin;
    const std::vector<CTxOut> vout;
    const uint32_t version;
    const uint32_t nLockTime;
    // With all that is left out here.
    const uint32_t total_size;

    const uint256& GetHash() const { return m_txid; }
    const uint256& GetWitnessHash() const { return m_wtxid; }
    bool HasWitness() const { return m_wtxid != m_txid; }
    bool IsCoinBase() const { return vin.size() == 1 && vin[0].prevout.IsNull(); }

private:
    const uint256 m_txid;
    const uint256 m_wtxid;
};

using TxOutlineRef = std::shared_ptr<const TxOutline>;

} // namespace wallet
