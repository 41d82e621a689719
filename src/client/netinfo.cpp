/*
 * Turns two server replies, one on the peers and one on the network, into a single page of text.
 * BuildRequest stores the chosen level and the outbound filter, and InterpretReply reads them
 * back, so it has to run second on the same object. There TakePeer adds a peer to the counts and,
 * when rows are wanted, hands it to ListPeer, which stores the row and widens the columns.
 * PeerListing and CountsTable rely on that pass being finished, since they print with the final
 * widths and counts. Nothing resets these between runs.
 */
#include "client/netinfo.h"

#include "common/args.h"
#include "rpc/protocol/request.h"
#include "util/format.h"
#include "util/number_parsing.h"
#include "util/text.h"
#include "util/version.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace {

// Higher levels are lowered to this one, but the number must still fit in eight bits: 200 gives
// level 4, while 256 is refused as malformed.
constexpr unsigned MAX_DETAILS_LEVEL = 4;
constexpr const char* HELP_HINT = "For more information, run: quorvane-cli -netinfo help";

// An entry's position in NETWORKS is the network's id and its index into Counts. The table must
// therefore keep NETWORK_COUNT entries, with the two unreachable kinds at its ends, because
// CountsTable picks them out as ids 0 and 6.
struct NetworkName {
    std::string_view name;
    std::string_view short_name;
};
// The first and the last are never reachable: they are shown only while there are such peers.
constexpr NetworkName NETWORKS[]{
    {"not_publicly_routable", "npr"},
    {"ipv4", "ipv4"},
    {"ipv6", "ipv6"},
    {"onion", "onion"},
    {"i2p", "i2p"},
    {"cjdns", "cjdns"},
    {"internal", "int"},
};

// std::size(NETWORKS) for a name that none of them bears.
size_t NetworkId(std::string_view name)
{
    // Without a match find_if gives the end, so the distance is 7, one past the last id. Callers
    // must test for that before they use the id: in Counts, index 7 holds the sum, not a network.
    return std::find_if(std::begin(NETWORKS), std::end(NETWORKS),
                        [name](const NetworkName& network) { return network.name == name; }) -
           std::begin(NETWORKS);
}

std::string_view ShortTypeName(std::string_view type)
{
    if (type == "outbound-full-relay") return "full";
    if (type == "block-relay-only") return "block";
    if (type == "addr-fetch") return "addr";
    return type == "manual" || type == "feeler" ? type : "";
}

// A letter for each service.
std::string ServiceLetters(const UniValue& names)
{
    std::string letters;
    for (const UniValue& entry : names.get_array()) {
        const std::string& name = entry.get_str();
        // These two need letters of their own: by its first letter NETWORK_LIMITED would read as
        // n, just like NETWORK, and P2P_V2 as p.
        if (name == "NETWORK_LIMITED") {
            letters += 'l';
        } else if (name == "P2P_V2") {
            letters += '2';
        } else {
            letters += LowercaseAscii(name.substr(0, 1));
        }
    }
    return letters;
}

// Seconds become whole milliseconds: 0.0236 gives 23.6, shown as 24. The -1 that ListPeer stores
// for a missing ping gives an empty cell. Above 999999 a dash is shown, since a seventh digit
// would fill the seven-character column and touch its neighbour.
std::string PingText(double seconds)
{
    if (seconds < 0) return "";
    const double milliseconds = std::round(seconds * 1000);
    return milliseconds > 999'999 ? "-" : ToStringClassic(static_cast<int64_t>(milliseconds));
}

// The time since then in the unit, or nothing for never.
std::string ElapsedText(int64_t now, int64_t then, int64_t unit)
{
    // Whole units, with the rest dropped: 119 seconds in units of 60 give 1. Without the test for
    // 0, a missing time would show as an age counted from 1970.
    return then == 0 ? "" : ToStringClassic((now - then) / unit);
}

template <typename T>
T IntOr(const UniValue& value, T otherwise)
{
    return value.IsNull() ? otherwise : value.get_int<T>();
}

void Widen(size_t& width, const std::string& text) { width = std::max(width, text.size()); }

