/*
 * Runs real servers on loopback ports and talks to them through complete requests or raw
 * connections. The tests cover the choice of handlers, the sharing of few workers and connections
 * among many clients, the fate of large replies, and an orderly end. Handlers are registered
 * before the start and run on the server's threads, so a test steers them through a Gate or atomic
 * values. Several tests depend on timing: they sleep until the server can tell a stalled client
 * from a slow one.
 */
#include "http/http_connections.h"
#include "test/unit/http/http_server_fixture.h"

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <future>
#include <memory>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Holds a worker until the test lets it go.
class Gate
{
public:
    // Counts the arrival, then blocks until Open. Once open the gate stays open, and later callers
    // go straight through.
    void Pass()
    {
        std::unique_lock lock{m_mutex};
        ++m_waiting;
        // Workers and the test wait on the same condition variable for different things, so all
        // are woken and each checks its own condition.
        m_changed.notify_all();
        m_changed.wait(lock, [this] { return m_is_open; });
    }
    // Returns when that many calls of Pass have begun in total; the count never goes down.
    void AwaitArrival(int count = 1)
    {
        std::unique_lock lock{m_mutex};
        m_changed.wait(lock, [&] { return m_waiting >= count; });
    }
    void Open()
    {
        // The flag changes under the mutex, otherwise a waiter between its check and its sleep
        // could miss the notification and sleep on.
        const std::lock_guard lock{m_mutex};
        m_is_open = true;
        m_changed.notify_all();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_waiting{0};
    bool m_is_open{false};
};

class HttpServer : public testing::Test
{
protected:
    // The server is captured by reference and has to outlive the call. The future waits for its
    // thread when it is destroyed, so a request that is never answered would hang the test there.
    static std::future<HttpReply> GetLater(const LocalHttpServer& server, const std::string& uri)
    {
        return std::async(std::launch::async, [&server, uri] { return server.Get(uri); });
    }

    LocalHttpServer server;
};

// The reply shows both which handler ran and what it was given as the rest of the path. The name
// is captured by value because the handler outlives this call.
HTTPHandlerFn Name(const std::string& name)
{
    return [name](HTTPRequest* request, const std::string& remainder) {
        request->WriteReply(200, name + ":" + remainder);
        return true;
    };
}

} // namespace

TEST_F(HttpServer, TheFirstFittingHandlerAnswers)
{
    // The second argument asks for an exact match, without it the path is a prefix. Registration
    // order decides between prefixes, so "/a/b/" must come before "/a/" to be reached at all.
    server->RegisterHandler("/", true, Name("root"));
    server->RegisterHandler("/a/b/", false, Name("b"));
    server->RegisterHandler("/a/", false, Name("a"));
    server.Start();
    EXPECT_EQ(server.Get("/").body, "root:");
    EXPECT_EQ(server.Get("/a/b/c?d=1").body, "b:c?d=1");
    // Without its last slash the path does not fit "/a/b/" and falls to "/a/", which leaves "b".
    EXPECT_EQ(server.Get("/a/b").body, "a:b");
    EXPECT_EQ(server.Get("/c").status, 404);
    EXPECT_EQ(SendHttpRequest(server.Port(), {"DELETE", "/", "", ""}).status, 405);
}

TEST_F(HttpServer, AHeadRequestGetsNoBody)
{
    server->RegisterHandler("/", true, Name("root"));
    server.Start();
    const HttpReply reply = SendHttpRequest(server.Port(), {"HEAD", "/", "", ""});
    EXPECT_EQ(reply.status, 200);
    // The length is that of "root:", the body a GET would have received.
    EXPECT_EQ(reply.headers.at("content-length"), "5");
    EXPECT_EQ(reply.body, "");
}

