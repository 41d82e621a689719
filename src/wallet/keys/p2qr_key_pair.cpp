#include "wallet/keys/p2qr_key_pair.h"

#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "system/random.h"

#include <string_view>

namespace wallet {

bool P2QRKeyPair::MakeNew()
{
    m_seed.resize(MLDSA87_SEED_SIZE);
    FillStrongRandomBytes(m_seed);
    return DeriveFromSeed();
}

bool P2QRKeyPair::SetFromSeed(std::span<const unsigned char> seed)
{
    if (seed.size() != MLDSA87_SEED_SIZE) return false;
    m_seed.assign(seed.begin(), seed.end());
    return DeriveFromSeed();
}

bool P2QRKeyPair::IsValid() const
{
    return m_seed.size() == MLDSA87_SEED_SIZE && m_pubkey.size() == MLDSA87_PUBLIC_KEY_SIZE &&
           m_secret_key.size() == MLDSA87_SECRET_KEY_SIZE;
}

uint256 P2QRKeyPair::Program() const { return ComputeP2QRProgram(m_pubkey); }

bool P2QRKeyPair::Sign(const uint256& hash, std::vector<unsigned char>& signature) const
{
    if (IsValid() && MLDSA87Sign(m_secret_key, hash, signature)) return true;
    signature.clear();
    return false;
}

bool P2QRKeyPair::DeriveFromSeed()
{
    if (MLDSA87KeyGenFromSeed(m_seed, m_pubkey, m_secret_key)) return SelfTest();
    *this = {};
    return false;
}

bool P2QRKeyPair::SelfTest() const
{
    static constexpr std::string_view MESSAGE = "ZEMT-P2QR-MLDSA87-seed-self-test";
    const uint256 digest{
        DoubleSha256({reinterpret_cast<const unsigned char*>(MESSAGE.data()), MESSAGE.size()})};
    std::vector<unsigned char> signature;
    return Sign(digest, signature) && MLDSA87Verify(m_pubkey, digest, signature);
}

} // namespace wallet
