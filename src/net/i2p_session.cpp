#include "net/i2p_session.h"

#include "crypto/sha256.h"
#include "logging/logger.h"
#include "net/identity_key_file.h"
#include "system/random.h"
#include "util/base64.h"
#include "util/byte_order.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/text.h"

#include <array>
#include <chrono>
#include <stdexcept>

using tinyformat::formatString;

namespace {

constexpr std::chrono::seconds IO_WAIT{1};
constexpr std::chrono::minutes REPLY_WAIT{3}; // the router may have to build tunnels first
constexpr size_t MAX_LINE_SIZE = 65'536;

constexpr size_t DESTINATION_BASE_SIZE = 387;
constexpr size_t CERTIFICATE_SIZE_POSITION = 385;
constexpr size_t SESSION_ID_SIZE = 10;

// I2P writes Base64 with two other characters.
std::string SwapI2PBase64(std::string text)
{
    for (char& c : text) {
        switch (c) {
        case '-': c = '+'; break;
        case '+': c = '-'; break;
        case '~': c = '/'; break;
        case '/': c = '~'; break;
        }
    }
    return text;
}

std::vector<unsigned char> DecodeI2PBase64(const std::string& text)
{
    auto bytes = Base64Decode(SwapI2PBase64(text));
    if (!bytes) throw std::runtime_error(formatString("Cannot decode Base64: \"%s\"", text));
    return std::move(*bytes);
}

// As above, with an error that does not tell the key.
std::vector<unsigned char> DecodeI2PPrivateKey(const std::string& text)
{
    auto bytes = Base64Decode(SwapI2PBase64(text));
    if (!bytes) throw std::runtime_error("Cannot decode Base64 of the private key");
    return std::move(*bytes);
}

CNetAddr DestinationToAddress(std::span<const unsigned char> destination)
{
    std::array<unsigned char, Sha256Hasher::OUTPUT_SIZE> digest;
    Sha256Hasher{}.Write(destination.data(), destination.size()).Finalize(digest.data());
    const std::string name{Base32Encode(digest, /*padding=*/false) + ".b32.i2p"};
    CNetAddr address;
    if (!address.SetFromOnionOrI2PName(name)) {
        throw std::runtime_error(formatString("Cannot parse I2P address: \"%s\"", name));
    }
    return address;
}

std::string NewSessionId()
{
    std::array<unsigned char, SESSION_ID_SIZE / 2> bytes;
    FillRandomBytes(bytes);
    return BytesToHex(bytes);
}

// The bridge reports a session that is of no more use where a peer's destination should stand.
struct BrokenSession : std::runtime_error {
    using std::runtime_error::runtime_error;
};

CNetAddr ReadPeerAddress(const std::string& line)
{
    try {
        return DestinationToAddress(DecodeI2PBase64(line));
    } catch (const std::runtime_error&) {
        if (line.find("RESULT=I2P_ERROR") == line.npos) throw;
        throw BrokenSession{formatString("unexpected reply that hints the session is unusable: %s", line)};
    }
}

} // namespace

I2PSession::I2PSession(const std::filesystem::path& private_key_file, const Proxy& control_host,
                       const InterruptFlag& interrupt)
    : m_private_key_file{private_key_file}, m_control_host{control_host}, m_interrupt{interrupt}, m_transient{
                                                                                                      false}
{
}

I2PSession::I2PSession(const Proxy& control_host, const InterruptFlag& interrupt)
    : m_control_host{control_host}, m_interrupt{interrupt}, m_transient{true}
{
}

I2PSession::~I2PSession()
{
    const UniqueLock lock{m_mutex};
    Disconnect();
}

bool I2PSession::Listen(I2PConnection& connection)
{
    try {
        const UniqueLock lock{m_mutex};
        CreateIfNotCreatedAlready();
        connection.me = m_my_address;
        connection.sock = StreamAccept();
        return true;
    } catch (const std::runtime_error& error) {
        LOG_AT_LEVEL(LogCategory::I2P, LogLevel::Error, "Couldn't listen: %s\n", error.what());
        CheckControlSock();
        return false;
    }
}

bool I2PSession::Accept(I2PConnection& connection)
{
    std::string reason;
    bool is_session_broken = false;
    try {
        while (!m_interrupt.IsSet()) {
            Sock::Event occurred;
            if (!connection.sock->Wait(IO_WAIT, Sock::RECV, &occurred))
                throw std::runtime_error("wait on socket failed");
            if (occurred == 0) continue;
            const std::string line{
                connection.sock->RecvUntilTerminator('\n', IO_WAIT, m_interrupt, MAX_LINE_SIZE)};
            connection.peer = CService{ReadPeerAddress(line), I2P_SAM31_PORT};
            return true;
        }
    } catch (const BrokenSession& error) {
        reason = error.what();
        is_session_broken = true;
    } catch (const std::runtime_error& error) {
        reason = error.what();
    }

    if (m_interrupt.IsSet()) {
        LOG_DEBUG(LogCategory::I2P, "Accept was interrupted\n");
    } else {
        LOG_DEBUG(LogCategory::I2P, "Error accepting%s: %s\n",
                  is_session_broken ? " (will close the session)" : "", reason);
    }
    if (is_session_broken) {
        const UniqueLock lock{m_mutex};
        Disconnect();
    } else {
        CheckControlSock();
    }
    return false;
}

