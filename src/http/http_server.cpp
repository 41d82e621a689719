#include "http/http_server.h"

#include "common/args.h"
#include "common/base_params.h"
#include "common/messages.h"
#include "http/http_connections.h"
#include "http/work_queue.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "net/name_lookup.h"
#include "net/socket.h"
#include "net/subnet.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/text.h"
#include "util/thread_names.h"
#include "util/translation.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <memory>
#include <stdexcept>
#include <thread>

#include <event2/event.h>
#include <event2/http.h>
#include <event2/listener.h>
#include <event2/thread.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace {

constexpr size_t MAX_HEADERS_SIZE = 8192;
constexpr size_t MAX_LOGGED_URI = 100;
// What a stopping server grants clients to fetch their last replies.
constexpr std::chrono::seconds REPLY_DRAIN_TIME{5};

using EventBasePtr = std::unique_ptr<event_base, void (*)(event_base*)>;
using ServerPtr = std::unique_ptr<evhttp, void (*)(evhttp*)>;

struct HTTPHandlerEntry {
    std::string prefix;
    bool exact;
    HTTPHandlerFn handler;
};

class HTTPWorkItem : public HTTPClosure
{
public:
    HTTPWorkItem(std::unique_ptr<HTTPRequest> request, std::string path, HTTPHandlerFn handler)
        : m_request{std::move(request)}, m_path{std::move(path)}, m_handler{std::move(handler)}
    {
    }

    // After an exception the request answers for itself.
    void Run() override
    {
        try {
            m_handler(m_request.get(), m_path);
        } catch (const std::exception& error) {
            LOG_ERROR("HTTP request for %s failed: %s\n", LoggableUri(), error.what());
        } catch (...) {
            LOG_ERROR("HTTP request for %s failed\n", LoggableUri());
        }
    }

private:
    std::string LoggableUri() const
    {
        return SanitizeText(m_request->RequestUri(), SafeCharRule::URI).substr(0, MAX_LOGGED_URI);
    }

    std::unique_ptr<HTTPRequest> m_request;
    std::string m_path;
    HTTPHandlerFn m_handler;
};

std::vector<CSubNet> g_allowed_subnets;
const ShutdownSignal* g_shutdown_signal{nullptr};
// New requests are refused.
std::atomic<bool> g_interrupted{false};
EventBasePtr g_event_base{nullptr, event_base_free};
ServerPtr g_http_server{nullptr, evhttp_free};
std::vector<evhttp_bound_socket*> g_bound_sockets;
std::unique_ptr<WorkQueue<HTTPClosure>> g_work_queue;
std::thread g_event_thread;
std::vector<std::thread> g_worker_threads;
Mutex g_http_handlers_mutex;
std::vector<HTTPHandlerEntry> g_http_handlers;
HTTPConnections g_connections;

// ---- Start ----

bool InitHTTPAllowList()
{
    g_allowed_subnets = {LookupSubNet("127.0.0.0/8"), LookupSubNet("::1")};
    for (const std::string& allowed : g_process_args.OptionStrings("-rpcallowip")) {
        const CSubNet subnet = LookupSubNet(allowed);
        if (!subnet.IsValid()) {
            g_ui_signals.ThreadSafeMessageBox(
                UntranslatedString(tinyformat::formatString(
                    "Invalid -rpcallowip subnet specification: %s. Valid are a single IP (e.g. 1.2.3.4), a "
                    "network/netmask (e.g. 1.2.3.4/255.255.255.0) or a network/CIDR (e.g. 1.2.3.4/24).",
                    allowed)),
                "", MessageBoxStyle::ERROR);
            return false;
        }
        g_allowed_subnets.push_back(subnet);
    }
    std::string subnets;
    for (const CSubNet& subnet : g_allowed_subnets) subnets += subnet.ToString() + " ";
    LOG_DEBUG(LogCategory::HTTP, "Allowing HTTP connections from: %s\n", subnets);
    return true;
}

void LogLibraryMessage(int severity, const char* message)
{
    const LogLevel level = severity == EVENT_LOG_DEBUG  ? LogLevel::Debug
                           : severity == EVENT_LOG_MSG  ? LogLevel::Info
                           : severity == EVENT_LOG_WARN ? LogLevel::Warning
                                                        : LogLevel::Error;
    LOG_AT_LEVEL(LogCategory::LIBEVENT, level, "%s\n", message);
}

struct Endpoint {
    std::string host;
    uint16_t port;
};

