/*
 * Derives from a transaction's contents its ids, output total, size, weight, memory use and text
 * for display. Both ids are double SHA-256 hashes of the serialization, and the parameters sent
 * along with the transaction decide whether witnesses are in it. CTransaction computes its ids
 * once, while it is constructed, and its const members keep them true; CMutableTransaction hashes
 * anew on each call because its fields may have changed.
 */
#include "primitives/transaction.h"

#include "serialize/hash.h"
#include "util/allocation_size.h"
#include "util/format.h"
#include "util/hex.h"

#include <algorithm>
#include <stdexcept>

namespace {

template <typename Transaction>
uint256 HashOf(const Transaction& transaction, const TxWitnessParams& params)
{
    HashingWriter hasher;
    hasher << WithParams(params, transaction);
    return hasher.DoubleSha256();
}

bool AnyWitness(const std::vector<CTxIn>& inputs)
{
    return std::any_of(inputs.begin(), inputs.end(),
                       [](const CTxIn& input) { return !input.scriptWitness.IsNull(); });
}

} // namespace

std::string COutPoint::ToString() const
{
    return tinyformat::formatString("COutPoint(%s, %u)", hash.GetHex().substr(0, 10), n);
}

std::string CTxIn::ToString() const
{
    std::string text = "CTxIn(" + prevout.ToString();
    const std::string script = BytesToHex(scriptSig);
    // Without a previous output the script is a coinbase's free data and is shown whole; otherwise
    // 24 hex digits, the first 12 bytes, are enough to recognise it.
    text += prevout.IsNull() ? ", coinbase " + script : ", scriptSig=" + script.substr(0, 24);
    if (nSequence != SEQUENCE_FINAL) text += tinyformat::formatString(", nSequence=%u", nSequence);
    return text + ")";
}

std::string CTxOut::ToString() const
{
    return tinyformat::formatString("CTxOut(nValue=%d.%08d, scriptPubKey=%s)", nValue / COIN, nValue % COIN,
                                    BytesToHex(scriptPubKey).substr(0, 30));
}

CMutableTransaction::CMutableTransaction(const CTransaction& transaction)
    : vin{transaction.vin}, vout{transaction.vout}, version{transaction.version}, nLockTime{
                                                                                      transaction.nLockTime}
{
}

uint256 CMutableTransaction::GetHash() const { return HashOf(*this, WITHOUT_WITNESS); }

bool CMutableTransaction::HasWitness() const { return AnyWitness(vin); }

// Copies first, so that the moving constructor below does the work and the caller's transaction
// stays as it was.
CTransaction::CTransaction(const CMutableTransaction& transaction)
    : CTransaction{CMutableTransaction{transaction}}
{
}

// Members are initialized in the order of their declaration, and this relies on it: the hashes
// read the inputs, outputs, version and lock time, and the witness hash also reads m_has_witness
// and m_txid. Moving a declaration in the class could hash members that are not set yet.
CTransaction::CTransaction(CMutableTransaction&& transaction)
    : vin{std::move(transaction.vin)}, vout{std::move(transaction.vout)}, version{transaction.version},
      nLockTime{transaction.nLockTime},
      m_has_witness{ComputeHasWitness()}, m_txid{ComputeHash()}, m_wtxid{ComputeWitnessHash()}
{
}

bool CTransaction::ComputeHasWitness() const { return AnyWitness(vin); }

uint256 CTransaction::ComputeHash() const { return HashOf(*this, WITHOUT_WITNESS); }

uint256 CTransaction::ComputeWitnessHash() const
{
    // Without witnesses both serializations are the same bytes, so the second hash is saved.
    return m_has_witness ? HashOf(*this, WITH_WITNESS) : m_txid;
}

CAmount CTransaction::GetValueOut() const
{
    CAmount sum = 0;
    for (const CTxOut& output : vout) {
        // Each amount is checked before it is added and the sum after each addition, so an invalid
        // amount never enters the sum and a later output cannot hide an excess.
        if (!MoneyRange(output.nValue) || !MoneyRange(sum += output.nValue)) {
            throw std::runtime_error("GetValueOut: value out of range");
        }
    }
    return sum;
}

uint32_t CTransaction::TotalSerializedSize() const
{
    return static_cast<uint32_t>(GetSerializedSize(*this, WITH_WITNESS));
}

std::string CTransaction::ToString() const
{
    std::string text = tinyformat::formatString(
        "CTransaction(hash=%s, ver=%u, vin.size=%u, vout.size=%u, nLockTime=%u)\n",
        GetHash().GetHex().substr(0, 10), version, vin.size(), vout.size(), nLockTime);
    for (const CTxIn& input : vin) text += "    " + input.ToString() + "\n";
    for (const CTxIn& input : vin) text += "    " + input.scriptWitness.ToString() + "\n";
    for (const CTxOut& output : vout) text += "    " + output.ToString() + "\n";
    return text;
}

int64_t TransactionWeight(const CTransaction& transaction)
{
    // With 200 bytes without witnesses and 300 with them, the weight is 3 * 200 + 300 = 900:
    // witness bytes count once, all others four times.
    return 3 * GetSerializedSize(transaction, WITHOUT_WITNESS) + GetSerializedSize(transaction, WITH_WITNESS);
}

size_t TransactionMemoryUsage(const CTransaction& transaction)
{
    // The transaction itself, together with its shared owner.
    constexpr size_t OBJECT_USAGE = 192;

    size_t usage = OBJECT_USAGE + AllocationUsage(transaction.vin) + AllocationUsage(transaction.vout);
    for (const CTxIn& input : transaction.vin) {
        // A script's inline bytes lie within its CTxIn and so belong to the array counted above;
        // only what it allocated separately is added here.
        usage +=
            AllocationUsage(input.scriptSig.allocated_memory()) + AllocationUsage(input.scriptWitness.stack);
        // The stack's own array holds just the vector objects, so the bytes of each item are added
        // one by one.
        for (const auto& item : input.scriptWitness.stack) usage += AllocationUsage(item);
    }
    for (const CTxOut& output : transaction.vout)
        usage += AllocationUsage(output.scriptPubKey.allocated_memory());
    return usage;
}

bool TxSignalsOptInReplace(const CTransaction& transaction)
{
    // One such input is enough. 0xFFFFFFFE does not signal, yet still lets the transaction's lock
    // time take effect, which SEQUENCE_FINAL would not.
    constexpr uint32_t LARGEST_SIGNALLING_SEQUENCE = 0xFFFFFFFD;
    return std::any_of(transaction.vin.begin(), transaction.vin.end(),
                       [](const CTxIn& input) { return input.nSequence <= LARGEST_SIGNALLING_SEQUENCE; });
}