bool I2PSession::Connect(const CService& to, I2PConnection& connection, bool& proxy_error)
{
    if (to.GetPort() != I2P_SAM31_PORT) {
        LOG_DEBUG(LogCategory::I2P, "Error connecting to %s, connection refused due to arbitrary port %s\n",
                  to.ToAddrPortString(), to.GetPort());
        proxy_error = false;
        return false;
    }
    proxy_error = true;
    connection.peer = to;
    try {
        connection.sock = OpenStream(to, connection, proxy_error);
        return true;
    } catch (const std::runtime_error& error) {
        LOG_DEBUG(LogCategory::I2P, "Error connecting to %s: %s\n", to.ToAddrPortString(), error.what());
        CheckControlSock();
        return false;
    }
}

std::unique_ptr<Sock> I2PSession::OpenStream(const CService& to, I2PConnection& connection, bool& proxy_error)
{
    std::string session_id;
    std::unique_ptr<Sock> sock;
    {
        const UniqueLock lock{m_mutex};
        CreateIfNotCreatedAlready();
        session_id = m_session_id;
        connection.me = m_my_address;
        sock = Hello();
    }
    // From here on the router may take minutes, in which others connect as well.
    const Reply lookup{SendSamRequest(*sock, formatString("NAMING LOOKUP NAME=%s", to.ToAddrString()))};
    const Reply reply{SendSamRequest(
        *sock,
        formatString("STREAM CONNECT ID=%s DESTINATION=%s SILENT=false", session_id, lookup.Get("VALUE")),
        /*check_result=*/false)};
    const std::string& result = reply.Get("RESULT");
    if (result == "OK") return sock;
    if (result == "INVALID_ID") {
        const UniqueLock lock{m_mutex};
        // Another thread may have made a new session meanwhile.
        if (m_session_id == session_id) Disconnect();
        throw std::runtime_error("Invalid session id");
    }
    if (result == "CANT_REACH_PEER" || result == "TIMEOUT") proxy_error = false;
    throw std::runtime_error(formatString("\"%s\"", reply.full));
}

const std::string& I2PSession::Reply::Get(const std::string& key) const
{
    const auto entry = values.find(key);
    if (entry == values.end() || !entry->second) {
        throw std::runtime_error(
            formatString("Missing %s= in the reply to \"%s\": \"%s\"", key, request, full));
    }
    return *entry->second;
}

I2PSession::Reply I2PSession::SendSamRequest(const Sock& sock, const std::string& request,
                                             bool check_result) const
{
    constexpr std::string_view REQUEST_WITH_KEY{"SESSION CREATE"};
    sock.SendComplete(request + '\n', IO_WAIT, m_interrupt);

    Reply reply;
    reply.request = request.starts_with(REQUEST_WITH_KEY) ? "SESSION CREATE ..." : request;
    reply.full = sock.RecvUntilTerminator('\n', REPLY_WAIT, m_interrupt, MAX_LINE_SIZE);
    for (const std::string& word : SplitText(reply.full, ' ')) {
        const size_t equals = word.find('=');
        if (equals == word.npos) {
            reply.values.emplace(word, std::nullopt);
        } else {
            reply.values.emplace(word.substr(0, equals), word.substr(equals + 1));
        }
    }
    if (check_result && reply.Get("RESULT") != "OK") {
        throw std::runtime_error(
            formatString("Unexpected reply to \"%s\": \"%s\"", reply.request, reply.full));
    }
    return reply;
}

std::unique_ptr<Sock> I2PSession::Hello() const
{
    std::unique_ptr<Sock> sock{m_control_host.Connect()};
    if (!sock) throw std::runtime_error(formatString("Cannot connect to %s", m_control_host.ToString()));
    SendSamRequest(*sock, "HELLO VERSION MIN=3.1 MAX=3.1");
    return sock;
}

