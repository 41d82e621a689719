#include "net/tor_controller.h"

#include "crypto/hmac.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "net/identity_key_file.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/reachable_networks.h"
#include "system/files.h"
#include "system/random.h"
#include "system/thread.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/text.h"

#include <algorithm>
#include <utility>

#include <event2/thread.h>

namespace {

constexpr int REPLY_OK = 250;
constexpr int REPLY_UNRECOGNIZED = 510;

constexpr size_t COOKIE_SIZE = 32;
constexpr float FIRST_RECONNECT_DELAY = 1.0F;
constexpr float RECONNECT_DELAY_FACTOR = 1.5F;
constexpr float MAX_RECONNECT_DELAY = 600.0F; // or a Tor that was away for long would be found late

constexpr std::string_view SERVER_HASH_KEY{"Tor safe cookie authentication server-to-controller hash"};
constexpr std::string_view CLIENT_HASH_KEY{"Tor safe cookie authentication controller-to-server hash"};
constexpr std::string_view NEW_KEY{"NEW:ED25519-V3"};

// What both sides of a cookie challenge prove to each other that they know.
std::vector<unsigned char> ComputeResponse(std::string_view key, std::string_view cookie,
                                           std::span<const unsigned char> client_nonce,
                                           std::span<const unsigned char> server_nonce)
{
    const auto bytes = [](std::string_view text) {
        return reinterpret_cast<const unsigned char*>(text.data());
    };
    std::vector<unsigned char> response(HmacSha256::OUTPUT_SIZE);
    HmacSha256{bytes(key), key.size()}
        .Write(bytes(cookie), cookie.size())
        .Write(client_nonce.data(), client_nonce.size())
        .Write(server_nonce.data(), server_nonce.size())
        .Finalize(response.data());
    return response;
}

std::string WithoutQuotes(std::string text)
{
    const bool is_quoted =
        text.size() >= 2 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
    return is_quoted ? text.substr(1, text.size() - 2) : text;
}

// Tor's SOCKS listener, one on the IPv4 loopback address before others. Empty when there is none.
std::string FindSocksLocation(const std::vector<std::string>& reply_lines)
{
    constexpr std::string_view KEY{"net/listeners/socks="};
    std::string location;
    for (const std::string& line : reply_lines) {
        if (!line.starts_with(KEY)) continue;
        for (const std::string& word : SplitText(std::string_view{line}.substr(KEY.size()), ' ')) {
            const std::string candidate{WithoutQuotes(word)};
            if (candidate.empty()) continue;
            location = candidate;
            if (location.starts_with("127.0.0.1:")) break;
        }
    }
    return location;
}

// A reply line for the log, without the key that it may hold.
std::string LoggableLine(const std::string& line)
{
    constexpr std::string_view KEY{"PrivateKey="};
    const size_t start = line.find(KEY);
    if (start == line.npos) return SanitizeText(line);
    return SanitizeText(line.substr(0, start + KEY.size()));
}

} // namespace

CService LocalOnionTarget(uint16_t port)
{
    in_addr loopback;
    loopback.s_addr = htonl(INADDR_LOOPBACK);
    return {loopback, port};
}

TorController::TorController(event_base* base, Options options)
    : m_options{std::move(options)}, m_connection{base},
      m_reconnect_timer{event_new(base, -1, 0, reconnect_cb, this)}, m_reconnect_delay{FIRST_RECONNECT_DELAY}
{
    if (!m_reconnect_timer) LOG_INFO("tor: Failed to create event for reconnection: out of memory?\n");
    Connect("tor: Initiating connection to Tor control port %s failed\n");
    ReadPrivateKey();
}

TorController::~TorController()
{
    if (m_service.IsValid()) RemoveLocal(m_service);
}

void TorController::ReadPrivateKey()
{
    const std::filesystem::path& path = m_options.private_key_file;
    const auto key = ReadIdentityKey(path);
    if (!key) {
        LOG_WARNING("tor: Cannot read the private key in %s; using a new one for this run only\n",
                    PathToUtf8String(path));
        m_may_save_key = false;
    } else if (!key->empty()) {
        LOG_DEBUG(LogCategory::TOR, "Reading cached private key from %s\n", PathToUtf8String(path));
        m_private_key = *key;
        m_saved_key = *key;
    }
}

