// quorvane-cli: calls the JSON-RPC methods of a running node.

#include "client/command_flow.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "system/terminal.h"

#include <cstdlib>
#include <iostream>
#include <stdexcept>
#include <string>

#include <event2/event.h>

namespace {

void OnLibeventLog(int severity, const char* message)
{
    if (severity >= EVENT_LOG_ERR) throw std::runtime_error{std::string{"libevent error: "} + message};
}

int RunClient(int argc, char* argv[])
{
    if (!InitSocketLayer()) {
        std::cerr << "Error: Initializing networking failed\n";
        return EXIT_FAILURE;
    }
    event_set_log_callback(OnLibeventLog);

    const char* stage = "AppInitRPC()";
    try {
        if (const auto status = AppInitRPC(argc, argv)) return *status;
        stage = "CommandLineRPC()";
        return CommandLineRPC(argc, argv);
    } catch (...) {
        PrintExceptionContinue(stage);
    }
    return EXIT_FAILURE;
}

} // namespace

int main(int argc, char* argv[])
{
    PrepareProcessEnvironment();
    return ExitStatusAfterOutput(RunClient(argc, argv));
}