std::string NetworkSuffix()
{
    const std::string chain{g_process_args.SelectedChainName()};
    return chain == "main" ? "" : " " + chain;
}

std::string LocalAddresses(const UniValue& addresses)
{
    if (addresses.empty()) return ": n/a\n";
    size_t width = 0;
    for (const UniValue& entry : addresses.get_array()) {
        width = std::max(width, entry["address"].get_str().size() + 1);
    }
    std::string text;
    for (const UniValue& entry : addresses.get_array()) {
        text += tinyformat::formatString("\n%-*s    port %6i    score %6i", width, entry["address"].get_str(),
                                         entry["port"].get_int<int>(), entry["score"].get_int<int>());
    }
    return text;
}

} // namespace

bool PeerBefore(const Peer& a, const Peer& b)
{
    // Pairs compare their first members first, and false sorts before true. An unknown ping is -1,
    // so it comes ahead of the measured ones in its direction: -1, 0.02, 0.3.
    return std::pair{a.outbound, a.min_ping} < std::pair{b.outbound, b.min_ping};
}

UniValue NetinfoRequestHandler::BuildRequest(const std::string& /*method*/,
                                             const std::vector<std::string>& args)
{
    uint8_t level = 0;
    if (!args.empty() && !ParseDecimalU8(args[0], &level)) {
        throw std::runtime_error{
            tinyformat::formatString("invalid -netinfo level argument: %s\n%s", args[0], HELP_HINT)};
    }
    m_details_level = std::min<unsigned>(level, MAX_DETAILS_LEVEL);
    if (args.size() > 1) {
        const std::string complaint{"invalid -netinfo outonly argument: " + args[1] + "\n"};
        // At level 0 there is no listing to filter. This test comes before the one on the word
        // itself, so at level 0 a misspelt word gets this message too.
        if (level == 0) {
            throw std::runtime_error{complaint +
                                     "The outonly argument is only valid for a level greater "
                                     "than 0 (the first argument). " +
                                     HELP_HINT};
        }
        if (args[1] != "o" && args[1] != "outonly") throw std::runtime_error{complaint + HELP_HINT};
        m_outbound_only = true;
    }
    UniValue batch{UniValue::Array()};
    // The ids 0 and 1 correspond to the positions from which InterpretReply takes the two replies,
    // so both places must change together.
    batch.Append(BuildJSONRPCRequestObject("getpeerinfo", {}, 0));
    batch.Append(BuildJSONRPCRequestObject("getnetworkinfo", {}, 1));
    return batch;
}

UniValue NetinfoRequestHandler::InterpretReply(UniValue reply)
{
    auto replies = ProcessJSONRPCBatchReply(std::move(reply));
    // Makes the indexes 0 and 1 valid below, however many replies came back.
    replies.resize(2);
    for (const UniValue& part : replies) {
        if (!part["error"].IsNull()) return part;
    }
    const UniValue& network = replies[1]["result"];
    // One clock reading serves the whole page, so that ages in different rows are measured from
    // the same moment.
    const int64_t now =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch())
            .count();
    for (const UniValue& peer : replies[0]["result"].get_array()) TakePeer(peer, now);

    std::string text{tinyformat::formatString(
        "%s client %s%s - server %i%s\n\n", PRODUCT_NAME, FullVersionString(), NetworkSuffix(),
        network["protocolversion"].get_int<int>(), network["subversion"].get_str())};
    if (ShowsPeers() && !m_peers.empty()) text += PeerListing(now);
    text += CountsTable(network["networks"]);
    text += "\n\nLocal addresses" + LocalAddresses(network["localaddresses"]);
    return ReplyWithResult(std::move(text));
}

void NetinfoRequestHandler::TakePeer(const UniValue& peer, int64_t now)
{
    const size_t network = NetworkId(peer["network"].get_str());
    // A network name outside the table leaves the peer out of the counts and the listing alike,
    // and keeps the sum's slot from being counted as a network.
    if (network == std::size(NETWORKS)) return;
    const bool inbound = peer["inbound"].get_bool();
    Counts& counts = inbound ? m_inbound : m_outbound;
    ++counts[network];
    ++counts.back();
    const std::string& type = peer["connection_type"].get_str();
    if (type == "block-relay-only") ++m_block_relay_count;
    if (type == "manual") ++m_manual_count;
    // The filter acts on the rows alone: an inbound peer left out here has already been counted,
    // so the table under the listing still includes it.
    if (ShowsPeers() && !(m_outbound_only && inbound)) {
        ListPeer(peer, std::string{NETWORKS[network].short_name}, now);
    }
}

