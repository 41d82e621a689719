// Commands to a Tor daemon over its control port, and the replies to them.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <event2/bufferevent.h>
#include <event2/event.h>

constexpr uint16_t DEFAULT_TOR_CONTROL_PORT = 9058;

struct TorControlReply {
    int code{0}; // 250 for success
    std::vector<std::string> lines;
};

// One dialogue at a time, all on the thread that runs the event base. Replies go to the commands in their
// order.
class TorControlConnection
{
public:
    using Callback = std::function<void(TorControlConnection&)>;
    using ReplyHandler = std::function<void(TorControlConnection&, const TorControlReply&)>;

    // The event base must outlive the connection.
    explicit TorControlConnection(event_base* base) : m_base{base} {}
    TorControlConnection(const TorControlConnection&) = delete;
    TorControlConnection& operator=(const TorControlConnection&) = delete;

    // Starts an attempt; one of the callbacks tells how it ends. `target` is "host:port".
    bool Connect(const std::string& target, Callback connected, Callback disconnected);
    // Calls nobody back.
    void Disconnect();
    // False without a connection; one that is still being made will do.
    bool Command(std::string_view command, ReplyHandler handler);

private:
    static void readcb(bufferevent* buffer, void* connection);
    static void eventcb(bufferevent* buffer, short events, void* connection);

    void ReadLines();
    void AddReplyLine(std::string_view line);
    void FinishReply();

    struct FreeBufferEvent {
        void operator()(bufferevent* buffer) const { bufferevent_free(buffer); }
    };

    event_base* const m_base;
    std::unique_ptr<bufferevent, FreeBufferEvent> m_buffer;
    Callback m_connected;
    Callback m_disconnected;
    TorControlReply m_reply; // as far as it has come
    std::deque<ReplyHandler> m_reply_handlers;
};

// The first word, and what follows the blank behind it.
std::pair<std::string, std::string> SplitTorReplyLine(std::string_view line);

// Reads "KEY=value KEY="quoted value"" up to the first word without "=". Empty when the text is malformed.
std::map<std::string, std::string> ParseTorReplyMapping(std::string_view text);
