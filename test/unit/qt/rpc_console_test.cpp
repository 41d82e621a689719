/*
 * Runs the node window against a fake node whose peers, flags and RPC handler are set directly by
 * the tests. Type() sends a line through the console and waits for its end, while Find() and
 * Label() read widgets by object name. Console tests look at both sides, what the window shows and
 * what reaches node.rpc. Peer tests change node.peers and wait, as the shown window picks up the
 * new list by itself. The fixture takes the client model away from the window before its members
 * are destroyed.
 */
#include "qt/rpc_console.h"

#include "test/support/fake_node.h"
#include "test/support/fake_wallet.h"
#include "test/support/qt_test.h"

#include "kernel/chain_selection.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "rpc/protocol/request.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QScreen>
#include <QSettings>
#include <QTableView>
#include <QTextEdit>

namespace {

class NodeWindow : public QtTest
{
protected:
    NodeWindow()
    {
        SelectChainParams(ChainType::REGTEST);
        qRegisterMetaType<SyncType>("SyncType");
        qRegisterMetaType<SyncState>("SyncState");
        qRegisterMetaType<size_t>("size_t");
    }
    ~NodeWindow() override { window.setClientModel(nullptr); }

    template <typename Widget>
    Widget* Find(const char* name)
    {
        return window.findChild<Widget*>(name);
    }
    QString Label(const char* name) { return Find<QLabel>(name)->text(); }

    void Type(const QString& line)
    {
        auto* field = Find<QLineEdit>("lineEdit");
        field->setText(line);
        // The signal is raised by name in place of a key press, so the window need be neither
        // shown nor focused. The field is disabled while a command runs, and its return marks the
        // answer.
        QMetaObject::invokeMethod(field, "returnPressed");
        EXPECT_TRUE(WaitUntil([&] { return field->isEnabled(); }));
    }
    bool ConsoleShows(const QString& text)
    {
        return Find<QTextEdit>("messagesWidget")->toPlainText().contains(text);
    }

    interfaces::PeerStatistics Peer(NodeId id, const std::string& address)
    {
        interfaces::PeerStatistics peer;
        peer.connection.m_id = id;
        peer.connection.m_addr_name = address;
        // Nothing is looked up, so the address has to be numeric. The 0 is the port for a text
        // that brings none.
        peer.connection.m_addr = CAddress{*LookupService(address, 0, /*allow_lookup=*/false), NODE_NONE};
        return peer;
    }

    FakeNode node;
    OptionsModel options{node, nullptr};
    ClientModel client{node, &options};
    std::unique_ptr<const PlatformStyle> style{PlatformStyle::Create("other")};
    RPCConsole window{node, style.get(), nullptr};
};

} // namespace

TEST_F(NodeWindow, ShowsFactsOnceThereIsANode)
{
    EXPECT_EQ(Label("numberOfBlocks"), "N/A");
    EXPECT_FALSE(Find<QLineEdit>("lineEdit")->isEnabled());

    node.inbound = 2;
    // The first number of a pair ranks the address, the second is its port: the address with 4 is
    // listed before the one with 1.
    node.local_addresses[*LookupHostFirst("1.2.3.4", false)] = {1, 10};
    node.local_addresses[*LookupHostFirst("5.6.7.8", false)] = {4, 20};
    window.setClientModel(&client, 2'000'000);
    EXPECT_EQ(Label("numberOfBlocks"), QString::fromUtf8("2\u2009000\u2009000"));
    EXPECT_EQ(Label("localAddresses"), "5.6.7.8:20\n1.2.3.4:10");
    EXPECT_EQ(Label("numberOfConnections"), "2 (In: 2 / Out: 0)");
    // The window is not shown here, so isVisible() would be false in either case; isHidden() tells
    // of the label itself.
    EXPECT_TRUE(Find<QLabel>("label_alerts")->isHidden());

    node.setNetworkActive(false);
    node.warnings = UntranslatedString("Look out");
    node.on_alert();
    EXPECT_EQ(Label("numberOfConnections"), "2 (In: 2 / Out: 0) (Network activity disabled)");
    EXPECT_FALSE(Find<QLabel>("label_alerts")->isHidden());
}

