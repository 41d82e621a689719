/*
 * Finds first addresses for a node, from a built-in table or by asking DNS seeds. The thread first
 * gives seed nodes, if there are some, a head start, then walks the shuffled DNS seeds in batches
 * and stops once enough full outbound peers are connected. Answers go into m_addrman; a seed that
 * can't be resolved here is queued for an address fetch instead. Waits go through m_interrupt_net,
 * so that a shutdown ends them early.
 */
#include "net/connections/dns_seeds.h"

#include "kernel/chain_params.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "serialize/streams.h"
#include "util/clock.h"
#include "util/format.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds SEED_NODE_HEAD_START{30};
constexpr int ENOUGH_OUTBOUND_PEERS = 2;
constexpr size_t MANY_ADDRESSES = 1000;
constexpr std::chrono::seconds WAIT_WITH_FEW_ADDRESSES{11};
constexpr std::chrono::seconds WAIT_WITH_MANY_ADDRESSES{300};
constexpr int SEEDS_PER_BATCH = 3;
constexpr size_t MAX_ADDRESSES_PER_SEED = 32;

constexpr std::chrono::seconds DAY{86'400};

// Long ago enough for addresses from elsewhere to be preferred.
std::chrono::seconds RandomPastTime(std::chrono::seconds at_least, std::chrono::seconds spread,
                                    FastRandomGenerator& random)
{
    // With 3 days and a spread of 4 days, the time lies between 3 and 7 days ago.
    return std::chrono::seconds{GetMockableTimeSeconds()} - at_least -
           std::chrono::seconds(random.UniformBelow(spread.count()));
}

} // namespace

std::vector<CAddress> ConvertSeeds(std::span<const unsigned char> table)
{
    FastRandomGenerator random;
    std::vector<CAddress> seeds;
    DataStream bytes{table};
    ParameterizedStream stream{ADDR_ENCODING_V2, bytes};
    // The table carries no count, so entries are read until the bytes run out.
    while (!stream.empty()) {
        CService service;
        stream >> service;
        seeds.emplace_back(service, SEED_SERVICES, RandomPastTime(7 * DAY, 7 * DAY, random));
        LOG_DEBUG(LogCategory::NET, "Added hardcoded seed: %s\n", service.ToAddrPortString());
    }
    return seeds;
}

int CConnman::CountFullOutboundConnected() const
{
    const UniqueLock lock{m_nodes_mutex};
    // A peer counts only once m_successfully_connected is set, so a connection that was merely
    // opened does not hold back the seeds.
    return std::ranges::count_if(
        m_nodes, [](const CNode* node) { return node->IsFullOutbound() && node->m_successfully_connected; });
}

void CConnman::ThreadDNSAddressSeed()
{
    bool have_enough_peers = false;
    if (m_has_seed_nodes) {
        // No value means that the wait was interrupted, which is different from false, where the
        // DNS seeds take over.
        const std::optional<bool> found_peers{AwaitSeedNodes()};
        if (!found_peers) return;
        have_enough_peers = *found_peers;
    }

    FastRandomGenerator random;
    std::vector<std::string> seeds{m_params.dnsSeeds};
    Shuffle(seeds.begin(), seeds.end(), random);
    // Without known addresses there is nobody else to ask, so the count starts at the number of
    // seeds and never reaches zero inside the loop: no seed has to wait.
    const bool ask_all = m_always_ask_dns_seeds || m_addrman.Size() == 0;
    int seeds_right_now = ask_all ? static_cast<int>(seeds.size()) : 0;
    if (have_enough_peers && seeds_right_now == 0) {
        LOG_INFO("Skipping DNS seeds. Enough peers have been found\n");
        return;
    }

    int found = 0;
    // A node that knows many addresses will probably find peers by itself, so it gives them more
    // time before it bothers the seeds.
    const std::chrono::seconds wait{m_addrman.Size() >= MANY_ADDRESSES ? WAIT_WITH_MANY_ADDRESSES
                                                                       : WAIT_WITH_FEW_ADDRESSES};
    for (const std::string& seed : seeds) {
        if (seeds_right_now == 0) {
            // Starting from 0, this makes the thread pause before the first, fourth and seventh
            // seed, and so on.
            seeds_right_now += SEEDS_PER_BATCH;
            if (m_addrman.Size() > 0 && AwaitPeersInsteadOfSeeds(wait, found)) return;
        }
        if (m_interrupt_net) return;
        if (!m_network_active) {
            LOG_INFO("Waiting for network to be reactivated before querying DNS seeds.\n");
            while (!m_network_active) {
                if (!m_interrupt_net.SleepFor(1s)) return;
            }
        }
        LOG_INFO("Loading addresses from DNS seed %s\n", seed);
        // A lookup made here would go around the proxy, so the seed's name is passed on
        // unresolved. Such seeds add nothing to the count in found.
        if (HaveNameProxy()) {
            QueueAddrFetch(seed);
        } else {
            found += QueryDnsSeed(seed, random);
        }
        --seeds_right_now;
    }
    LOG_INFO("%d addresses found from DNS seeds\n", found);
}