void TorController::SavePrivateKey()
{
    if (!m_may_save_key || m_private_key == m_saved_key || m_private_key == NEW_KEY) return;
    const std::filesystem::path& path = m_options.private_key_file;
    if (SaveIdentityKey(path, m_private_key)) {
        LOG_DEBUG(LogCategory::TOR, "Cached service private key to %s\n", PathToUtf8String(path));
        m_saved_key = m_private_key;
    } else {
        LOG_INFO("tor: Error writing service private key to %s\n", PathToUtf8String(path));
    }
}

void TorController::Connect(const char* failure_format)
{
    const bool is_started = m_connection.Connect(
        m_options.control_port, [this](TorControlConnection&) { connected_cb(); },
        [this](TorControlConnection&) { disconnected_cb(); });
    if (is_started) return;
    LOG_INFO(tinyformat::RuntimeFormat{failure_format}, m_options.control_port);
    disconnected_cb(); // its name may be unknown only while it starts
}

bool TorController::Send(std::string_view command, void (TorController::*handler)(const TorControlReply&))
{
    return m_connection.Command(
        command,
        [this, handler](TorControlConnection&, const TorControlReply& reply) { (this->*handler)(reply); });
}

void TorController::connected_cb()
{
    m_reconnect_delay = FIRST_RECONNECT_DELAY;
    if (!Send("PROTOCOLINFO 1", &TorController::protocolinfo_cb)) {
        LOG_INFO("tor: Error sending initial protocolinfo command\n");
    }
}

void TorController::disconnected_cb()
{
    if (m_service.IsValid()) RemoveLocal(m_service);
    m_service = {};
    LOG_DEBUG(LogCategory::TOR, "Not connected to Tor control port %s, trying to reconnect\n",
              m_options.control_port);
    if (m_reconnect_timer) {
        const timeval delay{DurationToTimeval(static_cast<int64_t>(m_reconnect_delay * 1000.0))};
        event_add(m_reconnect_timer.get(), &delay);
    }
    m_reconnect_delay = std::min(m_reconnect_delay * RECONNECT_DELAY_FACTOR, MAX_RECONNECT_DELAY);
}

void TorController::reconnect_cb(evutil_socket_t, short, void* controller)
{
    static_cast<TorController*>(controller)
        ->Connect("tor: Re-initiating connection to Tor control port %s failed\n");
}

void TorController::protocolinfo_cb(const TorControlReply& reply)
{
    if (reply.code != REPLY_OK) {
        LOG_INFO("tor: Requesting protocol info failed\n");
        return;
    }
    std::set<std::string> methods;
    std::string cookie_file;
    for (const std::string& line : reply.lines) {
        const auto [topic, rest] = SplitTorReplyLine(line);
        const auto values = ParseTorReplyMapping(rest);
        if (topic == "AUTH") {
            if (const auto value = values.find("METHODS"); value != values.end()) {
                const std::vector<std::string> names{SplitText(value->second, ',')};
                methods = {names.begin(), names.end()};
            }
            if (const auto value = values.find("COOKIEFILE"); value != values.end())
                cookie_file = value->second;
        } else if (topic == "VERSION") {
            if (const auto value = values.find("Tor"); value != values.end()) {
                LOG_DEBUG(LogCategory::TOR, "Connected to Tor version %s\n", value->second);
            }
        }
    }
    for (const std::string& method : methods) {
        LOG_DEBUG(LogCategory::TOR, "Supported authentication method: %s\n", method);
    }
    Authenticate(methods, cookie_file);
}

