/*
 * Drives a wallet's descriptor key manager through handing out addresses, signing, encryption,
 * reloading and range updates, on a fake storage whose writes and commits can be made to fail. The
 * fixture makes managers in two ways: generated from a fixed seed, or imported from a descriptor
 * text whose private keys are added before the pool is filled. Managers report their scripts to
 * the storage, and several tests compare that set, the record counts or the next index with
 * expected values. The storage also holds the master key, so taking it away is how a test locks
 * the wallet.
 */
#include "wallet/keys/descriptor_key_manager.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "psbt/psbt.h"
#include "psbt/psbt_signing.h"
#include "script/descriptor/descriptor.h"
#include "script/sighash.h"
#include "script/templates.h"
#include "test/support/fake_wallet_storage.h"
#include "test/unit/script/signing/known_keys.h"
#include "wallet/records/record_batch.h"

#include <gtest/gtest.h>

#include <set>
#include <stdexcept>

namespace wallet {

namespace {

// Small enough that a test can use up the pool, and the unit in which the expected counts are
// written.
constexpr int KEYPOOL_SIZE = 10;

// Two sets of scripts hash with keys of their own and cannot be compared.
std::set<CScript> Sorted(const ScriptSet& scripts) { return {scripts.begin(), scripts.end()}; }

ExtKey KnownMasterKey()
{
    ExtKey key;
    key.InitFromSeed(ParseHexBytes("000102030405060708090a0b0c0d0e0f"));
    return key;
}

class DescriptorKeyManager : public testing::Test
{
protected:
    // The chain must be chosen before a key is turned into text or parsed from it, since the
    // encoding differs between chains.
    DescriptorKeyManager() { SelectChainParams(ChainType::REGTEST); }

    std::unique_ptr<DescriptorScriptPubKeyMan> NewManager(OutputType type = OutputType::BECH32)
    {
        return NewManager(m_storage, type);
    }

    // Takes the storage as an argument so that a test can set up a second wallet. The seed is
    // fixed, so two managers of the same type hand out the same addresses in the same order.
    static std::unique_ptr<DescriptorScriptPubKeyMan> NewManager(WalletStorage& storage, OutputType type)
    {
        auto manager = std::make_unique<DescriptorScriptPubKeyMan>(storage, KEYPOOL_SIZE);
        EXPECT_TRUE(RunWithinTxn(storage.Database(), "test", [&](WalletBatch& batch) {
            return manager->SetupDescriptorGeneration(batch, KnownMasterKey(), type, false);
        }));
        return manager;
    }

    // The text's "$" is the extended private key of BIP32's first test seed, without a path.
    WalletDescriptor Parse(std::string text, int32_t start, int32_t end)
    {
        // The text must contain a "$": without one, find gives npos and replace throws.
        text.replace(text.find('$'), 1, ExtKeyToString(KnownMasterKey()));
        std::string error;
        auto descriptors = ParseDescriptorString(text, m_secrets, error);
        EXPECT_EQ(descriptors.size(), 1) << error;
        // The start is given twice: as the beginning of the range and as the next index to hand
        // out.
        return {std::move(descriptors.at(0)), 1'700'000'000, start, end, start};
    }

    std::unique_ptr<DescriptorScriptPubKeyMan> Import(const std::string& text, int32_t start, int32_t end)
    {
        auto manager =
            std::make_unique<DescriptorScriptPubKeyMan>(m_storage, Parse(text, start, end), KEYPOOL_SIZE);
        for (const auto& [id, key] : m_secrets.key_map) manager->AddDescriptorKey(key, key.ComputePubKey());
        EXPECT_TRUE(manager->RefillKeyPool());
        return manager;
    }

    // As from its file.
    std::unique_ptr<DescriptorScriptPubKeyMan> Reload(const DescriptorScriptPubKeyMan& manager)
    {
        WalletDescriptor descriptor = manager.CopyWalletDescriptor();
        // The new manager is built with an empty cache and gets the old one afterwards. No private
        // key is added to it, so the scripts behind hardened steps can come from the cache alone.
        DescriptorXpubCache cache = std::exchange(descriptor.cache, {});
        auto loaded = std::make_unique<DescriptorScriptPubKeyMan>(m_storage, descriptor, KEYPOOL_SIZE);
        loaded->LoadCache(std::move(cache));
        return loaded;
    }

    void Encrypt(DescriptorScriptPubKeyMan& manager)
    {
        // The master key stays in the storage afterwards, so the wallet ends up encrypted but
        // unlocked. The encrypted flag is set last, and a failed transaction leaves the function
        // before that.
        m_storage.master_key = SecureBytes(32, 1);
        ASSERT_TRUE(RunWithinTxn(m_storage.Database(), "test", [&](WalletBatch& batch) {
            return manager.EncryptKeys(m_storage.master_key, batch);
        }));
        m_storage.encrypted = true;
    }

    size_t CountRecords(std::string_view type)
    {
        DataStream prefix;
        // The type's name is serialized in the same way as at the beginning of a record's key, so
        // the cursor stops at records of this type.
        prefix << std::string{type};
        const auto cursor = m_storage.Database().NewBatch()->GetNewCursorForPrefix(prefix);
        size_t count = 0;
        // Both streams are replaced by empty ones after each record, so that nothing of the last
        // record is left when the next is read.
        for (DataStream key, value; cursor->Next(key, value) == CursorStatus::Found; key = {}, value = {})
            ++count;
        return count;
    }

    const SigningContext m_context;
    FakeWalletStorage m_storage;
    FlatSigningProvider m_secrets;
};

// A payment of the coin that the address has, and that coin.
struct Payment {
    explicit Payment(const TxDestination& address) : tx{KnownPayment(0)}
    {
        // The coin is filed under the outpoint that the first input spends, which is where signing
        // looks for its amount and script.
        coins[tx.vin[0].prevout].out = CTxOut{100'000'000, ScriptForDestination(address)};
    }

