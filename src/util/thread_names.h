#pragma once

#include <string>

// The name under which log lines show the calling thread, cut to 127 bytes. The operating system's name
// stays.
void RenameCurrentThread(const std::string& name);
void SetThreadLogName(const std::string& name);
// Empty when the thread has none.
std::string GetThreadLogName();