void NetinfoRequestHandler::ListPeer(const UniValue& peer, const std::string& network, int64_t now)
{
    // A missing ping becomes -1 rather than 0, so that PingText can tell it from one that rounds
    // to 0 ms.
    const auto ping = [&peer](const char* name) { return peer[name].IsNull() ? -1 : peer[name].get_real(); };
    const auto flag = [&peer](const char* name, bool otherwise) {
        return peer[name].IsNull() ? otherwise : peer[name].get_bool();
    };
    const Peer row{
        .address = peer["addr"].get_str(),
        .sub_version = peer["subver"].get_str(),
        .connection_type = peer["connection_type"].get_str(),
        .network = network,
        .age = ElapsedText(now, peer["conntime"].get_int<int64_t>(), 60),
        .services = ServiceLetters(peer["servicesnames"]),
        .transport =
            peer["transport_protocol_type"].IsNull() ? "v1" : peer["transport_protocol_type"].get_str(),
        .min_ping = ping("minping"),
        .ping = ping("pingtime"),
        .addresses_processed = IntOr<int64_t>(peer["addr_processed"], 0),
        .addresses_rate_limited = IntOr<int64_t>(peer["addr_rate_limited"], 0),
        .last_block = peer["last_block"].get_int<int64_t>(),
        .last_receive = peer["lastrecv"].get_int<int64_t>(),
        .last_send = peer["lastsend"].get_int<int64_t>(),
        .last_transaction = peer["last_transaction"].get_int<int64_t>(),
        .id = peer["id"].get_int<int64_t>(),
        .mapped_as = IntOr<uint32_t>(peer["mapped_as"], 0),
        .version = peer["version"].get_int<int32_t>(),
        .relays_addresses = flag("addr_relay_enabled", false),
        .high_bandwidth_from = peer["bip152_hb_from"].get_bool(),
        .high_bandwidth_to = peer["bip152_hb_to"].get_bool(),
        .outbound = !peer["inbound"].get_bool(),
        .relays_transactions = flag("relaytxes", true),
    };
    Widen(m_address_width, row.address + " ");
    Widen(m_processed_width, ToStringClassic(row.addresses_processed));
    Widen(m_rate_limited_width, ToStringClassic(row.addresses_rate_limited));
    Widen(m_age_width, row.age);
    Widen(m_id_width, ToStringClassic(row.id));
    Widen(m_services_width, row.services);
    // One mapped peer is enough to give the whole listing an asmap column. Peers dropped by the
    // outbound filter do not get here, so they affect neither this flag nor the widths.
    m_asmap_on |= row.mapped_as != 0;
    m_peers.push_back(row);
}

std::string NetinfoRequestHandler::PeerListing(int64_t now)
{
    std::stable_sort(m_peers.begin(), m_peers.end(), PeerBefore);
    // The literal blanks mirror the format in PeerRow, and the two must change together. Up to the
    // services both take 17 characters: 3, 6 and 5 for direction, type and network, with a blank
    // after each.
    std::string text{tinyformat::formatString(
        "<->   type   net %*s  v  mping   ping send recv  txn  blk  hb %*s%*s%*s ", m_services_width, "serv",
        m_processed_width, "addrp", m_rate_limited_width, "addrl", m_age_width, "age")};
    if (m_asmap_on) text += " asmap ";
    text += tinyformat::formatString("%*s %-*s%s\n", m_id_width, "id", ShowsAddresses() ? m_address_width : 0,
                                     ShowsAddresses() ? "address" : "", ShowsVersions() ? "version" : "");
    for (const Peer& peer : m_peers) text += PeerRow(peer, now);
    return text + tinyformat::formatString(
                      "                %*s         ms     ms  sec  sec  min  min                %*s\n\n",
                      m_services_width, "", m_age_width, "min");
}

