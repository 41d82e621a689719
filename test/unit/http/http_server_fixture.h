#pragma once

#include "http/http_server.h"
#include "test/support/http_client.h"
#include "test/support/loopback.h"
#include "util/interrupts.h"

#include <functional>
#include <memory>
#include <string>
#include <utility>

// An HTTP server on a port of its own. Handlers are registered before the start.
class LocalHttpServer
{
public:
    explicit LocalHttpServer(HTTPServer::Options options = {.worker_threads = 4})
        : m_options{std::move(options)}
    {
        m_options.endpoints = {{"::1", Port()}, {"127.0.0.1", Port()}};
        // A busy machine is no reason to hang up.
        if (m_options.timeout == DEFAULT_HTTP_SERVER_TIMEOUT) m_options.timeout = 300;
        Stop();
    }

    // What is to be done between Listen and Start of the server may be handed over.
    void Start(const std::function<void()>& prepare = [] {})
    {
        m_runs = m_server->Listen();
        if (!m_runs) return;
        prepare();
        m_server->Start();
    }
    // Leaves a new server in its place.
    void Stop()
    {
        m_server.reset();
        m_server = std::make_unique<HTTPServer>(m_options, m_interrupt);
        m_runs = false;
    }
    HTTPServer& operator*() { return *m_server; }
    HTTPServer* operator->() { return m_server.get(); }

    bool IsRunning() const { return m_runs; }
    uint16_t Port() const { return m_port.Number(); }
    HttpReply Get(const std::string& path) const { return SendHttpRequest(Port(), {"GET", path, "", ""}); }
    HttpReply Post(const std::string& path, const std::string& body,
                   const std::string& credentials = "") const
    {
        return SendHttpRequest(Port(), {"POST", path, credentials, body});
    }

private:
    const ClaimedPort m_port;
    HTTPServer::Options m_options;
    const ShutdownSignal m_interrupt;
    std::unique_ptr<HTTPServer> m_server;
    bool m_runs{false};
};
