/*
 * Plays a line-based service for tests over real TCP connections. One thread accepts connections
 * and starts a further thread for each, which reads a line, asks the test's function, records the
 * line and sends the reply. The lines are shared under m_mutex, and WaitForLines sleeps on
 * m_line_came until enough are there. Destruction triggers m_stop, which the socket waits watch,
 * and then joins the threads.
 */
#pragma once

#include "net/network_address.h"
#include "net/socket.h"
#include "util/interrupts.h"

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

// A service on the loopback interface that answers each line by a function of the test. Without an answer it
// closes the connection.
class LineServer
{
public:
    using Answer = std::function<std::optional<std::string>(const std::string& line)>;

    explicit LineServer(Answer answer) : m_answer{std::move(answer)}
    {
        in_addr loopback;
        loopback.s_addr = htonl(INADDR_LOOPBACK);
        sockaddr_storage address;
        socklen_t length = sizeof(address);
        // Port 0 lets the system choose a free one. GetSockName then tells which, and m_service is
        // set from that.
        CService{loopback, 0}.GetSockAddr(reinterpret_cast<sockaddr*>(&address), &length);
        EXPECT_EQ(m_listener->Bind(reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(m_listener->Listen(8), 0);
        EXPECT_EQ(m_listener->GetSockName(reinterpret_cast<sockaddr*>(&address), &length), 0);
        EXPECT_TRUE(m_service.SetSockAddr(reinterpret_cast<sockaddr*>(&address), length));
        m_accepting = std::thread{[this] { AcceptAll(); }};
    }
    ~LineServer()
    {
        m_stop.Trigger();
        // The accepting thread adds to m_serving, so it must have ended before the vector is
        // walked.
        m_accepting.join();
        for (std::thread& thread : m_serving) thread.join();
    }

    const CService& Service() const { return m_service; }

    // Waits until so many lines have come, and gives them.
    std::vector<std::string> WaitForLines(size_t count)
    {
        std::unique_lock lock{m_mutex};
        // After 20 seconds the lines are given as they are, perhaps fewer than asked for, so
        // callers must check them.
        m_line_came.wait_for(lock, std::chrono::seconds{20}, [&] { return m_lines.size() >= count; });
        return m_lines;
    }

private:
    void AcceptAll()
    {
        while (!m_stop.IsSet()) {
            Sock::Event occurred = 0;
            // A short wait, so that a triggered m_stop is noticed soon even if nobody connects.
            m_listener->Wait(std::chrono::milliseconds{20}, Sock::RECV, &occurred);
            if (occurred == 0) continue;
            std::shared_ptr<Sock> sock{m_listener->Accept(nullptr, nullptr)};
            m_serving.emplace_back([this, sock = std::move(sock)]() mutable { Serve(std::move(sock)); });
        }
    }

    void Serve(std::shared_ptr<Sock> sock)
    {
        try {
            while (true) {
                std::string line{sock->RecvUntilTerminator('\n', std::chrono::minutes{1}, m_stop, 1'000'000)};
                if (line.ends_with('\r')) line.pop_back();
                // Called without the lock, and by several threads at once if there are several
                // connections. The line is recorded before the reply goes out, so a client that
                // has its reply will find the line in WaitForLines.
                const auto answer = m_answer(line);
                {
                    const std::lock_guard lock{m_mutex};
                    m_lines.push_back(line);
                }
                m_line_came.notify_all();
                if (!answer) return;
                // An empty answer sends nothing and keeps the connection open, unlike a missing
                // one.
                if (!answer->empty()) sock->SendComplete(*answer, std::chrono::seconds{5}, m_stop);
            }
        } catch (const std::runtime_error&) {
            // The other side is gone, or the test is over.
        }
    }

    const Answer m_answer;
    const std::unique_ptr<Sock> m_listener{CreateSockOS(AF_INET, SOCK_STREAM, IPPROTO_TCP)};
    CService m_service;
    InterruptFlag m_stop;
    std::mutex m_mutex;
    std::condition_variable m_line_came;
    std::vector<std::string> m_lines;
    std::thread m_accepting;
    std::vector<std::thread> m_serving; // added to by the accepting thread
};