std::string NetinfoRequestHandler::PeerRow(const Peer& peer, int64_t now) const
{
    const std::string transport{
        peer.transport.size() == 2 && peer.transport[0] == 'v' ? peer.transport.substr(1) : " "};
    // The star needs both conditions: a peer with a recorded transaction shows its age even if
    // relays_transactions is false.
    const std::string transaction_age{peer.last_transaction == 0 && !peer.relays_transactions
                                          ? "*"
                                          : ElapsedText(now, peer.last_transaction, 60)};
    const std::string high_bandwidth{std::string{peer.high_bandwidth_to ? "." : " "} +
                                     (peer.high_bandwidth_from ? "*" : " ")};
    const std::string processed{peer.addresses_processed != 0 ? ToStringClassic(peer.addresses_processed)
                                : peer.relays_addresses       ? ""
                                                              : "."};
    const std::string rate_limited{
        peer.addresses_rate_limited != 0 ? ToStringClassic(peer.addresses_rate_limited) : ""};
    const std::string version{ToStringClassic(peer.version) + peer.sub_version};
    // The 7 characters for asmap match its heading, and a width of 0 with an empty text makes the
    // column vanish when no listed peer is mapped. The address is hidden in the same way.
    // tinyformat goes by the argument's type, so a string under %i prints as a string.
    return tinyformat::formatString(
        "%3s %6s %5s %*s %2s%7s%7s%5s%5s%5s%5s  %2s %*s%*s%*s%*i %*s %-*s%s\n", peer.outbound ? "out" : "in",
        ShortTypeName(peer.connection_type), peer.network, m_services_width, peer.services, transport,
        PingText(peer.min_ping), PingText(peer.ping), ElapsedText(now, peer.last_send, 1),
        ElapsedText(now, peer.last_receive, 1), transaction_age, ElapsedText(now, peer.last_block, 60),
        high_bandwidth, m_processed_width, processed, m_rate_limited_width, rate_limited, m_age_width,
        peer.age, m_asmap_on ? 7 : 0, peer.mapped_as != 0 ? ToStringClassic(peer.mapped_as) : "", m_id_width,
        peer.id, ShowsAddresses() ? m_address_width : 0, ShowsAddresses() ? peer.address : "",
        ShowsVersions() && version != "0" ? version : "");
}

std::string NetinfoRequestHandler::CountsTable(const UniValue& networks) const
{
    std::string text{"     "};
    // Holds the ids in the order in which the headings are written; add_row walks it so that the
    // numbers fall under their own headings.
    std::vector<size_t> columns;
    for (const UniValue& network : networks.get_array()) {
        const std::string& name = network["name"].get_str();
        const size_t id = NetworkId(name);
        if (!network["reachable"].get_bool() || id == std::size(NETWORKS)) continue;
        text += tinyformat::formatString("%8s", name);
        columns.push_back(id);
    }
    for (const size_t id : {size_t{0}, NETWORK_COUNT - 1}) {
        if (m_inbound[id] + m_outbound[id] == 0) continue;
        text += tinyformat::formatString("%8s", NETWORKS[id].short_name);
        columns.push_back(id);
    }
    text += "   total   block";
    if (m_manual_count > 0) text += "  manual";

    // Needs no initial values, because transform writes all 8 elements. The last one adds the two
    // sums, which gives the total row its own right-hand number.
    Counts total;
    std::transform(m_inbound.begin(), m_inbound.end(), m_outbound.begin(), total.begin(), std::plus{});
    const auto add_row = [&](const char* name, const Counts& counts) {
        text += tinyformat::formatString("\n%-5s", name);
        for (const size_t id : columns) text += tinyformat::formatString("%8i", counts[id]);
        text += tinyformat::formatString("   %5i", counts.back());
    };
    add_row("in", m_inbound);
    add_row("out", m_outbound);
    // Continues the row written just before, so these two numbers must stay between the out row
    // and the total row.
    text += tinyformat::formatString("   %5i", m_block_relay_count);
    if (m_manual_count > 0) text += tinyformat::formatString("   %5i", m_manual_count);
    add_row("total", total);
    return text;
}
