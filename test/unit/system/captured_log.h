/*
 * Sends the global log to a temporary file, so that a test can search what was logged while the
 * object lives. The process id in the name keeps parallel processes apart, but two objects in one
 * process would share both logger and file.
 */
#pragma once

#include "logging/logger.h"
#include "system/files.h"

#include <filesystem>
#include <string>

#include <unistd.h>

// Writes the log to a file of its own while it lives.
class CapturedLog
{
public:
    CapturedLog()
    {
        GlobalLog().m_file_path = m_path;
        GlobalLog().m_to_file = true;
        GlobalLog().m_show_timestamps = false;
        GlobalLog().StartLogging();
    }
    ~CapturedLog()
    {
        GlobalLog().ResetToBuffering();
        GlobalLog().m_to_file = false;
        std::filesystem::remove(m_path);
    }

    std::string Text() const { return ReadWholeFile(m_path).second; }
    bool Shows(const std::string& text) const { return Text().find(text) != std::string::npos; }

private:
    std::string m_path{std::filesystem::temp_directory_path() / ("captured_log." + std::to_string(getpid()))};
};
