/*
 * Checks the ciphers and the authenticator against published vectors and against themselves. Where
 * an implementation has several ways to the same result, such as vector code, long runs or split
 * input, a test computes the result in small steps and demands the same bytes from the other way.
 * The rekeying ciphers keep state from message to message, so their tests send messages in order
 * and look at those around a key change. Further tests cover refused input: wrong sizes, damaged
 * ciphertexts and bad padding.
 */
#include "crypto/aes.h"
#include "crypto/chacha20.h"
#include "crypto/chacha20_routines.h"
#include "crypto/chacha20poly1305.h"
#include "crypto/poly1305.h"
#include "crypto/processor_features.h"
#include "util/byte_order.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

// `length` bytes that count up from `first`.
Bytes Counting(size_t length, unsigned char first = 0)
{
    // The values wrap after 255, so long runs repeat with a period of 256 bytes.
    Bytes bytes(length);
    std::iota(bytes.begin(), bytes.end(), first);
    return bytes;
}

const Bytes KEY = Counting(32);

// Reads on from the stream's current position and moves it; two calls in a row give consecutive
// pieces.
Bytes KeystreamOf(ChaCha20Stream& stream, size_t length)
{
    Bytes keystream(length);
    stream.Keystream(keystream);
    return keystream;
}

TEST(ChaCha20Test, ReproducesThePublishedBlock)
{
    ChaCha20Block block{KEY};
    // The nonce words are stored in little-endian order, so 0x09000000 becomes the bytes 00 00 00
    // 09. The counter starts at 1.
    block.Seek({0x09000000, 0x4a000000}, 1);
    Bytes keystream(64);
    block.Keystream(keystream);
    EXPECT_EQ(BytesToHex(keystream), "10f1e7e4d13b5915500fdd1fa32071c4c7d1f4c733c068030422aa9ac3d46c4e"
                                     "d2826446079faa0914c2d705d98b02a2b5129cd1de164eb9cbd083e8a2503c4e");
}

// Long runs may take another road than single blocks; the counter passes its end on the way.
TEST(ChaCha20Test, LongRunsEqualSingleBlocksAndCarryIntoTheNonce)
{
    // 37 is 32 + 5 and also 4 * 8 + 5, so neither 8 nor 32 blocks at a time come out even and a
    // rest remains to be handled.
    constexpr size_t BLOCKS = 37;
    ChaCha20Block whole{KEY}, single{KEY};
    whole.Seek({5, 6}, 0xfffffff3);
    single.Seek({5, 6}, 0xfffffff3);
    Bytes at_once(64 * BLOCKS), one_by_one(64 * BLOCKS), input = Counting(64 * BLOCKS, 3), encrypted = input;
    whole.Keystream(at_once);
    for (size_t i = 0; i < BLOCKS; ++i) single.Keystream(std::span{one_by_one}.subspan(64 * i, 64));
    EXPECT_EQ(at_once, one_by_one);

    Bytes after_carry(64), next(64), next_of_single(64);
    ChaCha20Block carried{KEY};
    // 0xfffffff3 + 13 is 2^32, so block 13 of the long run has counter 0, and the carry has raised
    // the first nonce word from 5 to 6.
    carried.Seek({6, 6}, 0);
    carried.Keystream(after_carry);
    EXPECT_TRUE(std::equal(after_carry.begin(), after_carry.end(), at_once.begin() + 64 * 13));
    // Both objects must also stand at the same block afterwards, which shows that the long run
    // stored its counter and carry correctly.
    whole.Keystream(next);
    single.Keystream(next_of_single);
    EXPECT_EQ(next, next_of_single);

    whole.Seek({5, 6}, 0xfffffff3);
    // Input and output are the same buffer, so a block must be read before it is overwritten; the
    // untouched copy in input serves for the comparison.
    whole.Crypt(encrypted, encrypted);
    for (size_t i = 0; i < input.size(); ++i) ASSERT_EQ(encrypted[i], input[i] ^ at_once[i]) << i;
}

