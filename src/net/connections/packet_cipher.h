// The keys of one encrypted connection, and its packets (BIP324).
#pragma once

#include "crypto/chacha20.h"
#include "crypto/chacha20poly1305.h"
#include "keys/private_key.h"
#include "keys/public_key.h"
#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

// Both sides must handle every packet, and its length before it, in the order in which it was made: the keys
// change with their number.
class BIP324Cipher
{
public:
    static constexpr size_t LENGTH_LEN = 3;
    static constexpr size_t HEADER_LEN = 1;
    // What a packet has beyond its contents.
    static constexpr size_t EXPANSION = LENGTH_LEN + HEADER_LEN + RekeyingChaCha20Poly1305::EXPANSION;
    static constexpr size_t GARBAGE_TERMINATOR_LEN = 16;
    // The most that EncryptPacket() takes as the start of the contents.
    static constexpr size_t MAX_START_LEN = 63;

    // Takes 32 random bytes to hide the public key.
    BIP324Cipher(const CKey& key, std::span<const unsigned char> entropy);
    BIP324Cipher(const CKey& key, const EllSwiftKey& our_public_key);

    const EllSwiftKey& GetOurPublicKey() const { return m_our_public_key; }

    // Derives all keys and forgets the private one. With `self_decrypt` the object can read its own packets.
    void InitializeSession(const EllSwiftKey& their_public_key, bool initiator, bool self_decrypt = false);

    // From here on only with a session.

    // The contents come in two pieces, so that a large payload needs no copy behind its message type.
    void EncryptPacket(std::span<const unsigned char> start, std::span<const unsigned char> rest,
                       std::span<const unsigned char> aad, bool ignore, std::span<unsigned char> output);
    // The size of the contents to come.
    uint32_t DecryptPacketLength(std::span<const unsigned char> input);
    // Takes the packet without its length. The contents may go to where they stand in the input. False when
    // it is not authentic.
    bool DecryptPacket(std::span<const unsigned char> input, std::span<const unsigned char> aad, bool& ignore,
                       std::span<unsigned char> contents);

    const uint256& GetSessionID() const { return m_session_id; }
    std::span<const unsigned char> GetSendGarbageTerminator() const { return m_send_garbage_terminator; }
    std::span<const unsigned char> GetReceiveGarbageTerminator() const { return m_recv_garbage_terminator; }

private:
    static constexpr unsigned char IGNORE_BIT = 0x80;
    static constexpr uint32_t REKEY_INTERVAL = 224;

    std::optional<RekeyingChaCha20> m_send_length_cipher;
    std::optional<RekeyingChaCha20> m_recv_length_cipher;
    std::optional<RekeyingChaCha20Poly1305> m_send_packet_cipher;
    std::optional<RekeyingChaCha20Poly1305> m_recv_packet_cipher;
    CKey m_key;
    EllSwiftKey m_our_public_key;
    uint256 m_session_id;
    std::array<unsigned char, GARBAGE_TERMINATOR_LEN> m_send_garbage_terminator{};
    std::array<unsigned char, GARBAGE_TERMINATOR_LEN> m_recv_garbage_terminator{};
};
