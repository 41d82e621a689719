// Public keys as 64 bytes that cannot be told from random ones, and the key exchange built on them (BIP324).
#pragma once

#include <array>
#include <span>

#include <secp256k1.h>

// The compressed form of the key that the 64 bytes stand for; there always is one.
std::array<unsigned char, 33> DecodeEllSwift(std::span<const unsigned char, 64> ellswift);

// One of the many encodings of a compressed public key, chosen by the entropy alone. Only with 32 secret
// random bytes does it look random.
std::array<unsigned char, 64> EncodeEllSwift(std::span<const unsigned char, 33> pubkey,
                                             std::span<const unsigned char, 32> entropy);

// The x coordinate of the other side's key times our secret, in constant time.
bool MultiplyEllSwift(const secp256k1_context* context, std::span<unsigned char, 32> x,
                      std::span<const unsigned char, 64> theirs, std::span<const unsigned char, 32> secret);
