/*
 * Tests the key manager of older wallets, which holds single keys, scripts and watched scripts
 * instead of descriptors. The fixture joins one manager to a fake storage whose flags, version,
 * master key and failing writes each test sets to bring about its case. The groups go from
 * deciding which scripts are owned, over the pools for receiving and change and the HD chains that
 * feed them, to encryption, repeated imports and damaged records. A recurring rule is that memory
 * must not run ahead of the database: what a failed transaction did not store may not be held or
 * handed out.
 */
#include "wallet/keys/legacy_key_manager.h"

#include "kernel/chain_selection.h"
#include "script/sighash.h"
#include "script/signing/input_signatures.h"
#include "script/templates.h"
#include "serialize/hash.h"
#include "test/support/fake_wallet_storage.h"
#include "test/unit/script/signing/known_keys.h"
#include "wallet/records/record_batch.h"

#include <gtest/gtest.h>

#include <limits>
#include <set>
#include <stdexcept>

namespace wallet {

namespace {

// Receiving and change have a pool of this size each, so full pools hold eight keys.
constexpr int LEGACY_KEYPOOL_SIZE = 4;

class LegacyKeyManager : public testing::Test
{
protected:
    LegacyKeyManager()
    {
        SelectChainParams(ChainType::REGTEST);
        // Clears the storage's flags; a test that needs one sets it.
        m_storage.flags = 0;
    }

    // With an HD seed and full pools.
    void SetUpKeys() { ASSERT_TRUE(m_manager.SetupKeyGeneration()); }

    TxDestination NewAddress(OutputType type = OutputType::BECH32)
    {
        const auto address = m_manager.GetNewDestination(type);
        EXPECT_TRUE(address) << OutcomeErrorText(address).untranslated;
        return *address;
    }

    void ImportKey(unsigned char secret, bool compressed = true)
    {
        // The key depends on nothing but the secret byte and the form, so KnownPubKey(1) in a test
        // is the public key of ImportKey(1).
        const CKey key = KnownKey(secret, compressed);
        ASSERT_TRUE(m_manager.AddKeyWithPubKey(key, key.ComputePubKey()));
    }

    std::vector<WalletDestination> SeeInBlock(const TxDestination& address)
    {
        std::vector<WalletDestination> used;
        // Marking gets a transaction of its own here, and the result is carried out of it through
        // the captured vector.
        EXPECT_TRUE(RunWithinTxn(m_storage.Database(), "test", [&](WalletBatch& batch) {
            used = m_manager.MarkUnusedAddresses(batch, ScriptForDestination(address));
            return true;
        }));
        return used;
    }

    bool Encrypt()
    {
        m_storage.master_key = SecureBytes(32, 1);
        const bool encrypted = RunWithinTxn(m_storage.Database(), "test", [&](WalletBatch& batch) {
            return m_manager.EncryptKeys(m_storage.master_key, batch);
        });
        // The flag follows the result, so a failed attempt leaves the wallet marked as plain. The
        // master key stays set and has to be removed by a test that wants a locked wallet.
        m_storage.encrypted = encrypted;
        return encrypted;
    }