// Wherever the counter passes its end: before the first block, between any two, or behind the last.
TEST(ChaCha20Test, EveryVectorFormEqualsSingleBlocks)
{
    const struct {
        ChaCha20Routine* encrypt;
        uint32_t blocks;
        bool available;
    } forms[] = {{ChaCha20EightWayAvx2, 8, GetProcessorFeatures().avx2},
                 {ChaCha20ThirtyTwoWayAvx512, 32, GetProcessorFeatures().avx512}};
    // Eight key words, then the block counter, then three nonce words.
    uint32_t words[12] = {};
    for (size_t i = 0; i < 8; ++i) words[i] = ReadLittleEndian32(KEY.data() + 4 * i);
    // With all bits set, a carry from the counter overflows this word too, and both ways must
    // treat that alike.
    words[9] = 0xffffffff;
    for (const auto& form : forms) {
        // A form the processor lacks is skipped, because running its instructions would end the
        // process.
        for (uint32_t before_end = 0; form.available && before_end <= form.blocks; ++before_end) {
            // Unsigned wraparound puts the counter this many blocks before its end: 3 gives
            // 0xfffffffd, so the fourth block has counter 0. A value of form.blocks makes it pass
            // just behind the last block.
            words[8] = 0 - before_end;
            ChaCha20Block single{KEY};
            single.Seek({words[9], 0}, words[8]);
            Bytes keystream(64 * form.blocks), expected = keystream, encrypted = Counting(keystream.size());
            // A null input asks for the bare keystream. The routine leaves the counter in words as
            // it is, so the second call starts at the same block as the first.
            form.encrypt(words, nullptr, keystream.data());
            form.encrypt(words, encrypted.data(), encrypted.data());
            for (size_t i = 0; i < expected.size(); i += 64) {
                single.Keystream(std::span{expected}.subspan(i, 64));
            }
            ASSERT_EQ(keystream, expected) << form.blocks << " blocks, " << before_end;
            // The plaintext byte at i is i modulo 256, so this turns the expected keystream into
            // the expected ciphertext.
            for (size_t i = 0; i < expected.size(); ++i) expected[i] ^= static_cast<unsigned char>(i);
            ASSERT_EQ(encrypted, expected) << form.blocks << " blocks, " << before_end;
        }
    }
}

TEST(ChaCha20Test, CallsOfAnyLengthShareOneKeystream)
{
    ChaCha20Stream stream{KEY};
    const Bytes expected = KeystreamOf(stream, 8000);
    stream.Seek({0, 0}, 0);
    size_t position = 0;
    // The lengths add up to 6592 of the 8000 bytes. The early ones leave blocks partly used, so
    // that 64 and 128 start in the middle of a block. From 256 on the position is a multiple of
    // 64, the first being 1088 = 17 * 64, which lets whole blocks be written directly.
    for (const size_t length : {1, 63, 65, 0, 10, 700, 54, 64, 128, 1, 2, 256, 512, 576, 2048, 2112}) {
        const std::span part = std::span{expected}.subspan(position, length);
        Bytes output(length);
        if (length % 2 == 0) {
            // Encrypting zeros gives the keystream, so both calls can be held against the same
            // bytes.
            stream.Crypt(Bytes(length), output);
        } else {
            stream.Keystream(output);
        }
        EXPECT_TRUE(std::equal(output.begin(), output.end(), part.begin())) << position;
        position += length;
    }
    stream.Seek({0, 0}, 0);
    EXPECT_EQ(KeystreamOf(stream, 10), Bytes(expected.begin(), expected.begin() + 10));
}

TEST(ChaCha20Test, WrongSizesEndTheProcess)
{
    // A death test runs its statement in a child process, so block is still usable for the next
    // one.
    ChaCha20Block block{KEY};
    Bytes short_block(63), long_block(65);
    EXPECT_DEATH(ChaCha20Block{short_block}, "key.size\\(\\) == KEYLEN");
    EXPECT_DEATH(block.Keystream(short_block), "blocks \\* BLOCKLEN == output.size\\(\\)");
    EXPECT_DEATH(block.Crypt(short_block, long_block), "in_bytes.size\\(\\) == out_bytes.size\\(\\)");
    // Equal sizes pass the comparison of input and output, so this reaches the second check: 63
    // bytes are not a whole number of blocks.
    EXPECT_DEATH(block.Crypt(short_block, short_block), "blocks \\* BLOCKLEN == out_bytes.size\\(\\)");
}

TEST(RekeyingChaCha20Test, ChangesItsKeyAfterTheInterval)
{
    RekeyingChaCha20 cipher{KEY, 224};
    // Messages 0 to 223 use the first key. Message 224 is the first under the second key, and 448
    // = 2 * 224 the first under the third.
    const std::pair<int, std::string> expected[] = {
        {0, "39fd2b"}, {223, "2f6ec9"}, {224, "39ffff"}, {448, "448c69"}};
    int message = 0;
    for (const auto& [number, hex] : expected) {
        Bytes output(3);
        // The messages in between are encrypted as well, since only their number brings about the
        // key change; output keeps the last one.
        for (; message <= number; ++message) cipher.Crypt(Bytes(3), output);
        EXPECT_EQ(BytesToHex(output), hex) << number;
    }
}

