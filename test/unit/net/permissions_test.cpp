/*
 * Feeds texts in the form of the -whitelist and -whitebind settings to their parsers and compares
 * the outcome with tables of expected values. After a success the flags, the direction and the
 * subnet or address with port are checked, after a failure the exact untranslated error. The
 * parsers answer with a bool and fill the variables passed to them, so a test looks at the bool
 * before it reads the rest.
 */
#include "net/permissions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using testing::ElementsAre;

TEST(WhitelistTest, ValuesNameRightsDirectionsAndASubnet)
{
    struct Case {
        std::string text;
        uint32_t flags;
        ConnectionDirection direction;
        std::string subnet;
    };
    // The part before '@' is a comma-separated list in which empty items are skipped. 'in' and
    // 'out' set the direction, with In as the default and Both when the two are named. A text
    // without '@' gets the flags 0x80000000, an empty list before '@' gives 0. 'noban' sets two
    // bits, 0x50, because it brings 'download' with it.
    for (const Case& test : std::vector<Case>{
             {"::1", 0x80000000, ConnectionDirection::In, "::1/128"},
             {"bloom,relay@2001:db8::/32", 0x0A, ConnectionDirection::In, "2001:db8::/32"},
             {"all@::1", 0xFE, ConnectionDirection::In, "::1/128"},
             {",,mempool,@1.2.3.4", 0x20, ConnectionDirection::In, "1.2.3.4/32"},
             {"@::1", 0, ConnectionDirection::In, "::1/128"},
             {"out,noban@::1", 0x50, ConnectionDirection::Out, "::1/128"},
             {"in,out,relay@::1", 0x08, ConnectionDirection::Both, "::1/128"},
         }) {
        SCOPED_TRACE(test.text);
        WhitelistPermissions entry;
        ConnectionDirection direction;
        bilingual_str error;
        // direction has no initial value, so a failed parse has to end the test before it is
        // compared.
        ASSERT_TRUE(WhitelistPermissions::Parse(test.text, entry, direction, error)) << error.untranslated;
        EXPECT_EQ(static_cast<uint32_t>(entry.m_flags), test.flags);
        EXPECT_EQ(direction, test.direction);
        EXPECT_EQ(entry.m_subnet.ToString(), test.subnet);
    }
}

TEST(WhitelistTest, MistakesAreNamed)
{
    struct Case {
        std::string text;
        std::string error;
    };
    // Names are case-sensitive: 'Noban' is refused although 'noban' is known.
    for (const Case& test : std::vector<Case>{
             {"in@::1", "Only direction was set, no permissions: 'in@::1'"},
             {"Noban@::1", "Invalid P2P permission: 'Noban'"},
             {"relay@::1/129", "Invalid netmask specified in -whitelist: '::1/129'"},
         }) {
        WhitelistPermissions entry;
        ConnectionDirection direction;
        bilingual_str error;
        EXPECT_FALSE(WhitelistPermissions::Parse(test.text, entry, direction, error));
        EXPECT_EQ(error.untranslated, test.error);
    }
}

TEST(WhitebindTest, ValuesNameAnAddressWithItsPort)
{
    WhitebindPermissions entry;
    bilingual_str error;
    ASSERT_TRUE(WhitebindPermissions::Parse("noban@[::1]:7777", entry, error));
    EXPECT_THAT(NetPermissions::ToNames(entry.m_flags), ElementsAre("noban", "download"));
    EXPECT_EQ(entry.m_service.ToAddrPortString(), "[::1]:7777");

    struct Case {
        std::string text;
        std::string error;
    };
    for (const Case& test : std::vector<Case>{
             {"out,noban@[::1]:1",
              "whitebind may only be used for incoming connections (\"out\" was passed)"},
             {"noban@[::1]", "Need to specify a port with -whitebind: '[::1]'"},
             {"noban@localhost:1", "Cannot resolve -whitebind address: 'localhost:1'"},
         }) {
        // entry still holds the result of the successful parse above. A failed parse must leave it
        // as it was, which the port 7777 shows.
        EXPECT_FALSE(WhitebindPermissions::Parse(test.text, entry, error));
        EXPECT_EQ(error.untranslated, test.error);
        EXPECT_EQ(entry.m_service.GetPort(), 7777);
    }
}

} // namespace
