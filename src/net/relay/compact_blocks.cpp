/*
 * Builds compact blocks and turns received ones back into full blocks. The sending constructor
 * derives a SipHash key from header and nonce, then lists the short id of every transaction but
 * the first. On the receiving side InitData() puts the prefilled transactions in their slots, and
 * a ShortIdMatcher that lives for that call tries the mempool and then the extra transactions for
 * the others. Slots still null are the ones HasTx() reports as missing; FillBlock() puts the
 * peer's answer into them and checks the result.
 */
#include "net/relay/compact_blocks.h"

#include "consensus/block_checks.h"
#include "crypto/siphash.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "serialize/hash.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/locks.h"

#include <algorithm>
#include <bitset>
#include <unordered_map>
#include <utility>

namespace {

constexpr uint64_t SHORT_ID_MASK = 0xFFFF'FFFF'FFFF;
// No block has room for more.
constexpr size_t MAX_BLOCK_TXS = 3'200'000;
// More entries in one bucket do not come about by chance: somebody chose short ids that slow us down.
constexpr size_t MAX_BUCKET_ENTRIES = 12;
// Blocks that needed fewer transactions from the peer have them logged one by one.
constexpr size_t FEW_MISSING_TXS = 5;

} // namespace

CBlockHeaderAndShortTxIDs::CBlockHeaderAndShortTxIDs(const CBlock& block, uint64_t nonce)
    : header{block.GetBlockHeader()}, m_nonce{nonce}
{
    FATAL_CHECK(!block.vtx.empty() && block.vtx.size() <= MAX_COMPACT_BLOCK_TXS);
    ComputeShortIdKey();
    prefilled_txs.push_back({0, block.vtx.front()});
    short_ids.reserve(block.vtx.size() - 1);
    for (size_t i = 1; i < block.vtx.size(); ++i) {
        short_ids.push_back(ShortIdOf(block.vtx[i]->GetWitnessHash()));
    }
}

// The first 16 bytes of one SHA-256 over header and nonce are the key, as two little-endian
// halves. It must run again whenever either input changes, or ShortIdOf() works with a stale key.
void CBlockHeaderAndShortTxIDs::ComputeShortIdKey()
{
    HashingWriter writer;
    writer << header << m_nonce;
    const uint256 digest = writer.Sha256();
    m_key0 = ReadLittleEndian64(digest.data());
    m_key1 = ReadLittleEndian64(digest.data() + 8);
}

uint64_t CBlockHeaderAndShortTxIDs::ShortIdOf(const uint256& wtxid) const
{
    return SipHash256(m_key0, m_key1, wtxid) & SHORT_ID_MASK;
}

// Offers transactions to the slots that wait for their short ids.
//
// Two transactions with one short id leave the slot empty for good: the right one has to be asked for.
class PartiallyDownloadedBlock::ShortIdMatcher
{
public:
    ShortIdMatcher(PartiallyDownloadedBlock& block, const CBlockHeaderAndShortTxIDs& compact_block)
        : m_block{block}, m_compact_block{compact_block}, m_claimed(block.m_txs.size())
    {
    }

    // False when the short ids are not unique, or chosen to be slow.
    bool BuildTable()
    {
        // Reserving up front keeps the average load at one entry per bucket or less, so a bucket
        // above the limit says something about the ids and not about the table's size.
        m_slots.reserve(m_compact_block.short_ids.size());
        size_t slot = 0;
        // Short ids belong to the slots left empty by the prefilled transactions, in order: with
        // prefilled ones at 0 and 3, three short ids get slots 1, 2 and 4. The inner loop cannot
        // run off the end, since there are exactly as many empty slots as short ids.
        for (const uint64_t short_id : m_compact_block.short_ids) {
            while (m_block.m_txs[slot]) ++slot;
            if (!m_slots.emplace(short_id, slot++).second) return false;
            m_low_bits[short_id % m_low_bits.size()] = true;
            if (m_slots.bucket_size(m_slots.bucket(short_id)) > MAX_BUCKET_ENTRIES) return false;
        }
        return true;
    }

    void MatchMempool(std::span<const ListedTransaction> txs)
    {
        for (const auto& [wtxid, tx] : txs) {
            // Stopping here saves the rest of the pass but can miss a second transaction with the
            // same short id. A wrong pick is then left for the block check in FillBlock() to find.
            if (IsComplete()) return;
            TransactionRef* const slot = FindSlot(wtxid);
            if (!slot) continue;
            if (Claim(slot)) {
                *slot = tx;
                ++m_block.m_mempool_count;
            } else if (*slot) {
                // A second hit counts as a collision without comparing hashes, which relies on the
                // mempool listing each transaction once. The slot stays claimed, so a third hit
                // cannot fill it.
                slot->reset();
                --m_block.m_mempool_count;
            }
        }
    }

    void MatchExtra(std::span<const TransactionRef> txs)
    {
        for (const TransactionRef& tx : txs) {
            if (IsComplete()) return;
            TransactionRef* const slot = FindSlot(tx->GetWitnessHash());
            if (!slot) continue;
            if (Claim(slot)) {
                *slot = tx;
                ++m_block.m_mempool_count;
                ++m_block.m_extra_count;
            } else if (*slot && (*slot)->GetWitnessHash() != tx->GetWitnessHash()) {
                // Reached only when the witness hashes differ: a transaction found in the mempool
                // and again here is no collision and keeps its slot.
                slot->reset();
                --m_block.m_mempool_count;
                // What is dropped may have come from the mempool.
                if (m_block.m_extra_count > 0) --m_block.m_extra_count;
            }
        }
    }

private:
    bool IsComplete() const { return m_block.m_mempool_count == m_slots.size(); }