// None when a port is not valid.
std::vector<Endpoint> ChooseEndpoints()
{
    const auto port =
        static_cast<uint16_t>(g_process_args.OptionInt("-rpcport", GetChainBaseParams().rpcPort));
    const std::vector<std::string> binds = g_process_args.OptionStrings("-rpcbind");
    const bool has_allowed = !g_process_args.OptionStrings("-rpcallowip").empty();
    if (!has_allowed || binds.empty()) {
        if (has_allowed) {
            LOG_INFO("WARNING: option -rpcallowip was specified without -rpcbind; this doesn't usually make "
                     "sense\n");
        }
        if (!binds.empty()) {
            LOG_INFO(
                "WARNING: option -rpcbind was ignored because -rpcallowip was not specified, refusing to "
                "allow everyone to connect\n");
        }
        return {{"::1", port}, {"127.0.0.1", port}};
    }
    std::vector<Endpoint> endpoints;
    for (const std::string& bind : binds) {
        Endpoint endpoint{"", port};
        if (!SplitHostAndPort(bind, endpoint.port, endpoint.host)) {
            LOG_ERROR("%s\n", common::InvalidPortError("-rpcbind", bind).untranslated);
            return {};
        }
        endpoints.push_back(std::move(endpoint));
    }
    return endpoints;
}

// The connection that could not be accepted stays in the queue, so the listener would be woken again at once.
void RestListener(evconnlistener* listener, void*)
{
    LOG_INFO("WARNING: cannot accept HTTP connections for a second: %s\n", SocketErrorText(errno));
    evconnlistener_disable(listener);
    const auto enable = [](evutil_socket_t, short, void* rested) {
        if (!g_interrupted) evconnlistener_enable(static_cast<evconnlistener*>(rested));
    };
    const timeval rest{1, 0};
    event_base_once(evconnlistener_get_base(listener), -1, EV_TIMEOUT, enable, listener, &rest);
}

// Whoever else has the port would get the passwords of our clients.
bool IsTakenByOthers(int bind_error) { return bind_error == EADDRINUSE || bind_error == EACCES; }

// An address that the host lacks is passed over; false when the port is taken there.
bool BindEndpoint(evhttp* server, const Endpoint& endpoint)
{
    const auto& [host, port] = endpoint;
    LOG_INFO("Binding RPC on address %s port %i\n", host, port);
    errno = 0;
    evhttp_bound_socket* const bound =
        evhttp_bind_socket_with_handle(server, host.empty() ? nullptr : host.c_str(), port);
    if (!bound) {
        const bool is_taken = IsTakenByOthers(errno);
        LOG_INFO("Binding RPC on address %s port %i failed.\n", host, port);
        return !is_taken;
    }
    const std::optional<CNetAddr> address = LookupHostFirst(host, /*allow_lookup=*/false);
    if (host.empty() || (address && address->IsBindAny())) {
        LOG_INFO("WARNING: the RPC server is not safe to expose to untrusted networks such as the public "
                 "internet\n");
    }
    const int one = 1;
    if (setsockopt(evhttp_bound_socket_get_fd(bound), IPPROTO_TCP, TCP_NODELAY, &one, sizeof(one)) != 0) {
        LOG_INFO("WARNING: Unable to set TCP_NODELAY on RPC server socket, continuing anyway\n");
    }
    evconnlistener_set_error_cb(evhttp_bound_socket_get_listener(bound), &RestListener);
    g_bound_sockets.push_back(bound);
    return true;
}

bool HTTPBindAddresses(evhttp* server)
{
    g_bound_sockets.clear();
    for (const Endpoint& endpoint : ChooseEndpoints()) {
        if (BindEndpoint(server, endpoint)) continue;
        g_bound_sockets.clear(); // they go with the server
        return false;
    }
    return !g_bound_sockets.empty();
}

int OptionAtLeastOne(const char* name, int default_value)
{
    return std::max(static_cast<int>(g_process_args.OptionInt(name, default_value)), 1);
}

// ---- Requests; all of this runs on the event thread ----

bool IsClientAllowed(const CNetAddr& address)
{
    return address.IsValid() && std::any_of(g_allowed_subnets.begin(), g_allowed_subnets.end(),
                                            [&](const CSubNet& subnet) { return subnet.Match(address); });
}

bool Serves(const HTTPHandlerEntry& entry, const std::string& uri)
{
    return entry.exact ? uri == entry.prefix : uri.starts_with(entry.prefix);
}

// At most once a second: anybody can fill the queue.
void WarnOfFullQueue()
{
    static std::chrono::steady_clock::time_point next_warning;
    const auto now = std::chrono::steady_clock::now();
    if (now < next_warning) return;
    next_warning = now + std::chrono::seconds{1};
    LOG_INFO("WARNING: request rejected because http work queue depth exceeded, it can be increased with the "
             "-rpcworkqueue= setting\n");
}

