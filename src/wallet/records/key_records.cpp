/*
 * Double SHA-256 over the public key and then the private key, stored beside the latter as
 * checksum.
 */
#include "wallet/records/key_records.h"

#include "serialize/hash.h"

namespace wallet {

uint256 HashKeyPair(const CPubKey& pubkey, std::span<const unsigned char> private_key)
{
    HashingWriter hasher;
    hasher.write({pubkey.data(), pubkey.size()});
    hasher.write(private_key);
    return hasher.DoubleSha256();
}

} // namespace wallet
