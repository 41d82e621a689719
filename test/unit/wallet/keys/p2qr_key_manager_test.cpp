/*
 * Exercises the wallet's manager of P2QR keys: import, ownership of scripts, encryption, recovery
 * from damaged records and signing. The manager works on a fake storage, whose encrypted flag and
 * master key the tests set by hand to play a plain, a locked or an unlocked wallet. Keys come from
 * seeds of one repeated byte, so a test can make the same key again and know its program. Failures
 * come from refused writes and commits or from damaged records handed to LoadCryptedKey, and the
 * tests then look at both the manager and the database.
 */
#include "wallet/keys/p2qr_key_manager.h"

#include "consensus/p2qr_multisig.h"
#include "psbt/psbt.h"
#include "script/p2qr_scripts.h"
#include "script/sighash.h"
#include "test/support/fake_wallet_storage.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/records/record_batch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

using namespace wallet;

namespace {

// The tests for a wrong master key use 32 bytes of 8, so this value has to differ from that.
const SecureBytes MASTER_KEY(32, 7);

// GoogleTest builds this anew for each test, so no key, coin or error passes from one test to the
// next.
struct P2QRKeys : testing::Test {
    // The same byte gives the same seed and so the same program, which lets tests import a key
    // twice or compare it later. EXPECT is used because ASSERT cannot stand in a function that
    // returns a value.
    uint256 Import(unsigned char seed_byte)
    {
        WalletBatch batch{storage.Database()};
        uint256 program;
        EXPECT_TRUE(manager.ImportSeed(batch, SecureBytes(32, seed_byte), program));
        return program;
    }
    // Into a wallet with a passphrase. Gives the program and the public key.
    std::pair<uint256, std::vector<unsigned char>> ImportEncrypted(unsigned char seed_byte)
    {
        // Both must be set before the import, since the manager asks the storage at that moment
        // whether a seed has to be encrypted, and with what.
        storage.encrypted = true;
        storage.master_key = MASTER_KEY;
        const uint256 program = Import(seed_byte);
        std::vector<unsigned char> pubkey;
        EXPECT_TRUE(manager.GetPubKeyForProgram(program, pubkey));
        return {program, pubkey};
    }

    // A vault of three signers, whatever the wallet holds of them.
    P2QRSignerPolicy VaultOf(std::vector<unsigned char> seed_bytes, uint16_t required)
    {
        // The programs are computed from the seeds alone and nothing is imported, so a vault can
        // name signers whose keys the manager lacks.
        P2QRSignerPolicy policy{required, {}};
        for (const unsigned char byte : seed_bytes) {
            P2QRKeyPair pair;
            EXPECT_TRUE(pair.SetFromSeed(SecureBytes(32, byte)));
            policy.signer_programs.push_back(pair.Program());
        }
        // AddMultisigPolicy refuses programs that are out of order. After this a signer's index no
        // longer tells which seed byte it came from.
        std::sort(policy.signer_programs.begin(), policy.signer_programs.end());
        return policy;
    }
    uint256 Add(const P2QRSignerPolicy& policy)
    {
        WalletBatch batch{storage.Database()};
        // The program commits to the threshold and the signers, and the manager refuses a policy
        // whose program does not match them.
        const uint256 program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
        EXPECT_TRUE(manager.AddMultisigPolicy(batch, program, policy));
        return program;
    }

