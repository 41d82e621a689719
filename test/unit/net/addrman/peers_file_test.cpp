/*
 * Checks how the address table and the anchor list travel to disk and back, down to single bytes
 * where the format matters. The fixture gives each test a fresh data directory with a regtest
 * directory in it. The tests then load, dump or damage peers.dat there and compare raw bytes, the
 * loaded table or the error text. The anchors test uses a second file, which lies beside the
 * regtest directory.
 */
#include "net/addrman/peers_file.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "net/name_lookup.h"
#include "net/network_groups.h"
#include "test/support/temporary_directory.h"
#include "test/unit/net/captured_log.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class PeersFileTest : public testing::Test
{
protected:
    PeersFileTest()
    {
        SelectChainParams(ChainType::REGTEST);
        m_args.ForceOption("-test", "addrman");
        m_args.ForceOption("-datadir", m_directory.Path());
        // An output stream makes files but no directories, so Write depends on this one.
        std::filesystem::create_directories(m_path.parent_path());
    }

    static std::string Bytes(const std::filesystem::path& path)
    {
        // A file that cannot be opened yields an empty string, as nothing is inserted from its
        // buffer.
        std::ostringstream text;
        text << std::ifstream{path, std::ios::binary}.rdbuf();
        return text.str();
    }
    // Opening truncates the old file, and the temporary stream closes at the end of the statement,
    // so the next load sees exactly these bytes.
    void Write(const std::string& bytes) const { std::ofstream{m_path, std::ios::binary} << bytes; }
    static std::string Hex(const std::string& bytes)
    {
        return BytesToHex(AsBytes(bytes.data(), bytes.size()));
    }
    std::string Error() const { return OutcomeErrorText(LoadAddrman(m_groups, m_args)).untranslated; }

    // Must be declared before m_path, which is built from it.
    const TemporaryDirectory m_directory;
    ArgsManager m_args;
    const std::filesystem::path m_path{m_directory.Path() / "regtest" / "peers.dat"};
    const NetGroupManager m_groups{{}};
};

TEST_F(PeersFileTest, AMissingFileIsMade)
{
    ASSERT_TRUE(LoadAddrman(m_groups, m_args));
    const std::string text{Hex(Bytes(m_path))};
    EXPECT_EQ(text.size(), 2u * 4210);
    EXPECT_THAT(text, StartsWith("fbbbb6db042401"));
    EXPECT_THAT(text, EndsWith("1bd3f62e8dbee3aa14fcad988f083a728f82220196012062ddb87809b14aff31"));
}

TEST_F(PeersFileTest, AddressesComeBack)
{
    auto addrman = std::move(LoadAddrman(m_groups, m_args).value());
    const CAddress address{LookupNumericService("24.1.2.3:7"), NODE_NETWORK, 1'600'000'000s};
    addrman->Add({address}, LookupNumericService("80.5.1.1", 1));
    EXPECT_TRUE(DumpPeerAddresses(m_path.parent_path(), *addrman));
    // From here addrman is the table read from disk, so the entry can only have come from the
    // file.
    addrman = std::move(LoadAddrman(m_groups, m_args).value());
    EXPECT_TRUE(addrman->FindEntry(address));
}

TEST_F(PeersFileTest, ADamagedFileStopsTheStartAndStays)
{
    ASSERT_TRUE(LoadAddrman(m_groups, m_args));
    const std::string good{Bytes(m_path)};
    const auto with_byte = [&](size_t position, char byte) {
        std::string changed{good};
        changed[position] = byte;
        return changed;
    };
    const struct {
        std::string bytes, reason;
    } cases[]{
        {with_byte(0, 1), "Invalid network magic number"},
        {with_byte(6, 2), "Checksum mismatch, data corrupted"},
        {with_byte(good.size() - 1, 1), "Checksum mismatch, data corrupted"},
        {good.substr(0, 1000), "end of file"},
    };
    for (const auto& test : cases) {
        Write(test.bytes);
        EXPECT_THAT(Error(), StartsWith("Invalid or corrupt peers.dat ("));
        // Error loads the file anew, so the second refusal also shows that the first changed
        // nothing.
        EXPECT_THAT(Error(), HasSubstr(test.reason));
        EXPECT_EQ(Bytes(m_path), test.bytes);
    }
    // A file of a later version is put aside.
    const std::string later{with_byte(5, 37)};
    Write(later);
    EXPECT_TRUE(LoadAddrman(m_groups, m_args));
    // The load succeeds with an empty table, written under the usual name.
    EXPECT_EQ(Bytes(m_path), good);
    EXPECT_EQ(Bytes(m_path.string() + ".bak"), later);
}

TEST_F(PeersFileTest, AnchorsAreReadOnce)
{
    const std::filesystem::path path{m_directory.Path() / "anchors.dat"};
    DumpAnchors(path, {});
    EXPECT_EQ(Hex(Bytes(path)), "fbbbb6db008f90a505645b97defa232c02ab4e6e463eee4984ec1058ea548a7b0c002b7c76");

    const std::vector<CAddress> anchors{
        {LookupNumericService("1.2.3.4:258"), NODE_NETWORK | NODE_WITNESS, 0x5f5e1234s}};
    DumpAnchors(path, anchors);
    // The time goes low byte first, 0x5f5e1234 as 34125e5f, but the port high byte first, 258 as
    // 0102.
    EXPECT_THAT(Hex(Bytes(path)), StartsWith("fbbbb6db"
                                             "01"
                                             "605b0320"
                                             "34125e5f"
                                             "09"
                                             "0104"
                                             "01020304"
                                             "0102"));
    EXPECT_EQ(ReadAnchors(path), anchors);
    // Reading takes the file away, so a second read finds no anchors and does not complain.
    EXPECT_FALSE(std::filesystem::exists(path));
    const CapturedLog log;
    EXPECT_TRUE(ReadAnchors(path).empty());
    EXPECT_THAT(log.Text(), testing::Not(HasSubstr("anchors")));
}

TEST_F(PeersFileTest, WhatCannotBeWrittenIsToldInTheLog)
{
    auto addrman = std::move(LoadAddrman(m_groups, m_args).value());
    std::filesystem::remove_all(m_path.parent_path());
    const CapturedLog log;
    EXPECT_FALSE(DumpPeerAddresses(m_path.parent_path(), *addrman));
    EXPECT_THAT(log.Text(), HasSubstr("SerializeFileDB: Failed to open file"));
}

} // namespace
