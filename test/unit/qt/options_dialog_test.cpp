/*
 * Operates the options dialog through its named widgets against a fake node and checks what ends
 * up in the node's settings and in QSettings. A test fills node.settings, node.command_line or the
 * process arguments, then calls Open(), which loads the options model and builds a fresh dialog;
 * Find() and Press() then stand for the user. Arguments or settings changed afterwards call for
 * another Open(). The process arguments are shared by the whole program, so a test that forces one
 * takes it out again.
 */
#include "qt/options_dialog.h"

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "common/args.h"
#include "qt/models/client_model.h"
#include "qt/support/validated_line_edit.h"

#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QSettings>
#include <QSpinBox>
#include <QTabWidget>

namespace {

class OptionsDialogTest : public QtTest
{
protected:
    OptionsDialogTest()
    {
        qRegisterMetaType<QuorvaneUnit>("QuorvaneUnit");
        qRegisterMetaTypeStreamOperators<QuorvaneUnit>("QuorvaneUnit");
        // A QSettings built without arguments takes its place from the organization name, so the
        // name comes first. Clearing removes what an earlier test stored.
        QCoreApplication::setOrganizationName("Quorvane");
        QSettings{}.clear();
    }

    void Open(bool enable_wallet = true)
    {
        bilingual_str error;
        ASSERT_TRUE(options.LoadSettings(error));
        // On a second call the new dialog is built before the assignment deletes the old one.
        dialog = std::make_unique<OptionsDialog>(&window, enable_wallet);
        dialog->setClientModel(&client);
        dialog->setModel(&options);
        dialog->show();
    }
    template <typename Widget>
    Widget* Find(const char* name)
    {
        return dialog->findChild<Widget*>(name);
    }
    void Press(const char* button) { Find<QPushButton>(button)->click(); }

    // The dialog is declared last and so destroyed first, before the window it was given as parent
    // and the models it uses.
    FakeNode node;
    OptionsModel options{node, nullptr};
    ClientModel client{node, &options};
    QWidget window; // owns the notices that stay behind
    std::unique_ptr<OptionsDialog> dialog;
};

} // namespace

TEST_F(OptionsDialogTest, NothingChangesWithoutAChange)
{
    // The dialog itself would write a proxy with its port and the cache size as a number. That
    // these forms survive shows that OK stores changes, not the contents of the fields.
    node.settings = {
        {"proxy", UniValue{"tor-gateway"}}, {"prune", UniValue{1}}, {"dbcache", UniValue{"600"}}};
    const auto before = node.settings;
    Open();
    EXPECT_EQ(Find<QLabel>("statusLabel")->text(), "");
    Press("okButton");
    EXPECT_FALSE(dialog->isVisible());
    EXPECT_EQ(node.settings, before);
    EXPECT_TRUE(QSettings{}.allKeys().isEmpty());
}

