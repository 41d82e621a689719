/*
 * Checks the packet cipher against fixed vectors and by a round trip between two ciphers of the
 * same key. A cipher is built from a key, gets the other side's public key through
 * InitializeSession, and only then handles packets. Packets form a sequence, so a reader must go
 * through the same ones in the same order as the sender.
 */
#include "net/connections/packet_cipher.h"

#include "kernel/chain_selection.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

class PacketCipherTest : public testing::Test
{
protected:
    // The session keys depend on the network, so it is selected before a test sets up a cipher.
    PacketCipherTest() { SelectChainParams(ChainType::REGTEST); }

    const SigningContext m_signing;
};

// Keys, contents and packet numbers are those of BIP324's packet vectors; what follows from the salt was
// computed apart for this network.
TEST_F(PacketCipherTest, PacketsAreThoseOfThePublishedVectors)
{
    const struct {
        std::string key, ours, theirs;
        bool initiating;
        // This many empty packets are encrypted first, so the compared packet has this number,
        // counted from zero.
        int packets_before;
        std::string contents, send_terminator, recv_terminator, session_id, packet;
    } cases[]{
        {"61062ea5071d800bbfd59e2e8b53d47d194b095ae5a4df04936b49772ef0d4d7",
         "ec0adff257bbfe500c188c80b4fdd640f6b45a482bbc15fc7cef5931deff0aa1"
         "86f6eb9bba7b85dc4dcc28b28722de1e3d9108b985e2967045668f66098e475b",
         "a4a94dfce69b4a2a0a099313d10f9f7e7d649d60501c9e1d274c300e0d89aafa"
         "ffffffffffffffffffffffffffffffffffffffffffffffffffffffff8faf88d5",
         true, 1, "8e", "7e3e23c98299661fe108fcab3f3cfc94", "1786c38e82072ccd4f6999e1e8cd5008",
         "6976c96d1ff4992d31ab151625a389d63d5423d4b06014734a0b20cf6050002f",
         "e0a0fa653654424eab851e427104b1976468bceef7"},
        // So many packets that the keys have changed four times.
        {"1f9c581b35231838f0f17cf0c979835baccb7f3abbbb96ffcc318ab71e6e126f",
         "a1855e10e94e00baa23041d916e259f7044e491da6171269694763f018c7e636"
         "93d29575dcb464ac816baa1be353ba12e3876cba7628bd0bd8e755e721eb0140",
         "fffffffffffffffffffffffffffffffffffffffffffffffffffffffefffffc2f"
         "0000000000000000000000000000000000000000000000000000000000000000",
         false, 999, "3eb1d4e98035cfd8eeb29bac969ed3824a", "62cd5ec12b5ceb1058110b36353690a9",
         "bc8e0b64e6a15c65db579c76f5313891",
         "2802e2d0b5e2eb274ee1a8a4edfbc526a451e3002888c6bfc67f3a40a8df2d07",
         "675ebce20655ef6696acf919595cc3c11541c304a472f22d30f4a565bada95d84c52d7aab7"},
    };
    for (const auto& test : cases) {
        CKey key;
        key.Set(ParseHexBytes(test.key), true);
        BIP324Cipher cipher{key, EllSwiftKey{ParseHexBytes(test.ours)}};
        cipher.InitializeSession(EllSwiftKey{ParseHexBytes(test.theirs)}, test.initiating);
        EXPECT_EQ(BytesToHex(cipher.GetSendGarbageTerminator()), test.send_terminator);
        EXPECT_EQ(BytesToHex(cipher.GetReceiveGarbageTerminator()), test.recv_terminator);
        EXPECT_EQ(BytesToHex(cipher.GetSessionID()), test.session_id);

        Bytes empty_packet(BIP324Cipher::EXPANSION);
        // The result is thrown away; only the step in the sequence matters. BIP324 changes keys
        // after every 224 packets, so 999 of them pass the changes at 224, 448, 672 and 896.
        for (int i = 0; i < test.packets_before; ++i) cipher.EncryptPacket({}, {}, {}, false, empty_packet);
        const Bytes contents{ParseHexBytes(test.contents)};
        // One byte of contents makes a packet of 21 bytes, seventeen make one of 37.
        Bytes packet(contents.size() + BIP324Cipher::EXPANSION);
        // The contents go in as two pieces, cut after the first byte, and must come out as one
        // packet.
        cipher.EncryptPacket(std::span{contents}.first(1), std::span{contents}.subspan(1), {}, false, packet);
        EXPECT_EQ(BytesToHex(packet), test.packet);
    }
}

TEST_F(PacketCipherTest, OnlyAnAuthenticPacketIsRead)
{
    const CKey key{CKey::GenerateRandom()};
    const Bytes entropy(32, 1);
    const EllSwiftKey theirs{CKey::GenerateRandom().MakeEllSwiftKey(entropy)};
    BIP324Cipher sender{key, entropy};
    // Key and entropy equal the sender's, so both derive the same session. With self_decrypt the
    // reader uses the keys of the sending direction, and the private key behind `theirs` is not
    // needed.
    BIP324Cipher reader{key, entropy};
    sender.InitializeSession(theirs, true);
    reader.InitializeSession(theirs, true, /*self_decrypt=*/true);

    const Bytes contents{1, 2, 3, 4, 5};
    const Bytes aad{9};
    Bytes packet(contents.size() + BIP324Cipher::EXPANSION);
    // A view of all that follows the encrypted length; it shows each new packet, since `packet` is
    // written anew in the same place.
    const std::span<unsigned char> body{std::span{packet}.subspan(BIP324Cipher::LENGTH_LEN)};
    for (const bool ignore : {true, false}) {
        sender.EncryptPacket({}, contents, aad, ignore, packet);
        // The length is that of the contents, not of the packet, and is read before the body for
        // each packet.
        ASSERT_EQ(reader.DecryptPacketLength(std::span{packet}.first(BIP324Cipher::LENGTH_LEN)), 5u);
        // Starts as the opposite of what is expected, so a call that leaves it alone is noticed.
        bool is_ignored = !ignore;
        // In place, as the transport does.
        const std::span<unsigned char> decrypted{body.subspan(BIP324Cipher::HEADER_LEN, contents.size())};
        ASSERT_TRUE(reader.DecryptPacket(body, aad, is_ignored, decrypted));
        EXPECT_EQ(is_ignored, ignore);
        EXPECT_EQ(Bytes(decrypted.begin(), decrypted.end()), contents);
    }
    sender.EncryptPacket({}, contents, aad, false, packet);
    // The same steps as for a good packet, so that the missing associated data is the only
    // difference.
    reader.DecryptPacketLength(std::span{packet}.first(BIP324Cipher::LENGTH_LEN));
    bool ignore;
    Bytes decrypted(contents.size());
    EXPECT_FALSE(reader.DecryptPacket(body, {}, ignore, decrypted));
}

} // namespace
