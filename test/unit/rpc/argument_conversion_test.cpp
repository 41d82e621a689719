/*
 * Checks, for the listed commands other than echojson, that the conversion table converts an
 * argument exactly when the fourth field of its row is false.
 */
#include "rpc/protocol/conversion_table.h"
#include "test/unit/rpc/rpc_node_fixture.h"

using ArgumentConversion = RpcNodeTest;

// "echojson" is there to be called with whatever somebody types.
TEST_F(ArgumentConversion, TheCommandLineGivesMethodsWhatTheyExpect)
{
    const UniValue arguments = node.rpc_server->Commands().collectArgumentMaps({.context = &node});
    // Without a lower bound an empty list would pass, since the loop would check nothing.
    ASSERT_GT(arguments.size(), 100u);
    for (const UniValue& argument : arguments.get_array()) {
        const std::string& method = argument[size_t{0}].get_str();
        const std::string& name = argument[2].get_str();
        if (method == "echojson") continue;
        EXPECT_EQ(RPCConvertTable::ShouldConvertName(method, name), !argument[3].get_bool())
            << method << ' ' << name << ": see the rows of src/rpc/protocol/conversion_table.h";
    }
}
