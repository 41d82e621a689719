/*
 * Follows payment links from their arrival to the signal that tells of them. Links come in
 * directly through handleURIOrFile(), or as program arguments that rememberLinks() keeps and
 * handOverLinks() passes to a server already listening for the same data directory. Listen()
 * collects both signals in the fixture's lists and then reports the window as ready. Remembered
 * links belong to no server and outlast a test, so a test that leaves some behind builds one more
 * server to take them.
 */
#include "qt/payment_server.h"

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "address/address_text.h"
#include "common/args.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "qt/models/options_model.h"

#include <QLocalSocket>

#include <future>
#include <string>
#include <vector>

namespace {

class PaymentServerTest : public QtTest
{
protected:
    PaymentServerTest()
    {
        SelectChainParams(ChainType::MAIN);
        address = QString::fromStdString(DestinationToAddress(QuorvaneP2QRDestination{}));
        UseDataDirectory(folder.Path());
    }

    static void UseDataDirectory(const std::filesystem::path& path)
    {
        g_process_args.ForceOption("-datadir", path);
        // Paths are cached; without this the server would still be looked for in the earlier
        // directory.
        g_process_args.ResetCachedPaths();
    }

    void Listen(PaymentServer& server)
    {
        QObject::connect(&server, &PaymentServer::receivedPaymentRequest,
                         [this](const SendCoinsRecipient& recipient) {
                             requests.push_back(recipient.label.toStdString());
                             amounts.push_back(recipient.amount);
                         });
        QObject::connect(&server, &PaymentServer::message,
                         [this](const QString& title, const QString& message, unsigned int style) {
                             EXPECT_EQ(title, "Payment link");
                             EXPECT_EQ(style, MessageBoxStyle::ERROR);
                             messages.push_back(message.toStdString());
                         });
        // Comes after the connections: requests held back until now are delivered from here and
        // would otherwise reach no one.
        server.uiReady();
    }

    // As another program would, which is why it has a thread of its own.
    bool HandOver(std::vector<std::string> words)
    {
        // Inserted before the pointers are taken, as inserting moves the strings they would point
        // to.
        words.insert(words.begin(), "quorvane-qt");
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        PaymentServer::rememberLinks(static_cast<int>(arguments.size()), arguments.data());
        auto taken = std::async(std::launch::async, PaymentServer::handOverLinks);
        // The server answers on this thread, so events must go on being handled. Calling get() at
        // once would leave both sides waiting.
        EXPECT_TRUE(
            WaitUntil([&] { return taken.wait_for(std::chrono::seconds{0}) == std::future_status::ready; }));
        QCoreApplication::processEvents();
        return taken.get();
    }

    std::string Link(const std::string& query) const { return "quorvane:" + address.toStdString() + query; }

    const TemporaryDirectory folder;
    QString address;
    std::vector<std::string> requests;
    std::vector<CAmount> amounts;
    std::vector<std::string> messages;
};

} // namespace

