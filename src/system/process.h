#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <thread>

// Every program calls this before it writes a file: private files, no death by a closed pipe, and memory that
// is kept for the next block.
void PrepareProcessEnvironment();
// Gives free memory back to the system, except at the end of a thread's arena.
void ReturnFreeMemory();
bool InitSocketLayer();

// The processors that the process may use.
int HardwareThreadCount();
// In steady time (util/steady_time.h), never mocked.
int64_t ProcessStartTime();

// Runs a command of the operator with the shell and waits for it; a failure is logged.
void runCommand(const std::string& command);
// Does the same in a thread of its own; that one is not joinable when the system allows no more threads.
std::thread StartCommand(std::string command);
// Nobody waits for these two. Commands about one subject run in the order of the calls: each waits for the
// end of the one before it, unless that takes more than a second.
void RunCommandInBackground(std::string command);
// An urgent one waits for no others.
void RunCommandInTurn(const std::string& subject, std::string command, bool is_urgent = false);
// At the end of the process, or those that still wait for others would never run.
void StartWaitingCommands();

// Turns "%20" into a blank; leaves every "%" without two hexadecimal digits.
std::string DecodePercentEscapes(std::string_view text);
