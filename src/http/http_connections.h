// What clients may make the HTTP server hold, and for how long.
#pragma once

#include "util/locks.h"

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

struct bufferevent;
struct event_base;
struct evbuffer;
struct evbuffer_cb_info;
struct evhttp;
struct evhttp_connection;
struct evhttp_request;

// One more pushes out whoever has been silent for longest without a request, or else ends the longest wait,
// or cuts off somebody who hardly fetches his reply.
inline constexpr size_t MAX_HTTP_CONNECTIONS = 128;
// More of them go before any client who has shown credentials.
inline constexpr size_t MAX_HTTP_STRANGERS = 16;

// Watches the connections of one server, on the server's own thread.
class HTTPConnections
{
public:
    // Tells clients from strangers, by the value of their authorization header.
    using Authorizer = std::function<bool(std::string_view authorization)>;
    using AddressRule = std::function<bool(const char* address)>;

    // Before the server runs. Without an authorizer all are strangers.
    void Watch(evhttp* server, AddressRule is_allowed);
    void SetAuthorizer(Authorizer authorizer) { m_authorizer = std::move(authorizer); }

    // The request is open until its reply is sent or the connection ends.
    void AddRequest(evhttp_request* request);
    // Between the two, from any thread, the client's request waits for something to happen.
    void BeginWait(const evhttp_connection* client);
    void EndWait(const evhttp_connection* client);
    // Whether his wait is to end, and the connection with the reply, because others need the place.
    bool IsCalledBack(const evhttp_connection* client) const;
    // A stranger's reply counts until then. When all of them get too large, whoever hardly fetches his is cut
    // off.
    void AddReply(evhttp_request* request, size_t bytes);

    // Connections with open requests; from any thread.
    size_t BusyCount() const;
    void WaitUntilIdle(std::chrono::seconds limit) const;

private:
    using Time = std::chrono::steady_clock::time_point;
    struct Connection {
        HTTPConnections* owner;
        evhttp_connection* handle;
        Time last_sign; // that the client lives
        size_t open_requests{0};
        size_t received{0}; // of the unanswered request
        Time received_since{};
        size_t unsent{0};
        Time unsent_since{};
        bool is_waiting{false};
        Time waiting_since{};
        bool is_called_back{false};
        bool is_trusted{false};
        bool was_refused{false};
        std::string line{}; // the unfinished one that is being read
    };
    using Connections = std::unordered_map<const evhttp_connection*, Connection>;

    static bufferevent* MakeBuffers(event_base* base, void* self);
    static void HandleInput(evbuffer* buffer, const evbuffer_cb_info* info, void* connection);

    void Admit(evhttp_connection* handle);
    void MakeRoom(evhttp_connection* newcomer);
    void CutOff(Connection& connection) REQUIRES(m_mutex);
    void CountInput(Connection& connection, size_t bytes) REQUIRES(m_mutex);
    void ForgetBytes(Connection& connection) REQUIRES(m_mutex);
    void LookForCredentials(Connection& connection, std::string_view bytes);
    static bool FetchesSlowly(const Connection& connection);
    void FinishRequest(evhttp_request* request);
    void Remove(const evhttp_connection* handle);
    void EndRequests(Connection& connection) REQUIRES(m_mutex);

    AddressRule m_is_allowed;
    Authorizer m_authorizer;
    mutable Mutex m_mutex;
    mutable std::condition_variable m_idle;
    Connections m_connections GUARDED_BY(m_mutex);
    size_t m_busy GUARDED_BY(m_mutex){0};
    size_t m_received GUARDED_BY(m_mutex){0}; // from strangers
    size_t m_unsent GUARDED_BY(m_mutex){0};   // to strangers
};
