#pragma once

#include "net/network_address.h"

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class HTTPServer;
struct evhttp_connection;
struct evhttp_request;

enum class HTTPMethod { Unknown, Get, Post, Head, Put };

std::string_view HTTPMethodName(HTTPMethod method);

// A request that waits for its one reply. Destroyed without one, it answers with status 500.
//
// One thread uses it at a time. After WriteReply nothing but the destructor may be called.
class HTTPRequest
{
public:
    // On the server's own thread.
    HTTPRequest(HTTPServer& server, evhttp_request* request);
    ~HTTPRequest();
    HTTPRequest(const HTTPRequest&) = delete;
    HTTPRequest& operator=(const HTTPRequest&) = delete;

    // Path and query as they came.
    const std::string& RequestUri() const { return m_uri; }
    HTTPMethod Method() const { return m_method; }
    // Invalid when the client was gone already.
    const CService& PeerService() const { return m_peer; }
    // A name for the client's connection, which may be gone.
    const evhttp_connection* Connection() const { return m_connection; }
    // Whether the client has closed the connection, so that nobody waits for the reply. In the first second
    // it never counts as abandoned: some clients send a request and leave. Clients on other machines count as
    // gone when they say that they send no more.
    bool IsAbandoned() const;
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

    HTTPServer& m_server;
    // Belongs to the library; null once the reply is under way.
    evhttp_request* m_request;
    const evhttp_connection* const m_connection;
    std::string m_uri;
    HTTPMethod m_method;
    CService m_peer;
    int m_socket;
    const std::chrono::steady_clock::time_point m_arrival{std::chrono::steady_clock::now()};
};

// The first value that the query gives to the key. Throws std::runtime_error for a URI that cannot be read.
std::optional<std::string> QueryParameterFromUri(const std::string& uri, const std::string& key);