    const SigningContext m_context;
    FakeWalletStorage m_storage;
    // Declared after the storage that it refers to, so it is made later and destroyed earlier.
    LegacyScriptPubKeyMan m_manager{m_storage, LEGACY_KEYPOOL_SIZE};
};

CScript P2SH(const CScript& script) { return ScriptForDestination(ScriptHash{script}); }
CScript P2WSH(const CScript& script) { return ScriptForDestination(WitnessV0ScriptHash{script}); }

} // namespace

// ---- Ownership ----

TEST_F(LegacyKeyManager, OwnsWhatItsKeysAndScriptsCanSpend)
{
    ImportKey(1);
    ImportKey(2, /*compressed=*/false);
    const CPubKey key = KnownPubKey(1);
    // The uncompressed form, which witness scripts do not allow.
    const CPubKey long_key = KnownKey(2, false).ComputePubKey();
    const CPubKey foreign = KnownPubKey(3);
    const CScript multisig = MultisigScript(1, {key});
    const CScript shared_multisig = MultisigScript(1, {key, foreign});
    const CScript long_script = ScriptForRawPubKey(long_key);
    const CScript witness_key = ScriptForDestination(WitnessV0KeyHash{key});
    const CScript nested = P2SH(multisig);
    // A script hash output does not contain its script, so the manager has to know the inner
    // script to recognize it. Adding a script must not be enough to own it, as several of the
    // cases show.
    for (const CScript& script : {multisig, shared_multisig, long_script, nested, P2WSH(multisig),
                                  P2WSH(long_script), P2WSH(witness_key), witness_key}) {
        ASSERT_TRUE(m_manager.AddCScript(script));
    }

    // The cases follow a few rules. All keys of a multisig must be held, and it must be wrapped in
    // a script hash. Uncompressed keys do not count inside witness programs. P2WSH may lie inside
    // P2SH, but P2SH inside P2SH, or a witness program inside P2WSH, does not count.
    const struct {
        std::string what;
        CScript script;
        IsMineResult owned;
    } CASES[]{
        {"public key", ScriptForRawPubKey(key), ISMINE_SPENDABLE},
        {"key hash", ScriptForDestination(PKHash{key}), ISMINE_SPENDABLE},
        {"witness key hash", witness_key, ISMINE_SPENDABLE},
        {"witness key hash in P2SH", P2SH(witness_key), ISMINE_SPENDABLE},
        {"witness key hash of a long key", ScriptForDestination(WitnessV0KeyHash{Hash160(long_key)}),
         ISMINE_NO},
        {"foreign key hash", ScriptForDestination(PKHash{foreign}), ISMINE_NO},
        {"bare multisig", multisig, ISMINE_NO},
        {"multisig in P2SH", P2SH(multisig), ISMINE_SPENDABLE},
        {"multisig in P2WSH", P2WSH(multisig), ISMINE_SPENDABLE},
        {"multisig in P2SH-P2WSH", P2SH(P2WSH(multisig)), ISMINE_SPENDABLE},
        {"multisig with others", P2SH(shared_multisig), ISMINE_NO},
        {"long key in P2SH", P2SH(long_script), ISMINE_SPENDABLE},
        {"long key in P2WSH", P2WSH(long_script), ISMINE_NO},
        {"P2SH in P2SH", P2SH(nested), ISMINE_NO},
        {"witness key hash in P2WSH", P2WSH(witness_key), ISMINE_NO},
    };
    for (const auto& [what, script, owned] : CASES) EXPECT_EQ(m_manager.IsMine(script), owned) << what;

    const ScriptSet own = m_manager.ScriptPubKeySet();
    // The set is built by listing and IsMine decides by examining, so the two could drift apart.
    // They must agree on each case.
    for (const auto& [what, script, owned] : CASES)
        EXPECT_EQ(own.contains(script), owned != ISMINE_NO) << what;

    // A signature of ours is worth something there.
    InputSigningData data;
    // The shared multisig is not owned, yet one of its keys is held, so the manager can contribute
    // to it.
    EXPECT_TRUE(m_manager.CanProvideFor(shared_multisig, data));
    // The data is reset first, so that nothing found for the multisig can speak for the foreign
    // script.
    EXPECT_FALSE(m_manager.CanProvideFor(ScriptForDestination(PKHash{foreign}), data = {}));
}

TEST_F(LegacyKeyManager, WatchesWhatItIsToldTo)
{
    const CPubKey key = KnownPubKey(1);
    const CScript p2qr = ScriptForDestination(QuorvaneP2QRDestination{});
    const struct {
        CScript script;
        IsMineResult owned;
    } CASES[]{
        {ScriptForDestination(PKHash{key}), ISMINE_WATCHED},
        {MultisigScript(1, {key}), ISMINE_WATCHED},
        {p2qr, ISMINE_WATCHED},
        {ScriptForDestination(PayToAnchor{}), ISMINE_WATCHED},
        {ScriptForDestination(WitnessV1Taproot{XOnlyKey{key}}), ISMINE_NO},
        {CScript{}, ISMINE_NO},
    };
    for (const auto& [script, owned] : CASES) {
        // The import succeeds for each script, even for the taproot and the empty one, which are
        // not owned afterwards.
        ASSERT_TRUE(m_manager.ImportOutputScripts({script}, false, 1'600'000'000));
        EXPECT_EQ(m_manager.IsMine(script), owned);
    }
    EXPECT_EQ(m_manager.FirstKeyTime(), 1'600'000'000);

    // The private key turns what was watched into money.
    ImportKey(1);
    // CASES[0] pays to the hash of the imported key. It becomes spendable and leaves the watched
    // scripts, so it is not held in both ways.
    EXPECT_EQ(m_manager.IsMine(CASES[0].script), ISMINE_SPENDABLE);
    EXPECT_FALSE(m_manager.IsWatchedScript(CASES[0].script));
}

// ---- Pools ----

TEST_F(LegacyKeyManager, HandsOutKeysOfItsSeedInOrder)
{
    SetUpKeys();
    // Four keys for receiving and four for change.
    EXPECT_EQ(m_manager.KeyPoolSize(), 2 * LEGACY_KEYPOOL_SIZE);
    CKey seed;
    // The seed is kept as an ordinary key of the manager and found by the id that the chain
    // records.
    ASSERT_TRUE(m_manager.GetKey(m_manager.ActiveChain().seed_id, seed));
    ExtKey master;
    master.InitFromSeed(seed);
    // Repeats the derivation independently of the manager: m/0'/branch'/index' with each step
    // hardened, where branch 0 is for receiving and 1 for change.
    const auto derive = [&](uint32_t branch, uint32_t index) {
        ExtKey account, chain, child;
        EXPECT_TRUE(master.DeriveChild(account, HARDENED_STEP));
        EXPECT_TRUE(account.DeriveChild(chain, HARDENED_STEP | branch));
        EXPECT_TRUE(chain.DeriveChild(child, HARDENED_STEP | index));
        return WitnessV0KeyHash{child.key.ComputePubKey()};
    };

    // Eight addresses from a receiving pool of four, so the order must also hold across refills.
    for (uint32_t i = 0; i < 2 * LEGACY_KEYPOOL_SIZE; ++i) {
        const TxDestination address = NewAddress();
        EXPECT_EQ(address, TxDestination{derive(0, i)});
        EXPECT_EQ(m_manager.IsMine(ScriptForDestination(address)), ISMINE_SPENDABLE);
        EXPECT_EQ(m_manager.MetadataFor(address)->hdKeypath, "m/0'/0'/" + std::to_string(i) + "'");
    }

    int64_t index;
    KeyPoolEntry entry;
    const TxDestination change = *m_manager.ReserveDestination(OutputType::BECH32, true, index, entry);
    EXPECT_EQ(change, TxDestination{derive(1, 0)});
    // A returned key goes back to its place and is the next to be reserved. Keeping it removes it
    // for good, so the reservation after that gets another.
    m_manager.ReturnReservedDestination(index, entry.internal, change);
    EXPECT_EQ(*m_manager.ReserveDestination(OutputType::BECH32, true, index, entry), change);
    m_manager.KeepReservedDestination(index, OutputType::BECH32);
    EXPECT_NE(*m_manager.ReserveDestination(OutputType::BECH32, true, index, entry), change);
    // This manager has no taproot addresses, and the request fails without an exception.
    EXPECT_FALSE(m_manager.GetNewDestination(OutputType::BECH32M));
}

TEST_F(LegacyKeyManager, AUsedKeyTakesAllBeforeItOutOfThePool)
{
    SetUpKeys();
    const auto& pooled = m_manager.PooledKeys();
    // The pool is ordered by key id, so the entry with index 3 has to be searched for by its
    // value.
    const auto third =
        std::find_if(pooled.begin(), pooled.end(), [](const auto& entry) { return entry.second == 3; });
    ASSERT_NE(third, pooled.end());
    const TxDestination address = PKHash{third->first};
    const auto used = SeeInBlock(address);
    // Three keys, each with an address of each type.
    ASSERT_EQ(used.size(), 9);
    // Entries come in the order of the pool, three for each key: 0 to 2 for the first, 3 to 5 for
    // the second. The third key starts at 6 with its key hash address.
    EXPECT_EQ(used[6].destination, address);
    EXPECT_EQ(used[0].internal, false);
    // The three used keys have been replaced.
    EXPECT_EQ(m_manager.ExternalKeyPoolCount(), LEGACY_KEYPOOL_SIZE);
    // The key has left the pool, so seeing it again marks nothing.
    EXPECT_TRUE(SeeInBlock(address).empty());
}

TEST_F(LegacyKeyManager, ALostTransactionLeavesNoKeysInThePool)
{
    SetUpKeys();
    m_storage.Store().refuse_commit = true;
    // Would have raised each pool from four keys to eight.
    EXPECT_THROW(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE), std::runtime_error);
    m_storage.Store().refuse_commit = false;
    EXPECT_EQ(m_manager.KeyPoolSize(), 2 * LEGACY_KEYPOOL_SIZE);
    // Each address needs a pool record that can be read, so an entry whose record was lost with
    // the commit would show here.
    for (int i = 0; i < 2 * LEGACY_KEYPOOL_SIZE; ++i) NewAddress();
}

TEST_F(LegacyKeyManager, FollowsTheChainOfAnEarlierSeed)
{
    SetUpKeys();
    const TxDestination old_address = NewAddress();
    const CKeyID old_seed = m_manager.ActiveChain().seed_id;
    // A new seed is made although there is one, and the chain of the old seed moves to the
    // inactive ones.
    ASSERT_TRUE(m_manager.SetupKeyGeneration(/*force=*/true));
    EXPECT_NE(m_manager.ActiveChain().seed_id, old_seed);
    ASSERT_EQ(m_manager.InactiveChains().size(), 1);
    // How many receiving keys of the old chain were already derived, which must not shrink.
    const uint32_t known = m_manager.InactiveChains()[0].external_counter;

    // The address was handed out before, so it is not reported as newly used. Its chain must
    // notice it all the same.
    EXPECT_TRUE(SeeInBlock(old_address).empty());
    EXPECT_EQ(m_manager.InactiveChains()[0].next_external_index, 1);
    // The address has index 0, so the next one is 1, and four more keys must be ready behind it:
    // the counter reaches at least 1 + 4 = 5. Payments to later addresses of the old seed are
    // recognized that way.
    EXPECT_GE(m_manager.InactiveChains()[0].external_counter,
              std::max<uint32_t>(known, 1 + LEGACY_KEYPOOL_SIZE));
}

TEST_F(LegacyKeyManager, AnUpgradeUsesOldKeysUpFirst)
{
    m_storage.version = FEATURE_COMPRESSED_KEYS;
    ASSERT_TRUE(m_manager.RefillKeyPool());
    // A wallet this old makes no difference between receiving and change, so there is one pool of
    // four.
    EXPECT_EQ(m_manager.KeyPoolSize(), LEGACY_KEYPOOL_SIZE) << "no keys for change";
    bilingual_str error;
    // Sets the new version and keeps the old one in a single step, since the upgrade needs both.
    const int before = std::exchange(m_storage.version, LATEST_WALLET_VERSION);
    ASSERT_TRUE(m_manager.UpgradeToVersion(before, LATEST_WALLET_VERSION, error));
    EXPECT_TRUE(m_manager.HasHDGeneration());
    // A pool for change has come with the HD seed, so four keys become eight.
    EXPECT_EQ(m_manager.KeyPoolSize(), 2 * LEGACY_KEYPOOL_SIZE);

    // Without a new seed the old pool stays.
    m_storage.version = FEATURE_HD;
    ASSERT_TRUE(m_manager.UpgradeToVersion(FEATURE_HD, LATEST_WALLET_VERSION, error));
    m_storage.version = LATEST_WALLET_VERSION;
    int64_t index;
    KeyPoolEntry entry;
    ASSERT_TRUE(m_manager.ReserveDestination(OutputType::LEGACY, true, index, entry));
    // Even a request for change is served from the pool of before the split, until that is used
    // up.
    EXPECT_TRUE(entry.pre_split);
}

// ---- Encryption ----

TEST_F(LegacyKeyManager, AnEncryptedOneNeedsTheMasterKeyToSign)
{
    SetUpKeys();
    const TxDestination address = NewAddress(OutputType::LEGACY);
    // Public keys stay readable under encryption, so the list of ids must not change.
    const std::set<CKeyID> keys = m_manager.ListKeyIds();
    ASSERT_TRUE(Encrypt());
    EXPECT_EQ(m_manager.ListKeyIds(), keys);
    EXPECT_TRUE(m_manager.CheckDecryptionKey(m_storage.master_key).any_opened);
    EXPECT_FALSE(m_manager.CheckDecryptionKey(SecureBytes(32, 2)).any_opened);

    CMutableTransaction tx = KnownPayment(0);
    SpentCoins coins;
    coins[tx.vin[0].prevout].out = CTxOut{100'000'000, ScriptForDestination(address)};
    // Locks the wallet and keeps the master key for unlocking it later.
    const SecureBytes master_key = std::exchange(m_storage.master_key, {});
    InputErrors errors;
    std::string signature;
    EXPECT_FALSE(m_manager.SignTx(tx, coins, SIGHASH_ALL, errors));
    EXPECT_EQ(m_manager.SignMessageText("text", std::get<PKHash>(address), signature),
              MessageSigningResult::PrivateKeyNotAvailable);
    // New keys are derived from the seed, which is encrypted as well, so a locked wallet cannot
    // enlarge its pools.
    EXPECT_FALSE(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE));
    m_storage.master_key = master_key;
    EXPECT_TRUE(m_manager.SignTx(tx, coins, SIGHASH_ALL, errors));
    EXPECT_EQ(m_manager.SignMessageText("text", std::get<PKHash>(address), signature),
              MessageSigningResult::Ok);
    EXPECT_TRUE(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE));
}

TEST_F(LegacyKeyManager, ADamagedKeyKeepsNothingElseFromItsWork)
{
    SetUpKeys();
    const CPubKey pubkey = KnownPubKey(1);
    ImportKey(1);
    ASSERT_TRUE(Encrypt());
    // The length of an encrypted secret, but not one that decrypts to these keys.
    const std::vector<unsigned char> damaged(48);
    for (const CKeyID& id : {pubkey.ComputeKeyId(), m_manager.ActiveChain().seed_id}) {
        CPubKey known;
        ASSERT_TRUE(m_manager.LookupPubKey(id, known));
        // Loaded over the good entries of the same keys, with a checksum that does not match, as
        // from a damaged file.
        ASSERT_TRUE(m_manager.LoadCryptedKey(known, damaged, /*checksum_valid=*/false));
    }
    const KeyCheck check = m_manager.CheckDecryptionKey(m_storage.master_key);
    // The other keys still open, so the master key is accepted, and the two damaged ones are named
    // instead of failing the whole check.
    EXPECT_TRUE(check.any_opened);
    EXPECT_EQ(check.unopened.size(), 2);
    EXPECT_FALSE(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE)) << "the seed is lost";

