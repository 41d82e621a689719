#include "system/exception_report.h"

#include "logging/logger.h"
#include "util/format.h"

#include <iostream>
#include <typeinfo>

#include <unistd.h>

namespace {

// Cut when it is very long, empty when it is unknown.
std::string ExecutablePath()
{
    char path[260]{};
    if (readlink("/proc/self/exe", path, sizeof(path) - 1) == -1) return {};
    return path;
}

} // namespace

std::string DescribeException(const std::exception* exception, std::string_view thread_name)
{
    if (!exception) {
        return tinyformat::formatString("UNKNOWN EXCEPTION       \n%s in %s       \n", ExecutablePath(),
                                        thread_name);
    }
    return tinyformat::formatString("EXCEPTION: %s       \n%s       \n%s in %s       \n",
                                    typeid(*exception).name(), exception->what(), ExecutablePath(),
                                    thread_name);
}

void PrintExceptionContinue(const std::exception* exception, std::string_view thread_name)
{
    const std::string description{DescribeException(exception, thread_name)};
    LOG_INFO("\n\n************************\n%s\n", description);
    std::cerr << tinyformat::formatString("\n\n************************\n%s\n", description);
}
