/*
 * Works out the type properties and the script length of a miniscript fragment from its parameters
 * and its subexpressions, and splits a script into operations for reading it back. A type is a set
 * of bits, so the rules OR together whatever holds. TypeForFragment first checks the shape, which
 * is fatal if malformed, then applies the fragment's rule and sanitizes the result; a type of 0
 * means that the expression is ill-typed. Those types feed back into the rules for parents and
 * into ScriptLengthForFragment. SplitScriptOps returns operations last first, with data that
 * points into the script, and ScriptNumberOf reads numbers from them.
 */
#include "script/miniscript/fragments.h"

#include "primitives/script_number.h"
#include "script/standard_limits.h"
#include "util/checks.h"

#include <algorithm>
#include <array>

bool IsTapscript(MsContext context)
{
    FATAL_CHECK(context == MsContext::P2WSH || context == MsContext::TAPSCRIPT);
    return context == MsContext::TAPSCRIPT;
}

namespace miniscript {

namespace {

constexpr Type LOCKS = RELATIVE_TIME | RELATIVE_HEIGHT | ABSOLUTE_TIME | ABSOLUTE_HEIGHT;
constexpr Type LOCK_PROPERTIES = LOCKS | NO_LOCK_MIX;
// Set for a relative lock in units of time, clear for one in blocks: 144 is a height, 4194305
// (this bit plus 1) a time.
constexpr uint32_t RELATIVE_TIME_FLAG = 1U << 22;
constexpr uint32_t FIRST_ABSOLUTE_TIME = 500'000'000;

constexpr uint64_t MAX_TAPSCRIPT = 329'482;

// All of the properties or none, so a rule can be written as one OR of conditional parts.
constexpr Type When(bool condition, Type properties) { return condition ? properties : 0; }

// Depends on the order of the enum: wrappers and two-argument fragments must stay contiguous.
// THRESH yields 0 here, since its count varies and CheckShape exempts it.
size_t SubCount(Fragment fragment)
{
    if (fragment >= Fragment::WRAP_A && fragment <= Fragment::WRAP_N) return 1;
    if (fragment >= Fragment::AND_V && fragment <= Fragment::OR_I) return 2;
    return fragment == Fragment::ANDOR ? 3 : 0;
}

// Zero for the other fragments lets CheckShape also refuse a hash on a fragment that takes none.
size_t HashSize(Fragment fragment)
{
    if (fragment == Fragment::SHA256 || fragment == Fragment::HASH256) return 32;
    return fragment == Fragment::RIPEMD160 || fragment == Fragment::HASH160 ? 20 : 0;
}

void CheckShape(const FragmentShape& shape)
{
    const auto& [fragment, context, k, hash_size, keys, subs] = shape;
    FATAL_CHECK(fragment >= Fragment::JUST_0 && fragment <= Fragment::MULTI_A);
    FATAL_CHECK(hash_size == HashSize(fragment));
    FATAL_CHECK(fragment == Fragment::THRESH || subs == SubCount(fragment));
    switch (fragment) {
    case Fragment::OLDER:
    case Fragment::AFTER: FATAL_CHECK(k >= 1 && k <= MAX_LOCK_VALUE); break;
    // With k at least 1, this also refuses a threshold without subexpressions.
    case Fragment::THRESH: FATAL_CHECK(k >= 1 && k <= subs); break;
    case Fragment::MULTI:
        // Tapscript disables OP_CHECKMULTISIG, and OP_CHECKSIGADD, on which MULTI_A rests, exists
        // only there. Both cases return early because the key count below fits single-key
        // fragments only.
        FATAL_CHECK(!IsTapscript(context));
        FATAL_CHECK(k >= 1 && k <= keys && keys <= MAX_PUBKEYS_PER_MULTISIG);
        return;
    case Fragment::MULTI_A:
        FATAL_CHECK(IsTapscript(context));
        FATAL_CHECK(k >= 1 && k <= keys && keys <= MAX_PUBKEYS_PER_MULTI_A);
        return;
    default: FATAL_CHECK(k == 0);
    }
    FATAL_CHECK(keys == (fragment == Fragment::PK_K || fragment == Fragment::PK_H ? 1 : 0));
}

// Gives the type back when it makes sense; a type that contradicts itself is an internal error.
Type SanitizedType(Type type)
{
    const auto excludes = [type](Type pair) { return !Has(type, pair); };
    const auto implies = [type](Type given, Type other) { return !Has(type, given) || Has(type, other); };

    // Rules may set property bits even when their base condition fails, so a type without a base
    // is reduced to a plain 0 before any consistency check.
    const Type base = type & TypeOf("BVKW");
    if (base == 0) return 0;
    // Clearing the lowest set bit must leave nothing, so exactly one base is set: 4 & 3 is 0, but
    // 6 & 5 is 4.
    FATAL_CHECK((base & (base - 1)) == 0);
    // z takes no stack items and o exactly one. The rules below rely on this: finding both bits in
    // x | y proves that each came from a different side.
    FATAL_CHECK(excludes(TypeOf("zo")));
    FATAL_CHECK(excludes(TypeOf("nz")));
    FATAL_CHECK(excludes(TypeOf("nW")));
    // V aborts on failure and leaves nothing on the stack, so it has neither a dissatisfaction nor
    // a result of exactly 1.
    FATAL_CHECK(excludes(TypeOf("Vd")));
    FATAL_CHECK(implies(TypeOf("K"), TypeOf("u")));
    FATAL_CHECK(excludes(TypeOf("Vu")));
    FATAL_CHECK(excludes(TypeOf("ef")));
    FATAL_CHECK(implies(TypeOf("e"), TypeOf("d")));
    FATAL_CHECK(excludes(TypeOf("df")));
    FATAL_CHECK(implies(TypeOf("V"), TypeOf("f")));
    FATAL_CHECK(implies(TypeOf("K"), TypeOf("s")));
    FATAL_CHECK(implies(TypeOf("z"), TypeOf("m")));
    return type;
}

// Whether a satisfaction of both would need a height and a time, relative to the same thing.
bool LocksMix(Type x, Type y)
{
    // Tries both orders, as either side may hold the time. A side that has both kinds by itself
    // does not count, since its own NO_LOCK_MIX already tells whether they can meet.
    const auto mix = [x, y](Type time, Type height) {
        return (Has(x, time) && Has(y, height)) || (Has(x, height) && Has(y, time));
    };
    return mix(RELATIVE_TIME, RELATIVE_HEIGHT) || mix(ABSOLUTE_TIME, ABSOLUTE_HEIGHT);
}

// Alternatives need not be satisfied together, so a time in one and a height in the other do no
// harm; a mix inside either side still carries over.
Type LocksOfEither(Type x, Type y) { return ((x | y) & LOCKS) | (x & y & NO_LOCK_MIX); }

// Joining older(144) with older(4194305) loses NO_LOCK_MIX, because one input cannot meet both;
// LocksOfEither would keep it.
Type LocksOfBoth(Type x, Type y) { return LocksOfEither(x, y) & ~When(LocksMix(x, y), NO_LOCK_MIX); }

Type OlderType(uint32_t value)
{
    // There is no u because the lock operation leaves its argument on the stack instead of 1, and
    // f because an unmet lock aborts the script.
    return TypeOf("Bzfm") | SEPARATE_VERIFY | NO_LOCK_MIX |
           ((value & RELATIVE_TIME_FLAG) != 0 ? RELATIVE_TIME : RELATIVE_HEIGHT);
}

Type AfterType(uint32_t value)
{
    // 499999999 is still a block height, 500000000 already a time.
    return TypeOf("Bzfm") | SEPARATE_VERIFY | NO_LOCK_MIX |
           (value >= FIRST_ABSOLUTE_TIME ? ABSOLUTE_TIME : ABSOLUTE_HEIGHT);
}

Type WrapperType(Fragment wrapper, MsContext context, Type x)
{
    const Type locks = x & LOCK_PROPERTIES;
    switch (wrapper) {
    case Fragment::WRAP_A:
        // The script ends in OP_FROMALTSTACK, which cannot absorb a following VERIFY, whatever x
        // ends in.
        return When(Has(x, TypeOf("B")), TypeOf("W")) | (x & TypeOf("udfems")) | locks | SEPARATE_VERIFY;
    case Fragment::WRAP_S:
        // OP_SWAP brings just one item to the top, so x must take exactly one. The script ends as
        // x does, hence SEPARATE_VERIFY is inherited.
        return When(Has(x, TypeOf("Bo")), TypeOf("W")) | (x & (TypeOf("udfems") | SEPARATE_VERIFY)) | locks;
    case Fragment::WRAP_C:
        // OP_CHECKSIG comes last and can merge with a VERIFY, so SEPARATE_VERIFY is left out even
        // if x has it.
        return When(Has(x, TypeOf("K")), TypeOf("B")) | (x & TypeOf("ondfem")) | locks | TypeOf("us");
    case Fragment::WRAP_D:
        // The duplicated selector is the only input, hence o when x takes none. It is also the
        // result, and only Tapscript's consensus rules force a true selector to be exactly 1, so u
        // depends on the context.
        return When(Has(x, TypeOf("Vz")), TypeOf("B")) | When(Has(x, TypeOf("z")), TypeOf("o")) |
               When(Has(x, TypeOf("f")), TypeOf("e")) | (x & TypeOf("ms")) | locks |
               When(IsTapscript(context), TypeOf("u")) | TypeOf("nd") | SEPARATE_VERIFY;
    case Fragment::WRAP_V:
        // d, u and e are dropped, as failure now aborts and success leaves nothing.
        return When(Has(x, TypeOf("B")), TypeOf("V")) | (x & TypeOf("zonms")) | locks | TypeOf("f") |
               SEPARATE_VERIFY;
    case Fragment::WRAP_J:
        // An empty input skips x, which is unambiguous only because n says that x never needs an
        // empty top item to be satisfied.
        return When(Has(x, TypeOf("Bn")), TypeOf("B")) | When(Has(x, TypeOf("f")), TypeOf("e")) |
               (x & TypeOf("oums")) | locks | TypeOf("nd") | SEPARATE_VERIFY;
    // WRAP_N ends up here. The mask keeps only a B base, so any other base makes the type 0.
    default: return (x & TypeOf("Bzondfems")) | locks | TypeOf("u") | SEPARATE_VERIFY;
    }
}

// What the fragments that run both of their expressions have in common.
Type TypeOfBoth(Type x, Type y)
{
    // The pair takes one item if one side takes none and the other one; two o sides take two and
    // get no o. For n, the first item used may be y's if x takes nothing.
    return When(Has(x | y, TypeOf("zo")), TypeOf("o")) |
           When(Has(x, TypeOf("n")) || (Has(x, TypeOf("z")) && Has(y, TypeOf("n"))), TypeOf("n")) |
           (x & y & TypeOf("dmz")) | ((x | y) & TypeOf("s")) | LocksOfBoth(x, y);
}

Type AndVType(Type x, Type y)
{
    // x leaves nothing behind, so the result, its u and the final opcode are those of y.
    return When(Has(x, TypeOf("V")), y & TypeOf("BVK")) | TypeOfBoth(x, y) |
           When(Has(y, TypeOf("f")) || Has(x, TypeOf("s")), TypeOf("f")) |
           (y & (TypeOf("u") | SEPARATE_VERIFY));
}

Type AndBType(Type x, Type y)
{
    // e needs s on both sides, otherwise satisfying just one of them would be a second
    // dissatisfaction that needs no signature.
    return When(Has(x, TypeOf("B")) && Has(y, TypeOf("W")), TypeOf("B")) | TypeOfBoth(x, y) |
           When(Has(x & y, TypeOf("es")), TypeOf("e")) |
           When(Has(x & y, TypeOf("f")) || Has(x, TypeOf("sf")) || Has(y, TypeOf("sf")), TypeOf("f")) |
           TypeOf("u") | SEPARATE_VERIFY;
}

Type OrBType(Type x, Type y)
{
    // Both sides run, so the one that is not satisfied must be able to leave a zero.
    return When(Has(x, TypeOf("Bd")) && Has(y, TypeOf("Wd")), TypeOf("B")) |
           When(Has(x | y, TypeOf("zo")), TypeOf("o")) |
           When(Has(x & y, TypeOf("me")) && Has(x | y, TypeOf("s")), TypeOf("m")) | (x & y & TypeOf("zse")) |
           TypeOf("du") | SEPARATE_VERIFY | LocksOfEither(x, y);
}

// What the fragments that run their second expression only when the first fails have in common.
Type TypeOfFallback(Type x, Type y)
{
    // Unlike in TypeOfBoth, the order matters: with z first and o second, the number of items
    // would be 0 or 1, depending on the branch.
    return When(Has(x, TypeOf("o")) && Has(y, TypeOf("z")), TypeOf("o")) |
           When(Has(x & y, TypeOf("m")) && Has(x, TypeOf("e")) && Has(x | y, TypeOf("s")), TypeOf("m")) |
           (x & y & TypeOf("zs")) | SEPARATE_VERIFY | LocksOfEither(x, y);
}

Type OrCType(Type x, Type y)
{
    return When(Has(x, TypeOf("Bdu")), y & TypeOf("V")) | TypeOfFallback(x, y) | TypeOf("f");
}

Type OrDType(Type x, Type y)
{
    // When x succeeds, its own value stays as the result, so it must be exactly 1. Failure of the
    // whole ends in y, which therefore decides u, f, d and e.
    return When(Has(x, TypeOf("Bdu")), y & TypeOf("B")) | TypeOfFallback(x, y) | (y & TypeOf("ufde"));
}

Type OrIType(Type x, Type y)
{
    // The branch selector is an input too, so two branches without inputs make o, not z.
    return (x & y & TypeOf("VBKufs")) | When(Has(x & y, TypeOf("z")), TypeOf("o")) |
           When(Has(x | y, TypeOf("ef")), TypeOf("e")) |
           When(Has(x & y, TypeOf("m")) && Has(x | y, TypeOf("s")), TypeOf("m")) | ((x | y) & TypeOf("d")) |
           SEPARATE_VERIFY | LocksOfEither(x, y);
}

Type AndOrType(Type x, Type y, Type z)
{
    const bool first_signed_or_second_forced = Has(x, TypeOf("s")) || Has(y, TypeOf("f"));
    // x chooses between y and z, which must share a base. The whole fails through z, so d, e and f
    // come from there, and x with y forms one alternative for the locks while z forms the other.
    return When(Has(x, TypeOf("Bdu")), y & z & TypeOf("BKV")) | (x & y & z & TypeOf("z")) |
           When(Has(x | (y & z), TypeOf("oz")), TypeOf("o")) | (y & z & TypeOf("u")) |
           When(first_signed_or_second_forced, z & TypeOf("fe")) | (z & TypeOf("d")) |
           When(Has(x & y & z, TypeOf("m")) && Has(x, TypeOf("e")) && Has(x | y | z, TypeOf("s")),
                TypeOf("m")) |
           (z & (x | y) & TypeOf("s")) | SEPARATE_VERIFY | LocksOfEither(LocksOfBoth(x, y), z);
}

Type ThreshType(uint32_t k, std::span<const Type> subs)
{
    bool all_e = true;
    bool all_m = true;
    uint32_t inputs = 0;
    uint32_t signed_subs = 0;
    // Both lock combiners keep this bit only if each side has it, so starting from 0 would lose it
    // for good.
    Type locks = NO_LOCK_MIX;
    for (const Type& sub : subs) {
        // The address comparison finds the first element, which must be B; the others are W
        // because they run beside the running sum. Summing needs u, so that each adds 0 or 1.
        if (!Has(sub, &sub == subs.data() ? TypeOf("Bdu") : TypeOf("Wdu"))) return 0;
        all_e = all_e && Has(sub, TypeOf("e"));
        all_m = all_m && Has(sub, TypeOf("m"));
        if (Has(sub, TypeOf("s"))) ++signed_subs;
        // 2 stands for anything but none or one, since only totals of 0 and 1 matter below.
        if (!Has(sub, TypeOf("z"))) inputs += Has(sub, TypeOf("o")) ? 1 : 2;
        // With k of 1 no two subexpressions have to be satisfied together, so their locks are
        // alternatives.
        locks = k <= 1 ? LocksOfEither(locks, sub) : LocksOfBoth(locks, sub);
    }
    // With k = 2 and three subexpressions, two of them signed, one is unsigned: any two include a
    // signature, which gives s. Two unsigned ones would lose s but could still have m.
    const uint32_t unsigned_subs = static_cast<uint32_t>(subs.size()) - signed_subs;
    return TypeOf("Bdu") | When(inputs == 0, TypeOf("z")) | When(inputs == 1, TypeOf("o")) |
           When(all_e && unsigned_subs == 0, TypeOf("e")) |
           When(all_e && all_m && unsigned_subs <= k, TypeOf("m")) | When(unsigned_subs < k, TypeOf("s")) |
           locks;
}

Type ComputedType(const FragmentShape& shape, std::span<const Type> subs)
{
    const Type x = subs.size() > 0 ? subs[0] : 0;
    const Type y = subs.size() > 1 ? subs[1] : 0;
    const Type z = subs.size() > 2 ? subs[2] : 0;
    switch (shape.fragment) {
    case Fragment::JUST_0: return TypeOf("Bzudems") | SEPARATE_VERIFY | NO_LOCK_MIX;
    case Fragment::JUST_1: return TypeOf("Bzufm") | SEPARATE_VERIFY | NO_LOCK_MIX;
    case Fragment::PK_K: return TypeOf("Konduems") | SEPARATE_VERIFY | NO_LOCK_MIX;
    case Fragment::PK_H: return TypeOf("Knduems") | SEPARATE_VERIFY | NO_LOCK_MIX;
    case Fragment::OLDER: return OlderType(shape.k);
    case Fragment::AFTER: return AfterType(shape.k);
    case Fragment::SHA256:
    case Fragment::HASH256:
    case Fragment::RIPEMD160:
    // No e, because any wrong preimage of the right size dissatisfies it; no SEPARATE_VERIFY,
    // because OP_EQUAL comes last.
    case Fragment::HASH160: return TypeOf("Bondum") | NO_LOCK_MIX;
    case Fragment::AND_V: return AndVType(x, y);
    case Fragment::AND_B: return AndBType(x, y);
    case Fragment::OR_B: return OrBType(x, y);
    case Fragment::OR_C: return OrCType(x, y);
    case Fragment::OR_D: return OrDType(x, y);
    case Fragment::OR_I: return OrIType(x, y);
    case Fragment::ANDOR: return AndOrType(x, y, z);
    case Fragment::THRESH: return ThreshType(shape.k, subs);
    case Fragment::MULTI: return TypeOf("Bnudems") | NO_LOCK_MIX;
    // Without the n of MULTI, as the top item may be the empty signature of an unused key.
    case Fragment::MULTI_A: return TypeOf("Budems") | NO_LOCK_MIX;
    default: return WrapperType(shape.fragment, shape.context, x);
    }
}

// The operation without VERIFY in an operation that has both in one.
std::optional<Opcode> WithoutVerify(Opcode opcode)
{
    switch (opcode) {
    case OP_CHECKSIGVERIFY: return OP_CHECKSIG;
    case OP_CHECKMULTISIGVERIFY: return OP_CHECKMULTISIG;
    case OP_EQUALVERIFY: return OP_EQUAL;
    case OP_NUMEQUALVERIFY: return OP_NUMEQUAL;
    default: return std::nullopt;
    }
}

// Must list the same operations that WithoutVerify can return, or SplitScriptOps would accept two
// spellings of one script.
bool HasVerifyForm(Opcode opcode)
{
    return opcode == OP_CHECKSIG || opcode == OP_CHECKMULTISIG || opcode == OP_EQUAL || opcode == OP_NUMEQUAL;
}

size_t PushHeaderSize(Opcode opcode)
{
    // The opcode plus 1, 2 or 4 length bytes; a direct push has its length in the opcode itself.
    switch (opcode) {
    case OP_PUSHDATA1: return 2;
    case OP_PUSHDATA2: return 3;
    case OP_PUSHDATA4: return 5;
    default: return 1;
    }
}

} // namespace

Type TypeForFragment(const FragmentShape& shape, std::span<const Type> sub_types)
{
    CheckShape(shape);
    return SanitizedType(ComputedType(shape, sub_types));
}

uint64_t ScriptLengthForFragment(const FragmentShape& shape, Type first_sub_type, uint64_t subs_length)
{
    switch (shape.fragment) {
    case Fragment::JUST_0:
    case Fragment::JUST_1: return 1;
    // One push byte and a key of 32 bytes in Tapscript, 33 elsewhere.
    case Fragment::PK_K: return IsTapscript(shape.context) ? 33 : 34;
    case Fragment::PK_H: return 24;
    case Fragment::OLDER:
    case Fragment::AFTER: return NumberPushLength(shape.k) + 1;
    case Fragment::SHA256:
    // The size check takes 4 bytes (OP_SIZE, a two-byte push of 32, OP_EQUALVERIFY), then come the
    // hash opcode, 33 bytes of pushed hash and OP_EQUAL: 39.
    case Fragment::HASH256: return 39;
    case Fragment::RIPEMD160:
    case Fragment::HASH160: return 27;
    // The VERIFY costs a byte only if the last opcode of the subexpression cannot absorb it.
    case Fragment::WRAP_V: return subs_length + (Has(first_sub_type, SEPARATE_VERIFY) ? 1 : 0);
    case Fragment::AND_V: return subs_length;
    case Fragment::WRAP_S:
    case Fragment::WRAP_C:
    case Fragment::WRAP_N:
    case Fragment::AND_B:
    case Fragment::OR_B: return subs_length + 1;
    case Fragment::WRAP_A:
    case Fragment::OR_C: return subs_length + 2;
    case Fragment::WRAP_D:
    case Fragment::OR_D:
    case Fragment::OR_I:
    case Fragment::ANDOR: return subs_length + 3;
    case Fragment::WRAP_J: return subs_length + 4;
    // One OP_ADD fewer than there are subexpressions, plus the final OP_EQUAL, makes shape.subs
    // bytes.
    case Fragment::THRESH: return subs_length + shape.subs + NumberPushLength(shape.k);
    case Fragment::MULTI:
        // 2-of-3 takes 102 bytes for the keys, 1 for each number and 1 for the opcode, 105 in all.
        return 34 * shape.keys + NumberPushLength(static_cast<int64_t>(shape.keys)) +
               NumberPushLength(shape.k) + 1;
    case Fragment::MULTI_A: return 34 * shape.keys + NumberPushLength(shape.k) + 1;
    }
    FATAL_CHECK(false);
    return 0;
}

uint64_t MaxScriptLength(MsContext context)
{
    return IsTapscript(context) ? MAX_TAPSCRIPT : MAX_P2WSH_SCRIPT_SIZE;
}

uint64_t NumberPushLength(int64_t number)
{
    if (number <= 16) return 1;
    uint64_t length = 2;
    // The top bit of the last byte is the sign, so a byte above 0x7f needs another after it: 127
    // takes 2 bytes with its push opcode, 128 takes 3.
    for (; number > 0x7f; number >>= 8) ++length;
    return length;
}

std::optional<std::vector<ScriptOp>> SplitScriptOps(const CScript& script)
{
    // Static because the returned spans point into it after the call.
    static constexpr std::array<unsigned char, 16> SMALL_NUMBERS{1, 2,  3,  4,  5,  6,  7,  8,
                                                                 9, 10, 11, 12, 13, 14, 15, 16};
    std::vector<ScriptOp> operations;
    const unsigned char* cursor = script.begin();
    const unsigned char* end = script.end();
    while (cursor != end) {
        const unsigned char* start = cursor;
        Opcode opcode;
        if (!ReadScriptOp(cursor, end, opcode)) return std::nullopt;
        if (opcode >= OP_1 && opcode <= OP_16) {
            // Gives small numbers a data byte like any other push, so ScriptNumberOf can treat
            // them alike: OP_5 selects index 4, which holds 5.
            operations.push_back({opcode, std::span{SMALL_NUMBERS}.subspan(opcode - OP_1, 1)});
        } else if (opcode > OP_0 && opcode <= OP_PUSHDATA4) {
            // Points into the script, which must outlive the operations and stay unchanged.
            const std::span data{start + PushHeaderSize(opcode), cursor};
            if (!IsMinimalPush(data, opcode)) return std::nullopt;
            operations.push_back({opcode, data});
        } else if (const std::optional checked = WithoutVerify(opcode)) {
            // Split in two so that a reader meets VERIFY as an operation of its own, merged or
            // not.
            operations.push_back({*checked, {}});
            operations.push_back({OP_VERIFY, {}});
        } else {
            // A separate VERIFY where the merged opcode exists is refused, as both would split
            // into the same operations.
            if (HasVerifyForm(opcode) && cursor != end && *cursor == OP_VERIFY) return std::nullopt;
            operations.push_back({opcode, {}});
        }
    }
    // Lets a reader start from the end of the script; a split VERIFY now precedes the operation it
    // checks.
    std::reverse(operations.begin(), operations.end());
    return operations;
}

std::optional<int64_t> ScriptNumberOf(const ScriptOp& operation)
{
    // OP_0 carries no data, so it must be handled before empty data is taken to mean that this is
    // not a number.
    if (operation.opcode == OP_0) return 0;
    if (operation.data.empty() || operation.data.size() > SCRIPT_NUMBER_DEFAULT_BYTES) return std::nullopt;
    try {
        // Throws if the number has needless bytes, which the caller sees as no number.
        return CScriptNumber{operation.data, /*require_minimal=*/true}.GetInt64();
    } catch (const scriptnum_error&) {
        return std::nullopt;
    }
}

} // namespace miniscript
