/*
 * Answers two RPC calls: figures about one block, and the transaction rate over a window of
 * blocks. For the first, the names asked for become a StatsSelection, which tells BlockStatistics
 * what work to leave out; the block and its undo data are added up, ToJSON writes the full set of
 * keys, and Choose keeps the requested ones. AddBlock therefore has to run before ToJSON, and a
 * name must be spelled alike in the selection tests, in ToJSON and in the described result. The
 * window call reads no block data: it subtracts running totals and median times of two index
 * entries.
 */
#include "chain/active_chain.h"
#include "consensus/block_subsidy.h"
#include "kernel/cs_main.h"
#include "rpc/block_json.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using Result = RPCResult::Type;

namespace {

// The smallest and the largest of the numbers so far; 0 while there are none.
class Extremes
{
public:
    void Add(int64_t number)
    {
        m_min = std::min(m_min, number);
        m_max = std::max(m_max, number);
    }
    // With no number added m_min is still above m_max, which is how emptiness shows without a
    // counter. Otherwise the starting value would be reported as a minimum.
    int64_t Min() const { return m_min <= m_max ? m_min : 0; }
    // Zero is the floor, so a set of only negative numbers would give 0 as well. The fees, rates
    // and sizes added below do not go under zero.
    int64_t Max() const { return std::max<int64_t>(m_max, 0); }

private:
    // Each starts at the far end of the range, so the first number added replaces both.
    int64_t m_min{std::numeric_limits<int64_t>::max()};
    int64_t m_max{std::numeric_limits<int64_t>::min()};
};

// The middle one, or the mean of the two in the middle without its fraction.
int64_t TruncatedMedian(std::vector<int64_t> numbers)
{
    // Without numbers, middle would be end(), which must not be dereferenced.
    if (numbers.empty()) return 0;
    const auto middle = numbers.begin() + numbers.size() / 2;
    // Only a partial sort: it puts the right value at the middle and nothing larger before it. It
    // reorders the vector, so the parameter is a copy and the caller's list stays as it was.
    std::nth_element(numbers.begin(), middle, numbers.end());
    if (numbers.size() % 2 == 1) return *middle;
    // For an even count the lower of the two middle values is the largest one left of the middle.
    // With 8, 1, 5, 2 the middle holds 5, the largest before it is 2, and (2 + 5) / 2 gives 3.
    return (*std::max_element(numbers.begin(), middle) + *middle) / 2;
}

using FeeRateAndWeight = std::pair<int64_t, int64_t>;

// The fee rates below which 10, 25, 50, 75 and 90 percent of the weight lie.
std::array<int64_t, 5> FeeRatePercentilesByWeight(std::vector<FeeRateAndWeight> rates, int64_t total_weight)
{
    std::array<int64_t, 5> percentiles{};
    // Without rates the result is five zeros. The fill at the end relies on this exit, as back()
    // needs at least one entry.
    if (rates.empty()) return percentiles;
    // Pairs sort by rate first, so the walk goes from the cheapest weight to the dearest.
    std::sort(rates.begin(), rates.end());
    const auto total = static_cast<double>(total_weight);
    // The outer two are reached by division because 0.1 and 0.9 have no exact binary form. A total
    // of 1000 gives exactly 100, 250, 500, 750 and 900.
    const std::array thresholds{total / 10, total * 0.25, total * 0.5, total * 0.75, total * 9 / 10};
    size_t next = 0;
    int64_t weight_so_far = 0;
    // One heavy transaction can cross several thresholds at once, hence the inner loop. With (1,
    // 300), (4, 500), (9, 200) and a total of 1000, the sum reaches 300, 800 and 1000, and the
    // result is 1, 1, 4, 4, 9.
    for (const auto& [rate, weight] : rates) {
        weight_so_far += weight;
        while (next < thresholds.size() && weight_so_far >= thresholds[next]) percentiles[next++] = rate;
    }
    // Thresholds that the summed weights did not reach take the highest rate. When total_weight is
    // the sum of the weights passed in, the loop has already filled all places and nothing is
    // written here.
    std::fill(percentiles.begin() + next, percentiles.end(), rates.back().first);
    return percentiles;
}

// The names that the caller asked for; none stands for all.
class StatsSelection
{
public:
    // A null argument and an empty array both leave the set empty, which means all. Repeated names
    // collapse into one. Whether a name exists is not tested here but in Choose.
    explicit StatsSelection(const UniValue& names)
    {
        if (names.IsNull()) return;
        for (const UniValue& name : names.get_array()) m_names.insert(name.get_str());
    }

