#pragma once

#include "util/source_path.h"

#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#ifdef NDEBUG
#error "Internal checks guard consensus and money: build without NDEBUG"
#endif

// Writes one line about a broken promise to standard error and aborts the process. `file` is a SourcePath().
[[noreturn]] void ReportAssertionFailure(std::string_view file, int line, std::string_view function,
                                         std::string_view expression);
[[noreturn]] void AssertionFail(const char* file, int line, const char* function, const char* expression);

// Ends the process when the condition does not hold.
#define FATAL_CHECK(...)                                                                                     \
    ((__VA_ARGS__) ? static_cast<void>(0) : AssertionFail(SourcePath(), __LINE__, __func__, #__VA_ARGS__))

// Four lines that ask the user to report a fault of the program.
std::string FormatInternalBugText(std::string_view message, std::string_view file, int line,
                                  std::string_view function);

// A fault of the program that fails one request; the process goes on.
class NonFatalCheckError : public std::runtime_error
{
public:
    NonFatalCheckError(std::string_view message, std::string_view file, int line, std::string_view function);
};

// Callers use NONFATAL_CHECK. An lvalue comes back as the same object, a temporary by value.
template <typename T>
constexpr T CheckNonFatal(T&& value, const char* file, int line, const char* function, const char* expression)
{
    if (!static_cast<bool>(value)) throw NonFatalCheckError{expression, file, line, function};
    return std::forward<T>(value);
}

// Gives the value back when it tests true, and throws NonFatalCheckError otherwise.
#define NONFATAL_CHECK(...) CheckNonFatal((__VA_ARGS__), SourcePath(), __LINE__, __func__, #__VA_ARGS__)
