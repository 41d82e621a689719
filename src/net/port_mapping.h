#pragma once

#include "util/interrupts.h"

#include <thread>

// Keeps the listening port open on the gateway (-natpmp), on a thread of its own. Not for several threads at
// once.
class PortMapper
{
public:
    PortMapper() = default;
    ~PortMapper();
    PortMapper(const PortMapper&) = delete;
    PortMapper& operator=(const PortMapper&) = delete;

    // Starts the thread, or asks it to end.
    void Enable(bool enable);
    // Asks the thread to end. Mappings are left to expire.
    void Interrupt();
    // Waits for the end, which takes up to a second while the gateway is silent.
    void Stop();

private:
    void Run();
    void MapAndRenew();

    InterruptFlag m_interrupt;
    std::thread m_thread;
};
