/*
 * Recognises the standard forms of output scripts and builds two of them. Match tries the forms
 * one after another and returns the first that fits; if the caller passed a list, it gets copies
 * of the parts that matter, such as keys, hashes or a threshold. Parts are stored once a form has
 * matched, so a failed attempt leaves nothing behind for the next one. The tapscript form with
 * OP_CHECKSIGADD has a matcher of its own, which returns views into the script instead of copies.
 */
#include "script/templates.h"

#include "primitives/script_number.h"
#include "util/checks.h"

#include <algorithm>
#include <array>

namespace {

using Solutions = std::vector<std::vector<unsigned char>>;

constexpr size_t MULTI_A_MAX_KEYS = 999;
// One opcode, the length byte 32 and 32 bytes of data.
constexpr size_t P2QR_SIZE = 34;
// The 34 bytes above, then the length byte 10 and ten more bytes: 34 + 1 + 10.
constexpr size_t P2QR_TIMELOCK_SIZE = 45;

void Store(Solutions* solutions, std::span<const unsigned char> solution)
{
    if (solutions) solutions->emplace_back(solution.begin(), solution.end());
}

bool HasPubKeySize(std::span<const unsigned char> data)
{
    // Compares the length with what the first byte announces, 33 for 0x02 and 0x03. Whether the
    // key lies on the curve is not looked at.
    return !data.empty() && data.size() == PubKeyLengthForHeader(data[0]);
}

// The number that an operation pushes, if it is in range and pushed the shortest way.
std::optional<int> ReadScriptNumberInRange(Opcode opcode, std::span<const unsigned char> data, int min,
                                           int max)
{
    int number = 0;
    if (opcode >= OP_1 && opcode <= OP_16) {
        // OP_1 gives 1 and OP_16 gives 16. OP_0 falls through to the last branch and counts as no
        // number.
        number = opcode - OP_1 + 1;
    } else if (opcode > OP_0 && opcode <= OP_PUSHDATA4) {
        // Numbers that have an opcode must use it: a data push of 5 is refused, while 17 needs the
        // push of one byte 0x11.
        if (!IsMinimalPush(data, opcode)) return std::nullopt;
        try {
            number = CScriptNumber{data, /*require_minimal=*/true}.GetInt();
        } catch (const scriptnum_error&) {
            // A push that is too long for a script number, or padded, makes the script a mismatch
            // rather than an error.
            return std::nullopt;
        }
    } else {
        return std::nullopt;
    }
    if (number < min || number > max) return std::nullopt;
    return number;
}

ScriptTemplateType MatchWitness(int version, std::span<const unsigned char> program, Solutions* solutions)
{
    if (version == 0 && program.size() == 20) {
        Store(solutions, program);
        return ScriptTemplateType::WITNESS_V0_KEYHASH;
    }
    if (version == 0 && program.size() == 32) {
        Store(solutions, program);
        return ScriptTemplateType::WITNESS_V0_SCRIPTHASH;
    }
    if (version == 1 && program.size() == 32) {
        Store(solutions, program);
        return ScriptTemplateType::WITNESS_V1_TAPROOT;
    }
    // Must come before the general case below, which would otherwise report anchors as unknown
    // programs. There is nothing to store for them.
    if (IsAnchorProgram(version, program)) return ScriptTemplateType::ANCHOR;
    // Version 0 defines programs of 20 and 32 bytes; other lengths cannot be spent, so they are
    // not left open for later use.
    if (version == 0) return ScriptTemplateType::NONSTANDARD;
    // Versions here are 1 to 16, so one byte holds them. A version 1 program of other than 32
    // bytes ends up here too, unless it is an anchor.
    const auto version_byte = static_cast<unsigned char>(version);
    Store(solutions, {&version_byte, 1});
    Store(solutions, program);
    return ScriptTemplateType::WITNESS_UNKNOWN;
}

bool MatchPubKey(std::span<const unsigned char> script, Solutions* solutions)
{
    const bool has_size = script.size() == CPubKey::SIZE + 2 || script.size() == CPubKey::COMPRESSED_SIZE + 2;
    // The first byte is the push length: 33 in a script of 35 bytes, 65 in one of 67. The size
    // test comes first, so that an empty script is not indexed.
    if (!has_size || script[0] != script.size() - 2 || script.back() != OP_CHECKSIG) return false;
    const std::span key = script.subspan(1, script.size() - 2);
    if (!HasPubKeySize(key)) return false;
    Store(solutions, key);
    return true;
}

bool MatchMultisig(std::span<const unsigned char> script, Solutions* solutions)
{
    if (script.empty() || script.back() != OP_CHECKMULTISIG) return false;
    const unsigned char* cursor = script.data();
    const unsigned char* end = cursor + script.size();
    Opcode opcode;
    std::vector<unsigned char> data;
    if (!ReadScriptOp(cursor, end, opcode, &data)) return false;
    const std::optional required = ReadScriptNumberInRange(opcode, data, 1, MULTISIG_MAX_KEYS);
    if (!required) return false;
    // The loop below stops at the first operation that is not a key and leaves it in `opcode` and
    // `data`, where the key count is then read from.
    Solutions keys;
    while (ReadScriptOp(cursor, end, opcode, &data) && HasPubKeySize(data)) keys.push_back(std::move(data));
    const std::optional count = ReadScriptNumberInRange(opcode, data, *required, MULTISIG_MAX_KEYS);
    // The stated count must equal the keys found, and one byte must be left, which the first test
    // has shown to be OP_CHECKMULTISIG.
    if (!count || keys.size() != static_cast<size_t>(*count) || cursor + 1 != end) return false;
    if (solutions) {
        // A 2-of-3 script gives {2}, the three keys in script order, and {3}.
        solutions->push_back({static_cast<unsigned char>(*required)});
        solutions->insert(solutions->end(), std::make_move_iterator(keys.begin()),
                          std::make_move_iterator(keys.end()));
        solutions->push_back({static_cast<unsigned char>(*count)});
    }
    return true;
}

ScriptTemplateType Match(const CScript& whole, Solutions* solutions)
{
    const std::span<const unsigned char> script{whole.data(), whole.size()};
    if (whole.IsP2SH()) {
        Store(solutions, script.subspan(2, 20));
        return ScriptTemplateType::SCRIPTHASH;
    }
    int version;
    std::vector<unsigned char> program;
    if (whole.MatchWitnessProgram(version, program)) return MatchWitness(version, program, solutions);
    // OP_RESERVED is not a version opcode, so these scripts are not taken for witness programs
    // above.
    const bool starts_as_p2qr = script.size() >= P2QR_SIZE && script[0] == OP_RESERVED && script[1] == 32;
    if (starts_as_p2qr && script.size() == P2QR_SIZE) {
        Store(solutions, script.subspan(2, 32));
        return ScriptTemplateType::QUORVANE_P2QR;
    }
    if (starts_as_p2qr && script.size() == P2QR_TIMELOCK_SIZE && script[34] == 10) {
        Store(solutions, script.subspan(2, 32));
        // The ten bytes are handed out as they stand; decoding them is up to the caller.
        Store(solutions, script.subspan(35, 10));
        return ScriptTemplateType::QUORVANE_P2QR_TIMELOCK;
    }
    if (!script.empty() && script[0] == OP_RETURN && whole.OnlyPushes(whole.begin() + 1))
        return ScriptTemplateType::NULL_DATA;
    if (MatchPubKey(script, solutions)) return ScriptTemplateType::PUBKEY;
    // Three bytes before the hash and two after it make 25, so the hash is bytes 3 to 22.
    if (script.size() == 25 && script[0] == OP_DUP && script[1] == OP_HASH160 && script[2] == 20 &&
        script[23] == OP_EQUALVERIFY && script[24] == OP_CHECKSIG) {
        Store(solutions, script.subspan(3, 20));
        return ScriptTemplateType::PUBKEYHASH;
    }
    if (MatchMultisig(script, solutions)) return ScriptTemplateType::MULTISIG;
    return ScriptTemplateType::NONSTANDARD;
}

} // namespace

