#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include <signal.h>

using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

// Its windows are drawn nowhere.
class GraphicalProgramTest : public ::testing::Test
{
protected:
    GraphicalProgramTest()
    {
        setenv("QT_QPA_PLATFORM", "offscreen", /*overwrite=*/1);
        setenv("XDG_CONFIG_HOME", (node.DataDirectory() / "config").c_str(), 1);
        setenv("XDG_RUNTIME_DIR", node.DataDirectory().c_str(), 1);
        node.Mine(3);
        node.Stop();
    }

    std::vector<std::string> Arguments() const
    {
        std::vector<std::string> arguments = node.BaseArguments();
        arguments.insert(arguments.end(), {"-server", "-debug=qt", "-printtoconsole"});
        return arguments;
    }

    NodeProcess node; // the folder and ports of the program
};

TEST_F(GraphicalProgramTest, GoesOnWhereTheDaemonStoppedAndStopsInOrder)
{
    ChildProcess program{"quorvane-qt", Arguments()};
    ASSERT_TRUE(program.WaitForOutput("GUI: Platform customization:")) << program.Output();
    EXPECT_EQ(node.Height(), 3);
    node.Mine(1);
    node.Call("stop");
    const ProcessEnd end = program.Wait();
    EXPECT_EQ(end.status, 0);
    EXPECT_EQ(end.errors, "");

    size_t place = 0;
    const std::string log = node.Log();
    for (const char* line :
         {"GUI: requestInitialize : Requesting initialize\n", "GUI: Running initialization in thread\n",
          "GUI: requestShutdown : Requesting shutdown\n", "GUI: Running Shutdown in thread\n",
          "GUI: Shutdown finished\n"}) {
        place = log.find(line, place);
        EXPECT_NE(place, std::string::npos) << line;
    }
}

TEST_F(GraphicalProgramTest, ASignalAnswersTheQuestionWhetherToRebuild)
{
    for (const auto& entry : std::filesystem::directory_iterator{node.NetworkDirectory() / "blocks/index"}) {
        if (entry.path().filename() != "LOCK") std::ofstream{entry.path(), std::ios::trunc} << "nonsense";
    }
    ChildProcess program{"quorvane-qt", Arguments()};
    ASSERT_TRUE(program.WaitForOutput("Please restart with -reindex")) << program.Output();
    program.Signal(SIGTERM);
    EXPECT_EQ(program.Wait().status, 1);
}

} // namespace