    CMutableTransaction tx;
    SpentCoins coins;
};

} // namespace

// Twice the pool's size is requested, 20 addresses from a pool of 10, so the pool has to be
// refilled on the way.
TEST_F(DescriptorKeyManager, HandsOutEachAddressOnce)
{
    const auto manager = NewManager();
    // The setup alone fills the pool: ten scripts are known to the storage before an address is
    // requested.
    EXPECT_EQ(m_storage.scripts.size(), KEYPOOL_SIZE);
    std::set<TxDestination> addresses;
    for (int i = 0; i < 2 * KEYPOOL_SIZE; ++i) {
        const auto address = manager->GetNewDestination(OutputType::BECH32);
        ASSERT_TRUE(address);
        EXPECT_TRUE(addresses.insert(*address).second);
        EXPECT_TRUE(m_storage.scripts.contains(ScriptForDestination(*address)));
    }
    // A manager serves the one address type of its descriptor and throws for another.
    EXPECT_THROW(manager->GetNewDestination(OutputType::LEGACY), std::runtime_error);
    EXPECT_EQ(manager->CopyWalletDescriptor().next_index, 2 * KEYPOOL_SIZE);
    // The scripts that a reloaded manager takes from the cache must be the ones reported to the
    // storage so far.
    EXPECT_EQ(Sorted(Reload(*manager)->ScriptPubKeySet()), Sorted(m_storage.scripts));

    int64_t index;
    KeyPoolEntry entry;
    const auto lent = manager->ReserveDestination(OutputType::BECH32, false, index, entry);
    // Indices 0 to 19 are gone, so the reserved address has index 20. Returning it steps the next
    // index back, and the following request gets the same address again.
    EXPECT_EQ(index, 2 * KEYPOOL_SIZE);
    manager->ReturnReservedDestination(index, false, *lent);
    EXPECT_EQ(*manager->GetNewDestination(OutputType::BECH32), *lent);
}

TEST_F(DescriptorKeyManager, GivesNoAddressThatIsNotStored)
{
    const auto manager = NewManager();
    // The two failures differ: here the writes succeed but the commit does not, while FailWrite(1)
    // below lets the first write itself fail. Neither may use up an index, so the third request
    // gets index 0 and leaves the next index at 1.
    m_storage.Store().refuse_commit = true;
    EXPECT_FALSE(manager->GetNewDestination(OutputType::BECH32));
    m_storage.Store().refuse_commit = false;
    m_storage.Store().FailWrite(1);
    EXPECT_FALSE(manager->GetNewDestination(OutputType::BECH32));
    EXPECT_TRUE(manager->GetNewDestination(OutputType::BECH32));
    EXPECT_EQ(manager->CopyWalletDescriptor().next_index, 1);
}

// Every script of this one needs a cache record of its own, without which the wallet would not load again.
TEST_F(DescriptorKeyManager, WritesAfterALostTransactionWhatThatShouldHaveWritten)
{
    const auto manager = Import("wpkh($/*h)", 0, 0);
    // Ten hardened scripts, ten cache records.
    ASSERT_EQ(CountRecords(record_type::DESCRIPTOR_CACHE), KEYPOOL_SIZE);
    m_storage.Store().refuse_commit = true;
    // The new scripts are derived, but their ten cache records are lost with the commit.
    EXPECT_THROW(manager->RefillKeyPool(2 * KEYPOOL_SIZE), std::runtime_error);
    m_storage.Store().refuse_commit = false;
    // Although no size is given, this call must write what is still owed: records and pool both
    // end at 20, not at 10.
    EXPECT_TRUE(manager->RefillKeyPool());
    EXPECT_EQ(CountRecords(record_type::DESCRIPTOR_CACHE), 2 * KEYPOOL_SIZE);
    EXPECT_EQ(manager->KeyPoolSize(), 2 * KEYPOOL_SIZE);
}

TEST_F(DescriptorKeyManager, AKeyOfALostTransactionIsWrittenTheNextTime)
{
    const auto manager = Import("wpkh($/*)", 0, 0);
    const CKey key = KnownKey(1);
    m_storage.Store().refuse_commit = true;
    const auto add = [&](WalletBatch& batch) {
        // The manager may not count the key as held while its transaction can still fail, or the
        // second attempt would skip the write.
        return manager->AddDescriptorKeyWithDB(batch, key, key.ComputePubKey());
    };
    EXPECT_FALSE(RunWithinTxn(m_storage.Database(), "test", add));
    m_storage.Store().refuse_commit = false;
    EXPECT_TRUE(RunWithinTxn(m_storage.Database(), "test", add));
    // The descriptor's own key and the added one.
    EXPECT_EQ(CountRecords(record_type::DESCRIPTOR_KEY), 2);
    // The next write is set to fail, so success shows that no write was attempted.
    m_storage.Store().FailWrite(1);
    EXPECT_TRUE(RunWithinTxn(m_storage.Database(), "test", add)) << "a key that is held is not written again";
}

TEST_F(DescriptorKeyManager, OwnsTheSameScriptsAfterARestart)
{
    // The cases cover a range that does not begin at 0, hardened steps that need the cache, and
    // descriptors without a range, which have the single index 0.
    for (const auto& [text, start, end] : {std::tuple{"wpkh($/*)", 100, 201},
                                           {"tr($/0h/*h)", 5, 7},
                                           {"pkh($/7)", 0, 1},
                                           {"combo($/7)", 0, 1}}) {
        m_storage.scripts.clear();
        const auto manager = Import(text, start, end);
        // Emptying the storage's set here means that whatever it holds after the reload was
        // reported by the reloaded manager.
        const std::set<CScript> scripts = Sorted(std::exchange(m_storage.scripts, {}));
        // A lower bound, because combo() gives several scripts for one index. The first case must
        // give at least 201 - 100 = 101.
        EXPECT_GE(scripts.size(), end - start);
        // The manager is dropped at once; what counts is what it reported to the storage while
        // loading.
        Reload(*manager);
        EXPECT_EQ(Sorted(m_storage.scripts), scripts) << text;
    }
}

TEST_F(DescriptorKeyManager, CountsAddressesBeforeAUsedOneAsUsed)
{
    const auto manager = NewManager();
    // Another copy of the wallet gave the sixth address away.
    FakeWalletStorage other_storage;
    // The same seed in another storage, so its addresses equal those of the first manager index by
    // index.
    const auto copy = NewManager(other_storage, OutputType::BECH32);
    std::vector<TxDestination> addresses;
    for (int i = 0; i < 6; ++i) addresses.push_back(*copy->GetNewDestination(OutputType::BECH32));
    for (int i = 0; i < 3; ++i) manager->GetNewDestination(OutputType::BECH32);

    WalletBatch batch{m_storage.Database()};
    // A script that is not the manager's marks nothing.
    EXPECT_TRUE(manager->MarkUnusedAddresses(batch, CScript{}).empty());
    const auto used = manager->MarkUnusedAddresses(batch, ScriptForDestination(addresses[5]));
    // Three addresses were handed out, indices 0 to 2. Seeing index 5 in use takes 3, 4 and 5 out
    // together, which moves the next index to 6.
    ASSERT_EQ(used.size(), 3);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(used[i].destination, addresses[3 + i]);
    EXPECT_EQ(manager->CopyWalletDescriptor().next_index, 6);
    // Marking also refills the pool, so ten unused addresses lie ahead again.
    EXPECT_EQ(manager->KeyPoolSize(), KEYPOOL_SIZE);
    // Index 5 now lies below the next index, so a second sighting changes nothing.
    EXPECT_TRUE(manager->MarkUnusedAddresses(batch, ScriptForDestination(addresses[5])).empty());
}

TEST_F(DescriptorKeyManager, SignsForItsCoins)
{
    for (const OutputType type :
         {OutputType::LEGACY, OutputType::P2SH_SEGWIT, OutputType::BECH32, OutputType::BECH32M}) {
        const auto manager = NewManager(type);
        const TxDestination address = *manager->GetNewDestination(type);
        Payment payment{address};
        InputErrors errors;
        // SIGHASH_DEFAULT is passed for the older types too, so the manager has to cope with it
        // outside taproot.
        EXPECT_TRUE(manager->SignTx(payment.tx, payment.coins, SIGHASH_DEFAULT, errors))
            << OutputTypeToString(type);

        const auto metadata = manager->MetadataFor(address);
        ASSERT_TRUE(metadata);
        // The fingerprint belongs to the master key of the fixed seed. The five steps of the path
        // are purpose, coin type, account, branch and index.
        EXPECT_EQ(BytesToHex(metadata->origin.fingerprint), "3442193e");
        EXPECT_EQ(metadata->origin.path.size(), 5);
        const auto provider = manager->SolvingProviderFor(ScriptForDestination(address));
        CKey key;
        // The provider for solving knows public keys and scripts but must not give out a private
        // key.
        EXPECT_FALSE(provider->GetKey(KeyIdForDestination(*provider, address), key));
    }
}

TEST_F(DescriptorKeyManager, FillsAPsbtStepByStep)
{
    const auto manager = NewManager();
    const Payment payment{*manager->GetNewDestination(OutputType::BECH32)};
    Psbt psbt{payment.tx};
    psbt.inputs[0].witness_utxo = payment.coins.begin()->second.out;
    psbt.tx->vout[0].scriptPubKey = ScriptForDestination(*manager->GetNewDestination(OutputType::BECH32));
    // Computed after the output was changed, since signature hashes cover the outputs and values
    // from before would no longer fit.
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);

