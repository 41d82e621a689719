/*
 * Turns the input script of a P2QR multisig spend into a checked structure and computes the
 * program that its policy hashes to. A script is first split into pushes, then the last two pushes
 * give the counts, and these fix where signatures, signer indexes and signers lie. The number of
 * pushes decides whether the signers are public keys or programs. The spend holds views of the
 * push list, which in turn views the script, so both must outlive it; the overload that fills a
 * policy makes copies instead. Signatures are not verified here.
 */
#include "consensus/p2qr_multisig.h"

#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "serialize/serialize.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace {

bool Fail(std::string* error, std::string_view reason)
{
    if (error) *error = reason;
    return false;
}

// The start of both policy hashes. Different tags keep a list of keys and a list of programs from
// hashing the same message. The signer count is written in 16 bits, enough for the 1,024 that the
// validators admit.
HashingWriter BeginPolicy(std::string_view tag, uint16_t required, size_t signers)
{
    HashingWriter writer;
    writer << tag << required << static_cast<uint16_t>(signers);
    return writer;
}

template <typename Keys>
uint256 HashLegacyPolicy(uint16_t required, const Keys& pubkeys)
{
    HashingWriter writer{BeginPolicy("ZEMT:P2QR:MSIG:v1", required, pubkeys.size())};
    for (const auto& pubkey : pubkeys) {
        WriteCompactSize(writer, pubkey.size());
        writer.write(pubkey);
    }
    return writer.Sha256();
}

// Looks for a neighbouring pair that is not in order. Equal neighbours are such a pair, so 3, 5, 5
// fails and duplicates are refused with it; an empty list or a single item passes.
template <typename Items, typename Less>
bool IsStrictlyAscending(const Items& items, Less less)
{
    return std::adjacent_find(items.begin(), items.end(),
                              [&](const auto& a, const auto& b) { return !less(a, b); }) == items.end();
}

// Spans have no comparison operators of their own. This is the byte order that std::less gives for
// vectors of bytes, so parsed keys and the keys of a policy are held to the same sorting.
bool ComesBefore(P2QRPush a, P2QRPush b)
{
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end());
}

template <typename Items>
bool AllHaveSize(const Items& items, size_t size)
{
    return std::all_of(items.begin(), items.end(), [size](const auto& item) { return item.size() == size; });
}

// One or two bytes, little-endian; two only where one is not enough.
std::optional<uint16_t> ReadNumber(P2QRPush push)
{
    // Each number has one encoding: the bytes 2C 01 give 300, while 05 00 is refused because 05
    // says the same. Zero is the single byte 00, not an empty push, and is a valid signer index.
    if (push.size() == 1) return push[0];
    if (push.size() == 2 && push[1] != 0) return static_cast<uint16_t>(push[0] | push[1] << 8);
    return std::nullopt;
}

bool ReadSignerIndexes(std::span<const P2QRPush> pushes, P2QRMultisigSpend& spend, std::string* error)
{
    spend.signer_indexes.reserve(pushes.size());
    for (const P2QRPush push : pushes) {
        const auto index = ReadNumber(push);
        if (!index) return Fail(error, "p2qr-multisig-bad-signer-index-encoding");
        if (*index >= spend.total) return Fail(error, "p2qr-multisig-signer-index-out-of-range");
        // The indexes must rise, or one signer could repeat an index and fill several of the
        // required places.
        if (!spend.signer_indexes.empty() && *index <= spend.signer_indexes.back()) {
            return Fail(error, "p2qr-multisig-signer-indexes-not-strictly-sorted");
        }
        spend.signer_indexes.push_back(*index);
    }
    return true;
}

// The pushes are the public keys of all signers, in policy order, so that a signer index is also a
// position in this list. They stay views of the caller's pushes.
bool ReadLegacySigners(std::span<const P2QRPush> pushes, P2QRMultisigSpend& spend, std::string* error)
{
    if (!AllHaveSize(pushes, MLDSA87_PUBLIC_KEY_SIZE)) return Fail(error, "p2qr-multisig-bad-pubkey-size");
    if (!IsStrictlyAscending(pushes, ComesBefore))
        return Fail(error, "p2qr-multisig-pubkeys-not-strictly-sorted");
    spend.pubkeys = pushes;
    return true;
}