    // Spends an output of each script.
    CMutableTransaction Spend(const std::vector<CScript>& scripts)
    {
        CMutableTransaction tx;
        tx.vout.emplace_back(1, GetScriptForP2QR(uint256{}));
        // Coins of an earlier call would otherwise stay, as the outpoints of every call start
        // again at index 0.
        coins.clear();
        for (const CScript& script : scripts) {
            // The size is read before the input is added, so the inputs spend indexes 0, 1, 2 and
            // so on of the zero hash. That keeps their keys in the map of coins distinct.
            tx.vin.emplace_back(COutPoint{uint256{}, static_cast<uint32_t>(tx.vin.size())});
            coins[tx.vin.back().prevout] = {CTxOut{1'000, script}, 1, false};
        }
        return tx;
    }
    // Gives an empty string for an input without an error, so it can be streamed into a failing
    // assertion for any input.
    std::string Error(int input) const { return errors.contains(input) ? errors.at(input).untranslated : ""; }

    // Has to stand before the manager, which is built from it: members are constructed in this
    // order and destroyed in the reverse.
    FakeWalletStorage storage;
    QuorvaneP2QRScriptPubKeyMan manager{storage};
    SpentCoins coins;
    InputErrors errors;
};

std::vector<std::vector<unsigned char>> Pushes(const CScript& script)
{
    std::vector<std::vector<unsigned char>> pushes;
    EXPECT_TRUE(ParseP2QRScriptPushes(script, pushes));
    return pushes;
}

} // namespace

TEST_F(P2QRKeys, OwnEveryFormOfTheirOutputs)
{
    const uint256 key = Import(1);
    const uint256 vault = Add(VaultOf({1, 2, 3}, 2));
    const uint256 foreign{"00000000000000000000000000000000000000000000000000000000000000aa"};
    // The key and the vault belong to the wallet, the third program to nobody in it. All three go
    // through the same scripts, so a script that is refused below is refused for owned programs
    // too.
    for (const uint256& program : {key, vault, foreign}) {
        const IsMineResult expected = program == foreign ? ISMINE_NO : ISMINE_SPENDABLE;
        EXPECT_EQ(manager.IsMine(GetScriptForP2QR(program)), expected);
        EXPECT_EQ(manager.IsMine(GetScriptForP2SHCarriedP2QR(program)), expected);
        EXPECT_EQ(manager.IsMine(GetScriptForP2QRTimeLock(program, {1, 0, 5})), expected);
        EXPECT_EQ(manager.IsMine(GetScriptForP2QRTimeLock(program, {1, 1, 1'700'000'000})), expected);
        // Here only the first value of the lock differs from one accepted above, 2 instead of 1,
        // and in the next line only the second, 2 instead of 0. Owning the program is not enough
        // if the lock has a form the manager does not accept.
        EXPECT_EQ(manager.IsMine(GetScriptForP2QRTimeLock(program, {2, 0, 5})), ISMINE_NO);
        EXPECT_EQ(manager.IsMine(GetScriptForP2QRTimeLock(program, {1, 2, 5})), ISMINE_NO);
    }
    // IsMine accepted eight scripts above, four for each of two programs, but the set holds four.
    // So the set is not the whole of what the wallet owns, and code that searches only the set
    // would miss outputs.
    EXPECT_EQ(manager.ScriptPubKeySet().size(), 4);
}

TEST_F(P2QRKeys, AreRefusedUnlessTheirPartsBelongTogether)
{
    P2QRKeyPair pair;
    ASSERT_TRUE(pair.SetFromSeed(SecureBytes(32, 1)));
    // Each bad record below differs from this one in a single part, so its refusal can be put down
    // to that part.
    const P2QRKeyRecord sound{pair.Seed(), pair.PubKey(), 5};
    P2QRKeyRecord short_seed = sound;
    short_seed.seed.pop_back();
    P2QRKeyRecord other_key = sound;
    other_key.pubkey[0] ^= 1;

    WalletBatch batch{storage.Database()};
    EXPECT_FALSE(manager.AddKey(batch, pair.Program(), short_seed));
    EXPECT_FALSE(manager.AddKey(batch, pair.Program(), other_key));
    // The record itself is sound but is filed under a program that its public key does not give.
    EXPECT_FALSE(manager.AddKey(batch, uint256{}, sound));
    EXPECT_FALSE(manager.LoadCryptedKey(pair.Program(), {{1}, 5, {1}}));
    EXPECT_TRUE(storage.Store().records.empty());
    // Accepted after four refusals for the same or another program, which shows that they left
    // nothing behind that stands in the way.
    EXPECT_TRUE(manager.AddKey(batch, pair.Program(), sound));

    P2QRSignerPolicy unsorted = VaultOf({1, 2}, 1);
    std::swap(unsorted.signer_programs[0], unsorted.signer_programs[1]);
    // The program is computed over the swapped order and so matches the policy. The order alone is
    // the reason for the refusal.
    EXPECT_FALSE(manager.AddMultisigPolicy(batch, ComputeP2QRSignerPolicyProgram(1, unsorted.signer_programs),
                                           unsorted));
    EXPECT_FALSE(manager.AddMultisigPolicy(batch, uint256{}, VaultOf({1, 2}, 1)));
}

TEST_F(P2QRKeys, CanBeAddedTwice)
{
    const uint256 key = Import(1);
    const uint256 vault = Add(VaultOf({1, 2}, 2));
    // The count of writes is taken after the first round. A second import or policy must succeed,
    // give the same program and write nothing.
    const int writes = storage.Store().writes;
    EXPECT_EQ(Import(1), key);
    EXPECT_EQ(Add(VaultOf({1, 2}, 2)), vault);
    EXPECT_EQ(storage.Store().writes, writes);
}

TEST_F(P2QRKeys, TakeThePlaceOfDamagedOnes)
{
    const auto [program, pubkey] = ImportEncrypted(1);
    // The bytes do not open under the master key, yet loading succeeds and takes the place of the
    // sound entry: a damaged seed comes to light only when it is decrypted.
    ASSERT_TRUE(manager.LoadCryptedKey(program, {pubkey, 1, std::vector<unsigned char>(48, 1)}));
    // With a sound entry this import would change nothing. With a damaged one it has to put the
    // seed in its place.
    Import(1);
    SecureBytes seed;
    EXPECT_TRUE(manager.GetSeed(program, seed));
    EXPECT_EQ(seed, SecureBytes(32, 1));

    // And of those whose master key the file has lost.
    ASSERT_TRUE(manager.LoadCryptedKey(program, {pubkey, 1, std::vector<unsigned char>(48, 1)}));
    // The wallet now counts as unencrypted while the manager still holds an encrypted entry that
    // no key can open. The import must replace it with a plain seed.
    storage.encrypted = false;
    storage.master_key.clear();
    Import(1);
    // Without this the seed read earlier could pass for the result of the next call.
    seed.clear();
    EXPECT_TRUE(manager.GetSeed(program, seed));
    EXPECT_EQ(seed, SecureBytes(32, 1));
}

TEST_F(P2QRKeys, AreForgottenWithTheirTransaction)
{
    uint256 program;
    {
        WalletBatch batch{storage.Database()};
        ASSERT_TRUE(batch.TxnBegin());
        ASSERT_TRUE(manager.ImportSeed(batch, SecureBytes(32, 1), program));
        // The manager knows the key before the transaction is committed, so an abort has to take
        // it out of the manager as well as out of the database.
        EXPECT_TRUE(manager.HasKeyRecord(program));
        ASSERT_TRUE(batch.TxnAbort());
    }
    EXPECT_FALSE(manager.HasKeyRecord(program));
    EXPECT_EQ(manager.IsMine(GetScriptForP2QR(program)), ISMINE_NO);

    // If the manager still remembered the key, this import would be skipped as a repetition and
    // the database would stay without it.
    EXPECT_EQ(Import(1), program);
    EXPECT_TRUE(WalletBatch{storage.Database()}.HasP2QRKeyRecord(program));
}

TEST_F(P2QRKeys, NeedAnUnlockedWallet)
{
    // Encrypted with an empty master key is how the fake storage shows a locked wallet.
    storage.encrypted = true;
    const auto address = manager.GetNewDestination(OutputType::P2QR);
    EXPECT_EQ(
        OutcomeErrorText(address).untranslated,
        "Error: Please enter the wallet passphrase with walletpassphrase first. Generating a new ZEMT P2QR "
        "address requires the wallet to be unlocked.");
    EXPECT_TRUE(storage.Store().records.empty());

    storage.master_key = MASTER_KEY;
    const uint256 program = Import(1);
    // HasP2QRKeyRecord asks for the plain record. With the wallet encrypted and unlocked the
    // import must not write one, though the seed can be read back.
    EXPECT_FALSE(WalletBatch{storage.Database()}.HasP2QRKeyRecord(program));
    SecureBytes seed;
    EXPECT_TRUE(manager.GetSeed(program, seed));
    EXPECT_EQ(seed, SecureBytes(32, 1));
    storage.master_key.clear();
    EXPECT_FALSE(manager.GetSeed(program, seed));
}

TEST_F(P2QRKeys, StayPlainWhenTheirEncryptionIsNotWritten)
{
    const uint256 first = Import(1);
    Import(2);
    {
        WalletBatch batch{storage.Database()};
        ASSERT_TRUE(batch.TxnBegin());
        // Makes a write fail while two keys are being encrypted. The batch then goes out of scope
        // with its transaction uncommitted, and the manager must not keep any key in encrypted
        // form that the database lacks.
        storage.Store().FailWrite(3);
        EXPECT_FALSE(manager.EncryptKeys(MASTER_KEY, batch));
    }
    EXPECT_FALSE(manager.HasCryptedKeys());
    SecureBytes seed;
    EXPECT_TRUE(manager.GetSeed(first, seed));

    WalletBatch batch{storage.Database()};
    // Works on the same keys after the failure. The second call is refused because the keys are
    // encrypted by then.
    EXPECT_TRUE(manager.EncryptKeys(MASTER_KEY, batch));
    EXPECT_FALSE(manager.EncryptKeys(MASTER_KEY, batch));
    EXPECT_TRUE(manager.CheckDecryptionKey(MASTER_KEY).any_opened);
    EXPECT_FALSE(manager.CheckDecryptionKey(SecureBytes(32, 8)).any_opened);
}

TEST_F(P2QRKeys, GetADamagedPublicKeyOrProgramBackWhenTheWalletIsUnlocked)
{
    const auto [program, pubkey] = ImportEncrypted(1);
    std::vector<unsigned char> damaged = pubkey;
    // One bit is changed and the length kept. Such a record loads, unlike the public key of a
    // single byte that was refused in an earlier test.
    damaged[1'000] ^= 1;
    // Seed 1 is the true one, from which the public key can be computed again. Seed 2 decrypts
    // properly but gives another program, so the entry cannot be mended and has to go.
    for (const unsigned char seed : {1, 2}) {
        std::vector<unsigned char> crypted_seed;
        ASSERT_TRUE(EncryptWithMasterKey(MASTER_KEY, SecureBytes(32, seed), program, crypted_seed));
        QuorvaneP2QRScriptPubKeyMan loaded{storage};
        ASSERT_TRUE(loaded.LoadCryptedKey(program, {damaged, 1, crypted_seed}));
        // Ownership goes by the program before any seed is decrypted, so coins are still seen as
        // the wallet's own while it is locked.
        EXPECT_EQ(loaded.IsMine(GetScriptForP2QR(program)), ISMINE_SPENDABLE);
        EXPECT_TRUE(loaded.MigratePlaintextSeeds(MASTER_KEY));
        // Else a backup of a lost seed could not be imported.
        EXPECT_EQ(loaded.HasKeyRecord(program), seed == 1);
        std::vector<unsigned char> mended;
        EXPECT_EQ(loaded.GetPubKeyForProgram(program, mended) && mended == pubkey, seed == 1);
    }

    std::vector<unsigned char> crypted_seed;
    ASSERT_TRUE(EncryptWithMasterKey(MASTER_KEY, SecureBytes(32, 1), program, crypted_seed));
    const uint256 other;
    QuorvaneP2QRScriptPubKeyMan loaded{storage};
    // Now the public key and the seed are sound and the program they are filed under is wrong. The
    // manager goes by the public key at once, and after the migration the entry stands under its
    // true program only.
    ASSERT_TRUE(loaded.LoadCryptedKey(other, {pubkey, 1, crypted_seed}));
    EXPECT_EQ(loaded.IsMine(GetScriptForP2QR(program)), ISMINE_SPENDABLE);
    EXPECT_TRUE(loaded.MigratePlaintextSeeds(MASTER_KEY));
    SecureBytes seed;
    EXPECT_TRUE(loaded.GetSeed(program, seed));
    EXPECT_FALSE(loaded.HasKeyRecord(other));
}

TEST_F(P2QRKeys, LeaveNoUnreadSeedInTheClear)
{
    Import(1);
    const uint256 unread;
    const SecureBytes seed(32, 77);
    WalletBatch batch{storage.Database()};
    // Written past the manager, which therefore does not know of it. Encrypting just the keys the
    // manager holds would leave this seed readable in the database.
    batch.WriteP2QRKeyRecord(unread, {seed, {}, 1});
    ASSERT_TRUE(manager.EncryptKeys(MASTER_KEY, batch));
    EXPECT_FALSE(batch.HasP2QRKeyRecord(unread));
    // Looks through the value of every record, so the seed is also found if it was moved
    // elsewhere. An empty range means that it does not occur.
    for (const auto& [key, value] : storage.Store().records)
        EXPECT_TRUE(std::ranges::search(value, seed).empty());
}

TEST_F(P2QRKeys, TellADamagedWalletFromAWrongPassphrase)
{
    storage.encrypted = true;
    storage.master_key = MASTER_KEY;
    std::vector<uint256> programs{Import(1), Import(2)};
    // The lower program is damaged first, so a check that walks the programs in order and gave up
    // at the first failure would be caught.
    std::sort(programs.begin(), programs.end());
    const auto damage = [&](const uint256& program) {
        std::vector<unsigned char> pubkey;
        EXPECT_TRUE(manager.GetPubKeyForProgram(program, pubkey));
        EXPECT_TRUE(manager.LoadCryptedKey(program, {pubkey, 1, std::vector<unsigned char>(48, 1)}));
    };
    damage(programs[0]);
    // One seed that opens proves the master key right, whatever the state of the others. With both
    // damaged nothing opens, and the list of unopened keys is what the caller has to go by.
    EXPECT_TRUE(manager.CheckDecryptionKey(MASTER_KEY).any_opened);
    damage(programs[1]);
    const KeyCheck check = manager.CheckDecryptionKey(MASTER_KEY);
    EXPECT_FALSE(check.any_opened);
    EXPECT_EQ(check.unopened.size(), 2);
}

TEST_F(P2QRKeys, AreEncryptedWhenTheWalletIsUnlocked)
{
    const uint256 plain = Import(1);
    storage.encrypted = true;
    storage.master_key = MASTER_KEY;
    const uint256 shadowed = Import(2);
    // This key now has a plain record beside its encrypted one. The migration has to remove it
    // although there is nothing left to encrypt.
    WalletBatch{storage.Database()}.WriteP2QRKeyRecord(shadowed, {SecureBytes(32, 2), {}, 1});

    // The commit fails after the work is done, so the manager must not have dropped the plain seed
    // in advance.
    storage.Store().refuse_commit = true;
    EXPECT_FALSE(manager.MigratePlaintextSeeds(MASTER_KEY));
    SecureBytes seed;
    EXPECT_TRUE(manager.GetSeed(plain, seed));

    storage.Store().refuse_commit = false;
    EXPECT_TRUE(manager.MigratePlaintextSeeds(MASTER_KEY));
    EXPECT_TRUE(manager.GetSeed(plain, seed));
    EXPECT_EQ(seed, SecureBytes(32, 1));
    WalletBatch batch{storage.Database()};
    EXPECT_FALSE(batch.HasP2QRKeyRecord(plain));
    EXPECT_FALSE(batch.HasP2QRKeyRecord(shadowed));

    // A repeated migration finds nothing to do, so it succeeds without a write.
    const int writes = storage.Store().writes;
    EXPECT_TRUE(manager.MigratePlaintextSeeds(MASTER_KEY));
    EXPECT_EQ(storage.Store().writes, writes);
}

TEST_F(P2QRKeys, SignEveryFormOfTheirOutputs)
{
    const uint256 key = Import(1);
    const CScript foreign = CScript{} << OP_1;
    CMutableTransaction tx{Spend({GetScriptForP2QR(key), GetScriptForP2SHCarriedP2QR(key),
                                  GetScriptForP2QRTimeLock(key, {1, 0, 5}), foreign})};
    // SIGHASH_NONE is refused for the same transaction that is signed with SIGHASH_ALL in the next
    // line.
    EXPECT_FALSE(manager.SignTx(tx, coins, SIGHASH_NONE, errors));
    ASSERT_TRUE(manager.SignTx(tx, coins, SIGHASH_ALL, errors)) << Error(0) << Error(1) << Error(2);
    EXPECT_EQ(tx.vin[0].scriptSig.size(), 7'225);
    // This is 35 bytes more than the bare form: one push byte and the 34 bytes of the script that
    // P2SH carries. The time lock adds nothing to the input.
    EXPECT_EQ(tx.vin[1].scriptSig.size(), 7'260);
    EXPECT_EQ(tx.vin[2].scriptSig.size(), 7'225);
    // A script of another kind is left alone and does not make the signing fail. A P2QR output
    // whose key is missing, as in the next part, does.
    EXPECT_TRUE(tx.vin[3].scriptSig.empty());

    tx = Spend({GetScriptForP2QR(uint256{})});
    EXPECT_FALSE(manager.SignTx(tx, coins, SIGHASH_ALL, errors));
    EXPECT_EQ(Error(0), "QUORVANE_P2QR private key not found");

    // With the spent coin unknown, signing fails without an error for the input, so callers cannot
    // take an empty map of errors for success.
    coins.clear();
    errors.clear();
    EXPECT_FALSE(manager.SignTx(tx, coins, SIGHASH_ALL, errors));
    EXPECT_TRUE(errors.empty());
}

TEST_F(P2QRKeys, SignForVaultsWithWhatTheWalletHolds)
{
    const P2QRSignerPolicy policy = VaultOf({1, 2, 3}, 2);
    const uint256 vault = Add(policy);
    // Sorting has hidden which seed byte belongs to an index, so each byte is turned into its
    // program and compared.
    const auto import_signer = [&](size_t index) {
        for (const unsigned char byte : {1, 2, 3}) {
            if (VaultOf({byte}, 1).signer_programs[0] == policy.signer_programs[index]) Import(byte);
        }
    };
    CMutableTransaction tx = Spend({GetScriptForP2QR(vault), GetScriptForP2SHCarriedP2QR(vault)});
    import_signer(0);
    EXPECT_FALSE(manager.SignTx(tx, coins, SIGHASH_DEFAULT, errors));
    EXPECT_EQ(Error(0), "QUORVANE_P2QR multisig private keys not found: have 1, need 2");

    // Indexes 0 and 2 are held and 1 is missing, so the signers cannot simply be counted from the
    // start.
    import_signer(2);
    errors.clear();
    ASSERT_TRUE(manager.SignTx(tx, coins, SIGHASH_DEFAULT, errors)) << Error(0) << Error(1);
    const auto pushes = Pushes(tx.vin[0].scriptSig);
    ASSERT_EQ(pushes.size(), 11);
    // These two pushes equal the indexes of the signers held, 0 and 2, and the last two equal the
    // threshold of 2 and the 3 signers. Index 0 comes as a byte, not as an empty push.
    EXPECT_EQ(pushes[2], std::vector<unsigned char>{0});
    EXPECT_EQ(pushes[3], std::vector<unsigned char>{2});
    EXPECT_EQ(pushes[9], std::vector<unsigned char>{2});
    EXPECT_EQ(pushes[10], std::vector<unsigned char>{3});
    // One push more than the bare form, for the script that P2SH carries.
    EXPECT_EQ(Pushes(tx.vin[1].scriptSig).size(), 12);
}

TEST_F(P2QRKeys, RefusePartiallySignedTransactions)
{
    const CScript own = GetScriptForP2QR(Import(1));
    Psbt psbt{Spend({own})};
    // The input does not yet say what it spends, so the manager has no P2QR output to refuse and
    // reports no error.
    EXPECT_EQ(manager.FillPsbt(psbt, {}, SIGHASH_ALL, true, true, nullptr, true), std::nullopt);
    psbt.inputs[0].witness_utxo = {1'000, own};
    EXPECT_EQ(manager.FillPsbt(psbt, {}, SIGHASH_ALL, true, true, nullptr, true),
              PsbtErrorCode::P2QR_UNSUPPORTED);
}
