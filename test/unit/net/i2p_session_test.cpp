/*
 * Runs an I2PSession against a LineServer that plays the router's SAM bridge, and checks the
 * results, the key file and the log. The session's requests reach Answer on the bridge's threads,
 * where an entry of m_other_answers whose key begins the request goes before the usual reply. Each
 * test has its own bridge, log and interrupt flag, and sets special answers before the call that
 * needs them. Sessions with a key file keep one address; those without take their key from the
 * reply to SESSION CREATE.
 */
#include "net/i2p_session.h"

#include "system/files.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/line_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <string>

#include <sys/stat.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A router's bridge that accepts everything, but for the requests to which a test gives other answers.
class I2PSessionTest : public testing::Test
{
protected:
    I2PSessionTest() { std::filesystem::create_directories(m_folder); }
    ~I2PSessionTest() override { std::filesystem::remove_all(m_folder); }

    std::string Answer(const std::string& request)
    {
        for (const auto& [start, answer] : m_other_answers) {
            // The newline ends the reply, so entries are written without one. An entry with a
            // newline inside gives two lines.
            if (request.starts_with(start)) return answer + '\n';
        }
        if (request.starts_with("HELLO")) return "HELLO REPLY RESULT=OK VERSION=3.1\n";
        if (request.starts_with("DEST GENERATE")) return "DEST REPLY PUB=x PRIV=" + KEY + '\n';
        if (request.starts_with("SESSION CREATE"))
            return "SESSION STATUS RESULT=OK DESTINATION=" + KEY + '\n';
        if (request.starts_with("NAMING LOOKUP")) return "NAMING REPLY RESULT=OK NAME=x VALUE=there\n";
        return "STREAM STATUS RESULT=OK\n";
    }

    std::string Log() const { return m_log.Text(); }

    // 387 zero bytes, which say that no certificate follows.
    const std::string KEY = std::string(516, 'A');
    // The address that KEY comes to. Its 516 letters of 6 bits each make 516 * 6 / 8 = 387 bytes.
    const std::string OWN_ADDRESS{"gem7z2yovuoqqbg3sd5qzb5dhaiit6osezfdo3cbuonanzjsuzaq.b32.i2p:0"};

    const std::filesystem::path m_folder{testing::TempDir() + "i2p_" + std::to_string(getpid())};
    const std::filesystem::path m_key_file{m_folder / "i2p_private_key"};
    const CapturedLog m_log;
    std::map<std::string, std::string> m_other_answers;
    // Declared after the members that Answer reads, so it is destroyed before them and has joined
    // its threads by then.
    LineServer m_bridge{[this](const std::string& line) { return Answer(line); }};
    const Proxy m_proxy{m_bridge.Service()};
    InterruptFlag m_interrupt;
    I2PConnection m_connection;
    const CService m_peer{
        LookupNumericService("aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dypq.b32.i2p:0")};
};

TEST_F(I2PSessionTest, ThePersistentAddressComesFromTheKeyFile)
{
    for (int run = 0; run < 2; ++run) {
        // The first run finds no file, asks the bridge for a key and stores it. The second must
        // read it back, which is why DEST GENERATE may come once in both runs together.
        I2PSession session{m_key_file, m_proxy, m_interrupt};
        ASSERT_TRUE(session.Listen(m_connection));
        EXPECT_EQ(m_connection.me.ToAddrPortString(), OWN_ADDRESS);
        EXPECT_EQ(ReadWholeFile(m_key_file).second, std::string(387, '\0'));
        struct stat status;
        ASSERT_EQ(stat(m_key_file.c_str(), &status), 0);
        // The mask keeps the permission bits: nobody but the owner may read or write the private
        // key.
        EXPECT_EQ(status.st_mode & 0777, 0600U);
    }
    const auto lines = m_bridge.WaitForLines(9);
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "DEST GENERATE SIGNATURE_TYPE=7"), 1);
    EXPECT_THAT(Log(), HasSubstr("Persistent SAM session"));
}

TEST_F(I2PSessionTest, AKeyFileThatCannotBeReadIsLeftAlone)
{
    std::filesystem::create_directory(m_key_file); // a path that exists but gives no key
    I2PSession session{m_key_file, m_proxy, m_interrupt};
    // An unreadable file must end the attempt. A new key in its place would mean a new address and
    // the loss of the old one.
    EXPECT_FALSE(session.Listen(m_connection));
    EXPECT_TRUE(std::filesystem::is_directory(m_key_file));
    EXPECT_THAT(Log(), HasSubstr("Couldn't listen: Cannot read I2P private key from"));
}

TEST_F(I2PSessionTest, PrivateKeysNeverReachTheLog)
{
    // The exclamation mark is not in the base64 alphabet, so decoding fails while the key text is
    // at hand and could slip into the error message.
    m_other_answers = {{"DEST GENERATE", "DEST REPLY PUB=x PRIV=secret!"}};
    EXPECT_FALSE((I2PSession{m_key_file, m_proxy, m_interrupt}.Listen(m_connection)));
    m_other_answers = {{"SESSION CREATE", "SESSION STATUS RESULT=OK DESTINATION=secret!"}};
    EXPECT_FALSE((I2PSession{m_proxy, m_interrupt}.Listen(m_connection)));
    // Now the bridge gives a proper key but refuses the session. The failed request carries that
    // key, a long row of A, so the log may quote it only as "SESSION CREATE ...".
    m_other_answers = {{"SESSION CREATE", "SESSION STATUS RESULT=DUPLICATED_DEST"}};
    EXPECT_FALSE((I2PSession{m_key_file, m_proxy, m_interrupt}.Listen(m_connection)));
    EXPECT_THAT(Log(), AllOf(Not(HasSubstr("secret")), Not(HasSubstr("AAAA")),
                             HasSubstr("Unexpected reply to \"SESSION CREATE ...\"")));
}

