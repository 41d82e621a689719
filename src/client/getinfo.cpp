/*
 * Collects the figures for -getinfo and lays them out as a coloured text report.
 * GetinfoRequestHandler sends several calls as one batch and merges the answers into a single
 * result object; AddWalletBalances may then add a list of balances, and FormatGetinfoReport joins
 * the sections written from that object. The member names are what ties the two halves together,
 * so a renamed member has to change on both sides. Wallet data is optional: its members are left
 * out when there is none, and the sections test for them with Find.
 */
#include "client/getinfo.h"

#include "client/http_call.h"
#include "common/args.h"
#include "rpc/protocol/request.h"
#include "system/terminal.h"
#include "util/format.h"

#include <algorithm>
#include <cstddef>
#include <stdexcept>
#include <utility>

namespace {

constexpr const char* CURRENCY = "ZEMT";

// The empty defaults let the sections use the same format strings with and without colour.
// ChooseColors fills the members by position, so their order must match its list.
struct Colors {
    const char* reset{""};
    const char* green{""};
    const char* blue{""};
    const char* yellow{""};
    const char* magenta{""};
    const char* cyan{""};
};

Colors ChooseColors()
{
    // Read only when the report is written, so an invalid value is reported after the server has
    // already been asked.
    const std::string choice{g_process_args.OptionString("-color", "auto")};
    if (choice != "always" && choice != "never" && choice != "auto") {
        throw std::runtime_error{"Invalid value for -color option. Valid values: always, auto, never."};
    }
    // Under "auto", output sent to a file or a pipe carries no escape codes; "always" skips the
    // terminal test.
    if (choice == "never" || (choice == "auto" && !IsStdoutTerminal())) return {};
    return {"\x1B[0m", "\x1B[32m", "\x1B[34m", "\x1B[33m", "\x1B[35m", "\x1B[36m"};
}

// Numbers as the server wrote them; nothing for what is no plain value.
std::string Plain(const UniValue& value)
{
    // Texts lose their quotes. Null, arrays and objects come out empty, so a missing figure leaves
    // a gap in the report and does not stop it.
    if (value.IsString()) return value.get_str();
    return value.IsNumber() || value.IsBool() ? value.Write() : "";
}

// Shows the wallet with the empty name as a pair of quotes, as its line would otherwise have no
// visible name.
std::string WalletLabel(const std::string& name) { return name.empty() ? "\"\"" : name; }

// Empty when the end is near.
std::string ProgressBar(double progress)
{
    if (progress >= 0.99) return "";
    std::string bar;
    // One mark stands for 5 percent, and both loops round up. At 0.5 there are 10 dark and 10
    // light marks; at 0.52 the limits are 10.4 and 9.6, which gives 11 and 10. A negative progress
    // draws no marks and leaves only the space.
    if (progress >= 0) {
        for (int i = 0; i < progress / 0.05; ++i) bar += "\u2592";
        for (int i = 0; i < (1 - progress) / 0.05; ++i) bar += "\u2591";
    }
    return bar + " ";
}

// Each proxy once, with the networks that it serves.
std::string ProxyList(const UniValue& networks)
{
    // A list of pairs and not a map, so the proxies keep the order in which the networks first
    // name them. If ipv4 and ipv6 use proxy A and onion uses B, the text is "A (ipv4, ipv6), B
    // (onion)".
    std::vector<std::pair<std::string, std::string>> proxies;
    for (size_t i = 0; i < networks.size(); ++i) {
        const std::string proxy{Plain(networks[i]["proxy"])};
        // A network that is reached directly has no proxy and is left out.
        if (proxy.empty()) continue;
        const std::string name{Plain(networks[i]["name"])};
        const auto known = std::find_if(proxies.begin(), proxies.end(),
                                        [&proxy](const auto& entry) { return entry.first == proxy; });
        if (known == proxies.end()) {
            proxies.emplace_back(proxy, name);
        } else {
            known->second += ", " + name;
        }
    }
    std::string list;
    for (const auto& [proxy, names] : proxies) {
        list += (list.empty() ? "" : ", ") + proxy + " (" + names + ")";
    }
    return list.empty() ? "n/a" : list;
}

std::string ChainSection(const UniValue& result, const Colors& colors)
{
    // Needed as a number for the bar and the percentage, unlike the other figures, which pass
    // through Plain as text. A progress of 0.5 is shown as 50.0000%; from 0.99 on only the
    // percentage remains.
    const double progress = result["verificationprogress"].get_real();
    return tinyformat::formatString(
        "%sChain: %s%s\nBlocks: %s\nHeaders: %s\nVerification progress: %s%.4f%%\nDifficulty: %s\n\n",
        colors.blue, Plain(result["chain"]), colors.reset, Plain(result["blocks"]), Plain(result["headers"]),
        ProgressBar(progress), progress * 100, Plain(result["difficulty"]));
}

std::string NetworkSection(const UniValue& result, const Colors& colors)
{
    const UniValue& connections = result["connections"];
    return tinyformat::formatString(
        "%sNetwork: in %s, out %s, total %s%s\nVersion: %s\nTime offset (s): %s\nProxies: %s\n"
        "Min tx relay fee rate (%s/kvB): %s\n\n",
        colors.green, Plain(connections["in"]), Plain(connections["out"]), Plain(connections["total"]),
        colors.reset, Plain(result["version"]), Plain(result["timeoffset"]), ProxyList(result["networks"]),
        CURRENCY, Plain(result["relayfee"]));
}

std::string WalletSection(const UniValue& result, const Colors& colors)
{
    std::string text;
    // The marker that AddWallet sets, tested because a missing wallet should drop the whole block
    // and not leave empty fields.
    if (result.Find("has_wallet")) {
        text += tinyformat::formatString("%sWallet: %s%s\nKeypool size: %s\n", colors.magenta,
                                         WalletLabel(Plain(result["walletname"])), colors.reset,
                                         Plain(result["keypoolsize"]));
        if (const UniValue* until = result.Find("unlocked_until")) {
            text += "Unlocked until: " + Plain(*until) + "\n";
        }
        text += tinyformat::formatString("Transaction fee rate (-paytxfee) (%s/kvB): %s\n\n", CURRENCY,
                                         Plain(result["paytxfee"]));
    }
    // Tested apart from has_wallet, because the balance comes from a different call of the batch
    // and either can be there without the other.
    if (const UniValue* balance = result.Find("balance")) {
        text += tinyformat::formatString("%sBalance:%s %s\n\n", colors.cyan, colors.reset, Plain(*balance));
    }
    return text;
}

std::string BalancesSection(const UniValue& result, const Colors& colors)
{
    const UniValue* balances = result.Find("balances");
    if (!balances) return "";
    // The first pass finds the widest amount, with 10 as the least, and the second aligns the
    // amounts to the right. Beside "125.00000000", which has 12 characters, "0.10000000" gets two
    // leading spaces.
    size_t width = 10;
    for (const auto& [name, balance] : balances->get_object()) width = std::max(width, Plain(balance).size());
    std::string text{tinyformat::formatString("%sBalances%s\n", colors.cyan, colors.reset)};
    for (const auto& [name, balance] : balances->get_object()) {
        text += tinyformat::formatString("%*s %s\n", width, Plain(balance), WalletLabel(name));
    }
    return text + "\n";
}

// Servers send a list, or one text with -deprecatedrpc=warnings.
std::string WarningsSection(const UniValue& warnings, const Colors& colors)
{
    // For a list this starts out empty and the loop fills it; a single text is taken as it is. The
    // section ends without a line break, because it comes last and CommandLineRPC adds one.
    std::string text{Plain(warnings)};
    if (warnings.IsArray()) {
        for (const UniValue& warning : warnings.get_array()) {
            text += (text.empty() ? "" : ", ") + Plain(warning);
        }
    }
    return tinyformat::formatString("%sWarnings:%s %s", colors.yellow, colors.reset,
                                    text.empty() ? "(none)" : text);
}

void AddWallet(const UniValue& wallet, UniValue& result)
{
    // A wallet call that failed has no result. Leaving the object untouched then keeps has_wallet
    // absent, which WalletSection relies on.
    if (wallet.IsNull()) return;
    result.Add("has_wallet", true);
    result.Add("keypoolsize", wallet["keypoolsize"]);
    result.Add("walletname", wallet["walletname"]);
    if (!wallet["unlocked_until"].IsNull()) result.Add("unlocked_until", wallet["unlocked_until"]);
    result.Add("paytxfee", wallet["paytxfee"]);
}

} // namespace