void I2PSession::CreateIfNotCreatedAlready()
{
    std::string error;
    if (m_control_sock && m_control_sock->IsConnected(error)) return;

    const std::string type{m_transient ? "transient" : "persistent"};
    const std::string session_id{NewSessionId()};
    LOG_DEBUG(LogCategory::I2P, "Creating %s SAM session %s with %s\n", type, session_id,
              m_control_host.ToString());
    std::unique_ptr<Sock> sock{Hello()};
    if (m_transient) {
        CreateTransient(*sock, session_id);
    } else {
        CreatePersistent(*sock, session_id);
    }
    m_my_address = CService{DestinationToAddress(OwnDestination()), I2P_SAM31_PORT};
    m_session_id = session_id;
    m_control_sock = std::move(sock);
    LOG_AT_LEVEL(LogCategory::I2P, LogLevel::Info, "%s SAM session %s created, my address=%s\n",
                 CapitalizeFirst(type), m_session_id, m_my_address.ToAddrPortString());
}

void I2PSession::CreateTransient(const Sock& sock, const std::string& session_id)
{
    const Reply reply{SendSamRequest(
        sock, formatString("SESSION CREATE STYLE=STREAM ID=%s DESTINATION=TRANSIENT SIGNATURE_TYPE=7 "
                           "i2cp.leaseSetEncType=4,0 inbound.quantity=1 outbound.quantity=1",
                           session_id))};
    m_private_key = DecodeI2PPrivateKey(reply.Get("DESTINATION"));
}

void I2PSession::CreatePersistent(const Sock& sock, const std::string& session_id)
{
    const auto key = ReadIdentityKey(m_private_key_file);
    if (!key) {
        throw std::runtime_error(
            formatString("Cannot read I2P private key from %s", QuotedPathText(m_private_key_file)));
    }
    if (key->empty()) {
        CreatePrivateKeyFile(sock);
    } else {
        m_private_key.assign(key->begin(), key->end());
    }
    SendSamRequest(sock,
                   formatString("SESSION CREATE STYLE=STREAM ID=%s DESTINATION=%s i2cp.leaseSetEncType=4,0 "
                                "inbound.quantity=3 outbound.quantity=3",
                                session_id, SwapI2PBase64(Base64Encode(m_private_key))));
}

void I2PSession::CreatePrivateKeyFile(const Sock& sock)
{
    const Reply reply{SendSamRequest(sock, "DEST GENERATE SIGNATURE_TYPE=7", /*check_result=*/false)};
    m_private_key = DecodeI2PPrivateKey(reply.Get("PRIV"));
    OwnDestination(); // throws for what is no key: it must not last
    const std::string_view key{reinterpret_cast<const char*>(m_private_key.data()), m_private_key.size()};
    if (!SaveIdentityKey(m_private_key_file, key)) {
        throw std::runtime_error(
            formatString("Cannot save I2P private key to %s", QuotedPathText(m_private_key_file)));
    }
}

std::vector<unsigned char> I2PSession::OwnDestination() const
{
    // The private key begins with the public destination, which ends in a certificate of any size.
    if (m_private_key.size() < DESTINATION_BASE_SIZE) {
        throw std::runtime_error(formatString("The private key is too short (%d < %d)", m_private_key.size(),
                                              DESTINATION_BASE_SIZE));
    }
    const uint16_t certificate_size = ReadBigEndian16(&m_private_key[CERTIFICATE_SIZE_POSITION]);
    const size_t size = DESTINATION_BASE_SIZE + certificate_size;
    if (m_private_key.size() < size) {
        throw std::runtime_error(
            formatString("Certificate length (%d) designates that the private key should be %d "
                         "bytes, but it is only %d bytes",
                         certificate_size, size, m_private_key.size()));
    }
    return {m_private_key.begin(), m_private_key.begin() + size};
}

std::unique_ptr<Sock> I2PSession::StreamAccept()
{
    std::unique_ptr<Sock> sock{Hello()};
    const Reply reply{SendSamRequest(*sock, formatString("STREAM ACCEPT ID=%s SILENT=false", m_session_id),
                                     /*check_result=*/false)};
    const std::string& result = reply.Get("RESULT");
    if (result == "OK") return sock;
    if (result == "INVALID_ID") Disconnect();
    throw std::runtime_error(formatString("\"%s\"", reply.full));
}

void I2PSession::CheckControlSock()
{
    const UniqueLock lock{m_mutex};
    std::string error;
    if (m_control_sock && !m_control_sock->IsConnected(error)) {
        LOG_DEBUG(LogCategory::I2P, "Control socket error: %s\n", error);
        Disconnect();
    }
}

void I2PSession::Disconnect()
{
    if (m_control_sock) {
        if (m_session_id.empty()) {
            LOG_AT_LEVEL(LogCategory::I2P, LogLevel::Info, "Destroying incomplete SAM session\n");
        } else {
            LOG_AT_LEVEL(LogCategory::I2P, LogLevel::Info, "Destroying SAM session %s\n", m_session_id);
        }
        m_control_sock.reset();
    }
    m_session_id.clear();
}
