/*
 * Keeps a bit array in which each key sets the bits that several differently seeded hashes choose,
 * so a key with one clear bit was never inserted. Outpoints are first turned into fixed byte keys
 * and scripts are tested by the data they push. The transaction check joins these: id, outputs,
 * then inputs. It may also insert outpoints of matched outputs, so the filter changes while it is
 * asked, and a spend is only recognized if the paying transaction was asked first.
 */
#include "filters/bloom_filter.h"

#include "script/templates.h"
#include "util/byte_order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace {

// The 32 bytes of the hash, then the index in little-endian order, as an outpoint is serialized. A
// client that inserts those bytes thus finds the same bits.
std::array<unsigned char, 36> OutpointKey(const COutPoint& outpoint)
{
    std::array<unsigned char, 36> key;
    std::copy(outpoint.hash.begin(), outpoint.hash.end(), key.begin());
    WriteLittleEndian32(&key[32], outpoint.n);
    return key;
}

} // namespace

uint32_t MurmurHash3(uint32_t seed, std::span<const unsigned char> data)
{
    const auto scramble = [](uint32_t block) { return std::rotl(block * 0xcc9e2d51, 15) * 0x1b873593; };

    uint32_t hash = seed;
    // Kept now, since the loop shortens data down to its last 0 to 3 bytes.
    const size_t length = data.size();
    for (; data.size() >= 4; data = data.subspan(4))
        hash = std::rotl(hash ^ scramble(ReadLittleEndian32(data.data())), 13) * 5 + 0xe6546b64;
    // The bytes 01 02 give 0x0201. Without a rest, scramble(0) is 0 and leaves the hash as it is.
    uint32_t tail = 0;
    for (size_t position = 0; position < data.size(); ++position)
        tail |= uint32_t{data[position]} << (8 * position);
    hash ^= scramble(tail);

    // Zero bytes in the tail change nothing above, so only the length tells an empty key from a
    // single zero byte.
    hash ^= static_cast<uint32_t>(length);
    hash = (hash ^ hash >> 16) * 0x85ebca6b;
    hash = (hash ^ hash >> 13) * 0xc2b2ae35;
    return hash ^ hash >> 16;
}

BloomFilter::BloomFilter(uint32_t elements, double false_positive_rate, uint32_t tweak, uint8_t flags)
    : m_tweak{tweak}, m_flags{flags}
{
    // -1 / ln(2)^2 and ln(2) give the best use of the memory.
    const double bits = elements * -2.0813689810056077 * std::log(false_positive_rate);
    // For 10 elements at a rate of 0.000001, bits is about 287.6, which makes 35 bytes.
    m_data.resize(static_cast<uint32_t>(std::min(bits, 8.0 * MAX_BYTES)) / 8);
    // Whole bits for each element: 280 / 10 is 28, times ln(2) gives 19 functions.
    const auto functions = static_cast<uint32_t>((m_data.size() * 8 / elements) * 0.6931471805599453);
    m_hash_function_count = std::min(functions, MAX_HASH_FUNCTIONS);
}

void BloomFilter::Insert(std::span<const unsigned char> key)
{
    if (m_data.empty()) return;
    for (uint32_t number = 0; number < m_hash_function_count; ++number) {
        // Bit 13 is bit 5 of byte 1. The check for empty data above also keeps this modulus from
        // being zero.
        const size_t bit = BloomHash(number, m_tweak, key) % (m_data.size() * 8);
        m_data[bit / 8] |= 1 << (bit % 8);
    }
}

bool BloomFilter::Contains(std::span<const unsigned char> key) const
{
    if (m_data.empty()) return true;
    for (uint32_t number = 0; number < m_hash_function_count; ++number) {
        const size_t bit = BloomHash(number, m_tweak, key) % (m_data.size() * 8);
        if ((m_data[bit / 8] >> (bit % 8) & 1) == 0) return false;
    }
    // Also reached when a filter with data has no hash functions: it then matches everything.
    return true;
}

void BloomFilter::InsertOutpoint(const COutPoint& outpoint) { Insert(OutpointKey(outpoint)); }

bool BloomFilter::ContainsOutpoint(const COutPoint& outpoint) const
{
    return Contains(OutpointKey(outpoint));
}

// The constructor keeps both limits itself, but fields filled through VisitFields can hold
// anything. The limits bound the work for each key.
bool BloomFilter::IsWithinSizeLimits() const
{
    return m_data.size() <= MAX_BYTES && m_hash_function_count <= MAX_HASH_FUNCTIONS;
}

bool BloomFilter::ScriptMatches(const CScript& script) const
{
    const unsigned char* cursor = script.begin();
    Opcode opcode;
    std::vector<unsigned char> data;
    // Each push is tested as a whole; operations that leave no data are skipped.
    while (ReadScriptOp(cursor, script.end(), opcode, &data))
        if (!data.empty() && Contains(data)) return true;
    return false;
}

bool BloomFilter::UpdatesFor(const CScript& output_script) const
{
    // Higher bits are ignored: 0x81 acts like 1.
    switch (m_flags & UPDATE_MASK) {
    case UPDATE_ALL: return true;
    case UPDATE_PUBKEY_ONLY: {
        // Inputs that spend these two kinds carry signatures but no public key, so without the
        // outpoint a client watching the key would miss the spend.
        const ScriptTemplateType type = MatchScriptTemplate(output_script);
        return type == ScriptTemplateType::PUBKEY || type == ScriptTemplateType::MULTISIG;
    }
    default: return false;
    }
}

bool BloomFilter::IsRelevantAndUpdate(const CTransaction& transaction)
{
    if (m_data.empty()) return true;
    const uint256& txid = transaction.GetHash();
    // No early return on a match: the outputs must still be walked, so that their outpoints get
    // inserted.
    bool found = Contains(txid);
    for (uint32_t index = 0; index < transaction.vout.size(); ++index) {
        const CScript& script = transaction.vout[index].scriptPubKey;
        if (!ScriptMatches(script)) continue;
        found = true;
        if (UpdatesFor(script)) InsertOutpoint({txid, index});
    }
    // Inputs insert nothing, so they are read only if nothing has matched yet.
    return found || std::any_of(transaction.vin.begin(), transaction.vin.end(), [this](const CTxIn& input) {
               return ContainsOutpoint(input.prevout) || ScriptMatches(input.scriptSig);
           });
}
