#include "http/http_connections.h"

#include "logging/logger.h"
#include "util/checks.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <algorithm>
#include <memory>
#include <utility>

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/http.h>
#include <sys/socket.h>

namespace {

constexpr size_t MAX_BODY_SIZE = 0x8000000;
// Enough for any call that can be refused in a friendly way.
constexpr size_t MAX_BODY_OF_STRANGERS = 0x10000;
constexpr size_t MAX_LINE = 8192;
// Of all replies that strangers have not fetched. Above the first limit slow clients are cut off, above the
// second one anybody.
constexpr size_t MAX_UNSENT_FOR_SLOW = 256 << 20;
constexpr size_t MAX_UNSENT = 1 << 30;
constexpr size_t MIN_BYTES_PER_SECOND = 4 << 20;
constexpr std::string_view AUTHORIZATION = "authorization:";

evhttp_connection* ConnectionOf(evhttp_request* request)
{
    evhttp_connection* const connection = evhttp_request_get_connection(request);
    FATAL_CHECK(connection);
    return connection;
}

} // namespace

void HTTPConnections::Watch(evhttp* server, AddressRule is_allowed)
{
    m_is_allowed = std::move(is_allowed);
    evhttp_set_max_body_size(server, MAX_BODY_OF_STRANGERS);
    evhttp_set_bevcb(server, &MakeBuffers, this);
}

// The library tells of a new connection only by asking for its buffers. The connection exists, as their
// argument, once the library has returned to its event loop.
bufferevent* HTTPConnections::MakeBuffers(event_base* base, void* self)
{
    struct Arrival {
        HTTPConnections* owner;
        bufferevent* buffers;
    };
    bufferevent* const buffers = bufferevent_socket_new(base, -1, 0);
    if (!buffers) return nullptr;
    auto arrival = std::make_unique<Arrival>(static_cast<HTTPConnections*>(self), buffers);
    const auto admit = [](evutil_socket_t, short, void* argument) {
        const std::unique_ptr<Arrival> arrived{static_cast<Arrival*>(argument)};
        void* connection = nullptr;
        bufferevent_getcb(arrived->buffers, nullptr, nullptr, nullptr, &connection);
        if (connection) arrived->owner->Admit(static_cast<evhttp_connection*>(connection));
        bufferevent_decref(arrived->buffers);
    };
    bufferevent_incref(buffers);
    const timeval now{};
    if (event_base_once(base, -1, EV_TIMEOUT, admit, arrival.get(), &now) == 0) {
        arrival.release();
    } else {
        bufferevent_decref(buffers);
    }
    return buffers;
}

void HTTPConnections::Admit(evhttp_connection* handle)
{
    char* address = nullptr;
    uint16_t port = 0;
    evhttp_connection_get_peer(handle, &address, &port);
    const bool is_allowed = address && m_is_allowed(address);
    Connection* connection = nullptr;
    {
        const UniqueLock lock{m_mutex};
        connection =
            &m_connections.try_emplace(handle, Connection{this, handle, m_next_number++}).first->second;
    }
    evhttp_connection_set_closecb(
        handle,
        [](evhttp_connection* closed, void* self) { static_cast<HTTPConnections*>(self)->Remove(closed); },
        this);
    if (!is_allowed) {
        evhttp_connection_set_max_body_size(handle, 0);
    } else if (!m_authorizer) {
        evhttp_connection_set_max_body_size(handle, MAX_BODY_SIZE);
    } else {
        evbuffer_add_cb(bufferevent_get_input(evhttp_connection_get_bufferevent(handle)), &HandleInput,
                        connection);
    }
    MakeRoom(handle);
}

void HTTPConnections::MakeRoom(evhttp_connection* newcomer)
{
    Connection* idle = nullptr;
    {
        const UniqueLock lock{m_mutex};
        if (m_connections.size() <= MAX_HTTP_CONNECTIONS) return;
        Connection* deaf = nullptr;
        for (auto& [handle, connection] : m_connections) {
            if (handle == newcomer) continue;
            if (connection.open_requests > 0 && (connection.unsent == 0 || !FetchesSlowly(connection)))
                continue;
            Connection*& oldest = connection.open_requests > 0 ? deaf : idle;
            if (!oldest || connection.number < oldest->number) oldest = &connection;
        }
        if (!idle && deaf) return CutOff(*deaf);
    }
    LOG_DEBUG(LogCategory::HTTP, "Too many HTTP connections, closing %s\n",
              idle ? "an idle one" : "the new one");
    evhttp_connection_free(idle ? idle->handle : newcomer);
}

// The library notices it and cleans up.
void HTTPConnections::CutOff(Connection& connection)
{
    LOG_DEBUG(LogCategory::HTTP, "Closing a connection whose client has not fetched its reply\n");
    m_unsent -= std::exchange(connection.unsent, 0);
    shutdown(bufferevent_getfd(evhttp_connection_get_bufferevent(connection.handle)), SHUT_RDWR);
}

