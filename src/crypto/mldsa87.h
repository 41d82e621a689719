#pragma once

#include <cstddef>
#include <span>
#include <vector>

// ML-DSA-87 signatures on whole messages, always under the empty context.
//
// Keys, seeds and signatures are byte strings. Signing needs some 170 KB of stack, the others 100 KB.

constexpr size_t MLDSA87_SEED_SIZE = 32;
constexpr size_t MLDSA87_PUBLIC_KEY_SIZE = 2592;
constexpr size_t MLDSA87_SECRET_KEY_SIZE = 4896;
constexpr size_t MLDSA87_SIGNATURE_SIZE = 4627;

struct MLDSAImplementation;

// The fastest form that this processor can run; all forms give the same bytes.
const MLDSAImplementation& BestMLDSAImplementation();

// The core: 0 is success, -1 failure.
int MLDSAKeyPairFromSeed(std::span<unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key,
                         std::span<unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key,
                         std::span<const unsigned char, MLDSA87_SEED_SIZE> seed,
                         const MLDSAImplementation& implementation = BestMLDSAImplementation());
// Signs with fresh random bytes, so that two signatures of one message differ.
int MLDSASignHedged(std::span<unsigned char, MLDSA87_SIGNATURE_SIZE> signature, size_t& signature_length,
                    std::span<const unsigned char> message, std::span<const unsigned char> context,
                    std::span<const unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key);
int MLDSASignInternal(std::span<unsigned char, MLDSA87_SIGNATURE_SIZE> signature, size_t& signature_length,
                      std::span<const unsigned char> message, std::span<const unsigned char> prefix,
                      std::span<const unsigned char, 32> rnd,
                      std::span<const unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key,
                      const MLDSAImplementation& implementation = BestMLDSAImplementation());
int MLDSAVerifyWithContext(std::span<const unsigned char> signature, std::span<const unsigned char> message,
                           std::span<const unsigned char> context,
                           std::span<const unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key);
int MLDSAVerifyInternal(std::span<const unsigned char> signature, std::span<const unsigned char> message,
                        std::span<const unsigned char> prefix,
                        std::span<const unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key,
                        const MLDSAImplementation& implementation = BestMLDSAImplementation());
// Reads the operating system's random source, or ends the process.
void MLDSARandomBytes(std::span<unsigned char> buffer);

// False for a public key or a signature of the wrong size, too.
bool MLDSA87Verify(std::span<const unsigned char> public_key, std::span<const unsigned char> message,
                   std::span<const unsigned char> signature);

// False, with both outputs as they were, unless the seed has 32 bytes. One seed always gives the same pair.
template <typename PublicAllocator, typename SecretAllocator>
bool MLDSA87KeyGenFromSeed(std::span<const unsigned char> seed,
                           std::vector<unsigned char, PublicAllocator>& public_key,
                           std::vector<unsigned char, SecretAllocator>& secret_key)
{
    if (seed.size() != MLDSA87_SEED_SIZE) return false;
    public_key.resize(MLDSA87_PUBLIC_KEY_SIZE);
    secret_key.resize(MLDSA87_SECRET_KEY_SIZE);
    const int status = MLDSAKeyPairFromSeed(std::span{public_key}.template first<MLDSA87_PUBLIC_KEY_SIZE>(),
                                            std::span{secret_key}.template first<MLDSA87_SECRET_KEY_SIZE>(),
                                            seed.first<MLDSA87_SEED_SIZE>());
    if (status == 0) return true;
    public_key.clear();
    secret_key.clear();
    return false;
}

// Whether the public key, if it is sound, is the seed's: a key begins with 32 bytes that only its seed gives.
// Takes a tenth of the time of making the key.
bool MLDSA87SeedFitsKey(std::span<const unsigned char> seed, std::span<const unsigned char> public_key);

// False, with the output as it was, unless the secret key has its 4,896 bytes.
bool MLDSA87Sign(std::span<const unsigned char> secret_key, std::span<const unsigned char> message,
                 std::vector<unsigned char>& signature);
