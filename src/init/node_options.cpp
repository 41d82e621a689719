/*
 * Registers the node's command line and configuration options with an ArgsManager, together with
 * their help texts, and works out the default port for incoming onion connections. SetupServerArgs
 * is the entry point: it builds the defaults of four networks once and lends them to the helpers
 * that quote them. The larger helpers open an OptionGroup for one help section and pass it on to
 * smaller ones, so the section is named in a single place. Option values are not parsed here. The
 * texts are put together during registration, even in a run that never prints help.
 */
#include "init/node_options.h"

#include "common/args.h"
#include "common/base_params.h"
#include "common/config_file.h"
#include "common/option_group.h"
#include "filters/block_filter.h"
#include "http/http_server.h"
#include "init/log_start.h"
#include "init/process_setup.h"
#include "kernel/chain_params.h"
#include "kernel/chain_selection.h"
#include "mempool/mempool_options.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "net/outbound_connect.h"
#include "net/peers/peer_manager.h"
#include "net/permissions.h"
#include "net/tor_controller.h"
#include "node/block_template.h"
#include "node/cache_sizes.h"
#include "policy/transaction_size.h"
#include "primitives/amount.h"
#include "storage/coins_database.h"
#include "util/format.h"
#include "util/paths.h"
#include "util/text.h"
#include "validation/chain_verifier.h"
#include "validation/chainstate.h"
#include "validation/chainstate_options.h"
#include "wallet/interface/startup_options.h"

#include <chrono>
#include <memory>
#include <string>
#include <vector>

using tinyformat::formatString;

namespace {

// The three constants below all contain ANY, so passing one of them adds a property to an option
// without narrowing the values it takes. Keep ANY in new combinations too, as the calls that spell
// out their flags do.
constexpr uint32_t ANY = ArgsManager::ANY_VALUE;
// This flag is separate from the help section an option belongs to. -uacomment sits in the
// debugging section without it, while -dbbatchsize has it in the general section.
constexpr uint32_t DEBUG = ANY | ArgsManager::DEBUG_HELP;
// Used for ports, addresses to bind to and peers to connect to, that is for settings where a value
// that suits one network would be wrong on another.
constexpr uint32_t NETWORK = ANY | ArgsManager::PER_NETWORK;
// Used for options whose value carries credentials: -torpassword, -rpcauth, -rpcuser and
// -rpcpassword. A new option that takes a password or a token belongs with them.
constexpr uint32_t SECRET = ANY | ArgsManager::CONCEALED;

// What help texts show of a network.
struct NetworkDefaults {
    // The chain parameters are made from an empty ArgsManager, so nothing the user has set can
    // change them and the help shows the built-in values. The RPC port has to be fetched
    // separately, because it belongs to the base parameters and not to ChainParams.
    explicit NetworkDefaults(ChainType type)
        : params{MakeChainParams(ArgsManager{}, type)}, rpc_port{CreateChainBaseParams(type)->rpcPort}
    {
    }

    uint16_t P2pPort() const { return params->defaultPort; }
    // Goes through the same DefaultOnionPort that is offered to the rest of the program, so the
    // help follows any change to that rule. With a listening port of 8333 and an RPC port of 8332
    // it gives 8334.
    uint16_t OnionPort() const { return DefaultOnionPort(P2pPort(), rpc_port); }
    // This and MinimumWork return strings of their own, so a text built from them does not depend
    // on how long params lives.
    std::string AssumedValid() const { return params->consensus.defaultAssumeValid.GetHex(); }
    std::string MinimumWork() const { return params->consensus.nMinimumChainWork.GetHex(); }