void QueueRequest(std::unique_ptr<HTTPRequest> request)
{
    const UniqueLock lock{g_http_handlers_mutex};
    const std::string& uri = request->RequestUri();
    const auto entry = std::find_if(g_http_handlers.begin(), g_http_handlers.end(),
                                    [&uri](const HTTPHandlerEntry& known) { return Serves(known, uri); });
    if (entry == g_http_handlers.end()) {
        request->WriteReply(404);
        return;
    }
    HTTPRequest* const waiting = request.get();
    std::string remainder = uri.substr(entry->prefix.size());
    std::unique_ptr<HTTPClosure> item =
        std::make_unique<HTTPWorkItem>(std::move(request), std::move(remainder), entry->handler);
    FATAL_CHECK(g_work_queue);
    if (g_work_queue->Enqueue(item)) return;
    WarnOfFullQueue();
    waiting->WriteReply(503, "Work queue depth exceeded");
}

void http_request_cb(evhttp_request* library_request, void*)
{
    if (g_interrupted) {
        LOG_DEBUG(LogCategory::HTTP, "Rejecting request while shutting down\n");
        evhttp_send_error(library_request, HTTP_SERVUNAVAIL, nullptr);
        return;
    }
    g_connections.AddRequest(library_request);
    auto request = std::make_unique<HTTPRequest>(library_request, *g_shutdown_signal);
    const CService& peer = request->PeerService();

    if (!IsClientAllowed(peer)) {
        LOG_DEBUG(LogCategory::HTTP,
                  "HTTP request from %s rejected: Client network is not allowed RPC access\n",
                  peer.ToAddrPortString());
        request->WriteReply(403);
        return;
    }
    if (request->Method() == HTTPMethod::Unknown) {
        LOG_DEBUG(LogCategory::HTTP, "HTTP request from %s rejected: Unknown HTTP request method\n",
                  peer.ToAddrPortString());
        request->WriteReply(405);
        return;
    }
    LOG_DEBUG(LogCategory::HTTP, "Received a %s request for %s from %s\n", HTTPMethodName(request->Method()),
              SanitizeText(request->RequestUri(), SafeCharRule::URI).substr(0, MAX_LOGGED_URI),
              peer.ToAddrPortString());
    QueueRequest(std::move(request));
}

// ---- Threads ----

void ThreadHTTP(event_base* base)
{
    RenameCurrentThread("http");
    LOG_DEBUG(LogCategory::HTTP, "Entering http event loop\n");
    event_base_dispatch(base);
    LOG_DEBUG(LogCategory::HTTP, "Exited http event loop\n");
}

void HTTPWorkerMain(WorkQueue<HTTPClosure>* queue, int number)
{
    RenameCurrentThread(tinyformat::formatString("httpworker.%i", number));
    queue->Run();
}

// The library frees its connections here, on the thread that serves them.
void FreeServerOnItsThread()
{
    event_base_once(
        g_event_base.get(), -1, EV_TIMEOUT, [](evutil_socket_t, short, void*) { g_http_server.reset(); },
        nullptr, nullptr);
    LOG_DEBUG(LogCategory::HTTP, "Waiting for HTTP event thread to exit\n");
    g_event_thread.join();
}

} // namespace

bool InitHTTPServer(const ShutdownSignal& interrupt)
{
    if (!InitHTTPAllowList()) return false;

    event_set_log_callback(&LogLibraryMessage);
    SetHTTPLibraryDebugLogging(GlobalLog().IsCategoryActive(LogCategory::LIBEVENT));
    evthread_use_pthreads();

    EventBasePtr base{event_base_new(), event_base_free};
    if (!base) throw std::runtime_error{"cannot create event_base"};
    ServerPtr server{evhttp_new(base.get()), evhttp_free};
    if (!server) {
        LOG_INFO("couldn't create evhttp. Exiting.\n");
        return false;
    }
    const int64_t timeout = g_process_args.OptionInt("-rpcservertimeout", DEFAULT_HTTP_SERVER_TIMEOUT);
    evhttp_set_timeout(server.get(), timeout <= 0 ? DEFAULT_HTTP_SERVER_TIMEOUT
                                                  : static_cast<int>(std::min<int64_t>(timeout, INT_MAX)));
    evhttp_set_max_headers_size(server.get(), MAX_HEADERS_SIZE);
    g_connections.Watch(server.get(), [](const char* address) {
        const std::optional<CNetAddr> client = LookupHostFirst(address, /*allow_lookup=*/false);
        return client && IsClientAllowed(ToCJDNSIfReachable(CService{*client, 0}));
    });
    evhttp_set_gencb(server.get(), http_request_cb, nullptr);
    if (!HTTPBindAddresses(server.get())) {
        LOG_INFO("Unable to bind any endpoint for RPC server\n");
        return false;
    }
    LOG_DEBUG(LogCategory::HTTP, "Initialized HTTP server\n");

    const int depth = OptionAtLeastOne("-rpcworkqueue", DEFAULT_HTTP_WORK_QUEUE_DEPTH);
    LOG_DEBUG(LogCategory::HTTP, "creating work queue of depth %d\n", depth);
    g_work_queue = std::make_unique<WorkQueue<HTTPClosure>>(depth);
    g_shutdown_signal = &interrupt;
    g_interrupted = false;
    g_event_base = std::move(base);
    g_http_server = std::move(server);
    return true;
}

