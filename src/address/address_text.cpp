/*
 * Turns destinations, private keys and extended keys into text and back. For writing,
 * AddressWriter picks the prefix, encoding and witness version for a destination and ends in
 * Base58Text or Bech32Text. For reading, ParseAddressForChain lets IsBech32Candidate choose the
 * format, and the parser of that format gives a ParsedAddress with a destination or an error.
 * Addresses are read with the parameters that are passed in, while writing and the key functions
 * use those of the selected chain.
 */
#include "address/address_text.h"

#include "address/base58.h"
#include "address/bech32.h"
#include "kernel/chain_selection.h"
#include "util/checks.h"
#include "util/cleanse.h"
#include "util/format.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

namespace {

constexpr size_t HASH_SIZE = 20;
constexpr size_t P2QR_PROGRAM_SIZE = 32;
// The encoded descriptor follows the program directly, so this payload has one fixed size.
constexpr size_t P2QR_TIMELOCK_SIZE = P2QR_PROGRAM_SIZE + P2QRTimeLockDescriptor::ENCODED_SIZE;
// Address prefixes have one byte.
constexpr int BASE58_ADDRESS_SIZE = HASH_SIZE + 1;

// ---- Writing ----

std::string Base58Text(Base58Prefix prefix, std::span<const unsigned char> content)
{
    std::vector<unsigned char> payload = GetChainParams().base58PrefixTable[prefix];
    // With the full size reserved, the insertion does not reallocate. Otherwise the bytes could be
    // left behind in freed memory, out of reach of the cleansing below.
    payload.reserve(payload.size() + content.size());
    payload.insert(payload.end(), content.begin(), content.end());
    std::string text = Base58CheckEncode(payload);
    // Private keys pass through here too, from PrivKeyToWif and ExtKeyToString.
    CleanseMemory(payload.data(), payload.size());
    return text;
}

std::string Bech32Text(Encoding encoding, std::string_view hrp, std::vector<unsigned char> symbols,
                       std::span<const unsigned char> program)
{
    // The symbols already hold the witness version, or nothing for the P2QR forms, and the program
    // goes behind them. 32 bytes are 256 bits, which take 52 symbols with 4 bits of padding.
    RegroupBits(8, 5, /*pad=*/true, program, symbols);
    return Bech32Encode(encoding, hrp, symbols);
}

// The visitor for std::visit, which needs a call that fits each alternative of TxDestination.
// Empty text means that there is no address.
struct AddressWriter {
    const ChainParams& params;

    std::string operator()(const CNoDestination&) const { return {}; }
    std::string operator()(const PubKeyDestination&) const { return {}; }
    std::string operator()(const PKHash& hash) const { return Base58Text(BASE58_KEY_HASH, hash); }
    std::string operator()(const ScriptHash& hash) const { return Base58Text(BASE58_SCRIPT_HASH, hash); }
    std::string operator()(const WitnessV0KeyHash& hash) const
    {
        return Bech32Text(Encoding::BECH32, params.bech32Hrp, {0}, hash);
    }
    std::string operator()(const WitnessV0ScriptHash& hash) const
    {
        return Bech32Text(Encoding::BECH32, params.bech32Hrp, {0}, hash);
    }
    std::string operator()(const WitnessV1Taproot& key) const
    {
        return Bech32Text(Encoding::BECH32M, params.bech32Hrp, {1}, std::span{key.data(), key.size()});
    }
    std::string operator()(const QuorvaneP2QRDestination& destination) const
    {
        // No version symbol is written, so it is the prefix that tells this form from a segwit
        // address.
        return Bech32Text(Encoding::BECH32M, params.p2qrHrp, {}, destination.program);
    }
    std::string operator()(const QuorvaneP2QRTimeLockDestination& destination) const
    {
        // The program must come first, because ParseTimeLockAddress splits the payload after
        // P2QR_PROGRAM_SIZE bytes.
        std::vector<unsigned char> payload{destination.program.begin(), destination.program.end()};
        const std::vector<unsigned char> descriptor = EncodeP2QRTimeLockDescriptor(destination.descriptor);
        payload.insert(payload.end(), descriptor.begin(), descriptor.end());
        return Bech32Text(Encoding::BECH32M, params.p2qrTimeLockHrp, {}, payload);
    }
    std::string operator()(const WitnessUnknown& witness) const
    {
        // The same limits as in ParseWitnessProgram, so no text is written that could not be read
        // back. Version 0 is left out because it needs the other checksum. The limit of 16 also
        // keeps the cast below from losing bits.
        const bool has_address = witness.version >= 1 && witness.version <= 16 &&
                                 witness.program.size() >= 2 && witness.program.size() <= 40;
        if (!has_address) return {};
        return Bech32Text(Encoding::BECH32M, params.bech32Hrp, {static_cast<unsigned char>(witness.version)},
                          witness.program);
    }
};

// ---- Reading ----

// A destination, or why there is none.
struct ParsedAddress {
    // Keeps its default value when there is an error.
    TxDestination destination;
    std::string error;
    // Set only when the text could not be decoded at all.
    std::optional<std::vector<int>> error_positions;

