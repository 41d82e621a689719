#pragma once

#include <cstddef>

// Overwrites a secret with zeros, even when the memory is given back right afterwards.
void CleanseMemory(void* start, std::size_t length);
