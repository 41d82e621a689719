/*
 * Keeps book of the HTTP server's connections and decides which must go when there are too many,
 * or when strangers hold too much memory. A connection is admitted shortly after the library asks
 * for its buffers; from then on a callback counts its input and searches the headers for
 * credentials, which turn a stranger into a trusted client. Requests and replies are entered as
 * they come, and their bytes are forgotten when the last open request ends. The mutex guards the
 * table and its totals, which must always agree with the entries. Closing removes an entry.
 */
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
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace {

constexpr size_t MAX_BODY_SIZE = 0x8000000;
// For clients who may not call: enough for any call that is to be refused in a friendly way.
constexpr size_t MAX_REFUSED_BODY = 0x10000;
// Of all requests that strangers send. Many programs show their credentials only when they are asked, after
// the whole request.
constexpr size_t MAX_RECEIVED = 256 << 20;
constexpr size_t MAX_LINE = 8192; // and of all headers
// Of all replies that strangers have not fetched. Above the first limit slow clients are cut off, above the
// second one anybody.
constexpr size_t MAX_UNSENT_FOR_SLOW = 256 << 20;
constexpr size_t MAX_UNSENT = 1 << 30;
constexpr size_t MIN_BYTES_PER_SECOND = 4 << 20;
// Lowercase, because lines are lowered before the comparison. The colon keeps longer header names
// from matching.
constexpr std::string_view AUTHORIZATION = "authorization:";

// A request that has just come.
bool HasUnreadInput(evhttp_connection* connection)
{
    // Stays 0 if ioctl fails, which then counts as no input.
    int bytes = 0;
    ioctl(bufferevent_getfd(evhttp_connection_get_bufferevent(connection)), FIONREAD, &bytes);
    return bytes > 0;
}

evhttp_connection* ConnectionOf(evhttp_request* request)
{
    evhttp_connection* const connection = evhttp_request_get_connection(request);
    FATAL_CHECK(connection);
    return connection;
}

} // namespace

void HTTPConnections::Watch(evhttp* server, AddressRule is_allowed)
{
    // Stored before the callback is set, as Admit calls it for each arrival.
    m_is_allowed = std::move(is_allowed);
    // The small limit holds for every new connection until Admit raises it for allowed addresses.
    evhttp_set_max_body_size(server, MAX_REFUSED_BODY);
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
    // Has no socket yet; the library sets it for the accepted connection.
    bufferevent* const buffers = bufferevent_socket_new(base, -1, 0);
    if (!buffers) return nullptr;
    auto arrival = std::make_unique<Arrival>(static_cast<HTTPConnections*>(self), buffers);
    const auto admit = [](evutil_socket_t, short, void* argument) {
        const std::unique_ptr<Arrival> arrived{static_cast<Arrival*>(argument)};
        void* connection = nullptr;
        // The library stores the connection as the callbacks' argument. If there is none, nothing
        // is left to admit.
        bufferevent_getcb(arrived->buffers, nullptr, nullptr, nullptr, &connection);
        if (connection) arrived->owner->Admit(static_cast<evhttp_connection*>(connection));
        bufferevent_decref(arrived->buffers);
    };
    // A reference for the pending event, so that the buffers outlive a connection that is closed
    // before admit runs. Admit gives it back.
    bufferevent_incref(buffers);
    const timeval now{};
    // A timeout of zero runs admit on a later turn of the event loop, not within this call. Once
    // the event is accepted, it owns the arrival.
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
    // An address that is missing or not allowed isn't closed here; it only keeps the small body
    // limit.
    const bool is_allowed = address && m_is_allowed(address);
    Connection* connection = nullptr;
    {
        const UniqueLock lock{m_mutex};
        const Connection arrived{this, handle, std::chrono::steady_clock::now()};
        // The input callback keeps this pointer, so the entry must not move in memory until Remove
        // erases it.
        connection = &m_connections.try_emplace(handle, arrived).first->second;
    }
    evhttp_connection_set_closecb(
        handle,
        [](evhttp_connection* closed, void* self) { static_cast<HTTPConnections*>(self)->Remove(closed); },
        this);
    if (is_allowed) evhttp_connection_set_max_body_size(handle, MAX_BODY_SIZE);
    evbuffer_add_cb(bufferevent_get_input(evhttp_connection_get_bufferevent(handle)), &HandleInput,
                    connection);
    // Must come last, as it may free this very connection.
    MakeRoom(handle);
}

