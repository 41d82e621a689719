/*
 * Turns the command-line options into the parameters of one network and keeps the chosen ones for
 * the whole process. SelectChainParams selects the base parameters first, then MakeChainParams
 * picks the builder for the network; for signet and regtest it fills an options struct from the
 * arguments before that. Text that cannot be read ends in Refuse, which throws, so half-read
 * options do not reach a builder. GetChainParams hands out the stored object and needs an earlier
 * SelectChainParams that succeeded.
 */
#include "kernel/chain_selection.h"

#include "common/args.h"
#include "common/base_params.h"
#include "kernel/deployment_names.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <stdexcept>
#include <string>
#include <utility>

namespace {

// Assigned only after the new parameters are built, so a throw in MakeChainParams leaves the
// earlier value in place. Choosing again would free the old object and leave references from
// GetChainParams dangling.
std::unique_ptr<const ChainParams> globalChainParams;

// Being noreturn, it can end a function that must return a value, as in FindVersionBitsDeployment.
template <typename... Args>
[[noreturn]] void Refuse(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    throw std::runtime_error{tinyformat::formatString(format, args...)};
}

// "name@height."
std::pair<Consensus::BuriedDeployment, int32_t> ParseActivationHeight(const std::string& value)
{
    const size_t at = value.find('@');
    if (at == value.npos) Refuse("Invalid format (%s) for -testactivationheight=name@height.", value);
    int32_t height;
    // Zero is accepted. The constant NEVER is refused even though it parses as a number.
    if (!ParseDecimalI32(value.substr(at + 1), &height) || height < 0 ||
        height == Consensus::ConsensusParams::NEVER) {
        Refuse("Invalid height value (%s) for -testactivationheight=name@height.", value);
    }
    const auto deployment = BuriedDeploymentFromName(value.substr(0, at));
    if (!deployment) Refuse("Invalid name (%s) for -testactivationheight=name@height.", value);
    return {*deployment, height};
}

Consensus::DeploymentPosition FindVersionBitsDeployment(const std::string& name)
{
    // The position is also the index into the name table, so the table must keep the order of the
    // enum. A new deployment has to be added to this list too, or its name is refused.
    for (const auto position : {Consensus::DEPLOYMENT_TESTDUMMY, Consensus::DEPLOYMENT_TAPROOT}) {
        if (VERSION_BITS_DEPLOYMENT_NAMES[position].name == name) return position;
    }
    Refuse("Invalid deployment (%s)", name);
}

// "deployment:start:end[:min_activation_height]"
std::pair<Consensus::DeploymentPosition, DeploymentOverride> ParseVersionBits(const std::string& value)
{
    const std::vector<std::string> parts{SplitText(value, ':')};
    // "taproot:5:90:40" gives four parts; "taproot:5:90" gives three and leaves
    // min_activation_height at 0.
    if (parts.size() < 3 || parts.size() > 4) {
        Refuse("Version bits parameters malformed, expecting deployment:start:end[:min_activation_height]");
    }
    DeploymentOverride changed;
    if (!ParseDecimalI64(parts[1], &changed.nStartTime)) Refuse("Invalid nStartTime (%s)", parts[1]);
    if (!ParseDecimalI64(parts[2], &changed.nTimeout)) Refuse("Invalid nTimeout (%s)", parts[2]);
    if (parts.size() == 4 && !ParseDecimalI32(parts[3], &changed.min_activation_height)) {
        Refuse("Invalid min_activation_height (%s)", parts[3]);
    }
    const auto position = FindVersionBitsDeployment(parts[0]);
    LOG_INFO("Setting version bits activation parameters for %s to start=%ld, timeout=%ld, "
             "min_activation_height=%d\n",
             parts[0], changed.nStartTime, changed.nTimeout, changed.min_activation_height);
    return {position, changed};
}

} // namespace

void ReadSignetOptions(const ArgsManager& args, SignetOptions& options)
{
    const auto seeds = args.OptionStrings("-signetseednode");
    // Stays unset without the option, so the builder can tell "not given" from a list.
    if (!seeds.empty()) options.seeds = seeds;
    const auto challenges = args.OptionStrings("-signetchallenge");
    if (challenges.empty()) return;
    if (challenges.size() > 1) Refuse("-signetchallenge cannot be multiple values.");
    options.challenge = TryParseHexBytes(challenges[0]);
    // An unset challenge means bad hex here, because a missing option has already returned above.
    if (!options.challenge) Refuse("-signetchallenge must be hex, not '%s'.", challenges[0]);
}

void ReadRegTestArgs(const ArgsManager& args, RegtestOptions& options)
{
    options.fastPrune = args.OptionBool("-fastprune", options.fastPrune);
    if (HasTestSwitch(args, "bip94")) options.enforceBip94 = true;
    if (const auto cap = args.OptionString("-zeip3supplycap")) {
        if (!ParseDecimalI64(*cap, &options.nZEIP3SupplyCap) || options.nZEIP3SupplyCap < 0) {
            Refuse("Invalid -zeip3supplycap=%s (quarks, >= 0)", *cap);
        }
    }
    if (const auto height = args.OptionString("-zeip3activationheight")) {
        // Refusing negative numbers keeps -1 free to mean "not given".
        if (!ParseDecimalI32(*height, &options.nZEIP3ActivationHeight) ||
            options.nZEIP3ActivationHeight < 0) {
            Refuse("Invalid -zeip3activationheight=%s (height, >= 0)", *height);
        }
    }
    for (const std::string& value : args.OptionStrings("-testactivationheight")) {
        const auto [deployment, height] = ParseActivationHeight(value);
        // A deployment named twice keeps the value that comes later in the list: "csv@10" and then
        // "csv@20" leaves 20.
        options.buriedHeights[deployment] = height;
    }
    for (const std::string& value : args.OptionStrings("-vbparams")) {
        const auto [position, changed] = ParseVersionBits(value);
        options.deploymentOverrides[position] = changed;
    }
}

std::unique_ptr<const ChainParams> MakeChainParams(const ArgsManager& args, ChainType chain)
{
    switch (chain) {
    case ChainType::MAIN: return MakeMainNetParams();
    case ChainType::TESTNET5: return MakeTestNet5Params();
    case ChainType::SIGNET: {
        SignetOptions options;
        ReadSignetOptions(args, options);
        return MakeSigNetParams(options);
    }
    case ChainType::REGTEST: {
        RegtestOptions options;
        ReadRegTestArgs(args, options);
        return MakeRegTestParams(options);
    }
    }
    // Reached only with a value outside the enum. A string literal is not null, so its negation is
    // false and the check fails.
    FATAL_CHECK(!"a network");
    return nullptr;
}

void SelectChainParams(ChainType chain)
{
    SelectBaseParams(chain);
    globalChainParams = MakeChainParams(g_process_args, chain);
}

const ChainParams& GetChainParams()
{
    FATAL_CHECK(globalChainParams != nullptr);
    return *globalChainParams;
}

std::optional<ChainType> FindNetworkByMessageStart(const MessageStartChars& message_start)
{
    // Each candidate is built afresh, so this works before a network is chosen and leaves the
    // chosen one alone. Regtest and signet are built from default options, not from the arguments
    // of the process.
    if (message_start == MakeMainNetParams()->messageStart) return ChainType::MAIN;
    if (message_start == MakeTestNet5Params()->messageStart) return ChainType::TESTNET5;
    if (message_start == MakeRegTestParams({})->messageStart) return ChainType::REGTEST;
    if (message_start == MakeSigNetParams({})->messageStart) return ChainType::SIGNET;
    return std::nullopt;
}
