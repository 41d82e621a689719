/*
 * Checks that handlers release what they hold once, either on disconnect or on destruction,
 * whichever comes first.
 */
#include "common/signal_handler.h"

#include <boost/signals2/signal.hpp>

#include <gtest/gtest.h>

namespace {

TEST(HandlerTest, CleanupRunsOnce)
{
    int calls = 0;
    {
        const auto handler = common::NewCleanupHandler([&] { ++calls; });
        handler->disconnect();
        handler->disconnect();
    }
    EXPECT_EQ(calls, 1);
    // The unnamed handler dies at the end of this statement, and its destructor runs the callback.
    common::NewCleanupHandler([&] { ++calls; });
    EXPECT_EQ(calls, 2);
    // An empty function must be tolerated, as calling it would throw.
    common::NewCleanupHandler({})->disconnect();
}

TEST(HandlerTest, SignalHandlerEndsTheConnection)
{
    int calls = 0;
    boost::signals2::signal<void()> signal;
    auto handler = common::NewSignalHandler(signal.connect([&] { ++calls; }));
    signal();
    handler->disconnect();
    signal();
    EXPECT_EQ(calls, 1);
    handler = common::NewSignalHandler(signal.connect([&] { ++calls; }));
    handler.reset();
    signal();
    EXPECT_EQ(calls, 1);
}

} // namespace
