/*
 * Derives an AES-256-CBC key and IV from a passphrase, and encrypts or decrypts secrets with them.
 * A KeyCrypter must be given its key by KeyFromPassphrase or SetKeyAndIv first; until then Encrypt
 * and Decrypt return false. The free functions build a short-lived KeyCrypter around a master key
 * for each call and take the IV from a caller's hash, which has to be the same in both directions.
 * For private keys that hash comes from the public key, so it need not be stored beside the
 * ciphertext.
 */
#include "wallet/keys/key_crypter.h"

#include "crypto/aes.h"
#include "crypto/sha512.h"
#include "serialize/hash.h"

#include <algorithm>
#include <limits>

namespace wallet {

bool KeyCrypter::KeyFromPassphrase(std::string_view passphrase, std::span<const unsigned char> salt,
                                   uint32_t iterations, uint32_t derivation_method)
{
    if (iterations == 0 || salt.size() != SALT_SIZE) return false;
    // From here on a failure leaves no key behind, so an unknown derivation method cannot go on
    // using the previous one.
    m_key.clear();
    m_iv.clear();
    if (derivation_method != 0) return false;

    SecureBytes digest(Sha512Hasher::OUTPUT_SIZE);
    Sha512Hasher hasher;
    hasher.Write(reinterpret_cast<const unsigned char*>(passphrase.data()), passphrase.size())
        .Write(salt.data(), salt.size())
        .Finalize(digest.data());
    // The first hash above counts as a round: iterations of 3 means one hash of passphrase and
    // salt, then two of the digest.
    for (uint32_t round = 1; round < iterations; ++round)
        hasher.Reset().Write(digest.data(), digest.size()).Finalize(digest.data());
    // The hasher's internal state still depends on the passphrase, so it is wiped before
    // returning.
    CleanseMemory(&hasher, sizeof(hasher));
    return SetKeyAndIv(std::span{digest}.first(KEY_SIZE), std::span{digest}.subspan(KEY_SIZE, IV_SIZE));
}

bool KeyCrypter::SetKeyAndIv(std::span<const unsigned char> key, std::span<const unsigned char> iv)
{
    if (key.size() != KEY_SIZE || iv.size() != IV_SIZE) return false;
    m_key.assign(key.begin(), key.end());
    m_iv.assign(iv.begin(), iv.end());
    return true;
}

bool KeyCrypter::Encrypt(std::span<const unsigned char> plain, std::vector<unsigned char>& crypted) const
{
    if (m_key.empty() || plain.size() > std::numeric_limits<int>::max() - AES_BLOCKSIZE) return false;
    // Padding adds 1 to 16 bytes, so one spare block is enough: 32 bytes of input become 48, and
    // 33 also become 48.
    crypted.resize(plain.size() + AES_BLOCKSIZE);
    const Aes256CbcEncryptor encryptor{m_key.data(), m_iv.data(), /*pad=*/true};
    const int written = encryptor.Encrypt(plain.data(), static_cast<int>(plain.size()), crypted.data());
    if (static_cast<size_t>(written) < plain.size()) return false;
    crypted.resize(written);
    return true;
}

bool KeyCrypter::Decrypt(std::span<const unsigned char> crypted, SecureBytes& plain) const
{
    if (m_key.empty() || crypted.size() > LockedPool::ARENA_SIZE) return false;
    plain.resize(crypted.size());
    const Aes256CbcDecryptor decryptor{m_key.data(), m_iv.data(), /*pad=*/true};
    const int written = decryptor.Decrypt(crypted.data(), static_cast<int>(crypted.size()), plain.data());
    // Zero stands for failed decryption, such as bad padding, so an empty plaintext is rejected as
    // well.
    if (written == 0) return false;
    plain.resize(written);
    return true;
}

bool EncryptWithMasterKey(const SecureBytes& master_key, std::span<const unsigned char> secret,
                          const uint256& iv_source, std::vector<unsigned char>& crypted)
{
    KeyCrypter crypter;
    return crypter.SetKeyAndIv(master_key, std::span{iv_source}.first(KeyCrypter::IV_SIZE)) &&
           crypter.Encrypt(secret, crypted);
}

bool DecryptWithMasterKey(const SecureBytes& master_key, std::span<const unsigned char> crypted,
                          const uint256& iv_source, SecureBytes& secret)
{
    KeyCrypter crypter;
    return crypter.SetKeyAndIv(master_key, std::span{iv_source}.first(KeyCrypter::IV_SIZE)) &&
           crypter.Decrypt(crypted, secret);
}

bool EncryptPrivateKey(const SecureBytes& master_key, const CKey& key, const CPubKey& pubkey,
                       std::vector<unsigned char>& crypted)
{
    return EncryptWithMasterKey(master_key, key, DoubleSha256(pubkey), crypted);
}

bool DecryptPrivateKey(const SecureBytes& master_key, std::span<const unsigned char> crypted,
                       const CPubKey& pubkey, CKey& key)
{
    SecureBytes secret;
    if (!DecryptWithMasterKey(master_key, crypted, DoubleSha256(pubkey), secret)) return false;
    // CBC padding can look valid by chance under a wrong master key, so the length and the match
    // with pubkey are what confirm the result. The caller must ignore key when this returns false,
    // as it may already have been set.
    if (secret.size() != CKey::SECRET_SIZE) return false;
    // The secret bytes do not say whether the public key is compressed, so that flag is taken from
    // pubkey.
    key.Set(secret, pubkey.IsCompressed());
    return key.IsValid() && key.CheckPubKeyMatch(pubkey);
}

} // namespace wallet