    // Owned by this object alone, which makes NetworkDefaults impossible to copy. Pass it and
    // AllNetworks by reference, as the helpers below do.
    std::unique_ptr<const ChainParams> params;
    uint16_t rpc_port;
};

// Holds the parameters of all the networks that the texts quote, whichever network the node will
// run on. Creating one builds four complete sets of chain parameters, which is why SetupServerArgs
// makes a single object and shares it.
struct AllNetworks {
    NetworkDefaults main{ChainType::MAIN};
    NetworkDefaults testnet5{ChainType::TESTNET5};
    NetworkDefaults signet{ChainType::SIGNET};
    NetworkDefaults regtest{ChainType::REGTEST};
};

// Relative paths do not all start from the same directory: by their texts, -conf and -settings are
// taken from the datadir, but -pid from the directory of the network in use. Keep the wording of
// each text in line with the code that resolves its path.
void AddFileOptions(const OptionGroup& group)
{
    group.Add("-blocksdir=<dir>", "Specify directory to hold blocks subdirectory for *.dat files (default: "
                                  "<datadir>)");
    group.Add("-blocksxor",
              "Whether an XOR-key applies to blocksdir *.dat files. The created XOR-key will be zeros for an "
              "existing blocksdir or when `-blocksxor=0` is set, and random for a freshly initialized "
              "blocksdir. (default: 1)");
    group.Add("-conf=<file>",
              formatString("Specify path to read-only configuration file. Relative paths will be prefixed by "
                           "datadir location (only useable from command line, not configuration file) "
                           "(default: %s)",
                           DEFAULT_CONFIG_FILE_NAME));
    // The default directory is looked up while the option is registered, so the text shows the
    // real path on this machine and not a general pattern. The explicit flags rule out the negated
    // form -nodatadir; -settings, in contrast, documents -nosettings as a way to switch it off.
    group.Add("-datadir=<dir>",
              formatString("Specify data directory (default: %s)", PathToUtf8String(DefaultDataDirectory())),
              ANY | ArgsManager::NO_NEGATION);
    group.Add("-includeconf=<file>", "Specify additional configuration file, relative to the -datadir path "
                                     "(only useable from configuration file, not command line)");
    group.Add("-allowignoredconf",
              formatString("For backwards compatibility, treat an unused %s file in the datadir as a "
                           "warning, not an error.",
                           DEFAULT_CONFIG_FILE_NAME));
    group.Add("-loadblock=<file>", "Import blocks from an external file when the node starts");
    group.Add("-pid=<file>",
              formatString("Specify pid file. Relative paths will be prefixed by a net-specific datadir "
                           "location. (default: %s)",
                           DEFAULT_PID_FILE_NAME));
    group.Add("-settings=<file>",
              formatString("Specify path to dynamic settings data file. Can be disabled with -nosettings. "
                           "File is written at runtime and not meant to be edited by users (use %s instead "
                           "for custom settings). Relative paths will be prefixed by datadir location. "
                           "(default: settings.json)",
                           DEFAULT_CONFIG_FILE_NAME));
}

void AddCommandOptions(const OptionGroup& group)
{
    // The %s here and in -blocknotify is meant for the user to read, so these texts are passed as
    // plain strings. Inside formatString it would count as a conversion that lacks its argument,
    // which is an error; a text that needs both has to write %%s.
    group.Add("-alertnotify=<cmd>",
              "Execute command when an alert is raised (%s in cmd is replaced by message)");
    group.Add("-blocknotify=<cmd>",
              "Execute command when the best block changes (%s in cmd is replaced by block hash)");
    group.Add("-startupnotify=<cmd>", "Execute command on startup.");
    group.Add("-shutdownnotify=<cmd>",
              "Execute command immediately before shutdown begins. A shutdown may be urgent, so a command "
              "that takes long should go on in the background.");
}

void AddChainstateOptions(const OptionGroup& group, const AllNetworks& networks)
{
    // The format takes one value for each network in the order main, testnet5, signet. Regtest is
    // left out here and in -minimumchainwork, so a reader of the help gets no default for it.
    group.Add("-assumevalid=<hex>",
              formatString("If this block is in the chain assume that it and its ancestors are valid and "
                           "potentially skip their script verification (0 to verify all, default: %s, "
                           "testnet5: %s, signet: %s)",
                           networks.main.AssumedValid(), networks.testnet5.AssumedValid(),
                           networks.signet.AssumedValid()));
    // The number comes from a temporary, default-constructed options object. A new default in that
    // struct therefore reaches the help without an edit here, and the same pattern serves the
    // mempool, peer and block creation options.
    group.Add("-dbbatchsize",
              formatString("Maximum database write batch size in bytes (default: %u)",
                           CoinsDatabaseOptions{}.partial_batch_bytes),
              DEBUG);
    // Both constants are in bytes, and shifting right by 20 bits divides by 1,048,576 to give the
    // MiB that the option is counted in. For example, 4,194,304 bytes become 4. A constant that is
    // not a whole number of MiB would be shown rounded down.
    group.Add(
        "-dbcache=<n>",
        formatString("Maximum database cache size <n> MiB (minimum %d, default: %d). Make sure you have "
                     "enough RAM. In addition, unused memory allocated to the mempool is shared with "
                     "this cache (see -maxmempool).",
                     MIN_DB_CACHE_BYTES >> 20, DEFAULT_DB_CACHE_BYTES >> 20));
    group.Add(
        "-minimumchainwork=<hex>",
        formatString("Minimum work assumed to exist on a valid chain in hex (default: %s, testnet5: %s, "
                     "signet: %s)",
                     networks.main.MinimumWork(), networks.testnet5.MinimumWork(),
                     networks.signet.MinimumWork()),
        DEBUG);
    group.Add("-par=<n>",
              formatString("Set the number of script verification threads (0 = auto, up to %d, <0 = leave "
                           "that many cores free, default: 0)",
                           MAX_SCRIPT_CHECK_THREADS));
    // The smallest target is turned from bytes to MiB, so that 576,716,800 bytes would show as
    // 550. The last number stands for both testnet5 and signet but is read from testnet5 alone, so
    // the sentence holds only as long as the two networks share the same pruneAfterHeight. If they
    // come to differ, signet needs a number of its own.
    group.Add("-prune=<n>",
              formatString(
                  "Reduce storage requirements by enabling pruning (deleting) of old blocks. This allows the "
                  "pruneblockchain RPC to be called to delete specific blocks and enables automatic pruning "
                  "of old blocks if a target size in MiB is provided. This mode is incompatible with "
                  "-txindex. Warning: Reverting this setting requires re-downloading the entire blockchain. "
                  "(default: 0 = disable pruning blocks, 1 = allow manual pruning via RPC, >=%u = "
                  "automatically prune block files to stay under the specified target size in MiB). The last "
                  "%d blocks are kept in any case; when they are full, that takes more than 9 GB. All are "
                  "kept while the chain is no longer than %u blocks (testnet5, signet: %u)",
                  node::MIN_BLOCK_STORAGE_BYTES >> 20, MIN_BLOCKS_TO_KEEP,
                  networks.main.params->pruneAfterHeight, networks.testnet5.params->pruneAfterHeight));
    group.Add("-reindex", "Wipe the chain state, the block index and all optional indexes that are active, "
                          "and rebuild them from the blk*.dat files. The chain state of a loaded UTXO "
                          "snapshot is wiped too; the snapshot can be loaded again by RPC.");
    group.Add(
        "-reindex-chainstate",
        "Wipe the chain state only, and rebuild it from the blk*.dat files. The chain state of a loaded "
        "UTXO snapshot is wiped too; the snapshot can be loaded again by RPC.");
}

void AddIndexOptions(const OptionGroup& group)
{
    group.Add("-coinstatsindex", "Maintain coinstats index used by the gettxoutsetinfo RPC (default: 0)");
    group.Add("-txindex",
              "Maintain a full transaction index, used by the getrawtransaction rpc call (default: 0)");
    // The list of values is generated from the known filter types, so a new type shows up in the
    // help without a change here.
    group.Add(
        "-blockfilterindex=<type>",
        formatString("Maintain an index of compact filters by block (default: 0, values: %s). If <type> "
                     "is not supplied or if <type> = 1, indexes for all known types are enabled.",
                     ListFilterTypeNames()));
}

void AddMempoolOptions(const OptionGroup& group)
{
    // A default-constructed object supplies the defaults for -maxmempool and -mempoolexpiry. The
    // two peer-side limits, for extra and orphan transactions, come from PeerManager::Options
    // instead.
    const MemPoolOptions defaults;

    group.Add("-blockreconstructionextratxn=<n>",
              formatString("Extra transactions to keep in memory for compact block reconstructions (default: "
                           "%u)",
                           PeerManager::Options{}.max_extra_txs));
    group.Add("-blocksonly",
              "Whether to reject transactions from network peers. Disables automatic broadcast and "
              "rebroadcast of transactions, unless the source peer has the 'forcerelay' permission. RPC "
              "transactions are not affected, but payments of wallets stay here unless -walletbroadcast=1 is "
              "set. (default: 0)");
    // Megabytes are decimal here, unlike the MiB of -dbcache, so the size is divided by 1,000,000
    // and not shifted: 300,000,000 bytes show as 300. Using the shift would print 286 for the same
    // size.
    group.Add("-maxmempool=<n>",
              formatString("Keep the transaction memory pool below <n> megabytes (default: %u)",
                           defaults.max_size_bytes / 1'000'000));
    group.Add("-maxorphantx=<n>",
              formatString("Keep at most <n> unconnectable transactions in memory (default: %u)",
                           PeerManager::Options{}.max_orphan_txs));
    // Dividing one duration by another gives a plain number, which the format can print. A default
    // of 336 hours shows as 336 whatever unit the field is stored in, and a part of an hour would
    // be dropped.
    group.Add("-mempoolexpiry=<n>",
              formatString("Do not keep transactions in the mempool longer than <n> hours (default: %u)",
                           defaults.expiry / std::chrono::hours{1}));
    group.Add("-persistmempool", "Whether to save the mempool on shutdown and load on restart (default: 1)");
    group.Add("-persistmempoolv1",
              "Whether a mempool.dat file created by -persistmempool or the savemempool RPC will be written "
              "in the legacy format (version 1) or the current format (version 2). This temporary option "
              "will be removed in the future. (default: 0)");
}

// Opens the general section and lets the helpers fill it by topic. Only the chainstate helper
// needs the networks, since the defaults quoted by the others are the same on every network.
void AddGeneralOptions(ArgsManager& args, const AllNetworks& networks)
{
    const OptionGroup group{args, OptionCategory::General};
    group.Add("-version", "Print version and exit");
    AddFileOptions(group);
    AddCommandOptions(group);
    AddChainstateOptions(group, networks);
    AddIndexOptions(group);
    AddMempoolOptions(group);
}

// Covers how others reach this node: the addresses and ports it listens on, how it learns or
// announces its own address, and the permissions given to peers that connect.
void AddListeningOptions(const OptionGroup& group, const AllNetworks& networks)
{
    // The onion ports are computed for each network from its P2P and RPC ports and are not written
    // into the text. Changing either port in the chain parameters can therefore change the default
    // shown here.
    group.Add(
        "-bind=<addr>[:<port>][=onion]",
        formatString("Bind to given address and always listen on it (default: 0.0.0.0). Use [host]:port "
                     "notation for IPv6. Append =onion to tag any incoming connections to that address "
                     "and port as incoming Tor connections (default: 127.0.0.1:%u=onion, testnet5: "
                     "127.0.0.1:%u=onion, signet: 127.0.0.1:%u=onion, regtest: 127.0.0.1:%u=onion)",
                     networks.main.OnionPort(), networks.testnet5.OnionPort(), networks.signet.OnionPort(),
                     networks.regtest.OnionPort()),
        NETWORK);
    // The defaults of this option, of -listen and of -dnsseed depend on other options, so no
    // single constant could supply them and the text states the condition in words. Whoever
    // changes those conditions has to update the words by hand.
    group.Add("-discover",
              "Discover own IP addresses (default: 1 when listening and no -externalip or -proxy)");
    group.Add("-externalip=<ip>",
              "Specify your own public address. A name is looked up directly, also with -proxy");
    group.Add("-listen", "Accept connections from outside (default: 1 if no -proxy, -connect or "
                         "-maxconnections=0)");
    group.Add("-listenonion", "Automatically create Tor onion service (default: 1)");
    group.Add("-natpmp", "Use PCP or NAT-PMP to map the listening port (default: 0)");
    group.Add(
        "-port=<port>",
        formatString("Listen for connections on <port> (default: %u, testnet5: %u, signet: %u, regtest: "
                     "%u). Not relevant for I2P (see doc/i2p.md).",
                     networks.main.P2pPort(), networks.testnet5.P2pPort(), networks.signet.P2pPort(),
                     networks.regtest.P2pPort()),
        NETWORK);
    // The permission names are joined from NetPermissionsDoc, but the default set at the end of
    // the sentence is typed out. A change of the default permissions has to be made here as well.
    group.Add(
        "-whitebind=<[permissions@]addr>",
        formatString("Bind to the given address and add permission flags to the peers connecting to it. "
                     "Use [host]:port notation for IPv6. Allowed permissions: %s. Specify multiple "
                     "permissions separated by commas (default: download,noban,mempool,relay). Can be "
                     "specified multiple times.",
                     JoinTexts(NetPermissionsDoc)));
    group.Add("-whitelist=<[permissions@]IP address or network>",
              "Add permission flags to the peers using the given IP address (e.g. 1.2.3.4) or CIDR-notated "
              "network (e.g. 1.2.3.0/24). Uses the same permissions as -whitebind. Additional flags \"in\" "
              "and \"out\" control whether permissions apply to incoming connections and/or manual (default: "
              "incoming only). Can be specified multiple times.");
}

void AddPeerFindingOptions(const OptionGroup& group)
{
    // The limit quoted here appears again in the text of -maxconnections, from the same constant,
    // because the two limits are counted apart from each other. A node can thus hold manual
    // connections on top of the automatic ones.
    group.Add(
        "-addnode=<ip>",
        formatString("Add a node to connect to and attempt to keep the connection open (see the addnode "
                     "RPC help for more info). This option can be specified multiple times to add "
                     "multiple nodes; connections are limited to %u at a time and are counted "
                     "separately from the -maxconnections limit.",
                     MAX_ADDNODE_CONNECTIONS),
        NETWORK);
    group.Add(
        "-asmap=<file>",
        "Specify asn mapping used for bucketing of the peers (default: ip_asn.map). Relative paths will "
        "be prefixed by the net-specific datadir location.");
    group.Add("-connect=<ip>",
              "Connect only to the given node; -noconnect disables automatic connections. This option can be "
              "specified multiple times to connect to multiple nodes.",
              NETWORK);
    // With %u a bool is printed as 0 or 1, which is what a user would type after the equals sign.
    // With %s tinyformat would print it as true or false.
    group.Add("-dns", formatString("Allow DNS lookups for -addnode, -seednode and -connect (default: %u)",
                                   DEFAULT_NAME_LOOKUP));
    group.Add("-dnsseed", "Query for peer addresses via DNS lookup, if low on addresses (default: 1 unless "
                          "-connect used or -maxconnections=0)");
    group.Add("-fixedseeds", "Allow fixed seeds if DNS seeds don't provide peers (default: 1)");
    group.Add("-forcednsseed", "Always query for peer addresses via DNS lookup (default: 0)");
    group.Add(
        "-seednode=<ip>",
        "Connect to a node to get peer addresses from it, and disconnect. This option can be specified "
        "multiple times. At the start, these nodes are asked before the DNS seeds. Without -proxy a name is "
        "looked up directly.");
}

void AddNetworkOptions(const OptionGroup& group)
{
    group.Add(
        "-cjdnsreachable",
        "If set, then this host is configured for CJDNS (connecting to fc00::/8 addresses would lead us "
        "to the CJDNS network, see doc/cjdns.md) (default: 0)");
    group.Add("-i2psam=<ip:port>",
              "I2P SAM proxy to reach I2P peers and accept I2P connections (default: none)");
    group.Add(
        "-i2pacceptincoming",
        "Whether to accept inbound I2P connections (default: 1). Ignored if -i2psam is not set. "
        "Listening for inbound I2P connections is done through the SAM proxy, not by binding to a local "
        "address and port.");
    group.Add("-onion=<ip:port>", "Use separate SOCKS5 proxy to reach peers via Tor onion services, set "
                                  "-noonion to disable (default: -proxy)");
    // The names come from GetNetworkNames, so the help lists the networks that the code itself can
    // name.
    group.Add("-onlynet=<net>",
              formatString("Make automatic outbound connections only to network <net> (%s). Inbound and "
                           "manual connections are not affected by this option. It can be specified multiple "
                           "times to allow multiple networks.",
                           JoinTexts(GetNetworkNames())));
    // A value is required because a proxy without an address means nothing. The text still offers
    // -noproxy for switching the proxy off, so the negated form must stay allowed.
    group.Add("-proxy=<ip:port>", "Connect through SOCKS5 proxy, set -noproxy to disable (default: disabled)",
              ANY | ArgsManager::VALUE_REQUIRED);
    group.Add("-proxyrandomize", "Randomize credentials for every proxy connection. This enables Tor stream "
                                 "isolation (default: 1)");
    group.Add("-torcontrol=<ip>:<port>",
              formatString("Tor control host and port to use if onion listening enabled (default: %s). If no "
                           "port is specified, the default port of %i will be used.",
                           DEFAULT_TOR_CONTROL, DEFAULT_TOR_CONTROL_PORT));
    group.Add("-torpassword=<pass>", "Tor control port password (default: empty)", SECRET);
}

void AddConnectionLimitOptions(const OptionGroup& group)
{
    // count() strips the unit from the duration, and the text then promises seconds. The constant
    // must therefore stay in seconds: a day stored as hours would be printed as 24 instead of
    // 86400. The same holds for -peertimeout and -maxtipage, and for -timeout with milliseconds.
    group.Add("-bantime=<n>",
              formatString("Default duration (in seconds) of manually configured bans (default: %u)",
                           DEFAULT_MISBEHAVING_BANTIME.count()));
    group.Add("-maxconnections=<n>",
              formatString("Maintain at most <n> automatic connections to peers (default: %u). This limit "
                           "does not apply to connections manually added via -addnode or the addnode RPC, "
                           "which have a separate limit of %u.",
                           DEFAULT_MAX_PEER_CONNECTIONS, MAX_ADDNODE_CONNECTIONS));
    // The unit is 1000 bytes, so the default of 5000 stands for 5,000,000 bytes for each
    // connection. This default and the one of -maxsendbuffer are typed into the text and do not
    // follow a constant.
    group.Add("-maxreceivebuffer=<n>",
              "Maximum per-connection receive buffer, <n>*1000 bytes (default: 5000)");
    group.Add("-maxsendbuffer=<n>",
              "Maximum per-connection memory usage for the send buffer, <n>*1000 bytes (default: 1000)");
    // The case of the suffix matters, and a bare number counts as M. By this rule 500 and 500M
    // both mean 500 * 1024 * 1024 = 524,288,000 bytes, while 500m means 500,000,000.
    group.Add("-maxuploadtarget=<n>",
              "Tries to keep outbound traffic under the given target per 24h. Limit does not apply to peers "
              "with 'download' permission or blocks created within past week. 0 = no limit (default: 0M). "
              "Optional suffix units [k|K|m|M|g|G|t|T] (default: M). Lowercase is 1000 base while uppercase "
              "is 1024 base");
    group.Add("-networkactive", "Enable all P2P network activity (default: 1). Can be changed by the "
                                "setnetworkactive RPC command");
    group.Add("-timeout=<n>",
              formatString("Specify socket connection timeout in milliseconds. If an initial attempt to "
                           "connect is unsuccessful after this amount of time, drop it (minimum: 1, default: "
                           "%d)",
                           DEFAULT_CONNECT_TIMEOUT.count()));
    group.Add("-peertimeout=<n>",
              formatString("Specify a p2p connection timeout delay in seconds. After connecting to a peer, "
                           "wait this amount of time before considering disconnection based on inactivity "
                           "(minimum: 1, default: %d)",
                           DEFAULT_PEER_CONNECT_TIMEOUT.count()),
              DEBUG);
}

// Opens the connection section for the four topic helpers and then adds the optional protocol
// features itself. Only the listening helper quotes ports, so it alone receives the networks.
void AddConnectionOptions(ArgsManager& args, const AllNetworks& networks)
{
    const OptionGroup group{args, OptionCategory::Connection};
    AddListeningOptions(group, networks);
    AddPeerFindingOptions(group);
    AddNetworkOptions(group);
    AddConnectionLimitOptions(group);
    group.Add("-v2transport", "Support v2 transport (default: 1)");
    group.Add("-peerbloomfilters",
              "Support filtering of blocks and transaction with bloom filters (default: 0)");
    group.Add("-peerblockfilters", "Serve compact block filters to peers per BIP 157 (default: 0)");
    group.Add("-txreconciliation", "Enable transaction reconciliations per BIP 330 (default: 0)", DEBUG);
}

// Most of these checks are tools for developers and tests, so all of them carry the DEBUG flag and
// stay out of the ordinary options.
void AddConsistencyCheckOptions(const OptionGroup& group, const AllNetworks& networks)
{
    // One chain parameter feeds the defaults of both -checkblockindex and -checkmempool. Held as
    // an int it prints as a number: a parameter that is merely on or off becomes 1 or 0, which
    // reads as a check at every operation or none.
    const int main_checks = networks.main.params->defaultConsistencyChecks;
    const int regtest_checks = networks.regtest.params->defaultConsistencyChecks;

    group.Add(
        "-checkblocks=<n>",
        formatString("How many blocks to check at startup (default: %u, 0 = all)", DEFAULT_VERIFY_DEPTH),
        DEBUG);
    // The descriptions are joined from CHECK_LEVEL_DESCRIPTIONS, but the range 0-4 is typed out.
    // Adding or removing a level means changing both.
    group.Add("-checklevel=<n>",
              formatString("How thorough the block verification of -checkblocks is: %s (0-4, default: %u)",
                           JoinTexts(CHECK_LEVEL_DESCRIPTIONS), DEFAULT_VERIFY_LEVEL),
              DEBUG);
    group.Add("-checkblockindex",
              formatString("Do a consistency check for the block tree, chainstate, and other validation data "
                           "structures every <n> operations. Use 0 to disable. (default: %u, regtest: %u)",
                           main_checks, regtest_checks),
              DEBUG);
    group.Add("-checkaddrman=<n>",
              "Run addrman consistency checks every <n> operations. Use 0 to disable. (default: 0)", DEBUG);
    group.Add("-checkmempool=<n>",
              formatString("Run mempool consistency checks every <n> transactions. Use 0 to disable. "
                           "(default: %u, regtest: %u)",
                           main_checks, regtest_checks),
              DEBUG);
    // The checkpoints are sorted by height, so the last entry holds the highest one and its key is
    // the height to show. The main network must keep at least one checkpoint: rbegin() of an empty
    // map must not be dereferenced, and this line runs at every registration, not just when help
    // is printed.
    group.Add("-checkpoints",
              formatString("Enable rejection of any forks from the known historical chain until block %s "
                           "(default: 1)",
                           networks.main.params->checkpointData.mapCheckpoints.rbegin()->first),
              DEBUG);
}

void AddMempoolLimitOptions(const OptionGroup& group)
{
    const MemPoolLimits limits;

    // By this wording the count includes the new transaction itself. With <n> = 25, a transaction
    // with 24 ancestors in the mempool is accepted and one with 25 is not.
    group.Add("-limitancestorcount=<n>",
              formatString("Do not accept transactions if number of in-mempool ancestors is <n> or more "
                           "(default: %u)",
                           limits.ancestor_count),
              DEBUG);
    // The limit is kept in virtual bytes and shown in units of 1000, so 101,000 would appear as
    // 101. -limitdescendantsize is converted in the same way.
    group.Add("-limitancestorsize=<n>",
              formatString("Do not accept transactions whose size with all in-mempool ancestors exceeds <n> "
                           "kilobytes (default: %u)",
                           limits.ancestor_size_vbytes / 1'000),
              DEBUG);
    group.Add("-limitdescendantcount=<n>",
              formatString("Do not accept transactions if any ancestor would have <n> or more in-mempool "
                           "descendants (default: %u)",
                           limits.descendant_count),
              DEBUG);
    group.Add("-limitdescendantsize=<n>",
              formatString("Do not accept transactions if any ancestor would have more than <n> kilobytes of "
                           "in-mempool descendants (default: %u).",
                           limits.descendant_size_vbytes / 1'000),
              DEBUG);
}

void AddDebuggingOptions(ArgsManager& args, const AllNetworks& networks)
{
    const OptionGroup group{args, OptionCategory::Debugging};
    AddConsistencyCheckOptions(group, networks);
    AddMempoolLimitOptions(group);
    group.Add("-fastprune", "Use smaller block files and lower minimum prune height for testing purposes",
              DEBUG);
    group.Add("-deprecatedrpc=<method>", "Allows deprecated RPC method(s) to be used", DEBUG);
    group.Add("-stopafterblockimport", "Stop running after importing blocks from disk (default: 0)", DEBUG);
    group.Add("-stopatheight", "Stop running after reaching the given height in the main chain (default: 0)",
              DEBUG);
    group.Add("-test=<option>",
              formatString("Pass a test-only option. Options include : %s.", JoinTexts(TEST_OPTION_DOCS)),
              DEBUG);
    group.Add("-capturemessages", "Capture all P2P messages to disk", DEBUG);
    group.Add("-mocktime=<n>", "Replace actual time with UNIX epoch time (default: 0)", DEBUG);
    // The option covers two caches of equal default size, hence the factor 2. Multiplication binds
    // tighter than the shift, so the sum is formed first and then turned into MiB: with 16 MiB
    // each, 33,554,432 >> 20 gives 32.
    group.Add("-maxsigcachesize=<n>",
              formatString("Limit sum of signature cache and script execution cache sizes to <n> MiB "
                           "(default: %u)",
                           2 * DEFAULT_VALIDATION_CACHE_BYTES >> 20),
              DEBUG);
    group.Add("-maxtipage=<n>",
              formatString("Maximum tip age in seconds to consider node in initial block download (default: "
                           "%u)",
                           DEFAULT_MAX_TIP_AGE.count()),
              DEBUG);
    group.Add("-printpriority",
              formatString("Log transaction fee rate in %s/kvB when mining blocks (default: 0)", COIN_NAME),
              DEBUG);
    group.Add("-uacomment=<cmt>", "Append comment to the user agent string");
    group.Add("-acceptstalefeeestimates",
              "Read fee estimates even if they are stale (regtest only; default: 0) fee estimates are "
              "considered stale if they are 60 hours old",
              DEBUG);
}

void AddRelayOptions(ArgsManager& args)
{
    const OptionGroup group{args, OptionCategory::NodeRelay};
    const MemPoolOptions defaults;
    // Shared ending for the three options about data carrier and bare multisig outputs. It starts
    // with a full stop because it follows texts that end in a closing parenthesis. It is added
    // after formatting, so it is never read as part of a format string.
    const std::string no_effect = ". It has no effect: the rules of the network allow no such outputs";

    group.Add("-acceptnonstdtxn",
              "Relay and mine \"non-standard\" transactions (test networks only; default: 0)", DEBUG);
    // Fee rates are shown per 1000 virtual bytes and in whole coins, through FeePerKvB and
    // FormatCoinAmount. The unit in the text has to match, which is why each of these options
    // passes COIN_NAME along with the amount.
    group.Add("-incrementalrelayfee=<amt>",
              formatString("Fee rate (in %s/kvB) used to define cost of relay, used for mempool limiting and "
                           "replacement policy. (default: %s)",
                           COIN_NAME, FormatCoinAmount(defaults.incremental_relay_feerate.FeePerKvB())),
              DEBUG);
    group.Add(
        "-dustrelayfee=<amt>",
        formatString("Fee rate (in %s/kvB) used to define dust, the value of an output such that it "
                     "will cost more than its value in fees at this fee rate to spend it. (default: %s)",
                     COIN_NAME, FormatCoinAmount(defaults.relay.dust_relay_feerate.FeePerKvB())),
        DEBUG);
    // This default is read from a global and not from the defaults object above. The text shows
    // the value held at the time of registration, so registration has to come before anything
    // changes that global.
    group.Add("-bytespersigop",
              formatString("Equivalent bytes per sigop in transactions for relay and mining (default: %u)",
                           g_bytes_per_sigop));
    group.Add("-datacarrier", "Relay and mine data carrier transactions (default: 1)" + no_effect);
    // The default is dereferenced without a test, so max_datacarrier_bytes must hold a value in a
    // default-constructed object. If the default ever becomes "no limit", this text needs a case
    // for it.
    group.Add("-datacarriersize",
              formatString("Relay and mine transactions whose data-carrying raw scriptPubKey is of this size "
                           "or less (default: %u)",
                           *defaults.relay.max_datacarrier_bytes) +
                  no_effect);
    group.Add("-permitbaremultisig",
              "Relay transactions creating non-P2SH multisig outputs (default: 1)" + no_effect);
    group.Add("-minrelaytxfee=<amt>",
              formatString("Fees (in %s/kvB) smaller than this are considered zero fee for relaying, mining "
                           "and transaction creation (default: %s)",
                           COIN_NAME, FormatCoinAmount(defaults.min_relay_feerate.FeePerKvB())));
    group.Add("-whitelistforcerelay",
              "Add 'forcerelay' permission to whitelisted peers with default permissions. This will relay "
              "transactions even if the transactions were already in the mempool. (default: 0)");
    group.Add(
        "-whitelistrelay",
        "Add 'relay' permission to whitelisted peers with default permissions. This will accept relayed "
        "transactions even when not relaying transactions (default: 1)");
}

// The weights and the lowest fee rate are the defaults of BlockTemplateBuilder itself, so the help
// describes what the builder uses when nothing is configured.
void AddBlockCreationOptions(ArgsManager& args)
{
    const OptionGroup group{args, OptionCategory::BlockCreation};
    const BlockTemplateBuilder::Options defaults;

    group.Add("-blockmaxweight=<n>",
              formatString("Set maximum BIP141 block weight (default: %d)", defaults.max_block_weight));
    group.Add("-blockreservedweight=<n>",
              formatString("Reserve space for the fixed-size block header plus the largest coinbase "
                           "transaction the mining software may add to the block. (default: %d).",
                           defaults.block_reserved_weight));
    group.Add("-blockmintxfee=<amt>",
              formatString("Set lowest fee rate (in %s/kvB) for transactions to be included in block "
                           "creation. (default: %s)",
                           COIN_NAME, FormatCoinAmount(defaults.min_feerate.FeePerKvB())));
    group.Add("-blockversion=<n>", "Override block version to test forking scenarios", DEBUG);
}

void AddRpcAccessOptions(const OptionGroup& group)
{
    group.Add("-rpcallowip=<ip>",
              "Allow JSON-RPC connections from the given source: a single IP (e.g. 1.2.3.4), a "
              "network/netmask (e.g. 1.2.3.4/255.255.255.0), a network/CIDR (e.g. 1.2.3.4/24), all IPv4 "
              "(0.0.0.0/0) or all IPv6 (::/0). This option can be specified multiple times");
    // The dollar sign separates the salt from the hash, and only the hash is kept in the
    // configuration. The client still sends the plain password, so the value given here cannot be
    // used to log in.
    group.Add("-rpcauth=<userpw>",
              "Username and HMAC-SHA-256 hashed password for JSON-RPC connections. The field <userpw> comes "
              "in the format: <USERNAME>:<SALT>$<HASH>. share/rpcauth makes one. The client then connects "
              "normally using the rpcuser=<USERNAME>/rpcpassword=<PASSWORD> pair of arguments. This option "
              "can be specified multiple times",
              SECRET);
    group.Add("-rpccookiefile=<loc>", "Location of the auth cookie. Relative paths will be prefixed by a "
                                      "net-specific datadir location. (default: data dir)");
    group.Add("-rpccookieperms=<readable-by>",
              "Set permissions on the RPC auth cookie file so that it is readable by [owner|group|all] "
              "(default: owner [via umask 0077])");
    group.Add("-rpcpassword=<pw>", "Password for JSON-RPC connections", SECRET);
    group.Add("-rpcuser=<user>", "Username for JSON-RPC connections", SECRET);
    group.Add("-rpcwhitelist=<whitelist>",
              "Set a whitelist of the RPC methods that a user may call. The field <whitelist> comes in the "
              "format: <USERNAME>:<rpc 1>,<rpc 2>,...,<rpc n>. With several whitelists for one user, only "
              "methods on all of them may be called. See -rpcwhitelistdefault for users without one");
    // There are three states, and so no simple default to print. With a whitelist for user1 only,
    // user2 may call nothing if this option is unset or 1, but is not restricted if it is 0. With
    // no whitelist at all, only the value 1 shuts everybody out.
    group.Add("-rpcwhitelistdefault",
              "Sets the default behavior of the RPC whitelists. Unless it is 0, any -rpcwhitelist gives all "
              "other users an empty whitelist. If it is 1 and there is no -rpcwhitelist, every user has an "
              "empty whitelist");
}

void AddRpcOptions(ArgsManager& args, const AllNetworks& networks)
{
    const OptionGroup group{args, OptionCategory::RpcServer};
    AddRpcAccessOptions(group);
    group.Add("-rest", "Accept public REST requests (default: 0)");
    group.Add("-rpcbind=<addr>[:port]",
              "Bind to given address to listen for JSON-RPC connections. Do not expose the RPC server to "
              "untrusted networks such as the public internet! This option is ignored unless -rpcallowip is "
              "also passed. Port is optional and overrides -rpcport. Use [host]:port notation for IPv6. This "
              "option can be specified multiple times (default: 127.0.0.1 and ::1 i.e., localhost)",
              NETWORK);
    group.Add("-rpcdoccheck",
              "Throw a non-fatal error at runtime if the documentation for an RPC is incorrect (default: 0)",
              DEBUG);
    // These are the same rpc_port values that OnionPort steers clear of, so a changed RPC port can
    // show up in the text of -bind as well.
    group.Add(
        "-rpcport=<port>",
        formatString("Listen for JSON-RPC connections on <port> (default: %u, testnet5: %u, signet: %u, "
                     "regtest: %u)",
                     networks.main.rpc_port, networks.testnet5.rpc_port, networks.signet.rpc_port,
                     networks.regtest.rpc_port),
        NETWORK);
    group.Add("-rpcservertimeout=<n>",
              formatString("Timeout during HTTP requests (default: %d)", DEFAULT_HTTP_SERVER_TIMEOUT), DEBUG);
    group.Add("-rpcthreads=<n>", formatString("Set the number of threads to service RPC calls (default: %d)",
                                              DEFAULT_HTTP_WORKER_THREADS));
    group.Add("-rpcworkqueue=<n>",
              formatString("Set the maximum depth of the work queue to service RPC calls (default: %d)",
                           DEFAULT_HTTP_WORK_QUEUE_DEPTH),
              DEBUG);
    group.Add("-server", "Accept command line and JSON-RPC commands");
}

// Accepted, so that a configuration can serve several programs, but not for these to show.
void AddHiddenOptions(ArgsManager& args)
{
    args.RegisterHiddenOptions({
        "-upnp",
        "-dbcrashratio",
        "-forcecompactdb",
        "-daemon",
        "-daemonwait",
        // Of the graphical program.
        "-choosedatadir",
        "-lang=<lang>",
        "-min",
        "-resetguisettings",
        "-splash",
        "-uiplatform",
        // Of programs that send notifications with ZeroMQ.
        "-zmqpubhashblock=<address>",
        "-zmqpubhashtx=<address>",
        "-zmqpubrawblock=<address>",
        "-zmqpubrawtx=<address>",
        "-zmqpubsequence=<n>",
        "-zmqpubhashblockhwm=<n>",
        "-zmqpubhashtxhwm=<n>",
        "-zmqpubrawblockhwm=<n>",
        "-zmqpubrawtxhwm=<n>",
        "-zmqpubsequencehwm=<n>",
    });
}

} // namespace

// Returns a port next to listen_port that differs from both arguments and is not 0. The port above
// is preferred. For 8333 and 8332 the result is 8334, and for 8333 and 8334 it is 8335, because
// the RPC port is stepped over.
uint16_t DefaultOnionPort(uint16_t listen_port, uint16_t rpc_port)
{
    // Moves one step from the listening port, and a second step in the same direction if the first
    // lands on the RPC port. One extra step is enough, since there is only one port to avoid.
    const auto beside = [&](int step) {
        // Storing the sum in 16 bits makes it wrap: 65535 + 1 becomes 0. The cast below does the
        // same for the second step, so 65534 with an RPC port of 65535 also ends at 0. The caller
        // relies on this 0 to notice that there is no room above.
        const uint16_t next_port = listen_port + step;
        return static_cast<uint16_t>(next_port == rpc_port ? next_port + step : next_port);
    };
    const uint16_t above = beside(1);
    // Port 0 cannot serve as a fixed port, so the search turns downwards. A listening port of
    // 65535 gives 65534, or 65533 if the RPC port is 65534. This branch is reached only from 65534
    // or 65535, so going down cannot wrap.
    return above != 0 ? above : beside(-1);
}

// Registers everything in one pass and has to run before the arguments are parsed, since it is
// what makes the names known. The caller decides through can_listen_ipc whether -ipcbind exists
// for its program.
void SetupServerArgs(ArgsManager& args, bool can_listen_ipc)
{
    // Needed only while the texts are being built, so it lives on the stack and is released when
    // registration ends.
    const AllNetworks networks;

    args.RegisterHelpOptions();
    // Registered with ANY and not DEBUG, although it belongs to the debugging section: it is the
    // option that reveals the DEBUG ones, so it must be visible without them.
    args.AddArg("-help-debug", "Print help message with debugging options and exit", ANY,
                OptionCategory::Debugging);
    RegisterLoggingOptions(args);
    AddGeneralOptions(args, networks);
    AddConnectionOptions(args, networks);
    AddDebuggingOptions(args, networks);
    wallet::RegisterWalletOptions(args);
    AddChainSelectionOptions(args);
    AddRelayOptions(args);
    AddBlockCreationOptions(args);
    AddRpcOptions(args, networks);
    // Without IPC support the name is not registered at all, not even among the hidden options
    // below, so a program that cannot listen does not quietly accept the setting.
    if (can_listen_ipc) {
        args.AddArg(
            "-ipcbind=<address>",
            "Bind to Unix socket address and listen for incoming connections. \"unix\" stands for the "
            "default path <datadir>/node.sock, and \"unix:/custom/path\" for another one. Relative "
            "paths will be prefixed by a net-specific datadir location, and missing parent "
            "directories are created. This option can be specified multiple times (default: none)",
            ANY, OptionCategory::Ipc);
    }
    AddHiddenOptions(args);
}