// The signing keys come first, then the programs of all signers: for 2-of-3, two keys and three
// programs. The signer indexes must have been read before, since the keys are matched through
// them.
bool ReadSignerPrograms(std::span<const P2QRPush> pushes, P2QRMultisigSpend& spend, std::string* error)
{
    spend.signing_pubkeys = pushes.first(spend.required);
    if (!AllHaveSize(spend.signing_pubkeys, MLDSA87_PUBLIC_KEY_SIZE)) {
        return Fail(error, "p2qr-multisig-bad-signing-pubkey-size");
    }
    const auto programs = pushes.subspan(spend.required);
    if (!AllHaveSize(programs, uint256::size())) return Fail(error, "p2qr-multisig-bad-signer-program-size");
    spend.signer_programs.reserve(programs.size());
    for (const P2QRPush program : programs) spend.signer_programs.emplace_back(program);
    // The parser has already settled the counts, so what this can still refuse here is the order
    // of the programs.
    if (!ValidateP2QRMultisigPolicy(spend.required, spend.signer_programs, error)) return false;

    for (size_t i = 0; i < spend.signing_pubkeys.size(); ++i) {
        // Key, index and signature with the same i belong together. With indexes 0 and 2, the
        // second key must hash to the third program. Each index is below the total, which is also
        // the number of programs, so the lookup stays in range.
        if (ComputeP2QRProgram(spend.signing_pubkeys[i]) != spend.signer_programs[spend.signer_indexes[i]]) {
            return Fail(error, "p2qr-multisig-signing-pubkey-does-not-match-signer-program");
        }
    }
    return true;
}

std::vector<std::vector<unsigned char>> CopyPushes(std::span<const P2QRPush> pushes)
{
    std::vector<std::vector<unsigned char>> copies;
    copies.reserve(pushes.size());
    for (const P2QRPush push : pushes) copies.emplace_back(push.begin(), push.end());
    return copies;
}

} // namespace

uint256 ComputeP2QRLegacyMultisigProgram(uint16_t required,
                                         const std::vector<std::vector<unsigned char>>& pubkeys)
{
    return HashLegacyPolicy(required, pubkeys);
}

uint256 ComputeP2QRLegacyMultisigProgram(uint16_t required, std::span<const P2QRPush> pubkeys)
{
    return HashLegacyPolicy(required, pubkeys);
}

// The order of the programs enters the hash. The sorting that the validators demand therefore
// gives one set of signers a single program for each threshold.
uint256 ComputeP2QRSignerPolicyProgram(uint16_t required, const std::vector<uint256>& signer_programs)
{
    HashingWriter writer{BeginPolicy("ZEMT:P2QR:MSIG:ADDR:v1", required, signer_programs.size())};
    for (const uint256& program : signer_programs) writer << program;
    return writer.Sha256();
}

bool ValidateP2QRMultisigPolicy(size_t required, const std::vector<uint256>& signer_programs,
                                std::string* error)
{
    if (required == 0) return Fail(error, "p2qr-multisig-required-zero");
    if (signer_programs.empty()) return Fail(error, "p2qr-multisig-total-zero");
    if (signer_programs.size() < required) return Fail(error, "p2qr-multisig-required-greater-than-total");
    // No more signatures than signers, so one limit covers both.
    if (signer_programs.size() > P2QR_MULTISIG_MAX_SIGNERS) return Fail(error, "p2qr-multisig-too-many-keys");
    if (!IsStrictlyAscending(signer_programs, std::less{})) {
        return Fail(error, "p2qr-multisig-signer-programs-not-strictly-sorted");
    }
    return true;
}

bool ValidateP2QRLegacyMultisigPolicy(size_t required, const std::vector<std::vector<unsigned char>>& pubkeys,
                                      std::string* error)
{
    if (required == 0 || pubkeys.size() < required) return Fail(error, "p2qr-multisig-invalid-threshold");
    if (pubkeys.size() > P2QR_MULTISIG_MAX_SIGNERS) return Fail(error, "p2qr-multisig-too-many-keys");
    if (!AllHaveSize(pubkeys, MLDSA87_PUBLIC_KEY_SIZE)) return Fail(error, "p2qr-multisig-bad-pubkey-size");
    if (!IsStrictlyAscending(pubkeys, std::less{}))
        return Fail(error, "p2qr-multisig-pubkeys-not-strictly-sorted");
    return true;
}

bool IsCanonicalP2QRPush(Opcode opcode, std::span<const unsigned char> data)
{
    // Up to 75 bytes the opcode is the length itself, so an empty push is opcode 0. From 76 to 255
    // bytes it is OP_PUSHDATA1, and from 256 on OP_PUSHDATA2.
    if (data.size() < OP_PUSHDATA1) return static_cast<size_t>(opcode) == data.size();
    if (data.size() <= 0xFF) return opcode == OP_PUSHDATA1;
    if (data.size() <= 0xFFFF) return opcode == OP_PUSHDATA2;
    return opcode == OP_PUSHDATA4;
}

