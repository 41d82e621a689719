/*
 * Runs the command line programs as a user would and compares their output, errors and exit status
 * with fixed texts or with what a running node says. Client() ties quorvane-cli to the fixture's
 * node, while node.Call() asks the same node directly and so gives the expected values. The
 * remaining programs are run through RunProgram(), partly from a shell that redirects their
 * output. As the texts are compared to the letter, a changed message has to be changed here as
 * well.
 */
#include "rpc/protocol/conversion_table.h"
#include "test/functional/build_paths.h"
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class CommandLine : public testing::Test
{
protected:
    // The options go in front, because the client takes what follows the command as arguments of
    // the call. With the data folder it finds the node's own credentials, so no password is
    // needed.
    ProgramRun Client(std::vector<std::string> arguments) const
    {
        arguments.insert(arguments.begin(), {"-regtest", "-datadir=" + node.DataDirectory().string(),
                                             "-rpcport=" + std::to_string(node.RpcPort())});
        return RunProgram("quorvane-cli", arguments);
    }

    // GoogleTest makes a new fixture for each test, so each one begins with a chain of height 0,
    // whose best block is the genesis block.
    NodeProcess node;
};

TEST_F(CommandLine, ClientPrintsResultsAndErrors)
{
    EXPECT_EQ(Client({"getblockcount"}).output, "0\n");
    EXPECT_EQ(Client({"getblockhash", "0"}).output, node.BestBlock() + "\n");
    EXPECT_EQ(Client({"-named", "getblockhash", "height=0"}).output, node.BestBlock() + "\n");

    const ProgramRun unknown = Client({"nosuch"});
    EXPECT_EQ(unknown.errors, "error code: -32601\nerror message:\nMethod not found\n");
    // A process hands on just the lowest 8 bits of its status: 32601 = 127 * 256 + 89, so the
    // shell sees 89. Errors of the client itself, as below, give 1.
    EXPECT_EQ(unknown.status, 32601 % 256);
    EXPECT_EQ(unknown.output, "");
    const ProgramRun password = Client({"-rpcuser=u", "-rpcpassword=wrong", "getblockcount"});
    EXPECT_EQ(password.errors, "error: Authorization failed: Incorrect rpcuser or rpcpassword\n");
    EXPECT_EQ(password.status, 1);

    EXPECT_THAT(Client({"-getinfo"}).output, EndsWith("Warnings: (none)\n"));
    EXPECT_THAT(Client({"-netinfo"}).output, HasSubstr("total   block"));
    EXPECT_THAT(Client({"-addrinfo"}).output, HasSubstr("\"total\": 0"));
}

TEST_F(CommandLine, ClientAndServerAgreeOnWhatIsJson)
{
    // Each row holds a method, a position, a name and whether the argument is a plain string. What
    // isn't a plain string has to be parsed as JSON by the client before it is sent.
    const UniValue arguments = node.Call("help", "dump_all_command_conversions");
    // The members of an options object share its position.
    std::map<std::pair<std::string, int>, bool> json_positions;
    for (const UniValue& argument : arguments.get_array()) {
        const std::string& method = argument[0].get_str();
        if (method == "echojson") continue; // takes anything
        const bool is_json = !argument[3].get_bool();
        // A new entry begins as false, and one JSON name is enough to make the position JSON:
        // false for a string and true for a number at the same place give true. Hence positions
        // are compared after the loop, when all rows are in, but names at once.
        json_positions[{method, argument[1].get_int<int>()}] |= is_json;
        EXPECT_EQ(RPCConvertTable::ShouldConvertName(method, argument[2].get_str()), is_json)
            << argument.Write();
    }
    for (const auto& [place, is_json] : json_positions) {
        EXPECT_EQ(RPCConvertTable::ShouldConvertIndex(place.first, place.second), is_json)
            << place.first << " " << place.second;
    }
}

TEST_F(CommandLine, ClientWaitsForAServerOnlyWhenAsked)
{
    // The largest 64-bit number: turned into milliseconds it would overflow, so the client has to
    // treat it as no limit.
    EXPECT_EQ(Client({"-rpcclienttimeout=9223372036854775807", "getblockcount"}).status, 0); // for ever
    node.Stop();
    // Without -rpcwait the first refused connection is final.
    const ProgramRun refused = Client({"getblockcount"});
    EXPECT_EQ(refused.status, 1);
    EXPECT_THAT(refused.errors, StartsWith("error: timeout on transient error: Could not connect to the "
                                           "server 127.0.0.1:" +
                                           std::to_string(node.RpcPort())));
    EXPECT_THAT(refused.errors, EndsWith("\n\nMake sure the quorvaned server is running and that you are "
                                         "connecting to the correct RPC port.\nUse \"quorvane-cli -help\" "
                                         "for more info.\n"));
    // Here the client keeps trying, but gives up after a second.
    EXPECT_EQ(Client({"-rpcwait", "-rpcwaittimeout=1", "getblockcount"}).status, 1);
    // Names under .invalid are reserved and never resolve, so this fails on any machine.
    const ProgramRun unknown = Client({"-rpcconnect=no.such.invalid", "getblockcount"});
    EXPECT_THAT(unknown.errors, HasSubstr("Could not connect to the server no.such.invalid:"));
}

