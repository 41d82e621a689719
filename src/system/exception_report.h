#pragma once

#include <string_view>

// For a handler: describes the exception at hand in the log and on standard error, and returns.
void PrintExceptionContinue(std::string_view thread_name);
