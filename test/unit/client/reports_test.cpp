/*
 * Feeds hand-written JSON-RPC replies to the client's request handlers and compares the objects
 * and report texts they produce with exact strings. Where a report depends on options,
 * BuildRequest comes first and InterpretReply then runs on the same handler, which has kept them;
 * the getinfo result goes on to a separate formatter. The fixture sets the process-wide arguments
 * to regtest with colours off, and the expected texts rely on that. Refused arguments arrive as
 * std::runtime_error, whose message is compared.
 */
#include "client/command_flow.h"
#include "client/getinfo.h"
#include "client/netinfo.h"
#include "client/request_handlers.h"
#include "common/args.h"
#include "common/base_params.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// An empty result means that the action returned normally, so a test can compare with "" to say
// that arguments are accepted. An exception of another type is not caught here and fails the test.
std::string ErrorOf(const auto& action)
{
    try {
        action();
    } catch (const std::runtime_error& error) {
        return error.what();
    }
    return "";
}

// The replies of a batch, in the order given.
UniValue Batch(const std::vector<std::string>& replies)
{
    std::string text;
    // The comma depends on text being still empty, so replies a and b become [a,b], and no replies
    // give [].
    for (const std::string& reply : replies) text += (text.empty() ? "" : ",") + reply;
    return *UniValue::Parse("[" + text + "]");
}

class ReportsTest : public testing::Test
{
protected:
    // Runs once before the first test of the suite, because the arguments are global and shared by
    // its tests.
    static void SetUpTestSuite()
    {
        // Options have to be registered before the parse, which refuses names it does not know.
        AddChainSelectionOptions(g_process_args);
        g_process_args.AddArg("-color", "", ArgsManager::ANY_VALUE, OptionCategory::General);
        // The first element takes the place of the program name, and the count of 3 below includes
        // it.
        const char* argv[]{"client", "-regtest", "-color=never"};
        std::string error;
        ASSERT_TRUE(g_process_args.ParseCommandLine(3, argv, error));
    }
};

// The id 0 is the one getinfo gives this reply; the netinfo test changes it to 1. The networks are
// chosen for the grouping of proxies: ipv4 and cjdns share a:1, onion has its own, and ipv6 is
// unreachable with none.
const std::string NETWORK_INFO =
    R"({"id":0,"result":{"version":20100,"protocolversion":70017,"subversion":"/Quorvane:2.1.0/",)"
    R"("timeoffset":0,"connections":3,"connections_in":1,"connections_out":2,"relayfee":0.00001000,)"
    R"("networks":[{"name":"ipv4","reachable":true,"proxy":"a:1"},{"name":"ipv6","reachable":false,"proxy":""},)"
    R"({"name":"onion","reachable":true,"proxy":"b:2"},{"name":"cjdns","reachable":true,"proxy":"a:1"}],)"
    R"("localaddresses":[],"warnings":["one","two"]}})";
const std::string CHAIN_INFO =
    R"({"id":1,"result":{"blocks":5,"headers":6,"verificationprogress":0.5,"difficulty":4.656542373906925e-10,)"
    R"("chain":"regtest"}})";

TEST_F(ReportsTest, GetinfoSumsUpFourReplies)
{
    GetinfoRequestHandler handler;
    EXPECT_EQ(handler.BuildRequest("", {})[3].Write(),
              R"({"method":"getbalances","params":null,"id":3,"jsonrpc":"2.0"})");
    // The replies come in the order 3, 1, 2, 0, so they must be matched by id and not by position.
    // The errors -18 at ids 2 and 3 only leave out their parts of the report and do not make the
    // whole request fail.
    UniValue result{
        handler.InterpretReply(Batch({R"({"id":3,"error":{"code":-18}})", CHAIN_INFO,
                                      R"({"id":2,"error":{"code":-18}})", NETWORK_INFO}))["result"]};
    const std::string report{FormatGetinfoReport(result)};
    // Of the progress bar only the first character is compared; the next check picks up at the
    // percentage.
    EXPECT_THAT(report, StartsWith("Chain: regtest\nBlocks: 5\nHeaders: 6\nVerification progress: \u2592"));
    EXPECT_THAT(report, HasSubstr(" 50.0000%\nDifficulty: 4.656542373906925e-10\n\nNetwork: in 1, out 2, "
                                  "total 3\nVersion: 20100\nTime offset (s): 0\n"
                                  "Proxies: a:1 (ipv4, cjdns), b:2 (onion)\n"
                                  "Min tx relay fee rate (ZEMT/kvB): 0.00001000\n\nWarnings: one, two"));

    result.Set("warnings", UniValue::Array());
    // Amounts are aligned on the right to the widest one: 12345678.00000000 has 17 characters, so
    // 1.00000000 gets seven spaces in front. A wallet with an empty name is shown as "".
    result.Set("balances", *UniValue::Parse(R"({"":1.00000000,"savings":12345678.00000000})"));
    EXPECT_THAT(FormatGetinfoReport(result),
                EndsWith("Balances\n       1.00000000 \"\"\n12345678.00000000 savings\n\nWarnings: (none)"));
}