    // Called with the names that depend on one piece of work; a true answer means that the work
    // has to be done. An empty selection answers true whatever the names.
    bool HasAny(std::initializer_list<std::string_view> names) const
    {
        return m_names.empty() ||
               std::any_of(names.begin(), names.end(), [&](auto name) { return m_names.contains(name); });
    }

    // Takes the full object by value so that the chosen values can be moved out of it. A name is
    // in the set only once, so no value is taken twice. Keys are added in the sorted order of the
    // set, not in the order of the request.
    UniValue Choose(UniValue all) const
    {
        if (m_names.empty()) return all;
        UniValue chosen = UniValue::Object();
        for (const std::string& name : m_names) {
            UniValue* const value = all.Find(name);
            // An unknown name surfaces only here, after the block has been read and added up,
            // because the keys of the finished object serve as the list of valid names.
            if (!value) {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                         tinyformat::formatString("Invalid selected statistic '%s'", name));
            }
            chosen.Add(name, std::move(*value));
        }
        return chosen;
    }

private:
    // The comparator std::less<> lets HasAny look up a string_view without building a string.
    std::set<std::string, std::less<>> m_names;
};

// What a coin takes beside its output: txid, index, height and coinbase mark.
constexpr int64_t COIN_OVERHEAD = 41;

// An output that serializes to 34 bytes counts as 34 + 41 = 75. Created and spent coins both go
// through here, so a coin is taken off with the same size that it was added with.
int64_t CoinSize(const CTxOut& output) { return GetSerializedSize(output) + COIN_OVERHEAD; }

// Adds up one block, and of that only what the selection needs.
class BlockStatistics
{
public:
    // Turns the names into switches for the costly steps. A new statistic that rests on fees,
    // sizes, weights or output values has to be listed under the switches it needs; otherwise it
    // would show 0 or a partial figure when selected alone. Fee rates, for example, stand under
    // both m_walk_inputs and m_need_weight, because they divide a fee by a weight.
    BlockStatistics(const StatsSelection& selection, const CBlockIndex& entry)
        : m_entry{entry}, m_median_size{selection.HasAny({"mediantxsize"})},
          m_median_fee{selection.HasAny({"medianfee"})}, m_percentiles{selection.HasAny(
                                                             {"feerate_percentiles"})},
          m_walk_inputs{m_median_fee || m_percentiles ||
                        selection.HasAny({"utxo_increase", "utxo_increase_actual", "utxo_size_inc",
                                          "utxo_size_inc_actual", "totalfee", "avgfee", "avgfeerate",
                                          "minfee", "maxfee", "minfeerate", "maxfeerate"})},
          m_walk_outputs{m_walk_inputs || selection.HasAny({"total_out"})},
          m_need_size{m_median_size || selection.HasAny({"total_size", "avgtxsize", "mintxsize", "maxtxsize",
                                                         "swtotal_size"})},
          m_need_weight{selection.HasAny({"total_weight", "avgfeerate", "swtotal_weight",
                                          "feerate_percentiles", "minfeerate", "maxfeerate"})}
    {
    }

