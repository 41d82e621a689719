// The HTTP server that carries JSON-RPC and REST.
//
// One thread reads and writes all connections; worker threads run the handlers.
#pragma once

#include "net/network_address.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class HTTPConnections;
class ShutdownSignal;
struct event;
struct event_base;
struct evhttp_request;

inline constexpr int DEFAULT_HTTP_WORKER_THREADS = 16;
inline constexpr int DEFAULT_HTTP_WORK_QUEUE_DEPTH = 64;
inline constexpr int DEFAULT_HTTP_SERVER_TIMEOUT = 30; // seconds

enum class HTTPMethod { Unknown, Get, Post, Head, Put };

std::string_view HTTPMethodName(HTTPMethod method);

// A request that waits for its one reply. Destroyed without one, it answers with status 500.
//
// One thread uses it at a time. After WriteReply nothing but the destructor may be called.
class HTTPRequest
{
public:
    // On the server's own thread. While the signal is set, every reply closes its connection.
    HTTPRequest(evhttp_request* request, const ShutdownSignal& interrupt);
    ~HTTPRequest();
    HTTPRequest(const HTTPRequest&) = delete;
    HTTPRequest& operator=(const HTTPRequest&) = delete;

    // Path and query as they came.
    const std::string& RequestUri() const { return m_uri; }
    HTTPMethod Method() const { return m_method; }
    // Invalid when the client was gone already.
    const CService& PeerService() const { return m_peer; }
    // Whether there is such a header, and its value. Letter case does not matter.
    std::pair<bool, std::string> FindHeader(const char* name) const;
    // Empty the second time.
    std::string TakeBody();
    // As QueryParameterFromUri.
    std::optional<std::string> QueryParameter(const std::string& key) const;

    void AddReplyHeader(const char* name, const char* value);
    // Large bodies are sent from where they are.
    void WriteReply(int status, std::string body = {}) { Reply(status, std::move(body)); }
    // Returns at once; the client waits.
    void WriteReplyLater(int status, std::chrono::milliseconds delay) { Reply(status, std::string{}, delay); }
    void WriteReply(int status, std::vector<unsigned char> body) { Reply(status, std::move(body)); }

private:
    template <typename Bytes>
    void Reply(int status, Bytes body, std::optional<std::chrono::milliseconds> delay = {});

    // Belongs to the library; null once the reply is under way.
    evhttp_request* m_request;
    const ShutdownSignal& m_interrupt;
    std::string m_uri;
    HTTPMethod m_method;
    CService m_peer;
};

// The first value that the query gives to the key. Throws std::runtime_error for a URI that cannot be read.
std::optional<std::string> QueryParameterFromUri(const std::string& uri, const std::string& key);

// Answers a request; `remainder` is what follows the prefix in its URI. The result means nothing to the
// server, and an exception answers with status 500.
using HTTPHandlerFn = std::function<bool(HTTPRequest* request, const std::string& remainder)>;

// The first handler registered for a URI has it. With `exact` the URI must be the prefix itself.
void RegisterHTTPHandler(const std::string& prefix, bool exact, HTTPHandlerFn handler);
void UnregisterHTTPHandler(const std::string& prefix, bool exact);

// Listens, but answers nobody until the start. On false the log or the user knows why. Throws
// std::runtime_error when the system gives no event loop.
bool InitHTTPServer(const ShutdownSignal& interrupt);
void StartHTTPServer();
// Refuses new requests; those that wait are still answered.
void InterruptHTTPServer();
// After the interrupt, from any state. Waits for the workers.
void StopHTTPServer();

// Null while there is no server.
event_base* HTTPEventBase();
HTTPConnections& HTTPConnectionsOfServer();

void SetHTTPLibraryDebugLogging(bool enable);

// Runs a function on an event loop. Any thread may trigger it.
class LoopEvent
{
public:
    LoopEvent(event_base* base, bool delete_after_firing, std::function<void()> handler);
    // Waits for the end of a function that runs on another thread.
    ~LoopEvent();
    LoopEvent(const LoopEvent&) = delete;
    LoopEvent& operator=(const LoopEvent&) = delete;

    void Trigger(std::optional<std::chrono::microseconds> delay = {});

private:
    void Fire();

    const bool m_delete_after_firing;
    std::function<void()> m_handler;
    event* const m_event;
};
