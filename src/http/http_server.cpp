/*
 * Runs an HTTP server on libevent with one event thread and a set of workers. On the event thread
 * TakeRequest turns away what must not be served, and QueueRequest matches the rest to a handler
 * and queues it for the workers. Replies come from both kinds of thread, so SendReply moves the
 * sending to the event loop. Thread-local pointers tell a running handler's thread its server and
 * client, which lets HTTPWorkerBreak put a spare worker in place of one that waits. Listen comes
 * before Start, and the destructor ends the workers before the event thread.
 */
#include "http/http_server.h"

#include "http/loop_event.h"
#include "logging/logger.h"
#include "net/name_lookup.h"
#include "net/socket.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/text.h"
#include "util/thread_names.h"

#include <algorithm>
#include <cerrno>
#include <stdexcept>
#include <system_error>
#include <utility>

#include <event2/buffer.h>
#include <event2/bufferevent.h>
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

// The server whose event thread this is.
thread_local const HTTPServer* t_server{nullptr};
// The server that this thread works for.
thread_local HTTPServer* t_employer{nullptr};
// Whose request it runs.
thread_local const evhttp_connection* t_client{nullptr};

// Carries a request and its own copy of the handler from the event thread to a worker.
// Unregistering the handler meanwhile does not change an item that is already queued.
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
        // The client may have sent the same payment again since.
        if (m_request->IsAbandoned()) {
            LOG_DEBUG(LogCategory::HTTP,
                      "Dropping a request for %s whose client has not waited for its turn\n", LoggableUri());
            return m_request->WriteReply(503);
        }
        // HTTPWorkerBreak reads this on the same thread when the handler begins to wait, so it has
        // to be set before the handler runs.
        t_client = m_request->Connection();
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

// The library writes down every header of a request, and one of them has the password.
std::string_view WithoutPassword(std::string_view message)
{
    // Everything after the header's name is dropped, whatever its letter case: "Authorization:
    // Basic abc" is logged as "Authorization". The search runs on a lowercase copy, but the result
    // is a view into the message itself and lives no longer than it.
    constexpr std::string_view HEADER{"authorization"};
    const size_t header = LowercaseAscii(message).find(HEADER);
    return header == message.npos ? message : message.substr(0, header + HEADER.size());
}

void LogLibraryMessage(int severity, const char* message)
{
    const LogLevel level = severity == EVENT_LOG_DEBUG  ? LogLevel::Debug
                           : severity == EVENT_LOG_MSG  ? LogLevel::Info
                           : severity == EVENT_LOG_WARN ? LogLevel::Warning
                                                        : LogLevel::Error;
    LOG_AT_LEVEL(LogCategory::LIBEVENT, level, "%s\n", WithoutPassword(message));
}

// Whoever else has the port would get the passwords of our clients.
bool IsTakenByOthers(int bind_error) { return bind_error == EADDRINUSE || bind_error == EACCES; }

} // namespace

HTTPServer::HTTPServer(Options options, const ShutdownSignal& shutdown)
    : m_options{std::move(options)}, m_shutdown{shutdown}, m_allowed_clients{LookupSubNet("127.0.0.0/8"),
                                                                             LookupSubNet("::1")},
      m_work_queue{static_cast<size_t>(m_options.work_queue_depth)}, m_event_base{nullptr, event_base_free},
      m_library_server{nullptr, evhttp_free}
{
    m_allowed_clients.insert(m_allowed_clients.end(), m_options.allowed_clients.begin(),
                             m_options.allowed_clients.end());
}