    // Neither constructor is explicit, so the parsers can return a destination or a message in
    // braces.
    ParsedAddress(TxDestination found) : destination{std::move(found)} {}
    ParsedAddress(std::string why) : error{std::move(why)} {}
};

bool IsBech32Candidate(std::string_view text, const ChainParams& params)
{
    const std::string lower = LowercaseAscii(text);
    // The separator is not compared, so a damaged text that begins like Bech32 still gets the
    // Bech32 error messages.
    if (lower.starts_with(params.bech32Hrp) || lower.starts_with(params.p2qrHrp)) return true;
    // The time-lock prefix could also begin a Base58 address.
    std::vector<unsigned char> payload;
    // A text that decodes as Base58 with a right checksum is left to that parser. The text itself
    // is decoded, not the lowercase copy, because Base58 distinguishes case.
    return lower.starts_with(params.p2qrTimeLockHrp + "1") &&
           !Base58CheckDecode(text, payload, BASE58_ADDRESS_SIZE);
}

ParsedAddress ParseBase58Address(std::string_view text, const ChainParams& params)
{
    std::vector<unsigned char> payload;
    if (!Base58CheckDecode(text, payload, BASE58_ADDRESS_SIZE)) {
        // This second decoding, without the checksum, only chooses the message: the characters are
        // valid Base58, but checksum or length is not.
        if (Base58Decode(text, payload, 100))
            return {"Invalid checksum or length of Base58 address (P2PKH or P2SH)"};
        return {"Invalid or unsupported Segwit (Bech32) or Base58 encoding."};
    }
    const auto& key_prefix = params.base58PrefixTable[BASE58_KEY_HASH];
    const auto& script_prefix = params.base58PrefixTable[BASE58_SCRIPT_HASH];
    const auto hash_behind = [&payload](const std::vector<unsigned char>& prefix) -> std::optional<Blob160> {
        // Both tests are needed. With a prefix of one byte the payload must have 1 + 20 = 21
        // bytes.
        if (payload.size() != prefix.size() + HASH_SIZE || !StartsWithBytes(payload, prefix))
            return std::nullopt;
        return Blob160{std::span{payload}.last(HASH_SIZE)};
    };
    if (const std::optional hash = hash_behind(key_prefix)) return {PKHash{*hash}};
    if (const std::optional hash = hash_behind(script_prefix)) return {ScriptHash{*hash}};
    // A known prefix that gets here must have failed on its length, since hash_behind refused it
    // twice.
    if (StartsWithBytes(payload, script_prefix) || StartsWithBytes(payload, key_prefix))
        return {"Invalid length for Base58 address (P2PKH or P2SH)"};
    return {"Invalid or unsupported Base58-encoded address."};
}

ParsedAddress ParseP2QRAddress(std::span<const unsigned char> symbols)
{
    if (symbols.empty()) return {"Empty Bech32 QR data section"};
    std::vector<unsigned char> program;
    // Without padding allowed, the spare bits must be valid filler. 52 symbols hold 260 bits,
    // which are 32 bytes and 4 spare bits.
    if (!RegroupBits(5, 8, /*pad=*/false, symbols, program))
        return {"Invalid padding in Bech32 QR data section"};
    if (program.size() != P2QR_PROGRAM_SIZE) {
        return {
            tinyformat::formatString("Invalid Bech32 QR address program size (%d bytes)", program.size())};
    }
    return {QuorvaneP2QRDestination{uint256{program}}};
}

ParsedAddress ParseTimeLockAddress(std::span<const unsigned char> symbols)
{
    if (symbols.empty()) return {"Empty Bech32 timelock data section"};
    std::vector<unsigned char> payload;
    if (!RegroupBits(5, 8, /*pad=*/false, symbols, payload))
        return {"Invalid padding in Bech32 timelock data section"};
    if (payload.size() != P2QR_TIMELOCK_SIZE) {
        return {tinyformat::formatString("Invalid Bech32 timelock address payload size (%d bytes)",
                                         payload.size())};
    }
    // The size was checked above, so both parts lie within the payload. The descriptor starts
    // empty and is filled by the decoding below.
    QuorvaneP2QRTimeLockDestination destination{uint256{std::span{payload}.first(P2QR_PROGRAM_SIZE)}, {}};
    // A descriptor that can be decoded must also pass IsValid before a destination is returned.
    if (!DecodeP2QRTimeLockDescriptor(std::span{payload}.subspan(P2QR_PROGRAM_SIZE),
                                      destination.descriptor) ||
        !destination.descriptor.IsValid())
        return {"Unsupported timelock descriptor (version/lock_type reserved for a future rule)"};
    return {destination};
}

// The order of the cases matters: the known kinds are recognised before the general rules apply. A
// program of 20 bytes with version 1, for example, is neither Taproot nor version 0 and becomes
// WitnessUnknown if it is not an anchor.
ParsedAddress ParseWitnessProgram(int version, std::vector<unsigned char> program)
{
    const std::string_view unit = program.size() == 1 ? "byte" : "bytes";
    if (version == 0) {
        if (program.size() == 20) return {WitnessV0KeyHash{Blob160{program}}};
        if (program.size() == 32) return {WitnessV0ScriptHash{uint256{program}}};
        return {tinyformat::formatString("Invalid Bech32 v0 address program size (%d %s), per BIP141",
                                         program.size(), unit)};
    }
    if (version == 1 && program.size() == 32) return {WitnessV1Taproot{XOnlyKey{program}}};
    if (IsAnchorProgram(version, program)) return {PayToAnchor{}};
    // A symbol has five bits, so versions from 17 to 31 can be written in the text but must be
    // refused.
    if (version > 16) return {"Invalid Bech32 address witness version"};
    if (program.size() < 2 || program.size() > 40) {
        return {
            tinyformat::formatString("Invalid Bech32 address program size (%d %s)", program.size(), unit)};
    }
    return {WitnessUnknown{static_cast<unsigned int>(version), std::move(program)}};
}

ParsedAddress ParseSegwitAddress(const Bech32DecodeResult& decoded, const ChainParams& params)
{
    // Must come before data[0] is read.
    if (decoded.data.empty()) return {"Empty Bech32 data section"};
    // IsBech32Candidate compares only the beginning of the text, so a longer, foreign prefix can
    // still arrive here.
    if (decoded.hrp != params.bech32Hrp) {
        return {tinyformat::formatString(
            "Invalid or unsupported prefix for Segwit (Bech32) address (expected %s, got %s).",
            params.bech32Hrp, decoded.hrp)};
    }
    // The first symbol is the version itself. It is left out of the regrouping below, which would
    // otherwise shift all bits of the program.
    const int version = decoded.data[0];
    if (version == 0 && decoded.encoding != Encoding::BECH32)
        return {"Version 0 witness address must use Bech32 checksum"};
    if (version != 0 && decoded.encoding != Encoding::BECH32M)
        return {"Version 1+ witness address must use Bech32m checksum"};
    std::vector<unsigned char> program;
    if (!RegroupBits(5, 8, /*pad=*/false, std::span{decoded.data}.subspan(1), program))
        return {"Invalid padding in Bech32 data section"};
    return ParseWitnessProgram(version, std::move(program));
}

ParsedAddress ParseBech32Address(std::string_view text, const ChainParams& params)
{
    const Bech32DecodeResult decoded = Bech32Decode(text);
    if (decoded.encoding == Encoding::NONE) {
        // The decoding gives no reason for a failure, so the text is searched again for a message
        // and the positions of the errors.
        auto [message, positions] = Bech32LocateErrors(text);
        ParsedAddress failure{std::move(message)};
        failure.error_positions = std::move(positions);
        return failure;
    }
    // Checksum and prefix must both fit. A P2QR prefix with the older Bech32 checksum goes on to
    // ParseSegwitAddress, which refuses a prefix other than bech32Hrp.
    if (decoded.encoding == Encoding::BECH32M && decoded.hrp == params.p2qrHrp)
        return ParseP2QRAddress(decoded.data);
    if (decoded.encoding == Encoding::BECH32M && decoded.hrp == params.p2qrTimeLockHrp)
        return ParseTimeLockAddress(decoded.data);
    return ParseSegwitAddress(decoded, params);
}

// The bytes behind the prefix, when the text is right and holds exactly that many.
std::optional<SecureBytes> DecodeExtendedKey(std::string_view text, Base58Prefix prefix, size_t size)
{
    const std::vector<unsigned char>& prefix_bytes = GetChainParams().base58PrefixTable[prefix];
    std::vector<unsigned char> payload;
    std::optional<SecureBytes> content;
    // The exact size is checked before the content is taken from the end; with a shorter payload,
    // end() - size would lie before its start.
    if (Base58CheckDecode(text, payload, 78) && payload.size() == prefix_bytes.size() + size &&
        StartsWithBytes(payload, prefix_bytes))
        content.emplace(payload.end() - size, payload.end());
    // Reached for refused texts too, since the payload may hold parts of a private key.
    CleanseMemory(payload.data(), payload.size());
    return content;
}

} // namespace

