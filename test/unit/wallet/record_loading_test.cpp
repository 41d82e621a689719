/*
 * Writes wallet records byte by byte into a store in memory, loads them into a fresh wallet and
 * checks the status, what the wallet then knows and what the load changed in the store. Records
 * come either from Put, which takes raw hex and so can express damage, or from WalletBatch, which
 * writes sound ones that a test then alters. The fixture's database and the one inside each loaded
 * wallet share a single store, so a second Load sees the repairs of the first. Tests that run
 * through cases reset the records for each of them.
 */
#include "wallet/record_loading.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "kernel/chain_selection.h"
#include "script/templates.h"
#include "serialize/hash.h"
#include "test/support/fake_chain.h"
#include "test/support/memory_wallet_database.h"
#include "util/hex.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/records/wallet_descriptor.h"
#include "wallet/wallet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

using namespace wallet;

namespace {

const uint256 ID{"00000000000000000000000000000000000000000000000000000000000000aa"};
// Hex for 32 zero bytes, the length of a hash or checksum.
const std::string ZEROS(64, '0');

// Writes the records of a file, and loads them into a new wallet as often as a test asks.
class RecordLoading : public testing::Test
{
protected:
    RecordLoading()
    {
        SelectChainParams(ChainType::REGTEST);
        secret = CKey::GenerateRandom();
        pubkey = secret.ComputePubKey();
    }

    // The key after its type, and the value.
    void Put(std::string_view type, const std::string& key_hex, const std::string& value_hex)
    {
        DataStream key;
        key << type;
        // Written without a length, so the hex has to bring its own where the format has one.
        // Equal keys overwrite each other; a duplicate therefore needs a key that differs in its
        // bytes, as "01000000" and "0100000000" do, which both begin with the id 1.
        key.write(ParseHexBytes(key_hex));
        store->records[{key.begin(), key.end()}] = ParseHexBytes(value_hex);
    }
    // Gives the fields as the wallet serializes them, one after the other: a 32-bit 1 becomes
    // "01000000", and a public key gets its length in front, unlike with BytesToHex.
    template <typename... Fields>
    static std::string Hex(const Fields&... fields)
    {
        DataStream stream;
        (stream << ... << fields);
        return BytesToHex(stream);
    }