TEST(HttpWorkers, AnyNumberOfWaitingClientsLeavesThreadsForOthers)
{
    Gate gate;
    LocalHttpServer server{{.worker_threads = 1}};
    server->RegisterHandler("/wait", true, [&](HTTPRequest* request, const std::string&) {
        {
            // While this object lives the waiting handler does not use up the only worker. The
            // inner scope ends it before the reply is written.
            const HTTPWorkerBreak worker_break;
            gate.Pass();
        }
        request->WriteReply(200);
        return true;
    });
    server->RegisterHandler("/", true, Name("root"));
    server.Start();
    std::vector<std::future<HttpReply>> waiting;
    for (int i = 0; i < 20; ++i) {
        waiting.push_back(std::async(std::launch::async, [&] { return server.Get("/wait"); }));
    }
    // Twenty handlers are now inside the gate at the same time, although the server was given one
    // worker.
    gate.AwaitArrival(20);
    EXPECT_EQ(server.Get("/").body, "root:");
    gate.Open();
    for (std::future<HttpReply>& reply : waiting) EXPECT_EQ(reply.get().status, 200);
}

TEST_F(HttpServer, IdleConnectionsMakeRoomForOthers)
{
    server->RegisterHandler("/", true, Name("root"));
    server.Start();
    std::vector<std::unique_ptr<LoopbackConnection>> idle;
    for (size_t i = 0; i < 2 * MAX_HTTP_CONNECTIONS; ++i) {
        idle.push_back(std::make_unique<LoopbackConnection>(server.Port()));
    }
    // A full server must close an idle connection to accept this one, and the oldest goes first.
    EXPECT_EQ(server.Get("/").status, 200);
    EXPECT_EQ(idle.front()->Receive(), ""); // closed
}

// A server whose authorizer accepts whatever credentials are sent, so a request with an
// Authorization header comes from a client and one without from a stranger. Its "/wait" handler
// holds on until the server calls it back or the test sets is_over.
class CrowdedServer : public HttpServer
{
protected:
    static constexpr const char* CLIENT = "any:body";

    CrowdedServer()
    {
        server->RegisterHandler("/", true, Name("root"));
        server->RegisterHandler("/wait", true, [this](HTTPRequest* request, const std::string&) {
            const HTTPWorkerBreak worker_break;
            ++waiting;
            while (!worker_break.IsCalledBack() && !is_over)
                std::this_thread::sleep_for(std::chrono::milliseconds{1});
            // The count falls before the reply is written. Whoever has received the reply can rely
            // on the lower count, as the refilling in the next but one test does.
            --waiting;
            request->WriteReply(200, "what there is");
            return true;
        });
        server->SetAuthorizer([](std::string_view) { return true; });
        server.Start();
    }

    std::atomic<size_t> waiting{0};
    std::atomic<bool> is_over{false};
};

TEST_F(CrowdedServer, SilentStrangersNeverPushOutAClient)
{
    LoopbackConnection client{server.Port()};
    std::vector<std::unique_ptr<LoopbackConnection>> strangers;
    for (int i = 0; i < 3; ++i) {
        // The header is complete and names a client, but one byte of the body is missing. The
        // connection is thus neither idle nor finished while the strangers arrive.
        client.Send("POST / HTTP/1.1\r\nAuthorization: x\r\nContent-Length: 2\r\n\r\n1");
        for (size_t j = 0; j < 2 * MAX_HTTP_CONNECTIONS; ++j) {
            strangers.push_back(std::make_unique<LoopbackConnection>(server.Port()));
        }
        EXPECT_EQ(server.Get("/").status, 200); // all of them have been seen
        // The same connection serves all three rounds, so it also has to survive between requests.
        client.Send("2");
        EXPECT_TRUE(client.Receive().starts_with("HTTP/1.1 200"));
    }
}

TEST_F(CrowdedServer, TheLongestWaitEndsWhenAllClientsWait)
{
    std::vector<std::future<HttpReply>> waits;
    // Starts one more waiting call and returns only when its handler is running, so the order in
    // the vector is the order of arrival. The minimum is needed because finished calls stay in the
    // vector while at most MAX_HTTP_CONNECTIONS of them wait.
    const auto wait = [&] {
        waits.push_back(std::async(std::launch::async, [&] { return server.Post("/wait", "", CLIENT); }));
        const size_t count = std::min(waits.size(), MAX_HTTP_CONNECTIONS);
        while (waiting < count) std::this_thread::yield();
    };
    while (waits.size() < MAX_HTTP_CONNECTIONS) wait();
    for (size_t i = 0; i < 3; ++i) {
        // All connections are taken by waiting clients. This call makes the server call back the
        // oldest, which is waits[0] in the first round, waits[1] in the second.
        EXPECT_EQ(server.Post("/", "", CLIENT).body, "root:");
        const HttpReply reply = waits[i].get();
        EXPECT_EQ(reply.body, "what there is");
        EXPECT_EQ(reply.headers.at("connection"), "close");
        // Fills the place again, so that the next round also starts with a full server.
        wait();
    }
    // Destroying the futures waits for their threads, and the calls still open would not return
    // without this.
    is_over = true;
}