// Finds one connection to give up for the newcomer. Within a group the order is: idle, waiting,
// slow to fetch its reply, and for strangers also those still sending. If nobody qualifies, the
// newcomer itself goes.
void HTTPConnections::MakeRoom(evhttp_connection* newcomer)
{
    struct {
        Connection* silent{nullptr};
        Connection* waiting{nullptr};
        Connection* deaf{nullptr};
        Connection* speaking{nullptr};
    } strangers, clients;
    Connection* closed = nullptr;
    {
        const UniqueLock lock{m_mutex};
        if (m_connections.size() <= MAX_HTTP_CONNECTIONS) return;
        size_t count = 0;
        size_t stranger_count = 0;
        for (auto& [handle, connection] : m_connections) {
            // Already asked to leave, so it neither counts nor is chosen twice.
            if (connection.is_called_back) continue;
            ++count;
            if (!connection.is_trusted) ++stranger_count;
            // Counted, but no candidate: it is closed only when no other is found.
            if (handle == newcomer) continue;
            auto& group = connection.is_trusted ? clients : strangers;
            // Keeps the connection whose given time lies furthest back.
            const auto consider = [&connection](Connection*& oldest, Time Connection::*since) {
                if (!oldest || connection.*since < oldest->*since) oldest = &connection;
            };
            if (connection.is_waiting) {
                consider(group.waiting, &Connection::waiting_since);
            } else if (connection.open_requests > 0) {
                // A busy connection that is neither waiting nor slow is left alone.
                if (FetchesSlowly(connection)) consider(group.deaf, &Connection::unsent_since);
            } else if (!HasUnreadInput(connection.handle)) {
                consider(group.silent, &Connection::last_sign);
            } else if (!connection.is_trusted) {
                // Trusted clients with unread input are spared, since their request has just come.
                consider(group.speaking, &Connection::last_sign);
            }
        }
        if (count <= MAX_HTTP_CONNECTIONS) return;
        // The first group pays first. Strangers do so only while they exceed their share;
        // otherwise clients come first.
        if (stranger_count <= MAX_HTTP_STRANGERS) std::swap(strangers, clients);
        for (const auto& group : {strangers, clients}) {
            if ((closed = group.silent)) break;
            if (group.waiting) {
                // Only marked here; whoever handles the wait learns of it through IsCalledBack.
                group.waiting->is_called_back = true;
                return;
            }
            if (group.deaf) return CutOff(*group.deaf);
            if ((closed = group.speaking)) break;
        }
    }
    LOG_DEBUG(LogCategory::HTTP, "Too many HTTP connections, closing %s\n",
              closed ? "an idle one" : "the new one");
    // Outside the lock, because freeing runs the close callback, and Remove takes the mutex
    // itself.
    evhttp_connection_free(closed ? closed->handle : newcomer);
}

// The library notices it and cleans up.
void HTTPConnections::CutOff(Connection& connection)
{
    LOG_DEBUG(LogCategory::HTTP, "Closing a connection that takes too long\n");
    // Takes the bytes off the totals at once, so that the loops in CountInput and AddReply make
    // progress and don't pick this connection again.
    ForgetBytes(connection);
    // Only shuts the socket down. The entry stays in the table, so callers may go on iterating
    // over it.
    shutdown(bufferevent_getfd(evhttp_connection_get_bufferevent(connection.handle)), SHUT_RDWR);
}