TEST_F(ReportsTest, GetinfoPassesErrorsOn)
{
    GetinfoRequestHandler handler;
    // An error at id 0 becomes the error of the whole reply, even though the chain reply is sound.
    const UniValue reply{handler.InterpretReply(Batch({R"({"id":0,"error":{"code":-28}})", CHAIN_INFO}))};
    EXPECT_EQ(reply["error"].Write(), R"({"code":-28})");
}

std::string PeerObject(const std::string& id, const std::string& network, bool inbound,
                       const std::string& type, const std::string& more = "")
{
    return R"({"id":)" + id + R"(,"addr":"10.0.0.)" + id + R"(:7777","network":")" + network +
           R"(","servicesnames":["NETWORK","WITNESS","NETWORK_LIMITED","P2P_V2"],"inbound":)" +
           (inbound ? "true" : "false") + R"(,"connection_type":")" + type +
           R"(","conntime":0,"last_block":0,"lastrecv":0,"lastsend":0,"last_transaction":0,"version":70017,)"
           R"("subver":"/Quorvane:2.1.0/","transport_protocol_type":"v2","relaytxes":false,)"
           R"("bip152_hb_to":true,"bip152_hb_from":false)" +
           more + "}";
}

TEST_F(ReportsTest, NetinfoShowsPeersAndCountsThem)
{
    NetinfoRequestHandler handler;
    // "o" limits the list to outgoing peers, while the table of counts still includes incoming
    // ones. The level and this choice are kept in the handler until InterpretReply.
    handler.BuildRequest("", {"9", "o"});
    // A minping of 0.0126 s is shown as 13 ms, a pingtime of 0.25 s as 250, and a minping of 1000
    // s as "-". Peer 4 has an unknown network and is not counted, so five peers give a total of 4.
    const std::string peers{PeerObject("0", "ipv4", true, "inbound") + "," +
                            PeerObject("1", "onion", false, "manual", R"(,"minping":1000,"pingtime":0.25)") +
                            "," +
                            PeerObject("12", "ipv4", false, "block-relay-only", R"(,"minping":0.0126)") +
                            "," + PeerObject("3", "not_publicly_routable", true, "inbound") + "," +
                            PeerObject("4", "nosuch", true, "inbound")};
    std::string network{NETWORK_INFO};
    // Six is the length of "id":0 with its quotes. The first match is the id of the reply itself,
    // since it opens the text.
    network.replace(network.find("\"id\":0"), 6, "\"id\":1");
    const std::string text{
        handler.InterpretReply(Batch({R"({"id":0,"result":[)" + peers + "]}", network}))["result"].get_str()};
    EXPECT_EQ(text,
              "Quorvane Core client v2.1.0 regtest - server 70017/Quorvane:2.1.0/\n\n"
              "<->   type   net   serv  v  mping   ping send recv  txn  blk  hb addrp addrl  age id address"
              "        version\n"
              "out  block  ipv4   nwl2  2     13                     *       .      .            12 "
              "10.0.0.12:7777 70017/Quorvane:2.1.0/\n"
              "out manual onion   nwl2  2      -    250              *       .      .             1 "
              "10.0.0.1:7777  70017/Quorvane:2.1.0/\n"
              "                               ms     ms  sec  sec  min  min                  min\n\n"
              "         ipv4   onion   cjdns     npr   total   block  manual\n"
              "in          1       0       0       1       2\n"
              "out         1       1       0       0       2       1       1\n"
              "total       2       1       0       1       4\n\n"
              "Local addresses: n/a\n");
}

