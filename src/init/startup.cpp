#include "init/startup.h"

#include "common/args.h"
#include "common/config_file.h"
#include "index/block_filter_registry.h"
#include "index/coin_statistics_index.h"
#include "index/transaction_index.h"
#include "init/background_work.h"
#include "init/chainstate_setup.h"
#include "init/log_start.h"
#include "init/network_setup.h"
#include "init/option_validation.h"
#include "init/process_setup.h"
#include "init/server_setup.h"
#include "init/shutdown.h"
#include "init/wallet_setup.h"
#include "interfaces/chain_interface.h"
#include "interfaces/node_warnings.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/addrman/ban_list.h"
#include "net/addrman/peers_file.h"
#include "net/as_map.h"
#include "net/connections/connection_manager.h"
#include "net/local_addresses.h"
#include "net/network_groups.h"
#include "net/peers/peer_manager.h"
#include "net/peers/peer_manager_options.h"
#include "net/port_mapping.h"
#include "node/cache_sizes.h"
#include "node/fatal_stop.h"
#include "node/kernel_notifications.h"
#include "node/node_context.h"
#include "node/node_interface.h"
#include "node/program_parts.h"
#include "policy/fee_estimator.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/merged_mining.h"
#include "rpc/method_tables.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "system/process.h"
#include "system/random.h"
#include "system/scheduler.h"
#include "system/thread.h"
#include "util/checks.h"
#include "util/locks.h"
#include "util/number_parsing.h"
#include "util/paths.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using tinyformat::formatBilingual;

namespace {

constexpr const char* DEFAULT_ASMAP_FILE = "ip_asn.map";

// The steps of a start, in the order in which they depend on each other.
class NodeStart
{
public:
    explicit NodeStart(node::NodeContext& node) : m_node{node}, m_args{*node.args} {}

    bool Run(interfaces::BlockAndHeaderTipInfo* tip_info)
    {
        return ReadUploadTarget() && CreatePidFile(m_args) && StartLogging(m_args) && StartServices() &&
               MakeNetworkParts() && MakeFeeEstimator() && ApplyNetworkOptions(m_args) && LoadChain() &&
               MakeIndexes() && LoadClients() && OfferBlocks() && CheckDiskSpaceAtStart() && AwaitTip() &&
               ReportTip(tip_info) && OpenNetwork();
    }

private:
    bool ReadUploadTarget();

    bool StartServices();
    void StartScheduler();
    void LogRelativeDataDirectory() const;

    bool MakeNetworkParts();
    bool MakeNetworkGroups();
    bool MakeFeeEstimator();

    bool LoadChain();
    void LogCacheSizes() const;
    LoadResult LoadOrRebuildChainstate();
    bool MayRebuild(const LoadResult& failure) const;

    bool MakeIndexes();
    void OpenIndexes();
    bool LoadClients();
    bool OfferBlocks();
    bool CheckDiskSpaceAtStart();
    void WarnOfSmallDisk(const fs::path& blocks_directory) const;

    bool AwaitTip();
    bool ReportTip(interfaces::BlockAndHeaderTipInfo* tip_info);
    bool OpenNetwork();

    node::NodeContext& m_node;
    ArgsManager& m_args;
    const ChainParams& m_params = GetChainParams();
    const fs::path m_data_directory = m_args.DataDirectory(/*per_network=*/true);