TEST_F(I2PSessionTest, ConnectingTellsWhoIsToBlame)
{
    I2PSession session{m_proxy, m_interrupt};
    // Starts as true to show that Connect clears it when the failure is not the bridge's.
    bool proxy_error = true;
    EXPECT_FALSE(session.Connect(CService{m_peer, 7777}, m_connection, proxy_error));
    EXPECT_FALSE(proxy_error);
    // Zero lines are there at once, so this does not wait. A port other than 0 is refused before
    // the bridge hears of it.
    EXPECT_TRUE(m_bridge.WaitForLines(0).empty());

    ASSERT_TRUE(session.Connect(m_peer, m_connection, proxy_error));
    EXPECT_EQ(m_connection.peer, m_peer);
    // The destination must be the VALUE from the NAMING reply, not the peer's b32 name.
    EXPECT_THAT(m_bridge.WaitForLines(5).back(),
                AllOf(StartsWith("STREAM CONNECT"), HasSubstr("DESTINATION=there ")));

    struct Case {
        std::string answer;
        bool is_proxy_error;
    };
    // A peer that is out of reach or too slow says nothing against the bridge. A general I2P
    // error, or a reply without "RESULT=", does.
    for (const auto& [answer, is_proxy_error] :
         {Case{"STREAM STATUS RESULT=CANT_REACH_PEER", false}, Case{"STREAM STATUS RESULT=TIMEOUT", false},
          Case{"STREAM STATUS RESULT=I2P_ERROR", true}, Case{"STREAM STATUS RESULT", true}}) {
        m_other_answers = {{"STREAM CONNECT", answer}};
        EXPECT_FALSE(session.Connect(m_peer, m_connection, proxy_error));
        EXPECT_EQ(proxy_error, is_proxy_error) << answer;
    }
    EXPECT_THAT(Log(), HasSubstr("Missing RESULT= in the reply to \"STREAM CONNECT"));
}

TEST_F(I2PSessionTest, AcceptingWaitsForAPeersDestination)
{
    I2PSession session{m_proxy, m_interrupt};
    // Listen takes the status line and leaves the second one for Accept, which learns from it who
    // has connected. It is the same key as ours, hence the same address.
    m_other_answers = {{"STREAM ACCEPT", "STREAM STATUS RESULT=OK\n" + KEY}};
    ASSERT_TRUE(session.Listen(m_connection));
    ASSERT_TRUE(session.Accept(m_connection));
    EXPECT_EQ(m_connection.peer.ToAddrPortString(), OWN_ADDRESS);

    // A status where a destination should come hints that the session is gone, so Accept fails and
    // closes it.
    m_other_answers = {{"STREAM ACCEPT", "STREAM STATUS RESULT=OK\nSTREAM STATUS RESULT=I2P_ERROR"}};
    ASSERT_TRUE(session.Listen(m_connection));
    EXPECT_FALSE(session.Accept(m_connection));
    EXPECT_THAT(Log(),
                AllOf(HasSubstr("Error accepting (will close the session): unexpected reply that hints"),
                      HasSubstr("Destroying SAM session")));

    m_interrupt.Trigger();
    EXPECT_FALSE(session.Accept(m_connection));
    EXPECT_THAT(Log(), HasSubstr("Accept was interrupted"));
}

TEST_F(I2PSessionTest, ABrokenKeyOfTheBridgeIsNotKept)
{
    // AAAA decodes to 3 bytes, far short of the 387 that a destination needs. Were it stored, the
    // next session would read it and fail too, instead of asking for a new key as it does below.
    m_other_answers["DEST GENERATE"] = "DEST REPLY PUB=x PRIV=AAAA";
    EXPECT_FALSE((I2PSession{m_key_file, m_proxy, m_interrupt}.Listen(m_connection)));
    EXPECT_FALSE(std::filesystem::exists(m_key_file));
    m_other_answers.clear();
    EXPECT_TRUE((I2PSession{m_key_file, m_proxy, m_interrupt}.Listen(m_connection)));
}

TEST_F(I2PSessionTest, KeysMustHoldTheirWholeDestination)
{
    struct Case {
        size_t size;
        char certificate_size;
        std::string error; // empty when the key is good
    };
    // A destination takes 387 bytes and its certificate. With a certificate of 7 bytes that is
    // 394, so 390 fail and 394 pass.
    for (const auto& [size, certificate_size, error] :
         {Case{386, 0, "The private key is too short (386 < 387)"},
          Case{390, 7,
               "Certificate length (7) designates that the private key should be 394 bytes, but it is only "
               "390 "
               "bytes"},
          Case{394, 7, ""}}) {
        std::string key(size, '\0');
        key.back() = 'x';
        // Bytes 385 and 386 hold the certificate's length, high byte first. In the keys that have
        // both, the high one stays 0.
        if (size > 386) key[386] = certificate_size;
        ASSERT_TRUE(WriteWholeFile(m_key_file, key));
        EXPECT_EQ((I2PSession{m_key_file, m_proxy, m_interrupt}.Listen(m_connection)), error.empty());
        EXPECT_THAT(Log(), HasSubstr(error));
    }
}

} // namespace
