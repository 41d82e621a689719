/*
 * Checks the encryption of wallet secrets at two levels: a crypter whose key comes from a
 * passphrase, and functions that encrypt one private key bound to its public key. Known bytes pin
 * the result of the first, while the second must give back a key when master key, ciphertext and
 * public key all belong together.
 */
#include "wallet/keys/key_crypter.h"

#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace wallet {

namespace {

// Eight bytes is the length that is accepted; one byte less is refused below.
const std::vector<unsigned char> SALT = ParseHexBytes("0102030405060708");

SecureBytes KeyOf(unsigned char byte) { return SecureBytes(KeyCrypter::KEY_SIZE, byte); }

} // namespace

TEST(KeyCrypter, EncryptsWithTheKeyOfAPassphrase)
{
    KeyCrypter crypter;
    ASSERT_TRUE(crypter.KeyFromPassphrase("test", SALT, 25'000, 0));
    const std::vector<unsigned char> plain(32);
    std::vector<unsigned char> crypted;
    // The padding adds a whole block to a message that already fills its blocks, so 32 bytes
    // become 48.
    ASSERT_TRUE(crypter.Encrypt(plain, crypted));
    // Computed with another implementation of SHA-512 and AES.
    EXPECT_EQ(BytesToHex(crypted), "7e54e28376c7dbcb29fd0450ce1f494b59b44b12083378f420ee16e8000a7d6e"
                                   "4348bca8663a7195e4f1a52589cf7288");
    SecureBytes decrypted;
    ASSERT_TRUE(crypter.Decrypt(crypted, decrypted));
    EXPECT_EQ(decrypted, SecureBytes(32));

    // Without its last block the message has no padding.
    EXPECT_FALSE(crypter.Decrypt(std::span{crypted}.first(32), decrypted));
    // 31 bytes are not a multiple of the 16-byte block.
    EXPECT_FALSE(crypter.Decrypt(std::span{crypted}.first(31), decrypted));
}

TEST(KeyCrypter, NeedsAKeyThatMakesSense)
{
    KeyCrypter crypter;
    std::vector<unsigned char> crypted;
    // Nothing can be encrypted before a key is set.
    EXPECT_FALSE(crypter.Encrypt(SALT, crypted));
    EXPECT_FALSE(crypter.KeyFromPassphrase("test", SALT, 0, 0));
    EXPECT_FALSE(crypter.KeyFromPassphrase("test", std::span{SALT}.first(7), 1, 0));
    // The key has the right size here; the vector is refused, having 8 bytes instead of a block's
    // 16.
    EXPECT_FALSE(crypter.SetKeyAndIv(KeyOf(1), SALT));
    ASSERT_TRUE(crypter.KeyFromPassphrase("test", SALT, 1, 0));
    // The failed call also takes away the key of the successful one before it, so the next Encrypt
    // fails instead of using an old key.
    EXPECT_FALSE(crypter.KeyFromPassphrase("test", SALT, 1, 1));
    EXPECT_FALSE(crypter.Encrypt(SALT, crypted));
}

TEST(KeyCrypter, GivesAPrivateKeyOnlyForItsPublicKey)
{
    const SigningContext context;
    for (const bool compressed : {true, false}) {
        const CKey key = KnownKey(1, compressed);
        const CPubKey pubkey = key.ComputePubKey();
        std::vector<unsigned char> crypted;
        ASSERT_TRUE(EncryptPrivateKey(KeyOf(1), key, pubkey, crypted));
        // The 32-byte secret is encrypted without a mark for compression, so both forms give the
        // same length.
        EXPECT_EQ(crypted.size(), 48);
        CKey decrypted;
        EXPECT_TRUE(DecryptPrivateKey(KeyOf(1), crypted, pubkey, decrypted));
        EXPECT_EQ(decrypted, key);
        EXPECT_FALSE(DecryptPrivateKey(KeyOf(2), crypted, pubkey, decrypted));

        // What another key's initialization vector makes of it is no secret of that key.
        EXPECT_FALSE(DecryptPrivateKey(KeyOf(1), crypted, KnownPubKey(2), decrypted));
        // Here master key and vector are right and the padding is intact. The secret is still
        // refused, because its public key is not the given one.
        ASSERT_TRUE(EncryptPrivateKey(KeyOf(1), KnownKey(2), pubkey, crypted));
        EXPECT_FALSE(DecryptPrivateKey(KeyOf(1), crypted, pubkey, decrypted));
    }
}

} // namespace wallet
