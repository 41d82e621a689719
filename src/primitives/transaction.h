#pragma once

#include "primitives/amount.h"
#include "primitives/script.h"
#include "serialize/serialize.h"
#include "util/uint256.h"

#include <compare>
#include <cstddef>
#include <cstdint>
#include <ios>
#include <limits>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// Whether witnesses are written and accepted. Transactions are written and read only through a stream that
// carries this record: `stream << WithParams(WITH_WITNESS, transaction)`.
struct TxWitnessParams {
    bool include_witness;
};
inline constexpr TxWitnessParams WITH_WITNESS{true};
inline constexpr TxWitnessParams WITHOUT_WITNESS{false};

// Lock times below it are block heights, all others seconds.
inline constexpr uint32_t LOCKTIME_THRESHOLD = 500'000'000;

// One output of an earlier transaction.
struct COutPoint {
    static constexpr uint32_t NULL_INDEX = std::numeric_limits<uint32_t>::max();

    uint256 hash;
    uint32_t n = NULL_INDEX;

    COutPoint() = default;
    COutPoint(const uint256& txid, uint32_t index) : hash{txid}, n{index} {}

    bool IsNull() const { return hash.IsNull() && n == NULL_INDEX; }
    void SetNull() { *this = {}; }
    std::string ToString() const;

    static void VisitFields(auto& self, auto& fields) { fields(self.hash, self.n); }

    friend bool operator==(const COutPoint&, const COutPoint&) = default;
    friend std::strong_ordering operator<=>(const COutPoint&, const COutPoint&) = default;
};

struct CTxIn {
    static constexpr uint32_t SEQUENCE_FINAL = 0xFFFFFFFF;
    // Relative locks (BIP68): off, in units of 512 seconds instead of blocks, and the lock's value.
    static constexpr uint32_t SEQUENCE_LOCK_DISABLED = 0x80000000;
    static constexpr uint32_t SEQUENCE_LOCK_BY_TIME = 0x00400000;
    static constexpr uint32_t SEQUENCE_LOCK_MASK = 0x0000FFFF;
    static constexpr int SEQUENCE_LOCK_TIME_SHIFT = 9;

    COutPoint prevout;
    CScript scriptSig;
    uint32_t nSequence = SEQUENCE_FINAL;
    // Travels in a section of its own, behind the outputs.
    CScriptWitness scriptWitness;

    CTxIn() = default;
    explicit CTxIn(const COutPoint& spent, CScript script_sig = {}, uint32_t sequence = SEQUENCE_FINAL)
        : prevout{spent}, scriptSig{std::move(script_sig)}, nSequence{sequence}
    {
    }
    CTxIn(const uint256& txid, uint32_t index, CScript script_sig = {}, uint32_t sequence = SEQUENCE_FINAL)
        : CTxIn{COutPoint{txid, index}, std::move(script_sig), sequence}
    {
    }

    std::string ToString() const;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.prevout, self.scriptSig, self.nSequence);
    }

    // Does not look at the witnesses.
    friend bool operator==(const CTxIn& a, const CTxIn& b)
    {
        return a.prevout == b.prevout && a.scriptSig == b.scriptSig && a.nSequence == b.nSequence;
    }
};

struct CTxOut {
    CAmount nValue = -1;
    CScript scriptPubKey;

    CTxOut() = default;
    CTxOut(CAmount value, CScript script_pub_key) : nValue{value}, scriptPubKey{std::move(script_pub_key)} {}

    bool IsNull() const { return nValue == -1; }
    void SetNull() { *this = {}; }
    std::string ToString() const;

    static void VisitFields(auto& self, auto& fields) { fields(self.nValue, self.scriptPubKey); }

    friend bool operator==(const CTxOut&, const CTxOut&) = default;
};

// Their sizes in memory set how many of them a reader makes room for ahead of the data.
static_assert(sizeof(CTxIn) == 104 && sizeof(CTxOut) == 40 && sizeof(std::vector<unsigned char>) == 24);

class CTransaction;

// A transaction that is still being built.
struct CMutableTransaction {
    std::vector<CTxIn> vin;
    std::vector<CTxOut> vout;
    uint32_t version = 2;
    uint32_t nLockTime = 0;

    CMutableTransaction() = default;
    explicit CMutableTransaction(const CTransaction& transaction);
    template <typename Source>
    CMutableTransaction(DeserializeTag, Source& source)
    {
        Unserialize(source);
    }

    // The transaction id, computed on every call.
    uint256 GetHash() const;
    bool HasWitness() const;

    template <typename Sink>
    void Serialize(Sink& sink) const;
    template <typename Source>
    void Unserialize(Source& source);
};

