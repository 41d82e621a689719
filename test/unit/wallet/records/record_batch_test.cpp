/*
 * Drives a wallet batch against an in-memory store and compares the records with hex written out
 * by hand. Writes go through the batch while most checks look straight into the store's map, so a
 * wrong encoding can't hide behind a reader with the same mistake. Some tests plant raw older
 * records in the map and let the batch read or renew them. The later tests cover erasing by group,
 * the actions tied to a transaction's end, and rollback after a failed write or refused commit.
 */
#include "wallet/records/record_batch.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "serialize/hash.h"
#include "test/support/memory_wallet_database.h"
#include "util/hex.h"
#include "wallet/records/wallet_descriptor.h"
#include "wallet/records/wallet_features.h"
#include "wallet/records/wallet_transaction.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace wallet;

namespace {

using Bytes = std::vector<unsigned char>;

// The text form of a uint256 shows its last byte first, so the aa at the end here comes first in a
// record, as in ID_HEX.
const uint256 ID{"00000000000000000000000000000000000000000000000000000000000000aa"};
const std::string ID_HEX = "aa" + std::string(62, '0');
const CPubKey PUBKEY{ParseHexBytes("0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798")};
// The leading 21 is the length, 33 in hex. Tests cut it off with substr(2) where the bare key is
// needed, as in a descriptor or a checksum.
const std::string PUBKEY_HEX = "210279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
const Bytes SECRET{1, 2, 3};

// The type text of a key with its length, and what follows.
std::string Key(std::string_view type, const std::string& rest = "")
{
    // A single length byte matches the stream format for texts shorter than 253 bytes: Key("key")
    // gives 03 and then 6b6579. The helper also encodes the address nested inside a destdata key.
    return BytesToHex(std::vector{static_cast<unsigned char>(type.size())}) +
           BytesToHex(Bytes{type.begin(), type.end()}) + rest;
}

std::string Hash(const std::string& hex) { return BytesToHex(DoubleSha256(ParseHexBytes(hex))); }

// GoogleTest builds a new fixture for each test, so the store starts empty. The members depend on
// each other in the order declared, and the batch is destroyed first.
class WalletRecords : public testing::Test
{
protected:
    // The address text inside destdata keys depends on the selected network.
    WalletRecords() { SelectChainParams(ChainType::MAIN); }

    std::string Stored(const std::string& key) const
    {
        // The word "none" is not hex, so a missing record can't be confused with one whose value
        // is empty.
        const auto found = store->records.find(ParseHexBytes(key));
        return found == store->records.end() ? "none" : BytesToHex(found->second);
    }