HTTPServer::~HTTPServer()
{
    if (!m_is_interrupted) Interrupt();
    LOG_DEBUG(LogCategory::HTTP, "Stopping HTTP server\n");
    LOG_DEBUG(LogCategory::HTTP, "Waiting for HTTP worker threads to exit\n");
    std::vector<std::thread> workers = [this] {
        // The list is taken out under the lock but joined without it: a worker that ends its break
        // needs this mutex in ChangeWorkersOnBreak, and joining it with the lock held would wait
        // forever. No worker is added afterwards, because CompleteWorkers sees m_is_interrupted.
        const UniqueLock lock{m_workers_mutex};
        return std::exchange(m_worker_threads, {});
    }();
    for (std::thread& worker : workers) worker.join();
    // No new connections are accepted from here on. The event thread still runs, because it has to
    // send the replies that the workers left behind.
    for (evhttp_bound_socket* bound : m_bound_sockets)
        evhttp_del_accept_socket(m_library_server.get(), bound);

    if (const size_t connections = m_connections.BusyCount()) {
        LOG_DEBUG(LogCategory::HTTP, "Waiting for %d connections to stop HTTP server\n", connections);
    }
    m_connections.WaitUntilIdle(REPLY_DRAIN_TIME);

    if (m_event_thread.joinable()) {
        // The library frees its connections there, on the thread that serves them.
        event_base_once(
            m_event_base.get(), -1, EV_TIMEOUT,
            [](evutil_socket_t, short, void* self) {
                // Freeing the server takes its listeners and connections off the loop. With no
                // events left event_base_dispatch returns, and the join below can end.
                static_cast<HTTPServer*>(self)->m_library_server.reset();
            },
            this, nullptr);
        LOG_DEBUG(LogCategory::HTTP, "Waiting for HTTP event thread to exit\n");
        m_event_thread.join();
    }
    m_library_server.reset();
    m_event_base.reset();
    LOG_DEBUG(LogCategory::HTTP, "Stopped HTTP server\n");
}

// ---- Start ----

bool HTTPServer::Listen()
{
    std::string subnets;
    for (const CSubNet& subnet : m_allowed_clients) subnets += subnet.ToString() + " ";
    LOG_DEBUG(LogCategory::HTTP, "Allowing HTTP connections from: %s\n", subnets);

    event_set_log_callback(&LogLibraryMessage);
    SetHTTPLibraryDebugLogging(GlobalLog().IsCategoryActive(LogCategory::LIBEVENT));
    // Has to come before event_base_new, since libevent gives locks only to bases made after
    // threading is switched on. Workers and the destructor add events from other threads while the
    // loop runs.
    evthread_use_pthreads();

    m_event_base.reset(event_base_new());
    if (!m_event_base) throw std::runtime_error{"cannot create event_base"};
    m_library_server.reset(evhttp_new(m_event_base.get()));
    evhttp* const server = m_library_server.get();
    if (!server) {
        LOG_INFO("couldn't create evhttp. Exiting.\n");
        return false;
    }
    evhttp_set_timeout(server, m_options.timeout);
    evhttp_set_max_headers_size(server, MAX_HEADERS_SIZE);
    m_connections.Watch(server, [this](const char* address) {
        // Only numeric addresses are read, since a name lookup would hold up the event thread.
        // Text that is no address is refused. The port is 0 because only the address is compared.
        const std::optional<CNetAddr> client = LookupHostFirst(address, /*allow_lookup=*/false);
        return client && IsClientAllowed(ToCJDNSIfReachable(CService{*client, 0}));
    });
    evhttp_set_gencb(
        server,
        [](evhttp_request* request, void* self) { static_cast<HTTPServer*>(self)->TakeRequest(request); },
        this);
    if (!BindEndpoints()) {
        LOG_INFO("Unable to bind any endpoint for RPC server\n");
        return false;
    }
    LOG_DEBUG(LogCategory::HTTP, "Initialized HTTP server\n");
    LOG_DEBUG(LogCategory::HTTP, "creating work queue of depth %d\n", m_options.work_queue_depth);
    return true;
}

bool HTTPServer::BindEndpoints()
{
    for (const Endpoint& endpoint : m_options.endpoints) {
        if (!BindEndpoint(endpoint)) return false;
    }
    return !m_bound_sockets.empty();
}

// An address that the host lacks is passed over; false when the port is taken there.
bool HTTPServer::BindEndpoint(const Endpoint& endpoint)
{
    const auto& [host, port] = endpoint;
    LOG_INFO("Binding RPC on address %s port %i\n", host, port);
    // A bind can fail without setting errno, for instance when the host name cannot be resolved. A
    // value left by an earlier call could then pass for a taken port and stop the whole start.
    errno = 0;
    evhttp_bound_socket* const bound =
        evhttp_bind_socket_with_handle(m_library_server.get(), host.empty() ? nullptr : host.c_str(), port);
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
    m_bound_sockets.push_back(bound);
    return true;
}

