/*
 * Copies a transaction without the scripts and witnesses of its inputs. Both ids and the size come
 * from the whole transaction, since the outline could not yield them.
 */
#include "wallet/records/transaction_outline.h"

namespace wallet {

namespace {

std::vector<CTxIn> WithoutSignatures(const std::vector<CTxIn>& inputs)
{
    std::vector<CTxIn> bare;
    bare.reserve(inputs.size());
    // The order is kept, so input indexes still hold.
    for (const CTxIn& input : inputs) bare.emplace_back(input.prevout, CScript{}, input.nSequence);
    return bare;
}

} // namespace

TxOutline::TxOutline(const CTransaction& transaction)
    : vin{WithoutSignatures(transaction.vin)}, vout{transaction.vout}, version{transaction.version},
      nLockTime{transaction.nLockTime}, total_size{transaction.TotalSerializedSize()},
      m_txid{transaction.GetHash()}, m_wtxid{transaction.GetWitnessHash()}
{
}

} // namespace wallet