    TransactionRef* FindSlot(const uint256& wtxid)
    {
        const uint64_t short_id = m_compact_block.ShortIdOf(wtxid);
        // A block with 3,000 short ids sets at most 3,000 of the 65,536 bits, so on average fewer
        // than one in twenty unrelated transactions get past this line to the hash table.
        if (!m_low_bits[short_id % m_low_bits.size()]) return nullptr;
        const auto found = m_slots.find(short_id);
        return found == m_slots.end() ? nullptr : &m_block.m_txs[found->second];
    }

    // True the first time.
    bool Claim(const TransactionRef* slot)
    {
        const size_t position = slot - m_block.m_txs.data();
        if (m_claimed[position]) return false;
        m_claimed[position] = true;
        return true;
    }

    PartiallyDownloadedBlock& m_block;
    const CBlockHeaderAndShortTxIDs& m_compact_block;
    std::unordered_map<uint64_t, size_t> m_slots;
    std::bitset<0x10000> m_low_bits; // of all short ids: most transactions need no look at the table
    // By position in the block. It stays set after a collision empties the slot, which a null slot
    // alone could not tell from one that was never hit.
    std::vector<bool> m_claimed;
};

ReadStatus PartiallyDownloadedBlock::InitData(const CBlockHeaderAndShortTxIDs& compact_block,
                                              std::span<const TransactionRef> extra_txs)
{
    const size_t tx_count = compact_block.TransactionCount();
    if (compact_block.header.IsNull() || tx_count == 0 || tx_count > MAX_BLOCK_TXS) {
        return ReadStatus::INVALID;
    }
    if (!m_header.IsNull() || !m_txs.empty()) return ReadStatus::INVALID;
    if (tx_count > MAX_COMPACT_BLOCK_TXS) return ReadStatus::FAILED;

    m_header = compact_block.header;
    m_txs.resize(tx_count);
    if (!PlacePrefilledTxs(compact_block)) return ReadStatus::INVALID;

    ShortIdMatcher matcher{*this, compact_block};
    if (!matcher.BuildTable()) return ReadStatus::FAILED;
    {
        const UniqueLock lock{m_mempool.cs_mempool};
        matcher.MatchMempool(m_mempool.RandomizedTransactions());
    }
    matcher.MatchExtra(extra_txs);

    LOG_DEBUG(LogCategory::CMPCTBLOCK,
              "Initialized PartiallyDownloadedBlock for block %s using a cmpctblock of size %lu\n",
              m_header.GetHash().ToString(), GetSerializedSize(compact_block));
    return ReadStatus::OK;
}

bool PartiallyDownloadedBlock::PlacePrefilledTxs(const CBlockHeaderAndShortTxIDs& compact_block)
{
    size_t position = 0;
    for (const PrefilledTx& prefilled : compact_block.prefilled_txs) {
        if (prefilled.tx->vin.empty() && prefilled.tx->vout.empty()) return false;
        // The index is relative: after one at slot 0, position is 1, and an index of 2 puts the
        // next at slot 3. With three short ids that passes, as 3 is not above 3 + 1.
        position += prefilled.index;
        // Every slot below must be filled by a short id or an earlier prefilled transaction.
        if (position > 0xFFFF || position > compact_block.short_ids.size() + m_prefilled_count) return false;
        m_txs[position++] = prefilled.tx;
        ++m_prefilled_count;
    }
    return true;
}

bool PartiallyDownloadedBlock::HasTx(size_t position) const
{
    if (m_header.IsNull()) return false;
    FATAL_CHECK(position < m_txs.size());
    return m_txs[position] != nullptr;
}

ReadStatus PartiallyDownloadedBlock::FillBlock(CBlock& block, std::span<const TransactionRef> missing_txs)
{
    if (m_header.IsNull()) return ReadStatus::INVALID;
    const size_t missing_count = std::count(m_txs.begin(), m_txs.end(), nullptr);
    if (missing_txs.size() < missing_count) return ReadStatus::INVALID;

    const uint256 hash = m_header.GetHash();
    block = CBlock{std::exchange(m_header, {})};
    block.vtx = std::exchange(m_txs, {});
    // Too many is found out after the move: the object is used up by now, and the block may still
    // hold null slots.
    if (missing_txs.size() > missing_count) return ReadStatus::INVALID;
    auto next_missing = missing_txs.begin();
    for (TransactionRef& tx : block.vtx) {
        if (!tx) tx = *next_missing++;
    }

    BlockValidationState state;
    const BlockCheck& check_block = m_check_block ? m_check_block : BlockCheck{CheckBlock};
    if (!check_block(block, state, GetChainParams().consensus, true, true)) {
        // A mutated result can come from a short id that matched the wrong transaction, which is
        // not the peer's fault, so the full block is worth asking for.
        return state.GetResult() == BlockValidationResult::BLOCK_MUTATED ? ReadStatus::FAILED
                                                                         : ReadStatus::CHECK_BLOCK_FAILED;
    }

    LOG_DEBUG(LogCategory::CMPCTBLOCK,
              "Successfully reconstructed block %s with %lu txn prefilled, %lu txn from mempool (incl at "
              "least %lu from extra pool) and %lu txn requested\n",
              hash.ToString(), m_prefilled_count, m_mempool_count, m_extra_count, missing_txs.size());
    if (missing_txs.size() < FEW_MISSING_TXS) {
        for (const TransactionRef& tx : missing_txs) {
            LOG_DEBUG(LogCategory::CMPCTBLOCK, "Reconstructed block %s required tx %s\n", hash.ToString(),
                      tx->GetHash().ToString());
        }
    }
    return ReadStatus::OK;
}
