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
#include <vector>

#include <event2/event.h>

constexpr uint16_t DEFAULT_TOR_SOCKS_PORT = 9050;
constexpr const char* DEFAULT_TOR_CONTROL = "127.0.0.1:9058";

// Starts the thread that talks to Tor. The onion service forwards to `target`.
void StartTorControl(const CService& target);
// Asks the thread to end; StopTorControl() waits for that.
void InterruptTorControl();
void StopTorControl();

// Where incoming connections of the onion service arrive, on this host.
CService LocalOnionTarget(uint16_t port);

// The dialogue with Tor, from log-in to a working service; begins anew whenever the connection drops. Lives
// on the thread that runs the event base.
class TorController
{
public:
    // `control_target` is Tor's control port as "host:port".
    TorController(event_base* base, const std::string& control_target, const CService& target);
    ~TorController();
    TorController(const TorController&) = delete;
    TorController& operator=(const TorController&) = delete;

    static std::filesystem::path GetPrivateKeyFile();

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

    const std::string m_control_target;
    const CService m_target;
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
