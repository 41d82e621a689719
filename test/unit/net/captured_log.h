/*
 * Lets a test search what the code under it has logged; construction and destruction both reset
 * the one global log, so two objects must not live at once in a process.
 */
#pragma once

#include "logging/logger.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include <unistd.h>

// While it lives, the log with all debug lines goes to a file of its own.
class CapturedLog
{
public:
    CapturedLog()
    {
        LogManager& log = GlobalLog();
        log.ResetToBuffering();
        log.ActivateCategory(LogCategory::ALL);
        log.m_show_timestamps = false;
        log.m_to_file = true;
        log.m_file_path = m_path;
        log.StartLogging();
    }
    ~CapturedLog()
    {
        GlobalLog().ResetToBuffering();
        GlobalLog().DeactivateCategory(LogCategory::ALL);
        std::filesystem::remove(m_path);
    }

    std::string Text() const
    {
        std::ostringstream text;
        text << std::ifstream{m_path}.rdbuf();
        return text.str();
    }

private:
    // The process id keeps test programs that run side by side out of each other's file.
    const std::string m_path{std::filesystem::temp_directory_path() /
                             ("captured_log_" + std::to_string(getpid()) + ".log")};
};