TEST_F(HttpServer, ClientsWhoFetchNothingMakeRoomForOthers)
{
    // Writing to a connection that the other side has closed raises SIGPIPE, which by default ends
    // the process.
    std::signal(SIGPIPE, SIG_IGN); // as every program of ours does
    server->RegisterHandler("/", true, Name("root"));
    server->RegisterHandler("/large", true, [](HTTPRequest* request, const std::string&) {
        request->WriteReply(200, std::string(12 << 20, 'x')); // more than the system buffers
        return true;
    });
    server.Start();
    std::vector<std::unique_ptr<LoopbackConnection>> deaf;
    for (size_t i = 0; i < MAX_HTTP_CONNECTIONS; ++i) {
        deaf.push_back(std::make_unique<LoopbackConnection>(server.Port()));
        deaf.back()->Send("GET /large HTTP/1.1\r\n\r\n");
        // The first bytes prove that the reply is under way. After that the client reads nothing
        // more, and the rest stays with the server.
        EXPECT_NE(deaf.back()->Receive(), "");
    }
    std::this_thread::sleep_for(std::chrono::seconds{4}); // what the system buffers is fetched at once
    EXPECT_EQ(server.Get("/").body, "root:");
}

class LargeReplies : public HttpServer
{
protected:
    static constexpr size_t SIZE = 60 << 20;

    LargeReplies()
    {
        std::signal(SIGPIPE, SIG_IGN); // as every program of ours does
        server->RegisterHandler("/", true, [](HTTPRequest* request, const std::string&) {
            request->WriteReply(200, std::string(SIZE, 'x'));
            return true;
        });
        server.Start();
    }
};

// Five replies of 60 MiB are fetched at once, 300 MiB in all, and none may be cut short.
TEST_F(LargeReplies, AreKeptForAllWhoFetchThem)
{
    const auto fetch = [this] {
        try {
            return server.Get("/").body.size();
        } catch (const std::runtime_error&) {
            // A dropped connection counts as nothing received, so it spoils this attempt instead
            // of ending the test.
            return size_t{0};
        }
    };
    const auto all_arrive = [&] {
        std::vector<std::future<size_t>> calls;
        for (int i = 0; i < 5; ++i) calls.push_back(std::async(std::launch::async, fetch));
        size_t whole = 0;
        // The comparison is made first, and its result adds 0 or 1.
        for (auto& call : calls) whole += call.get() == SIZE;
        return whole == calls.size();
    };
    // On a busy machine the clients themselves may be too slow for a while.
    bool arrived = false;
    for (int attempts = 0; attempts < 10 && !arrived; ++attempts) arrived = all_arrive();
    EXPECT_TRUE(arrived);
}

TEST_F(LargeReplies, AreDroppedWhenNobodyFetchesThem)
{
    std::vector<std::unique_ptr<LoopbackConnection>> clients;
    for (int i = 0; i < 6; ++i) {
        clients.push_back(std::make_unique<LoopbackConnection>(server.Port()));
        // The request to close makes the reading loop below end after a whole reply, where a
        // connection kept open would make it wait for more.
        clients.back()->Send("GET / HTTP/1.1\r\nConnection: close\r\n\r\n");
    }
    // Nothing from a connection that was closed or reset, which may happen before its first byte.
    const auto receive = [](LoopbackConnection& client) {
        try {
            return client.Receive().size();
        } catch (const std::runtime_error&) {
            return size_t{0};
        }
    };
    int dropped = 0;
    // Each client takes its first piece and then stops, so all six replies have begun before the
    // pause.
    for (const auto& client : clients) receive(*client);
    std::this_thread::sleep_for(std::chrono::seconds{2}); // what the system buffers is fetched at once
    // A client that does read gets its whole reply, for which memory has to be freed by dropping
    // others.
    EXPECT_EQ(server.Get("/").body.size(), SIZE);
    for (const auto& client : clients) {
        size_t received = 0;
        while (const size_t size = receive(*client)) received += size;
        // Buffers of the system may still deliver part of a dropped reply, so less than half
        // counts as dropped. The bounds below demand that some are dropped but not all.
        dropped += received < SIZE / 2;
    }
    EXPECT_GE(dropped, 2);
    EXPECT_LT(dropped, 6);
}

