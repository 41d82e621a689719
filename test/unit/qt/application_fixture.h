/*
 * Sets up the GUI application on regtest with a fake node, in the order the program needs:
 * options, application object, platform style, node, options model and main window. Tests then
 * call requestInitialize themselves, so they can first change how the fake node behaves.
 */
#pragma once

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "node/program_parts.h"
#include "qt/application.h"
#include "qt/main_window.h"
#include "qt/support/network_style.h"

#include <memory>

// The whole program around a fake node, without wallets, up to the point where the node starts.
class ApplicationTest : public ::testing::Test
{
protected:
    ApplicationTest()
    {
        SelectChainParams(ChainType::REGTEST);
        g_process_args.ForceOption("-disablewallet", "1");
        g_process_args.ForceOption("-printtoconsole", "0");
        UseOffscreenQt();
        application = std::make_unique<QuorvaneApplication>();
        m_network_style = NetworkStyle::Create(ChainType::REGTEST);
        application->choosePlatformStyle();
        application->attachNode(m_init);
        EXPECT_TRUE(application->loadOptionsModel(/*resetSettings=*/false));
        application->setupMainWindow(m_network_style.get());
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            if (auto* found = qobject_cast<QuorvaneGUI*>(widget)) window = found;
        }
    }

    // Valid once attachNode has made the application ask m_init for its node; before that the
    // pointer is null.
    FakeNode& node() const { return *m_init.node; }

    std::unique_ptr<QuorvaneApplication> application;
    QuorvaneGUI* window{nullptr};

private:
    struct FakeInit : interfaces::Init {
        FakeNode* node{nullptr};

        std::unique_ptr<interfaces::Node> makeNodeObject() override
        {
            auto made = std::make_unique<FakeNode>();
            // Ownership goes to the caller, and this plain pointer lets the tests reach the same
            // object. It must not be used after the caller has destroyed the node.
            node = made.get();
            return made;
        }
    };

    FakeInit m_init;
    std::unique_ptr<const NetworkStyle> m_network_style;
};
