/*
 * Derives from one shared secret the ciphers, garbage terminators and session id of a BIP324
 * connection, and then seals and opens packets with them. On the wire a packet is a three-byte
 * encrypted length followed by an authenticated body of one header byte and the contents.
 * InitializeSession() has to run before any packet, as the four ciphers are empty until then, and
 * it gives up the private key at its end. A receiver calls DecryptPacketLength() and then
 * DecryptPacket() for each packet, so that both receive ciphers stay in step with the sender.
 */
#include "net/connections/packet_cipher.h"

#include "crypto/hkdf.h"
#include "kernel/chain_selection.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <algorithm>
#include <string>

namespace {

// Every node must use the same. The message start keeps the networks apart.
std::string SessionSalt()
{
    std::string salt{"quorvane_v2_shared_secret"};
    for (const unsigned char byte : GetChainParams().messageStart) salt.push_back(static_cast<char>(byte));
    return salt;
}

} // namespace

BIP324Cipher::BIP324Cipher(const CKey& key, std::span<const unsigned char> entropy)
    : m_key{key}, m_our_public_key{key.MakeEllSwiftKey(entropy)}
{
}

BIP324Cipher::BIP324Cipher(const CKey& key, const EllSwiftKey& our_public_key)
    : m_key{key}, m_our_public_key{our_public_key}
{
}

void BIP324Cipher::InitializeSession(const EllSwiftKey& their_public_key, bool initiator, bool self_decrypt)
{
    const SecureBytes secret{
        m_key.ComputeEllSwiftSharedSecret(their_public_key, m_our_public_key, initiator)};
    HkdfSha256L32 hkdf{secret.data(), secret.size(), SessionSalt()};
    std::array<unsigned char, 32> expanded;

    // With `initiator` and `self_decrypt` both true this is false: the receive ciphers get the
    // initiator keys and can open what an ordinary initiator has sealed with the same secret.
    const bool sends_as_initiator = initiator != self_decrypt;
    hkdf.Expand32("initiator_L", expanded.data());
    (sends_as_initiator ? m_send_length_cipher : m_recv_length_cipher).emplace(expanded, REKEY_INTERVAL);
    hkdf.Expand32("initiator_P", expanded.data());
    (sends_as_initiator ? m_send_packet_cipher : m_recv_packet_cipher).emplace(expanded, REKEY_INTERVAL);
    hkdf.Expand32("responder_L", expanded.data());
    (sends_as_initiator ? m_recv_length_cipher : m_send_length_cipher).emplace(expanded, REKEY_INTERVAL);
    hkdf.Expand32("responder_P", expanded.data());
    (sends_as_initiator ? m_recv_packet_cipher : m_send_packet_cipher).emplace(expanded, REKEY_INTERVAL);

    hkdf.Expand32("garbage_terminators", expanded.data());
    // The terminators follow the real role, whatever `self_decrypt` says. Bytes 0 to 15 are the
    // initiator's and 16 to 31 the responder's, so what one side sends is what the other waits
    // for.
    auto& of_initiator = initiator ? m_send_garbage_terminator : m_recv_garbage_terminator;
    auto& of_responder = initiator ? m_recv_garbage_terminator : m_send_garbage_terminator;
    std::copy_n(expanded.begin(), GARBAGE_TERMINATOR_LEN, of_initiator.begin());
    std::copy_n(expanded.begin() + GARBAGE_TERMINATOR_LEN, GARBAGE_TERMINATOR_LEN, of_responder.begin());

    hkdf.Expand32("session_id", m_session_id.data());

    // All session keys could be derived again from the HKDF state, so neither it nor the last
    // output may stay behind on the stack.
    CleanseMemory(expanded.data(), expanded.size());
    CleanseMemory(&hkdf, sizeof(hkdf));
    m_key = CKey{};
}

void BIP324Cipher::EncryptPacket(std::span<const unsigned char> start, std::span<const unsigned char> rest,
                                 std::span<const unsigned char> aad, bool ignore,
                                 std::span<unsigned char> output)
{
    const size_t size = start.size() + rest.size();
    FATAL_CHECK(output.size() == size + EXPANSION);
    FATAL_CHECK(start.size() <= MAX_START_LEN);

    // Low byte first: contents of 70,000 bytes (0x011170) give 0x70, 0x11, 0x01.
    const std::array<unsigned char, LENGTH_LEN> length{static_cast<unsigned char>(size),
                                                       static_cast<unsigned char>(size >> 8),
                                                       static_cast<unsigned char>(size >> 16)};
    m_send_length_cipher->Crypt(length, output.first(LENGTH_LEN));

    // The cipher takes two pieces, so header and start are joined here. The check of MAX_START_LEN
    // keeps the copy within this buffer.
    std::array<unsigned char, HEADER_LEN + MAX_START_LEN> header_and_start;
    header_and_start[0] = ignore ? IGNORE_BIT : 0;
    std::ranges::copy(start, header_and_start.begin() + HEADER_LEN);
    m_send_packet_cipher->Encrypt(std::span{header_and_start}.first(HEADER_LEN + start.size()), rest, aad,
                                  output.subspan(LENGTH_LEN));
}

uint32_t BIP324Cipher::DecryptPacketLength(std::span<const unsigned char> input)
{
    FATAL_CHECK(input.size() == LENGTH_LEN);
    std::array<unsigned char, LENGTH_LEN> length;
    m_recv_length_cipher->Crypt(input, length);
    return length[0] | uint32_t{length[1]} << 8 | uint32_t{length[2]} << 16;
}

bool BIP324Cipher::DecryptPacket(std::span<const unsigned char> input, std::span<const unsigned char> aad,
                                 bool& ignore, std::span<unsigned char> contents)
{
    FATAL_CHECK(input.size() + LENGTH_LEN == contents.size() + EXPANSION);
    std::array<unsigned char, HEADER_LEN> header;
    // On failure `ignore` keeps its old value, so callers must look at the result first.
    if (!m_recv_packet_cipher->Decrypt(input, aad, header, contents)) return false;
    ignore = (header[0] & IGNORE_BIT) != 0;
    return true;
}
