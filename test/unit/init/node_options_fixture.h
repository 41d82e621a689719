/*
 * Prepares registered server options, a temporary directory and a record of message boxes for the
 * option tests. A test writes its files, calls Parse and then the function under test, and looks
 * at the messages. These are appended without a separator until the test clears them.
 */
#pragma once

#include "common/args.h"
#include "common/signal_handler.h"
#include "init/node_options.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "test/support/temporary_directory.h"
#include "util/text.h"

#include <gtest/gtest.h>

#include <fstream>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

// The options of a node whose data directory is a fresh folder. What the user is told is kept.
class NodeOptionsTest : public testing::Test
{
protected:
    NodeOptionsTest()
    {
        // The selected network is global, so an earlier test may have left another one.
        SelectChainParams(ChainType::MAIN);
        SetupServerArgs(args);
    }

    // Arguments are separated by blanks. Gives the error, or nothing.
    std::string Parse(const std::string& line)
    {
        std::vector<std::string> words{"program", "-datadir=" + directory.Path().string()};
        if (!line.empty()) std::ranges::copy(SplitText(line, ' '), std::back_inserter(words));
        std::vector<const char*> argv;
        // The pointers lead into the strings of the list above, which must stay unchanged until
        // the parser is done.
        for (const std::string& word : words) argv.push_back(word.c_str());
        std::string error;
        args.ParseCommandLine(static_cast<int>(argv.size()), argv.data(), error);
        return error;
    }

    void WriteFile(const std::string& name, const std::string& text) const
    {
        // The temporary stream closes at the end of the statement, so the text can be read back
        // right away.
        std::ofstream{directory.Path() / name} << text;
    }
    std::string ReadFile(const std::string& name) const
    {
        std::ostringstream contents;
        contents << std::ifstream{directory.Path() / name}.rdbuf();
        return contents.str();
    }

    const TemporaryDirectory directory;
    ArgsManager args;
    std::string messages;

private:
    // Declared after the messages and so destroyed before them, because the slot still writes
    // there while it is connected.
    const std::unique_ptr<interfaces::Handler> m_message_handler =
        common::NewSignalHandler(g_ui_signals.ConnectThreadSafeMessageBox(
            [this](const bilingual_str& message, const std::string&, uint32_t) {
                messages += message.untranslated;
                return false;
            }));
};