TEST_F(ReportsTest, ArgumentsOfSummariesAreChecked)
{
    // Each call has a new handler, so no level is left over from the call before.
    const auto netinfo = [](std::vector<std::string> args) {
        return ErrorOf([&] { NetinfoRequestHandler{}.BuildRequest("", args); });
    };
    EXPECT_EQ(netinfo({"+2"}), "");
    EXPECT_THAT(netinfo({"256"}), StartsWith("invalid -netinfo level argument: 256\nFor more"));
    EXPECT_THAT(netinfo({"0", "o"}), HasSubstr("only valid for a level greater than 0"));
    EXPECT_THAT(netinfo({"1", "x"}), StartsWith("invalid -netinfo outonly argument: x\nFor more"));
    EXPECT_EQ(ErrorOf([] { GetinfoRequestHandler{}.BuildRequest("", {"x"}); }),
              "-getinfo takes no arguments");

    std::vector<std::string> args;
    // The address goes in at index 1, after the block count. With no arguments the count 1 is
    // supplied first, and a third value such as 1000 moves behind the address.
    PrepareGenerateArgs("addr", args);
    EXPECT_EQ(args, (std::vector<std::string>{"1", "addr"}));
    args = {"4", "1000"};
    PrepareGenerateArgs("addr", args);
    EXPECT_EQ(args, (std::vector<std::string>{"4", "addr", "1000"}));
    args = {"0"};
    EXPECT_THAT(ErrorOf([&] { PrepareGenerateArgs("addr", args); }), EndsWith("greater than zero"));
}

TEST_F(ReportsTest, AddrinfoCountsPublicNetworks)
{
    // Networks without addresses are still listed with 0. The "internal" entry is left out, so
    // four entries give a total of 3.
    AddrinfoRequestHandler handler;
    EXPECT_EQ(handler.BuildRequest("", {})["params"].Write(), "[0]");
    const UniValue reply{handler.InterpretReply(*UniValue::Parse(
        R"({"result":[{"network":"i2p"},{"network":"ipv4"},{"network":"i2p"},{"network":"internal"}]})"))};
    EXPECT_EQ(reply["result"].Write(),
              R"({"addresses_known":{"ipv4":1,"ipv6":0,"onion":0,"i2p":2,"cjdns":0,"total":3}})");
}

TEST_F(ReportsTest, AFailedGenerateIsNoSuccess)
{
    GenerateToAddressRequestHandler handler;
    handler.BuildRequest("", {"1", "addr"});
    const UniValue reply{handler.InterpretReply(*UniValue::Parse(R"({"error":{"code":-5}})"))};
    EXPECT_EQ(reply["error"]["code"].Write(), "-5");
}

TEST_F(ReportsTest, ErrorsGiveTheExitStatus)
{
    const CommandOutcome unknown{
        FormatReplyError(*UniValue::Parse(R"({"code":-32601,"message":"Method not found"})"))};
    EXPECT_EQ(unknown.text, "error code: -32601\nerror message:\nMethod not found");
    // The status is the code without its sign. A shell commonly keeps only the low eight bits:
    // 32601 is 127 * 256 + 89 and still leaves 89, but 32512 is exactly 127 * 256 and would leave
    // 0.
    EXPECT_EQ(unknown.exit_status, 32601);
    const CommandOutcome no_wallet{FormatReplyError(*UniValue::Parse(R"({"code":-19,"message":"x."})"))};
    EXPECT_THAT(no_wallet.text, HasSubstr("x. Or for the CLI, specify the \"-rpcwallet=<walletname>\""));
    // The shell would take it for a success.
    EXPECT_EQ(FormatReplyError(*UniValue::Parse(R"({"code":-32512,"message":""})")).exit_status, 1);
    // An error that is not an object is written out as JSON, hence the quotes, and gives the
    // status 1.
    EXPECT_THAT(FormatReplyError(UniValue{"odd"}).text, "error: \"odd\"");
    EXPECT_EQ(FormatReplyError(UniValue{"odd"}).exit_status, 1);
}

} // namespace