TEST_F(LargeReplies, AreWholeForClientsThatOnlyEndTheirSending)
{
    LoopbackConnection client{server.Port()};
    client.Send("GET / HTTP/1.1\r\n\r\n");
    // Closes one direction only. The server must not take this for a client that has gone, and it
    // closes the connection after the reply, which ends the loop.
    client.EndSending();
    size_t received = 0;
    while (const size_t size = client.Receive().size()) received += size;
    // Headers are counted too, so a whole reply is larger than SIZE.
    EXPECT_GT(received, SIZE);
}

TEST(HttpReplies, MayTakeLongerThanTheTimeLimit)
{
    std::signal(SIGPIPE, SIG_IGN); // as every program of ours does
    constexpr size_t SIZE = 60 << 20;
    LocalHttpServer server{{.worker_threads = 1, .timeout = 3}};
    server->RegisterHandler("/", true, [](HTTPRequest* request, const std::string&) {
        request->WriteReply(200, std::string(SIZE, 'x'));
        return true;
    });
    server.Start();
    LoopbackConnection client{server.Port()};
    client.Send("GET / HTTP/1.1\r\n\r\n");
    size_t received = 0;
    while (const size_t size = client.Receive().size()) { // in a thousand pieces
        received += size;
        // A thousand pieces at 5 ms each take at least 5 seconds, well over the limit of 3. The
        // limit may therefore apply to silence but not to a reply that keeps moving.
        std::this_thread::sleep_for(std::chrono::milliseconds{5});
    }
    EXPECT_GT(received, SIZE); // and then the silent connection has ended
}

