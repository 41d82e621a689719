/*
 * Checks how path options are cleaned up and how the data and blocks directories follow from the
 * options and the selected network. The network is chosen through SelectBaseParams, outside the
 * ArgsManager, so each test that depends on it selects it before asking for a directory.
 */
#include "test/unit/common/options_fixture.h"

#include "common/base_params.h"

namespace {

namespace fs = std::filesystem;

class DataDirectoriesTest : public OptionsFixture
{
};

TEST_F(DataDirectoriesTest, PathsAreNormalised)
{
    const struct {
        const char* line;
        const char* path;
    } cases[]{{"-a=/data/", "/data"},
              {"-a=/data/x/.././", "/data"},
              {"-a=x//y", "x/y"},
              {"-a=/", "/"},
              {"-a=", "default"},
              {"", "default"},
              {"-noa", ""}};
    // An empty value falls back to the default, while a negation gives an empty path. The root
    // keeps its slash, though other paths lose a trailing one.
    for (const auto& [line, path] : cases) {
        Parse(line);
        EXPECT_EQ(m_args.OptionPath("-a", "default").string(), path) << line;
    }
}

TEST_F(DataDirectoriesTest, EachNetworkHasItsFolder)
{
    SelectBaseParams(ChainType::REGTEST);
    ParseInFolder();
    EXPECT_EQ(m_args.DataDirectory(false), m_folder);
    EXPECT_EQ(m_args.DataDirectory(true), m_folder / "regtest");
    // Asking for the data directory creates nothing; asking for the blocks directory creates the
    // folders on the way.
    EXPECT_FALSE(fs::exists(m_folder / "regtest"));
    EXPECT_EQ(m_args.BlocksDirectory(), m_folder / "regtest/blocks");
    EXPECT_TRUE(fs::is_directory(m_folder / "regtest/blocks"));

    SelectBaseParams(ChainType::MAIN);
    // The paths found for regtest are cached and have to be dropped before the new network shows.
    m_args.ResetCachedPaths();
    EXPECT_EQ(m_args.DataDirectory(true), m_folder);
    fs::create_directory(m_folder / "apart");
    ParseInFolder("-blocksdir=" + (m_folder / "apart").string());
    EXPECT_EQ(m_args.BlocksDirectory(), m_folder / "apart/blocks");
}

TEST_F(DataDirectoriesTest, WhatIsNoFolderIsRefusedEveryTime)
{
    SelectBaseParams(ChainType::MAIN);
    WriteFile("file", "");
    const std::string file = (m_folder / "file").string();
    Parse("-datadir=" + file + " -blocksdir=" + file);
    EXPECT_FALSE(DataDirOptionIsValid(m_args));
    // The second round shows that a refusal is not cached as a usable path.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_args.DataDirectory(false), "");
        EXPECT_EQ(m_args.BlocksDirectory(), "");
    }
    ParseInFolder("-noblocksdir");
    EXPECT_EQ(m_args.BlocksDirectory(), "");
}

TEST_F(DataDirectoriesTest, BlocksDirectoryThatCannotBeMadeIsTriedAgain)
{
    SelectBaseParams(ChainType::REGTEST);
    ParseInFolder();
    // A plain file takes the name of the network's folder, so creating regtest/blocks throws until
    // it is removed.
    WriteFile("regtest", "in the way");
    EXPECT_THROW(m_args.BlocksDirectory(), fs::filesystem_error);
    EXPECT_THROW(m_args.BlocksDirectory(), fs::filesystem_error);
    fs::remove(m_folder / "regtest");
    EXPECT_EQ(m_args.BlocksDirectory(), m_folder / "regtest/blocks");
}

} // namespace
