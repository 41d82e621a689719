#pragma once

#include <exception>
#include <string>
#include <string_view>

// `exception` is null for something thrown that is no std::exception.
std::string DescribeException(const std::exception* exception, std::string_view thread_name);
// Writes the description to the log and to standard error, and returns.
void PrintExceptionContinue(const std::exception* exception, std::string_view thread_name);