// On the other addresses alone it would be passed over, and the other server would get the passwords.
TEST_F(HttpServer, APortThatSomebodyElseHasIsNotShared)
{
    // Only the IPv4 address is taken and "::1" stays free. The server must refuse to start rather
    // than serve on the one address left.
    const int taken = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(server.Port());
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ASSERT_EQ(bind(taken, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    ASSERT_EQ(listen(taken, 1), 0);
    server.Start();
    EXPECT_FALSE(server.IsRunning());
    close(taken);
    // Puts a fresh server in place of the one that failed to listen.
    server.Stop();
    server.Start();
    EXPECT_TRUE(server.IsRunning());
}

TEST_F(HttpServer, AHandlerThatFailsLeavesTheServerAlive)
{
    server->RegisterHandler("/throw", true,
                            [](HTTPRequest*, const std::string&) -> bool { throw std::runtime_error{"x"}; });
    server->RegisterHandler("/silent", true, [](HTTPRequest*, const std::string&) { return false; });
    server->RegisterHandler("/", true, Name("root"));
    server.Start();
    // One handler throws and the other returns false without a reply. To the client both look the
    // same, and an exception leaving a worker thread would have ended the process.
    for (const char* uri : {"/throw", "/silent"}) {
        const HttpReply reply = server.Get(uri);
        EXPECT_EQ(reply.status, 500) << uri;
        EXPECT_EQ(reply.body, "Unhandled request");
    }
    EXPECT_EQ(server.Get("/").status, 200);
}

TEST_F(HttpServer, RequestsBeyondTheQueueAreRefused)
{
    LocalHttpServer small{{.worker_threads = 1, .work_queue_depth = 1}};
    Gate gate;
    small->RegisterHandler("/", true, [&](HTTPRequest* request, const std::string&) {
        gate.Pass();
        request->WriteReply(200);
        return true;
    });
    small.Start();
    auto running = GetLater(small, "/");
    // The first request must have left the queue for the worker, or it would take the only place
    // there.
    gate.AwaitArrival();

    // One of the two has to wait, the other one is too many.
    std::vector<std::future<HttpReply>> late;
    late.push_back(GetLater(small, "/"));
    late.push_back(GetLater(small, "/"));
    size_t refused = 0;
    // Which of the two arrives last is not known, so the index flips between 0 and 1 until one
    // reply is ready. Only the refusal can be, as the gate is still closed.
    while (late[refused].wait_for(std::chrono::milliseconds{1}) != std::future_status::ready) {
        refused = 1 - refused;
    }
    const HttpReply refusal = late[refused].get();
    EXPECT_EQ(refusal.status, 503);
    EXPECT_EQ(refusal.body, "Work queue depth exceeded");
    gate.Open();
    EXPECT_EQ(running.get().status, 200);
    EXPECT_EQ(late[1 - refused].get().status, 200);
}

// The client may have sent the same payment again since.
TEST_F(HttpServer, ARequestIsDroppedWhenItsClientGaveUpBeforeItsTurn)
{
    LocalHttpServer busy{{.worker_threads = 1, .work_queue_depth = 3}};
    Gate gate;
    std::atomic<int> paid{0};
    busy->RegisterHandler("/", true, [&](HTTPRequest* request, const std::string&) {
        gate.Pass();
        request->WriteReply(200);
        return true;
    });
    busy->RegisterHandler("/pay", true, [&](HTTPRequest* request, const std::string&) {
        ++paid;
        request->WriteReply(200);
        return true;
    });
    busy.Start();
    auto running = GetLater(busy, "/");
    gate.AwaitArrival();
    const std::string payment = "POST /pay HTTP/1.1\r\nHost: x\r\nContent-Length: 0\r\n\r\n";
    LoopbackConnection patient{busy.Port()};
    patient.Send(payment);
    // Half closed looks much like given up, but this client still reads and its payment has to be
    // carried out.
    patient.EndSending(); // still waits for the reply
    {
        // The connection closes at the end of this block, just before the gate opens, while its
        // payment is still queued.
        LoopbackConnection impatient{busy.Port()};
        impatient.Send(payment);
        EXPECT_EQ(busy.Get("/other").status, 404); // the server has both payments now
        std::this_thread::sleep_for(std::chrono::seconds{2});
    }
    gate.Open();
    EXPECT_EQ(running.get().status, 200);
    EXPECT_TRUE(patient.Receive().starts_with("HTTP/1.1 200"));
    EXPECT_EQ(busy.Post("/pay", "").status, 200);
    // One payment is the patient client's and one the last call's. A count of 3 would mean that
    // the abandoned one was carried out too.
    EXPECT_EQ(paid, 2);
}

TEST_F(HttpServer, WhatWasAcceptedIsAnsweredBeforeTheEnd)
{
    Gate gate;
    server->RegisterHandler("/", true, [&](HTTPRequest* request, const std::string&) {
        gate.Pass();
        request->WriteReply(200, std::string(1 << 20, 'x'));
        return true;
    });
    server.Start();
    auto running = GetLater(server, "/");
    gate.AwaitArrival();
    server->Interrupt();
    // After the interrupt the server still accepts connections, but only to refuse them with a
    // reason.
    const HttpReply refusal = server.Get("/");
    EXPECT_EQ(refusal.status, 503);
    EXPECT_EQ(refusal.body, "Shutting down"); // for the user of quorvane-cli
    gate.Open();
    // Stopping destroys the server, and the reply must have been delivered in full by then. The
    // gate is opened first because the handler cannot finish otherwise.
    server.Stop();
    EXPECT_EQ(running.get().body.size(), 1u << 20);
}

TEST(HttpQuery, TheFirstValueOfAKeyCounts)
{
    const struct {
        const char* uri;
        // Without a value the key is expected to be absent. Keys are compared with their case, and
        // both %20 and + stand for a space.
        std::optional<std::string> value;
    } cases[]{
        {"/a?count=5", "5"}, {"/a?x=1&count=5&count=6", "5"}, {"/a?count=%20+", "  "}, {"/a?Count=5", {}},
        {"/a", {}},
    };
    for (const auto& [uri, value] : cases) EXPECT_EQ(QueryParameterFromUri(uri, "count"), value) << uri;
    // A query that cannot be decoded is an error and not the same as a missing key.
    EXPECT_THROW(QueryParameterFromUri("/a?count=%zz|", "count"), std::runtime_error);
}
