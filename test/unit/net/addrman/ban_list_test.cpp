/*
 * Bans a subnet and single addresses under a mocked clock and follows them into the file and back.
 * Each test owns a temporary directory with its own list, and Restart replaces the manager with a
 * new one on the same files, so whatever survives must have come from disk.
 */
#include "net/addrman/ban_list.h"

#include "net/name_lookup.h"
#include "test/support/temporary_directory.h"
#include "test/unit/net/captured_log.h"
#include "util/clock.h"
#include "json/univalue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

constexpr int64_t TODAY = 1'700'000'000;
constexpr int64_t FOREVER = std::numeric_limits<int64_t>::max();

class BanListTest : public testing::Test
{
protected:
    BanListTest() { SetMockTime(TODAY); }
    ~BanListTest() override { SetMockTime(0); }

    BanMap Bans()
    {
        BanMap bans;
        m_bans->GetBanned(bans);
        return bans;
    }
    void Restart()
    {
        // The old manager must be gone before its successor reads the file; the assignment alone
        // would construct the new one first.
        m_bans.reset();
        m_bans = std::make_unique<BanMan>(m_directory.Path() / "banlist", nullptr, 24h);
    }
    std::string FileText() const
    {
        std::ostringstream text;
        text << std::ifstream{m_file}.rdbuf();
        return text.str();
    }

    // Declared before m_bans, so the directory outlives the manager that writes into it.
    const TemporaryDirectory m_directory;
    const std::filesystem::path m_file{m_directory.Path() / "banlist.json"};
    const CSubNet m_subnet{LookupSubNet("1.2.3.0/24")};
    const CNetAddr m_address{LookupNumericService("1.2.3.4", 1)};
    std::unique_ptr<BanMan> m_bans{std::make_unique<BanMan>(m_directory.Path() / "banlist", nullptr, 24h)};
};

TEST_F(BanListTest, ABanEndsWhenItWasMeantTo)
{
    // A zero or negative offset means the default of 24 hours, also when marked absolute. An end
    // that would overflow is held at the largest value.
    const struct {
        int64_t offset;
        bool absolute;
        int64_t end;
    } cases[]{
        {0, false, TODAY + 86'400},
        {-5, true, TODAY + 86'400},
        {3600, false, TODAY + 3600},
        {TODAY + 5, true, TODAY + 5},
        {FOREVER, false, FOREVER},
        {FOREVER - TODAY, false, FOREVER},
        {FOREVER - TODAY + 1, false, FOREVER},
    };
    for (const auto& test : cases) {
        // Otherwise a longer ban from an earlier case would remain.
        m_bans->ClearBanned();
        m_bans->Ban(m_subnet, test.offset, test.absolute);
        ASSERT_EQ(Bans().size(), 1u);
        EXPECT_EQ(Bans().at(m_subnet).m_banned_until, test.end);
    }
}

TEST_F(BanListTest, OnlyALongerBanReplacesABan)
{
    m_bans->Ban(m_subnet, 100);
    SetMockTime(TODAY + 10);
    // Ends at the same second as the first ban, 10 + 90 = 100, so the old entry stays. With 91 it
    // ends one second later and replaces it.
    m_bans->Ban(m_subnet, 90);
    EXPECT_EQ(Bans().at(m_subnet).m_created, TODAY);
    m_bans->Ban(m_subnet, 91);
    EXPECT_EQ(Bans().at(m_subnet).m_created, TODAY + 10);

    EXPECT_TRUE(m_bans->IsBanned(m_address));
    // An address is banned by any subnet containing it, but a subnet must match an entry exactly.
    // Unban likewise does not lift the wider ban for one address.
    EXPECT_FALSE(m_bans->IsBanned(CSubNet{m_address}));
    EXPECT_FALSE(m_bans->Unban(m_address));
    // It ends with its last second, and is then forgotten.
    SetMockTime(TODAY + 101);
    EXPECT_FALSE(m_bans->IsBanned(m_address));
    // At its end time the ban no longer applies but is still listed; a second later it is swept
    // out.
    EXPECT_EQ(Bans().size(), 1u);
    SetMockTime(TODAY + 102);
    EXPECT_TRUE(Bans().empty());
}

TEST_F(BanListTest, BansSurviveARestartAndDiscouragementDoesNot)
{
    m_bans->Ban(m_subnet, 100);
    m_bans->Discourage(m_address);
    EXPECT_TRUE(m_bans->IsDiscouraged(m_address));
    EXPECT_FALSE(m_bans->IsDiscouraged(LookupNumericService("1.2.3.5", 1)));
    // The file is already there without a call to DumpBanlist, because Ban writes it.
    const UniValue file{UniValue::Parse(FileText()).value()};
    EXPECT_EQ(file.Find("banned_nets")->Write(),
              R"([{"version":1,"ban_created":1700000000,"banned_until":1700000100,"address":"1.2.3.0/24"}])");
    Restart();
    EXPECT_TRUE(m_bans->IsBanned(m_subnet));
    EXPECT_FALSE(m_bans->IsDiscouraged(m_address));
    EXPECT_TRUE(m_bans->Unban(m_subnet));
    Restart();
    EXPECT_TRUE(Bans().empty());
}

TEST_F(BanListTest, AFullDiskLeavesTheOldFile)
{
    m_bans->Ban(m_subnet, 100);
    const std::string old_text{FileText()};
    const std::filesystem::path unfinished{m_directory.Path() / "banlist.json.tmp"};
    // Writing to /dev/full fails for lack of space, so the new list cannot be completed and the
    // old file must not be touched.
    std::filesystem::create_symlink("/dev/full", unfinished);
    m_bans->Ban(m_address, 100);
    EXPECT_EQ(FileText(), old_text);
    EXPECT_TRUE(m_bans->IsBanned(CSubNet{m_address}));
    // Creating the link again would throw if the name existed, so this also shows that the failed
    // write removed its unfinished file.
    std::filesystem::create_symlink("/dev/full", unfinished);
    EXPECT_FALSE(m_bans->DumpBanlist());
    // The next time it is written after all.
    EXPECT_TRUE(m_bans->DumpBanlist());
    // This ban was held in memory since the first failure and reaches the disk only now.
    EXPECT_THAT(FileText(), HasSubstr("1.2.3.4/32"));
}

TEST_F(BanListTest, AnUnreadableListIsKeptBesideANewOne)
{
    // The first text is not JSON at all; the second is, but its list has the wrong type.
    for (const auto& [text, complaint] :
         {std::pair{"{", "Cannot load banlist"}, {R"({"banned_nets": 5})", "Cannot parse banlist"}}) {
        m_bans->Ban(m_subnet, 100);
        // The manager goes first, so that it cannot write over the damaged text.
        m_bans.reset();
        std::ofstream{m_file} << text;
        // Must exist before Restart, which logs the complaints while loading.
        const CapturedLog log;
        Restart();
        EXPECT_TRUE(Bans().empty());
        EXPECT_THAT(log.Text(), HasSubstr(complaint));
        EXPECT_THAT(log.Text(), HasSubstr("Recreating the banlist database"));
        // The empty list is written at once, while the text that could not be read is kept under
        // another name.
        EXPECT_EQ(UniValue::Parse(FileText()).value().Find("banned_nets")->Write(), "[]");
        std::ifstream kept{m_directory.Path() / "banlist.json.unreadable"};
        EXPECT_EQ((std::string{std::istreambuf_iterator{kept}, {}}), text);
    }
}

} // namespace