// Sees what has arrived before the library reads it.
void HTTPConnections::HandleInput(evbuffer* buffer, const evbuffer_cb_info* info, void* argument)
{
    if (info->n_added == 0) return;
    Connection& connection = *static_cast<Connection*>(argument);
    if (connection.is_trusted || connection.was_refused) return;
    std::string bytes(std::min(info->n_added, evbuffer_get_length(buffer)), '\0');
    evbuffer_ptr start;
    if (evbuffer_ptr_set(buffer, &start, evbuffer_get_length(buffer) - bytes.size(), EVBUFFER_PTR_SET) != 0) {
        return;
    }
    evbuffer_copyout_from(buffer, &start, bytes.data(), bytes.size());
    connection.owner->LookForCredentials(connection, bytes);
}

// Any line counts, since it matters only that the client has them; but the first one decides, or a body could
// try a thousand passwords.
void HTTPConnections::LookForCredentials(Connection& connection, std::string_view bytes)
{
    while (!bytes.empty() && !connection.is_trusted && !connection.was_refused) {
        const size_t end = bytes.find('\n');
        const std::string_view part = bytes.substr(0, end);
        std::string& line = connection.line;
        if (line.size() <= MAX_LINE) line += part.substr(0, MAX_LINE + 1 - line.size());
        if (end == bytes.npos) return;
        bytes.remove_prefix(end + 1);
        const std::string finished = std::exchange(line, {});
        if (finished.size() > MAX_LINE || finished.size() < AUTHORIZATION.size() ||
            LowercaseAscii(finished.substr(0, AUTHORIZATION.size())) != AUTHORIZATION) {
            continue;
        }
        connection.is_trusted =
            m_authorizer(TrimWhitespace(std::string_view{finished}.substr(AUTHORIZATION.size())));
        connection.was_refused = !connection.is_trusted;
    }
    if (connection.is_trusted) evhttp_connection_set_max_body_size(connection.handle, MAX_BODY_SIZE);
}

void HTTPConnections::AddRequest(evhttp_request* request)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(ConnectionOf(request));
    if (found == m_connections.end()) return;
    if (found->second.open_requests++ == 0) ++m_busy;
    evhttp_request_set_on_complete_cb(
        request,
        [](evhttp_request* completed, void* self) {
            static_cast<HTTPConnections*>(self)->FinishRequest(completed);
        },
        this);
}

void HTTPConnections::AddReply(evhttp_request* request, size_t bytes)
{
    const evhttp_connection* const handle = evhttp_request_get_connection(request);
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(handle);
    if (found == m_connections.end() || found->second.is_trusted) return;
    if (found->second.unsent == 0) found->second.unsent_since = std::chrono::steady_clock::now();
    found->second.unsent += bytes;
    m_unsent += bytes;
    while (m_unsent > MAX_UNSENT_FOR_SLOW) {
        Connection* largest = nullptr;
        for (auto& [other, connection] : m_connections) {
            if (other == handle || connection.unsent == 0) continue;
            if (m_unsent <= MAX_UNSENT && !FetchesSlowly(connection)) continue;
            if (!largest || connection.unsent > largest->unsent) largest = &connection;
        }
        if (!largest) return; // the others are being fetched; one alone may be larger than that
        CutOff(*largest);
    }
}

// Nobody is slow in the first second.
bool HTTPConnections::FetchesSlowly(const Connection& connection)
{
    const size_t left =
        evbuffer_get_length(bufferevent_get_output(evhttp_connection_get_bufferevent(connection.handle)));
    const std::chrono::duration<double> waited = std::chrono::steady_clock::now() - connection.unsent_since;
    return waited.count() > 1 && connection.unsent < left + waited.count() * MIN_BYTES_PER_SECOND;
}

void HTTPConnections::FinishRequest(evhttp_request* request)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(ConnectionOf(request));
    if (found == m_connections.end() || found->second.open_requests == 0) return;
    if (found->second.open_requests > 1) {
        --found->second.open_requests;
    } else {
        EndRequests(found->second);
    }
}

void HTTPConnections::Remove(const evhttp_connection* handle)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(handle);
    if (found == m_connections.end()) return;
    EndRequests(found->second);
    m_connections.erase(found);
}

void HTTPConnections::EndRequests(Connection& connection)
{
    m_unsent -= std::exchange(connection.unsent, 0);
    if (std::exchange(connection.open_requests, 0) == 0) return;
    if (--m_busy == 0) m_idle.notify_all();
}

size_t HTTPConnections::BusyCount() const
{
    const UniqueLock lock{m_mutex};
    return m_busy;
}

void HTTPConnections::WaitUntilIdle(std::chrono::seconds limit) const
{
    UniqueLock lock{m_mutex};
    m_idle.wait_for(lock, limit, [this] { return m_busy == 0; });
}
