/*
 * Measures how fast messages pass from one transport to another in memory, once plain and once
 * encrypted, with payloads from 100 bytes to 30 MB. Both benchmarks set up a pair of transports
 * and hand it to the same timed loop, which queues one message and then moves bytes until the
 * sender has none left. The encrypted pair exchanges its handshake before that loop, so the
 * handshake is not part of the result.
 */
#include "net/connections/encrypted_transport.h"

#include "crypto/sha256.h"
#include "kernel/chain_selection.h"

#include <benchmark/benchmark.h>

#include <algorithm>

namespace {

// Moves all that one side has to send, as much at a time as a socket gives. Tells whether a message came.
bool Flow(Transport& from, Transport& to)
{
    constexpr size_t SOCKET_READ = 65'536;
    bool arrived = false;
    while (true) {
        const std::span outgoing = from.PeekBytesToSend(false).bytes;
        if (outgoing.empty()) return arrived;
        std::span part = outgoing.first(std::min(outgoing.size(), SOCKET_READ));
        // Kept because ReceiveBytes shortens part down to nothing, while the sender must be told
        // the full length.
        const size_t part_size = part.size();
        while (!part.empty()) {
            to.ReceiveBytes(part);
            if (!to.HasCompleteMessage()) continue;
            bool reject = false;
            benchmark::DoNotOptimize(to.GetReceivedMessage(std::chrono::microseconds{0}, reject));
            arrived = true;
        }
        from.MarkBytesSent(part_size);
    }
}

void SendMessages(benchmark::State& state, Transport& sender, Transport& receiver)
{
    SelectSha256Implementation();
    const std::vector<unsigned char> payload(state.range(0), 0x5a);
    for (auto _ : state) {
        CSerializedNetMsg message{payload, "block"};
        if (!sender.SetMessageToSend(message) || !Flow(sender, receiver)) state.SkipWithError("nothing came");
    }
    state.SetBytesProcessed(state.iterations() * payload.size());
}

void PlainMessages(benchmark::State& state)
{
    SelectChainParams(ChainType::REGTEST);
    V1Transport sender{0};
    V1Transport receiver{1};
    SendMessages(state, sender, receiver);
}
BENCHMARK(PlainMessages)->Arg(100)->Arg(1'000'000)->Arg(30'000'000);

void EncryptedMessages(benchmark::State& state)
{
    SelectChainParams(ChainType::REGTEST);
    const SigningContext signing;
    V2Transport sender{0, true};
    V2Transport receiver{1, false};
    // Flow ends when one side has nothing left to send, and an answer needs a turn the other way,
    // hence several rounds.
    for (int i = 0; i < 3; ++i) {
        Flow(sender, receiver);
        Flow(receiver, sender);
    }
    SendMessages(state, sender, receiver);
}
BENCHMARK(EncryptedMessages)->Arg(100)->Arg(1'000'000)->Arg(30'000'000);

} // namespace