void TorController::Authenticate(const std::set<std::string>& methods, const std::string& cookie_file)
{
    std::string password{m_options.password};
    if (!password.empty()) {
        if (!methods.contains("HASHEDPASSWORD")) {
            LOG_INFO("tor: Password provided with -torpassword, but HASHEDPASSWORD authentication is not "
                     "available\n");
            return;
        }
        LOG_DEBUG(LogCategory::TOR, "Using HASHEDPASSWORD authentication\n");
        ReplaceAllMatches(password, "\"", "\\\"");
        Send("AUTHENTICATE \"" + password + "\"", &TorController::auth_cb);
    } else if (methods.contains("NULL")) {
        LOG_DEBUG(LogCategory::TOR, "Using NULL authentication\n");
        Send("AUTHENTICATE", &TorController::auth_cb);
    } else if (methods.contains("SAFECOOKIE")) {
        StartCookieChallenge(cookie_file);
    } else if (methods.contains("HASHEDPASSWORD")) {
        LOG_INFO("tor: The only supported authentication mechanism left is password, but no password "
                 "provided with "
                 "-torpassword\n");
    } else {
        LOG_INFO("tor: No supported authentication method\n");
    }
}

void TorController::StartCookieChallenge(const std::string& cookie_file)
{
    LOG_DEBUG(LogCategory::TOR, "Using SAFECOOKIE authentication, reading cookie authentication from %s\n",
              cookie_file);
    auto [success, cookie] = ReadWholeFile(PathFromUtf8String(cookie_file), COOKIE_SIZE);
    if (!success) {
        LOG_INFO("tor: Authentication cookie %s could not be opened (check permissions)\n", cookie_file);
        return;
    }
    if (cookie.size() != COOKIE_SIZE) {
        LOG_INFO("tor: Authentication cookie %s is not exactly %i bytes, as Tor requires\n", cookie_file,
                 COOKIE_SIZE);
        return;
    }
    m_cookie = std::move(cookie);
    FillRandomBytes(m_client_nonce);
    Send("AUTHCHALLENGE SAFECOOKIE " + BytesToHex(m_client_nonce), &TorController::authchallenge_cb);
}

void TorController::authchallenge_cb(const TorControlReply& reply)
{
    if (reply.code != REPLY_OK) {
        LOG_INFO("tor: SAFECOOKIE authentication challenge failed\n");
        return;
    }
    LOG_DEBUG(LogCategory::TOR, "SAFECOOKIE authentication challenge successful\n");
    const auto [topic, rest] = SplitTorReplyLine(reply.lines.front());
    if (topic != "AUTHCHALLENGE") {
        LOG_INFO("tor: Invalid reply to AUTHCHALLENGE\n");
        return;
    }
    auto values = ParseTorReplyMapping(rest);
    if (values.empty()) {
        LOG_INFO("tor: Error parsing AUTHCHALLENGE parameters: %s\n", SanitizeText(rest));
        return;
    }
    const std::vector<unsigned char> server_hash{ParseHexBytes(values["SERVERHASH"])};
    const std::vector<unsigned char> server_nonce{ParseHexBytes(values["SERVERNONCE"])};
    LOG_DEBUG(LogCategory::TOR, "AUTHCHALLENGE ServerHash %s ServerNonce %s\n", BytesToHex(server_hash),
              BytesToHex(server_nonce));
    if (server_nonce.size() != m_client_nonce.size()) {
        LOG_INFO("tor: ServerNonce is not 32 bytes, as Tor requires\n");
        return;
    }
    const auto expected = ComputeResponse(SERVER_HASH_KEY, m_cookie, m_client_nonce, server_nonce);
    if (server_hash != expected) {
        LOG_INFO("tor: ServerHash %s does not match expected ServerHash %s\n", BytesToHex(server_hash),
                 BytesToHex(expected));
        return;
    }
    const auto response = ComputeResponse(CLIENT_HASH_KEY, m_cookie, m_client_nonce, server_nonce);
    Send("AUTHENTICATE " + BytesToHex(response), &TorController::auth_cb);
}

