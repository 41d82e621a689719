// Shows what the node tells its user in the log and on the console.
#pragma once

#include <cstdint>
#include <string>

struct bilingual_str;

// Connects the handlers below to the signals of the user interface.
void noui_connect();
// Sends messages to the log alone, until noui_reconnect().
void noui_redirect();
void noui_reconnect();

// There is nobody to ask: both give false.
bool noui_ThreadSafeMessageBox(const bilingual_str& message, const std::string& caption, uint32_t style);
bool noui_ThreadSafeQuestion(const bilingual_str& interactive_message, const std::string& message,
                             const std::string& caption, uint32_t style);
void noui_InitMessage(const std::string& message);