    const auto import = [&] {
        // The damaged key is known by its id but cannot be used, so importing it again must
        // replace it and not pass it over as a duplicate.
        return m_manager.ImportPrivateKeys({{pubkey.ComputeKeyId(), KnownKey(1)}}, 1);
    };
    CKey key;
    m_storage.Store().refuse_commit = true;
    EXPECT_FALSE(import());
    // The good secret may not serve from memory while the file still has the damaged one, or it
    // would be gone after a restart.
    EXPECT_FALSE(m_manager.GetKey(pubkey.ComputeKeyId(), key)) << "it is not stored";
    m_storage.Store().refuse_commit = false;
    EXPECT_TRUE(import());
    EXPECT_TRUE(m_manager.GetKey(pubkey.ComputeKeyId(), key));
}

TEST_F(LegacyKeyManager, StaysPlainWhenAnEncryptedKeyIsNotWritten)
{
    for (const unsigned char secret : {1, 2, 3}) ImportKey(secret);
    // Four writes succeed before one fails, so the conversion has already begun and must be given
    // up as a whole.
    m_storage.Store().FailWrite(5);
    EXPECT_FALSE(Encrypt());
    EXPECT_FALSE(m_manager.HasCryptedKeys());
    CKey key;
    // The last key is still readable without a master key, which shows that memory was not
    // switched over.
    EXPECT_TRUE(m_manager.GetKey(KnownPubKey(3).ComputeKeyId(), key));
}

