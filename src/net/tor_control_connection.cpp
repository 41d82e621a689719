/*
 * Speaks the line-based Tor control protocol over a libevent bufferevent. Connect() starts the
 * attempt and eventcb() reports its outcome. Command() queues a line together with its handler;
 * readcb() leads through ReadLines() and AddReplyLine() to FinishReply(), which gives each
 * finished reply to the oldest waiting handler. Replies carry no reference to their command, so
 * this pairing rests on order alone. The two free functions at the end take reply lines apart.
 */
#include "net/tor_control_connection.h"

#include "logging/logger.h"
#include "net/name_lookup.h"
#include "util/number_parsing.h"

#include <optional>

#include <event2/buffer.h>
#include <sys/socket.h>

namespace {

// The most that may wait without a line end.
constexpr size_t MAX_LINE_LENGTH = 100'000;

// Real replies have a few lines.
constexpr size_t MAX_REPLY_LINES = 1000;

// Codes from here on tell of events that nobody asked for.
constexpr int FIRST_EVENT_CODE = 600;

constexpr size_t REPLY_PREFIX_SIZE = 4; // three digits, and a blank on a reply's last line

bool IsOctalDigit(char c) { return c >= '0' && c <= '7'; }

// One byte from up to three octal digits, as many as fit.
char ReadOctalEscape(std::string_view text, size_t& position)
{
    // A byte holds at most octal 377, so three digits fit only when the first is 0 to 3. "101"
    // gives 65, the letter A; of "400" only "40" is read, which gives a blank, and the last 0
    // remains as text.
    const size_t max_digits = text[position] <= '3' ? size_t{3} : size_t{2};
    int value = 0;
    for (size_t i = 0; i < max_digits && position < text.size() && IsOctalDigit(text[position]); ++i) {
        value = value * 8 + (text[position++] - '0');
    }
    return static_cast<char>(value);
}

// Reads on from behind an opening quote to behind the closing one. No value when that is missing.
std::optional<std::string> ReadQuotedValue(std::string_view text, size_t& position)
{
    std::string value;
    while (position < text.size()) {
        const char c = text[position++];
        if (c == '"') return value;
        if (c != '\\') {
            value += c;
            continue;
        }
        // A backslash at the very end escapes nothing, and the closing quote is missing too.
        if (position == text.size()) break;
        if (IsOctalDigit(text[position])) {
            value += ReadOctalEscape(text, position);
            continue;
        }
        const char escaped = text[position++];
        // Characters without a special meaning stand for themselves, which covers the escaped
        // quote and backslash.
        value += escaped == 'n' ? '\n' : escaped == 't' ? '\t' : escaped == 'r' ? '\r' : escaped;
    }
    return std::nullopt;
}

} // namespace

bool TorControlConnection::Connect(const std::string& target, Callback connected, Callback disconnected)
{
    Disconnect();
    // Commands of an earlier connection will never be answered on this one.
    m_reply = {};
    // A handler left over here would receive the first reply of the new connection, and every
    // later reply would go to the wrong handler.
    m_reply_handlers.clear();

    const auto service = LookupService(target, DEFAULT_TOR_CONTROL_PORT, g_name_lookup_enabled);
    if (!service) {
        LOG_INFO("tor: Failed to look up control center %s\n", target);
        return false;
    }
    sockaddr_storage address;
    socklen_t length = sizeof(address);
    if (!service->GetSockAddr(reinterpret_cast<sockaddr*>(&address), &length)) {
        LOG_INFO("tor: Error parsing socket address %s\n", target);
        return false;
    }
    // With -1, libevent creates the socket itself when connecting; BEV_OPT_CLOSE_ON_FREE makes it
    // close that socket when the bufferevent is freed.
    m_buffer.reset(bufferevent_socket_new(m_base, -1, BEV_OPT_CLOSE_ON_FREE));
    if (!m_buffer) return false;
    // The callbacks get the plain address of this object, so it must stay in place as long as the
    // bufferevent exists.
    bufferevent_setcb(m_buffer.get(), readcb, nullptr, eventcb, this);
    bufferevent_enable(m_buffer.get(), EV_READ | EV_WRITE);
    // Stored before the attempt starts, since eventcb() calls them without testing whether they
    // are set.
    m_connected = std::move(connected);
    m_disconnected = std::move(disconnected);
    if (bufferevent_socket_connect(m_buffer.get(), reinterpret_cast<sockaddr*>(&address),
                                   static_cast<int>(length)) < 0) {
        LOG_INFO("tor: Error connecting to address %s\n", target);
        return false;
    }
    return true;
}

void TorControlConnection::Disconnect() { m_buffer.reset(); }

bool TorControlConnection::Command(std::string_view command, ReplyHandler handler)
{
    if (!m_buffer) return false;
    evbuffer* const output = bufferevent_get_output(m_buffer.get());
    if (!output) return false;
    evbuffer_add(output, command.data(), command.size());
    evbuffer_add(output, "\r\n", 2);
    // One handler goes in for each command, in the order of sending. True means that the command
    // is queued, not that it has been sent.
    m_reply_handlers.push_back(std::move(handler));
    return true;
}