void TorController::auth_cb(const TorControlReply& reply)
{
    if (reply.code != REPLY_OK) {
        LOG_INFO("tor: Authentication failed\n");
        return;
    }
    LOG_DEBUG(LogCategory::TOR, "Authentication successful\n");
    if (m_options.use_tors_proxy) {
        Send("GETINFO net/listeners/socks", &TorController::get_socks_cb);
    }
    if (m_private_key.empty()) m_private_key = NEW_KEY;
    Send(tinyformat::formatString("ADD_ONION %s Port=%i,%s", m_private_key, GetChainParams().defaultPort,
                                  m_options.service_target.ToAddrPortString()),
         &TorController::add_onion_cb);
}

void TorController::add_onion_cb(const TorControlReply& reply)
{
    if (reply.code == REPLY_UNRECOGNIZED) {
        LOG_INFO("tor: Add onion failed with unrecognized command (You probably need to upgrade Tor)\n");
        return;
    }
    if (reply.code != REPLY_OK) {
        LOG_INFO("tor: Add onion failed; error code %d\n", reply.code);
        return;
    }
    LOG_DEBUG(LogCategory::TOR, "ADD_ONION successful\n");
    for (const std::string& line : reply.lines) {
        const auto values = ParseTorReplyMapping(line);
        if (const auto value = values.find("ServiceID"); value != values.end()) m_service_id = value->second;
        if (const auto value = values.find("PrivateKey"); value != values.end())
            m_private_key = value->second;
    }
    if (m_service_id.empty()) {
        LOG_INFO("tor: Error parsing ADD_ONION parameters:\n");
        for (const std::string& line : reply.lines) LOG_INFO("    %s\n", LoggableLine(line));
        return;
    }
    m_service = LookupNumericService(m_service_id + ".onion", GetChainParams().defaultPort);
    LOG_INFO("Got tor service ID %s, advertising service %s\n", m_service_id, m_service.ToAddrPortString());
    SavePrivateKey();
    AddLocal(m_service, LOCAL_MANUAL);
}

void TorController::get_socks_cb(const TorControlReply& reply)
{
    std::string location;
    if (reply.code == REPLY_OK) {
        location = FindSocksLocation(reply.lines);
        if (location.empty()) {
            LOG_INFO("tor: Get SOCKS port command returned nothing\n");
        } else {
            LOG_DEBUG(LogCategory::TOR, "Get SOCKS port command yielded %s\n", location);
        }
    } else if (reply.code == REPLY_UNRECOGNIZED) {
        LOG_INFO("tor: Get SOCKS port command failed with unrecognized command (You probably should upgrade "
                 "Tor)\n");
    } else {
        LOG_INFO("tor: Get SOCKS port command failed; error code %d\n", reply.code);
    }

    CService proxy_address{LookupNumericService(location, DEFAULT_TOR_SOCKS_PORT)};
    if (!proxy_address.IsValid()) proxy_address = LookupNumericService("127.0.0.1", DEFAULT_TOR_SOCKS_PORT);
    LOG_DEBUG(LogCategory::TOR, "Configuring onion proxy for %s\n", proxy_address.ToAddrPortString());
    SetProxy(NET_ONION, Proxy{proxy_address, /*randomize_credentials=*/true});
    if (m_options.reach_onions) g_reachable_networks.Add(NET_ONION);
}

TorControlThread::TorControlThread(TorController::Options options)
{
    evthread_use_pthreads();
    m_base = event_base_new();
    if (!m_base) {
        LOG_INFO("tor: Unable to create event_base\n");
        return;
    }
    const auto run = [this, options = std::move(options)] {
        const TorController controller{m_base, options};
        event_base_dispatch(m_base);
    };
    m_thread = std::thread{TraceThread, "torcontrol", run};
}

TorControlThread::~TorControlThread()
{
    if (!m_base) return;
    Interrupt();
    m_thread.join();
    event_base_free(m_base);
}

void TorControlThread::Interrupt()
{
    if (!m_base || std::exchange(m_is_interrupted, true)) return;
    LOG_INFO("tor: Thread interrupt\n");
    // Breaking the loop from inside also works when it has not begun yet.
    event_base_once(
        m_base, -1, EV_TIMEOUT,
        [](evutil_socket_t, short, void* base) { event_base_loopbreak(static_cast<event_base*>(base)); },
        m_base, nullptr);
}
