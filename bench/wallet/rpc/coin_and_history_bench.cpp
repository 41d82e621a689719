/*
 * Times two wallet RPC methods by calling their handlers directly, without a server, on a wallet
 * that is filled once before the loop.
 */
#include "bench/wallet/large_wallet.h"
#include "wallet/loaded_wallets.h"
#include "wallet/rpc/wallet_methods.h"

#include <benchmark/benchmark.h>

namespace wallet {
namespace {

// Calls the method on a wallet with that many payments.
void CallMethod(benchmark::State& state, const RPCHelpMan& method)
{
    // The context below points to this object's chain. It is declared later, so it is destroyed
    // first and its pointer does not outlive the chain.
    LargeWallet large{static_cast<int>(state.range(0))};
    WalletContext context;
    context.chain = &large.chain;
    context.wallets = {large.wallet};
    JSONRPCRequest request;
    request.context = &context;
    request.params = UniValue::Array();
    for (auto _ : state) benchmark::DoNotOptimize(method.HandleRequest(request));
}

void ListTransactions(benchmark::State& state) { CallMethod(state, listtransactions()); }
BENCHMARK(ListTransactions)->Arg(100)->Arg(100'000)->Unit(benchmark::kMicrosecond);

void ListUnspent(benchmark::State& state) { CallMethod(state, listunspent()); }
BENCHMARK(ListUnspent)->Arg(10'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace wallet
