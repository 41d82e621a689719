/*
 * Gives tests an ArgsManager with a small set of known options and a folder of their own on disk.
 * Parse and ParseInFolder feed it a command line, ReadConfig feeds it configuration text, and
 * WriteFile prepares files for code that opens them itself. Settings pile up in the one m_args for
 * the length of a test, and the folder goes with the fixture.
 */
#pragma once

#include "common/args.h"
#include "common/base_params.h"
#include "util/text.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include <unistd.h>

// Options of a program whose data directory is a fresh folder.
class OptionsFixture : public testing::Test
{
protected:
    OptionsFixture()
    {
        std::filesystem::create_directories(m_folder);
        // Names not registered here count as unknown, which tests of invalid keys rely on.
        for (const char* name : {"-a", "-datadir", "-conf", "-includeconf", "-settings", "-blocksdir",
                                 "-chain", "-regtest", "-signet", "-testnet5"}) {
            m_args.AddArg(name, "", ArgsManager::ANY_VALUE, OptionCategory::General);
        }
        m_args.AddArg("-port=<port>", "", ArgsManager::ANY_VALUE | ArgsManager::PER_NETWORK,
                      OptionCategory::Connection);
        m_args.AddArg("-secret", "", ArgsManager::ANY_VALUE | ArgsManager::CONCEALED,
                      OptionCategory::RpcServer);
        m_args.AddArg("-strict", "", ArgsManager::NO_NEGATION | ArgsManager::VALUE_REQUIRED,
                      OptionCategory::Debugging);
    }
    ~OptionsFixture() override { std::filesystem::remove_all(m_folder); }

    // Arguments are separated by blanks. Gives the error, or nothing.
    static std::string Parse(ArgsManager& args, const std::string& line)
    {
        // Words are cut at blanks without any quoting, so a value, such as a path, must not
        // contain one.
        const std::vector<std::string> words =
            line.empty() ? std::vector<std::string>{} : SplitText(line, ' ');
        std::vector<const char*> argv{"program"};
        // argv points into words, which must stay unchanged until parsing is done.
        for (const std::string& word : words) argv.push_back(word.c_str());
        std::string error;
        const bool accepted = args.ParseCommandLine(static_cast<int>(argv.size()), argv.data(), error);
        EXPECT_EQ(accepted, error.empty());
        return error;
    }
    std::string Parse(const std::string& line) { return Parse(m_args, line); }
    std::string ParseInFolder(const std::string& line = "")
    {
        return Parse("-datadir=" + m_folder.string() + (line.empty() ? "" : " " + line));
    }

    std::string ReadConfig(const std::string& text, bool ignore_invalid_keys = false)
    {
        std::istringstream stream{text};
        std::string error;
        const bool accepted = m_args.ReadConfigStream(stream, "test.conf", error, ignore_invalid_keys);
        EXPECT_EQ(accepted, error.empty());
        return error;
    }

    void WriteFile(const std::string& name, const std::string& text)
    {
        // The temporary stream closes at the end of the statement, so the file is complete on
        // return. Existing contents are replaced.
        std::ofstream{m_folder / name} << text;
    }
    std::string ReadFile(const std::string& name) const
    {
        std::ostringstream contents;
        // A missing file and an empty one both give an empty string.
        contents << std::ifstream{m_folder / name}.rdbuf();
        return contents.str();
    }

    // The process number keeps test programs running side by side apart. Tests within one process
    // reuse the name, hence the removal in the destructor.
    const std::filesystem::path m_folder =
        std::filesystem::path{testing::TempDir()} / ("options_test." + std::to_string(getpid()));
    ArgsManager m_args;
};