// Feeds the message in pieces of the given size, the last one possibly shorter. The piece must not
// be zero unless the message is empty, or the loop would not end; an empty message leads to no
// Update at all.
Bytes TagOfPieces(const Bytes& key, std::span<const unsigned char> message, size_t piece)
{
    Poly1305Mac mac{std::span{key}.first<32>()};
    for (; !message.empty(); message = message.subspan(std::min(piece, message.size()))) {
        mac.Update(message.first(std::min(piece, message.size())));
    }
    Bytes tag(16);
    mac.Finalize(tag);
    return tag;
}

const std::string LONG_TEXT =
    "Any submission to the IETF intended by the Contributor for publication as all or part of an IETF "
    "Internet-Draft or RFC and any statement made within the context of an IETF activity is considered an "
    "\"IETF Contribution\". Such statements include oral statements in IETF sessions, as well as written and "
    "electronic communications made at any time or place, which are addressed to";

TEST(Poly1305Test, ReproducesThePublishedTags)
{
    const std::string zeros(32, '0'), ones(32, 'f');
    // The first half of a key is the multiplier, the second is added at the end. In the second
    // case, the block of set bits gets 2^128 added and becomes 2^129 - 1. Doubled, that is 2^130 -
    // 2, which leaves 3 modulo 2^130 - 5, so the tag starts with 03.
    const struct {
        std::string key, message, tag;
    } cases[] = {
        {"85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b",
         "43727970746f6772617068696320466f72756d2052657365617263682047726f7570",
         "a8061dc1305136c6c22b8baf0c0127a9"},
        {"02000000000000000000000000000000" + zeros, ones, "03000000000000000000000000000000"},
        {"02000000000000000000000000000000" + ones, "02000000000000000000000000000000",
         "03000000000000000000000000000000"},
        {"01000000000000000000000000000000" + zeros,
         ones + "f0ffffffffffffffffffffffffffffff" + "11000000000000000000000000000000",
         "05000000000000000000000000000000"},
        {"01000000000000000000000000000000" + zeros,
         ones + "fbfefefefefefefefefefefefefefefe" + "01010101010101010101010101010101", zeros},
        {"02000000000000000000000000000000" + zeros, "fdffffffffffffffffffffffffffffff",
         "faffffffffffffffffffffffffffffff"},
        {"36e5f6b5c5e06070f0efca96227a863e" + zeros, BytesToHex(Bytes(LONG_TEXT.begin(), LONG_TEXT.end())),
         "f3477e7cd95417af89a6b8794c310cf0"},
    };
    for (const auto& test : cases) {
        const Bytes key = ParseHexBytes(test.key), message = ParseHexBytes(test.message);
        EXPECT_EQ(BytesToHex(TagOfPieces(key, message, message.size())), test.tag);
        // Single bytes force the code to collect blocks in its buffer, while the call above hands
        // over the whole message at once.
        EXPECT_EQ(BytesToHex(TagOfPieces(key, message, 1)), test.tag);
    }
}

// Long pieces may take another road than short ones. All bits set make the most of every carry.
TEST(Poly1305Test, LongPiecesGiveTheTagOfShortOnes)
{
    const Bytes largest_key(32, 0xff), ones(1100, 0xff), counting = Counting(1100);
    for (const Bytes& key : {KEY, largest_key}) {
        for (const Bytes& whole : {ones, counting}) {
            for (size_t length = 0; length <= whole.size(); ++length) {
                const std::span message = std::span{whole}.first(length);
                // Pieces of 40 are two blocks and a half, so this reference also passes through
                // the buffer.
                const Bytes expected = TagOfPieces(key, message, 40);
                // 555 is 34 * 16 + 11, so in longer messages the second piece starts with 11 bytes
                // still waiting in the buffer.
                ASSERT_EQ(TagOfPieces(key, message, 555), expected) << length;
                ASSERT_EQ(TagOfPieces(key, message, 1100), expected) << length;
            }
        }
    }
}

const std::string SUNSCREEN =
    "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the "
    "future, sunscreen would be it.";

