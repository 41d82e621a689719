// Texts signed with the key of an address.
#pragma once

#include "keys/private_key.h"
#include "util/uint256.h"

#include <string>
#include <string_view>

enum class MessageSigningResult {
    Ok = 0,
    PrivateKeyNotAvailable = 1,
    SigningFailed = 2,
};

std::string_view SigningResultText(MessageSigningResult result);

enum class MessageVerifyOutcome {
    InvalidAddress = 0,
    AddressHasNoKey = 1,
    MalformedSignature = 2,
    PubKeyNotRecovered = 3,
    NotSigned = 4,
    Ok = 5,
};

uint256 MessageDigest(std::string_view message);

// False for a key without a secret; the signature then stays as it was.
bool SignMessageWithKey(const CKey& key, std::string_view message, std::string& signature);

// Only key-hash addresses can sign.
MessageVerifyOutcome VerifySignedMessage(std::string_view address, std::string_view signature,
                                         std::string_view message);
