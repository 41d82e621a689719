#pragma once

#include <functional>
#include <memory>
#include <string>

namespace interfaces {

// Keeps a registration alive; ends it when disconnected or destroyed.
class Handler
{
public:
    virtual ~Handler() = default;
    virtual void disconnect() = 0;
};

// Answers with what it was told.
class Echo
{
public:
    virtual ~Echo() = default;
    virtual std::string echo(const std::string& text) = 0;
};

} // namespace interfaces

namespace common {

// Calls `cleanup` once, at disconnect() or destruction. It must not throw.
std::unique_ptr<interfaces::Handler> NewCleanupHandler(std::function<void()> cleanup);
std::unique_ptr<interfaces::Echo> NewEcho();

} // namespace common
