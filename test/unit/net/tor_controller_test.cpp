/*
 * Runs a TorControlThread against a line server on the local host that plays Tor's side of the
 * control protocol. Answer builds the replies from a few strings that a test sets before Start;
 * the test then waits for the onion service to be advertised or for a log line, and compares the
 * commands that the server received. Stop ends the thread, so a second Start shows what outlives
 * it in the key file. The parsing of replies is tested apart, without a thread.
 */
#include "net/tor_controller.h"

#include "crypto/hmac.h"
#include "kernel/chain_selection.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/reachable_networks.h"
#include "system/files.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/line_server.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// A version 3 onion name contains a checksum, so changing a letter makes it an invalid address.
const std::string SERVICE_ID{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead"};

TEST(TorReplyTest, LinesAndMappingsAreTakenApart)
{
    EXPECT_EQ(SplitTorReplyLine("AUTH METHODS=NULL"),
              (std::pair<std::string, std::string>{"AUTH", "METHODS=NULL"}));
    EXPECT_EQ(SplitTorReplyLine("OK"), (std::pair<std::string, std::string>{"OK", ""}));

    using Mapping = std::map<std::string, std::string>;
    struct Case {
        std::string text;
        Mapping mapping;
    };
    // An octal escape takes three digits only if the first is at most 3: \101 is 'A', but \4011 is
    // \40, a space, followed by "11". The explicit length 5 keeps the zero byte at the end. An
    // item with neither value nor further text, or an unclosed quote, voids the whole mapping,
    // while a bare word followed by a space merely ends it, so "A=1 B C=2" still gives A.
    for (const auto& [text, mapping] : std::vector<Case>{
             {R"(A=1 B=x=y C="p q")", {{"A", "1"}, {"B", "x=y"}, {"C", "p q"}}},
             {R"(A="\"\\\n\101\0" B="\\" C=)", {{"A", std::string{"\"\\\nA\0", 5}}, {"B", "\\"}, {"C", ""}}},
             {R"(A="\4011")", {{"A", " 11"}}},
             {R"(A=1 A=2)", {{"A", "2"}}},
             {R"(A=1 B C=2)", {{"A", "1"}}},
             {R"(A=1 B)", {}},
             {R"(A=1 B="x)", {}},
             {R"(A="x\)", {}},
         }) {
        EXPECT_EQ(ParseTorReplyMapping(text), mapping) << text;
    }
}

// Goes by sizes and not by terminators, because the messages hold nonces with zero bytes.
std::string Hmac(std::string_view key, const std::string& message)
{
    std::array<unsigned char, HmacSha256::OUTPUT_SIZE> digest;
    HmacSha256{reinterpret_cast<const unsigned char*>(key.data()), key.size()}
        .Write(reinterpret_cast<const unsigned char*>(message.data()), message.size())
        .Finalize(digest.data());
    return BytesToHex(digest);
}

// A node's controller that talks to a control port which the test plays.
class TorControllerTest : public testing::Test
{
protected:
    TorControllerTest()
    {
        std::filesystem::create_directories(m_folder);
        SelectChainParams(ChainType::REGTEST);
    }
    ~TorControllerTest() override
    {
        // The thread has to end before its folder goes, as it may still use the key file.
        Stop();
        std::filesystem::remove_all(m_folder);
    }

    void Start(const std::string& host = "127.0.0.1")
    {
        // The server's own port is used, so no fixed one has to be free. The password is handed
        // over here, which is why a test sets it before Start.
        m_thread = std::make_unique<TorControlThread>(TorController::Options{
            .control_port = host + ':' + std::to_string(m_control_port.Service().GetPort()),
            .password = m_password,
            .service_target = LocalOnionTarget(18449),
            .private_key_file = m_key_file});
    }
    void Stop() { m_thread.reset(); }

