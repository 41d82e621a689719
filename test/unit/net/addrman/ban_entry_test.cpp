/*
 * Turns ban lists into JSON and back, and separates entries that are skipped from input that
 * throws.
 */
#include "net/addrman/ban_entry.h"

#include "net/name_lookup.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

// Text that is not valid JSON throws here, before the code under test is reached.
UniValue Json(const char* text) { return UniValue::Parse(text).value(); }

TEST(BanEntryTest, ListsAreWrittenAndReadBack)
{
    BanMap bans;
    bans[LookupSubNet("1.2.3.4")] = CBanEntry{5, 105};
    const UniValue json{BanMapToJson(bans)};
    EXPECT_EQ(json.Write(), R"([{"version":1,"ban_created":5,"banned_until":105,"address":"1.2.3.4/32"}])");
    BanMap read;
    BanMapFromJson(json, read);
    EXPECT_EQ(BanMapToJson(read), json);
    EXPECT_EQ(BanMapToJson({}).Write(), "[]");
}

TEST(BanEntryTest, OddEntriesAreLeftOutAndTheLaterOfTwoHolds)
{
    BanMap bans;
    // An unknown version is skipped before its missing fields matter, and so is an address that
    // cannot be parsed. The last two entries name the same subnet, since a bare address means /32,
    // so the end time 4 replaces 2.
    BanMapFromJson(Json(R"([{"version":2},
                            {"version":1,"ban_created":1,"banned_until":2,"address":"nowhere"},
                            {"version":1,"ban_created":1,"banned_until":2,"address":"1.2.3.4"},
                            {"version":1,"ban_created":3,"banned_until":4,"address":"1.2.3.4/32"}])"),
                   bans);
    ASSERT_EQ(bans.size(), 1U);
    EXPECT_EQ(bans.begin()->second.m_banned_until, 4);
}

TEST(BanEntryTest, ListsOfAnotherShapeThrow)
{
    BanMap bans;
    // Not a list, a list item that is no object, a missing end time, and an end time that is no
    // integer.
    for (const char* text : {"null", "{}", "[5]", R"([{"version":1,"address":"1.2.3.4","ban_created":1}])",
                             R"([{"version":1,"address":"1.2.3.4","ban_created":1,"banned_until":1.5}])"}) {
        EXPECT_THROW(BanMapFromJson(Json(text), bans), std::runtime_error) << text;
    }
    EXPECT_TRUE(bans.empty());
}

} // namespace