// It may have been a payment.
TEST_F(CommandLine, ClientNeverRepeatsACallWhoseAnswerWasLost)
{
    // With this category the node logs the method of each request, which is counted below.
    node.Call("logging", std::vector<UniValue>{"rpc"});
    // No block comes, so the client's second runs out while the node still holds the call. With
    // -rpcwait the client does try again when it can't connect, but this request has already
    // arrived.
    const ProgramRun lost = Client({"-rpcwait", "-rpcclienttimeout=1", "waitfornewblock"});
    EXPECT_EQ(lost.status, 1);
    EXPECT_THAT(lost.errors, StartsWith("error: The answer of the server 127.0.0.1:"));
    EXPECT_THAT(lost.errors,
                HasSubstr(" was lost (error code 0 - \"timeout reached\")\n\nThe call may have been "
                          "carried out."));
    const std::string log = node.Log();
    // Needed beside the next check: if the line were missing, both searches would return npos and
    // be equal.
    EXPECT_NE(log.find("method=waitfornewblock"), log.npos);
    EXPECT_EQ(log.find("method=waitfornewblock"), log.rfind("method=waitfornewblock"));
}

TEST(Tools, FailWhenTheirOutputIsLost)
{
    for (const char* program :
         {"quorvane-cli", "quorvane-tx", "quorvane-util", "quorvane-wallet", "quorvaned"}) {
        const std::string path = PROGRAM_FOLDER + "/" + program;
        // Writing to /dev/full fails for lack of space. A short text waits in a buffer, so the
        // error may show itself no earlier than at the final flush, which the program has to
        // check.
        const ProgramRun run = RunProgram("/bin/sh", {"-c", path + " -version > /dev/full"});
        EXPECT_EQ(run.status, 1) << program;
        EXPECT_THAT(run.errors, HasSubstr("No space left on device")) << program;
        // Who stops listening needs no complaint.
        EXPECT_EQ(RunProgram("/bin/sh", {"-c", path + " -version | true"}).errors, "") << program;
    }
}

TEST_F(CommandLine, EditorSignsWhatTheNodeAccepts)
{
    const std::string key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    // The answer has the descriptor with its checksum, without which deriveaddresses refuses it.
    const UniValue info = node.Call("getdescriptorinfo", "sh(pk(" + key + "))");
    const UniValue address = node.Call("deriveaddresses", info["descriptor"])[0];
    const std::string block = node.Mine(1, address.get_str().c_str());
    // A coinbase may be spent after 100 further blocks.
    node.Mine(100);
    const std::string txid = node.Call("getblock", block)["tx"][0].get_str();

    // The editor knows no chain, so the script of the coin comes with prevtxs. Commands are
    // carried out in order, so the keys and coins have to stand before the signing. Of the 50
    // coins 49.999 are paid out, which leaves a fee of 0.001.
    const auto spend = [&](const std::string& script, const std::string& redeem_script) {
        return RunProgram("quorvane-tx",
                          {"-regtest", "-create", "in=" + txid + ":0",
                           std::string{"outaddr=49.999:"} + ANYONE_CAN_SPEND_ADDRESS,
                           R"(set=privatekeys:["cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA"])",
                           R"(set=prevtxs:[{"txid":")" + txid + R"(","vout":0,"scriptPubKey":")" + script +
                               R"(","redeemScript":")" + redeem_script + "\"}]",
                           "sign=ALL"});
    };
    // The redeem script of pk(): 0x21 pushes the 33 bytes of the key, and 0xac is OP_CHECKSIG.
    std::string tx =
        spend(node.Call("validateaddress", address)["scriptPubKey"].get_str(), "21" + key + "ac").output;
    tx.pop_back(); // the end of the line
    // The node checks the transaction as if it had been sent, but doesn't keep it.
    const UniValue results = node.Call("testmempoolaccept", std::vector<UniValue>{UniValue{tx}});
    EXPECT_TRUE(results[0]["allowed"].get_bool()) << results.Write();

    // The witness form of the key in P2SH, whose signatures cover the amount.
    const std::string witness_script = "a914bcfeb728b584253d5f3f70bcb780e9ef218a68f487";
    // The coin above was signed without an amount, since old signatures don't cover it. Here a
    // missing amount has to be an error, and nothing may reach the output that a script could take
    // for a signed transaction.
    const ProgramRun refused = spend(witness_script, "0014751e76e8199196d454941c45d1b3a323f1433bd6");
    EXPECT_EQ(refused.status, 1);
    EXPECT_EQ(refused.output, "");
    EXPECT_EQ(refused.errors, "error: Missing amount for CTxOut with scriptPubKey=" + witness_script + "\n");
}

} // namespace