// ---- Imports and damaged files ----

TEST_F(LegacyKeyManager, AnImportThatFailedCanBeRepeated)
{
    const CKeyID id = KnownPubKey(1).ComputeKeyId();
    const CScript script = MultisigScript(1, {KnownPubKey(2)});
    // Three kinds of import go through the same steps: private keys, redeem scripts and watched
    // output scripts.
    const std::vector<std::function<bool()>> imports{
        [&] {
            return m_manager.ImportPrivateKeys({{id, KnownKey(1)}}, 1);
        },
        [&] { return m_manager.ImportRedeemScripts({script}, 1); },
        [&] { return m_manager.ImportOutputScripts({P2SH(script)}, true, 1); },
    };
    for (const auto& import : imports) {
        m_storage.Store().refuse_commit = true;
        EXPECT_FALSE(import());
        m_storage.Store().refuse_commit = false;
        // Counted between the two attempts. The number must grow with the second, because an
        // import that took the lost data for already known would succeed without writing anything.
        const size_t records = m_storage.Store().records.size();
        EXPECT_TRUE(import());
        EXPECT_GT(m_storage.Store().records.size(), records);
    }
}

TEST_F(LegacyKeyManager, PublicKeysCanFillThePoolOfAWalletWithoutPrivateOnes)
{
    // Without private keys there is no seed to derive from, so the pool can come from imports
    // alone.
    m_storage.flags = WALLET_FLAG_DISABLE_PRIVATE_KEYS;
    const CPubKey pubkey = KnownPubKey(1);
    const CPubKey change = KnownPubKey(2);
    const KeyOrigin origin{.fingerprint = {1, 2, 3, 4}, .path = {HARDENED_STEP, 7}};
    // The first list gives the order and says for each key whether it is for change; true before
    // the time puts the keys into the pool. Just the first key has an origin.
    ASSERT_TRUE(m_manager.ImportPublicKeys({{pubkey.ComputeKeyId(), false}, {change.ComputeKeyId(), true}},
                                           {{pubkey.ComputeKeyId(), pubkey}, {change.ComputeKeyId(), change}},
                                           {{pubkey.ComputeKeyId(), {pubkey, origin}}}, true, 1'600'000'000));
    EXPECT_EQ(NewAddress(), TxDestination{WitnessV0KeyHash{pubkey}});
    // The one receiving key is used up. The change key is not given out in its place, and no new
    // key can be made.
    EXPECT_FALSE(m_manager.GetNewDestination(OutputType::BECH32));
    const auto metadata = m_manager.MetadataFor(PKHash{pubkey});
    // Built from the origin's steps: the hardened 0 is written as 0' and the plain 7 as it is.
    EXPECT_EQ(metadata->hdKeypath, "m/0'/7");
    EXPECT_EQ(metadata->create_time, 1'600'000'000);
}

TEST_F(LegacyKeyManager, RefusesAMixtureOfPlainAndEncryptedKeys)
{
    const CPubKey pubkey = KnownPubKey(1);
    ASSERT_TRUE(m_manager.LoadKey(KnownKey(1), pubkey));
    // The kind of the first key decides for the whole manager. An encrypted key is refused after a
    // plain one, and below a plain one after an encrypted one.
    EXPECT_FALSE(m_manager.LoadCryptedKey(pubkey, std::vector<unsigned char>(48), true));
    // The refused key has left no trace, so there is nothing that a master key could open.
    EXPECT_FALSE(m_manager.CheckDecryptionKey(SecureBytes(32, 1)).any_opened);
    LegacyScriptPubKeyMan other{m_storage, LEGACY_KEYPOOL_SIZE};
    ASSERT_TRUE(other.LoadCryptedKey(pubkey, std::vector<unsigned char>(48), true));
    EXPECT_FALSE(other.LoadKey(KnownKey(1), pubkey));
}

TEST_F(LegacyKeyManager, ADamagedPoolIsAnErrorNotTheEnd)
{
    WalletBatch batch{m_storage.Database()};
    KeyPoolEntry entry;
    // The record can be read but holds no key of this manager. It is written directly and
    // announced to the pool, as if loaded from a file.
    ASSERT_TRUE(batch.WritePoolRecord(1, entry));
    m_manager.AcceptKeyPoolEntry(1, entry);
    // Both the query for the age and the reservation read the record back, and both must report
    // the damage as an exception that a caller can catch.
    EXPECT_THROW(m_manager.OldestKeyPoolTime(), std::runtime_error);
    int64_t index;
    EXPECT_THROW(m_manager.ReserveDestination(OutputType::LEGACY, false, index, entry), std::runtime_error);
}

TEST_F(LegacyKeyManager, DamageThatForbidsNewKeysIsAnErrorNotTheEnd)
{
    SetUpKeys();
    // A blank wallet may not make keys, which contradicts the seed that it already has.
    m_storage.flags = WALLET_FLAG_BLANK_WALLET;
    EXPECT_THROW(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE), std::runtime_error);
    // Cleared first, so that the next exception has a cause of its own.
    m_storage.flags = 0;
    // With the highest possible index in the pool, the index after it would overflow. The refill
    // must throw before it counts on.
    m_manager.AcceptKeyPoolEntry(std::numeric_limits<int64_t>::max(),
                                 {KnownPubKey(1), /*is_internal=*/false});
    EXPECT_THROW(m_manager.RefillKeyPool(2 * LEGACY_KEYPOOL_SIZE), std::runtime_error);
}

} // namespace wallet
