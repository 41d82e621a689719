/*
 * Damages the file of an encrypted legacy wallet in chosen places and checks which records can
 * still be recovered. The fixture collects each record as raw bytes in a map, writes all of them
 * into a Berkeley file and closes it. A test then reads that file, alters the bytes in memory and
 * passes them to Salvage, whose result can be compared with the map.
 */
#include "wallet/tool/salvaged_records.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "system/files.h"
#include "test/unit/wallet/db/wallet_files.h"
#include "util/hex.h"
#include "wallet/keys/p2qr_key_pair.h"
#include "wallet/records/key_records.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <span>

namespace wallet {
namespace {

using Records = std::map<std::string, std::string>;

// An encrypted wallet from before descriptors, with a key, a vault and a script of each kind.
class SalvagedRecordsTest : public WalletFilesTest
{
protected:
    SalvagedRecordsTest()
    {
        const std::vector<unsigned char> secret(48, 7);
        // Each key's encrypted secret is 48 times its seed number, so a test can find the second
        // key's secret by searching for a run of twos.
        for (const unsigned char seed : {1, 2, 3}) {
            P2QRKeyPair pair;
            EXPECT_TRUE(pair.SetFromSeed(std::vector<unsigned char>(32, seed)));
            m_programs.push_back(pair.Program());
            Put(record_type::CRYPTED_P2QR_KEY, pair.Program(),
                P2QRCryptedKeyRecord{pair.PubKey(), 0, std::vector<unsigned char>(48, seed)},
                DoubleSha256(std::vector<unsigned char>(48, seed)));
        }
        // The program of the vault is computed from the sorted signers. Only the copy in the
        // policy is sorted; m_programs keeps the order of the seeds, which the tests use as an
        // index.
        P2QRSignerPolicy policy{2, m_programs};
        std::ranges::sort(policy.signer_programs);
        const uint256 vault = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
        Put(record_type::P2QR_MULTISIG, vault, policy);
        CMasterKey master_key;
        master_key.encrypted_key = secret;
        master_key.salt = {1, 2, 3, 4, 5, 6, 7, 8};
        Put(record_type::MASTER_KEY, uint32_t{1}, master_key);
        const auto pubkey =
            ParseHexBytes("0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798");
        Put(record_type::CRYPTED_KEY, pubkey, secret, DoubleSha256(secret));
        const CScript script(pubkey.begin(), pubkey.end());
        Put(record_type::REDEEM_SCRIPT, ScriptId{script}, script);
        const auto database = Open("w", WalletFileFormat::Berkeley);
        {
            auto batch = database->NewBatch();
            for (const auto& [key, value] : m_records) EXPECT_TRUE(Write(*batch, key, value));
            // These records stay out of m_records, so recovering one of them would make a
            // comparison fail. They also mark the page that a test wipes.
            for (int i = 0; i < 9; ++i) Write(*batch, "\x04name" + std::to_string(i), "\x03rent");
        }
        database->Close();
    }

    template <typename Key, typename... Fields>
    void Put(std::string_view type, const Key& key, const Fields&... fields)
    {
        DataStream stored_key;
        DataStream value;
        // A key is the name of the record type, with its length in front, followed by the key
        // proper. The fields of the value follow each other without separators, as in the file.
        stored_key << type << key;
        (value << ... << fields);
        m_records[Text(stored_key)] = Text(value);
    }
    Records Salvage(const std::string& file)
    {
        // The damaged bytes replace the wallet file, so each call starts from what it is given and
        // from no warnings.
        WriteWholeFile(m_file, file);
        m_warnings.clear();
        Records found;
        for (const auto& [key, value] : SalvageRecords(m_file, m_warnings).kept) {
            found[{key.begin(), key.end()}] = {value.begin(), value.end()};
        }
        return found;
    }

    std::vector<uint256> m_programs;
    Records m_records;
    const std::filesystem::path m_file{m_directory.Path() / "w/wallet.dat"};
    std::vector<bilingual_str> m_warnings;
};

TEST_F(SalvagedRecordsTest, AWrongBitBesideTheRecordsCostsNone)
{
    const std::string file = ReadWholeFile(m_file).second;
    // Blanks the bytes of the wanted records in a copy of equal length. What is not zero there
    // lies beside the records, at the same position as in the file.
    std::string others = file;
    for (const auto& [key, value] : m_records) {
        for (const std::string& bytes : {key, value}) {
            const size_t pos = file.find(bytes);
            ASSERT_NE(pos, file.npos);
            others.replace(pos, bytes.size(), bytes.size(), '\0');
        }
    }
    for (size_t i = 0; i < file.size(); ++i) {
        if (others[i] == 0) continue;
        std::string damaged = file;
        // Flips one bit per byte and moves on with the position: byte 10 gets bit 2, which is a
        // mask of 4.
        damaged[i] ^= 1 << i % 8;
        EXPECT_TRUE(Salvage(damaged) == m_records) << i;
    }
}

TEST_F(SalvagedRecordsTest, PostQuantumKeysOutliveThePageThatListsThem)
{
    constexpr size_t PAGE_SIZE = 4096;
    std::string file = ReadWholeFile(m_file).second;
    // Dividing and multiplying rounds down to the start of the page: a match at 9000 wipes the
    // bytes from 8192 to 12287.
    file.replace(file.find("name") / PAGE_SIZE * PAGE_SIZE, PAGE_SIZE, PAGE_SIZE, '\0');
    // Of seven records the three post-quantum keys remain.
    EXPECT_EQ(Salvage(file).size(), m_programs.size());
}

TEST_F(SalvagedRecordsTest, AWrongByteInAHashCostsNothing)
{
    const std::string file = ReadWholeFile(m_file).second;
    for (const auto& [key, value] : m_records) {
        // The type name stands at position 1, behind the byte with its length. Encrypted keys end
        // their value with a checksum, while a vault has its hash in the record's key.
        const bool has_checksum = key.find("ckey") == 1 || key.find("cquorvanep2qrkey") == 1;
        if (!has_checksum && key.find("quorvanep2qrmultisig") != 1) continue;
        const std::string& hashed = has_checksum ? value : key;
        std::string damaged = file;
        // Alters the last byte of the hash. The other record types carry no such hash and were
        // skipped.
        damaged[file.find(hashed) + hashed.size() - 1] ^= 8;
        EXPECT_EQ(Salvage(damaged).size(), m_records.size()) << key;
        EXPECT_TRUE(m_warnings.empty());
    }
}

TEST_F(SalvagedRecordsTest, TheAddressOfALostKeyIsNamed)
{
    std::string file = ReadWholeFile(m_file).second;
    // Breaks the encrypted secret of the second key and leaves its checksum alone, so the two no
    // longer agree and the key is given up.
    file[file.find(std::string(48, '\2'))] ^= 1;
    EXPECT_EQ(Salvage(file).size(), m_records.size() - 1);
    ASSERT_EQ(m_warnings.size(), 2);
    // Index 1 is the key made from seed 2, whose secret was broken.
    EXPECT_THAT(m_warnings[1].untranslated,
                testing::HasSubstr(DestinationToAddress(QuorvaneP2QRDestination{m_programs[1]})));
}

} // namespace
} // namespace wallet