TEST(ChaCha20Poly1305Test, ReproducesThePublishedCiphertextHoweverThePlaintextIsSplit)
{
    const Bytes plain(SUNSCREEN.begin(), SUNSCREEN.end());
    const Bytes aad = ParseHexBytes("50515253c0c1c2c3c4c5c6c7");
    // In little-endian order these are the nonce bytes 07 00 00 00 40 41 and so on up to 47.
    const ChaCha20Nonce nonce{7, 0x4746454443424140};
    AeadChaCha20Poly1305 aead{Counting(32, 0x80)};
    // The text has 114 bytes. The splits leave either part empty, cut within the first 64-byte
    // block and cut within the second; the ciphertext must not depend on them.
    for (const size_t split : {size_t{0}, size_t{1}, size_t{70}, plain.size()}) {
        const std::span<const unsigned char> all{plain};
        Bytes cipher(plain.size() + 16), plain1(split), plain2(plain.size() - split);
        aead.Encrypt(all.first(split), all.subspan(split), aad, nonce, cipher);
        EXPECT_EQ(BytesToHex(cipher),
                  "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca96712"
                  "82fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b3692ddbd7f2d778b8c9803aee328091b58"
                  "fab324e4fad675945585808b4831d7bc3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09"
                  "e26a7e902ecbd0600691");

        ASSERT_TRUE(aead.Decrypt(cipher, aad, nonce, plain1, plain2));
        EXPECT_TRUE(std::equal(plain1.begin(), plain1.end(), plain.begin()));
        EXPECT_TRUE(std::equal(plain2.begin(), plain2.end(), plain.begin() + split));
    }
}

TEST(ChaCha20Poly1305Test, AnyChangedBitIsRefusedAndNothingIsWritten)
{
    AeadChaCha20Poly1305 aead{KEY};
    const Bytes plain = Counting(20), aad = Counting(17);
    // 20 bytes of text and a 16-byte tag. The 0xee filling would reveal a write by a failed
    // decryption.
    Bytes cipher(36), plain1(5, 0xee), plain2(15, 0xee);
    aead.Encrypt(plain, {}, aad, {1, 2}, cipher);
    for (size_t bit = 0; bit < 8 * cipher.size(); ++bit) {
        Bytes changed = cipher;
        // The remainder is taken before the shift: bit 11 flips 1 << 3 in byte 1. The loop reaches
        // the tag as well as the ciphertext.
        changed[bit / 8] ^= 1 << bit % 8;
        ASSERT_FALSE(aead.Decrypt(changed, aad, {1, 2}, plain1, plain2)) << bit;
    }
    // Here the ciphertext is intact and only the associated data lacks its last byte.
    EXPECT_FALSE(aead.Decrypt(cipher, std::span{aad}.first(16), {1, 2}, plain1, plain2));
    EXPECT_EQ(plain1, Bytes(5, 0xee));
    EXPECT_EQ(plain2, Bytes(15, 0xee));
    EXPECT_TRUE(aead.Decrypt(cipher, aad, {1, 2}, plain1, plain2));
}

TEST(RekeyingChaCha20Poly1305Test, ChangesItsKeyAfterTheIntervalAndSurvivesABadPacket)
{
    RekeyingChaCha20Poly1305 sender{KEY, 224}, receiver{KEY, 224};
    const std::pair<int, std::string> expected[] = {{0, "18859d5e9a1553197450870695dd2f5950"},
                                                    {223, "edada604a4ba9a340742b93802fc8f69e2"},
                                                    {224, "25ffb35fedb3fb979d89a46f936f4118b4"},
                                                    {448, "69dbeab3c8384d41a3f1afbbca26e5ee30"}};
    int packet = 0;
    for (const auto& [number, hex] : expected) {
        Bytes cipher(17), plain(1, 0xee);
        for (; packet <= number; ++packet) {
            sender.Encrypt(Bytes(1), {}, {}, cipher);
            // Packet 223 is the last under the first key. The receiver must count a refused packet
            // like a good one, or it would change its key one packet after the sender and fail
            // from then on.
            const bool damaged = packet == 100 || packet == 223;
            Bytes received = cipher;
            // Byte 0 is the ciphertext and the other 16 are the tag, so this damages the tag.
            if (damaged) received[3] ^= 1;
            ASSERT_EQ(receiver.Decrypt(received, {}, plain, {}), !damaged) << packet;
        }
        EXPECT_EQ(BytesToHex(cipher), hex) << number;
    }
}

// Uses a counting key of the length the schedule asks for and two equal blocks in one call. Blocks
// are encrypted independently, so the expected ciphertext is simply repeated.
template <typename Schedule>
void ExpectAesVector(const std::string& expected)
{
    const Bytes plain = ParseHexBytes("00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff");
    Bytes cipher(32), decrypted(32);
    Schedule schedule;
    schedule.Setup(Counting(Schedule::KEYLEN).data());
    schedule.EncryptBlocks(2, cipher.data(), plain.data());
    schedule.DecryptBlocks(2, decrypted.data(), cipher.data());
    EXPECT_EQ(BytesToHex(cipher), expected + expected);
    EXPECT_EQ(decrypted, plain);
}

