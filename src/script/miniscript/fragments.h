// The vocabulary of miniscript (BIP379): its fragments, the types they give an expression, and their length
// as script.
#pragma once

#include "primitives/opcodes.h"
#include "primitives/script.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

enum class MsContext : int {
    P2WSH = 0,
    TAPSCRIPT = 1,
};

bool IsTapscript(MsContext context);

namespace miniscript {

enum class Fragment : int {
    JUST_0 = 0,
    JUST_1 = 1,
    PK_K = 2,
    PK_H = 3,
    OLDER = 4,
    AFTER = 5,
    SHA256 = 6,
    HASH256 = 7,
    RIPEMD160 = 8,
    HASH160 = 9,
    WRAP_A = 10,
    WRAP_S = 11,
    WRAP_C = 12,
    WRAP_D = 13,
    WRAP_V = 14,
    WRAP_J = 15,
    WRAP_N = 16,
    AND_V = 17,
    AND_B = 18,
    OR_B = 19,
    OR_C = 20,
    OR_D = 21,
    OR_I = 22,
    ANDOR = 23,
    THRESH = 24,
    MULTI = 25,
    MULTI_A = 26,
};

inline constexpr uint32_t MAX_PUBKEYS_PER_MULTISIG = 20;
inline constexpr uint32_t MAX_PUBKEYS_PER_MULTI_A = 999;
inline constexpr int64_t MAX_LOCK_VALUE = 0x7fffffff;

// The properties of an expression, a bit each. An expression without any makes no sense.
using Type = uint32_t;

// The first thirteen properties have letters:
//   B V K W  what the expression leaves: a truth value, nothing, a key, a truth value below the top
//   z o n    it takes no input, exactly one input, an input that is not zero when satisfied
//   d u      it can be dissatisfied without a signature; it leaves exactly 1 when satisfied
//   e f      its dissatisfaction cannot be changed by others; every dissatisfaction needs a signature
//   s m      every satisfaction needs a signature; one exists that others cannot change
consteval Type TypeOf(std::string_view letters)
{
    constexpr std::string_view LETTERS = "BVKWzonduefsm";
    Type type = 0;
    for (const char letter : letters) {
        const size_t bit = LETTERS.find(letter);
        if (bit == LETTERS.npos) throw "no such property";
        type |= Type{1} << bit;
    }
    return type;
}

// The script does not end in an operation that has a VERIFY form.
inline constexpr Type SEPARATE_VERIFY = 1U << 13;
inline constexpr Type RELATIVE_TIME = 1U << 14;
inline constexpr Type RELATIVE_HEIGHT = 1U << 15;
inline constexpr Type ABSOLUTE_TIME = 1U << 16;
inline constexpr Type ABSOLUTE_HEIGHT = 1U << 17;
// No satisfaction needs both a height and a time, relative to the same thing.
inline constexpr Type NO_LOCK_MIX = 1U << 18;

constexpr bool Has(Type type, Type properties) { return (type & properties) == properties; }

// A fragment with the numbers of its parts.
struct FragmentShape {
    Fragment fragment;
    MsContext context;
    uint32_t k{0};
    size_t hash_size{0};
    size_t keys{0};
    size_t subs{0};
};

// The type of a fragment over children of these types. Parts that do not fit the fragment are an internal
// error; children that do not fit it give the empty type.
Type TypeForFragment(const FragmentShape& shape, std::span<const Type> sub_types);

uint64_t ScriptLengthForFragment(const FragmentShape& shape, Type first_sub_type, uint64_t subs_length);
uint64_t MaxScriptLength(MsContext context);
// The length of the shortest push of a number.
uint64_t NumberPushLength(int64_t number);

// An operation of a script and the bytes that it pushes: a view into the script, or one byte with the value
// of OP_1 to OP_16.
struct ScriptOp {
    Opcode opcode;
    std::span<const unsigned char> data;
};

// The script's operations, the last one first, each VERIFY form as two. None for a script that no miniscript
// has: with pushes longer than needed, or with a VERIFY of its own where a form for it exists.
std::optional<std::vector<ScriptOp>> SplitScriptOps(const CScript& script);

// The number that the operation pushes, if it is one of up to 4 bytes.
std::optional<int64_t> ScriptNumberOf(const ScriptOp& operation);

} // namespace miniscript