    // Meant for one call per object: the transaction count is assigned, while the other totals
    // keep growing. The undo data must belong to the same block.
    void AddBlock(const CBlock& block, const CBlockUndo& undo)
    {
        m_transactions = static_cast<int64_t>(block.vtx.size());
        for (size_t i = 0; i < block.vtx.size(); ++i) {
            const CTransaction& tx = *block.vtx[i];
            m_outputs += static_cast<int64_t>(tx.vout.size());
            // Runs for the coinbase too, as its outputs are new coins. Their value stays out of
            // m_total_out, since the loop moves on before that sum.
            const CAmount created = m_walk_outputs ? AddOutputs(tx) : 0;
            // The coinbase spends no existing coins and pays no fee, so inputs, sizes, weights and
            // fees cover the other transactions only.
            if (tx.IsCoinBase()) continue;
            m_inputs += static_cast<int64_t>(tx.vin.size());
            m_total_out += created;
            const int64_t weight = AddSizes(tx);
            // The undo data hold no entry for the coinbase, so transaction 1 pairs with entry 0.
            // The fee is what went in minus what came out and needs the real value of created,
            // which is why m_walk_inputs also switches m_walk_outputs on.
            if (m_walk_inputs) AddFee(AddSpentCoins(undo.transactions.at(i - 1)) - created, weight);
        }
    }

    UniValue ToJSON(const Consensus::ConsensusParams& params) const;

private:
    // Gives the sum of the output values, unspendable ones included, because the fee depends on
    // all of them. Sizes are tallied twice: every coin in m_coins_size, and only those that can be
    // spent in m_spendable_coins_size.
    CAmount AddOutputs(const CTransaction& tx)
    {
        // Nobody can spend these coins: they never were in the set, or were lost to a repeated coinbase.
        const bool lost =
            m_entry.nHeight == 0 || (tx.IsCoinBase() && IsDuplicateCoinbaseExceptionBlock(m_entry));
        CAmount created = 0;
        for (const CTxOut& output : tx.vout) {
            created += output.nValue;
            const int64_t size = CoinSize(output);
            m_coins_size += size;
            if (lost || output.scriptPubKey.IsProvablyUnspendable()) continue;
            ++m_spendable_outputs;
            m_spendable_coins_size += size;
        }
        return created;
    }

    // Gives the value of the coins spent. A coin that was spent must have been spendable, so its
    // size leaves both tallies. These can fall below zero: spending two coins of 75 and creating
    // one of 75 leaves -75.
    CAmount AddSpentCoins(const CTxUndo& undo)
    {
        CAmount spent = 0;
        for (const UnspentCoin& coin : undo.spent_coins) {
            spent += coin.out.nValue;
            const int64_t size = CoinSize(coin.out);
            m_coins_size -= size;
            m_spendable_coins_size -= size;
        }
        return spent;
    }

    // Gives the weight.
    int64_t AddSizes(const CTransaction& tx)
    {
        // A size or weight that no selected statistic needs is not computed and counts as 0, so
        // AddFee has to cope with a weight of 0.
        const int64_t size = m_need_size ? tx.TotalSerializedSize() : 0;
        if (m_need_size) m_tx_size.Add(size);
        if (m_median_size) m_sizes.push_back(size);
        m_total_size += size;
        const int64_t weight = m_need_weight ? TransactionWeight(tx) : 0;
        m_total_weight += weight;
        if (tx.HasWitness()) {
            ++m_witness_txs;
            m_witness_total_size += size;
            m_witness_total_weight += weight;
        }
        return weight;
    }

    void AddFee(CAmount txfee, int64_t weight)
    {
        // A fee out of range, such as a negative one when block and undo data do not match, throws
        // here, so the call fails instead of returning wrong figures.
        NONFATAL_CHECK(MoneyRange(txfee));
        m_fee.Add(txfee);
        m_total_fee += txfee;
        if (m_median_fee) m_fees.push_back(txfee);
        // Multiplying first keeps precision: a fee of 1000 at weight 800 and a scale factor of 4
        // gives 4000 / 800 = 5, where dividing first would give 4. The weight is 0 when the
        // selection needs fees but no weights, hence the test.
        const int64_t rate = weight ? txfee * WITNESS_SCALE_FACTOR / weight : 0;
        m_fee_rate.Add(rate);
        if (m_percentiles) m_rates.emplace_back(rate, weight);
    }

