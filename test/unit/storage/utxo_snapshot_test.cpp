/*
 * Checks the two records that tie a UTXO snapshot to its base block: the metadata at the head of a
 * snapshot file, and the base_blockhash file in the snapshot's chainstate folder. The first test
 * writes good metadata and then patches single fields to see each refusal. The second takes one
 * folder from missing to complete to damaged, so its steps depend on their order.
 */
#include "storage/utxo_snapshot.h"

#include "kernel/chain_params.h"
#include "system/files.h"
#include "test/support/temporary_directory.h"
#include "util/paths.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <ios>

using testing::HasSubstr;

namespace {

constexpr uint256 BASE{"1122334455667788990011223344556677889900112233445566778899001122"};

class UtxoSnapshotTest : public testing::Test
{
protected:
    void Write(const std::string& contents) { ASSERT_TRUE(WriteWholeFile(path, contents)); }

    TemporaryDirectory directory;
    const std::filesystem::path path = directory.Path() / "utxo.dat";
    const MessageStartChars network = MakeRegTestParams({})->messageStart;
};

TEST_F(UtxoSnapshotTest, OnlySnapshotsOfThisNetworkAreRead)
{
    {
        AutoFile file{OpenFileAtPath(path, "wb")};
        file << node::SnapshotMetadata{network, BASE, 77};
        ASSERT_EQ(file.close(), 0);
    }
    const std::string good = ReadWholeFile(path).second;
    // 5 bytes of magic, 2 of version, 4 of network, 32 of block hash and 8 of coin count.
    EXPECT_EQ(good.size(), 51);
    node::SnapshotMetadata metadata{network};
    AutoFile{OpenFileAtPath(path, "rb")} >> metadata;
    EXPECT_EQ(metadata.base_block_hash, BASE);
    EXPECT_EQ(metadata.coin_count, 77);

    // Offset 4 is the last magic byte, 5 the low byte of the version and 7 the start of the
    // network bytes. An unknown network and a known but different one get messages of their own.
    const struct {
        size_t offset;
        std::string bytes;
        const char* message;
    } cases[] = {
        {4, "\xfe", "Invalid UTXO set snapshot magic bytes."},
        {5, "\x03", "Version of snapshot 3 does not match any of the supported versions."},
        {7, "none", "This snapshot has been created for an unrecognized network."},
        {7, "\xd3\xad\xc0\xde",
         "The network of the snapshot (main) does not match the network of this node (regtest)."},
    };
    for (const auto& [offset, bytes, message] : cases) {
        // Each case patches a fresh copy of the good bytes, so only one field is wrong at a time.
        Write(std::string{good}.replace(offset, bytes.size(), bytes));
        try {
            AutoFile{OpenFileAtPath(path, "rb")} >> metadata;
            FAIL() << message;
        } catch (const std::ios_base::failure& error) {
            EXPECT_THAT(error.what(), HasSubstr(message));
        }
    }
}

TEST_F(UtxoSnapshotTest, TheDirectoryNamesItsBase)
{
    EXPECT_FALSE(node::FindSnapshotChainstateDir(directory.Path()));
    const std::filesystem::path chainstate = directory.Path() / "chainstate_snapshot";
    EXPECT_FALSE(node::ReadSnapshotBaseBlockhash(chainstate));
    std::filesystem::create_directory(chainstate);
    EXPECT_EQ(node::FindSnapshotChainstateDir(directory.Path()), chainstate);
    // A folder without the file gives no hash, but no exception either.
    EXPECT_FALSE(node::ReadSnapshotBaseBlockhash(chainstate));
    ASSERT_TRUE(node::WriteSnapshotBaseBlockhash(chainstate, BASE));
    EXPECT_EQ(node::ReadSnapshotBaseBlockhash(chainstate), BASE);

    const std::string bytes = ReadWholeFile(chainstate / "base_blockhash").second;
    ASSERT_TRUE(WriteWholeFile(chainstate / "base_blockhash", bytes + "x"));
    // An extra byte after the hash is tolerated. With one byte missing only 31 are left, and
    // reading throws instead of returning nothing.
    EXPECT_EQ(node::ReadSnapshotBaseBlockhash(chainstate), BASE);
    ASSERT_TRUE(WriteWholeFile(chainstate / "base_blockhash", bytes.substr(1)));
    EXPECT_THROW(node::ReadSnapshotBaseBlockhash(chainstate), std::ios_base::failure);
}

} // namespace
