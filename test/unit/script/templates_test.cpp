/*
 * Matches scripts written in hex against the known output templates and checks the name and the
 * data extracted, with near misses that must be rejected next to the valid forms. Multisig scripts
 * are also built by the library and matched again, so that building and recognising stay in step.
 * The tapscript form of multisig has a matcher of its own, which returns a threshold and keys
 * instead of a template type.
 */
#include "script/templates.h"

#include "test/support/repeated_text.h"
#include "test/unit/script/script_from_hex.h"
#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

// Two hex digits make a byte, so this is 32 bytes, the keys below are 33 and 65, and the hash is
// 20.
const std::string X(64, 'a');
const std::string KEY = "02" + X;
const std::string LONG_KEY = "04" + X + X;
const std::string HASH(40, 'b');

TEST(ScriptTemplates, EveryFormIsKnownWithWhatItCarries)
{
    struct Case {
        std::string script;
        std::string_view name;
        std::vector<std::string> solutions;
    };
    // Many rejected cases differ from a valid one in a single detail. Version 0 programs must have
    // 20 or 32 bytes, so 0x19 = 25 fails. A time lock push of 0x0a has its ten bytes, while 0x0b
    // promises one more than follows. For multisig the threshold runs from 1 to the number of
    // keys, that number must be right, and 21 keys are one too many.
    const std::vector<Case> cases{
        {"a914" + HASH + "87", "scripthash", {HASH}},
        {"0014" + HASH, "witness_v0_keyhash", {HASH}},
        {"0020" + X, "witness_v0_scripthash", {X}},
        {"0019" + std::string(50, 'c'), "nonstandard", {}},
        {"5120" + X, "witness_v1_taproot", {X}},
        {"51024e73", "anchor", {}},
        {"51024e74", "witness_unknown", {"01", "4e74"}},
        {"60024e73", "witness_unknown", {"10", "4e73"}},
        {"5020" + X, "quorvane_p2qr", {X}},
        {"5021" + X, "nonstandard", {}},
        {"5020" + X + "00", "nonstandard", {}},
        {"5020" + X + "0a07ff0102030405060708", "quorvane_p2qr_timelock", {X, "07ff0102030405060708"}},
        {"5020" + X + "0b07ff0102030405060708", "nonstandard", {}},
        {"6a", "nulldata", {}},
        {"6a0401020304", "nulldata", {}},
        {"6a76", "nonstandard", {}},
        {"6a0401", "nonstandard", {}},
        {"21" + KEY + "ac", "pubkey", {KEY}},
        {"41" + LONG_KEY + "ac", "pubkey", {LONG_KEY}},
        {"2104" + X + "ac", "nonstandard", {}},
        {"76a914" + HASH + "88ac", "pubkeyhash", {HASH}},
        {"5121" + KEY + "51ae", "multisig", {"01", KEY, "01"}},
        {"5121" + KEY + "41" + LONG_KEY + "52ae", "multisig", {"01", KEY, LONG_KEY, "02"}},
        {"4c010121" + KEY + "51ae", "nonstandard", {}}, // not the shortest push
        {"0021" + KEY + "51ae", "nonstandard", {}},
        {"5221" + KEY + "51ae", "nonstandard", {}},
        {"5121" + KEY + "52ae", "nonstandard", {}},
        {"5121" + KEY + "51ac", "nonstandard", {}},
        {"5121" + KEY + "5151ae", "nonstandard", {}},
        {"0115" + Repeat("21" + KEY, 21) + "0115ae", "nonstandard", {}},
        {"", "nonstandard", {}},
    };
    for (const Case& test : cases) {
        // Starts with a leftover entry, so the cases without solutions also show that the matcher
        // clears what the caller passes in.
        std::vector<std::vector<unsigned char>> solutions{{1}};
        const CScript script = ScriptFromHex(test.script);
        EXPECT_EQ(TemplateTypeName(MatchScriptTemplate(script, solutions)), test.name) << test.script;
        // The form without solutions must reach the same verdict as the one that extracts them.
        EXPECT_EQ(MatchScriptTemplate(script), MatchScriptTemplate(script, solutions)) << test.script;
        std::vector<std::string> found;
        for (const auto& solution : solutions) found.push_back(BytesToHex(solution));
        EXPECT_EQ(found, test.solutions) << test.script;
    }
}

TEST(ScriptTemplates, BuiltMultisigScriptsAreRecognised)
{
    const CPubKey key{ParseHexBytes(KEY)};
    // Up to 16 a number has an opcode of its own; 17 and 20 have to be pushed as a byte. Both
    // sides of that border are covered, and 20 is the most keys allowed.
    for (const int count : {1, 16, 17, 20}) {
        const CScript script = MultisigScript(count, std::vector<CPubKey>(count, key));
        std::vector<std::vector<unsigned char>> solutions;
        ASSERT_EQ(MatchScriptTemplate(script, solutions), ScriptTemplateType::MULTISIG) << count;
        EXPECT_EQ(solutions.front(), std::vector<unsigned char>{static_cast<unsigned char>(count)});
        // The threshold comes first, then the keys, then their number: 16 keys give 18 entries.
        EXPECT_EQ(solutions.size(), count + 2U);
    }
    EXPECT_EQ(ScriptForRawPubKey(key), ScriptFromHex("21" + KEY + "ac"));
    // An invalid key has no bytes, which leaves an empty push before OP_CHECKSIG.
    EXPECT_EQ(ScriptForRawPubKey(CPubKey{}), ScriptFromHex("00ac"));
}

TEST(ScriptTemplates, TapscriptMultisigGivesThresholdAndKeys)
{
    const auto build = [](int keys, int threshold) {
        // The first key is followed by OP_CHECKSIG (ac), which starts the count, and the others by
        // OP_CHECKSIGADD (ba), which adds to it. With one key the repeated part is empty.
        CScript script = ScriptFromHex("20" + X + "ac" + Repeat("20" + X + "ba", keys - 1));
        return script.AppendNumber(threshold) << OP_NUMEQUAL;
    };
    // Zero keys mark a script that must not match.
    struct Case {
        CScript script;
        int keys;
        int threshold;
    };
    // The limit is 999 keys, so 1000 fails even with a small threshold, as do thresholds of 0 and
    // of 3 with two keys. The scripts written out have OP_CHECKSIG after the second key, a number
    // too many, and no key at all.
    const std::vector<Case> cases{
        {build(1, 1), 1, 1},
        {build(3, 2), 3, 2},
        {build(999, 999), 999, 999},
        {build(1000, 2), 0, 0},
        {build(2, 0), 0, 0},
        {build(2, 3), 0, 0},
        {ScriptFromHex("20" + X + "ac20" + X + "ac519c"), 0, 0},
        {ScriptFromHex("20" + X + "ac51519c"), 0, 0},
        {ScriptFromHex("519c"), 0, 0},
    };
    for (const Case& test : cases) {
        const auto match = MatchMultiAScript(test.script);
        // Stops the test on a wrong verdict, before the details of a match are compared.
        ASSERT_EQ(match.has_value(), test.keys > 0);
        if (match) {
            EXPECT_EQ(match->first, test.threshold);
            EXPECT_EQ(match->second.size(), static_cast<size_t>(test.keys));
            EXPECT_EQ(BytesToHex(match->second.back()), X);
        }
    }
}

} // namespace
