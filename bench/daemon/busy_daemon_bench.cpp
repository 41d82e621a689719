#include "bench/support/chain_files.h"
#include "primitives/transaction.h"
#include "system/files.h"
#include "test/functional/node_blocks.h"
#include "test/functional/node_process.h"
#include "test/functional/raw_peer.h"
#include "test/support/regtest_chain.h"
#include "test/support/temporary_directory.h"
#include "util/checks.h"
#include "util/clock.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include <unistd.h>

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr int PEERS = 100;
constexpr int COINS_OF_A_FUNDING = 2'000; // larger transactions are not allowed
constexpr int FUNDINGS = 25;
constexpr int TRANSACTIONS = FUNDINGS * COINS_OF_A_FUNDING;

const std::vector<std::string> NO_SELF_CHECKS{"-checkmempool=0", "-checkblockindex=0", "-rpcdoccheck=0"};

// Peers that only listen. The node must have stopped when they go.
class Audience
{
public:
    explicit Audience(const NodeProcess& node)
    {
        for (int i = 0; i < PEERS; ++i) {
            RawPeer& peer = m_peers.emplace_back(node.PeerPort());
            peer.Handshake();
            m_threads.emplace_back(&RawPeer::WaitForEnd, &peer);
        }
    }

private:
    std::deque<RawPeer> m_peers;
    std::vector<std::jthread> m_threads;
};

// How long each thread of a process has worked.
std::map<std::string, Seconds> ThreadTimes(const ChildProcess& process)
{
    std::map<std::string, Seconds> times;
    const std::filesystem::path threads = "/proc/" + std::to_string(process.Id()) + "/task";
    for (const auto& thread : std::filesystem::directory_iterator{threads}) {
        std::istringstream fields{ReadWholeFile(thread.path() / "stat").second};
        std::string skipped;
        for (int i = 0; i < 13; ++i) fields >> skipped;
        double user = 0, system = 0;
        fields >> user >> system;
        times[thread.path().filename()] =
            Seconds{(user + system) / static_cast<double>(sysconf(_SC_CLK_TCK))};
    }
    return times;
}

