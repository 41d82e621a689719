// JSON-RPC over HTTP.
#pragma once

#include "http/rpc_users.h"

#include <any>
#include <memory>

class HTTPServer;
class RPCServer;
class RPCTimerInterface;

// Serves "/" and "/wallet/" for as long as it lives.
class HTTPRPCEndpoint
{
public:
    // Before the HTTP server listens, or clients would come with the cookie of a node that was killed. Both
    // servers must outlive the endpoint. Methods get the context. Null when the users cannot be set up; the
    // log says why.
    static std::unique_ptr<HTTPRPCEndpoint> Create(HTTPServer& http, RPCServer& rpc,
                                                   const RPCUsers::Options& users, const std::any& context);
    ~HTTPRPCEndpoint();
    HTTPRPCEndpoint(const HTTPRPCEndpoint&) = delete;
    HTTPRPCEndpoint& operator=(const HTTPRPCEndpoint&) = delete;

    // Only tells the log: it is the server's interrupt that keeps new requests out.
    void Interrupt() const;

private:
    HTTPRPCEndpoint(HTTPServer& http, RPCServer& rpc, RPCUsers users, const std::any& context);

    HTTPServer& m_http;
    RPCServer& m_rpc;
    const std::unique_ptr<RPCTimerInterface> m_timers;
};
