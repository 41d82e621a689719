/*
 * Sends messages and questions through the global UI signals and compares what the console
 * handlers write to stderr and to the log. The signals belong to the whole process, so the fixture
 * connects the handlers for each test and redirects them afterwards.
 */
#include "init/console_messages.h"

#include "interfaces/ui_signals.h"
#include "test/unit/net/captured_log.h"
#include "util/translation.h"

#include <gtest/gtest.h>

namespace {

class ConsoleMessages : public testing::Test
{
protected:
    ConsoleMessages() { noui_connect(); }
    // Other tests cause messages too.
    ~ConsoleMessages() override { noui_redirect(); }
};

TEST_F(ConsoleMessages, AreShownAndLoggedByTheirKind)
{
    const struct {
        uint32_t style;
        const char* shown;
    } cases[]{
        {MessageBoxStyle::ERROR, "Error: text\n"},
        {MessageBoxStyle::WARNING, "Warning: text\n"},
        {0, "Information: text\n"},
        {MessageBoxStyle::ERROR_QUESTION, "caption: text\n"},
        {MessageBoxStyle::ERROR | MessageBoxStyle::SECURE, "Error: text\n"},
    };
    for (const auto& [style, shown] : cases) {
        CapturedLog log;
        testing::internal::CaptureStderr();
        EXPECT_FALSE(g_ui_signals.ThreadSafeMessageBox(UntranslatedString("text"), "caption", style));
        EXPECT_EQ(testing::internal::GetCapturedStderr(), shown);
        // Both sides must agree: the text is missing from the log exactly when SECURE is set,
        // though stderr shows it either way.
        EXPECT_EQ(log.Text().find("text") == std::string::npos, (style & MessageBoxStyle::SECURE) != 0)
            << shown;
    }
}

TEST_F(ConsoleMessages, QuestionsShowTheirTextForConsolesAndAreDenied)
{
    testing::internal::CaptureStderr();
    EXPECT_FALSE(g_ui_signals.ThreadSafeQuestion(UntranslatedString("Shall I?"), "I do not.", "caption", 0));
    // With an empty caption this style gets the prefix "Error", where the message box above showed
    // its caption.
    EXPECT_FALSE(g_ui_signals.ThreadSafeQuestion(UntranslatedString("Rebuild?"), "Cannot load.", "",
                                                 MessageBoxStyle::ERROR_QUESTION));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Information: I do not.\nError: Cannot load.\n");
}

} // namespace
