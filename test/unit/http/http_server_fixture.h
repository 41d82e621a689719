#pragma once

#include "common/args.h"
#include "http/http_server.h"
#include "kernel/chain_selection.h"
#include "util/base64.h"
#include "util/interrupts.h"

#include <cstdint>
#include <string>
#include <vector>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

struct HttpReply {
    int status{0}; // 0 when the connection ended without a reply
    std::string headers;
    std::string body;
};

// The HTTP server on a free port of the loopback interface, and a client that opens a connection for every
// request.
class LocalHttpServer
{
public:
    LocalHttpServer()
    {
        SelectChainParams(ChainType::REGTEST);
        m_port = FreePort();
        g_process_args.ForceOption("-rpcport", std::to_string(m_port));
    }
    ~LocalHttpServer() { Stop(); }

    // Handlers are registered before the start or at any time after it.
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

    HttpReply Get(const std::string& uri) const { return Send("GET " + uri, ""); }
    HttpReply Post(const std::string& uri, const std::string& body, const std::string& credentials = "") const
    {
        if (credentials.empty()) return Send("POST " + uri, body);
        const std::vector<unsigned char> bytes{credentials.begin(), credentials.end()};
        return Send("POST " + uri, body, "Authorization: Basic " + Base64Encode(bytes) + "\r\n");
    }
    HttpReply Send(const std::string& request_line, const std::string& body,
                   const std::string& extra_headers = "") const
    {
        const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address = Loopback(m_port);
        std::string received;
        if (connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) {
            const std::string text = request_line + " HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n" +
                                     "Content-Length: " + std::to_string(body.size()) + "\r\n" +
                                     extra_headers + "\r\n" + body;
            send(connection, text.data(), text.size(), MSG_NOSIGNAL);
            char buffer[4096];
            for (ssize_t size; (size = recv(connection, buffer, sizeof(buffer), 0)) > 0;) {
                received.append(buffer, size);
            }
        }
        close(connection);
        const size_t end = received.find("\r\n\r\n");
        if (end == received.npos) return {};
        return {std::stoi(received.substr(received.find(' '))), received.substr(0, end),
                received.substr(end + 4)};
    }

private:
    static sockaddr_in Loopback(uint16_t port)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        return address;
    }
    static uint16_t FreePort()
    {
        const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address = Loopback(0);
        socklen_t length = sizeof(address);
        bind(probe, reinterpret_cast<sockaddr*>(&address), length);
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &length);
        close(probe);
        return ntohs(address.sin_port);
    }

    ShutdownSignal m_interrupt;
    uint16_t m_port;
    bool m_runs{false};
};