TEST_F(NodeWindow, OpensOnTheScreenWholeWithLargeLetters)
{
    QSettings{}.clear();
    QFont large = QApplication::font();
    large.setPointSizeF(large.pointSizeF() * 1.2);
    QApplication::setFont(large);
    // The fixture's window was built before the letters grew, hence a second one.
    RPCConsole first{node, style.get(), nullptr};
    first.show();
    EXPECT_TRUE(QApplication::primaryScreen()->availableGeometry().contains(first.geometry()));
}

TEST_F(NodeWindow, AnswersAreShownAsTheyAre)
{
    window.setClientModel(&client);
    node.rpc = [](const std::string& method, const UniValue& arguments, const std::string&) -> UniValue {
        if (method == "getblockhash") return "<b>" + arguments.Write() + "</b>";
        throw JSONRPCErrorObject(-32601, "Method not found");
    };
    Type("getblockhash 0");
    // Read as markup, the tags would vanish from the plain text. Finding them shows that answers
    // are escaped.
    EXPECT_TRUE(ConsoleShows("<b>[0]</b>"));
    Type("nosuch");
    EXPECT_TRUE(ConsoleShows("Method not found (code -32601)"));
    Type("importmulti [secret");
    Type("walletpassphrase 'secret 60");
    EXPECT_FALSE(ConsoleShows("secret"));
    EXPECT_TRUE(ConsoleShows("A quotation mark is missing."));
}

TEST_F(NodeWindow, NoSecretStaysBehind)
{
    // Answers what is asked while the model is being set, with rows of method, position and
    // argument name. The handler that takes its place below stands for the node that gets the
    // typed commands.
    node.rpc = [](auto&, auto&, auto&) {
        return *UniValue::Parse(
            R"([["encryptwallet", 0, "passphrase", true], ["getblockhash", 0, "height", false]])");
    };
    window.setClientModel(&client);
    std::vector<std::string> called;
    node.rpc_commands = {"encryptwallet", "getblockhash"};
    node.rpc = [&](const std::string& method, const UniValue& arguments, const std::string&) -> UniValue {
        called.push_back(method + arguments.Write());
        // The error repeats the argument, so the console has to hide the secret in the node's
        // answers as well.
        throw JSONRPCErrorObject(-1, "Refused: '" + arguments[size_t{0}].get_str() + "'");
    };
    const auto press = [&](int key) {
        PressKey(*Find<QLineEdit>("lineEdit"), key);
        return Find<QLineEdit>("lineEdit")->text();
    };
    // Key Up brings back the command without its arguments. The last line has no command: it is
    // shown as a placeholder and not kept, so Key Up still finds the line before it.
    const struct {
        QString line;
        QString shown;
        QString called_back;
    } cases[]{
        {"encryptwallet my-secret", "> encryptwallet (…)", "encryptwallet "},
        {"\r\nencryptwallet\u00a0'my-secret'\n", "> encryptwallet (…)", "encryptwallet "},
        {"encryptwalet my-secret", "> encryptwalet (…)", "encryptwalet "},
        {"encryptwallet 'my-secret", "> encryptwallet (…)", "encryptwallet "},
        {"KwDiBf89QgGbjEhKnhXJuH7LrciVrZi3qYjgd9M7rFU73sVHnoWn", "> (…)", "encryptwallet "},
    };
    for (const auto& test : cases) {
        Type(test.line);
        EXPECT_TRUE(ConsoleShows(test.shown)) << test.line.toStdString();
        EXPECT_FALSE(ConsoleShows("my-secret")) << test.line.toStdString();
        EXPECT_EQ(press(Qt::Key_Up), test.called_back);
        window.clear();
    }
    // Four of the five lines reach the node; the one with the open quotation mark is not sent.
    EXPECT_EQ(called.size(), 4U);

    // The placeholder is no passphrase, and what follows a line break no second one.
    called.clear();
    Type("encryptwallet (…)");
    // Breaks at the ends were cut off above, but one in the middle stops the whole line: not even
    // getblockhash 1 is sent.
    Type("getblockhash 1\nencryptwallet my-secret");
    EXPECT_FALSE(ConsoleShows("my-secret"));
    EXPECT_TRUE(called.empty());
}