void StartHTTPServer()
{
    const int workers = OptionAtLeastOne("-rpcthreads", DEFAULT_HTTP_WORKER_THREADS);
    LOG_INFO("Starting HTTP server with %d worker threads\n", workers);
    g_event_thread = std::thread{ThreadHTTP, g_event_base.get()};
    for (int i = 0; i < workers; ++i) g_worker_threads.emplace_back(HTTPWorkerMain, g_work_queue.get(), i);
}

void InterruptHTTPServer()
{
    LOG_DEBUG(LogCategory::HTTP, "Interrupting HTTP server\n");
    g_interrupted = true;
    if (g_work_queue) g_work_queue->Interrupt();
}

void StopHTTPServer()
{
    LOG_DEBUG(LogCategory::HTTP, "Stopping HTTP server\n");
    if (g_work_queue) {
        LOG_DEBUG(LogCategory::HTTP, "Waiting for HTTP worker threads to exit\n");
        for (std::thread& worker : g_worker_threads) worker.join();
        g_worker_threads.clear();
    }
    for (evhttp_bound_socket* bound : g_bound_sockets) evhttp_del_accept_socket(g_http_server.get(), bound);
    g_bound_sockets.clear();

    if (const size_t connections = g_connections.BusyCount()) {
        LOG_DEBUG(LogCategory::HTTP, "Waiting for %d connections to stop HTTP server\n", connections);
    }
    g_connections.WaitUntilIdle(REPLY_DRAIN_TIME);

    if (g_event_thread.joinable()) FreeServerOnItsThread();
    g_http_server.reset();
    g_event_base.reset();
    g_work_queue.reset();
    LOG_DEBUG(LogCategory::HTTP, "Stopped HTTP server\n");
}

void RegisterHTTPHandler(const std::string& prefix, bool exact, HTTPHandlerFn handler)
{
    LOG_DEBUG(LogCategory::HTTP, "Registering HTTP handler for %s (exactmatch %d)\n", prefix, exact);
    const UniqueLock lock{g_http_handlers_mutex};
    g_http_handlers.push_back({prefix, exact, std::move(handler)});
}

void UnregisterHTTPHandler(const std::string& prefix, bool exact)
{
    const UniqueLock lock{g_http_handlers_mutex};
    const auto entry =
        std::find_if(g_http_handlers.begin(), g_http_handlers.end(), [&](const HTTPHandlerEntry& known) {
            return known.prefix == prefix && known.exact == exact;
        });
    if (entry == g_http_handlers.end()) return;
    LOG_DEBUG(LogCategory::HTTP, "Unregistering HTTP handler for %s (exactmatch %d)\n", prefix, exact);
    g_http_handlers.erase(entry);
}

HTTPConnections& HTTPConnectionsOfServer() { return g_connections; }

event_base* HTTPEventBase() { return g_event_base.get(); }

void SetHTTPLibraryDebugLogging(bool enable)
{
    event_enable_debug_logging(enable ? EVENT_DBG_ALL : EVENT_DBG_NONE);
}

LoopEvent::LoopEvent(event_base* base, bool delete_after_firing, std::function<void()> handler)
    : m_delete_after_firing{delete_after_firing}, m_handler{std::move(handler)},
      m_event{event_new(
          base, -1, 0, [](evutil_socket_t, short, void* self) { static_cast<LoopEvent*>(self)->Fire(); },
          this)}
{
    FATAL_CHECK(m_event);
}

LoopEvent::~LoopEvent() { event_free(m_event); }

void LoopEvent::Trigger(std::optional<std::chrono::microseconds> delay)
{
    if (!delay) {
        event_active(m_event, 0, 0);
        return;
    }
    const auto seconds = std::chrono::floor<std::chrono::seconds>(*delay);
    const timeval timeout{seconds.count(), (*delay - seconds).count()};
    event_add(m_event, &timeout);
}

void LoopEvent::Fire()
{
    if (m_delete_after_firing) {
        const std::unique_ptr<LoopEvent> self{this};
        m_handler();
        return;
    }
    // The handler may destroy this object.
    const std::function<void()> handler = m_handler;
    handler();
}
