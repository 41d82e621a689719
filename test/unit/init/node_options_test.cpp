/*
 * Checks what registering the options brings about: the help text, the errors of the command line
 * parser, the flags of secret options and the derived onion port. Being accepted and being listed
 * in the help are separate matters, so they are tested apart.
 */
#include "test/unit/init/node_options_fixture.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

TEST_F(NodeOptionsTest, HelpShowsTheOptionsWithTheDefaultsOfAllNetworks)
{
    ASSERT_EQ(Parse(""), "");
    const std::string help = args.HelpText();
    for (const char* text :
         {"\nConnection options:\n", "  -port=<port>\n       Listen", "58338", "regtest: 18448)",
          "(default: 7778, testnet5:", "127.0.0.1:7779=onion", "(default: 0.00001)"}) {
        EXPECT_THAT(help, HasSubstr(text));
    }
    // Of these, -stopatheight shows up once -help-debug is given. The -zmq options stay hidden
    // even then, though the command line accepts them.
    for (const char* text : {"-upnp", "-zmq", "  -daemon", "-splash", "-ipcbind", "-stopatheight"}) {
        EXPECT_THAT(help, Not(HasSubstr(text)));
    }

    ASSERT_EQ(Parse("-help-debug"), "");
    const std::string debug_help = args.HelpText();
    EXPECT_THAT(debug_help, HasSubstr("-stopatheight"));
    EXPECT_THAT(debug_help, HasSubstr("20000 (default: 1)"));
    EXPECT_THAT(debug_help, Not(HasSubstr("-zmq")));
}

TEST_F(NodeOptionsTest, TheCommandLineIsJudgedByTheRegisteredOptions)
{
    const struct {
        const char* line;
        const char* error;
    } cases[]{
        {"-upnp=1 -daemonwait -dbcrashratio=1 -zmqpubhashtx=x -min", ""},
        {"-nodatadir", "Negating of -datadir is meaningless and therefore forbidden"},
        {"-proxy", "Can not set -proxy with no value. Please specify value with -proxy=value."},
        {"-ipcbind=unix", "Invalid parameter -ipcbind=unix"},
    };
    for (const auto& [line, error] : cases) EXPECT_EQ(Parse(line), error) << line;
    for (const char* secret : {"-rpcpassword", "-rpcuser", "-rpcauth", "-torpassword"}) {
        EXPECT_TRUE(*args.OptionFlags(secret) & ArgsManager::CONCEALED) << secret;
    }
}

TEST(DefaultOnionPortTest, LeavesThePortOfTheRpcServerFree)
{
    // The port after the first one is taken unless the RPC server has it: 7778 is in use, so 7779
    // follows. Nothing lies above 65535, so the search goes down to 65534. With 65534 the only
    // port above belongs to RPC, which leaves 65533.
    EXPECT_EQ(DefaultOnionPort(7777, 7778), 7779);
    EXPECT_EQ(DefaultOnionPort(18448, 18447), 18449);
    EXPECT_EQ(DefaultOnionPort(65535, 8000), 65534);
    EXPECT_EQ(DefaultOnionPort(65534, 65535), 65533);
}