// Each has coins that anyone can spend, made from the coinbase of another block from `first_height` on. All
// of them go into one block.
std::vector<CTransaction> MineFundings(const NodeProcess& node, int first_height)
{
    std::vector<CTransaction> fundings;
    std::vector<UniValue> texts;
    for (int i = 0; i < FUNDINGS; ++i) {
        CMutableTransaction funding = RegtestChain::Spend(*BlockAt(node, first_height + i).vtx[0], 0);
        funding.vout.assign(COINS_OF_A_FUNDING, {100'000, AnyoneCanSpendScript()});
        texts.emplace_back(HexOf(fundings.emplace_back(funding)));
    }
    node.Call("generateblock", ANYONE_CAN_SPEND_ADDRESS, UniValue{texts});
    return fundings;
}

std::vector<CTransaction> MakeIndependentTransactions(const NodeProcess& node)
{
    node.Mine(FUNDINGS + 100);
    std::vector<CTransaction> transactions;
    for (const CTransaction& funding : MineFundings(node, 1)) {
        for (uint32_t i = 0; i < COINS_OF_A_FUNDING; ++i) {
            transactions.emplace_back(RegtestChain::Spend(funding, /*fee=*/10'000 + i, i));
        }
    }
    return transactions;
}

struct Waits {
    Seconds longest_ping{};
    Seconds longest_call{};
    double busy{0}; // the share of the time in which the busiest thread worked
};

// Until the function says that it is over, which hears the chain's height.
Waits MeasureWaits(NodeProcess& node, RawPeer& peer, const std::function<bool(int height)>& is_over)
{
    Waits waits;
    const auto start = Clock::now();
    std::map<std::string, Seconds> worked_before = ThreadTimes(node.Process());
    int height = -1;
    while (!is_over(height)) {
        const auto asked = Clock::now();
        peer.Sync();
        const auto heard = Clock::now();
        height = node.Height();
        waits.longest_ping = std::max(waits.longest_ping, Seconds{heard - asked});
        waits.longest_call = std::max(waits.longest_call, Seconds{Clock::now() - heard});
        std::this_thread::sleep_for(5ms);
    }
    for (const auto& [thread, worked] : ThreadTimes(node.Process())) {
        waits.busy = std::max(waits.busy, (worked - worked_before[thread]) / Seconds{Clock::now() - start});
    }
    return waits;
}

Waits MeasureWaits(NodeProcess& node, RawPeer& peer, Clock::duration time)
{
    const auto end = Clock::now() + time;
    return MeasureWaits(node, peer, [&](int) { return Clock::now() > end; });
}

// What 100 peers and a client notice of 50,000 transactions that have not been announced yet, in
// milliseconds. The same figures of the idle node are the limit.
void AnnounceManyTransactions(benchmark::State& state)
{
    NodeProcess node{NO_SELF_CHECKS};
    const std::vector<CTransaction> transactions = MakeIndependentTransactions(node);
    const Audience audience{node};
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    const Waits idle = MeasureWaits(node, peer, 3s);

    for (auto _ : state) {
        for (const CTransaction& tx : transactions) peer.SendFields("tx", WithParams(WITH_WITNESS, tx));
        peer.Sync();
        FATAL_CHECK(node.Call("getmempoolinfo")["size"].get_int<int>() == TRANSACTIONS);
    }
    const Waits waits = MeasureWaits(node, peer, 10s);
    const auto show = [&](const char* name, Seconds time) { state.counters[name] = time / Seconds{1ms}; };
    show("ping", waits.longest_ping);
    show("idle_ping", idle.longest_ping);
    show("call", waits.longest_call);
    show("idle_call", idle.longest_call);
    state.counters["busy"] = waits.busy;
    node.Stop();
}
BENCHMARK(AnnounceManyTransactions)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Blocks come from a file, the last third of them full, while 100 peers are connected. "ping" and "call" are
// the longest waits in milliseconds, "block" is the average time for a block.
void CallWhileBlocksAreImported(benchmark::State& state)
{
    constexpr int FULL_BLOCKS = 40;
    constexpr int HEIGHT = 3 * FULL_BLOCKS + 99;
    const TemporaryDirectory directory;
    WriteFullBlocks(directory.Path() / "blocks.dat", FULL_BLOCKS);
    SetMockTime(0s);
    std::vector<std::string> options{NO_SELF_CHECKS};
    options.push_back("-loadblock=" + (directory.Path() / "blocks.dat").string());

    for (auto _ : state) {
        NodeProcess node{options};
        const Audience audience{node};
        RawPeer peer{node.PeerPort()};
        peer.Handshake();
        const int first_height = node.Height();
        const auto start = Clock::now();
        const Waits waits = MeasureWaits(node, peer, [](int height) { return height == HEIGHT; });
        state.counters["ping"] = waits.longest_ping / Seconds{1ms};
        state.counters["call"] = waits.longest_call / Seconds{1ms};
        state.counters["block"] = Seconds{Clock::now() - start} / Seconds{1ms} / (HEIGHT - first_height);
        node.Stop();
    }
}
BENCHMARK(CallWhileBlocksAreImported)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Calls until the flag is set. Gives the longest wait for an answer.
Seconds LongestCall(const NodeProcess& node, const char* method, const std::atomic<bool>& done)
{
    Seconds longest{};
    while (!done) {
        const auto asked = Clock::now();
        node.Call(method);
        longest = std::max(longest, Seconds{Clock::now() - asked});
    }
    return longest;
}

// A million coins go to the disk. Meanwhile "free_call" is the longest wait in milliseconds for a call that
// needs no lock, and "call" for one that needs the chain's.
void CallWhileCoinsAreWritten(benchmark::State& state)
{
    constexpr int BLOCKS = 20;
    std::vector<std::string> options{NO_SELF_CHECKS};
    options.emplace_back("-dbcache=1000");
    NodeProcess node{options};
    node.Mine(BLOCKS * FUNDINGS + 100);
    for (int i = 0; i < BLOCKS; ++i) MineFundings(node, 1 + i * FUNDINGS);

    for (auto _ : state) {
        std::atomic<bool> done{false};
        auto free_call = std::async(std::launch::async, [&] { return LongestCall(node, "uptime", done); });
        auto call = std::async(std::launch::async, [&] { return LongestCall(node, "getblockcount", done); });
        node.Call("gettxoutsetinfo", "none");
        done = true;
        state.counters["free_call"] = free_call.get() / Seconds{1ms};
        state.counters["call"] = call.get() / Seconds{1ms};
    }
    node.Stop();
}
BENCHMARK(CallWhileCoinsAreWritten)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

} // namespace
