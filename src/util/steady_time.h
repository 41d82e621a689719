#pragma once

#include <chrono>

// Two times are kept apart, and a moment of one is never compared with one of the other. The time of day
// (util/clock.h) is for what is written down, shown, or compared with blocks and other computers: people set
// it, forward and back. Whatever waits, times out or comes back after a while goes by the steady time.

// The mock time when one is set, else a clock that nobody sets and that goes on while the computer sleeps. It
// counts since 1970, as the time of day did when the program started.
std::chrono::microseconds SteadyNow();
std::chrono::seconds SteadySecondsNow();

// The time of day at a moment of the steady time, as the clock is set now. Zero, for "never", stays zero.
std::chrono::seconds TimeOfDayAt(std::chrono::seconds steady_time);
