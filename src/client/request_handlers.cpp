/*
 * Builds the requests of the plain, the -addrinfo and the generating calls and shapes their
 * replies. A handler works in two steps, BuildRequest and then InterpretReply on what the server
 * answered. The two special handlers pass a reply with an error on unchanged and otherwise wrap a
 * result of their own with ReplyWithResult. For generating, PrepareGenerateArgs has to run first,
 * since that handler expects the address among its arguments.
 */
#include "client/request_handlers.h"

#include "common/args.h"
#include "rpc/protocol/argument_conversion.h"
#include "rpc/protocol/request.h"

#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace {

constexpr const char* DEFAULT_BLOCK_COUNT = "1";

} // namespace

UniValue ReplyWithResult(UniValue result)
{
    return BuildJSONRPCReply(std::move(result), {}, 1, JSONRPCDialect::V2);
}

UniValue DefaultRequestHandler::BuildRequest(const std::string& method, const std::vector<std::string>& args)
{
    const bool named = g_process_args.OptionBool("-named", false);
    return BuildJSONRPCRequestObject(
        method, named ? ConvertNamedRPCArgs(method, args) : ConvertRPCArgs(method, args), 1);
}

UniValue DefaultRequestHandler::InterpretReply(UniValue reply)
{
    reply.get_object(); // throws unless it is one
    return reply;
}

UniValue AddrinfoRequestHandler::BuildRequest(const std::string& /*method*/,
                                              const std::vector<std::string>& args)
{
    if (!args.empty()) throw std::runtime_error{"-addrinfo takes no arguments"};
    return BuildJSONRPCRequestObject("getnodeaddresses", ConvertRPCArgs("getnodeaddresses", {"0"}), 1);
}

UniValue AddrinfoRequestHandler::InterpretReply(UniValue reply)
{
    if (!reply["error"].IsNull()) return reply;
    const std::vector<UniValue>& addresses = reply["result"].get_array();
    // The first address stands for the whole list. An empty list passes, as it offers nothing to
    // judge by, and leads to counts of 0.
    if (!addresses.empty() && addresses.front()["network"].IsNull()) {
        throw std::runtime_error{"-addrinfo requires quorvaned server to be running v2.1.0 and up"};
    }

    struct {
        std::string_view network;
        uint64_t count{0};
    } rows[]{{"ipv4"}, {"ipv6"}, {"onion"}, {"i2p"}, {"cjdns"}};
    uint64_t total = 0;
    for (const UniValue& address : addresses) {
        const std::string& network = address["network"].get_str();
        for (auto& row : rows) {
            // An address on a network without a row adds neither to a count nor to the total, so
            // the total stays the sum of the rows: 3 ipv4, 2 onion and 1 other give 5.
            if (row.network != network) continue;
            ++row.count;
            ++total;
        }
    }

    UniValue counts{UniValue::Object()};
    for (const auto& row : rows) counts.Add(std::string{row.network}, row.count);
    counts.Add("total", total);
    UniValue result{UniValue::Object()};
    result.Add("addresses_known", std::move(counts));
    return ReplyWithResult(std::move(result));
}

UniValue GenerateToAddressRequestHandler::BuildRequest(const std::string& /*method*/,
                                                       const std::vector<std::string>& args)
{
    // Kept for InterpretReply, which puts it beside the blocks. Index 1 is where
    // PrepareGenerateArgs inserts it.
    m_address = args.at(1);
    return BuildJSONRPCRequestObject("generatetoaddress", ConvertRPCArgs("generatetoaddress", args), 1);
}

UniValue GenerateToAddressRequestHandler::InterpretReply(UniValue reply)
{
    if (!reply["error"].IsNull()) return reply;
    UniValue result{UniValue::Object()};
    result.Add("address", m_address);
    result.Add("blocks", reply["result"]);
    return ReplyWithResult(std::move(result));
}

void PrepareGenerateArgs(const std::string& address, std::vector<std::string>& args)
{
    if (args.size() > 2) throw std::runtime_error{"too many arguments (maximum 2 for nblocks and maxtries)"};
    if (args.empty()) {
        args.emplace_back(DEFAULT_BLOCK_COUNT);
    } else if (args.front() == "0") {
        throw std::runtime_error{std::string{"the first argument (number of blocks to generate, default: "} +
                                 DEFAULT_BLOCK_COUNT + ") must be an integer value greater than zero"};
    }
    // The address goes between the two numbers: 5 and 1000 become 5, address, 1000, and no
    // arguments become 1, address. Inserting at position 1 needs an element before it, which the
    // default above provides.
    args.insert(args.begin() + 1, address);
}
