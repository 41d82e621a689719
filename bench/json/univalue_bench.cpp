/*
 * Measures how fast JSON is written and parsed, in bytes of text. Both directions use the same
 * array of 2,000 objects, each with two strings and two numbers; the hex strings make up most of
 * the text.
 */
#include "json/univalue.h"

#include <benchmark/benchmark.h>

namespace {

// Like a block with its transactions: many small objects, long hex texts.
UniValue BlockLikeValue()
{
    UniValue transactions = UniValue::Array();
    for (int i = 0; i < 2000; ++i) {
        UniValue transaction = UniValue::Object();
        transaction.Add("txid", std::string(64, 'a'));
        transaction.Add("size", 250 + i);
        transaction.Add("fee", UniValue::Number("0.00001000"));
        transaction.Add("hex", std::string(500, 'f'));
        transactions.Append(std::move(transaction));
    }
    return transactions;
}

void WriteJson(benchmark::State& state)
{
    const UniValue value = BlockLikeValue();
    size_t bytes = 0;
    std::string text;
    for (auto _ : state) {
        // Emptying the string rather than making a new one lets later rounds reuse its memory, so
        // the figure is mostly the writing itself.
        text.clear();
        value.WriteTo(text);
        bytes += text.size();
    }
    state.SetBytesProcessed(bytes);
}
BENCHMARK(WriteJson);

void ParseJson(benchmark::State& state)
{
    // The text is written once, ahead of the loop.
    const std::string text = BlockLikeValue().Write();
    for (auto _ : state) benchmark::DoNotOptimize(UniValue::Parse(text));
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(ParseJson);

} // namespace