std::optional<bool> CConnman::AwaitSeedNodes()
{
    LOG_INFO(
        "-seednode enabled. Trying the provided seeds for %d seconds before defaulting to the dnsseeds.\n",
        SEED_NODE_HEAD_START.count());
    const auto start = std::chrono::steady_clock::now();
    while (CountFullOutboundConnected() < ENOUGH_OUTBOUND_PEERS) {
        if (!m_interrupt_net.SleepFor(500ms)) return std::nullopt;
        // Checked after each sleep of half a second, so the head start can run over by about that
        // much.
        if (std::chrono::steady_clock::now() > start + SEED_NODE_HEAD_START) {
            LOG_INFO(
                "Couldn't connect to enough peers via seed nodes. Handing fetch logic to the DNS seeds.\n");
            return false;
        }
    }
    LOG_INFO("P2P peers available. Finished fetching data from seed nodes.\n");
    return true;
}

bool CConnman::AwaitPeersInsteadOfSeeds(std::chrono::seconds time, int found)
{
    LOG_INFO("Waiting %d seconds before querying DNS seeds.\n", time.count());
    while (time > 0s) {
        // Short steps let new peers end the wait early: 300 seconds become 27 steps of 11 and a
        // last one of 3.
        const std::chrono::seconds step{std::min(time, WAIT_WITH_FEW_ADDRESSES)};
        // An interrupt also gives true, because the caller has to stop in both cases.
        if (!m_interrupt_net.SleepFor(step)) return true;
        time -= step;
        if (CountFullOutboundConnected() < ENOUGH_OUTBOUND_PEERS) continue;
        if (found > 0) {
            LOG_INFO("%d addresses found from DNS seeds\n", found);
            LOG_INFO("P2P peers available. Finished DNS seeding.\n");
        } else {
            LOG_INFO("P2P peers available. Skipped DNS seeding.\n");
        }
        return true;
    }
    return false;
}

int CConnman::QueryDnsSeed(const std::string& seed, FastRandomGenerator& random)
{
    // The prefix asks for nodes with these services.
    const std::string host{tinyformat::formatString("x%x.%s", uint64_t{SEED_SERVICES}, seed)};
    CNetAddr source;
    // The name of the seed stands in as the source of its addresses. A name that can't be turned
    // into one is skipped and counts as no addresses.
    if (!source.SetInternal(host)) return 0;
    std::vector<CAddress> addresses;
    for (const CNetAddr& address : LookupHost(host, MAX_ADDRESSES_PER_SEED, /*allow_lookup=*/true)) {
        addresses.emplace_back(CService{address, m_params.defaultPort}, SEED_SERVICES,
                               RandomPastTime(3 * DAY, 4 * DAY, random));
    }
    if (addresses.empty()) {
        // Without an answer, the seed is tried as a peer to fetch addresses from, under its plain
        // name without the prefix.
        QueueAddrFetch(seed);
    } else {
        m_addrman.Add(addresses, source);
    }
    return static_cast<int>(addresses.size());
}