UniValue GetinfoRequestHandler::BuildRequest(const std::string& /*method*/,
                                             const std::vector<std::string>& args)
{
    if (!args.empty()) throw std::runtime_error{"-getinfo takes no arguments"};
    UniValue batch{UniValue::Array()};
    for (const char* method : {"getnetworkinfo", "getblockchaininfo", "getwalletinfo", "getbalances"}) {
        // The current size serves as the id, so the calls are numbered 0 to 3. InterpretReply
        // picks the answers by the same numbers; a call added or moved here must be matched there,
        // along with the size of 4.
        batch.Append(BuildJSONRPCRequestObject(method, {}, batch.size()));
    }
    return batch;
}

UniValue GetinfoRequestHandler::InterpretReply(UniValue reply)
{
    auto replies = ProcessJSONRPCBatchReply(std::move(reply));
    // Makes the fixed indexes below valid even when the server has answered fewer calls.
    replies.resize(4);
    // Not every node has a wallet.
    for (const size_t required : {0, 1}) {
        // Hands on the whole failed reply, so that Call reports its error like that of an ordinary
        // command. Errors of the two wallet calls, 2 and 3, are passed over and only leave their
        // members out.
        if (!replies[required]["error"].IsNull()) return replies[required];
    }
    const UniValue& network = replies[0]["result"];
    const UniValue& chain = replies[1]["result"];
    const UniValue& balances = replies[3]["result"];

    UniValue connections{UniValue::Object()};
    connections.Add("in", network["connections_in"]);
    connections.Add("out", network["connections_out"]);
    connections.Add("total", network["connections"]);

    UniValue result{UniValue::Object()};
    result.Add("version", network["version"]);
    for (const char* name : {"blocks", "headers", "verificationprogress"}) result.Add(name, chain[name]);
    result.Add("timeoffset", network["timeoffset"]);
    result.Add("connections", std::move(connections));
    result.Add("networks", network["networks"]);
    result.Add("difficulty", chain["difficulty"]);
    result.Add("chain", chain["chain"]);
    AddWallet(replies[2]["result"], result);
    if (!balances.IsNull()) result.Add("balance", balances["mine"]["trusted"]);
    result.Add("relayfee", network["relayfee"]);
    result.Add("warnings", network["warnings"]);
    return ReplyWithResult(std::move(result));
}

