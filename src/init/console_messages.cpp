/*
 * Handles the messages, questions and progress texts of a node without a window. noui_connect()
 * attaches handlers that write to the log and, for messages and questions, to standard error as
 * well; noui_redirect() swaps these two for handlers that only log. Both keep their connections in
 * one array, so the latest call decides where texts go.
 */
#include "init/console_messages.h"

#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "util/translation.h"

#include <boost/signals2/connection.hpp>

#include <array>
#include <iostream>

namespace {

// A scoped connection disconnects when it is replaced or destroyed. Assigning a new set therefore
// removes the old handlers, just after the new ones were connected.
std::array<boost::signals2::scoped_connection, 3> g_connections;

bool LogMessageBox(const bilingual_str& message, const std::string& caption, uint32_t /*style*/)
{
    LOG_INFO("%s: %s\n", caption, message.untranslated);
    return false;
}

bool LogQuestion(const bilingual_str& /*interactive_message*/, const std::string& message,
                 const std::string& caption, uint32_t /*style*/)
{
    LOG_INFO("%s: %s\n", caption, message);
    return false;
}

} // namespace

void noui_connect()
{
    g_connections = {g_ui_signals.ConnectThreadSafeMessageBox(noui_ThreadSafeMessageBox),
                     g_ui_signals.ConnectThreadSafeQuestion(noui_ThreadSafeQuestion),
                     g_ui_signals.ConnectInitMessage(noui_InitMessage)};
}

void noui_redirect()
{
    g_connections = {g_ui_signals.ConnectThreadSafeMessageBox(LogMessageBox),
                     g_ui_signals.ConnectThreadSafeQuestion(LogQuestion),
                     g_ui_signals.ConnectInitMessage(noui_InitMessage)};
}

void noui_reconnect() { noui_connect(); }

bool noui_ThreadSafeMessageBox(const bilingual_str& message, const std::string& caption, uint32_t style)
{
    const bool secure = (style & MessageBoxStyle::SECURE) != 0;
    const std::string& text = message.untranslated;
    std::string prefix;
    // SECURE is masked out so that an error with that flag still counts as an error. The flag
    // keeps the text out of the log, but not off the console. A style with no case of its own
    // takes the caption as its prefix, or Error if that is empty.
    switch (style & ~MessageBoxStyle::SECURE) {
    case MessageBoxStyle::ERROR:
        prefix = "Error: ";
        if (!secure) LOG_ERROR("%s\n", text);
        break;
    case MessageBoxStyle::WARNING:
        prefix = "Warning: ";
        if (!secure) LOG_WARNING("%s\n", text);
        break;
    case 0:
        prefix = "Information: ";
        if (!secure) LOG_INFO("%s\n", text);
        break;
    default:
        prefix = (caption.empty() ? "Error" : caption) + ": ";
        if (!secure) LOG_INFO("%s%s\n", prefix, text);
    }
    std::cerr << prefix + text + '\n' << std::flush;
    return false;
}

bool noui_ThreadSafeQuestion(const bilingual_str& /*interactive_message*/, const std::string& message,
                             const std::string& caption, uint32_t style)
{
    return noui_ThreadSafeMessageBox(UntranslatedString(message), caption, style);
}

void noui_InitMessage(const std::string& message) { LOG_INFO("init message: %s\n", message); }
