/*
 * Drives the network, logging, clock and echo methods of the RPC server through Call, which gives
 * a result, and ErrorOf, which gives the error code and message as one text. The fixture adds a
 * ban manager to the node it inherits. Many results are compared as written JSON, so the order of
 * members and the form of numbers count too. Mock time and log categories belong to the process
 * and outlive a test, so what depends on them sets them first.
 */
#include "test/unit/rpc/rpc_node_fixture.h"

#include "interfaces/chain_interface.h"
#include "logging/logger.h"
#include "system/scheduler.h"
#include "util/clock.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;
using testing::StartsWith;

class NetworkMethods : public RpcNodeTest
{
protected:
    NetworkMethods()
    {
        // The ban list is kept in the directory of the chain. The default ban time applies where
        // setban names none.
        node.ban_manager = std::make_unique<BanMan>(chain.directory.Path() / "banlist", nullptr,
                                                    DEFAULT_MISBEHAVING_BANTIME);
    }
    // Zero gives the real clock back to the tests that follow.
    ~NetworkMethods() override { SetMockTime(0); }
};

TEST_F(NetworkMethods, BansLastAsLongAsAsked)
{
    // A clock that stands still makes the times below exact.
    SetMockTime(1'800'000'000);
    Call("setban", R"(["192.168.0.6","add"])");
    Call("setban", R"(["1.2.3.4/24","add",100])");
    // Added to the present time this would overflow; the end is expected to stop at the largest
    // signed 64-bit value.
    Call("setban", R"(["10.0.0.1","add",9223372036854775807])");
    // With true the number is a point in time, not a length: 1800000007 leaves 7 seconds.
    Call("setban", R"(["10.0.0.2","add",1800000007,true])");
    const UniValue bans = Call("listbanned");
    ASSERT_EQ(bans.size(), 4);
    EXPECT_EQ(bans[0].Write(),
              R"({"address":"1.2.3.0/24","ban_created":1800000000,"banned_until":1800000100,)"
              R"("ban_duration":100,"time_remaining":100})");
    EXPECT_EQ(bans[1]["banned_until"].Write(), "9223372036854775807");
    EXPECT_EQ(bans[2]["time_remaining"].Write(), "7");
    EXPECT_EQ(bans[3]["ban_duration"].Write(), "86400");

    // An address counts as banned when a banned subnet covers it, but removing needs the subnet
    // itself. The fractional time 1.5 goes unnoticed, because the existing ban is found before the
    // time is read.
    const struct {
        const char* params;
        const char* error;
    } cases[]{
        {R"(["1.2.3.4","add"])", "-23 Error: IP/Subnet already banned"},
        {R"(["1.2.3.4","add",1.5])", "-23 Error: IP/Subnet already banned"},
        {R"(["1.2.3.4","remove"])",
         "-30 Error: Unban failed. Requested address/subnet was not previously manually banned."},
        {R"(["1.2.3.4/33","add"])", "-30 Error: Invalid IP/Subnet"},
        {R"(["localhost","add"])", "-30 Error: Invalid IP/Subnet"},
        {R"(["8.8.8.8","add",0,true])", "-8 Error: Absolute timestamp is in the past"},
    };
    for (const auto& [params, error] : cases) EXPECT_EQ(ErrorOf("setban", params), error) << params;
    EXPECT_THAT(ErrorOf("setban", R"(["1.2.3.4","ADD"])"), StartsWith("-1 setban \"subnet\""));

    Call("setban", R"(["1.2.3.9/24","remove"])");
    SetMockTime(1'800'000'008);
    EXPECT_EQ(Call("listbanned").size(), 2);
    Call("clearbanned");
    EXPECT_EQ(Call("listbanned").size(), 0);
}

TEST_F(NetworkMethods, AddressesGoWhereTheyBelong)
{
    EXPECT_EQ(Call("getrawaddrman").Write(), R"({"new":{},"tried":{}})");
    EXPECT_EQ(Call("addpeeraddress", R"(["1.2.3.4",7777])").Write(), R"({"success":true})");
    // The third argument puts the address into the tried table instead of the new one.
    EXPECT_EQ(Call("addpeeraddress", R"(["5.6.7.8",7777,true])").Write(), R"({"success":true})");
    EXPECT_EQ(Call("addpeeraddress", R"(["127.0.0.1",7777])").Write(),
              R"({"error":"failed-adding-to-new","success":false})");
    // A name is not looked up. It is reported as a plain failure, not as an RPC error.
    EXPECT_EQ(Call("addpeeraddress", R"(["localhost",7777])").Write(), R"({"success":false})");
    // Ports have 16 bits, so 65535 is the last one.
    EXPECT_EQ(ErrorOf("addpeeraddress", R"(["1.2.3.4",65536])"), "-1 JSON integer out of range");

    const UniValue info = Call("getaddrmaninfo");
    EXPECT_EQ(info["ipv4"].Write(), R"({"new":1,"tried":1,"total":2})");
    EXPECT_EQ(info["all_networks"].Write(), info["ipv4"].Write());
    // Entries are keyed by their place in the table, which the test does not predict, so the first
    // member is taken by index.
    const UniValue entry = Call("getrawaddrman")["tried"].get_object().at(0).value;
    EXPECT_EQ(entry["address"].get_str(), "5.6.7.8");
    EXPECT_EQ(entry["services"].Write(), "9");
    EXPECT_EQ(entry["source"].get_str(), "5.6.7.8");

    // A count of 0 asks for every known address, here one new and one tried.
    EXPECT_EQ(Call("getnodeaddresses", "[0]").size(), 2);
    EXPECT_EQ(Call("getnodeaddresses", R"([0,"tor"])").size(), 0);
    EXPECT_EQ(ErrorOf("getnodeaddresses", "[-1]"), "-8 Address count out of range");
    EXPECT_EQ(ErrorOf("getnodeaddresses", R"([1,"internal"])"), "-8 Network not recognized: internal");
}

TEST_F(NetworkMethods, AddedNodesAreKeptByTheirText)
{
    Call("addnode", R"(["10.0.0.1","add"])");
    // With a port the text differs, so this is not refused as already added, while the exact
    // repeat below is.
    EXPECT_EQ(ErrorOf("addnode", R"(["10.0.0.1:17447","add"])").substr(0, 3), "no ");
    EXPECT_EQ(ErrorOf("addnode", R"(["10.0.0.1","add"])"), "-23 Error: Node already added");
    EXPECT_EQ(Call("getaddednodeinfo", R"(["10.0.0.1"])").Write(),
              R"([{"addednode":"10.0.0.1","connected":false,"addresses":[]}])");
    EXPECT_EQ(ErrorOf("getaddednodeinfo", R"(["x"])"), "-24 Error: Node has not been added.");
    // Also where the transport does not matter.
    EXPECT_EQ(ErrorOf("addnode", R"(["10.0.0.1","remove",true])"),
              "-8 Error: v2transport requested but not enabled (see -v2transport)");
    // Still there to be removed: the refused call above changed nothing.
    Call("addnode", R"(["10.0.0.1","remove"])");
    EXPECT_THAT(ErrorOf("addnode", R"(["10.0.0.1","remove"])"), StartsWith("-24 "));
    EXPECT_THAT(ErrorOf("addnode", R"(["10.0.0.1","Add"])"), StartsWith("-1 addnode \"node\""));

    // Naming neither peer nor id is refused with the same words as naming both.
    EXPECT_EQ(ErrorOf("disconnectnode"), "-32602 Only one of address and nodeid should be provided.");
    EXPECT_EQ(ErrorOf("disconnectnode", R"(["a",1])"),
              "-32602 Only one of address and nodeid should be provided.");
    EXPECT_EQ(ErrorOf("disconnectnode", R"(["",1])"), "-29 Node not found in connected nodes");
    EXPECT_THAT(ErrorOf("addconnection", R"(["a","manual",false])"), StartsWith("-8 addconnection "));
    // The name has 13 characters. The one below has exactly 12 and passes, so its calls fail at
    // later steps: first at half a byte of hex, then at a peer that does not exist.
    EXPECT_EQ(ErrorOf("sendmsgtopeer", R"([0,"thirteenbytes",""])"),
              "-8 Error: msg_type too long, max length is 12");
    EXPECT_EQ(ErrorOf("sendmsgtopeer", R"([0,"twelve_bytes","0"])"), "-8 Error parsing input for msg");
    EXPECT_EQ(ErrorOf("sendmsgtopeer", R"([0,"twelve_bytes",""])"),
              "-1 Error: Could not send message to peer");
}

TEST_F(NetworkMethods, TheNodeReportsItsOwnState)
{
    // Both strings belong to one warning, which is reported once.
    node.warnings->Set(NodeWarningId::CLOCK_OUT_OF_SYNC, {"late", "late"});
    const UniValue info = Call("getnetworkinfo");
    EXPECT_EQ(info["version"].Write(), "20100");
    EXPECT_EQ(info["protocolversion"].Write(), "70017");
    EXPECT_EQ(info["networks"].size(), 5);
    EXPECT_EQ(info["relayfee"].Write(), "0.00001000");
    EXPECT_EQ(info["warnings"].Write(), R"(["late"])");
    EXPECT_EQ(Call("getpeerinfo").size(), 0);
    // Without a target nothing counts as reached, and old blocks are served although 0 bytes are
    // left.
    EXPECT_EQ(Call("getnettotals")["uploadtarget"].Write(),
              R"({"timeframe":86400,"target":0,"target_reached":false,"serve_historical_blocks":true,)"
              R"("bytes_left_in_cycle":0,"time_left_in_cycle":0})");
    EXPECT_FALSE(Call("setnetworkactive", "[false]").get_bool());
    EXPECT_FALSE(Call("getnetworkinfo")["networkactive"].get_bool());
}

TEST_F(NetworkMethods, LogCategoriesAreSwitched)
{
    // Starts from a known state, as other tests may have switched categories on.
    GlobalLog().DeactivateCategory(LogCategory::ALL);
    EXPECT_EQ(ErrorOf("logging", R"([["net","nosuch"]])"), "-8 unknown logging category nosuch");
    const UniValue states = Call("logging");
    EXPECT_EQ(states.size(), 28);
    // The names are applied in turn: net was switched on before nosuch failed the call.
    EXPECT_TRUE(states["net"].get_bool());
    // The second list is applied after the first, so a category in both ends up off.
    EXPECT_FALSE(Call("logging", R"([["net"],["net"]])")["net"].get_bool());
    EXPECT_TRUE(Call("logging", R"([[""]])")["zmq"].get_bool());
    EXPECT_FALSE(Call("logging", R"([[],["all"]])")["zmq"].get_bool());
}

TEST_F(NetworkMethods, TestsMoveTheClock)
{
    // The largest number of seconds whose nanoseconds still fit a signed 64-bit integer.
    Call("setmocktime", "[9223372036]");
    EXPECT_EQ(GetMockableTimeSeconds(), 9'223'372'036);
    EXPECT_EQ(ErrorOf("setmocktime", "[9223372037]"),
              "-8 Mocktime must be in the range [0, 9223372036], not 9223372037.");
    EXPECT_EQ(ErrorOf("setmocktime", "[1.5]"), "-1 JSON integer out of range");
    Call("setmocktime", "[0]");

    for (const char* step : {"[0]", "[3601]"}) {
        EXPECT_EQ(ErrorOf("mockscheduler", step), "-1 delta_time must be between 1 and 3600 seconds (1 hr)");
    }
    // One second is within the range, so the call gets as far as the scheduler, which this node
    // lacks.
    EXPECT_THAT(ErrorOf("mockscheduler", "[1]"), HasSubstr("node_context.scheduler"));
}

TEST_F(NetworkMethods, EchoesComeBackUnchanged)
{
    // Numbers keep their spelling: 1.10 does not become 1.1.
    EXPECT_EQ(Call("echojson", R"([1,1.10,null])").Write(), "[1,1.10,null]");
    // The trigger works as the tenth argument, index 9, so nine others fill the places before it.
    EXPECT_THAT(
        ErrorOf("echo", R"([0,1,2,3,4,5,6,7,8,"trigger_internal_bug"])"),
        StartsWith("-1 Internal bug detected: request.params[9].get_str() != \"trigger_internal_bug\""));
    EXPECT_EQ(Call("getmemoryinfo")["locked"].size(), 6);
    EXPECT_EQ(ErrorOf("getmemoryinfo", R"(["Stats"])"), "-8 unknown mode Stats");
    // An index that is not running gives an empty object, not an error.
    EXPECT_EQ(Call("getindexinfo", R"(["txindex"])").Write(), "{}");
}

} // namespace