bool ParseP2QRScriptPushes(const CScript& script, std::vector<P2QRPush>& pushes, std::string* error,
                           size_t max_pushes)
{
    pushes.clear();
    if (script.empty()) return Fail(error, "p2qr-script-empty");
    if (!script.OnlyPushes()) return Fail(error, "p2qr-script-not-push-only");
    for (auto position = script.begin(); position < script.end();) {
        const auto start = position;
        Opcode opcode;
        if (!ReadScriptOp(position, script.end(), opcode))
            return Fail(error, "p2qr-script-invalid-push-opcode");
        // Opcodes such as OP_1 carry their value in themselves and have no data to point at, so
        // they are refused here.
        if (opcode > OP_PUSHDATA4) return Fail(error, "p2qr-script-non-push-opcode");
        // OP_PUSHDATA1, 2 and 4 are neighbouring opcodes with 1, 2 and 4 length bytes, hence the
        // shift. The data of a 300-byte push starts three bytes after its opcode's position: one
        // for the opcode, two for the length.
        const int length_bytes = opcode < OP_PUSHDATA1 ? 0 : 1 << (opcode - OP_PUSHDATA1);
        const P2QRPush data{start + 1 + length_bytes, position};
        if (!IsCanonicalP2QRPush(opcode, data)) return Fail(error, "p2qr-script-non-canonical-push");
        pushes.push_back(data);
        if (max_pushes != 0 && pushes.size() > max_pushes) return Fail(error, "p2qr-script-too-many-pushes");
    }
    return true;
}

bool ParseP2QRScriptPushes(const CScript& script, std::vector<std::vector<unsigned char>>& pushes,
                           std::string* error, size_t max_pushes)
{
    std::vector<P2QRPush> views;
    const bool parsed = ParseP2QRScriptPushes(script, views, error, max_pushes);
    pushes = CopyPushes(views);
    return parsed;
}

bool ParseP2QRMultisigSpend(std::span<const P2QRPush> pushes, P2QRMultisigSpend& spend, std::string* error)
{
    // signatures, signer indexes, signers, required, total
    spend = {};
    // The smallest spend is a legacy 1-of-1: signature, index, key, required and total.
    if (pushes.size() < 5) return Fail(error, "p2qr-multisig-stack-too-small");
    // A malformed number becomes 0 and is refused together with a real zero.
    const size_t total = ReadNumber(pushes.back()).value_or(0);
    if (total == 0) return Fail(error, "p2qr-multisig-bad-total-encoding");
    const size_t required = ReadNumber(pushes[pushes.size() - 2]).value_or(0);
    if (required == 0) return Fail(error, "p2qr-multisig-bad-required-encoding");
    if (required > total) return Fail(error, "p2qr-multisig-invalid-threshold");
    if (total > P2QR_MULTISIG_MAX_SIGNERS) return Fail(error, "p2qr-multisig-too-many-keys");
    // The two forms differ by `required` pushes, which is at least 1, so the size cannot fit both.
    // A 2-of-3 spend has 9 pushes in the legacy form and 11 with programs.
    const bool legacy = pushes.size() == total + 2 * required + 2;
    if (!legacy && pushes.size() != total + 3 * required + 2) {
        return Fail(error, "p2qr-multisig-extra-or-missing-stack-items");
    }
    spend.required = static_cast<uint16_t>(required);
    spend.total = static_cast<uint16_t>(total);

    spend.signatures = pushes.first(required);
    if (!AllHaveSize(spend.signatures, MLDSA87_SIGNATURE_SIZE))
        return Fail(error, "p2qr-multisig-bad-signature-size");
    if (!ReadSignerIndexes(pushes.subspan(required, required), spend, error)) return false;
    // What lies between the indexes and the two counts: for 2-of-3, three keys or, with programs,
    // five pushes.
    const auto signers = pushes.subspan(2 * required, pushes.size() - 2 * required - 2);
    return legacy ? ReadLegacySigners(signers, spend, error) : ReadSignerPrograms(signers, spend, error);
}

bool ParseP2QRMultisigSpend(const std::vector<std::vector<unsigned char>>& pushes, P2QRMultisigPolicy& policy,
                            std::string* error)
{
    policy = {};
    // The spend points into this list, so the copies below must be made before it goes out of
    // scope.
    const std::vector<P2QRPush> views(pushes.begin(), pushes.end());
    P2QRMultisigSpend spend;
    if (!ParseP2QRMultisigSpend(views, spend, error)) return false;
    policy = {.required = spend.required,
              .total = spend.total,
              .signatures = CopyPushes(spend.signatures),
              .signer_indexes = std::move(spend.signer_indexes),
              .pubkeys = CopyPushes(spend.pubkeys),
              .signing_pubkeys = CopyPushes(spend.signing_pubkeys),
              .signer_programs = std::move(spend.signer_programs)};
    return true;
}
