/*
 * Turns failed internal checks into text, for two outcomes: an assertion report goes to standard
 * error before the process aborts, while a non-fatal fault becomes the message of an exception.
 */
#include "util/checks.h"

#include "util/build_info.h"
#include "util/format.h"
#include "util/version.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

void ReportAssertionFailure(std::string_view file, int line, std::string_view function,
                            std::string_view expression)
{
    const std::string report{
        tinyformat::formatString("./%s:%s %s: Assertion `%s' failed.\n", file, line, function, expression)};
    // The report is already complete here, so it goes out in one call with its length given.
    std::fwrite(report.data(), 1, report.size(), stderr);
    // Aborting runs no destructors, so no cleanup code works on the broken state.
    std::abort();
}

void AssertionFail(const char* file, int line, const char* function, const char* expression)
{
    ReportAssertionFailure(file, line, function, expression);
}

std::string FormatInternalBugText(std::string_view message, std::string_view file, int line,
                                  std::string_view function)
{
    return tinyformat::formatString(
        "Internal bug detected: %s\n./%s:%d (%s)\n%s %s\nPlease report this issue here: %s\n", message, file,
        line, function, PRODUCT_NAME, FullVersionString(), QUORVANE_ISSUE_ADDRESS);
}

// The base class keeps its own copy of the text, so the views need to live only during the call.
NonFatalCheckError::NonFatalCheckError(std::string_view message, std::string_view file, int line,
                                       std::string_view function)
    : std::runtime_error{FormatInternalBugText(message, file, line, function)}
{
}