// The connection that could not be accepted stays in the queue, so the listener would be woken again at once.
void HTTPServer::RestListener(evconnlistener* listener, void*)
{
    LOG_INFO("WARNING: cannot accept HTTP connections for a second: %s\n", SocketErrorText(errno));
    evconnlistener_disable(listener);
    const auto enable = [](evutil_socket_t, short, void* rested) {
        // The listener takes up the context argument, so the server comes from t_server, which is
        // set because this runs on the event thread. After an interrupt the destructor may have
        // freed the listener already, so the flag is looked at before the pointer is used.
        if (!t_server->m_is_interrupted) evconnlistener_enable(static_cast<evconnlistener*>(rested));
    };
    const timeval rest{1, 0};
    event_base_once(evconnlistener_get_base(listener), -1, EV_TIMEOUT, enable, listener, &rest);
}

void HTTPServer::SetAuthorizer(HTTPConnections::Authorizer authorizer)
{
    m_connections.SetAuthorizer(std::move(authorizer));
}

void HTTPServer::Start()
{
    LOG_INFO("Starting HTTP server with %d worker threads\n", m_options.worker_threads);
    m_event_thread = std::thread{[this] { RunEventLoop(); }};
    const UniqueLock lock{m_workers_mutex};
    CompleteWorkers();
}

void HTTPServer::CompleteWorkers()
{
    // The caller holds m_workers_mutex. With 4 configured threads and 1 on break, 5 are wanted, so
    // one is started. When the break ends the fifth stays, and the next break finds it there
    // already.
    const size_t wanted = m_options.worker_threads + m_workers_on_break;
    while (!m_is_interrupted && m_worker_threads.size() < wanted) {
        m_worker_threads.emplace_back([this, number = m_worker_threads.size()] {
            RenameCurrentThread(tinyformat::formatString("httpworker.%i", number));
            t_employer = this;
            m_work_queue.Run();
        });
    }
}

void HTTPServer::ChangeWorkersOnBreak(int change)
{
    const UniqueLock lock{m_workers_mutex};
    m_workers_on_break += change;
    try {
        // Starting a thread can fail when the system has none to give. The error must stay here,
        // because HTTPWorkerBreak's destructor calls this too, and an exception that leaves a
        // destructor ends the program. The count is already changed, so the next call tries again.
        CompleteWorkers();
    } catch (const std::system_error& error) {
        LOG_ERROR("No thread for the requests of others: %s\n", error.what());
    }
}

HTTPWorkerBreak::HTTPWorkerBreak() : m_server{t_employer}, m_client{t_client}
{
    // On a thread that is no server's worker t_employer is null, and the break does nothing, so
    // code that handlers share with others can use it anywhere.
    if (!m_server) return;
    m_server->ChangeWorkersOnBreak(1);
    m_server->m_connections.BeginWait(m_client);
}

HTTPWorkerBreak::~HTTPWorkerBreak()
{
    if (!m_server) return;
    m_server->m_connections.EndWait(m_client);
    m_server->ChangeWorkersOnBreak(-1);
}

bool HTTPWorkerBreak::IsCalledBack() const
{
    return m_server && m_server->m_connections.IsCalledBack(m_client);
}

void HTTPServer::Interrupt()
{
    LOG_DEBUG(LogCategory::HTTP, "Interrupting HTTP server\n");
    // Set before the queue is stopped: from here on TakeRequest refuses new requests and
    // CompleteWorkers starts no more threads.
    m_is_interrupted = true;
    m_work_queue.Interrupt();
}

// ---- Handlers ----

void HTTPServer::RegisterHandler(const std::string& prefix, bool exact, HTTPHandlerFn handler)
{
    LOG_DEBUG(LogCategory::HTTP, "Registering HTTP handler for %s (exactmatch %d)\n", prefix, exact);
    const UniqueLock lock{m_handlers_mutex};
    // The order of registration matters, as QueueRequest takes the first handler that fits. A
    // prefix "/a" registered before "/a/b" gets the requests for both.
    m_handlers.push_back({prefix, exact, std::move(handler)});
}

void HTTPServer::UnregisterHandler(const std::string& prefix, bool exact)
{
    const UniqueLock lock{m_handlers_mutex};
    const auto entry = std::ranges::find_if(
        m_handlers, [&](const Handler& known) { return known.prefix == prefix && known.exact == exact; });
    if (entry == m_handlers.end()) return;
    LOG_DEBUG(LogCategory::HTTP, "Unregistering HTTP handler for %s (exactmatch %d)\n", prefix, exact);
    m_handlers.erase(entry);
}

// ---- Requests ----

bool HTTPServer::IsClientAllowed(const CNetAddr& address) const
{
    return address.IsValid() && std::ranges::any_of(m_allowed_clients, [&](const CSubNet& subnet) {
               return subnet.Match(address);
           });
}