std::string DestinationToAddress(const TxDestination& destination)
{
    return std::visit(AddressWriter{GetChainParams()}, destination);
}

std::string WitnessProgramToAddress(const WitnessUnknown& witness)
{
    return AddressWriter{GetChainParams()}(witness);
}

TxDestination ParseAddressForChain(std::string_view text, const ChainParams& params, std::string& error,
                                   std::vector<int>* error_positions)
{
    ParsedAddress parsed =
        IsBech32Candidate(text, params) ? ParseBech32Address(text, params) : ParseBase58Address(text, params);
    // Empty on success, so an old message in the caller's string is replaced in both cases.
    error = std::move(parsed.error);
    // Positions from an earlier call stay in the caller's vector unless this text failed to decode
    // as Bech32.
    if (error_positions && parsed.error_positions) *error_positions = std::move(*parsed.error_positions);
    return std::move(parsed.destination);
}

TxDestination ParseAddressWithError(std::string_view text, std::string& error,
                                    std::vector<int>* error_positions)
{
    return ParseAddressForChain(text, GetChainParams(), error, error_positions);
}

TxDestination ParseAddress(std::string_view text)
{
    std::string error;
    return ParseAddressWithError(text, error);
}

bool IsValidAddressStringForChain(std::string_view text, const ChainParams& params)
{
    std::string error;
    // The destination decides, not the message, which is dropped.
    return DestinationHasAddress(ParseAddressForChain(text, params, error));
}

