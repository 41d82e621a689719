/*
 * Wraps one libevent request and sees that it gets one reply. The constructor copies out what is
 * needed later, such as URI, peer and socket number, since the library may free the connection
 * while the request still waits. Every reply ends in Reply, which fills the library's output
 * buffer and hands the request to HTTPServer::SendReply. From then on m_request is null, which
 * tells the destructor that no 500 is owed. Reply headers have to be added before that, because
 * they go through m_request.
 */
#include "http/http_request.h"

#include "http/http_server.h"
#include "http/other_end.h"
#include "logging/logger.h"
#include "net/name_lookup.h"
#include "util/checks.h"

#include <memory>
#include <stdexcept>

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/http.h>
#include <event2/keyvalq_struct.h>
#include <poll.h>
#include <sys/socket.h>

namespace {

// Below this size copying a body is cheaper than keeping it.
constexpr size_t MIN_REFERENCED_BODY = 4096;
constexpr std::chrono::seconds TIME_TO_LEAVE{1};

HTTPMethod MethodOf(evhttp_request* request)
{
    switch (evhttp_request_get_command(request)) {
    case EVHTTP_REQ_GET: return HTTPMethod::Get;
    case EVHTTP_REQ_POST: return HTTPMethod::Post;
    case EVHTTP_REQ_HEAD: return HTTPMethod::Head;
    case EVHTTP_REQ_PUT: return HTTPMethod::Put;
    default: return HTTPMethod::Unknown;
    }
}

// Gives -1 when the connection is gone already. PeerOf then leaves the address unset, and
// IsAbandoned counts the client as gone once the first second is over.
int SocketOf(evhttp_request* request)
{
    evhttp_connection* const connection = evhttp_request_get_connection(request);
    return connection ? bufferevent_getfd(evhttp_connection_get_bufferevent(connection)) : -1;
}

CService PeerOf(int socket)
{
    sockaddr_storage address;
    socklen_t length = sizeof(address);
    auto* const generic_address = reinterpret_cast<sockaddr*>(&address);
    CService service;
    if (getpeername(socket, generic_address, &length) == 0) {
        service.SetSockAddr(generic_address, length);
    }
    return ToCJDNSIfReachable(service);
}

template <typename Bytes>
void AppendBody(evbuffer* buffer, Bytes body)
{
    if (body.size() < MIN_REFERENCED_BODY) {
        evbuffer_add(buffer, body.data(), body.size());
        return;
    }
    // The buffer only points at these bytes, so the body moves to the heap, and the callback
    // deletes it when the library has finished with it. A body of 4095 bytes is copied above, one
    // of 4096 comes here.
    auto* const kept = new Bytes{std::move(body)};
    evbuffer_add_reference(
        buffer, kept->data(), kept->size(),
        [](const void*, size_t, void* bytes) { delete static_cast<Bytes*>(bytes); }, kept);
}

} // namespace

std::string_view HTTPMethodName(HTTPMethod method)
{
    switch (method) {
    case HTTPMethod::Unknown: return "unknown";
    case HTTPMethod::Get: return "GET";
    case HTTPMethod::Post: return "POST";
    case HTTPMethod::Head: return "HEAD";
    case HTTPMethod::Put: return "PUT";
    }
    FATAL_CHECK(false);
    return {};
}

// The library may free the connection at any time after this.
HTTPRequest::HTTPRequest(HTTPServer& server, evhttp_request* request)
    : m_server{server}, m_request{request},
      m_connection{evhttp_request_get_connection(request)}, m_uri{evhttp_request_get_uri(request)},
      m_method{MethodOf(request)}, m_peer{PeerOf(SocketOf(request))}, m_socket{SocketOf(request)}
{
}

HTTPRequest::~HTTPRequest()
{
    if (!m_request) return;
    LOG_INFO("%s: Unhandled request\n", __func__);
    WriteReply(500, "Unhandled request");
}