void TorControlConnection::readcb(bufferevent*, void* connection)
{
    static_cast<TorControlConnection*>(connection)->ReadLines();
}

void TorControlConnection::eventcb(bufferevent*, short events, void* connection)
{
    auto& self = *static_cast<TorControlConnection*>(connection);
    if (events & BEV_EVENT_CONNECTED) {
        LOG_DEBUG(LogCategory::TOR, "Successfully connected!\n");
        self.m_connected(self);
    } else if (events & (BEV_EVENT_EOF | BEV_EVENT_ERROR)) {
        if (events & BEV_EVENT_ERROR) {
            LOG_DEBUG(LogCategory::TOR, "Error connecting to Tor control socket\n");
        } else {
            LOG_DEBUG(LogCategory::TOR, "End of stream\n");
        }
        // Closed before the callback runs, so that the callback finds no buffer and Command()
        // returns false.
        self.Disconnect();
        self.m_disconnected(self);
    }
}

void TorControlConnection::ReadLines()
{
    // Tested anew for each line, because a reply handler may have called Disconnect() while lines
    // were still waiting.
    while (m_buffer) {
        evbuffer* const input = bufferevent_get_input(m_buffer.get());
        size_t length = 0;
        const std::unique_ptr<char, decltype(&free)> line{evbuffer_readln(input, &length, EVBUFFER_EOL_CRLF),
                                                          free};
        if (!line) {
            // No complete line is left, so the rest waits for more data. The limit applies only to
            // this unfinished part; complete lines have been taken out before.
            if (evbuffer_get_length(input) <= MAX_LINE_LENGTH) return;
            LOG_INFO("tor: Disconnecting because MAX_LINE_LENGTH exceeded\n");
            Disconnect();
            return;
        }
        AddReplyLine({line.get(), length});
        // FinishReply() empties m_reply, so this counts the lines of a single unfinished reply.
        if (m_reply.lines.size() > MAX_REPLY_LINES) {
            LOG_INFO("tor: Disconnecting because a reply does not end\n");
            Disconnect();
        }
    }
}

void TorControlConnection::AddReplyLine(std::string_view line)
{
    // Too short for a code and its separator, so the line is skipped.
    if (line.size() < REPLY_PREFIX_SIZE) return;
    // Each line overwrites the code, so the last one decides; a code that is no number becomes 0.
    // "250-A" followed by "250 OK" gives code 250 with the lines "A" and "OK".
    m_reply.code = ParseIntegral<int>(line.substr(0, REPLY_PREFIX_SIZE - 1)).value_or(0);
    m_reply.lines.emplace_back(line.substr(REPLY_PREFIX_SIZE));
    if (line[REPLY_PREFIX_SIZE - 1] == ' ') FinishReply();
}

void TorControlConnection::FinishReply()
{
    // Taken out before the handler runs, so that m_reply is already empty for the next reply.
    const TorControlReply reply{std::exchange(m_reply, {})};
    // Events must not use up a handler, or the reply to a pending command would go to the one
    // after it.
    if (reply.code >= FIRST_EVENT_CODE) return;
    if (m_reply_handlers.empty()) {
        LOG_DEBUG(LogCategory::TOR, "Received unexpected sync reply %i\n", reply.code);
        return;
    }
    // Moved out and removed first: the handler may send further commands, which add to the queue,
    // or clear the queue through Connect().
    const ReplyHandler handler{std::move(m_reply_handlers.front())};
    m_reply_handlers.pop_front();
    handler(*this, reply);
}

std::pair<std::string, std::string> SplitTorReplyLine(std::string_view line)
{
    const size_t blank = line.find(' ');
    // Without a blank, the whole line is the first part and the second is empty.
    if (blank == line.npos) return {std::string{line}, {}};
    return {std::string{line.substr(0, blank)}, std::string{line.substr(blank + 1)}};
}

std::map<std::string, std::string> ParseTorReplyMapping(std::string_view text)
{
    std::map<std::string, std::string> mapping;
    size_t position = 0;
    while (position < text.size()) {
        const size_t key_end = text.find_first_of("= ", position);
        // A last word without an equals sign makes the whole result empty, but one followed by a
        // blank ends the reading and keeps the pairs found so far.
        if (key_end == text.npos) return {};
        if (text[key_end] == ' ') break;
        std::string key{text.substr(position, key_end - position)};
        position = key_end + 1;

        if (position < text.size() && text[position] == '"') {
            // The position moves past the opening quote first and ends behind the closing one. If
            // that is missing, earlier pairs are dropped as well.
            auto value = ReadQuotedValue(text, ++position);
            if (!value) return {};
            mapping[std::move(key)] = std::move(*value);
        } else {
            const size_t value_end = std::min(text.find(' ', position), text.size());
            // For `A=1 B="x y"`, the first value ends at the blank and the quoted one keeps its
            // own. A repeated key keeps its last value.
            mapping[std::move(key)] = text.substr(position, value_end - position);
            position = value_end;
        }
        if (position < text.size() && text[position] == ' ') ++position;
    }
    return mapping;
}