    // The divisor leaves out the coinbase, as the totals do: a fee total of 1000 in a block of 4
    // transactions gives 1000 / 3 = 333. A block with the coinbase alone gives 0 instead of
    // dividing by zero.
    int64_t PerTransaction(int64_t total) const
    {
        return m_transactions > 1 ? total / (m_transactions - 1) : 0;
    }

    // Held by reference, so the index entry has to outlive this object.
    const CBlockIndex& m_entry;
    // Members are initialized in the order of declaration, and later switches read earlier ones:
    // m_walk_inputs needs m_median_fee and m_percentiles, m_walk_outputs needs m_walk_inputs, and
    // m_need_size needs m_median_size. Another order would read values not yet set.
    const bool m_median_size;
    const bool m_median_fee;
    const bool m_percentiles;
    const bool m_walk_inputs;
    const bool m_walk_outputs;
    const bool m_need_size;
    const bool m_need_weight;

    int64_t m_transactions{0};
    int64_t m_inputs{0};
    int64_t m_outputs{0};
    CAmount m_total_out{0};
    CAmount m_total_fee{0};
    int64_t m_total_size{0};
    int64_t m_total_weight{0};
    int64_t m_witness_txs{0};
    int64_t m_witness_total_size{0};
    int64_t m_witness_total_weight{0};
    int64_t m_spendable_outputs{0};
    int64_t m_coins_size{0};
    int64_t m_spendable_coins_size{0};
    Extremes m_fee;
    Extremes m_fee_rate;
    Extremes m_tx_size;
    // These lists grow by an entry per transaction, so each is filled only when its median or the
    // percentiles are selected. The other figures get by with running totals.
    std::vector<int64_t> m_fees;
    std::vector<int64_t> m_sizes;
    std::vector<FeeRateAndWeight> m_rates;
};

// Writes all keys, selected or not. Figures whose work was skipped hold 0 or a partial value and
// rely on Choose to drop them.
UniValue BlockStatistics::ToJSON(const Consensus::ConsensusParams& params) const
{
    UniValue percentiles = UniValue::Array();
    for (const int64_t rate : FeeRatePercentilesByWeight(m_rates, m_total_weight)) percentiles.Append(rate);

    UniValue stats = UniValue::Object();
    stats.Add("avgfee", PerTransaction(m_total_fee));
    // Total fee over total weight, not the mean of the single rates, so heavy transactions count
    // for more. Fees of 1000 and 100 at weights 400 and 1600 give 1100 * 4 / 2000 = 2, while the
    // mean of the rates 10 and 0 would be 5.
    stats.Add("avgfeerate", m_total_weight ? m_total_fee * WITNESS_SCALE_FACTOR / m_total_weight : 0);
    stats.Add("avgtxsize", PerTransaction(m_total_size));
    stats.Add("blockhash", m_entry.GetBlockHash().GetHex());
    stats.Add("feerate_percentiles", std::move(percentiles));
    stats.Add("height", m_entry.nHeight);
    stats.Add("ins", m_inputs);
    stats.Add("maxfee", m_fee.Max());
    stats.Add("maxfeerate", m_fee_rate.Max());
    stats.Add("maxtxsize", m_tx_size.Max());
    stats.Add("medianfee", TruncatedMedian(m_fees));
    stats.Add("mediantime", m_entry.MedianTimePast());
    stats.Add("mediantxsize", TruncatedMedian(m_sizes));
    stats.Add("minfee", m_fee.Min());
    stats.Add("minfeerate", m_fee_rate.Min());
    stats.Add("mintxsize", m_tx_size.Min());
    stats.Add("outs", m_outputs);
    stats.Add("subsidy", GetHalvingSubsidy(m_entry.nHeight, params));
    stats.Add("swtotal_size", m_witness_total_size);
    stats.Add("swtotal_weight", m_witness_total_weight);
    stats.Add("swtxs", m_witness_txs);
    stats.Add("time", m_entry.GetBlockTime());
    stats.Add("total_out", m_total_out);
    stats.Add("total_size", m_total_size);
    stats.Add("total_weight", m_total_weight);
    stats.Add("totalfee", m_total_fee);
    stats.Add("txs", m_transactions);
    // Coinbase outputs are counted here and in the actual figure. With 10 outputs, one of them
    // unspendable, and 6 inputs, this gives 4 and utxo_increase_actual gives 3.
    stats.Add("utxo_increase", m_outputs - m_inputs);
    stats.Add("utxo_size_inc", m_coins_size);
    stats.Add("utxo_increase_actual", m_spendable_outputs - m_inputs);
    stats.Add("utxo_size_inc_actual", m_spendable_coins_size);
    return stats;
}