TEST_F(PaymentServerTest, RefusesWhatCannotBePaid)
{
    FakeNode node;
    OptionsModel options{node, nullptr};
    PaymentServer server{nullptr, /*start_local_server=*/false};
    server.setOptionsModel(&options);
    Listen(server);
    const std::string only_links = "Only payment links that begin with quorvane: can be opened here.";
    const std::string unreadable = "This payment link cannot be read. Ask for a new one.";
    // The prefix req- marks a parameter as required, so an unknown one spoils the link. The byte
    // \xff is not UTF-8 and becomes a replacement character in the QString. An amount of
    // 0.00000001 is a single unit, as 1 stands for 100'000'000 below.
    for (const auto& [text, reason] :
         {std::pair{std::string{"/tmp/some file"}, only_links},
          std::pair{std::string{"http://x"}, only_links}, std::pair{Link("?req-foo=1"), unreadable},
          std::pair{Link("?label=a\xff"), unreadable},
          std::pair{std::string{"quorvane:X"},
                    std::string{"The address in this payment link is not valid: X"}},
          std::pair{Link("?amount=0.00000001"),
                    std::string{"The amount in this payment link, 0.00000001"}}}) {
        messages.clear();
        server.handleURIOrFile(QString::fromStdString(text));
        // Messages come from the event loop and not from within the call, which leaves time to
        // gather several links into one message.
        EXPECT_TRUE(messages.empty());
        EXPECT_TRUE(WaitUntil([&] { return !messages.empty(); }));
        EXPECT_EQ(messages.front().substr(0, reason.size()), reason) << text;
    }
    EXPECT_TRUE(requests.empty());

    server.handleURIOrFile("QUORVANE://" + address + "?amount=1&label=ok");
    EXPECT_EQ(requests, std::vector<std::string>{"ok"});
    EXPECT_EQ(amounts, std::vector<CAmount>{100'000'000});
}

TEST_F(PaymentServerTest, OneMessageTellsOfAllLinksThatCameTogether)
{
    PaymentServer server{nullptr, /*start_local_server=*/false};
    Listen(server);
    // While the first is read, too.
    QObject::connect(&server, &PaymentServer::message, [&] {
        // Connected after Listen(), so the message is already in the list when this runs: the size
        // is 1 for the first and 2 for the second, which ends the repetition.
        if (messages.size() > 1) return;
        for (int i = 0; i < 3; ++i) server.handleURIOrFile("quorvane:X");
        QCoreApplication::processEvents();
        EXPECT_EQ(messages.size(), 1U);
    });
    for (int i = 0; i < 12; ++i) server.handleURIOrFile("quorvane:X");
    EXPECT_TRUE(WaitUntil([&] { return messages.size() == 2; }));
    const std::string first = "The address in this payment link is not valid: X\n\n";
    // Twelve links make one that is named and 11 that are counted; the three that arrive during
    // the first message make one and 2.
    EXPECT_EQ(messages.front(), first + "11 more could not be opened.");
    EXPECT_EQ(messages.back(), first + "2 more could not be opened.");
}

TEST_F(PaymentServerTest, TakesLinksOfOtherProgramsOnceTheWindowIsThere)
{
    // No server listens yet, so the link stays remembered and becomes the first request once a
    // server is built.
    EXPECT_FALSE(HandOver({Link("?label=own")}));
    PaymentServer server{nullptr};
    EXPECT_TRUE(HandOver({"-regtest", Link("?label=first"), Link("?label=second")}));
    EXPECT_TRUE(requests.empty());
    Listen(server);
    EXPECT_EQ(requests, (std::vector<std::string>{"own", "first", "second"}));
    EXPECT_FALSE(HandOver({"-min"}));

    const TemporaryDirectory other;
    UseDataDirectory(other.Path());
    EXPECT_FALSE(HandOver({Link("?label=elsewhere")}));
    EXPECT_EQ(requests.size(), 3u);
    PaymentServer{nullptr, false}; // takes what is left
}

TEST_F(PaymentServerTest, TheFirstProgramKeepsTheSocket)
{
    PaymentServer first{nullptr};
    Listen(first);
    {
        // Finds the socket in use. Link b, sent after this server is gone, shows that its end
        // leaves the first one's socket in place.
        const PaymentServer second{nullptr};
        EXPECT_TRUE(HandOver({Link("?label=a")}));
    }
    EXPECT_TRUE(HandOver({Link("?label=b")}));
    EXPECT_EQ(requests, (std::vector<std::string>{"a", "b"}));
    // Too long for a hand-over: it is refused although a server listens, and stays remembered
    // until the server below takes it.
    EXPECT_FALSE(HandOver({Link("?label=" + std::string(70'000, 'x'))}));
    EXPECT_EQ(requests.size(), 2u);
    PaymentServer{nullptr, false};
}
