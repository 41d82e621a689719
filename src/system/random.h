#pragma once

#include <cstdint>
#include <span>

// Random bytes from the one pool of the process. Any thread may ask; a call gives at most 32 bytes.

// For salts, nonces and the seeds of generators. No system call.
void FillRandomBytes(std::span<unsigned char> bytes);
// For keys and everything else that must stay secret; adds fresh randomness of the operating system.
void FillStrongRandomBytes(std::span<unsigned char> bytes);

// Feeds the pool with the state of the process; called once a minute.
void MixPeriodicEntropy();
// Feeds the pool with the moment of a network event.
void MixEventIntoRng(uint32_t event);

// False when the operating system's source or the time-stamp counter stands still.
bool RandomSelfTest();
// Seeds the pool and logs which processor instructions help.
void ReportHardwareRand();
// Ends the process: no randomness, no node.
[[noreturn]] void RandFailure();