RPCResult DescribePercentiles()
{
    std::vector<RPCResult> elements;
    // The order must match the thresholds in FeeRatePercentilesByWeight, since only the place in
    // the array tells the percentiles apart.
    for (const char* percent : {"10", "25", "50", "75", "90"}) {
        elements.emplace_back(Result::NUM, std::string{percent} + "th_percentile_feerate",
                              std::string{"The "} + percent + "th percentile feerate");
    }
    return {Result::ARR_TUPLE, "feerate_percentiles", /*is_optional=*/true,
            "Feerates at the 10th, 25th, 50th, 75th, and 90th percentile weight unit (in quarks per virtual "
            "byte)",
            std::move(elements)};
}

std::vector<RPCResult> DescribeBlockStatistics()
{
    // Optional throughout, because a selection can leave out any field.
    const auto number = [](const char* key, const char* description) {
        return RPCResult{Result::NUM, key, /*is_optional=*/true, description};
    };
    return {
        number("avgfee", "Average fee in the block"),
        number("avgfeerate", "Average feerate (in quarks per virtual byte)"),
        number("avgtxsize", "Average transaction size"),
        {Result::STR_HEX, "blockhash", /*is_optional=*/true,
         "The block hash (to check for potential reorgs)"},
        DescribePercentiles(),
        number("height", "The height of the block"),
        number("ins", "The number of inputs (excluding coinbase)"),
        number("maxfee", "Maximum fee in the block"),
        number("maxfeerate", "Maximum feerate (in quarks per virtual byte)"),
        number("maxtxsize", "Maximum transaction size"),
        number("medianfee", "Truncated median fee in the block"),
        number("mediantime", "The block median time past"),
        number("mediantxsize", "Truncated median transaction size"),
        number("minfee", "Minimum fee in the block"),
        number("minfeerate", "Minimum feerate (in quarks per virtual byte)"),
        number("mintxsize", "Minimum transaction size"),
        number("outs", "The number of outputs"),
        number("subsidy",
               "The subsidy by the halving schedule, without a bounty; gettxoutsetinfo has the true "
               "supply"),
        number("swtotal_size", "Total size of all segwit transactions"),
        number("swtotal_weight", "Total weight of all segwit transactions"),
        number("swtxs", "The number of segwit transactions"),
        number("time", "The block time"),
        number("total_out", "Total amount in all outputs (excluding coinbase and thus reward [ie subsidy + "
                            "totalfee])"),
        number("total_size", "Total size of all non-coinbase transactions"),
        number("total_weight", "Total weight of all non-coinbase transactions"),
        number("totalfee", "The fee total"),
        number("txs", "The number of transactions (including coinbase)"),
        number("utxo_increase",
               "The increase/decrease in the number of unspent outputs (not discounting op_return and "
               "similar)"),
        number("utxo_size_inc",
               "The increase/decrease in size for the utxo index (not discounting op_return and similar)"),
        number("utxo_increase_actual",
               "The increase/decrease in the number of unspent outputs, not counting unspendables"),
        number("utxo_size_inc_actual",
               "The increase/decrease in size for the utxo index, not counting unspendables"),
    };
}

