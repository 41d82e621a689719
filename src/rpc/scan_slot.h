#pragma once

#include "json/univalue.h"

#include <atomic>
#include <functional>
#include <string>

// A long scan of which one runs at a time, while other calls watch or end it. Any thread may use it.
class ScanSlot
{
public:
    // Does what the caller asks for: runs the scan ("start"), ends the one that runs ("abort"), or gives what
    // `report` says of it ("status"). Throws an error object for anything else, and when a scan runs already.
    UniValue Handle(const std::string& action, const std::function<UniValue()>& scan,
                    const std::function<UniValue()>& report);

    // For the scan: whether it should end.
    bool IsAborted() const { return m_state == State::ABORTED; }

    std::atomic<int> m_percent{0};

private:
    enum class State { FREE, SCANNING, ABORTED };

    bool Abort();

    std::atomic<State> m_state{State::FREE};
};