TEST_F(NodeWindow, OlderLinesGiveWayToTheOneBegun)
{
    node.rpc_commands = {"getblockcount"};
    window.setClientModel(&client);
    Type("getblockcount");
    auto* field = Find<QLineEdit>("lineEdit");
    // The unfinished text is put aside on Key Up and comes back with Key Down.
    field->setText("getbl");
    for (const auto& [key, text] : {std::pair{Qt::Key_Up, "getblockcount"}, {Qt::Key_Down, "getbl"}}) {
        PressKey(*field, key);
        EXPECT_EQ(field->text(), text);
    }
}

TEST_F(NodeWindow, CommandsGoToTheChosenWalletOnly)
{
    window.setClientModel(&client);
    std::string uri;
    node.rpc = [&](auto&, auto&, const std::string& to) {
        uri = to;
        return UniValue{};
    };
    const auto make_wallet = [&](const std::string& name) {
        auto wallet = std::make_unique<FakeWallet>();
        wallet->name = name;
        return std::make_unique<WalletModel>(std::move(wallet), client, style.get(), nullptr);
    };
    const auto first = make_wallet("a b");
    const auto second = make_wallet("second");
    window.addWallet(first.get());
    window.addWallet(second.get());
    // The wallet added first stays chosen when the second comes. The space in its name is encoded
    // for the path.
    Type("getbalance");
    EXPECT_EQ(uri, "/wallet/a%20b");

    // The choice does not pass to the second wallet, or a command could reach a wallet that the
    // user did not pick.
    window.removeWallet(first.get());
    EXPECT_TRUE(ConsoleShows("Commands now name no wallet."));
    Type("getbalance");
    EXPECT_EQ(uri, "");
    // The wallet models are locals and go before the window does, so it has to let go of the last
    // one here.
    window.removeWallet(second.get());
}

TEST_F(NodeWindow, DetailsFollowTheirPeerUntilItLeaves)
{
    node.peers = {Peer(1, "1.1.1.1:1"), Peer(2, "2.2.2.2:2")};
    window.setClientModel(&client);
    window.setTabFocus(RPCConsole::PEERS);
    window.show();
    auto* table = Find<QTableView>("peerWidget");
    table->selectRow(1);
    EXPECT_TRUE(WaitUntil([&] { return Label("peerHeading") == "2.2.2.2:2"; }));
    EXPECT_EQ(Label("peerHeight"), "N/A");

    // Sorting can move the selected peer to another row, and peer 1 stays in the table when peer 2
    // has left. The details must follow their peer and not pass to whoever takes its row.
    table->sortByColumn(0, Qt::DescendingOrder);
    node.peers = {Peer(1, "1.1.1.1:1")};
    EXPECT_TRUE(WaitUntil([&] { return Label("peerHeading") == "This peer is gone."; }));
}

TEST_F(NodeWindow, ABanCoversAllConnectionsOfTheAddress)
{
    node.peers = {Peer(1, "1.1.1.1:1"), Peer(2, "2.2.2.2:2"), Peer(3, "1.1.1.1:3")};
    window.setClientModel(&client);
    window.setTabFocus(RPCConsole::PEERS);
    window.show();
    Find<QTableView>("peerWidget")->selectRow(0);
    // Returns with a question still open; nothing is banned until it is accepted. One ban then
    // covers peers 1 and 3, which share an address on different ports, and both are disconnected.
    window.banSelectedNode(3'600);
    auto* box = window.findChild<QMessageBox*>();
    ASSERT_TRUE(box);
    EXPECT_TRUE(node.bans.empty());
    for (QAbstractButton* button : box->buttons()) {
        if (box->buttonRole(button) == QMessageBox::AcceptRole) button->click();
    }
    EXPECT_TRUE(WaitUntil([&] { return node.disconnected.size() == 2; }));
    EXPECT_EQ(node.disconnected, (std::vector<NodeId>{1, 3}));
    EXPECT_EQ(node.bans.size(), 1U);
}