void HTTPServer::RunEventLoop()
{
    // RestListener's timer reads this, so it has to be set before the loop starts.
    t_server = this;
    RenameCurrentThread("http");
    LOG_DEBUG(LogCategory::HTTP, "Entering http event loop\n");
    event_base_dispatch(m_event_base.get());
    LOG_DEBUG(LogCategory::HTTP, "Exited http event loop\n");
}

void HTTPServer::TakeRequest(evhttp_request* library_request)
{
    if (m_is_interrupted) {
        LOG_DEBUG(LogCategory::HTTP, "Rejecting request while shutting down\n");
        constexpr std::string_view REASON = "Shutting down";
        // These requests are answered straight through the library: this is the event thread
        // already, and m_connections has not been told of them.
        evbuffer_add(evhttp_request_get_output_buffer(library_request), REASON.data(), REASON.size());
        evhttp_add_header(evhttp_request_get_output_headers(library_request), "Connection", "close");
        evhttp_send_reply(library_request, HTTP_SERVUNAVAIL, nullptr, nullptr);
        return;
    }
    // Comes before the replies below, since SendReply reports them to m_connections with AddReply.
    m_connections.AddRequest(library_request);
    auto request = std::make_unique<HTTPRequest>(*this, library_request);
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

void HTTPServer::QueueRequest(std::unique_ptr<HTTPRequest> request)
{
    const UniqueLock lock{m_handlers_mutex};
    const std::string& uri = request->RequestUri();
    const auto entry = std::ranges::find_if(m_handlers, [&uri](const Handler& known) {
        // The URI includes the query, so an exact handler for "/" does not get "/?a=1", while a
        // prefix handler does.
        return known.exact ? uri == known.prefix : uri.starts_with(known.prefix);
    });
    if (entry == m_handlers.end()) {
        request->WriteReply(404);
        return;
    }
    // Kept because the item takes the request over. The 503 below relies on a refused item staying
    // here with its request until the function returns.
    HTTPRequest* const waiting = request.get();
    // For the prefix "/rest/" the URI "/rest/tx/ab" leaves "tx/ab"; an exact match leaves nothing.
    // It is cut out before the request moves into the item.
    std::string remainder = uri.substr(entry->prefix.size());
    std::unique_ptr<HTTPClosure> item =
        std::make_unique<HTTPWorkItem>(std::move(request), std::move(remainder), entry->function);
    if (m_work_queue.Enqueue(item)) return;
    WarnOfFullQueue();
    waiting->WriteReply(503, "Work queue depth exceeded");
}

// At most once a second: anybody can fill the queue.
void HTTPServer::WarnOfFullQueue()
{
    const auto now = std::chrono::steady_clock::now();
    // With refusals at 0, 0.4 and 1 second the first and the third are logged. QueueRequest calls
    // this with m_handlers_mutex held, which also guards the time.
    if (now < m_next_queue_warning) return;
    m_next_queue_warning = now + std::chrono::seconds{1};
    LOG_INFO("WARNING: request rejected because http work queue depth exceeded, it can be increased with the "
             "-rpcworkqueue= setting\n");
}

bool HTTPServer::IsToClose(const evhttp_connection* client) const
{
    return m_shutdown.IsSet() || m_connections.IsCalledBack(client);
}

void HTTPServer::SendReply(evhttp_request* request, int status, size_t bytes,
                           std::optional<std::chrono::milliseconds> delay)
{
    // Runs later on the event thread, which serves the connections, while the caller may be a
    // worker.
    const auto send = [this, request, status, bytes] {
        // Read before the reply goes out, because evhttp_send_reply may free the request. It is
        // null when the client has gone.
        evhttp_connection* const connection = evhttp_request_get_connection(request);
        m_connections.AddReply(request, bytes);
        evhttp_send_reply(request, status, nullptr, nullptr);
        // The library would read on meanwhile, and give up a client who has nothing more to say.
        if (connection) bufferevent_disable(evhttp_connection_get_bufferevent(connection), EV_READ);
    };
    (new LoopEvent{m_event_base.get(), /*delete_after_firing=*/true, send})->Trigger(delay);
}

// Works for the whole process and not for one server, as libevent keeps a single debug setting.
void SetHTTPLibraryDebugLogging(bool enable)
{
    event_enable_debug_logging(enable ? EVENT_DBG_ALL : EVENT_DBG_NONE);
}
