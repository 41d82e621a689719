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

// More connections push the one out that has been without a request for longest, or else the first stranger
// who does not fetch his reply.
inline constexpr size_t MAX_HTTP_CONNECTIONS = 128;

// Watches the connections of one server, on the server's own thread.
class HTTPConnections
{
public:
    // For clients who may send large bodies, by the value of their authorization header.
    using Authorizer = std::function<bool(std::string_view authorization)>;
    using AddressRule = std::function<bool(const char* address)>;

    // Before the server runs. Without an authorizer all allowed clients may send large bodies.
    void Watch(evhttp* server, AddressRule is_allowed);
    void SetAuthorizer(Authorizer authorizer) { m_authorizer = std::move(authorizer); }

    // The request is open until its reply is sent or the connection ends.
    void AddRequest(evhttp_request* request);
    // A stranger's reply counts until then. When all of them get too large, whoever hardly fetches his is cut
    // off.
    void AddReply(evhttp_request* request, size_t bytes);

    // Connections with open requests; from any thread.
    size_t BusyCount() const;
    void WaitUntilIdle(std::chrono::seconds limit) const;

private:
    struct Connection {
        HTTPConnections* owner;
        evhttp_connection* handle;
        uint64_t number; // in the order of their arrival
        size_t open_requests{0};
        size_t unsent{0};
        std::chrono::steady_clock::time_point unsent_since{};
        bool is_trusted{false};
        bool was_refused{false};
        std::string line{}; // the unfinished one that is being read
    };
    using Connections = std::unordered_map<const evhttp_connection*, Connection>;

    static bufferevent* MakeBuffers(event_base* base, void* self);
    static void HandleInput(evbuffer* buffer, const evbuffer_cb_info* info, void* connection);

    void Admit(evhttp_connection* handle);
    void MakeRoom(evhttp_connection* newcomer);
    // With the mutex.
    void CutOff(Connection& connection);
    void LookForCredentials(Connection& connection, std::string_view bytes);
    static bool FetchesSlowly(const Connection& connection);
    void FinishRequest(evhttp_request* request);
    void Remove(const evhttp_connection* handle);
    void EndRequests(Connection& connection);

    AddressRule m_is_allowed;
    Authorizer m_authorizer;
    mutable Mutex m_mutex;
    mutable std::condition_variable m_idle;
    Connections m_connections;
    size_t m_busy{0};
    size_t m_unsent{0};
    uint64_t m_next_number{0};
};
