/*
 * Turns the exception being handled into a text and writes it to both the log and standard error.
 * DescribeCurrentException rethrows it to learn its type, so this works only while a handler is
 * active; elsewhere the bare throw would end the process.
 */
#include "system/exception_report.h"

#include "logging/logger.h"
#include "util/format.h"

#include <exception>
#include <iostream>
#include <string>
#include <typeinfo>

#include <unistd.h>

namespace {

// Cut when it is very long, empty when it is unknown.
std::string ExecutablePath()
{
    // readlink adds no terminating zero. The buffer starts out zeroed and its last byte is
    // withheld, so at most 259 characters come back.
    char path[260]{};
    if (readlink("/proc/self/exe", path, sizeof(path) - 1) == -1) return {};
    return path;
}

std::string DescribeCurrentException(std::string_view thread_name)
{
    try {
        throw;
    } catch (const std::exception& exception) {
        return tinyformat::formatString("EXCEPTION: %s       \n%s       \n%s in %s       \n",
                                        typeid(exception).name(), exception.what(), ExecutablePath(),
                                        thread_name);
    } catch (...) {
        return tinyformat::formatString("UNKNOWN EXCEPTION       \n%s in %s       \n", ExecutablePath(),
                                        thread_name);
    }
}

} // namespace

void PrintExceptionContinue(std::string_view thread_name)
{
    const std::string description{DescribeCurrentException(thread_name)};
    LOG_INFO("\n\n************************\n%s\n", description);
    std::cerr << tinyformat::formatString("\n\n************************\n%s\n", description);
}
