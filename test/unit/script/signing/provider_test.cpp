/*
 * Exercises the signing providers, which look up keys, scripts and origins by hash, and the two
 * functions that use them to deal with destinations. The fixture makes one random key with its
 * public key and id, and a one-opcode script. The tests put these into provider maps directly or
 * through the adding methods. The maps do not check that an entry belongs to its id, which some
 * tests use to tell answers apart.
 */
#include "script/signing/provider.h"

#include <gtest/gtest.h>

namespace {

class Providers : public testing::Test
{
protected:
    // Declared first because members are built in order; the public key and its id likewise need
    // the member above them.
    SigningContext m_context;
    const CKey m_key = CKey::GenerateRandom(true);
    const CPubKey m_pubkey = m_key.ComputePubKey();
    const CKeyID m_id = m_pubkey.ComputeKeyId();
    const CScript m_script = ScriptFromParts(OP_1);
};

TEST_F(Providers, TheEmptyOneLeavesResultsAlone)
{
    // Filled beforehand, so that a failed lookup that cleared or overwrote its result would be
    // noticed.
    CScript script = m_script;
    CKey key = m_key;
    EXPECT_FALSE(NULL_SIGNING_PROVIDER.LookupScript(ScriptId{m_script}, script));
    EXPECT_FALSE(NULL_SIGNING_PROVIDER.GetKey(m_id, key));
    EXPECT_FALSE(NULL_SIGNING_PROVIDER.HasKey(m_id));
    EXPECT_EQ(script, m_script);
    EXPECT_EQ(key, m_key);
}

TEST_F(Providers, HidingKeepsSecretsAndOriginsBack)
{
    FlatSigningProvider flat;
    flat.key_map[m_id] = m_key;
    flat.pubkey_map[m_id] = m_pubkey;
    flat.origin_map[m_id] = {m_pubkey, {{1, 2, 3, 4}, {7}}};
    CKey key;
    CPubKey pubkey;
    KeyOrigin origin;
    for (const bool hide : {false, true}) {
        // The second argument hides secrets and the third origins, so each round hides one of
        // them. HasKey() stays false in both rounds, even where GetKey() hands the key out.
        const HidingSigningProvider hiding{&flat, hide, !hide};
        EXPECT_EQ(hiding.GetKey(m_id, key), !hide);
        EXPECT_EQ(hiding.LookupKeyOrigin(m_id, origin), hide);
        EXPECT_TRUE(hiding.LookupPubKey(m_id, pubkey));
        EXPECT_FALSE(hiding.HasKey(m_id));
    }
    EXPECT_EQ(origin.path, std::vector<uint32_t>{7});
}

TEST_F(Providers, TheFirstOfManyAnswers)
{
    MultiSigningProvider many;
    CScript found;
    EXPECT_FALSE(many.LookupScript(ScriptId{m_script}, found));
    for (const Opcode answer : {OP_2, OP_3}) {
        auto provider = std::make_unique<FlatSigningProvider>();
        // Both providers answer for the same id with different scripts, so the result shows which
        // one was asked first.
        provider->script_map[ScriptId{m_script}] = ScriptFromParts(answer);
        many.AppendProvider(std::move(provider));
    }
    EXPECT_TRUE(many.LookupScript(ScriptId{m_script}, found));
    EXPECT_EQ(found, ScriptFromParts(OP_2));
    EXPECT_FALSE(many.HasScript(ScriptId{m_script}));
}

TEST_F(Providers, MergingKeepsWhatIsThere)
{
    FlatSigningProvider first;
    FlatSigningProvider second;
    const CKeyID other_id{Blob160{}};
    first.key_map[m_id] = m_key;
    second.key_map[m_id] = CKey::GenerateRandom(true);
    second.key_map[other_id] = m_key;
    // Entries are moved, not copied: other_id leaves second, while m_id is already taken in first,
    // so first keeps its key and second keeps the one that clashed.
    first.MergeFrom(second);
    EXPECT_EQ(first.key_map[m_id], m_key);
    EXPECT_TRUE(first.HasKey(other_id));
    EXPECT_EQ(second.key_map.size(), 1U);
    EXPECT_TRUE(second.HasKey(m_id));
}

TEST_F(Providers, AStoredKeySolvesItsWrappedWitnessOutput)
{
    FillableSigningProvider store;
    ASSERT_TRUE(store.AddPrivateKey(m_key));
    // Adding a compressed key also stores its witness key-hash script, since a P2SH output names
    // just the script's hash and could not be solved without it.
    const CScript witness = ScriptForDestination(WitnessV0KeyHash{m_pubkey});
    CScript script;
    CPubKey pubkey;
    EXPECT_TRUE(store.LookupScript(ScriptId{witness}, script));
    EXPECT_EQ(script, witness);
    EXPECT_TRUE(store.LookupPubKey(m_id, pubkey));
    EXPECT_EQ(pubkey, m_pubkey);
    EXPECT_EQ(store.ListKeyIds(), std::set<CKeyID>{m_id});

    // An uncompressed key has no witness form, so the count of scripts stays at one.
    ASSERT_TRUE(store.AddPrivateKey(CKey::GenerateRandom(false)));
    EXPECT_EQ(store.ListScriptIds().size(), 1U);

    // A script can push at most 520 bytes as one element, so a longer redeem script could not be
    // spent.
    const CScript longest(520, 1);
    const CScript too_long(521, 1);
    EXPECT_TRUE(store.AddCScript(longest));
    EXPECT_FALSE(store.AddCScript(too_long));
    EXPECT_FALSE(store.HasScript(ScriptId{too_long}));
}

TEST_F(Providers, DestinationsOfOneKeyLeadToIt)
{
    FlatSigningProvider provider;
    const WitnessV0KeyHash witness{m_pubkey};
    const CScript witness_script = ScriptForDestination(witness);
    provider.script_map[ScriptId{witness_script}] = witness_script;
    provider.pubkey_map[m_id] = m_pubkey;
    const XOnlyKey internal{m_pubkey};
    TaprootBuilder keys_only;
    keys_only.FinalizeWithInternalKey(internal);
    provider.taproot_builder_map[keys_only.OutputKey()] = keys_only;
    TaprootBuilder with_script;
    // The leaf makes this output spendable by script too, so it does not lead to the key below
    // although the internal key is the same.
    with_script.AddLeaf(0, std::vector<unsigned char>{0x51}, 0xc0).FinalizeWithInternalKey(internal);
    provider.taproot_builder_map[with_script.OutputKey()] = with_script;

    for (const TxDestination& destination :
         {TxDestination{PKHash{m_pubkey}}, TxDestination{witness}, TxDestination{ScriptHash{witness_script}},
          TxDestination{WitnessV1Taproot{keys_only.OutputKey()}}})
        EXPECT_EQ(KeyIdForDestination(provider, destination), m_id) << destination.index();
    // The first two fail because the provider does not hold m_script. PubKeyDestination gives null
    // too, even though it carries the key itself.
    for (const TxDestination& destination :
         {TxDestination{ScriptHash{m_script}}, TxDestination{WitnessV0ScriptHash{m_script}},
          TxDestination{WitnessV1Taproot{with_script.OutputKey()}}, TxDestination{QuorvaneP2QRDestination{}},
          TxDestination{QuorvaneP2QRTimeLockDestination{}}, TxDestination{PubKeyDestination{m_pubkey}}})
        EXPECT_TRUE(KeyIdForDestination(provider, destination).IsNull()) << destination.index();
}

TEST_F(Providers, AddedScriptsAreKnownInBothForms)
{
    FlatSigningProvider provider;
    EXPECT_EQ(AddScriptAndGetDestination(provider, m_script, OutputType::LEGACY),
              TxDestination{ScriptHash{m_script}});
    EXPECT_EQ(provider.script_map.size(), 1U);
    const WitnessV0ScriptHash witness{m_script};
    // The first BECH32 call brings the map from one entry to two by adding the witness program's
    // script. P2SH_SEGWIT needs the same two, and the second round shows that repeats add none.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(AddScriptAndGetDestination(provider, m_script, OutputType::BECH32), TxDestination{witness});
        EXPECT_EQ(AddScriptAndGetDestination(provider, m_script, OutputType::P2SH_SEGWIT),
                  TxDestination{ScriptHash{ScriptForDestination(witness)}});
        EXPECT_EQ(provider.script_map.size(), 2U);
    }
}

} // namespace
