/*
 * Follows options through their two stores: the node's settings, which FakeNode keeps in a map,
 * and QSettings for what concerns the windows. A test prepares a store, calls Load(), changes
 * options through the model and then looks at the store, the value or the need for a restart.
 * Loading again shows what was really kept. QSettings is shared by the whole process, so the
 * fixture names its place and empties it before each test.
 */
#include "qt/models/options_model.h"

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "qt/support/autostart.h"

#include <QSettings>

namespace {

class OptionsModelTest : public QtTest
{
protected:
    OptionsModelTest()
    {
        qRegisterMetaType<QuorvaneUnit>("QuorvaneUnit");
        // QSettings can write and read back a custom type only with its stream operators
        // registered.
        qRegisterMetaTypeStreamOperators<QuorvaneUnit>("QuorvaneUnit");
        QCoreApplication::setOrganizationName("Quorvane");
        QCoreApplication::setApplicationName("Quorvane-Qt-regtest");
        QSettings{}.clear();
    }

    bool Load()
    {
        // Cleared so that a message from an earlier load is not taken for a new one.
        m_error = {};
        return m_options.LoadSettings(m_error);
    }

    FakeNode m_node;
    OptionsModel m_options{m_node, nullptr};
    bilingual_str m_error;
};

} // namespace

TEST_F(OptionsModelTest, PruningIsCountedInGigabytes)
{
    // The store counts in MiB, the option in units of 1000000000 bytes, rounded up: 953 MiB is
    // just under 1 GB, 954 MiB just over and so shown as 2. A stored 1 shows as 0, the same as no
    // pruning.
    for (const auto& [stored, shown] : {std::pair{953, 1}, {954, 2}, {1907, 2}, {1, 0}, {0, 0}}) {
        m_node.settings["prune"] = UniValue{stored};
        ASSERT_TRUE(Load());
        EXPECT_EQ(m_options.value(OptionsModel::PruneSizeGB), shown) << stored;
    }
    // The way back rounds down: 2 GB is 1907.3 MiB, stored as 1907, which shows as 2 again.
    // Likewise 3 GB becomes 2861.
    EXPECT_TRUE(m_options.setValue(OptionsModel::PruneSizeGB, 2));
    EXPECT_EQ(m_node.settings["prune"], UniValue{1907});

    // Nobody has to start anew for what the first start asked.
    ASSERT_TRUE(Load());
    // Zero does not erase the target that is already stored.
    m_options.setPruneTargetGB(0);
    EXPECT_EQ(m_node.settings["prune"], UniValue{1907});
    m_options.setPruneTargetGB(3);
    EXPECT_EQ(m_node.settings["prune"], UniValue{2861});
    EXPECT_FALSE(m_options.needsRestart());
}

TEST_F(OptionsModelTest, SettingsOfAWrongTypeAreNamed)
{
    // A number written as text is accepted, but a number where a boolean belongs makes the load
    // fail and name the setting.
    m_node.settings["dbcache"] = UniValue{"600"};
    ASSERT_TRUE(Load());
    EXPECT_EQ(m_options.value(OptionsModel::DatabaseCache), 600);

    m_node.settings["server"] = UniValue{1};
    EXPECT_FALSE(Load());
    EXPECT_NE(m_error.translated.find("Could not read setting \"server\", "), std::string::npos);

    m_node.settings.clear();
    // Unlike the node's settings, odd values in QSettings do not stop the load. A plain number in
    // place of a stored unit gives QUORV.
    QSettings{}.setValue("ShowTrayIcon", "what");
    QSettings{}.setValue("DisplayQuorvaneUnit", 2);
    ASSERT_TRUE(Load());
    EXPECT_TRUE(m_options.showTrayIcon());
    EXPECT_EQ(m_options.displayUnit(), QuorvaneUnit::QUORV);
}

TEST_F(OptionsModelTest, ProxiesAreSwitchedOffEachInItsWay)
{
    m_node.settings = {{"proxy", UniValue{"127.0.0.1:9050"}}, {"onion", UniValue{"[::1]:9050"}}};
    ASSERT_TRUE(Load());
    EXPECT_TRUE(m_options.setValue(OptionsModel::Proxy, QString()));
    EXPECT_TRUE(m_options.setValue(OptionsModel::TorProxy, QString()));
    // Switching off leaves an explicit false for "proxy", whereas the "onion" entry is removed.
    // After a reload the false reads as an empty address.
    EXPECT_EQ(m_node.settings, (std::map<std::string, UniValue>{{"proxy", UniValue{false}}}));
    ASSERT_TRUE(Load());
    EXPECT_EQ(m_options.value(OptionsModel::Proxy), QString());
}

TEST_F(OptionsModelTest, ARestartIsNeededUntilTheOldValueIsBack)
{
    ASSERT_TRUE(Load());
    m_options.setValue(OptionsModel::MinimizeToTray, true);
    EXPECT_FALSE(m_options.needsRestart());
    // The need for a restart comes from comparing with the loaded value, not from the mere fact of
    // a change, so setting it back clears it.
    m_options.setValue(OptionsModel::AcceptIncoming, false);
    EXPECT_TRUE(m_options.needsRestart());
    m_options.setValue(OptionsModel::AcceptIncoming, true);
    EXPECT_FALSE(m_options.needsRestart());
}