// A finished transaction with its ids. Shared between threads without a lock.
class CTransaction
{
public:
    const std::vector<CTxIn> vin;
    const std::vector<CTxOut> vout;
    const uint32_t version;
    const uint32_t nLockTime;

    explicit CTransaction(const CMutableTransaction& transaction);
    // Takes the inputs and outputs over and leaves the source without any.
    explicit CTransaction(CMutableTransaction&& transaction);
    template <typename Source>
    CTransaction(DeserializeTag, Source& source) : CTransaction{CMutableTransaction{DESERIALIZE, source}}
    {
    }

    // The transaction id, which leaves witnesses out.
    const uint256& GetHash() const { return m_txid; }
    // The id that covers everything.
    const uint256& GetWitnessHash() const { return m_wtxid; }
    bool HasWitness() const { return m_has_witness; }
    bool IsCoinBase() const { return vin.size() == 1 && vin[0].prevout.IsNull(); }
    // Throws std::runtime_error when an output or the sum is no valid amount.
    CAmount GetValueOut() const;
    // Size in bytes, witnesses included.
    uint32_t TotalSerializedSize() const;
    std::string ToString() const;

    template <typename Sink>
    void Serialize(Sink& sink) const;

    friend bool operator==(const CTransaction& a, const CTransaction& b) { return a.m_wtxid == b.m_wtxid; }

private:
    bool ComputeHasWitness() const;
    uint256 ComputeHash() const;
    uint256 ComputeWitnessHash() const;

    const bool m_has_witness;
    const uint256 m_txid;
    const uint256 m_wtxid;
};

using TransactionRef = std::shared_ptr<const CTransaction>;

template <typename Transaction>
TransactionRef MakeTransactionRef(Transaction&& transaction)
{
    return std::make_shared<const CTransaction>(std::forward<Transaction>(transaction));
}

// Three times the size without witnesses, plus the size with them.
int64_t TransactionWeight(const CTransaction& transaction);
// Bytes of memory that the transaction takes, all that it owns included.
size_t TransactionMemoryUsage(const CTransaction& transaction);
// Whether an input's sequence number lets the sender replace the transaction.
bool TxSignalsOptInReplace(const CTransaction& transaction);

// Works for both kinds of transaction.
template <typename Sink, typename Transaction>
void SerializeTransaction(Sink& sink, const Transaction& transaction)
{
    const bool witness_form = ParamsOf<TxWitnessParams>(sink).include_witness && transaction.HasWitness();
    sink << transaction.version;
    if (witness_form) {
        // An empty list of inputs announces the flags.
        sink << uint8_t{0} << uint8_t{1};
    }
    sink << transaction.vin << transaction.vout;
    if (witness_form) {
        for (const CTxIn& input : transaction.vin) sink << input.scriptWitness.stack;
    }
    sink << transaction.nLockTime;
}

// No valid transaction has more: ordinary ones weigh less, and P2QR spends need none.
inline constexpr size_t MAX_WITNESS_ITEMS = 400'000;

// An empty item takes one byte to send, but 24 of memory: the count is checked first.
template <typename Source>
void UnserializeWitnesses(Source& source, std::vector<CTxIn>& inputs)
{
    size_t items_left = MAX_WITNESS_ITEMS;
    for (CTxIn& input : inputs) {
        const uint64_t count = ReadCompactSize(source);
        if (count > items_left) throw std::ios_base::failure("Too many witness items");
        items_left -= count;
        auto& stack = input.scriptWitness.stack;
        stack.clear();
        stack.reserve(count);
        while (stack.size() < count) source >> stack.emplace_back();
    }
}

template <typename Source>
void UnserializeTransaction(Source& source, CMutableTransaction& transaction)
{
    const bool allow_witness = ParamsOf<TxWitnessParams>(source).include_witness;
    uint8_t flags = 0;
    transaction.vout.clear();
    source >> transaction.version >> transaction.vin;
    if (transaction.vin.empty() && allow_witness) {
        source >> flags;
        if (flags != 0) source >> transaction.vin >> transaction.vout;
    } else {
        source >> transaction.vout;
    }
    if (flags & 1) {
        UnserializeWitnesses(source, transaction.vin);
        if (!transaction.HasWitness()) throw std::ios_base::failure("Superfluous witness record");
    }
    if (flags > 1) throw std::ios_base::failure("Unknown transaction optional data");
    source >> transaction.nLockTime;
}

template <typename Sink>
void CMutableTransaction::Serialize(Sink& sink) const
{
    SerializeTransaction(sink, *this);
}

template <typename Source>
void CMutableTransaction::Unserialize(Source& source)
{
    UnserializeTransaction(source, *this);
}

template <typename Sink>
void CTransaction::Serialize(Sink& sink) const
{
    SerializeTransaction(sink, *this);
}
