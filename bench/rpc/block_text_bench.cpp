#include "kernel/chain_selection.h"
#include "kernel/cs_main.h"
#include "node/node_context.h"
#include "rpc/blockchain_methods.h"
#include "script/p2qr_scripts.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"
#include "util/checks.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr int PAYMENTS = 4'000;
constexpr int CLIENTS = 8;
constexpr size_t SIGNATURE_BYTES = 4'627;
constexpr size_t PUBLIC_KEY_BYTES = 2'592;

// A node that has stored a block of post-quantum payments, about 29 MB.
class NodeWithFullBlock
{
public:
    NodeWithFullBlock()
    {
        std::vector<TransactionRef> payments;
        const CScript signature = ScriptFromParts(std::vector<unsigned char>(SIGNATURE_BYTES, 1),
                                                  std::vector<unsigned char>(PUBLIC_KEY_BYTES, 2));
        for (int i = 0; i < PAYMENTS; ++i) {
            CMutableTransaction tx;
            tx.vin.emplace_back(COutPoint{m_chain.params->genesis.GetHash(), uint32_t(i)}, signature);
            tx.vout.assign(2, {i, AnyoneCanSpendScript()});
            payments.push_back(MakeTransactionRef(std::move(tx)));
        }
        const std::shared_ptr<CBlock> block = m_chain.MakeBlock(*m_chain.Tip(), payments);
        m_hash = block->GetHash().GetHex();
        const UniqueLock lock{cs_main};
        BlockValidationState state;
        CBlockIndex* entry = nullptr;
        FATAL_CHECK(m_chain.chainman->AcceptBlock(block, state, &entry, true, nullptr, nullptr, true));
        m_node.chainman.reset(m_chain.chainman.get()); // lent
    }
    ~NodeWithFullBlock() { m_node.chainman.release(); }

    // The text that goes to a client.
    std::string Show(int verbosity)
    {
        const UniValue params{std::vector<UniValue>{m_hash, verbosity}};
        return getblock().HandleRequest({.params = params, .context = &m_node}).Write();
    }

private:
    RegtestChain m_chain;
    node::NodeContext m_node;
    std::string m_hash;
};

// The most memory that the process has had since the last call.
size_t TakePeakMemory()
{
    std::ifstream status{"/proc/self/status"};
    size_t kilobytes = 0;
    for (std::string word; status >> word;) {
        if (word == "VmHWM:") status >> kilobytes;
    }
    std::ofstream{"/proc/self/clear_refs"} << 5;
    return kilobytes * 1024;
}

// Several clients ask for one block with all transactions and are slow to take it. "peak" is the memory that
// this costs, "of_limit" compares it with the texts alone.
void FullBlockForManyClients(benchmark::State& state)
{
    PrepareProcessEnvironment();
    SelectChainParams(ChainType::REGTEST);
    NodeWithFullBlock node;
    TakePeakMemory();
    const size_t before = TakePeakMemory();
    std::vector<std::string> texts(CLIENTS);
    size_t peak = 0;
    for (auto _ : state) {
        texts = std::vector<std::string>(CLIENTS);
        std::vector<std::jthread> clients;
        for (std::string& text : texts) {
            clients.emplace_back([&node, &text] { text = node.Show(/*verbosity=*/2); });
        }
        clients.clear();
        peak = std::max(peak, TakePeakMemory() - before);
    }
    state.counters["peak"] = static_cast<double>(peak);
    state.counters["of_limit"] = static_cast<double>(peak) / (CLIENTS * texts[0].size());
}
BENCHMARK(FullBlockForManyClients)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

} // namespace