std::string_view TemplateTypeName(ScriptTemplateType type)
{
    // Indexed by the enum's value, so the order must follow ScriptTemplateType, and a new type
    // needs its name in the same place.
    constexpr std::array<std::string_view, 13> NAMES{"nonstandard",
                                                     "anchor",
                                                     "pubkey",
                                                     "pubkeyhash",
                                                     "scripthash",
                                                     "multisig",
                                                     "nulldata",
                                                     "witness_v0_scripthash",
                                                     "witness_v0_keyhash",
                                                     "witness_v1_taproot",
                                                     "witness_unknown",
                                                     "quorvane_p2qr",
                                                     "quorvane_p2qr_timelock"};
    const auto number = static_cast<size_t>(type);
    FATAL_CHECK(number < NAMES.size());
    return NAMES[number];
}

ScriptTemplateType MatchScriptTemplate(const CScript& script,
                                       std::vector<std::vector<unsigned char>>& solutions)
{
    // Callers may reuse one list; without this, parts of an earlier script would stay in front.
    solutions.clear();
    return Match(script, &solutions);
}

ScriptTemplateType MatchScriptTemplate(const CScript& script) { return Match(script, nullptr); }

std::optional<std::pair<int, std::vector<std::span<const unsigned char>>>>
MatchMultiAScript(const CScript& script)
{
    if (script.empty() || script[0] != 32 || script.back() != OP_NUMEQUAL) return std::nullopt;
    std::vector<std::span<const unsigned char>> keys;
    const unsigned char* cursor = script.begin();
    const unsigned char* end = script.end();
    // One key takes 34 bytes: push length, key and opcode. A 2-of-3 script has 102 bytes of keys,
    // then OP_2 and OP_NUMEQUAL, so the loop ends with 2 bytes left. The bound also keeps
    // cursor[33] inside the script.
    while (end - cursor >= 34) {
        // The first key starts the count with OP_CHECKSIG, and the later ones add to it.
        if (cursor[0] != 32 || cursor[33] != (keys.empty() ? OP_CHECKSIG : OP_CHECKSIGADD))
            return std::nullopt;
        // A view into the script: the result must not be used after the script is gone or changed.
        keys.emplace_back(cursor + 1, 32);
        cursor += 34;
    }
    if (keys.empty() || keys.size() > MULTI_A_MAX_KEYS) return std::nullopt;
    Opcode opcode;
    std::vector<unsigned char> data;
    // After the threshold just the final OP_NUMEQUAL may remain.
    if (!ReadScriptOp(cursor, end, opcode, &data) || end - cursor != 1) return std::nullopt;
    const std::optional required = ReadScriptNumberInRange(opcode, data, 1, static_cast<int>(keys.size()));
    if (!required) return std::nullopt;
    return std::pair{*required, std::move(keys)};
}

CScript ScriptForRawPubKey(const CPubKey& key)
{
    // The form that MatchPubKey recognises: a 33-byte key makes a script of 35 bytes.
    return ScriptFromParts(std::span{key.data(), key.size()}, OP_CHECKSIG);
}

CScript MultisigScript(int required, const std::vector<CPubKey>& keys)
{
    // Keys stay in the given order, which counts: OP_CHECKMULTISIG wants signatures in the order
    // of the keys. Nothing is checked here; a threshold below 1 or above the number of keys gives
    // a script that MatchMultisig refuses.
    CScript script;
    script.AppendNumber(required);
    for (const CPubKey& key : keys) script.AppendPushData({key.data(), key.size()});
    script.AppendNumber(static_cast<int64_t>(keys.size()));
    return script << OP_CHECKMULTISIG;
}
