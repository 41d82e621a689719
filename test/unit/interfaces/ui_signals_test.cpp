/*
 * Checks how answers of connected handlers are combined and how start-up errors reach the message
 * box. Handlers are connected to the global signals, so scoped connections are used to remove them
 * when a test ends.
 */
#include "interfaces/ui_signals.h"

#include <gtest/gtest.h>

namespace {

using boost::signals2::scoped_connection;

TEST(UiSignalsTest, TheLastHandlerAnswers)
{
    // With no handler connected the answer is false.
    EXPECT_FALSE(g_ui_signals.ThreadSafeQuestion({}, "", "", 0));
    int asked = 0;
    const auto handler = [&](bool answer) {
        return [&asked, answer](auto&&...) {
            ++asked;
            return answer;
        };
    };
    const scoped_connection first{g_ui_signals.ConnectThreadSafeQuestion(handler(false))};
    const scoped_connection last{g_ui_signals.ConnectThreadSafeQuestion(handler(true))};
    EXPECT_TRUE(g_ui_signals.ThreadSafeQuestion({}, "", "", 0));
    // Both handlers ran, though only the later one's true was returned. After it is disconnected,
    // one more call makes three.
    EXPECT_EQ(asked, 2);
    last.disconnect();
    EXPECT_FALSE(g_ui_signals.ThreadSafeQuestion({}, "", "", 0));
    EXPECT_EQ(asked, 3);
}

TEST(UiSignalsTest, InitErrorsAreShownAndAlwaysFalse)
{
    bilingual_str shown;
    const scoped_connection connection{
        g_ui_signals.ConnectThreadSafeMessageBox([&](const bilingual_str& message, auto&, uint32_t style) {
            EXPECT_EQ(style, 0x10000402u);
            shown = message;
            return true;
        })};
    // Details are listed under both the original and the translated text. Without details the
    // colon is left out as well.
    EXPECT_FALSE(InitErrorWithDetails({"bad", "schlecht"}, {"a", "b"}));
    EXPECT_EQ(shown, (bilingual_str{"bad:\n- a\n- b", "schlecht:\n- a\n- b"}));
    EXPECT_FALSE(InitErrorWithDetails({"bad", "schlecht"}, {}));
    EXPECT_EQ(shown, (bilingual_str{"bad", "schlecht"}));
}

} // namespace
