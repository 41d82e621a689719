/*
 * Goes from output scripts back to descriptors. DescriptorFromScript works from the script and
 * from what a signing provider knows about it, so the same script can give a full descriptor or
 * only an address. The tests compare these two ends and check that some unusual scripts fall back
 * to addr() or raw().
 */
#include "descriptor_fixture.h"
#include "script/p2qr_scripts.h"
#include "script/templates.h"

TEST_F(Descriptors, ScriptsLeadBackToTheirDescriptor)
{
    // With everything known that expanding tells, and without.
    struct {
        std::string text;
        // What the script does not keep cannot come back: sortedmulti(1,$K2,$K1) puts $K1 first in
        // the script, so a plain multi() in that order is found.
        std::string found;
        // Only the start of the text, so that rows need not spell out the address in addr() or the
        // output key in rawtr().
        std::string found_alone;
    } const cases[]{
        {"pk($K1)", "pk([751e76e8]$K1)", "pk($K1)"},
        {"pk([01020304/7]$U1)", "pk([01020304/7]$U1)", "pk($U1)"},
        {"pkh($K2)", "pkh([06afd46b]$K2)", "addr"},
        {"sh(wpkh([01020304]$K1))", "sh(wpkh([01020304]$K1))", "addr"},
        {"sortedmulti(1,[01020304]$K2,[01020304]$K1)", "multi(1,[01020304]$K1,[01020304]$K2)",
         "multi(1,$K1,$K2)"},
        {"wsh(multi(1,[01020304]$K1))", "wsh(multi(1,[01020304]$K1))", "addr"},
        {"wsh(and_v(v:pkh([01020304]$K1),older(10)))", "wsh(and_v(v:pkh([01020304]$K1),older(10)))", "addr"},
        {"tr([01020304]$X1,{pk([01020304]$X2),{multi_a(1,[01020304]$X3),and_v(v:pk([01020304]$X3),after(9))}}"
         ")",
         "same leaves", "rawtr"},
        {"raw(6a01ff)", "raw(6a01ff)", "raw(6a01ff)"},
        {"raw(51)", "raw(51)", "raw(51)"},
    };
    for (const auto& [text, found, found_alone] : cases) {
        // Each row starts empty, or keys learnt from an earlier row could help this one. Expanding
        // has to come before the inference, which uses what it tells.
        m_solving = {};
        const CScript script = Expand(*Parse(text)).at(0);
        const auto inferred = DescriptorFromScript(script, m_solving);
        if (found == "same leaves") {
            // Their order is that of their hashes.
            EXPECT_TRUE(inferred->PublicText().starts_with(Fill("tr([01020304]$X1,{")))
                << inferred->PublicText();
            // The output key commits to the internal key and the whole tree, so an equal script
            // proves the leaves right in whatever order they are written.
            EXPECT_EQ(Expand(*inferred).at(0), script);
        } else {
            EXPECT_EQ(WithoutChecksum(inferred->PublicText()), Fill(found));
        }
        const std::string alone = DescriptorFromScript(script, NULL_SIGNING_PROVIDER)->PublicText();
        EXPECT_TRUE(alone.starts_with(Fill(found_alone))) << alone;
    }
}

TEST_F(Descriptors, ScriptsThatNobodyShouldUseAreOnlyAddresses)
{
    const std::vector<unsigned char> long_key = ParseHexBytes(Fill("$U1"));
    const CScript unsigned_script = ScriptFromParts(OP_1);
    const CScript long_key_script = ScriptFromParts(long_key, OP_CHECKSIG);
    const CScript wrapped = ScriptForDestination(WitnessV0KeyHash{CPubKey{ParseHexBytes(Fill("$K1"))}});
    for (const CScript& inner : {unsigned_script, long_key_script, wrapped}) {
        const WitnessV0ScriptHash hash{inner};
        FlatSigningProvider provider;
        // The provider must know the inner script. A script hash alone gives addr() anyway, as the
        // wsh() rows above show, and the test would prove nothing.
        provider.script_map[ScriptId{inner}] = inner;
        const auto descriptor = DescriptorFromScript(ScriptForDestination(hash), provider);
        EXPECT_TRUE(descriptor->PublicText().starts_with("addr(")) << descriptor->PublicText();
    }
    const auto p2qr = DescriptorFromScript(ScriptForDestination(QuorvaneP2QRDestination{}), m_secrets);
    EXPECT_TRUE(p2qr->PublicText().starts_with("addr("));
    EXPECT_EQ(p2qr->OutputKind(), std::nullopt);
}

TEST_F(Descriptors, WhatIsShownCanBeRead)
{
    const CPubKey key{ParseHexBytes(Fill("$K1"))};
    std::vector<unsigned char> no_key(33, 0xff);
    // With 32 bytes of 0xff the x coordinate exceeds the field prime, so the key has a proper
    // prefix and length but is no point on the curve.
    no_key[0] = 2;
    // Four keys are one more than the parser takes in a bare multi(), so that form could not be
    // read back.
    for (const CScript& script :
         {MultisigScript(1, {key, key, key, key}), ScriptFromParts(no_key, OP_CHECKSIG),
          GetScriptForP2QRTimeLock(uint256{}, {.version = 1, .lock_type = 7, .lock_value = 1})}) {
        const std::string text = DescriptorFromScript(script, NULL_SIGNING_PROVIDER)->PublicText();
        EXPECT_EQ(WithoutChecksum(text), "raw(" + BytesToHex(script) + ")");
    }
}