std::pair<bool, std::string> HTTPRequest::FindHeader(const char* name) const
{
    const evkeyvalq* const headers = evhttp_request_get_input_headers(m_request);
    FATAL_CHECK(headers);
    const char* const value = evhttp_find_header(headers, name);
    return {value != nullptr, value ? value : ""};
}

// The library closes the socket before the reply only when the client is gone, whatever its number means
// then.
bool HTTPRequest::IsAbandoned() const
{
    if (std::chrono::steady_clock::now() - m_arrival < TIME_TO_LEAVE) return false;
    pollfd state{.fd = m_socket, .events = POLLRDHUP, .revents = 0};
    // A result of 0 means that nothing has happened on the socket, so the client still waits; a
    // failed poll counts the same. Without a socket poll is skipped, revents stays 0, and the next
    // line reports the request as abandoned.
    if (m_socket >= 0 && poll(&state, 1, /*timeout=*/0) <= 0) return false;
    // POLLRDHUP alone says that the other side sends no more, though it may still read, so only
    // then does it matter who holds the other end. With POLLHUP or POLLERR beside it the client is
    // gone.
    return state.revents != POLLRDHUP || !IsOtherEndHeldHere(m_socket);
}

std::string HTTPRequest::TakeBody()
{
    evbuffer* const buffer = evhttp_request_get_input_buffer(m_request);
    if (!buffer) return {};
    std::string body(evbuffer_get_length(buffer), '\0');
    evbuffer_remove(buffer, body.data(), body.size());
    return body;
}

std::optional<std::string> HTTPRequest::QueryParameter(const std::string& key) const
{
    return QueryParameterFromUri(m_uri, key);
}

void HTTPRequest::AddReplyHeader(const char* name, const char* value)
{
    evkeyvalq* const headers = evhttp_request_get_output_headers(m_request);
    FATAL_CHECK(headers);
    evhttp_add_header(headers, name, value);
}

template <typename Bytes>
void HTTPRequest::Reply(int status, Bytes body, std::optional<std::chrono::milliseconds> delay)
{
    FATAL_CHECK(m_request);
    if (m_server.IsToClose(m_connection)) AddReplyHeader("Connection", "close");
    evbuffer* const buffer = evhttp_request_get_output_buffer(m_request);
    FATAL_CHECK(buffer);
    // A HEAD reply carries no body and so adds nothing to the unsent bytes, but its Content-Length
    // still names the body's size.
    const size_t bytes = m_method == HTTPMethod::Head ? 0 : body.size();
    if (m_method == HTTPMethod::Head) {
        AddReplyHeader("Content-Length", std::to_string(body.size()).c_str());
    } else {
        AppendBody(buffer, std::move(body));
    }

    m_server.SendReply(std::exchange(m_request, nullptr), status, bytes, delay);
}

// The inline callers in the header need the template elsewhere, so both body types are
// instantiated here. A third type would need its own line.
template void HTTPRequest::Reply(int, std::string, std::optional<std::chrono::milliseconds>);
template void HTTPRequest::Reply(int, std::vector<unsigned char>, std::optional<std::chrono::milliseconds>);

std::optional<std::string> QueryParameterFromUri(const std::string& uri, const std::string& key)
{
    const std::unique_ptr<evhttp_uri, void (*)(evhttp_uri*)> parsed{evhttp_uri_parse(uri.c_str()),
                                                                    evhttp_uri_free};
    if (!parsed) {
        throw std::runtime_error{"URI parsing failed, it likely contained RFC 3986 invalid characters"};
    }
    const char* const query = evhttp_uri_get_query(parsed.get());
    if (!query) return std::nullopt;

    evkeyvalq pairs;
    if (evhttp_parse_query_str(query, &pairs) != 0) return std::nullopt;
    std::optional<std::string> value;
    // Stops at the first match: for "a=1&a=2" and the key "a" the result is "1". The value is
    // copied, since the pairs are freed below.
    for (const evkeyval* pair = pairs.tqh_first; pair && !value; pair = pair->next.tqe_next) {
        if (key == pair->key) value = pair->value;
    }
    evhttp_clear_headers(&pairs);
    return value;
}
