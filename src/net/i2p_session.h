// Connections to and from I2P peers through the SAM bridge of a local I2P router.
#pragma once

#include "net/name_lookup.h"
#include "net/network_address.h"
#include "net/socket.h"
#include "util/interrupts.h"
#include "util/locks.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

// The only port that I2P addresses have.
constexpr uint16_t I2P_SAM31_PORT = 0;

struct I2PConnection {
    std::unique_ptr<Sock> sock;
    CService me;
    CService peer;
};

// One address of ours in the I2P network, made at the bridge when first needed and made again when the bridge
// has lost it. Several threads may connect and accept at the same time.
//
// No operation throws; failures are logged. Interruption is noticed within a second.
class I2PSession
{
public:
    // Keeps its address: the key is in the file, which is written when there is none.
    I2PSession(const std::filesystem::path& private_key_file, const Proxy& control_host,
               const InterruptFlag& interrupt);
    // Has a new address each time; for outbound connections.
    I2PSession(const Proxy& control_host, const InterruptFlag& interrupt);
    ~I2PSession();
    I2PSession(const I2PSession&) = delete;
    I2PSession& operator=(const I2PSession&) = delete;

    // Leaves `connection` waiting at the bridge for one peer, whom Accept() awaits.
    bool Listen(I2PConnection& connection);
    bool Accept(I2PConnection& connection);
    // On failure `proxy_error` tells whether the bridge is to blame, and not the peer.
    bool Connect(const CService& to, I2PConnection& connection, bool& proxy_error);

private:
    // A reply line, taken apart.
    struct Reply {
        std::string full;
        std::string request; // as messages may show it
        std::unordered_map<std::string, std::optional<std::string>> values;

        // Throws when the bridge gave no such value.
        const std::string& Get(const std::string& key) const;
    };

    // These throw std::runtime_error.
    Reply SendSamRequest(const Sock& sock, const std::string& request, bool check_result = true) const;
    std::unique_ptr<Sock> Hello() const;
    void CreateIfNotCreatedAlready() REQUIRES(m_mutex);
    void CreateTransient(const Sock& sock, const std::string& session_id) REQUIRES(m_mutex);
    void CreatePersistent(const Sock& sock, const std::string& session_id) REQUIRES(m_mutex);
    void CreatePrivateKeyFile(const Sock& sock) REQUIRES(m_mutex);
    std::vector<unsigned char> OwnDestination() const REQUIRES(m_mutex);
    std::unique_ptr<Sock> StreamAccept() REQUIRES(m_mutex);
    void Disconnect() REQUIRES(m_mutex);

    std::unique_ptr<Sock> OpenStream(const CService& to, I2PConnection& connection, bool& proxy_error);
    // Ends the session when its control connection is broken. Takes the mutex.
    void CheckControlSock();

    const std::filesystem::path m_private_key_file;
    const Proxy m_control_host;
    const InterruptFlag& m_interrupt;
    const bool m_transient;

    Mutex m_mutex;
    std::vector<unsigned char> m_private_key GUARDED_BY(m_mutex);
    std::unique_ptr<Sock> m_control_sock GUARDED_BY(m_mutex); // the session lives as long as this is open
    CService m_my_address GUARDED_BY(m_mutex);
    std::string m_session_id GUARDED_BY(m_mutex);
};
