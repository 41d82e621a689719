/*
 * Keeps a wallet's transaction together with what is known of its place in the chain, and moves
 * both to and from wallet records. The state is a variant, but a record holds it as a block hash
 * and an index: Serialize derives this pair, and Unserialize turns it back with InterpretTxState.
 * Heights are not in the pair, so UpdateState has to ask the chain for them after loading. Some
 * fields travel as text entries of mapValue, and Unserialize takes them out again.
 */
#include "wallet/records/wallet_transaction.h"

#include "interfaces/chain_interface.h"
#include "util/format.h"
#include "util/number_parsing.h"

#include <algorithm>

namespace wallet {

namespace {

// Stands in the place of the block's hash.
constexpr uint256 ABANDONED_MARK{"0000000000000000000000000000000000000000000000000000000000000001"};

// Joins several lambdas into one visitor, so that std::visit picks the case by the type of the
// state. A state that fits no case does not compile, which shows where a new one has to be
// handled.
template <typename... Cases>
struct Overloaded : Cases... {
    using Cases::operator()...;
};
template <typename... Cases>
Overloaded(Cases...) -> Overloaded<Cases...>;

// Reads a list of earlier transactions, which old files keep beside their transaction.
void SkipPreviousTransactions(DataStream& stream)
{
    // The values are dropped, but each must be read with its full type and in this order, since
    // that is what moves the stream on to the field after the list.
    for (uint64_t count = ReadCompactSize(stream); count > 0; --count) {
        CMutableTransaction tx;
        uint256 block_hash;
        std::vector<uint256> merkle_branch;
        int32_t index;
        stream >> WithParams(WITH_WITNESS, tx) >> block_hash >> merkle_branch >> index;
    }
}

// The number that `values` holds under the name, which goes.
std::optional<int64_t> TakeNumber(std::map<std::string, std::string>& values, const std::string& name)
{
    // The entry leaves the map before it is parsed, so text that is no number goes too, and the
    // caller gets the same nullopt as for a missing name.
    const auto entry = values.extract(name);
    return entry.empty() ? std::nullopt : ParseIntegral<int64_t>(entry.mapped());
}

} // namespace

TxState ToTxState(const SyncTxState& state)
{
    return std::visit([](const auto& known) -> TxState { return known; }, state);
}

uint256 TxStateSerializedBlockHash(const TxState& state)
{
    return std::visit(
        Overloaded{
            [](const TxConfirmed& confirmed) { return confirmed.confirmed_block_hash; },
            [](const TxInMempool&) { return uint256{}; },
            [](const TxBlockConflicted& conflicted) { return conflicted.conflicting_block_hash; },
            [](const TxInactive& inactive) { return inactive.abandoned ? ABANDONED_MARK : uint256{}; },
            [](const TxUnrecognized& unrecognized) { return unrecognized.block_hash; },
        },
        state);
}

// Has to stay in step with the hash, because InterpretTxState reads both: null with 0 is inactive,
// the mark with -1 is abandoned, a block with -1 is a conflict. A transaction in the mempool is
// written like an inactive one and therefore comes back as inactive.
int32_t TxStateSerializedIndex(const TxState& state)
{
    return std::visit(Overloaded{
                          [](const TxConfirmed& confirmed) { return confirmed.position_in_block; },
                          [](const TxInMempool&) { return 0; },
                          [](const TxBlockConflicted&) { return -1; },
                          [](const TxInactive& inactive) { return inactive.abandoned ? -1 : 0; },
                          [](const TxUnrecognized& unrecognized) { return unrecognized.index; },
                      },
                      state);
}

// A pair that fits no case, such as a null hash with index 5 or a block with -2, is kept as it is,
// so that writing it again gives the same pair.
TxState InterpretTxState(const uint256& block_hash, int32_t index)
{
    if (block_hash.IsNull()) {
        if (index == 0) return TxInactive{};
    } else if (block_hash == ABANDONED_MARK) {
        if (index == -1) return TxInactive{.abandoned = true};
    } else if (index >= 0) {
        return TxConfirmed{.confirmed_block_hash = block_hash, .position_in_block = index};
    } else if (index == -1) {
        return TxBlockConflicted{.conflicting_block_hash = block_hash};
    }
    return TxUnrecognized{block_hash, index};
}

std::string TxStateText(const TxState& state)
{
    using tinyformat::formatString;
    return std::visit(Overloaded{
                          [](const TxConfirmed& confirmed) {
                              return formatString("Confirmed (block=%s, height=%i, index=%i)",
                                                  confirmed.confirmed_block_hash.ToString(),
                                                  confirmed.confirmed_block_height,
                                                  confirmed.position_in_block);
                          },
                          [](const TxInMempool&) { return std::string{"InMempool"}; },
                          [](const TxBlockConflicted& conflicted) {
                              return formatString("BlockConflicted (block=%s, height=%i)",
                                                  conflicted.conflicting_block_hash.ToString(),
                                                  conflicted.conflicting_block_height);
                          },
                          [](const TxInactive& inactive) {
                              return formatString("Inactive (abandoned=%i)", inactive.abandoned);
                          },
                          [](const TxUnrecognized& unrecognized) {
                              return formatString("Unrecognized (block=%s, index=%i)",
                                                  unrecognized.block_hash.ToString(), unrecognized.index);
                          },
                      },
                      state);
}

// A null transaction is allowed and leaves tx and whole unset, for instance until Unserialize
// fills them.
CWalletTx::CWalletTx(TransactionRef transaction, const TxState& state) : m_state{state}
{
    if (transaction) SetTransaction(std::move(transaction));
}

void CWalletTx::SetTransaction(TransactionRef transaction)
{
    // The outline has to be made before the move, which empties the parameter. The pointer must
    // not be null here.
    tx = std::make_shared<const TxOutline>(*transaction);
    whole = std::move(transaction);
}

std::optional<CAmount> CachedAmount::Find(OwnershipFilter filter) const
{
    // The bit tells a stored amount of zero from one that has not been stored yet.
    if (!known.test(filter)) return std::nullopt;
    return amounts[filter];
}

void CachedAmount::Store(OwnershipFilter filter, CAmount amount)
{
    known.set(filter);
    amounts[filter] = amount;
}

bool CWalletTx::IsAbandoned() const
{
    const auto* inactive = std::get_if<TxInactive>(&m_state);
    return inactive && inactive->abandoned;
}

// Also true for a transaction that was abandoned before a block conflicted with it. UpdateState
// can so restore the abandoned state when that block leaves the active chain.
bool CWalletTx::WasAbandoned() const
{
    const auto* conflicted = std::get_if<TxBlockConflicted>(&m_state);
    return IsAbandoned() || (conflicted && conflicted->abandoned);
}

bool CWalletTx::IsSettledByBlock() const
{
    return std::holds_alternative<TxConfirmed>(m_state) || std::holds_alternative<TxBlockConflicted>(m_state);
}

uint32_t CWalletTx::EffectiveTime() const { return smart_time != 0 ? smart_time : time_received; }

// Scripts and witnesses of the inputs are not compared, so two transactions that differ only in
// their signatures count as equivalent.
bool CWalletTx::IsEquivalentTo(const CWalletTx& other) const
{
    // Asked of all payments that spend the same coin, and strangers can make thousands of them.
    const auto spend_alike = [](const CTxIn& one, const CTxIn& another) {
        return one.prevout == another.prevout && one.nSequence == another.nSequence;
    };
    return tx->version == other.tx->version && tx->nLockTime == other.tx->nLockTime &&
           tx->vout == other.tx->vout && std::ranges::equal(tx->vin, other.tx->vin, spend_alike);
}

void CWalletTx::UpdateState(interfaces::Chain& chain)
{
    // The height is written into the variant itself, so m_state may be replaced only after
    // findBlock has returned. WasAbandoned is likewise read from the old state before the
    // assignment.
    const auto update = [&](const uint256& block_hash, int32_t& height) {
        bool active = false;
        if (!chain.findBlock(block_hash, FoundBlock().height(height).onActiveChain(active)) || !active) {
            m_state = TxInactive{.abandoned = WasAbandoned()};
        }
    };
    if (auto* confirmed = std::get_if<TxConfirmed>(&m_state)) {
        update(confirmed->confirmed_block_hash, confirmed->confirmed_block_height);
    } else if (auto* conflicted = std::get_if<TxBlockConflicted>(&m_state)) {
        update(conflicted->conflicting_block_hash, conflicted->conflicting_block_height);
    }
}

void CWalletTx::MarkDirty()
{
    cached_amounts = {};
    cached_change.reset();
    cache_is_empty = true;
}

void CWalletTx::Serialize(DataStream& stream, const CTransaction& whole_tx) const
{
    std::map<std::string, std::string> stored_values{mapValue};
    stored_values["fromaccount"] = "";
    // Unset values, -1 here and 0 below, are left out. Unserialize puts the same values back when
    // it finds no entry.
    if (order_position != -1) stored_values["n"] = std::to_string(order_position);
    if (smart_time != 0) stored_values["timesmart"] = std::to_string(smart_time);
    // The place of the mark is taken by the block.
    if (WasAbandoned() && !IsAbandoned()) stored_values["wasabandoned"] = "1";

    // Old programs kept a merkle branch, previous transactions and a mark for spent outputs.
    const std::vector<uint256> no_merkle_branch;
    const std::vector<uint256> no_previous_transactions;
    const bool not_spent = false;
    // This order is the format. Unserialize reads the same fields one by one, so a change here
    // needs the same change there and makes existing records unreadable.
    stream << WithParams(WITH_WITNESS, whole_tx) << TxStateSerializedBlockHash(m_state) << no_merkle_branch
           << TxStateSerializedIndex(m_state) << no_previous_transactions << stored_values << vOrderForm
           << time_received_is_tx_time << time_received << from_me << not_spent;
}

void CWalletTx::Unserialize(DataStream& stream)
{
    // Amounts cached for the former content would be wrong for what is read now.
    MarkDirty();
    uint256 block_hash;
    std::vector<uint256> merkle_branch;
    int32_t index;
    bool spent;
    TransactionRef transaction;
    stream >> WithParams(WITH_WITNESS, transaction) >> block_hash >> merkle_branch >> index;
    SetTransaction(std::move(transaction));
    SkipPreviousTransactions(stream);
    stream >> mapValue >> vOrderForm >> time_received_is_tx_time >> time_received >> from_me >> spent;

    // The state must exist before "wasabandoned" is looked at below, since that entry only adds to
    // a block conflict. With another state it is removed without effect.
    m_state = InterpretTxState(block_hash, index);
    order_position = TakeNumber(mapValue, "n").value_or(-1);
    smart_time = static_cast<uint32_t>(TakeNumber(mapValue, "timesmart").value_or(0));
    if (mapValue.erase("wasabandoned") > 0) {
        if (auto* conflicted = std::get_if<TxBlockConflicted>(&m_state)) conflicted->abandoned = true;
    }
    mapValue.erase("fromaccount");
    mapValue.erase("spent");
}

} // namespace wallet
