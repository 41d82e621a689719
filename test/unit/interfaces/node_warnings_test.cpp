/*
 * Checks that a warning stands from its first Set to its Unset, that listeners are told of changes
 * only, and how the RPC text is built.
 */
#include "interfaces/node_warnings.h"
#include "interfaces/ui_signals.h"

#include <gtest/gtest.h>

TEST(NodeWarnings, StandUntilTheyAreTakenBack)
{
    int alerts = 0;
    const auto connection = g_ui_signals.ConnectNotifyAlertChanged([&] { ++alerts; });
    NodeWarnings warnings;
    EXPECT_TRUE(warnings.Set(NodeWarningId::FATAL_INTERNAL_ERROR, UntranslatedString("disk")));
    // The identifier is already set, so the call changes nothing: "disk" stays and no alert is
    // sent.
    EXPECT_FALSE(warnings.Set(NodeWarningId::FATAL_INTERNAL_ERROR, UntranslatedString("other")));
    EXPECT_TRUE(warnings.Set(KernelWarningId::LARGE_WORK_INVALID_CHAIN, UntranslatedString("chain")));
    EXPECT_EQ(alerts, 2);
    // With false all warnings come as an array, with true only its last one as a string.
    EXPECT_EQ(WarningsForRPC(warnings, false).Write(), R"(["chain","disk"])");
    EXPECT_EQ(WarningsForRPC(warnings, true).Write(), R"("disk")");

    EXPECT_FALSE(warnings.Unset(KernelWarningId::UNKNOWN_NEW_RULES_ACTIVATED));
    EXPECT_TRUE(warnings.Unset(KernelWarningId::LARGE_WORK_INVALID_CHAIN));
    EXPECT_TRUE(warnings.Unset(NodeWarningId::FATAL_INTERNAL_ERROR));
    EXPECT_EQ(alerts, 4);
    EXPECT_EQ(WarningsForRPC(warnings, true).Write(), R"("")");
    // The handler refers to the local counter, while the signals are global and outlive it.
    connection.disconnect();
}