TEST_F(OptionsDialogTest, ChangesAreStoredWithOkAlone)
{
    // Cancel comes first: had it stored pruning, the click in the second round would switch it off
    // again and the last check would miss it.
    for (const bool accept : {false, true}) {
        Open();
        Find<QCheckBox>("prune")->click();
        Find<QCheckBox>("coinControlFeatures")->click();
        Find<QSpinBox>("databaseCache")->setValue(1'000);
        EXPECT_NE(Find<QLabel>("statusLabel")->text(), "");
        Press(accept ? "okButton" : "cancelButton");
        EXPECT_FALSE(dialog->isVisible());
        EXPECT_EQ(options.coinControlFeatures(), accept);
    }
    // The test enters no prune size; 1'907 is what the dialog offers by itself. The coin control
    // choice is absent because it is not kept among the node's settings.
    EXPECT_EQ(node.settings,
              (std::map<std::string, UniValue>{{"prune", UniValue{1'907}}, {"dbcache", UniValue{1'000}}}));
}

TEST_F(OptionsDialogTest, WhoStopsPruningHearsWhatItCosts)
{
    node.settings = {{"prune", UniValue{1'907}}};
    Open();
    Find<QCheckBox>("prune")->click();
    Press("okButton");
    EXPECT_TRUE(window.findChild<QMessageBox*>()->text().contains("have to be downloaded again"));
}

TEST_F(OptionsDialogTest, AProxyIsANumericAddress)
{
    Open();
    Find<QCheckBox>("connectSocks")->click();
    auto* address = Find<QValidatedLineEdit>("proxyIp");
    EXPECT_EQ(address->text(), "127.0.0.1");
    for (const auto& [text, valid] :
         {std::pair{"::1", true}, {"localhost", false}, {"1.2.3", false}, {"", false}, {"10.0.0.1", true}}) {
        address->setText(text);
        EXPECT_EQ(Find<QPushButton>("okButton")->isEnabled(), valid) << text;
    }
    // Brackets keep the colons of an IPv6 address apart from the one before the port. The port was
    // not entered; 9050 is what the dialog offers.
    address->setText("::1");
    Press("okButton");
    EXPECT_EQ(node.settings["proxy"], UniValue{"[::1]:9050"});
}

TEST_F(OptionsDialogTest, TheCommandLineLocksItsOptions)
{
    node.command_line = {{"dbcache", UniValue{"500"}}, {"proxy", UniValue{"1.2.3.4"}}};
    node.settings["proxy"] = UniValue{"1.2.3.4:5"};
    // Locks the two prune fields, as an index of all transactions does not go with deleted blocks.
    // The label leaves them out, since the command line does not name them.
    node.settings["txindex"] = UniValue{true};
    Open();
    for (const char* name : {"databaseCache", "connectSocks", "proxyIp", "prune", "pruneSize"}) {
        EXPECT_FALSE(Find<QWidget>(name)->isEnabled()) << name;
    }
    EXPECT_EQ(Find<QLabel>("overriddenByCommandLineLabel")->text(), "-dbcache, -proxy");
}

TEST_F(OptionsDialogTest, NothingIsOfferedThatKeepsTheNodeFromStarting)
{
    // Forced options are kept under their name without the dash and outlast the test, hence the
    // erasing after each case.
    g_process_args.ForceOption("-bind", "1.2.3.4");
    Open();
    EXPECT_FALSE(Find<QCheckBox>("allowIncoming")->isEnabled());
    EXPECT_EQ(Find<QCheckBox>("allowIncoming")->toolTip(), "Incoming connections are needed by: -bind");
    g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("bind"); });

    g_process_args.ForceOption("-txindex", "1");
    Open();
    EXPECT_FALSE(Find<QCheckBox>("prune")->isEnabled());
    g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("txindex"); });

    g_process_args.ForceOption("-onlynet", "onion");
    node.settings["proxy"] = UniValue{"127.0.0.1:9050"};
    Open();
    // The stored proxy had ticked this box, so the click removes the proxy. With onion as the sole
    // network, Tor must then be reached some other way: through incoming connections or, once
    // these are off as well, through a proxy for Tor alone.
    Find<QCheckBox>("connectSocks")->click();
    EXPECT_TRUE(Find<QPushButton>("okButton")->isEnabled()); // incoming connections bring Tor's own proxy
    Find<QCheckBox>("allowIncoming")->click();
    EXPECT_FALSE(Find<QPushButton>("okButton")->isEnabled());
    Find<QCheckBox>("connectSocksTor")->click();
    EXPECT_TRUE(Find<QPushButton>("okButton")->isEnabled());

    // What the proxy has switched off in this run comes back without it.
    g_process_args.ForceOption("-listenonion", "0");
    Open();
    Find<QCheckBox>("connectSocks")->click();
    EXPECT_TRUE(Find<QPushButton>("okButton")->isEnabled());
    g_process_args.WithSettings([](common::SettingsLayers& layers) {
        layers.forced.erase("onlynet");
        layers.forced.erase("listenonion");
        layers.command_line["listenonion"] = {UniValue{"1"}};
    });

    // A proxy would end incoming connections.
    node.settings.erase("proxy");
    // With -listenonion=1 on the command line, neither a proxy nor the end of incoming connections
    // may be chosen, so both boxes are locked.
    Open();
    EXPECT_FALSE(Find<QCheckBox>("connectSocks")->isEnabled());
    EXPECT_FALSE(Find<QCheckBox>("allowIncoming")->isEnabled());
    g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.command_line.clear(); });
}

TEST_F(OptionsDialogTest, TellsWhatCouldNotBeSaved)
{
    Open();
    // Set after Open(), so that the failure comes with OK.
    node.can_save_settings = false;
    Find<QCheckBox>("enableServer")->click();
    AnswerNextBox(QMessageBox::Ok, [](const QMessageBox& box) {
        EXPECT_EQ(box.text(), "Some settings could not be saved: Enable RPC server");
    });
    Press("okButton");
    EXPECT_TRUE(WaitUntil([] {
        return !QApplication::activeModalWidget() ||
               !qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    }));
    EXPECT_TRUE(dialog->isVisible());
}

TEST_F(OptionsDialogTest, PagesAreFoundWithAndWithoutWallets)
{
    for (const bool enable_wallet : {false, true}) {
        Open(enable_wallet);
        dialog->setCurrentTab(OptionsDialog::TAB_NETWORK);
        // Compared by object name, since the position of a page may differ with and without
        // wallets.
        EXPECT_EQ(Find<QTabWidget>("tabWidget")->currentWidget()->objectName(), "tabNetwork");
    }
}