TEST(AesTest, ReproducesThePublishedVectorsForAllKeySizes)
{
    ExpectAesVector<Aes128Schedule>("69c4e0d86a7b0430d8cdb78070b4c55a");
    ExpectAesVector<Aes192Schedule>("dda97ca4864cdfe06eaf70a0ec0d7191");
    ExpectAesVector<Aes256Schedule>("8ea2b7ca516745bfeafc49904b496089");
}

const Bytes CBC_KEY = ParseHexBytes("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");
const Bytes IV = Counting(16);

TEST(AesCbcTest, ReproducesThePublishedVectorWithoutPadding)
{
    const Bytes plain = ParseHexBytes("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
                                      "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710");
    const Aes256CbcEncryptor encryptor{CBC_KEY.data(), IV.data(), false};
    const Aes256CbcDecryptor decryptor{CBC_KEY.data(), IV.data(), false};
    Bytes cipher(64), decrypted(64);
    ASSERT_EQ(encryptor.Encrypt(plain.data(), 64, cipher.data()), 64);
    EXPECT_EQ(BytesToHex(cipher), "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"
                                  "39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcda6c19078c6a9d1b");
    EXPECT_EQ(decryptor.Decrypt(cipher.data(), 64, decrypted.data()), 64);
    EXPECT_EQ(decrypted, plain);
    // Without padding, a length that is not a multiple of 16 is refused with a result of 0, in
    // both directions.
    EXPECT_EQ(encryptor.Encrypt(plain.data(), 17, cipher.data()), 0);
    EXPECT_EQ(decryptor.Decrypt(cipher.data(), 17, decrypted.data()), 0);
}

TEST(AesCbcTest, PaddedMessagesOfEveryLengthComeBack)
{
    const Aes256CbcEncryptor encryptor{CBC_KEY.data(), IV.data(), true};
    const Aes256CbcDecryptor decryptor{CBC_KEY.data(), IV.data(), true};
    for (int length = 1; length <= 48; ++length) {
        const Bytes plain = Counting(length, 100);
        // Padding adds 1 to 16 bytes, so this is always enough room.
        Bytes cipher(length + 16), decrypted(length + 16);
        const int size = encryptor.Encrypt(plain.data(), length, cipher.data());
        // A full last block gets a whole block of padding: 15 bytes become 16, but 16 become 32.
        ASSERT_EQ(size, length / 16 * 16 + 16);
        ASSERT_EQ(decryptor.Decrypt(cipher.data(), size, decrypted.data()), length);
        EXPECT_TRUE(std::equal(plain.begin(), plain.end(), decrypted.begin()));
    }
    // An empty message gets no padding block; the result is 0 and the null output is not touched.
    EXPECT_EQ(encryptor.Encrypt(IV.data(), 0, nullptr), 0);
}

TEST(AesCbcTest, BadPaddingIsAFailure)
{
    // The encryptor adds no padding, so the plaintext below reaches the decryptor exactly as
    // written, with its last bytes taken as padding.
    const Aes256CbcEncryptor encryptor{CBC_KEY.data(), IV.data(), false};
    const Aes256CbcDecryptor decryptor{CBC_KEY.data(), IV.data(), true};
    // The last byte n must be 1 to 16, and the last n bytes must equal it. Three times 03 leaves
    // 16 - 3 = 13 bytes, while 02 03 fails at the second byte from the end. Sixteen times 10 is
    // well formed but leaves no text, so it gives 0 just as a failure does.
    const std::pair<std::string, int> cases[] = {
        {"00000000000000000000000000000000", 0}, {"11111111111111111111111111111111", 0},
        {"00000000000000000000000000000203", 0}, {"00000000000000000000000000030303", 13},
        {"0f0e0f0f0f0f0f0f0f0f0f0f0f0f0f0f", 0}, {"ff0f0f0f0f0f0f0f0f0f0f0f0f0f0f0f", 1},
        {"10101010101010101010101010101010", 0}, {"000000000000000000000000000000ff", 0},
    };
    for (const auto& [plain, length] : cases) {
        Bytes cipher(16), decrypted(16);
        encryptor.Encrypt(ParseHexBytes(plain).data(), 16, cipher.data());
        EXPECT_EQ(decryptor.Decrypt(cipher.data(), 16, decrypted.data()), length) << plain;
    }
}

} // namespace