    std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>();
    MemoryDatabase database{store};
    WalletBatch batch{database};
};

TEST_F(WalletRecords, EachHasItsExactBytes)
{
    const TxDestination destination{PKHash{PUBKEY.ComputeKeyId()}};
    const std::string address = DestinationToAddress(destination);
    const CScript script{CScript{} << OP_1};
    // With version 1 the record ends after the time, so neither key path nor origin appears in the
    // expected bytes.
    KeyMetadata old_metadata;
    old_metadata.version = 1;
    old_metadata.create_time = 2;
    KeyMetadata metadata;
    metadata.create_time = 2;
    metadata.hdKeypath = "m/0'";
    // The hardened bit with index 0 matches 0' in the path. Numbers are stored low byte first,
    // giving 00000080 after the path length 01, while the fingerprint bytes keep their order.
    metadata.origin = {{1, 2, 3, 4}, {0x80000000}};
    metadata.has_key_origin = true;
    // clang-format off
    const std::string METADATA = "0c000000" "0200000000000000" "046d2f3027" + std::string(40, '0') +
                                 "01020304" "0100000080" "01";
    // clang-format on
    HDChain old_chain;
    // A chain of this version is stored without the internal counter; the default version below
    // appends it as four more bytes, 04000000.
    old_chain.version = HDChain::SINGLE;
    HDChain chain;
    chain.external_counter = 3;
    chain.internal_counter = 4;
    KeyPoolEntry pool_entry{PUBKEY, /*is_internal=*/true};
    pool_entry.create_time = 5;
    CMasterKey master_key;
    master_key.encrypted_key = {9};
    master_key.salt = {8, 8};
    ExtPubKey xpub;
    xpub.pubkey = PUBKEY;
    CBlockLocator locator;
    locator.vHave = {ID};
    // The 32-byte seed needs one length byte, 20. A length of 2592 is above 252 and takes three:
    // fd, then 0a20 with its low byte first.
    P2QRKeyRecord p2qr_key{SecureBytes(32, 7), Bytes(2592, 6), 5};

    // clang-format off
    const struct {
        // The rows share one store and run in order. Those for bestblock_nomerkle and watchmeta
        // write nothing: they check the second record left by the row above, so each pair must
        // stay together.
        std::function<bool()> write;
        std::string key;
        // Flags such as 31 for a locked output are the bare character 1, while destdata values are
        // strings with a length, 0131.
        std::string value;
    } CASES[] = {
        {[&] { return batch.WriteActiveManagerRecord(2, ID, false); }, Key("activeexternalspk", "02"), ID_HEX},
        {[&] { return batch.WriteActiveManagerRecord(2, ID, true); }, Key("activeinternalspk", "02"), ID_HEX},
        {[&] { return batch.WriteBestBlockRecord(locator); }, Key("bestblock"), "8011010000"},
        {[&] { return true; }, Key("bestblock_nomerkle"), "8011010001" + ID_HEX},
        {[&] { return batch.WriteRedeemScriptRecord(ScriptId{script}, script); },
         Key("cscript", BytesToHex(Hash160(script))), "0151"},
        {[&] { return batch.WriteFlagsRecord(WALLET_FLAG_DESCRIPTORS); }, "05666c616773", "0000000004000000"},
        {[&] { return batch.WriteHDChainRecord(old_chain); }, Key("hdchain"),
         "01000000" "00000000" + std::string(40, '0')},
        {[&] { return batch.WriteHDChainRecord(chain); }, Key("hdchain"),
         "02000000" "03000000" + std::string(40, '0') + "04000000"},
        {[&] { return batch.WriteKeyMetaRecord(old_metadata, PUBKEY, true); }, Key("keymeta", PUBKEY_HEX),
         "01000000" "0200000000000000"},
        {[&] { return batch.WriteKeyMetaRecord(metadata, PUBKEY, true); }, Key("keymeta", PUBKEY_HEX), METADATA},
        {[&] { return batch.WriteLockedOutputRecord({ID, 1}); }, Key("lockedutxo", ID_HEX + "01000000"), "31"},
        {[&] { return batch.WriteMinVersionRecord(700'000); }, Key("minversion"), "60ae0a00"},
        {[&] { return batch.WriteMasterKeyRecord(1, master_key); }, Key("mkey", "01000000"),
         "0109" "020808" "00000000" "a8610000" "00"},
        {[&] { return batch.WriteNameRecord("x", "me"); }, Key("name", "0178"), "026d65"},
        {[&] { return batch.WritePurposeRecord("x", "send"); }, Key("purpose", "0178"), "0473656e64"},
        {[&] { return batch.WriteOrderPosNextRecord(-1); }, Key("orderposnext"), "ffffffffffffffff"},
        {[&] { return batch.WritePoolRecord(1, pool_entry); }, Key("pool", "0100000000000000"),
         "3cf70300" "0500000000000000" + PUBKEY_HEX + "01" "00"},
        {[&] { return batch.WriteAddressUsedRecord(destination, true); },
         Key("destdata", Key(address, "0475736564")), "0131"},
        {[&] { return batch.WriteReceiveRequestRecord(destination, "7", "?"); },
         Key("destdata", Key(address, "03727237")), "013f"},
        {[&] { return batch.WriteDescriptorParentCacheRecord(xpub, ID, 1); },
         Key("walletdescriptorcache", ID_HEX + "01000000"), "4a" + std::string(82, '0') + PUBKEY_HEX.substr(2)},
        {[&] { return batch.WriteWatchScriptRecord(script, old_metadata); }, Key("watchs", "0151"), "31"},
        {[&] { return true; }, Key("watchmeta", "0151"), "01000000" "0200000000000000"},
        {[&] { return batch.WriteP2QRMultisigRecord(ID, {2, {ID, ID}}); }, Key("quorvanep2qrmultisig", ID_HEX),
         "0200" "02" + ID_HEX + ID_HEX},
        {[&] { return batch.WriteP2QRKeyRecord(ID, p2qr_key); }, Key("quorvanep2qrkey", ID_HEX),
         "20" + BytesToHex(Bytes(32, 7)) + "fd200a" + BytesToHex(Bytes(2592, 6)) + "0500000000000000"},
    };
    // clang-format on
    for (const auto& [write, key, value] : CASES) {
        EXPECT_TRUE(write()) << key;
        EXPECT_EQ(Stored(key), value) << key;
    }
}

TEST_F(WalletRecords, ADescriptorIsStoredAsItsText)
{
    FlatSigningProvider keys;
    std::string error;
    auto parsed = ParseDescriptorString("pkh(" + PUBKEY_HEX.substr(2) + ")", keys, error);
    ASSERT_EQ(parsed.size(), 1U) << error;
    // The last three arguments are range start, range end and next index, but the record puts the
    // next index first: 2, 1, 3.
    const WalletDescriptor descriptor{std::move(parsed[0]), /*creation_time=*/4, 1, 3, 2};
    ASSERT_TRUE(batch.WriteDescriptorRecord(ID, descriptor));

    DataStream stored{ParseHexBytes(Stored(Key("walletdescriptor", ID_HEX)))};
    // The numbers follow the text: creation time, next index, start and end.
    EXPECT_TRUE(BytesToHex(stored).ends_with("0400000000000000"
                                             "020000000100000003000000"));
    WalletDescriptor read;
    // Reading consumes the stream, so the hex comparison has to come before it.
    stored >> read;
    EXPECT_EQ(read.id, descriptor.id);
    EXPECT_EQ(read.range_end, 3);
    EXPECT_EQ(read.descriptor->PublicText(), descriptor.descriptor->PublicText());

    // One text has no checksum and the other a wrong one. The numbers written after them are
    // valid, so the failure comes from the text.
    for (const std::string& text : {"pkh(" + PUBKEY_HEX.substr(2) + ")", std::string{"raw(51)#00000000"}}) {
        DataStream broken;
        broken << text << int64_t{4} << int32_t{2} << int32_t{1} << int32_t{3};
        EXPECT_THROW(broken >> read, std::ios_base::failure) << text;
    }
}

TEST_F(WalletRecords, PlainKeysGoWhenTheirEncryptedFormIsWritten)
{
    // The checksum covers public key and secret together, though only the secret is stored beside
    // it. For the encrypted form it covers the ciphertext alone.
    const std::string plain = "03010203" + Hash(PUBKEY_HEX.substr(2) + "010203");
    const std::string encrypted = "020405" + Hash("0405");
    EXPECT_TRUE(batch.WriteKeyRecord(PUBKEY, SECRET, {}));
    EXPECT_EQ(Stored(Key("key", PUBKEY_HEX)), plain);
    // An existing key is not overwritten, even by the same bytes.
    EXPECT_FALSE(batch.WriteKeyRecord(PUBKEY, SECRET, {}));
    EXPECT_TRUE(batch.WriteCryptedKeyRecord(PUBKEY, {4, 5}, {}));
    EXPECT_EQ(Stored(Key("key", PUBKEY_HEX)), "none");
    EXPECT_EQ(Stored(Key("ckey", PUBKEY_HEX)), encrypted);

    EXPECT_TRUE(batch.WriteDescriptorKeyRecord(ID, PUBKEY, SECRET));
    EXPECT_EQ(Stored(Key("walletdescriptorkey", ID_HEX + PUBKEY_HEX)), plain);
    EXPECT_TRUE(batch.WriteDescriptorCryptedKeyRecord(ID, PUBKEY, {4, 5}));
    EXPECT_EQ(Stored(Key("walletdescriptorkey", ID_HEX + PUBKEY_HEX)), "none");
    EXPECT_EQ(Stored(Key("walletdescriptorckey", ID_HEX + PUBKEY_HEX)), "020405");

    EXPECT_TRUE(batch.WriteP2QRKeyRecord(ID, {}));
    // If the encrypted record can't be stored, the plain one must remain, or the key would be
    // lost. The retry then succeeds and removes it.
    store->FailWrite(1);
    EXPECT_FALSE(batch.WriteCryptedP2QRKeyRecord(ID, {1}, 2, {4, 5}));
    EXPECT_TRUE(batch.HasP2QRKeyRecord(ID));
    EXPECT_TRUE(batch.WriteCryptedP2QRKeyRecord(ID, {1}, 2, {4, 5}));
    EXPECT_FALSE(batch.HasP2QRKeyRecord(ID));
    EXPECT_EQ(Stored(Key("cquorvanep2qrkey", ID_HEX)), "01010200000000000000" + encrypted);
}

TEST_F(WalletRecords, AnOldEncryptedKeyGetsItsChecksum)
{
    // This value has no checksum. The write keeps the stored ciphertext 4, 5 and adds its hash;
    // the 6 passed in is not stored.
    store->records[ParseHexBytes(Key("ckey", PUBKEY_HEX))] = {2, 4, 5};
    EXPECT_TRUE(batch.WriteCryptedKeyRecord(PUBKEY, {6}, {}));
    EXPECT_EQ(Stored(Key("ckey", PUBKEY_HEX)), "020405" + Hash("0405"));
}

TEST_F(WalletRecords, OldKeyPoolEntriesEndEarly)
{
    store->records[ParseHexBytes(Key("pool", "0100000000000000"))] =
        ParseHexBytes("3cf703000500000000000000" + PUBKEY_HEX);
    // Starting as internal shows that the reader resets the flag when the record ends before it.
    KeyPoolEntry entry{CPubKey{}, /*is_internal=*/true};
    ASSERT_TRUE(batch.ReadPoolRecord(1, entry));
    EXPECT_EQ(entry.create_time, 5);
    EXPECT_EQ(entry.vchPubKey, PUBKEY);
    EXPECT_FALSE(entry.internal);
    EXPECT_FALSE(batch.ReadPoolRecord(2, entry));
}

TEST_F(WalletRecords, TheBestBlockIsFoundInEitherRecord)
{
    CBlockLocator locator;
    EXPECT_FALSE(batch.ReadBestBlockRecord(locator));
    locator.vHave = {ID};
    ASSERT_TRUE(batch.WriteBestBlockRecord(locator));
    // The hash must now come from the store. The bestblock record holds a locator without hashes,
    // so the read falls back to bestblock_nomerkle.
    locator.SetNull();
    ASSERT_TRUE(batch.ReadBestBlockRecord(locator));
    EXPECT_EQ(locator.vHave, std::vector{ID});

    // Once bestblock has hashes it takes precedence: two come back, though the other record still
    // holds one.
    store->records[ParseHexBytes(Key("bestblock"))] = ParseHexBytes("8011010002" + ID_HEX + ID_HEX);
    ASSERT_TRUE(batch.ReadBestBlockRecord(locator));
    EXPECT_EQ(locator.vHave.size(), 2U);
}

TEST_F(WalletRecords, GroupsAreErasedWhole)
{
    const TxDestination one{PKHash{PUBKEY.ComputeKeyId()}};
    const TxDestination other{PKHash{}};
    for (const TxDestination& destination : {one, other}) {
        ASSERT_TRUE(batch.WriteAddressUsedRecord(destination, true));
        ASSERT_TRUE(batch.WriteReceiveRequestRecord(destination, "1", "?"));
    }
    EXPECT_TRUE(batch.EraseAddressDataRecords(one));
    EXPECT_EQ(store->records.size(), 2U);
    // Marking an address unused erases its record instead of storing a false value, which leaves
    // one receive request.
    EXPECT_TRUE(batch.WriteAddressUsedRecord(other, false));
    EXPECT_EQ(store->records.size(), 1U);
    EXPECT_TRUE(batch.EraseReceiveRequestRecord(other, "1"));

    ASSERT_TRUE(batch.WriteKeyRecord(PUBKEY, SECRET, {}));
    ASSERT_TRUE(batch.WriteMasterKeyRecord(1, {}));
    // The stored type starts with its length, 03 against 07, so erasing "key" does not touch
    // "keymeta" although the text is a prefix of it.
    const std::string_view keys_only[] = {"key"};
    EXPECT_TRUE(batch.EraseRecordTypes(keys_only));
    EXPECT_NE(Stored(Key("keymeta", PUBKEY_HEX)), "none");
    EXPECT_TRUE(batch.EraseRecordTypes(LEGACY_RECORD_TYPES));
    EXPECT_EQ(store->records.size(), 1U);
    EXPECT_TRUE(batch.HasEncryptionKeys());
    EXPECT_TRUE(batch.EraseMasterKeyRecord(1));
    EXPECT_FALSE(batch.HasEncryptionKeys());
}

// Whatever ends a transaction, one action of each pair runs, once.
TEST_F(WalletRecords, EveryTransactionTellsHowItEnded)
{
    std::string told;
    const auto begin = [&](WalletBatch& in) {
        told.clear();
        // ASSERT_TRUE returns from the enclosing function, so this lambda must return void, and a
        // failure leaves the lambda but not the test.
        ASSERT_TRUE(in.TxnBegin());
        in.AddTxnCallbacks({[&] { told += "stored "; }, [&] { told += "lost "; }});
        // This action has no counterpart for failure, so an aborted transaction tells just "lost
        // ".
        in.WhenStored([&] { told += "now "; });
    };
    begin(batch);
    EXPECT_EQ(told, "");
    EXPECT_TRUE(batch.TxnCommit());
    EXPECT_FALSE(batch.TxnCommit());
    EXPECT_EQ(told, "stored now ");

    begin(batch);
    EXPECT_TRUE(batch.TxnAbort());
    EXPECT_EQ(told, "lost ");

    begin(batch);
    // A refused commit also ends the transaction: the next batch can begin one although this flag
    // stays set.
    store->refuse_commit = true;
    EXPECT_FALSE(batch.TxnCommit());
    EXPECT_EQ(told, "lost ");

    {
        // Destroying a batch with an open transaction counts as an abort.
        WalletBatch left_open{database};
        begin(left_open);
    }
    EXPECT_EQ(told, "lost ");
    batch.WhenStored([&] { told = "at once"; });
    EXPECT_EQ(told, "at once");
}

TEST_F(WalletRecords, AProcedureIsStoredWholeOrNotAtAll)
{
    const auto write_two = [](WalletBatch& in) {
        return in.WriteFlagsRecord(1) && in.WriteMinVersionRecord(1);
    };
    // The first write succeeds and the second fails, so an empty store proves that the first was
    // rolled back.
    store->FailWrite(2);
    EXPECT_FALSE(RunWithinTxn(database, "a test", write_two));
    EXPECT_TRUE(store->records.empty());
    EXPECT_FALSE(store->in_transaction);
    store->refuse_commit = true;
    EXPECT_FALSE(RunWithinTxn(database, "a test", write_two));
    store->refuse_commit = false;
    EXPECT_TRUE(RunWithinTxn(database, "a test", write_two));
    EXPECT_EQ(store->records.size(), 2U);
}

TEST_F(WalletRecords, OnlyWhatWasWrittenCounts)
{
    EXPECT_TRUE(batch.WriteRedeemScriptRecord(ScriptId{}, {}));
    EXPECT_FALSE(batch.WriteRedeemScriptRecord(ScriptId{}, {}));
    EXPECT_EQ(database.m_update_count, 1U);
    // There is no such record to erase, yet the call succeeds and is counted, unlike the refused
    // duplicate above.
    EXPECT_TRUE(batch.WriteAddressUsedRecord(PKHash{}, false));
    EXPECT_EQ(database.m_update_count, 2U);
}

} // namespace
