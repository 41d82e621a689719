#include "common/base_params.h"

#include "common/args.h"
#include "util/checks.h"

namespace {

std::unique_ptr<ChainBaseParams> globalChainBaseParams;

} // namespace

std::unique_ptr<ChainBaseParams> CreateChainBaseParams(ChainType type)
{
    switch (type) {
    case ChainType::MAIN: return std::make_unique<ChainBaseParams>(7778, "");
    case ChainType::SIGNET: return std::make_unique<ChainBaseParams>(38337, "signet");
    case ChainType::REGTEST: return std::make_unique<ChainBaseParams>(18447, "regtest");
    case ChainType::TESTNET5: return std::make_unique<ChainBaseParams>(17778, "testnet5");
    }
    FATAL_CHECK(false);
    return nullptr;
}

void SelectBaseParams(ChainType type)
{
    globalChainBaseParams = CreateChainBaseParams(type);
    g_process_args.SetActiveNetwork(ChainTypeName(type));
}

const ChainBaseParams& GetChainBaseParams()
{
    FATAL_CHECK(globalChainBaseParams);
    return *globalChainBaseParams;
}

void AddChainSelectionOptions(ArgsManager& args)
{
    constexpr uint32_t ANY = ArgsManager::ANY_VALUE;
    constexpr uint32_t DEBUG = ANY | ArgsManager::DEBUG_HELP;
    constexpr uint32_t NO_NEGATION = ANY | ArgsManager::NO_NEGATION;
    constexpr OptionCategory CHAIN = OptionCategory::ChainSelection;
    constexpr OptionCategory DEBUGGING = OptionCategory::Debugging;

    args.AddArg("-chain=<chain>",
                "Use the chain <chain> (default: main). Allowed values: main, testnet5, signet, regtest", ANY,
                CHAIN);
    args.AddArg(
        "-regtest",
        "Enter regression-test mode, with a chain whose blocks can be solved instantly. For regression-test "
        "tools and application development. Equivalent to -chain=regtest.",
        DEBUG, CHAIN);
    args.AddArg("-testnet5", "Use the testnet5 chain. Equivalent to -chain=testnet5.", ANY, CHAIN);
    args.AddArg("-testactivationheight=name@height.",
                "Set the activation height of 'name' (segwit, bip34, dersig, cltv, csv). (regtest-only)",
                DEBUG, DEBUGGING);
    args.AddArg("-vbparams=deployment:start:end[:min_activation_height]",
                "Use given start/end times and min_activation_height for specified version bits deployment "
                "(regtest-only)",
                DEBUG, CHAIN);
    args.AddArg("-zeip3supplycap=<quarks>",
                "ZEIP-3: override the ZEMT hard supply cap, in quarks, so that the cap can be exercised "
                "(regtest-only)",
                DEBUG, DEBUGGING);
    args.AddArg("-zeip3activationheight=<height>",
                "ZEIP-3: override the hard-fork activation height (regtest-only)", DEBUG, DEBUGGING);
    args.AddArg("-signet",
                "Use the signet chain. Equivalent to -chain=signet. Note that the network is defined by the "
                "-signetchallenge parameter",
                ANY, CHAIN);
    args.AddArg(
        "-signetchallenge",
        "Blocks must satisfy the given script to be considered valid (only for signet networks; defaults to "
        "the global default signet test network challenge)",
        NO_NEGATION, CHAIN);
    args.AddArg(
        "-signetseednode",
        "Seed node of the signet network, in the form host[:port]. This option can be given several times "
        "(default: the seed nodes of the default signet network)",
        NO_NEGATION, CHAIN);
}
