#pragma once

#include "http/http_connections.h"
#include "http/http_request.h"
#include "http/work_queue.h"
#include "net/subnet.h"
#include "util/locks.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

class ShutdownSignal;
struct event_base;
struct evconnlistener;
struct evhttp;
struct evhttp_bound_socket;
struct evhttp_connection;
struct evhttp_request;

inline constexpr int DEFAULT_HTTP_WORKER_THREADS = 16;
inline constexpr int DEFAULT_HTTP_WORK_QUEUE_DEPTH = 64;
inline constexpr int DEFAULT_HTTP_SERVER_TIMEOUT = 30; // seconds

// Answers a request; `remainder` is what follows the prefix in its URI. The result means nothing to the
// server, and an exception answers with status 500.
using HTTPHandlerFn = std::function<bool(HTTPRequest* request, const std::string& remainder)>;

// The HTTP server that carries JSON-RPC and REST.
//
// One thread reads and writes all connections; worker threads run the handlers.
class HTTPServer
{
public:
    struct Endpoint {
        std::string host; // empty for all addresses
        uint16_t port;
    };
    struct Options {
        std::vector<Endpoint> endpoints{};
        std::vector<CSubNet> allowed_clients{}; // beside this host
        int worker_threads{DEFAULT_HTTP_WORKER_THREADS};
        int work_queue_depth{DEFAULT_HTTP_WORK_QUEUE_DEPTH};
        int timeout{DEFAULT_HTTP_SERVER_TIMEOUT}; // seconds
    };

    // While the signal is set, every reply closes its connection.
    HTTPServer(Options options, const ShutdownSignal& shutdown);
    // Interrupts it and waits until what was accepted is answered.
    ~HTTPServer();
    HTTPServer(const HTTPServer&) = delete;
    HTTPServer& operator=(const HTTPServer&) = delete;

    // Binds the endpoints, but answers nobody until the start. On false the log says why. Throws
    // std::runtime_error when the system gives no event loop.
    bool Listen();
    void Start();
    // Refuses new requests; those that wait are still answered.
    void Interrupt();

    // The first handler registered for a URI has it. With `exact` the URI must be the prefix itself. Requests
    // that wait may still reach a handler after its end.
    void RegisterHandler(const std::string& prefix, bool exact, HTTPHandlerFn handler);
    void UnregisterHandler(const std::string& prefix, bool exact);
    // Before the start.
    void SetAuthorizer(HTTPConnections::Authorizer authorizer);

    // From Listen on.
    event_base* EventBase() const { return m_event_base.get(); }

    // For HTTPRequest.
    bool IsToClose(const evhttp_connection* client) const;
    void SendReply(evhttp_request* request, int status, size_t bytes,
                   std::optional<std::chrono::milliseconds> delay);

private:
    struct Handler {
        std::string prefix;
        bool exact;
        HTTPHandlerFn function;
    };

    bool BindEndpoints();
    bool BindEndpoint(const Endpoint& endpoint);
    static void RestListener(evconnlistener* listener, void*);
    bool IsClientAllowed(const CNetAddr& address) const;

    // These run on the event thread.
    void RunEventLoop();
    void TakeRequest(evhttp_request* library_request);
    void QueueRequest(std::unique_ptr<HTTPRequest> request);
    void WarnOfFullQueue();

    friend class HTTPWorkerBreak;
    void ChangeWorkersOnBreak(int change);
    // Starts threads until enough are there for those that do not wait.
    void CompleteWorkers() REQUIRES(m_workers_mutex);

    const Options m_options;
    const ShutdownSignal& m_shutdown;
    std::vector<CSubNet> m_allowed_clients;
    std::atomic<bool> m_is_interrupted{false};

    Mutex m_handlers_mutex;
    std::vector<Handler> m_handlers GUARDED_BY(m_handlers_mutex);
    WorkQueue<HTTPClosure> m_work_queue;
    std::chrono::steady_clock::time_point m_next_queue_warning{};

    HTTPConnections m_connections;
    std::unique_ptr<event_base, void (*)(event_base*)> m_event_base;
    std::unique_ptr<evhttp, void (*)(evhttp*)> m_library_server;
    std::vector<evhttp_bound_socket*> m_bound_sockets;
    std::thread m_event_thread;
    Mutex m_workers_mutex;
    std::vector<std::thread> m_worker_threads GUARDED_BY(m_workers_mutex);
    int m_workers_on_break GUARDED_BY(m_workers_mutex){0};
};

// Made by a handler that waits for something to happen: meanwhile another thread works in its place, so that
// no number of waiting clients keeps the others out. Does nothing on threads that are no workers.
class HTTPWorkerBreak
{
public:
    HTTPWorkerBreak();
    ~HTTPWorkerBreak();
    HTTPWorkerBreak(const HTTPWorkerBreak&) = delete;
    HTTPWorkerBreak& operator=(const HTTPWorkerBreak&) = delete;

    // Whether the client is to get his reply now, because others need his connection.
    bool IsCalledBack() const;

private:
    HTTPServer* const m_server;
    const evhttp_connection* const m_client;
};

void SetHTTPLibraryDebugLogging(bool enable);