bool IsValidAddressString(std::string_view text)
{
    return IsValidAddressStringForChain(text, GetChainParams());
}

std::string PrivKeyToWif(const CKey& key)
{
    // An invalid key stops here and is not turned into text.
    FATAL_CHECK(key.IsValid());
    SecureBytes content{key.begin(), key.end()};
    // The byte behind the secret marks a compressed key; PrivKeyFromWif looks for it.
    if (key.IsCompressed()) content.push_back(1);
    return Base58Text(BASE58_PRIVATE_KEY, content);
}

CKey PrivKeyFromWif(std::string_view text)
{
    const std::vector<unsigned char>& prefix = GetChainParams().base58PrefixTable[BASE58_PRIVATE_KEY];
    std::vector<unsigned char> payload;
    // Returned as constructed when the text is refused, so the caller has to check the key.
    CKey key;
    if (Base58CheckDecode(text, payload, 34) && StartsWithBytes(payload, prefix)) {
        const std::span content = std::span{payload}.subspan(prefix.size());
        // Length and last byte decide together: content with one extra byte other than 1 is
        // refused, and content of exactly SECRET_SIZE is an uncompressed key.
        const bool compressed = content.size() == CKey::SECRET_SIZE + 1 && content.back() == 1;
        if (compressed || content.size() == CKey::SECRET_SIZE)
            key.Set(content.first(CKey::SECRET_SIZE), compressed);
    }
    CleanseMemory(payload.data(), payload.size());
    return key;
}

std::string ExtPubKeyToString(const ExtPubKey& key)
{
    std::array<unsigned char, ExtPubKey::ENCODED_SIZE> content;
    key.Encode(content);
    return Base58Text(BASE58_EXT_PUBLIC_KEY, content);
}

ExtPubKey ExtPubKeyFromString(std::string_view text)
{
    // Comes back unchanged when the prefix, size or checksum is wrong; there is no other sign of
    // failure.
    ExtPubKey key;
    if (const std::optional content = DecodeExtendedKey(text, BASE58_EXT_PUBLIC_KEY, ExtPubKey::ENCODED_SIZE))
        key.Decode(std::span{*content}.first<ExtPubKey::ENCODED_SIZE>());
    return key;
}

std::string ExtKeyToString(const ExtKey& key)
{
    // Holds a private key, hence SecureBytes and not the plain array that ExtPubKeyToString uses.
    SecureBytes content(ExtKey::ENCODED_SIZE);
    key.Encode(std::span{content}.first<ExtKey::ENCODED_SIZE>());
    return Base58Text(BASE58_EXT_PRIVATE_KEY, content);
}

ExtKey ExtKeyFromString(std::string_view text)
{
    ExtKey key;
    // The exact size check in DecodeExtendedKey makes the fixed-size first() below valid.
    if (const std::optional content = DecodeExtendedKey(text, BASE58_EXT_PRIVATE_KEY, ExtKey::ENCODED_SIZE))
        key.Decode(std::span{*content}.first<ExtKey::ENCODED_SIZE>());
    return key;
}