    int count = 0;
    // FillPsbt returns an error or nothing, so false means success. With signing and derivations
    // both off it still counts the input as one that it can sign.
    EXPECT_FALSE(manager->FillPsbt(psbt, txdata, SIGHASH_ALL, false, false, &count, true));
    EXPECT_EQ(count, 1);
    EXPECT_TRUE(psbt.inputs[0].bip32_derivs.empty());
    EXPECT_FALSE(manager->FillPsbt(psbt, txdata, SIGHASH_ALL, false, true, &count, true));
    // Input and output both pay to this wallet, so each gets the key path of its own address.
    EXPECT_EQ(psbt.inputs[0].bip32_derivs.size(), 1);
    EXPECT_EQ(psbt.outputs[0].bip32_derivs.size(), 1);
    EXPECT_TRUE(psbt.inputs[0].partial_signatures.empty());

    // A hash type stated in the input must agree with the requested one. NONE against ALL is
    // refused, while DEFAULT, used next, accepts the ALL that the input states.
    psbt.inputs[0].sighash = SIGHASH_NONE;
    EXPECT_EQ(manager->FillPsbt(psbt, txdata, SIGHASH_ALL, true, true, &count, true),
              PsbtErrorCode::SIGHASH_MISMATCH);
    psbt.inputs[0].sighash = SIGHASH_ALL;
    count = 0;
    // Without finalizing, the signature is kept as a partial one and the input is not counted.
    EXPECT_FALSE(manager->FillPsbt(psbt, txdata, SIGHASH_DEFAULT, true, true, &count, false));
    EXPECT_EQ(psbt.inputs[0].partial_signatures.size(), 1);
    EXPECT_EQ(count, 0);
    // The last step turns the input into its final form, and it is counted now.
    EXPECT_FALSE(manager->FillPsbt(psbt, txdata, SIGHASH_ALL, true, true, &count, true));
    EXPECT_TRUE(psbt.inputs[0].HasFinalScripts());
    EXPECT_EQ(count, 1);
}

// The script is not the wallet's, but one of its keys is.
TEST_F(DescriptorKeyManager, SignsAPsbtForItsKeyInAForeignScript)
{
    const auto manager = NewManager();
    const TxDestination own = *manager->GetNewDestination(OutputType::BECH32);
    const auto provider = manager->SolvingProviderFor(ScriptForDestination(own));
    CPubKey pubkey;
    // The public key is taken from the solving provider, because the address itself contains just
    // its hash.
    ASSERT_TRUE(provider->LookupPubKey(KeyIdForDestination(*provider, own), pubkey));
    // One signature of two possible keys is enough, so the wallet's key can complete the input
    // alone.
    const CScript script = MultisigScript(1, {KnownPubKey(1), pubkey});

    Payment payment{WitnessV0ScriptHash{script}};
    Psbt psbt{payment.tx};
    psbt.inputs[0].witness_utxo = payment.coins.begin()->second.out;
    psbt.inputs[0].witness_script = script;
    // The entry is made with an empty origin. Naming the public key is enough for the manager to
    // find its private key, as the script itself is unknown to it.
    psbt.inputs[0].bip32_derivs[pubkey];
    EXPECT_FALSE(manager->FillPsbt(psbt, PsbtPrecomputeTxData(psbt), SIGHASH_ALL, true, true, nullptr, true));
    EXPECT_TRUE(psbt.inputs[0].HasFinalScripts());
}

TEST_F(DescriptorKeyManager, SignsMessagesWithPubKeyHashAddresses)
{
    const auto manager = NewManager(OutputType::LEGACY);
    const TxDestination address = *manager->GetNewDestination(OutputType::LEGACY);
    std::string signature;
    ASSERT_EQ(manager->SignMessageText("text", std::get<PKHash>(address), signature),
              MessageSigningResult::Ok);
    EXPECT_EQ(VerifySignedMessage(DestinationToAddress(address), signature, "text"),
              MessageVerifyOutcome::Ok);
    // A key hash outside the descriptor gives an error code, not an exception.
    EXPECT_EQ(manager->SignMessageText("text", PKHash{KnownPubKey(1)}, signature),
              MessageSigningResult::PrivateKeyNotAvailable);
}

TEST_F(DescriptorKeyManager, AnEncryptedOneNeedsTheMasterKeyToSign)
{
    const auto manager = NewManager();
    // While the keys are plain there is nothing to open, so even the key that is used later counts
    // as not fitting.
    EXPECT_FALSE(manager->CheckDecryptionKey(SecureBytes(32, 1)).any_opened);
    Encrypt(*manager);
    // The encrypted record replaces the plain one, so no readable copy of the key is left among
    // the records.
    EXPECT_EQ(CountRecords(record_type::DESCRIPTOR_KEY), 0);
    EXPECT_EQ(CountRecords(record_type::DESCRIPTOR_CRYPTED_KEY), 1);
    EXPECT_TRUE(manager->CheckDecryptionKey(m_storage.master_key).any_opened);
    EXPECT_FALSE(manager->CheckDecryptionKey(SecureBytes(32, 2)).any_opened);

    Payment payment{*manager->GetNewDestination(OutputType::BECH32)};
    InputErrors errors;
    // Takes the master key out of the storage, which locks the wallet, and keeps it for unlocking
    // below.
    const SecureBytes master_key = std::exchange(m_storage.master_key, {});
    EXPECT_FALSE(manager->SignTx(payment.tx, payment.coins, SIGHASH_ALL, errors));
    EXPECT_TRUE(manager->GetNewDestination(OutputType::BECH32)) << "addresses need no private key";
    m_storage.master_key = master_key;
    EXPECT_TRUE(manager->SignTx(payment.tx, payment.coins, SIGHASH_ALL, errors));
}

TEST_F(DescriptorKeyManager, StaysPlainWhenAnEncryptedKeyIsNotWritten)
{
    const auto manager = Import("wsh(multi(1,$/0/*,cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA,"
                                "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87K7XCyj5v))",
                                0, 0);
    // The seed's key and the two written in the text.
    ASSERT_EQ(manager->GetKeys().size(), 3);
    WalletBatch batch{m_storage.Database()};
    ASSERT_TRUE(batch.TxnBegin());
    // Each key takes two writes: the encrypted one comes, the plain one goes.
    m_storage.Store().FailWrite(5);
    EXPECT_FALSE(manager->EncryptKeys(SecureBytes(32, 1), batch));
    // The batch was opened by hand for this: the abort takes back the four writes that succeeded.
    EXPECT_TRUE(batch.TxnAbort());
    EXPECT_EQ(manager->GetKeys().size(), 3);
    EXPECT_FALSE(manager->HasCryptedKeys());
}

TEST_F(DescriptorKeyManager, NoticesKeysThatDoNotDecryptWithTheOthers)
{
    const auto manager = NewManager();
    Encrypt(*manager);
    const CPubKey pubkey = KnownPubKey(1);
    // 48 bytes is the right length for an encrypted 32-byte secret, but these do not decrypt to
    // the key. Loading accepts them, and the trouble is noticed when a master key is tried.
    manager->LoadCryptedKey(pubkey.ComputeKeyId(), pubkey, std::vector<unsigned char>(48));
    const KeyCheck check = manager->CheckDecryptionKey(m_storage.master_key);
    // One key that opens is enough to accept the master key; the other is reported by its public
    // key and left out of GetKeys.
    EXPECT_TRUE(check.any_opened);
    EXPECT_EQ(check.unopened, std::vector{"of " + BytesToHex(pubkey)});
    EXPECT_EQ(manager->GetKeys().size(), 1);
}

TEST_F(DescriptorKeyManager, ALockedOneCannotPassHardenedSteps)
{
    const auto manager = Import("wpkh($/*h)", 0, 0);
    Encrypt(*manager);
    m_storage.master_key.clear();
    // The ten pooled scripts were derived before the lock and can be handed out without a key. The
    // eleventh needs a hardened step and so the private key.
    for (int i = 0; i < KEYPOOL_SIZE; ++i) EXPECT_TRUE(manager->GetNewDestination(OutputType::BECH32));
    EXPECT_EQ(OutcomeErrorText(manager->GetNewDestination(OutputType::BECH32)).untranslated,
              "Error: Keypool ran out, please call keypoolrefill first");
    EXPECT_FALSE(manager->RefillKeyPool());
    // The same bytes that Encrypt used. With them the pool can be refilled on demand.
    m_storage.master_key = SecureBytes(32, 1);
    EXPECT_TRUE(manager->GetNewDestination(OutputType::BECH32));
}

TEST_F(DescriptorKeyManager, AnUpdateOnlyWidensTheRange)
{
    // The end is exclusive, so this range is shown as [0,999] in the errors.
    const auto manager = Import("wpkh($/*)", 0, 1000);
    const struct {
        int32_t start;
        int32_t end;
        std::string error;
    } CASES[]{
        {0, 999, "new range must include current range = [0,999]"},
        {5, 2000, "new range must include current range = [0,999]"},
        {0, 1000, ""},
        {0, 1010, ""},
    };
    // An end of 999 would drop index 999, and a start of 5 would drop 0 to 4. An equal range
    // counts as including the old one.
    for (const auto& [start, end, expected] : CASES) {
        std::string error;
        EXPECT_EQ(manager->CheckDescriptorUpdate(Parse("wpkh($/*)", start, end), error), expected.empty());
        EXPECT_EQ(error, expected);
    }
    std::string error;
    // The range is unchanged here, so the refusal comes from the different descriptor alone.
    EXPECT_FALSE(manager->CheckDescriptorUpdate(Parse("pkh($/*)", 0, 1000), error));
    EXPECT_EQ(error, "can only update matching descriptor");

    manager->UpdateWalletDescriptor(Parse("wpkh($/*)", 0, 1010));
    EXPECT_TRUE(manager->RefillKeyPool());
    // Index 0 is still the next one and 1010 scripts lie ahead of it, far more than the pool's
    // ten, so the refill goes exactly to the new end.
    EXPECT_EQ(manager->ScriptPubKeySet().size(), 1010);
    // The update enforces the rule itself, even when the check before it is left out.
    EXPECT_THROW(manager->UpdateWalletDescriptor(Parse("wpkh($/*)", 0, 1000)), std::runtime_error);
}

} // namespace wallet
