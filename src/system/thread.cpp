/*
 * Runs a thread's body under its name, between two log lines.
 */
#include "system/thread.h"

#include "logging/logger.h"
#include "system/exception_report.h"
#include "util/thread_names.h"

#include <string>

void TraceThread(std::string_view thread_name, std::function<void()> body)
{
    const std::string name{thread_name};
    RenameCurrentThread(name);
    try {
        LOG_INFO("%s thread start\n", name);
        body();
        LOG_INFO("%s thread exit\n", name);
    } catch (...) {
        // The exit line is not logged on this path.
        PrintExceptionContinue(name);
        throw;
    }
}
