/*
 * Wraps a boost signal connection as a handler. The scoped_connection disconnects when the handler
 * is destroyed, so the caller must keep the returned pointer for as long as the slot should be
 * called.
 */
#include "common/signal_handler.h"

#include <utility>

namespace common {

namespace {

class SignalHandler : public interfaces::Handler
{
public:
    explicit SignalHandler(boost::signals2::connection connection) : m_connection{std::move(connection)} {}
    void disconnect() override { m_connection.disconnect(); }

private:
    boost::signals2::scoped_connection m_connection;
};

} // namespace

std::unique_ptr<interfaces::Handler> NewSignalHandler(boost::signals2::connection connection)
{
    return std::make_unique<SignalHandler>(std::move(connection));
}

} // namespace common
