#include "common/handler.h"

#include <utility>

namespace common {

namespace {

class CleanupHandler : public interfaces::Handler
{
public:
    explicit CleanupHandler(std::function<void()> cleanup) : m_cleanup{std::move(cleanup)} {}
    ~CleanupHandler() override { CleanupHandler::disconnect(); }

    void disconnect() override
    {
        if (const auto cleanup = std::exchange(m_cleanup, nullptr)) cleanup();
    }

private:
    std::function<void()> m_cleanup;
};

class EchoImpl : public interfaces::Echo
{
public:
    std::string echo(const std::string& text) override { return text; }
};

} // namespace

std::unique_ptr<interfaces::Handler> NewCleanupHandler(std::function<void()> cleanup)
{
    return std::make_unique<CleanupHandler>(std::move(cleanup));
}

std::unique_ptr<interfaces::Echo> NewEcho() { return std::make_unique<EchoImpl>(); }

} // namespace common
