/*
 * Lets one scan at a time run, while calls on other threads watch or abort it. An atomic state
 * goes from FREE to SCANNING, perhaps on to ABORTED, and back to FREE when the scan returns or
 * throws.
 */
#include "rpc/scan_slot.h"

#include "rpc/protocol/request.h"
#include "util/format.h"

namespace {

// Runs a function at the end of a scope.
class Cleanup
{
public:
    explicit Cleanup(std::function<void()> function) : m_function{std::move(function)} {}
    ~Cleanup() { m_function(); }
    Cleanup(const Cleanup&) = delete;
    Cleanup& operator=(const Cleanup&) = delete;

private:
    const std::function<void()> m_function;
};

} // namespace

UniValue ScanSlot::Handle(const std::string& action, const std::function<UniValue()>& scan,
                          const std::function<UniValue()>& report)
{
    if (action == "status") return m_state == State::FREE ? UniValue{} : report();
    if (action == "abort") return Abort();
    if (action != "start") {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 tinyformat::formatString("Invalid action '%s'", action));
    }

    State expected = State::FREE;
    if (!m_state.compare_exchange_strong(expected, State::SCANNING)) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Scan already in progress, use action \"abort\" or \"status\"");
    }
    const Cleanup release{[this] {
        // Reset before the slot is freed; the other way round, this could wipe the progress of the
        // next scan.
        m_percent = 0;
        m_state = State::FREE;
    }};
    return scan();
}

bool ScanSlot::Abort()
{
    State expected = State::SCANNING;
    // A failed exchange leaves the real state in `expected`, so a second abort still gives true,
    // and an abort without a scan gives false.
    return m_state.compare_exchange_strong(expected, State::ABORTED) || expected == State::ABORTED;
}