    std::string Answer(const std::string& command)
    {
        if (command.starts_with("PROTOCOLINFO")) {
            return "250-PROTOCOLINFO 1\r\n250-AUTH " + m_auth +
                   "\r\n250-VERSION Tor=\"0.4.8.9\"\r\n250 OK\r\n";
        }
        if (command.starts_with("AUTHCHALLENGE")) {
            // The hash covers the cookie, then the client's nonce, then the server's. The
            // controller computes the same from its cookie file and compares.
            return "250 AUTHCHALLENGE SERVERHASH=" +
                   Hmac("Tor safe cookie authentication server-to-controller hash",
                        m_tors_cookie + Nonces(command)) +
                   " SERVERNONCE=" + BytesToHex(SERVER_NONCE) + "\r\n";
        }
        if (command.starts_with("GETINFO")) {
            return "250-net/listeners/socks=\"[::1]:9150\" \"127.0.0.1:9150\"\r\n250 OK\r\n";
        }
        // Has to be asked before the shorter prefix below, which also matches a request for a new
        // key but answers without a PrivateKey line.
        if (command.starts_with("ADD_ONION NEW")) {
            return "250-ServiceID=" + SERVICE_ID + "\r\n250-PrivateKey=ED25519-V3:key\r\n250 OK\r\n";
        }
        if (command.starts_with("ADD_ONION")) return "250-ServiceID=" + SERVICE_ID + "\r\n250 OK\r\n";
        return "250 OK\r\n";
    }

    // The client's nonce, which ends the command, and Tor's.
    static std::string Nonces(const std::string& challenge)
    {
        const auto nonce = ParseHexBytes(challenge.substr(challenge.rfind(' ') + 1));
        return std::string{nonce.begin(), nonce.end()} +
               std::string{SERVER_NONCE.begin(), SERVER_NONCE.end()};
    }

    // Polls for about ten seconds, 1000 times 10 ms, and asks once more at the end so that a
    // change during the last sleep still counts.
    static bool WaitUntil(const std::function<bool()>& condition)
    {
        for (int i = 0; i < 1000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds{10});
        }
        return condition();
    }
    static bool WaitForAdvertisedService()
    {
        const CService service{LookupNumericService(SERVICE_ID + ".onion", 1)};
        return WaitUntil([&] { return IsOurLocalAddress(service); });
    }
    bool WaitForLog(const std::string& text) const
    {
        return WaitUntil([&] { return m_log.Text().find(text) != std::string::npos; });
    }

    static constexpr std::array<unsigned char, 32> SERVER_NONCE{1, 2, 3};

    // The process id keeps test programs that run at the same time out of each other's folder.
    const std::filesystem::path m_folder{testing::TempDir() + "tor_" + std::to_string(getpid())};
    const std::filesystem::path m_key_file{m_folder / "key"};
    std::string m_password;
    const CapturedLog m_log;
    // The server's handler reads this and the cookie without a lock, so tests change them only
    // while no controller runs.
    std::string m_auth{"METHODS=NULL"};
    std::string m_tors_cookie = std::string(32, 'c');
    std::atomic<int> m_connections_to_drop{0};
    // Declared after what the handler uses, so that it is destroyed first. An empty answer drops
    // the connection.
    LineServer m_control_port{[this](const std::string& command) -> std::optional<std::string> {
        if (m_connections_to_drop > 0) {
            --m_connections_to_drop;
            return std::nullopt;
        }
        return Answer(command);
    }};
    std::unique_ptr<TorControlThread> m_thread;
};

// The first run finds no key file, asks for a new key and stores it; the second offers the stored
// key and must not write the file again.
TEST_F(TorControllerTest, TheOnionServiceKeepsItsKey)
{
    g_reachable_networks.Remove(NET_ONION);
    Start();
    ASSERT_TRUE(WaitForAdvertisedService());
    EXPECT_THAT(m_control_port.WaitForLines(4),
                ElementsAre("PROTOCOLINFO 1", "AUTHENTICATE", "GETINFO net/listeners/socks",
                            "ADD_ONION NEW:ED25519-V3 Port=18448,127.0.0.1:18449"));
    EXPECT_EQ(ReadWholeFile(m_key_file).second, "ED25519-V3:key");
    Proxy proxy;
    ASSERT_TRUE(GetProxy(NET_ONION, proxy));
    // Of the two listeners that Answer names, the IPv4 one is taken although it comes second.
    EXPECT_EQ(proxy.ToString(), "127.0.0.1:9150");
    EXPECT_TRUE(proxy.randomize_credentials);

    Stop();
    EXPECT_TRUE(CopyLocalAddresses().empty());
    const auto written = std::filesystem::last_write_time(m_key_file);
    Start();
    ASSERT_TRUE(WaitForAdvertisedService());
    // The server counts lines over both runs: four from the first, then four more, of which the
    // last adds the service.
    EXPECT_EQ(m_control_port.WaitForLines(8).back(), "ADD_ONION ED25519-V3:key Port=18448,127.0.0.1:18449");
    EXPECT_EQ(std::filesystem::last_write_time(m_key_file), written);
}