// Sees what has arrived before the library reads it.
void HTTPConnections::HandleInput(evbuffer* buffer, const evbuffer_cb_info* info, void* argument)
{
    // The callback also runs when the library takes bytes out.
    if (info->n_added == 0) return;
    Connection& connection = *static_cast<Connection*>(argument);
    // Beyond the headers there is nothing to find, and the way to the end of a large buffer is long.
    const bool is_body = connection.received >= MAX_LINE;
    {
        const UniqueLock lock{connection.owner->m_mutex};
        // Runs after is_body was determined, so a first large piece that crosses the limit is
        // still searched.
        connection.owner->CountInput(connection, info->n_added);
    }
    if (!connection.owner->m_authorizer || is_body || connection.is_trusted || connection.was_refused) return;
    std::string bytes(std::min(info->n_added, evbuffer_get_length(buffer)), '\0');
    evbuffer_ptr start;
    // Only the new bytes at the buffer's end: with 500 in it and 200 just added, copying starts at
    // 300. Earlier ones were searched when they came.
    if (evbuffer_ptr_set(buffer, &start, evbuffer_get_length(buffer) - bytes.size(), EVBUFFER_PTR_SET) != 0) {
        return;
    }
    evbuffer_copyout_from(buffer, &start, bytes.data(), bytes.size());
    connection.owner->LookForCredentials(connection, bytes);
}

void HTTPConnections::CountInput(Connection& connection, size_t bytes)
{
    connection.last_sign = std::chrono::steady_clock::now();
    // Clients count only as alive; their bytes are in no total.
    if (connection.is_trusted) return;
    // Start of the current tally, which ForgetBytes sets back to zero.
    if (connection.received == 0) connection.received_since = connection.last_sign;
    connection.received += bytes;
    m_received += bytes;
    // m_received is the sum over all strangers, so while it is above the limit there is one with
    // bytes to cut off. The one that began earliest goes first, which may be the sender itself.
    while (m_received > MAX_RECEIVED) {
        Connection* slowest = nullptr;
        for (auto& [handle, other] : m_connections) {
            if (other.is_trusted || other.received == 0) continue;
            if (!slowest || other.received_since < slowest->received_since) slowest = &other;
        }
        CutOff(*slowest);
    }
}

void HTTPConnections::ForgetBytes(Connection& connection)
{
    const size_t received = std::exchange(connection.received, 0);
    const size_t unsent = std::exchange(connection.unsent, 0);
    // Only strangers' bytes were added to the totals, so only theirs are taken off.
    if (connection.is_trusted) return;
    m_received -= received;
    m_unsent -= unsent;
}

// Any line counts, since it matters only that the client has them; but the first one decides, or a body could
// try a thousand passwords.
void HTTPConnections::LookForCredentials(Connection& connection, std::string_view bytes)
{
    while (!bytes.empty() && !connection.is_trusted && !connection.was_refused) {
        const size_t end = bytes.find('\n');
        const std::string_view part = bytes.substr(0, end);
        std::string& line = connection.line;
        // Lines may arrive in pieces, so the start is kept in the connection. At most one byte
        // over the limit is stored, which is enough to mark the line as too long without letting
        // it grow.
        if (line.size() <= MAX_LINE) line += part.substr(0, MAX_LINE + 1 - line.size());
        if (end == bytes.npos) return;
        bytes.remove_prefix(end + 1);
        const std::string finished = std::exchange(line, {});
        if (finished.size() > MAX_LINE || finished.size() < AUTHORIZATION.size() ||
            LowercaseAscii(finished.substr(0, AUTHORIZATION.size())) != AUTHORIZATION) {
            continue;
        }
        // Asked before the mutex is taken, so other connections need not wait for the answer.
        const bool is_client =
            m_authorizer(TrimWhitespace(std::string_view{finished}.substr(AUTHORIZATION.size())));
        connection.was_refused = !is_client;
        const UniqueLock lock{m_mutex};
        // Must precede the change to trusted, after which ForgetBytes would leave the totals too
        // high.
        if (is_client) ForgetBytes(connection);
        connection.is_trusted = is_client;
    }
}

