#pragma once

#include "common/args.h"
#include "http/http_server.h"
#include "kernel/chain_selection.h"
#include "test/support/http_client.h"
#include "test/support/loopback.h"
#include "util/interrupts.h"

#include <string>

// The HTTP server on a port of its own.
class LocalHttpServer
{
public:
    LocalHttpServer()
    {
        SelectChainParams(ChainType::REGTEST);
        g_process_args.ForceOption("-rpcport", std::to_string(m_port.Number()));
    }
    ~LocalHttpServer() { Stop(); }

    void Start()
    {
        m_runs = InitHTTPServer(m_interrupt);
        if (m_runs) StartHTTPServer();
    }
    void Stop()
    {
        if (!m_runs) return;
        InterruptHTTPServer();
        StopHTTPServer();
        m_runs = false;
    }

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
    ShutdownSignal m_interrupt;
    bool m_runs{false};
};