    WalletDescriptor OneKeyDescriptor() const
    {
        FlatSigningProvider keys;
        std::string error;
        // The descriptor text wants the bare key, without the length that Hex would add. A single
        // key has one position, hence the range from 0 to 1 with 0 as the next.
        auto parsed = ParseDescriptorString("wpkh(" + BytesToHex(pubkey) + ")", keys, error);
        return {std::move(parsed.at(0)), /*creation_time=*/1'000, 0, 1, 0};
    }
    static std::shared_ptr<CMutableTransaction> MakePayment()
    {
        // Nothing in it is random, so each call gives the same transaction and the same hash. The
        // tests rely on this when they take the record's key from one call and its content from
        // another.
        auto tx = std::make_shared<CMutableTransaction>();
        tx->vin.emplace_back(COutPoint{ID, 0});
        tx->vout.emplace_back(CTxOut{5, CScript{}});
        return tx;
    }

    WalletLoadStatus Load()
    {
        // Every call replaces the wallet, so pointers and locks taken from the previous one must
        // be gone by then. There is no chain, and the new database works on the same store.
        loaded = std::make_shared<CWallet>(nullptr, "", std::make_unique<MemoryDatabase>(store));
        WalletBatch batch{loaded->Database()};
        return LoadWalletRecords(*loaded, batch);
    }

    const SigningContext signing;
    // Has to stand before the database, which is initialised from it.
    std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>();
    MemoryDatabase database{store};
    CKey secret;
    CPubKey pubkey;
    std::shared_ptr<CWallet> loaded;
};

TEST_F(RecordLoading, AnEmptyFileGetsTheProgramsVersion)
{
    EXPECT_EQ(Load(), WalletLoadStatus::OK);
    EXPECT_EQ(store->records.size(), 1U);
    // The number of records alone would not show that a record was written again with the same
    // content.
    const int writes = store->writes;
    EXPECT_EQ(Load(), WalletLoadStatus::OK);
    EXPECT_EQ(store->writes, writes);
}

// Each record alone in a wallet with descriptors, or beside another one of its type.
TEST_F(RecordLoading, ADamagedRecordTellsHowBadItIs)
{
    const std::string id = Hex(ID);
    const std::string key = Hex(pubkey);
    const std::string tx = Hex(WithParams(WITH_WITNESS, *MakePayment()));
    // What follows the transaction in its record. Without it the record is the one that is cut
    // short.
    const std::string tx_rest = ZEROS + "00"
                                        "00000000"
                                        "00"
                                        "00"
                                        "00"
                                        "00000000"
                                        "00000000"
                                        "00"
                                        "00";
    const std::string txid = Hex(MakePayment()->GetHash());
    WalletDescriptor lost_position = OneKeyDescriptor();
    // Far beyond the end of the range, which is 1. The id stays that of the plain descriptor,
    // since the position is not part of it; the same holds for the range below.
    lost_position.next_index = 1 << 30;
    WalletDescriptor endless_range = OneKeyDescriptor();
    endless_range.range_end = std::numeric_limits<int32_t>::max();
    const std::string descriptor_id = Hex(lost_position.id);
    CMasterKey endless_work;
    endless_work.derive_iterations = std::numeric_limits<uint32_t>::max();
    const std::string bad_crypted_seed = "0101"
                                         "0000000000000000"
                                         "0105" +
                                         ZEROS;
    using enum WalletLoadStatus;
    struct Record {
        std::string type, key, value;
    };
    const Record descriptor{"walletdescriptor", descriptor_id, Hex(OneKeyDescriptor())};
    // Where a case has two damaged or foreign records, it settles which status wins: a legacy
    // record outranks a damaged seed, and an unknown descriptor outranks a damaged master key.
    // Among the flags, an unknown bit 36 stops the load while bit 20 is passed over, and four
    // bytes in place of eight are not taken for flags at all.
    const struct {
        std::string what;
        std::vector<Record> records;
        WalletLoadStatus status;
    } CASES[] = {
        {"a version that is too new", {{"minversion", "", Hex(LATEST_WALLET_VERSION + 1)}}, NEWER_VERSION},
        {"the latest version", {{"minversion", "", Hex(LATEST_WALLET_VERSION)}}, OK},
        {"an unknown flag that matters", {{"flags", "", Hex(1ULL << 36)}}, NEWER_VERSION},
        {"an unknown flag that does not", {{"flags", "", Hex(WALLET_FLAG_DESCRIPTORS | 1 << 20)}}, OK},
        {"flags cut short", {{"flags", "", "ffffffff"}}, OK},
        {"an external signer", {{"flags", "", Hex(WALLET_FLAG_EXTERNAL_SIGNER)}}, SIGNER_SUPPORT_MISSING},
        {"a legacy record", {{"pool", "", ""}}, LEGACY_IN_DESCRIPTOR_WALLET},
        {"a legacy record beside a damaged seed",
         {{"pool", "", ""}, {"cquorvanep2qrkey", id, bad_crypted_seed}},
         LEGACY_IN_DESCRIPTOR_WALLET},
        {"a damaged seed", {{"cquorvanep2qrkey", id, bad_crypted_seed}}, PARTIAL_READ},
        {"a seed of another size",
         {{"quorvanep2qrkey", id,
           "0101"
           "0101"
           "0000000000000000"}},
         PARTIAL_READ},
        {"a seed cut short", {{"quorvanep2qrkey", id, "20"}}, PARTIAL_READ},
        {"a vault for nobody", {{"quorvanep2qrmultisig", id, "000000"}}, PARTIAL_READ},
        {"an unknown descriptor",
         {{"walletdescriptor", id, Hex(std::string{"new()"}, int64_t{0}, uint64_t{0}, 0)}},
         UNRECOGNIZED_DESCRIPTOR},
        {"an unknown descriptor beside a damaged key",
         {{"walletdescriptor", id, ""}, {"mkey", "", ""}},
         UNRECOGNIZED_DESCRIPTOR},
        {"a descriptor under another id", {{"walletdescriptor", id, Hex(OneKeyDescriptor())}}, CORRUPTED},
        {"a next address beyond the range",
         {{"walletdescriptor", descriptor_id, Hex(lost_position)}},
         CORRUPTED},
        {"more addresses than anyone derives",
         {{"walletdescriptor", descriptor_id, Hex(endless_range)}},
         CORRUPTED},
        {"a damaged key in a descriptor's cache",
         {descriptor, {"walletdescriptorcache", descriptor_id + "00000000", "4a" + std::string(2 * 74, '0')}},
         OK},
        {"a descriptor's key with another hash",
         {descriptor, {"walletdescriptorkey", descriptor_id + key, Hex(secret.ExportDer()) + ZEROS}},
         OK},
        {"another key than the descriptor's",
         {descriptor,
          {"walletdescriptorkey", descriptor_id + key, Hex(CKey::GenerateRandom().ExportDer()) + ZEROS}},
         PARTIAL_READ},
        {"an encrypted key for nobody",
         {descriptor, {"walletdescriptorckey", descriptor_id + "0105", "00"}},
         PARTIAL_READ},
        {"another transaction than the key says", {{"tx", id, tx + tx_rest}}, RESCAN_NEEDED},
        {"a transaction cut short", {{"tx", txid, tx}}, RESCAN_NEEDED},
        {"a transaction twice", {{"tx", txid, tx + tx_rest}, {"tx", txid + "00", tx + tx_rest}}, CORRUPTED},
        {"a position cut short", {{"orderposnext", "", "01"}}, PARTIAL_READ},
        {"an active manager that is not there", {{"activeexternalspk", "02", id}}, PARTIAL_READ},
        {"an active manager for no known type", {{"activeexternalspk", "07", id}}, CORRUPTED},
        {"a passphrase that takes hours", {{"mkey", "01000000", Hex(endless_work)}}, CORRUPTED},
        {"a master key twice",
         {{"mkey", "01000000", Hex(CMasterKey{})}, {"mkey", "0100000000", Hex(CMasterKey{})}},
         CORRUPTED},
    };
    for (const auto& [what, records, status] : CASES) {
        store->records.clear();
        // Makes it a descriptor wallet. A case with a flags record of its own overwrites this one,
        // as both have the same key.
        Put("flags", "", Hex(WALLET_FLAG_DESCRIPTORS));
        for (const Record& record : records) Put(record.type, record.key, record.value);
        EXPECT_EQ(Load(), status) << what;
        // Only a sound file is changed.
        EXPECT_EQ(store->records.contains(ParseHexBytes("0776657273696f6e")), status == OK) << what;
    }
}

TEST_F(RecordLoading, AP2QRKeyFollowsFromItsSeedWhateverElseIsDamaged)
{
    P2QRKeyPair pair;
    ASSERT_TRUE(pair.SetFromSeed(SecureBytes(32, 1)));
    // The key pair follows from the seed, so everything else in this record can be computed again.
    // That is what lets a load mend it.
    WalletBatch{database}.WriteP2QRKeyRecord(pair.Program(), {pair.Seed(), pair.PubKey(), 1});
    // A copy, and the references below point into it, so they stay valid while the store is
    // overwritten.
    const auto sound = store->records;
    const auto& [key, value] = *sound.begin();
    // The program, the lengths, and the public key's two parts.
    const size_t program = key.size() - 1;
    // The first offset is the last byte of the key, the rest lie in the value. There, byte 0 is
    // the seed's length and 1 + 32 = 33 the start of the public key's length. That length takes
    // three bytes, so the public key begins at 36. Each round flips one bit.
    for (const size_t offset : {program, key.size(), key.size() + 33, key.size() + 36, key.size() + 2'000}) {
        auto damaged_key = key;
        auto damaged_value = value;
        (offset < key.size() ? damaged_key[offset] : damaged_value[offset - key.size()]) ^= 1;
        store->records = {{damaged_key, damaged_value}};
        EXPECT_EQ(Load(), WalletLoadStatus::OK) << offset;
        SecureBytes seed;
        EXPECT_TRUE(loaded->GetP2QRSeed(pair.Program(), seed)) << offset;
        // Drops what the load added under keys of another length, such as the version. A record
        // left under the damaged program would have the same length, remain here and fail the
        // comparison.
        std::erase_if(store->records, [&](const auto& entry) { return entry.first.size() != key.size(); });
        EXPECT_TRUE(store->records == sound) << offset;
    }
}

// Old programs left plain records behind, and wrote no checksum.
TEST_F(RecordLoading, ASoundPlainSeedIsNotGivenUpForADoubtfulEncryptedOne)
{
    const SecureBytes master_key(32, 7);
    P2QRKeyPair pair;
    ASSERT_TRUE(pair.SetFromSeed(SecureBytes(32, 1)));
    const std::string program = Hex(pair.Program());
    // Swaps the first hex digit for another, so that the result is still valid hex but names a
    // different program.
    const std::string damaged_program = (program[0] == '0' ? "1" : "0") + program.substr(1);
    const std::string plain = Hex(P2QRKeyRecord{pair.Seed(), pair.PubKey(), 1});
    // 48 bytes are what a padded seed of 32 takes when encrypted, so the length gives no hint of
    // the damage.
    const std::string damaged =
        Hex(P2QRCryptedKeyRecord{pair.PubKey(), 1, std::vector<unsigned char>(48, 1)});
    for (const std::string& plain_program : {program, damaged_program}) {
        for (const std::string& checksum : {std::string{}, ZEROS}) {
            store->records.clear();
            Put("quorvanep2qrkey", plain_program, plain);
            Put("cquorvanep2qrkey", program, damaged + checksum);
            // Nobody need unlock the wallet at once.
            for (int start = 0; start < 2; ++start) {
                EXPECT_EQ(Load(), WalletLoadStatus::OK);
                SecureBytes seed;
                EXPECT_TRUE(loaded->GetP2QRSeed(pair.Program(), seed) && seed == pair.Seed());
            }

            // Only now is the master key at hand, and the plain seeds can be replaced by encrypted
            // ones.
            ASSERT_TRUE(loaded->P2QRKeyManager()->MigratePlaintextSeeds(master_key));
            // An empty search result means the seed's bytes do not occur. This looks at each value
            // in the store, under whatever key it stands.
            for (const auto& [key, value] : store->records)
                EXPECT_TRUE(std::ranges::search(value, pair.Seed()).empty());
            DataStream key;
            key << record_type::CRYPTED_P2QR_KEY << pair.Program();
            DataStream value{store->records.at({key.begin(), key.end()})};
            P2QRCryptedKeyRecord record;
            value >> record;
            SecureBytes seed;
            // The program serves as the second input of the decryption, so the record has to stand
            // under the right program to give the seed back.
            EXPECT_TRUE(DecryptWithMasterKey(master_key, record.crypted_seed, pair.Program(), seed));
            EXPECT_TRUE(seed == pair.Seed());
        }
    }
}

TEST_F(RecordLoading, ADamagedCountOfSignersLosesNoVault)
{
    // Up to 252 the count takes one byte, from 253 on three. Flipping the lowest bit turns 252
    // into 253, the mark of the longer form, and turns that mark into a plain 252.
    for (const int signers : {1, 3, 252, 253, 1'024}) {
        P2QRSignerPolicy policy{.required = 1, .signer_programs = {}};
        // Hashes of 0, 1, 2 and more zero bytes, which gives each signer a program of its own.
        for (int i = 0; i < signers; ++i)
            policy.signer_programs.push_back(DoubleSha256(std::vector<unsigned char>(i)));
        std::ranges::sort(policy.signer_programs);
        const uint256 program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
        store->records.clear();
        WalletBatch{database}.WriteP2QRMultisigRecord(program, policy);
        const auto sound = store->records;
        // Without its other parts it is another vault.
        for (const size_t offset : {2, 0, 20}) {
            for (const unsigned char damage : {1, 0xff}) {
                store->records = sound;
                store->records.begin()->second[offset] ^= damage;
                EXPECT_EQ(Load(), offset == 2 ? WalletLoadStatus::OK : WalletLoadStatus::PARTIAL_READ);
                // May be null when no vault could be read, so both checks below allow for it.
                const auto* keys = loaded->P2QRKeyManager();
                P2QRSignerPolicy read;
                EXPECT_EQ(keys && keys->GetMultisigPolicy(program, read) && read == policy, offset == 2)
                    << signers;
                EXPECT_EQ(keys ? keys->ListMultisigPolicies().size() : 0, offset == 2 ? 1 : 0) << signers;
            }
        }
    }
}

TEST_F(RecordLoading, ADamagedLengthLosesNoText)
{
    const TxDestination payee{PKHash{CKeyID{}}};
    const std::string address = DestinationToAddress(payee);
    // The lengths on both sides of the points where the length prefix grows, from one byte to
    // three at 253 and to five at 0x10000.
    for (const size_t length : {0, 1, 252, 253, 0xffff, 0x10000}) {
        const std::string label(length, 'x');
        store->records.clear();
        {
            WalletBatch batch{database};
            batch.WriteNameRecord(address, label);
            batch.WritePurposeRecord(address, "send");
            batch.WriteAddressUsedRecord(payee, true);
            batch.WriteReceiveRequestRecord(payee, "7", label);
        }
        // Changes the first byte of each record's value. For a text this is its length: 1 becomes
        // 126, and the mark 253 of the longer form becomes 130, so the length no longer fits the
        // bytes that follow.
        for (auto& [key, value] : store->records) value[0] ^= 0x7f;
        EXPECT_EQ(Load(), WalletLoadStatus::OK) << length;
        const UniqueLock lock{loaded->m_wallet_mutex};
        const AddressBookEntry* entry = loaded->LookupAddressBookEntry(payee);
        ASSERT_TRUE(entry) << length;
        EXPECT_TRUE(entry->label == label) << length;
        EXPECT_EQ(entry->purpose, AddressPurpose::SEND);
        EXPECT_TRUE(entry->used);
        EXPECT_TRUE(entry->receive_requests.at("7") == label) << length;
    }
}

TEST_F(RecordLoading, ADamagedLegacyRecordTellsHowBadItIs)
{
    // Begins with the length "21" and then 02 or 03, so key[3] is the digit that tells the two
    // apart. Exchanging it gives the point with the opposite sign, a valid key that does not
    // belong to the secret.
    const std::string key = Hex(pubkey);
    const std::string der = Hex(secret.ExportDer());
    const std::string crypted = "0105";
    // Taken over the encrypted byte alone, without the length in front of it.
    const std::string checksum = Hex(DoubleSha256(std::vector<unsigned char>{5}));
    const std::string metadata = "01000000"
                                 "0000000000000000";
    const CScript script = ScriptForRawPubKey(pubkey);
    using enum WalletLoadStatus;
    struct Record {
        std::string type, key, value;
    };
    // No flags record is written, so these are legacy wallets. A missing checksum is accepted, as
    // is an empty hash beside a plain key, but a wrong one is not. Version 40'000 is the last that
    // asks for a rewrite of encrypted keys, 40'001 the first that does not.
    const struct {
        std::string what;
        std::vector<Record> records;
        WalletLoadStatus status;
    } CASES[] = {
        {"a key without its hash", {{"key", key, der}}, OK},
        {"a key with an empty hash", {{"key", key, der + ZEROS}}, OK},
        {"a key with another hash", {{"key", key, der + Hex(ID)}}, CORRUPTED},
        {"a key for another one",
         {{"key", (key[3] == '2' ? "2103" : "2102") + key.substr(4), der}},
         CORRUPTED},
        {"a key that is none", {{"key", "0105", der}}, CORRUPTED},
        {"an encrypted key", {{"ckey", key, crypted + checksum}}, OK},
        {"an encrypted key without its checksum", {{"ckey", key, crypted}}, OK},
        {"an encrypted key with another checksum", {{"ckey", key, crypted + ZEROS}}, CORRUPTED},
        {"a plain key beside an encrypted one", {{"key", key, der}, {"ckey", key, crypted}}, CORRUPTED},
        {"an encrypted key of an old program",
         {{"ckey", key, crypted}, {"version", "", Hex(40'000)}},
         REWRITE_NEEDED},
        {"an encrypted key of the next one", {{"ckey", key, crypted}, {"version", "", Hex(40'001)}}, OK},
        {"an old key", {{"wkey", "", ""}}, FAILED},
        {"a default key", {{"defaultkey", "", key}}, OK},
        {"a default key that is none", {{"defaultkey", "", "00"}}, CORRUPTED},
        {"a pool entry cut short", {{"pool", "0100000000000000", ""}}, CORRUPTED},
        {"a script", {{"cscript", Hex(ScriptId{script}), Hex(script)}}, OK},
        {"a script with another hash", {{"cscript", Hex(ScriptId{}), Hex(script)}}, PARTIAL_READ},
        {"a watched script that is not", {{"watchs", "0151", "30"}}, OK},
        {"an active manager", {{"activeexternalspk", "02", Hex(ID)}}, CORRUPTED},
    };
    for (const auto& [what, records, status] : CASES) {
        store->records.clear();
        for (const Record& record : records) Put(record.type, record.key, record.value);
        EXPECT_EQ(Load(), status) << what;
    }
}

TEST_F(RecordLoading, ADamagedTypeHidesNoKeyOfALegacyWallet)
{
    const std::string key = Hex(pubkey);
    const std::string crypted = "0105" + Hex(DoubleSha256(std::vector<unsigned char>{5}));
    const CScript script = ScriptForRawPubKey(pubkey);
    // One character of the type is wrong and its length is kept. "bkey" is one letter away from
    // both "ckey" and "mkey", so the rest of the record has to decide which it was.
    const struct {
        std::string damaged, type, key, value;
    } CASES[] = {
        {"kez", "key", key, Hex(secret.ExportDer())},
        {"bkey", "ckey", key, crypted},
        {"bkey", "mkey", "01000000", Hex(CMasterKey{})},
        {"csc2ipt", "cscript", Hex(ScriptId{script}), Hex(script)},
    };
    for (const auto& [damaged, type, key_hex, value] : CASES) {
        store->records.clear();
        Put(type, key_hex, value);
        // Put is used once with the right type just to learn the exact key that the repaired
        // record must get.
        const auto sound = store->records;
        store->records.clear();
        Put(damaged, key_hex, value);
        EXPECT_EQ(Load(), WalletLoadStatus::OK) << type;
        EXPECT_TRUE(store->records.contains(sound.begin()->first)) << type;
    }
}

TEST_F(RecordLoading, WhatWasWrittenIsThereAgain)
{
    const WalletDescriptor descriptor = OneKeyDescriptor();
    const TxDestination payee{PKHash{CKeyID{}}};
    const std::string address = DestinationToAddress(payee);
    CWalletTx wtx{MakeTransactionRef(*MakePayment()), TxInactive{.abandoned = true}};
    // One below the next position that is written further down, as the two have to agree.
    wtx.order_position = 4;
    {
        WalletBatch batch{database};
        batch.WriteFlagsRecord(WALLET_FLAG_DESCRIPTORS);
        batch.WriteDescriptorRecord(descriptor.id, descriptor);
        batch.WriteDescriptorKeyRecord(descriptor.id, pubkey, secret.ExportDer());
        batch.WriteActiveManagerRecord(static_cast<uint8_t>(OutputType::BECH32), descriptor.id, false);
        // An empty label is still a label. The entry must come back with "" and not without one.
        batch.WriteNameRecord(address, "");
        batch.WritePurposeRecord(address, "send");
        batch.WriteAddressUsedRecord(payee, true);
        batch.WriteReceiveRequestRecord(payee, "7", "please");
        batch.WriteTxRecord(wtx);
        batch.WriteOrderPosNextRecord(5);
        batch.WriteLockedOutputRecord({ID, 3});
        // Unlike in the last test of this file, private keys are allowed here, and the master key
        // has to stay.
        batch.WriteMasterKeyRecord(2, {});
    }
    ASSERT_EQ(Load(), WalletLoadStatus::OK);

    const UniqueLock lock{loaded->m_wallet_mutex};
    EXPECT_EQ(loaded->GetKey(pubkey.ComputeKeyId()), secret);
    EXPECT_EQ(loaded->ActiveKeyManagerFor(OutputType::BECH32, false), loaded->KeyManagerById(descriptor.id));
    EXPECT_EQ(loaded->IsMineDestination(WitnessV0KeyHash{pubkey.ComputeKeyId()}), ISMINE_SPENDABLE);
    const AddressBookEntry* entry = loaded->LookupAddressBookEntry(payee);
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->label, "");
    EXPECT_EQ(entry->purpose, AddressPurpose::SEND);
    EXPECT_TRUE(entry->used);
    EXPECT_EQ(entry->receive_requests, (std::map<std::string, std::string>{{"7", "please"}}));
    const CWalletTx* stored = loaded->GetWalletTx(wtx.GetHash());
    ASSERT_TRUE(stored);
    EXPECT_TRUE(stored->IsAbandoned());
    EXPECT_TRUE(loaded->IsOutputLocked({ID, 3}));
    EXPECT_TRUE(loaded->MasterKeys().contains(2));
}

// Their marks stand in a number that has another meaning today.
TEST_F(RecordLoading, RecordsOfOldProgramsAreBroughtUpToDate)
{
    const std::string tx = Hex(WithParams(WITH_WITNESS, *MakePayment()));
    const uint256 txid = MakePayment()->GetHash();
    // The first two marks are replaced: by 0 when nothing follows the record, or by the first byte
    // of what does, here 7. From 31'704 on the number is an ordinary value and is kept.
    const struct {
        uint32_t mark;
        std::string rest;
        uint32_t number;
    } CASES[] = {{31'500, "", 0},
                 {31'703,
                  "0709"
                  "0161",
                  7},
                 {31'704, "", 31'704}};
    for (const auto& [mark, rest, number] : CASES) {
        store->records.clear();
        Put("tx", Hex(txid),
            tx + ZEROS +
                "00"
                "00000000"
                "00"
                "00"
                "00" +
                Hex(mark) +
                "00000000"
                "00"
                "00" +
                rest);
        ASSERT_EQ(Load(), WalletLoadStatus::OK) << mark;
        // The second load reads what the first one wrote back and must not change it again.
        ASSERT_EQ(Load(), WalletLoadStatus::OK) << mark;
        const UniqueLock lock{loaded->m_wallet_mutex};
        EXPECT_EQ(loaded->GetWalletTx(txid)->time_received_is_tx_time, number);
        // The old record has no place in the order, and as the sole transaction it gets the first.
        EXPECT_EQ(loaded->GetWalletTx(txid)->order_position, 0);
    }
}

// The keys of a seed that the wallet has left tell how far its chain went.
TEST_F(RecordLoading, InactiveChainsComeFromTheMetadataOfTheirKeys)
{
    // A counter is one more than the index in the path, so 3' gives 4 and 7' gives 8. The middle
    // part chooses the chain, 0' for external and 1' for internal. Another number there, an index
    // that is not hardened or a missing part makes the path unusable.
    const struct {
        std::string path;
        WalletLoadStatus status;
        uint32_t external, internal;
    } CASES[] = {
        {"s", WalletLoadStatus::OK, 1, 0},
        {"m/0'/0'/3'", WalletLoadStatus::OK, 4, 0},
        {"m/0'/1'/7'", WalletLoadStatus::OK, 0, 8},
        {"m/0'/2'/3'", WalletLoadStatus::PARTIAL_READ, 0, 0},
        {"m/0'/0'/3", WalletLoadStatus::PARTIAL_READ, 0, 0},
        {"m/0'/0'", WalletLoadStatus::PARTIAL_READ, 0, 0},
        {"x", WalletLoadStatus::PARTIAL_READ, 0, 0},
    };
    for (const auto& [path, status, external, internal] : CASES) {
        store->records.clear();
        KeyMetadata metadata;
        metadata.hdKeypath = path;
        // No active chain is stored, so whatever seed is named here counts as one that the wallet
        // has left.
        metadata.origin_seed_id = pubkey.ComputeKeyId();
        WalletBatch{database}.WriteKeyMetaRecord(metadata, pubkey, true);
        EXPECT_EQ(Load(), status) << path;

        const LegacyDataSPKM* manager = loaded->LegacyDataKeyManager();
        ASSERT_TRUE(manager);
        // A path that cannot be read costs the chain but not the metadata of the key.
        EXPECT_TRUE(manager->KeyMetadataMap().contains(pubkey.ComputeKeyId())) << path;
        const std::vector<HDChain> chains = manager->InactiveChains();
        if (status != WalletLoadStatus::OK) {
            EXPECT_TRUE(chains.empty()) << path;
            continue;
        }
        ASSERT_EQ(chains.size(), 1U) << path;
        EXPECT_EQ(chains[0].external_counter, external) << path;
        EXPECT_EQ(chains[0].internal_counter, internal) << path;
        // A chain with internal keys must be of the version that keeps the two apart; without them
        // nothing points to that.
        EXPECT_EQ(chains[0].version, internal > 0 ? HDChain::SPLIT : HDChain::SINGLE) << path;
    }
}

TEST_F(RecordLoading, MasterKeysWithoutAnythingToDecryptGo)
{
    {
        WalletBatch batch{database};
        // A wallet without private keys has nothing that a master key could open, so both are
        // dropped.
        batch.WriteFlagsRecord(WALLET_FLAG_DESCRIPTORS | WALLET_FLAG_DISABLE_PRIVATE_KEYS);
        batch.WriteMasterKeyRecord(1, {});
        batch.WriteMasterKeyRecord(2, {});
    }
    ASSERT_EQ(Load(), WalletLoadStatus::OK);
    EXPECT_FALSE(loaded->HasMasterKeys());
    // Asks the store through a new batch, because the keys must be gone from the file and not just
    // from the loaded wallet.
    EXPECT_FALSE(WalletBatch{database}.HasEncryptionKeys());
}

} // namespace
