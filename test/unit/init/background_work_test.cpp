/*
 * Checks that a start on a full disk tells the user why, asks the node to end and leaves a failing
 * exit status.
 */
#include "init/background_work.h"

#include "node/node_context.h"
#include "test/unit/init/node_options_fixture.h"

#include <gmock/gmock.h>

TEST_F(NodeOptionsTest, WhoseDiskIsFullHearsWhyTheNodeEnds)
{
    ASSERT_EQ(Parse(""), "");
    std::filesystem::create_directory_symlink("/proc", directory.Path() / "blocks"); // has no room
    node::NodeContext node;
    node.args = &args;
    bool is_asked_to_end = false;
    // The assignment is also the returned value, so the request answers true.
    node.shutdown_request = [&] { return is_asked_to_end = true; };
    CheckDiskSpace(node);
    EXPECT_TRUE(is_asked_to_end);
    EXPECT_EQ(node.exit_status, EXIT_FAILURE);
    EXPECT_THAT(messages, testing::HasSubstr("Disk space is too low!"));
}
