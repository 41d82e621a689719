/*
 * Signs texts with a key and checks such signatures against an address. Both sides hash the text
 * with MessageDigest. The signature is of the recoverable kind, so the check needs no public key:
 * it recovers one from signature and digest and compares its hash with that in the address.
 */
#include "address/signed_message.h"

#include "address/address_text.h"
#include "serialize/hash.h"
#include "util/base64.h"
#include "util/checks.h"

#include <array>

namespace {

// Goes into each digest, so changing one byte of it makes all earlier signatures fail.
constexpr std::string_view SIGNED_MESSAGE_MAGIC{"Quorvane Signed Message:\n"};

void WriteText(HashingWriter& writer, std::string_view text)
{
    // The length comes first, so that the border between prefix and message is fixed in what is
    // hashed.
    WriteCompactSize(writer, text.size());
    writer.write(AsBytes(text.data(), text.size()));
}

} // namespace

std::string_view SigningResultText(MessageSigningResult result)
{
    constexpr std::array<std::string_view, 3> TEXTS{"No error", "Private key not available", "Sign failed"};
    const auto number = static_cast<size_t>(result);
    FATAL_CHECK(number < TEXTS.size());
    return TEXTS[number];
}

uint256 MessageDigest(std::string_view message)
{
    HashingWriter writer;
    WriteText(writer, SIGNED_MESSAGE_MAGIC);
    WriteText(writer, message);
    return writer.DoubleSha256();
}

bool SignMessageWithKey(const CKey& key, std::string_view message, std::string& signature)
{
    std::vector<unsigned char> bytes;
    if (!key.SignCompactRecoverable(MessageDigest(message), bytes)) return false;
    signature = Base64Encode(bytes);
    return true;
}

MessageVerifyOutcome VerifySignedMessage(std::string_view address, std::string_view signature,
                                         std::string_view message)
{
    const TxDestination destination = ParseAddress(address);
    if (!DestinationHasAddress(destination)) return MessageVerifyOutcome::InvalidAddress;
    const PKHash* key_hash = std::get_if<PKHash>(&destination);
    // A script or witness address can be valid and still end here.
    if (!key_hash) return MessageVerifyOutcome::AddressHasNoKey;
    const std::optional bytes = Base64Decode(signature);
    if (!bytes) return MessageVerifyOutcome::MalformedSignature;
    CPubKey pubkey;
    if (!pubkey.RecoverFromCompactSignature(MessageDigest(message), *bytes))
        return MessageVerifyOutcome::PubKeyNotRecovered;
    // Recovery can also yield a key for an altered message, just a different one, so only this
    // comparison proves who signed.
    return PKHash{pubkey} == *key_hash ? MessageVerifyOutcome::Ok : MessageVerifyOutcome::NotSigned;
}
