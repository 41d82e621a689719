#pragma once

#include <functional>
#include <string_view>

// The body of every long-lived thread: names it, logs its start and end, and reports an exception before
// letting it end the process.
void TraceThread(std::string_view thread_name, std::function<void()> body);
