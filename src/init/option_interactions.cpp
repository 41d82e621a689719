/*
 * Fills in options that follow from others the user has given. The results go back into the
 * ArgsManager, so a later step reads a derived value just like one the user typed. An option is
 * set only while it is unset, so where two rules disagree the earlier one wins, and the order of
 * the steps is part of the result. The connection and relay rules come first; what is left of UPnP
 * is carried over to -natpmp at the end.
 */
#include "init/option_interactions.h"

#include "common/args.h"
#include "logging/logger.h"
#include "mempool/mempool_options.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "util/format.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace {

bool HasValues(const ArgsManager& args, const char* option) { return !args.OptionStrings(option).empty(); }

// Sets the option unless the user has, and says why.
void Derive(ArgsManager& args, const char* reason, const char* option, bool flag)
{
    if (args.SetFlagIfUnset(option, flag)) {
        LOG_INFO("parameter interaction: %s -> setting %s=%d\n", reason, option, flag);
    }
}

// A negated -connect is asked for separately, because HasValues only notices listed values. A
// negative -maxconnections counts like 0 here.
bool WantsNoAutomaticPeers(const ArgsManager& args)
{
    return HasValues(args, "-connect") || args.IsOptionNegated("-connect") ||
           args.OptionInt("-maxconnections", DEFAULT_MAX_PEER_CONNECTIONS) <= 0;
}

bool ExcludesIPNetworks(const ArgsManager& args)
{
    const std::vector<std::string> names = args.OptionStrings("-onlynet");
    // No -onlynet at all means no restriction, but none_of would give true for an empty list. With
    // only "onion" the result is true; with "onion" and "ipv4" it is false.
    return !names.empty() && std::ranges::none_of(names, [](const std::string& name) {
        const Network network = ParseNetwork(name);
        return network == NET_IPV4 || network == NET_IPV6;
    });
}

void DeriveConnectionOptions(ArgsManager& args)
{
    // Must come before the rules that switch -listen off: with both -bind and -connect given,
    // -listen becomes 1 here and stays 1.
    if (HasValues(args, "-bind")) Derive(args, "-bind set", "-listen", true);
    if (HasValues(args, "-whitebind")) Derive(args, "-whitebind set", "-listen", true);
    if (WantsNoAutomaticPeers(args)) {
        constexpr const char* REASON = "-connect or -maxconnections=0 set";
        Derive(args, REASON, "-dnsseed", false);
        Derive(args, REASON, "-listen", false);
    }
    if (const std::string proxy = args.OptionString("-proxy", ""); !proxy.empty() && proxy != "0") {
        for (const char* option : {"-listen", "-natpmp", "-discover"}) {
            Derive(args, "-proxy set", option, false);
        }
    }
    // Reads what the rules above have left, so -proxy alone also switches off -listenonion and
    // -i2pacceptincoming.
    if (!args.OptionBool("-listen", true)) {
        for (const char* option : {"-natpmp", "-discover", "-listenonion", "-i2pacceptincoming"}) {
            Derive(args, "-listen=0", option, false);
        }
    }
    if (HasValues(args, "-externalip")) Derive(args, "-externalip set", "-discover", false);
}

void DeriveRelayOptions(ArgsManager& args)
{
    // Comes before -whitelistforcerelay, so with both options on -whitelistrelay stays 0.
    if (args.OptionBool("-blocksonly", false)) {
        Derive(args, "-blocksonly=1", "-whitelistrelay", false);
        MemPoolLimits limits;
        // Takes in the limits the user has set, so that the derived pool size is the smallest that
        // suits them.
        ApplyArgsManOptions(args, limits);
        const int64_t megabytes = SmallestMempoolMegabytes(limits);
        if (args.SetOptionIfUnset("-maxmempool", std::to_string(megabytes))) {
            LOG_INFO("parameter interaction: -blocksonly=1 -> setting -maxmempool=%d\n", megabytes);
        }
    }
    if (args.OptionBool("-whitelistforcerelay", false)) {
        Derive(args, "-whitelistforcerelay=1", "-whitelistrelay", true);
    }
}

// Port mapping is switched by -natpmp now.
void ReplaceUpnpSetting(ArgsManager& args)
{
    const bool changed = args.WithSettings([](common::SettingsLayers& layers) {
        const auto upnp = layers.rw_settings.find("upnp");
        if (upnp == layers.rw_settings.end()) return false;
        if (!layers.rw_settings.contains("natpmp")) {
            LOG_WARNING("Adding \"natpmp\": %s to settings.json to replace obsolete \"upnp\" setting",
                        upnp->second.Write());
            layers.rw_settings.emplace("natpmp", upnp->second);
        }
        LOG_WARNING("Removing obsolete \"upnp\" setting from settings.json");
        // Must come last, as the copy and the warning above read the value through this iterator.
        layers.rw_settings.erase(upnp);
        return true;
    });
    if (changed) args.SaveSettingsFile();
}

void ReplaceUpnpOption(ArgsManager& args)
{
    const std::optional<bool> upnp = args.OptionBool("-upnp");
    if (!upnp) return;
    // Does nothing if -natpmp has a value by now: -listen=0 with -upnp=1 keeps the derived
    // -natpmp=0, and the warning then names no substitution.
    const std::string substitution = args.SetFlagIfUnset("-natpmp", *upnp)
                                         ? tinyformat::formatString(" Substituting '-natpmp=%d'.", *upnp)
                                         : "";
    LOG_WARNING("Option '-upnp=%d' is given but UPnP support was dropped.%s", *upnp, substitution);
}

} // namespace

void InitParameterInteraction(ArgsManager& args)
{
    DeriveConnectionOptions(args);
    DeriveRelayOptions(args);
    if (ExcludesIPNetworks(args)) Derive(args, "-onlynet excludes IPv4 and IPv6", "-dnsseed", false);
    ReplaceUpnpSetting(args);
    ReplaceUpnpOption(args);
}
