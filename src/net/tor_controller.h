// Makes this node reachable as an onion service through a local Tor daemon.
#pragma once

#include "net/network_address.h"
#include "net/tor_control_connection.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <thread>

#include <event2/event.h>

constexpr uint16_t DEFAULT_TOR_SOCKS_PORT = 9050;
constexpr const char* DEFAULT_TOR_CONTROL = "127.0.0.1:9058";

// Where incoming connections of the onion service arrive, on this host.
CService LocalOnionTarget(uint16_t port);

// The dialogue with Tor, from log-in to a working service; begins anew whenever the connection drops. Lives
// on the thread that runs the event base.
class TorController
{
public:
    struct Options {
        std::string control_port{DEFAULT_TOR_CONTROL}; // of Tor, "host:port"
        std::string password;                          // for it; empty when there is none
        CService service_target;                       // where the onion service forwards to
        std::filesystem::path private_key_file;        // of the onion service
        // The operator has named no proxy for onion addresses, so that Tor's own will do.
        bool use_tors_proxy{true};
        // The operator allows connections to onion addresses.
        bool reach_onions{true};
    };

    TorController(event_base* base, Options options);
    ~TorController();
    TorController(const TorController&) = delete;
    TorController& operator=(const TorController&) = delete;

private:
    using Nonce = std::array<unsigned char, 32>;

    void Connect(const char* failure_format);
    void ReadPrivateKey();
    void SavePrivateKey();

    void connected_cb();
    void disconnected_cb();
    void protocolinfo_cb(const TorControlReply& reply);
    void authchallenge_cb(const TorControlReply& reply);
    void auth_cb(const TorControlReply& reply);
    void add_onion_cb(const TorControlReply& reply);
    void get_socks_cb(const TorControlReply& reply);
    static void reconnect_cb(evutil_socket_t, short, void* controller);

    void Authenticate(const std::set<std::string>& methods, const std::string& cookie_file);
    void StartCookieChallenge(const std::string& cookie_file);
    bool Send(std::string_view command, void (TorController::*handler)(const TorControlReply&));

    struct FreeEvent {
        void operator()(event* timer) const { event_free(timer); }
    };

    const Options m_options;
    TorControlConnection m_connection;
    std::unique_ptr<event, FreeEvent> m_reconnect_timer;
    float m_reconnect_delay; // seconds

    std::string m_private_key;
    std::string m_saved_key;
    bool m_may_save_key{true};
    std::string m_service_id;
    CService m_service; // valid while it is advertised

    std::string m_cookie;
    Nonce m_client_nonce{};
};

// Runs the dialogue on a thread of its own.
class TorControlThread
{
public:
    explicit TorControlThread(TorController::Options options);
    // Waits for the end.
    ~TorControlThread();
    TorControlThread(const TorControlThread&) = delete;
    TorControlThread& operator=(const TorControlThread&) = delete;

    // Asks the thread to end.
    void Interrupt();

private:
    // Null when the system gave none; then there is no thread.
    event_base* m_base{nullptr};
    bool m_is_interrupted{false};
    std::thread m_thread;
};