void AddWalletBalances(UniValue& result)
{
    DefaultRequestHandler handler;
    // Sent without a wallet name, as the question concerns the node as a whole.
    const UniValue wallets{CallRPCServer(handler, "listwallets", {})};
    // With fewer than two wallets the list would add nothing to the single balance line. A failed
    // call also leaves the report as it is.
    if (!wallets["error"].IsNull() || wallets["result"].size() < 2) return;
    UniValue balances{UniValue::Object()};
    for (const UniValue& wallet : wallets["result"].get_array()) {
        const std::string& name = wallet.get_str();
        // Each wallet is asked through its own path, one request after the other, so the balances
        // may belong to slightly different moments.
        const UniValue reply{CallRPCServer(handler, "getbalances", {}, name)};
        balances.Add(name, reply["result"]["mine"]["trusted"]);
    }
    result.Add("balances", std::move(balances));
}

std::string FormatGetinfoReport(const UniValue& result)
{
    const Colors colors{ChooseColors()};
    // The chain, network and wallet blocks end in an empty line and the optional ones can be empty
    // altogether, so they join without separators.
    return ChainSection(result, colors) + NetworkSection(result, colors) + WalletSection(result, colors) +
           BalancesSection(result, colors) + WarningsSection(result["warnings"], colors);
}