    uint64_t m_max_upload{0}; // bytes a day
    PeerManager::Options m_peer_options;
    NodeCacheSplit m_cache_sizes;
    bool m_reindex{false};
    boost::signals2::scoped_connection m_warmup_messages;
};

bool NodeStart::ReadUploadTarget()
{
    const std::string text = m_args.OptionString("-maxuploadtarget", "0M");
    const std::optional<uint64_t> bytes = ParseSizeWithUnit(text, 1 << 20);
    if (!bytes) return InitError(formatBilingual(Tr("Unable to parse -maxuploadtarget: '%s'"), text));
    m_max_upload = *bytes;
    return true;
}

// Scheduler, events, RPC.
bool NodeStart::StartServices()
{
    LOG_INFO("Using at most %i automatic connections (%i file descriptors available)\n",
             g_max_auto_connections, g_usable_fds);
    LogRelativeDataDirectory();
    StartScheduler();
    m_node.validation_signals =
        std::make_unique<ValidationSignals>(std::make_unique<SerialTaskRunner>(*m_node.scheduler));
    SetUpWallets(m_node);
    g_ui_signals.InitWallet();

    RegisterNodeMethods(m_node.rpc_server->EditCommands());
    for (const auto& client : m_node.chain_clients) client->registerRpcs();
    if (!CheckHostPortOptions(m_args)) return false;
    if (m_args.OptionBool("-server", false)) {
        m_warmup_messages = g_ui_signals.ConnectInitMessage(
            [&server = *m_node.rpc_server](const std::string& message) { server.SetWarmupStatus(message); });
        if (!StartServers(m_node)) {
            return InitError(
                TranslatedLiteralToBilingual(Tr("Unable to start HTTP server. See debug log for details.")));
        }
    }
    return std::ranges::all_of(m_node.chain_clients, [](const auto& client) { return client->verify(); });
}

void NodeStart::LogRelativeDataDirectory() const
{
    if (!m_args.IsOptionSet("-datadir") || m_args.OptionPath("-datadir").is_absolute()) return;
    LOG_INFO(
        "Warning: relative datadir option '%s' specified, which will be interpreted relative to the current "
        "working directory '%s'. This is fragile, because if quorvane is started in the future from a "
        "different location, it will be unable to locate the current data files. There could also be data "
        "loss if quorvane is started while in a temporary directory.\n",
        m_args.OptionString("-datadir", ""), PathToUtf8String(fs::current_path()));
}

void NodeStart::StartScheduler()
{
    FATAL_CHECK(!m_node.scheduler);
    m_node.scheduler = std::make_unique<CScheduler>();
    CScheduler& scheduler = *m_node.scheduler;
    scheduler.serviceThread =
        std::thread{TraceThread, "scheduler", [&scheduler] { scheduler.runTaskLoop(); }};
    scheduler.scheduleEvery(MixPeriodicEntropy, 1min);
    scheduler.scheduleEvery(ReturnFreeMemory, 1min);
    scheduler.scheduleEvery([&node = m_node] { CheckDiskSpace(node); }, 5min);
}

bool NodeStart::MakeNetworkParts()
{
    g_listen_enabled = m_args.OptionBool("-listen", true);
    g_discover_enabled = m_args.OptionBool("-discover", true);
    ApplyPeerManagerArgs(m_args, m_peer_options);
    if (!MakeNetworkGroups()) return false;

    g_ui_signals.InitMessage(Tr("Loading P2P addresses…"));
    auto address_manager = LoadAddrman(*m_node.netgroup_manager, m_args);
    if (!address_manager) return InitError(OutcomeErrorText(address_manager));
    m_node.address_manager = std::move(*address_manager);

    m_node.ban_manager = std::make_unique<BanMan>(
        m_data_directory / "banlist", &g_ui_signals,
        std::chrono::seconds{m_args.OptionInt("-bantime", DEFAULT_MISBEHAVING_BANTIME.count())});

    FastRandomGenerator random;
    const uint64_t seed0 = random.Rand64();
    const uint64_t seed1 = random.Rand64();
    m_node.connection_manager =
        std::make_unique<CConnman>(seed0, seed1, *m_node.address_manager, *m_node.netgroup_manager, m_params,
                                   m_args.OptionBool("-networkactive", true));
    return true;
}

bool NodeStart::MakeNetworkGroups()
{
    AsmapProgram asmap;
    if (m_args.IsOptionSet("-asmap") && !m_args.IsOptionNegated("-asmap")) {
        const fs::path path =
            AbsolutePathJoin(m_data_directory, m_args.OptionPath("-asmap", DEFAULT_ASMAP_FILE));
        if (!fs::exists(path)) {
            return InitError(formatBilingual(Tr("Could not find asmap file %s"), QuotedPathText(path)));
        }
        asmap = DecodeAsmap(path);
        if (asmap.empty()) {
            return InitError(formatBilingual(Tr("Could not parse asmap file %s"), QuotedPathText(path)));
        }
        LOG_INFO("Using asmap version %s for IP bucketing\n", AsmapChecksum(asmap).ToString());
    } else {
        LOG_INFO("Using /16 prefix for IP bucketing\n");
    }
    m_node.netgroup_manager = std::make_unique<NetGroupManager>(std::move(asmap));
    return true;
}

bool NodeStart::MakeFeeEstimator()
{
    if (m_peer_options.ignore_incoming_txs) return true;
    const bool accept_stale = m_args.OptionBool("-acceptstalefeeestimates", false);
    if (accept_stale && m_params.chainType != ChainType::REGTEST) {
        return InitError(formatBilingual(Tr("acceptstalefeeestimates is not supported on %s chain."),
                                         ChainTypeName(m_params.chainType)));
    }
    m_node.fee_estimator = std::make_unique<CBlockPolicyEstimator>(FeeEstimatesPath(m_args), accept_stale);
    CBlockPolicyEstimator* const estimator = m_node.fee_estimator.get();
    m_node.scheduler->scheduleEvery([estimator] { estimator->FlushFeeEstimates(); }, 1h);
    m_node.validation_signals->RegisterValidationInterface(estimator);
    return true;
}

bool NodeStart::LoadChain()
{
    ReadNotificationArgs(m_args, *m_node.notifications);

    m_cache_sizes = CalculateCacheSizes(m_args, g_enabled_block_filters.size());
    LogCacheSizes();
    const LoadResult result = LoadOrRebuildChainstate();
    if (result.status != LoadStatus::OK && result.status != LoadStatus::INTERRUPTED) {
        // Without a message the user has said no to a rebuild.
        return result.message.untranslated.empty() ? false : InitError(result.message);
    }
    if (ShutdownRequested(m_node)) {
        LOG_INFO("Shutdown requested. Exiting.\n");
        return false;
    }
    m_node.peerman =
        PeerManager::Create(*m_node.connection_manager, *m_node.address_manager, m_node.ban_manager.get(),
                            *m_node.chainman, *m_node.mempool, *m_node.warnings, m_peer_options);
    m_node.validation_signals->RegisterValidationInterface(m_node.peerman.get());
    return true;
}

void NodeStart::LogCacheSizes() const
{
    LOG_INFO("Cache configuration:");
    LOG_INFO("* Using %.1f MiB for block index database",
             ToMebibytes(m_cache_sizes.kernel.block_tree_db_bytes));
    if (m_args.OptionBool("-txindex", false)) {
        LOG_INFO("* Using %.1f MiB for transaction index database",
                 ToMebibytes(m_cache_sizes.indexes.txindex_bytes));
    }
    for (const BlockFilterType type : g_enabled_block_filters) {
        LOG_INFO("* Using %.1f MiB for %s block filter index database",
                 ToMebibytes(m_cache_sizes.indexes.filter_index_bytes), FilterTypeName(type));
    }
    LOG_INFO("* Using %.1f MiB for chain state database", ToMebibytes(m_cache_sizes.kernel.coins_db_bytes));
}

LoadResult NodeStart::LoadOrRebuildChainstate()
{
    m_reindex = m_args.OptionBool("-reindex", false);
    const bool reindex_chainstate = m_args.OptionBool("-reindex-chainstate", false);
    LoadResult result = InitAndLoadChainstate(m_node, m_reindex, reindex_chainstate, m_cache_sizes.kernel);
    const bool rebuilding_helps =
        result.status == LoadStatus::FAILED || result.status == LoadStatus::BLOCKS_DELETED;
    if (!rebuilding_helps || m_reindex || ShutdownRequested(m_node)) return result;
    if (!MayRebuild(result)) return {LoadStatus::FAILED};
    m_reindex = true;
    if (!m_node.shutdown_signal->Reset()) {
        LOG_ERROR("Internal error: failed to reset shutdown signal.\n");
    }
    m_node.notifications->ForgetTip();
    return InitAndLoadChainstate(m_node, m_reindex, reindex_chainstate, m_cache_sizes.kernel);
}

bool NodeStart::MayRebuild(const LoadResult& failure) const
{
    const bilingual_str& reason = failure.message;
    // Deleted blocks are no fault, and the reason tells the way that costs nothing.
    const std::string advice = failure.status == LoadStatus::BLOCKS_DELETED
                                   ? ""
                                   : ".\nPlease restart with -reindex or -reindex-chainstate to recover.";
    return g_ui_signals.ThreadSafeQuestion(reason + UntranslatedString(".\n\n") +
                                               Tr("Do you want to rebuild the databases now?"),
                                           reason.untranslated + advice, "", MessageBoxStyle::ERROR_QUESTION);
}

bool NodeStart::MakeIndexes()
{
    try {
        OpenIndexes();
        return std::ranges::all_of(m_node.indexes, [](BaseIndex* index) { return index->Initialize(); });
    } catch (const dbwrapper_error& error) {
        return InitError(UntranslatedString(error.what()));
    }
}

void NodeStart::OpenIndexes()
{
    const IndexServices services{*m_node.chainman, *m_node.validation_signals,
                                 [&node = m_node](const std::string& message) {
                                     AbortNode(node.shutdown_request, node.exit_status,
                                               UntranslatedString(message), node.warnings.get());
                                 }};
    if (m_args.OptionBool("-txindex", false)) {
        g_transaction_index = std::make_unique<TxIndex>(
            services,
            IndexDatabaseOptions{.cache_size = m_cache_sizes.indexes.txindex_bytes, .wipe = m_reindex});
        m_node.indexes.push_back(g_transaction_index.get());
    }
    for (const BlockFilterType type : g_enabled_block_filters) {
        CreateBlockFilterIndex(
            services, type,
            IndexDatabaseOptions{.cache_size = m_cache_sizes.indexes.filter_index_bytes, .wipe = m_reindex});
        m_node.indexes.push_back(FindBlockFilterIndex(type));
    }
    if (m_args.OptionBool("-coinstatsindex", false)) {
        g_coin_statistics_index =
            std::make_unique<CoinStatsIndex>(services, IndexDatabaseOptions{.wipe = m_reindex});
        m_node.indexes.push_back(g_coin_statistics_index.get());
    }
}

bool NodeStart::LoadClients()
{
    return std::ranges::all_of(m_node.chain_clients, [](const auto& client) { return client->load(); });
}

// Tells peers that this node has all blocks, or prunes those that it need not keep.
bool NodeStart::OfferBlocks()
{
    ChainstateManager& chainman = *m_node.chainman;
    const UniqueLock lock{cs_main};
    if (!chainman.m_blockman.IsPruneMode()) {
        if (chainman.GetBackgroundChainstate()) {
            LOG_INFO("Running node in NODE_NETWORK_LIMITED mode until snapshot background sync completes\n");
        } else {
            LOG_INFO("Setting NODE_NETWORK on non-prune mode\n");
            g_node_services |= NODE_NETWORK;
        }
    } else if (chainman.m_blockman.m_blockfiles_indexed) {
        for (Chainstate* chainstate : chainman.GetAll()) {
            g_ui_signals.InitMessage(Tr("Pruning blockstore…"));
            chainstate->PruneAndFlush();
        }
    }
    return true;
}

bool NodeStart::CheckDiskSpaceAtStart()
{
    const fs::path blocks_directory = m_args.BlocksDirectory();
    for (const fs::path& directory : {m_data_directory, blocks_directory}) {
        if (HasEnoughDiskSpace(directory)) continue;
        return InitError(formatBilingual(Tr("Error: Disk space is low for %s"), QuotedPathText(directory)));
    }
    const int height = [&] {
        const UniqueLock lock{cs_main};
        return m_node.chainman->ActiveChain().Height();
    }();
    const bool is_first_start = height <= 1 && !m_reindex && !m_args.OptionBool("-reindex-chainstate", false);
    if (is_first_start) WarnOfSmallDisk(blocks_directory);
    return true;
}

void NodeStart::WarnOfSmallDisk(const fs::path& blocks_directory) const
{
    const node::BlockManager& blockman = m_node.chainman->m_blockman;
    uint64_t expected_bytes = m_params.assumedBlockchainSize << 30;
    if (blockman.IsPruneMode()) expected_bytes = std::min(expected_bytes, blockman.PruneTarget());
    if (HasEnoughDiskSpace(blocks_directory, expected_bytes)) return;
    InitWarning(formatBilingual(Tr("Disk space for %s may not accommodate the block files. Approximately %u "
                                   "GB of data will be stored in this directory."),
                                QuotedPathText(blocks_directory), m_params.assumedBlockchainSize));
}

// Starts the work in the background, which brings a tip at last.
bool NodeStart::AwaitTip()
{
    NotifyOfNewTips(m_args);
    std::vector<fs::path> import_paths;
    for (const std::string& path : m_args.OptionStrings("-loadblock")) {
        import_paths.push_back(PathFromUtf8String(path));
    }
    FATAL_CHECK(!m_node.background_init_thread.joinable());
    m_node.background_init_thread =
        std::thread{TraceThread, "initload",
                    [&node = m_node, paths = std::move(import_paths)] { LoadInBackground(node, paths); }};

    node::KernelNotifications& notifications = *m_node.notifications;
    UniqueLock lock{notifications.m_tip_block_mutex};
    notifications.m_tip_block_cv.wait(lock, [&]() REQUIRES(notifications.m_tip_block_mutex) {
        return notifications.TipBlock() || ShutdownRequested(m_node);
    });
    return !ShutdownRequested(m_node);
}

bool NodeStart::ReportTip(interfaces::BlockAndHeaderTipInfo* tip_info)
{
    interfaces::BlockAndHeaderTipInfo info;
    {
        ChainstateManager& chainman = *m_node.chainman;
        const UniqueLock lock{cs_main};
        const CBlockIndex* const tip = chainman.ActiveTip();
        FATAL_CHECK(tip);
        LOG_INFO("block tree size = %u\n", chainman.m_tree.Entries().size());
        info = {.block_height = tip->nHeight,
                .block_time = tip->GetBlockTime(),
                .verification_progress = chainman.GuessVerificationProgress(tip)};
        if (const CBlockIndex* const header = chainman.m_tree.BestHeader()) {
            info.header_height = header->nHeight;
            info.header_time = header->GetBlockTime();
        }
    }
    LOG_INFO("nBestHeight = %d\n", info.block_height);
    m_node.peerman->StoreBestBlock(info.block_height, std::chrono::seconds{info.block_time});
    if (tip_info) *tip_info = info;
    return true;
}

bool NodeStart::OpenNetwork()
{
    m_node.port_mapper->Enable(m_args.OptionBool("-natpmp", false));
    if (!StartNetwork(m_node, m_max_upload)) return false;

    m_node.rpc_server->FinishWarmup();
    g_ui_signals.InitMessage(Tr("Done loading"));
    CScheduler& scheduler = *m_node.scheduler;
    for (const auto& client : m_node.chain_clients) client->start(scheduler);
    scheduler.scheduleEvery([ban_manager = m_node.ban_manager.get()] { ban_manager->DumpBanlist(); }, 15min);
    m_node.peerman->StartScheduledTasks(scheduler);
    StartupNotify(m_args);
    return true;
}

} // namespace

void ConfigureLoggingFromArgs(const ArgsManager& args)
{
    ApplyLoggingOptions(args);
    LogPackageVersion();
}

bool AppInitInterfaces(node::NodeContext& node)
{
    node.chain = node.init->makeChainObject();
    node.mining = node.init->makeMiningObject();
    node.merged_miner = std::make_unique<AuxpowMiningState>(node);
    return true;
}

bool AppInitMain(node::NodeContext& node, interfaces::BlockAndHeaderTipInfo* tip_info)
{
    FATAL_CHECK(node.args && node.shutdown_signal);
    return NodeStart{node}.Run(tip_info);
}