void HTTPConnections::AddRequest(evhttp_request* request)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(ConnectionOf(request));
    if (found == m_connections.end()) return;
    // m_busy counts connections with open requests, not the requests: only the first one raises
    // it.
    if (found->second.open_requests++ == 0) ++m_busy;
    evhttp_request_set_on_complete_cb(
        request,
        [](evhttp_request* completed, void* self) {
            static_cast<HTTPConnections*>(self)->FinishRequest(completed);
        },
        this);
}

void HTTPConnections::BeginWait(const evhttp_connection* client)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(client);
    if (found == m_connections.end()) return;
    found->second.is_waiting = true;
    found->second.waiting_since = std::chrono::steady_clock::now();
}

void HTTPConnections::EndWait(const evhttp_connection* client)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(client);
    if (found != m_connections.end()) found->second.is_waiting = false;
}

bool HTTPConnections::IsCalledBack(const evhttp_connection* client) const
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(client);
    // False for a connection that is already gone.
    return found != m_connections.end() && found->second.is_called_back;
}

void HTTPConnections::AddReply(evhttp_request* request, size_t bytes)
{
    const evhttp_connection* const handle = evhttp_request_get_connection(request);
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(handle);
    if (found == m_connections.end()) return;
    // A further reply doesn't restart the clock while earlier bytes are still counted.
    if (found->second.unsent == 0) found->second.unsent_since = std::chrono::steady_clock::now();
    found->second.unsent += bytes;
    // A client's unsent bytes are kept for FetchesSlowly but stay out of the total.
    if (found->second.is_trusted) return;
    m_unsent += bytes;
    while (m_unsent > MAX_UNSENT_FOR_SLOW) {
        Connection* largest = nullptr;
        for (auto& [other, connection] : m_connections) {
            // The connection that gets this reply is never cut off for it.
            if (other == handle || connection.is_trusted || connection.unsent == 0) continue;
            // Up to 1 GiB only slow ones are cut off, above that also the quick ones. The largest
            // goes first.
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
    if (connection.unsent == 0) return false;
    const size_t left =
        evbuffer_get_length(bufferevent_get_output(evhttp_connection_get_bufferevent(connection.handle)));
    const std::chrono::duration<double> waited = std::chrono::steady_clock::now() - connection.unsent_since;
    // The counted bytes minus those left are what was fetched. With 20 MiB counted and 15 MiB left
    // after 2 seconds, 5 MiB were fetched where 8 were due: slow.
    return waited.count() > 1 && connection.unsent < left + waited.count() * MIN_BYTES_PER_SECOND;
}

void HTTPConnections::FinishRequest(evhttp_request* request)
{
    const UniqueLock lock{m_mutex};
    const auto found = m_connections.find(ConnectionOf(request));
    if (found == m_connections.end() || found->second.open_requests == 0) return;
    if (found->second.open_requests > 1) {
        // The bytes stay counted until the last open request ends.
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
    // Before the erasure, or the totals and m_busy would go on counting a connection that is gone.
    EndRequests(found->second);
    m_connections.erase(found);
}

void HTTPConnections::EndRequests(Connection& connection)
{
    ForgetBytes(connection);
    // Idle time starts anew here; MakeRoom picks the longest idle by it.
    connection.last_sign = std::chrono::steady_clock::now();
    // Lowers m_busy just once for each busy connection, even if the close follows the last
    // request.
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
    // The lock is released during the wait, so that requests can finish. Returns silently at the
    // limit too; BusyCount tells whether any are left.
    m_idle.wait_for(lock, limit, [this]() REQUIRES(m_mutex) { return m_busy == 0; });
}