TEST_F(OptionsModelTest, WhatCannotBeSavedStaysAsItWas)
{
    ASSERT_TRUE(Load());
    m_node.can_save_settings = false;
    EXPECT_FALSE(m_options.setValue(OptionsModel::RpcServer, true));
    EXPECT_EQ(m_options.value(OptionsModel::RpcServer), false);
    // This option does not depend on the node's store, so it can still be changed while that
    // refuses to save.
    EXPECT_TRUE(m_options.setValue(OptionsModel::MaskValues, true));
    EXPECT_TRUE(m_options.maskValues());
}

TEST_F(OptionsModelTest, SettingsOfTheWindowsAreSavedOrReported)
{
    // Nothing can be created below /dev/null, so writing fails. setValue() reports that, but the
    // new value still holds for the running program.
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, "/dev/null/nowhere");
    ASSERT_TRUE(Load());
    EXPECT_FALSE(m_options.setValue(OptionsModel::MinimizeOnClose, true));
    EXPECT_TRUE(m_options.minimizeOnClose());
    // The path applies to the whole process and would spoil later tests if left as it is.
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope,
                       qEnvironmentVariable("XDG_CONFIG_HOME"));
}

TEST_F(OptionsModelTest, AProxyOfTheConfigurationFileIsNotSwitchedOff)
{
    struct : FakeNode {
        // Acts as a configuration file beneath the stored settings: its address appears whenever
        // no "onion" entry is stored.
        UniValue getPersistentSetting(const std::string& name) override
        {
            const UniValue stored = FakeNode::getPersistentSetting(name);
            return name == "onion" && stored.IsNull() ? UniValue{"127.0.0.1:9050"} : stored;
        }
    } node;
    OptionsModel options{node, nullptr};
    ASSERT_TRUE(options.LoadSettings(m_error));
    // Switching off removes the stored entry, which uncovers the address from the file. The call
    // therefore returns false, whether the user's address was the same or another.
    for (const char* address : {"127.0.0.1:9050", "127.0.0.1:9150"}) {
        EXPECT_TRUE(options.setValue(OptionsModel::TorProxy, address));
        EXPECT_FALSE(options.setValue(OptionsModel::TorProxy, QString()));
        EXPECT_EQ(options.value(OptionsModel::TorProxy), "127.0.0.1:9050");
    }
}

TEST_F(OptionsModelTest, AUnitIsAnnouncedOnceAndKept)
{
    ASSERT_TRUE(Load());
    int changes = 0;
    QObject::connect(&m_options, &OptionsModel::displayUnitChanged, [&] { ++changes; });
    m_options.setDisplayUnit(QVariant::fromValue(QuorvaneUnit::uQUORV));
    m_options.setDisplayUnit(QVariant::fromValue(QuorvaneUnit::uQUORV));
    EXPECT_EQ(changes, 1);
    ASSERT_TRUE(Load());
    EXPECT_EQ(m_options.displayUnit(), QuorvaneUnit::uQUORV);
}

TEST_F(OptionsModelTest, TheCommandLineIsSeenToDecide)
{
    m_node.command_line = {{"proxy", UniValue{"127.0.0.1"}}, {"dbcache", UniValue{"500"}}};
    ASSERT_TRUE(Load());
    EXPECT_TRUE(m_options.isOverridden(OptionsModel::Proxy));
    EXPECT_FALSE(m_options.isOverridden(OptionsModel::TorProxy));
    // The names come in alphabetical order, not in the order written above.
    EXPECT_EQ(m_options.overridingOptions(), (QStringList{"-dbcache", "-proxy"}));
}

TEST_F(OptionsModelTest, AResetKeepsWalletsAndPruning)
{
    const UniValue wallets{std::vector<UniValue>{"a", "b"}};
    m_node.settings = {{"wallet", wallets}, {"prune", UniValue{1907}}, {"server", UniValue{true}}};
    ASSERT_TRUE(Load());
    m_options.setValue(OptionsModel::CoinControl, true);
    m_options.setValue(OptionsModel::StartAtLogin, true);
    // Written past the model, to show that a reset spares entries that are not options while
    // CoinControl disappears.
    QSettings{}.setValue("MainWindowGeometry", "here");

    m_options.ResetSettings();
    EXPECT_EQ(m_node.settings,
              (std::map<std::string, UniValue>{{"wallet", wallets}, {"prune", UniValue{1907}}}));
    EXPECT_EQ(QSettings{}.allKeys(), QStringList{"MainWindowGeometry"});
    // StartAtLogin was switched on above, so the reset has to undo an effect outside both stores.
    EXPECT_FALSE(GUIUtil::StartsWithSystem());
    // The first settings that a start reads are those of the main network.
    EXPECT_TRUE((QSettings{"Quorvane", "Quorvane-Qt"}.value("fReset").toBool()));
}