// The block that ends the window: the one of this hash, or the tip for null. Takes cs_main.
const CBlockIndex& FindWindowEnd(ChainstateManager& chainman, const UniValue& blockhash)
{
    if (blockhash.IsNull()) {
        // The lock ends with this function while the caller goes on using the reference, so the
        // entry has to stay in place after that.
        const UniqueLock lock{cs_main};
        return *NONFATAL_CHECK(chainman.ActiveTip());
    }
    // Parsed before the lock is taken, so a malformed hash is refused without waiting for cs_main.
    const uint256 hash = ParseHashValue(blockhash, "blockhash");
    const UniqueLock lock{cs_main};
    const CBlockIndex& block = RequireBlockIndex(chainman, hash);
    // A block can be known and still lie on a side branch; such a block is refused as the end of a
    // window.
    if (chainman.ActiveChain().Contains(block)) return block;
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Block is not in main chain");
}

constexpr int64_t DEFAULT_WINDOW_SECONDS = 30 * 24 * 60 * 60;

// The result is 0 or less than final_height, so a window starts at height 1 or above and its first
// block can be found as an ancestor. target_spacing must not be 0.
int ReadWindowSize(const UniValue& argument, int final_height, int64_t target_spacing)
{
    if (argument.IsNull()) {
        const int64_t month = DEFAULT_WINDOW_SECONDS / target_spacing;
        // With a spacing of 60 seconds a month is 43200 blocks; at height 100 that is cut to 99.
        // At height 0 the cut gives -1, which max raises to 0. The smaller value is picked in 64
        // bits, before the cast to int.
        return std::max(0, static_cast<int>(std::min<int64_t>(month, final_height - 1)));
    }
    const int count = argument.get_int<int>();
    // A count of 0 passes at any height and asks for no window figures. At height 100 a count of
    // 99 passes and 100 is refused.
    if (count < 0 || (count > 0 && count >= final_height)) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Invalid block count: should be between 0 and the block's height - 1");
    }
    return count;
}

// first must be an ancestor of last, or the unsigned subtraction could wrap around. It only marks
// the start: its own transactions are part of its total and so drop out of the count.
void AddWindowFigures(const CBlockIndex& first, const CBlockIndex& last, UniValue& result)
{
    const int64_t interval = last.MedianTimePast() - first.MedianTimePast();
    result.Add("window_interval", interval);
    if (!first.HaveNumChainTxs() || !last.HaveNumChainTxs()) return;
    const uint64_t count = last.m_chain_tx_count - first.m_chain_tx_count;
    result.Add("window_tx_count", count);
    // Median times of neighbouring blocks can be equal, and the test prevents a division by zero.
    // Totals of 5000 and 2000 over 600 seconds give 3000 transactions and a rate of 5.
    if (interval > 0) result.Add("txrate", static_cast<double>(count) / static_cast<double>(interval));
}

} // namespace