TEST_F(TorControllerTest, ADroppedDialogueBeginsAnew)
{
    m_connections_to_drop = 1;
    Start();
    EXPECT_TRUE(WaitForAdvertisedService());
    // The dropped connection accounts for one PROTOCOLINFO; the four commands of a full dialogue
    // follow, so ADD_ONION has index 4.
    EXPECT_THAT(m_control_port.WaitForLines(5)[4], StartsWith("ADD_ONION"));
}

TEST_F(TorControllerTest, AHostWhoseNameIsNotKnownYetIsLookedUpAgain)
{
    const auto lookup = g_dns_lookup_function;
    std::atomic<bool> was_asked{false};
    g_dns_lookup_function = [&](const std::string& name, bool allow_lookup) -> std::vector<CNetAddr> {
        if (name != "tor.example") return lookup(name, allow_lookup);
        // exchange returns the old value, so only the first question gets no address.
        if (!was_asked.exchange(true)) return {};
        return lookup("127.0.0.1", allow_lookup);
    };
    Start("tor.example");
    EXPECT_TRUE(WaitForAdvertisedService());
    // The thread must be gone before the hook is put back, since it may be calling the lambda,
    // which refers to locals of this test.
    Stop();
    g_dns_lookup_function = lookup;
}

TEST_F(TorControllerTest, AKeyFileThatCannotBeReadIsLeftAlone)
{
    std::filesystem::create_directory(m_key_file); // a path that exists but gives no key
    Start();
    ASSERT_TRUE(WaitForAdvertisedService());
    EXPECT_TRUE(std::filesystem::is_directory(m_key_file));
    EXPECT_THAT(m_log.Text(), HasSubstr("tor: Cannot read the private key"));
}

// With a password set, it is used even though Tor would also accept no authentication. The quote
// inside it arrives escaped.
TEST_F(TorControllerTest, APasswordIsSentQuotedAndNeverLogged)
{
    m_password = "top\"secret";
    m_auth = "METHODS=NULL,HASHEDPASSWORD";
    Start();
    ASSERT_TRUE(WaitForAdvertisedService());
    EXPECT_EQ(m_control_port.WaitForLines(2)[1], "AUTHENTICATE \"top\\\"secret\"");
    EXPECT_EQ(m_log.Text().find("secret"), std::string::npos);
}

TEST_F(TorControllerTest, TheCookieProvesBothSidesToEachOther)
{
    const std::string cookie_file{m_folder / "cookie"};
    // The file is longer than a cookie; the expected hashes use just its first 32 bytes.
    ASSERT_TRUE(WriteWholeFile(cookie_file, m_tors_cookie + "more"));
    m_auth = "METHODS=COOKIE,SAFECOOKIE COOKIEFILE=\"" + cookie_file + '"';
    Start();
    ASSERT_TRUE(WaitForAdvertisedService());
    const auto lines = m_control_port.WaitForLines(3);
    EXPECT_THAT(lines[1], StartsWith("AUTHCHALLENGE SAFECOOKIE "));
    EXPECT_EQ(lines[2], "AUTHENTICATE " + Hmac("Tor safe cookie authentication controller-to-server hash",
                                               m_tors_cookie + Nonces(lines[1])));
    Stop();

    // Whoever does not know the cookie is not Tor.
    m_tors_cookie = std::string(32, 'x');
    // The file still holds the old cookie while the server now hashes with another, so its
    // SERVERHASH cannot match.
    Start();
    EXPECT_TRUE(WaitForLog("does not match expected ServerHash"));
    // Five commands came from the first run. The second adds PROTOCOLINFO and the challenge, which
    // makes seven.
    EXPECT_THAT(m_control_port.WaitForLines(7).back(), StartsWith("AUTHCHALLENGE"));
}

TEST_F(TorControllerTest, AReplyWithoutEndIsCutOff)
{
    // Answer puts m_auth in the middle of its reply, so these become 2000 more continuation lines
    // before the final "250 OK". The controller hangs up instead of collecting them.
    for (int i = 0; i < 2000; ++i) m_auth += "\r\n250-x";
    Start();
    EXPECT_TRUE(WaitForLog("tor: Disconnecting because a reply does not end"));
}

} // namespace
