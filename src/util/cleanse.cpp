#include "util/cleanse.h"

#include <cstring>

void CleanseMemory(void* start, std::size_t length)
{
    if (length == 0) return;
    std::memset(start, 0, length);
    // The compiler must believe that somebody reads the zeros.
    __asm__ __volatile__("" : : "r"(start) : "memory");
}