// The first argument may be a hash as text or a height as a number, so its type check is off and
// ParseHashOrHeight tells the two apart.
RPCHelpMan getblockstats()
{
    const std::string selected = "[\"minfeerate\",\"avgfeerate\"]";
    const std::string hash = "\"00000000c937983704a73af28acdec37b049d214adbda81d7e2a3dd146f6ed09\"";
    return {
        "getblockstats",
        "\nCompute per block statistics for a given window. All amounts are in quarks.\n"
        "It won't work for some heights with pruning.\n",
        {
            {"hash_or_height", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             "The block hash or height of the target block",
             RPCArgSettings{.no_type_check = true, .type_words = {"", "string or numeric"}}},
            {"stats",
             RPCArg::Type::ARR,
             RPCArg::DefaultText{"all values"},
             "Values to plot (see result below)",
             {
                 {"height", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT, "Selected statistic"},
                 {"time", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT, "Selected statistic"},
             },
             RPCArgSettings{.oneline_description = "stats"}},
        },
        ObjectResult(DescribeBlockStatistics()),
        RPCExampleText{FormatCliExample("getblockstats", "'" + hash + "' '" + selected + "'") +
                       FormatCliExample("getblockstats", "1000 '" + selected + "'") +
                       FormatRpcCurlExample("getblockstats", hash + ", " + selected) +
                       FormatRpcCurlExample("getblockstats", "1000, " + selected)},
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const CBlockIndex& entry = ParseHashOrHeight(call["hash_or_height"], chainman);
            const StatsSelection selection{call["stats"]};
            const CBlock block = ReadBlockForRPC(chainman.m_blockman, entry);
            // The inputs in a block only point at the coins they spend. Their values and sizes
            // come from the undo data, without which no fee could be worked out.
            const CBlockUndo undo = ReadUndoForRPC(chainman.m_blockman, entry);
            BlockStatistics statistics{selection, entry};
            statistics.AddBlock(block, undo);
            return selection.Choose(statistics.ToJSON(chainman.GetConsensus()));
        },
    };
}

RPCHelpMan getchaintxstats()
{
    return {
        "getchaintxstats",
        "\nCompute statistics about the total number and rate of transactions in the chain.\n",
        {
            {"nblocks", RPCArg::Type::NUM, RPCArg::DefaultText{"one month"},
             "Size of the window in number of blocks"},
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::DefaultText{"chain tip"},
             "The hash of the block that ends the window."},
        },
        RPCResult{
            Result::OBJ,
            "",
            "",
            {
                {Result::TIMESTAMP, "time",
                 std::string{"The timestamp for the final block in the window, expressed in "} +
                     UNIX_EPOCH_TIME},
                {Result::NUM, "txcount", /*is_optional=*/true,
                 "The total number of transactions in the chain up to that point, if known. It may be "
                 "unknown when using assumeutxo."},
                {Result::STR_HEX, "window_final_block_hash", "The hash of the final block in the window"},
                {Result::NUM, "window_final_block_height", "The height of the final block in the window."},
                {Result::NUM, "window_block_count", "Size of the window in number of blocks"},
                {Result::NUM, "window_interval", /*is_optional=*/true,
                 "The elapsed time in the window in seconds. Only returned if \"window_block_count\" is > "
                 "0"},
                {Result::NUM, "window_tx_count", /*is_optional=*/true,
                 "The number of transactions in the window. Only returned if \"window_block_count\" is > 0 "
                 "and if txcount exists for the start and end of the window."},
                {Result::NUM, "txrate", /*is_optional=*/true,
                 "The average rate of transactions per second in the window. Only returned if "
                 "\"window_interval\" is > 0 and if window_tx_count exists."},
            }},
        RPCExampleText{FormatCliExample("getchaintxstats", "") +
                       FormatRpcCurlExample("getchaintxstats", "2016")},
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            // The end is looked up once and the rest follows from it, so a tip that moves in the
            // meantime does not mix two windows.
            const CBlockIndex& last = FindWindowEnd(chainman, call["blockhash"]);
            const int block_count =
                ReadWindowSize(call["nblocks"], last.nHeight, chainman.GetConsensus().targetSpacing);
            UniValue result = UniValue::Object();
            result.Add("time", last.GetBlockTime());
            if (last.HaveNumChainTxs()) result.Add("txcount", last.m_chain_tx_count);
            result.Add("window_final_block_hash", last.GetBlockHash().GetHex());
            result.Add("window_final_block_height", last.nHeight);
            result.Add("window_block_count", block_count);
            // ReadWindowSize keeps the count below the height, so the ancestor exists; the check
            // throws should it be null all the same.
            if (block_count > 0) {
                AddWindowFigures(*NONFATAL_CHECK(last.GetAncestor(last.nHeight - block_count)), last, result);
            }
            return result;
        },
    };
}
